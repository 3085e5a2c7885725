#include "transfer/downloadinprogress.h"

#include <sys/resource.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QTemporaryDir>

#include "failingdisk.h"
#include "inprogress.h"
#include "platform/filebytes.h"
#include "platform/filetruth.h"
#include "platform/systemfiles.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

namespace {

// Another user may have put a link where the partial file should be. Then the download must write to another file.
TEST_F(InProgress, goesNotThroughALinkAtThePartialFilesName) {
    const QString victim = folder.filePath("victim");
    writeFile(victim, "precious");
    ASSERT_TRUE(QFile::link(victim, partial));
    {
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        EXPECT_EQ(QFile::ReadOwner | QFile::WriteOwner,
                  QFile::permissions(run.path()) & ~(QFile::ReadUser | QFile::WriteUser));
        receive(queue, 2, run.path());
    }
    DownloadInProgress run = download();
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    EXPECT_EQ(SliceFinished, queue.slices[1].state);
    receive(queue, 3, run.path());
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ(content, readFile(target));
    EXPECT_EQ("precious", readFile(victim));
    EXPECT_EQ(QFile::permissions(victim), QFile::permissions(target)) << "as the user's other files";
    EXPECT_EQ(QStringList({"file.txt", "sid.CloudDownload", "victim"}), QDir(folder.path()).entryList(QDir::Files));
}

// Something happens to a download between two runs. `believed` is how many of its bytes the second run may keep.
TEST_F(InProgress, resumesOnlyWhatIsOfTheSameFile) {
    const struct {
        const char* what;
        std::function<void()> meanwhile;
        qint64 believed;
    } cases[] = {
        {"nothing happened", [] {}, 2000},
        {"another revision of the same size", [&] { source.revision = "8"; }, 0},
        {"other content", [&] { source.contentHash = hashOf("x"); }, 0},
        {"another size", [&] { source.size -= 1; }, 0},
        {"the partial file was deleted", [&] { QFile::remove(partial); }, 0},
        {"the partial file was cut", [&] { QFile::resize(partial, 1500); }, 0},
        {"the bytes are gone, as when the loss of power took the rows of a later start",
         [&] {
             QFile::resize(partial, 0);
             QFile::resize(partial, source.size);
         },
         0},
        {"the rows are gone", [&] { checkpoints.removeDownload("task"); }, 0},
        {"rows of another plan",
         [&] {
             checkpoints.add({SliceDownloadInfo()});
             SliceDownloadInfo more;
             more.lsid = "task";
             more.partIndex = 4;
             checkpoints.add({more});
         },
         0},
        {"a row finished without its bytes",
         [&] {
             SliceDownloadInfo row;
             row.lsid = "task";
             row.partIndex = 1;
             row.state = SliceFinished;
             row.writeBytes = 10;
             checkpoints.flush({row});
         },
         1010},
    };
    const DownloadSource original = source;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        source = original;
        {
            DownloadInProgress run = download();
            SliceDownloadQueue queue(device);
            ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
            receive(queue, 2);
        }
        test.meanwhile();
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, 5 * sliceSize)) << "a resumed file keeps its slices";
        qint64 believed = 0;
        for (const SliceDownloadInfo& slice : queue.slices) {
            believed += slice.writeBytes;
            EXPECT_EQ(slice.writeBytes == slice.partSize ? SliceFinished : SliceWaiting, slice.state);
        }
        EXPECT_EQ(test.believed, believed);
        EXPECT_EQ(source.size, QFileInfo(partial).size());
        EXPECT_EQ(queue.slices.size(), checkpoints.downloadRows("task").size());
        run.discard();
        EXPECT_FALSE(QFile::exists(partial));
    }
}

// Some disks limit the length of a file: FAT allows 4 GiB. A longer download must fail and leave no partial file.
TEST_F(InProgress, nothingIsLeftOfAFileThatIsTooLongForItsDisk) {
    rlimit usual;
    ASSERT_EQ(0, getrlimit(RLIMIT_FSIZE, &usual));
    const rlimit small{rlim_t(1) << 40, usual.rlim_max};
    ASSERT_EQ(0, setrlimit(RLIMIT_FSIZE, &small));
    source.size = qint64(1) << 41;
    qint64 offset = 0;
    EXPECT_EQ(TransferResult::NoRoomForFile, download().prepareStream(0, offset));
    EXPECT_FALSE(QFile::exists(partial));
    EXPECT_EQ(0, setrlimit(RLIMIT_FSIZE, &usual));
}

TEST_F(InProgress, wrongBytesNeverGetTheName) {
    for (const int code : {TransferResult::SizeMismatch, TransferResult::HashMismatch}) {
        writeFile(target, "the old file");
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, code == TransferResult::HashMismatch ? 2 : 3);  // HashMismatch: the third slice is missing
        if (code == TransferResult::SizeMismatch) QFile::resize(partial, content.size() + 1);
        EXPECT_EQ(code, finish(run, target).code);
        EXPECT_EQ("the old file", readFile(target));
        EXPECT_FALSE(QFile::exists(partial)) << "it can't be used again";
        EXPECT_TRUE(checkpoints.downloadRows("task").isEmpty());
    }
}

// Reading a large file again takes long. So its hash is only compared if its bytes may come from two contents.
TEST_F(InProgress, aLargeFileIsCheckedByHashIfItDidntComeInOneGo) {
    constexpr qint64 large = (100 << 20) + 1;
    const DownloadSource wrong{large, hashOf("other content"), "sha256", "7"};
    const struct {
        const char* what;
        qint64 before;  // bytes of an earlier run
        bool hasNewAddress;
        DownloadSource source;
        int code;
    } cases[] = {
        {"in one go", 0, false, wrong, TransferResult::Success},
        {"interrupted", 1 << 20, false, wrong, TransferResult::HashMismatch},
        {"from two addresses", 0, true, wrong, TransferResult::HashMismatch},
        {"interrupted, without a hash", 1 << 20, false, {large, {}, {}, "7"}, TransferResult::Success},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        source = test.source;
        {
            DownloadInProgress run = download();
            SliceDownloadQueue queue(device);
            ASSERT_EQ(0, run.prepareSlices(queue, large));
            QFile file(partial);
            ASSERT_TRUE(file.open(QIODevice::ReadWrite));
            ASSERT_EQ(test.before, file.write(QByteArray(int(test.before), 'x')));
            queue.slices[0].writeBytes = test.before;
            checkpoints.flush(queue.slices);
        }
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, large));
        EXPECT_EQ(test.before, queue.slices[0].writeBytes);
        if (test.hasNewAddress) run.noteNewAddress();
        EXPECT_EQ(test.code, run.check());
        run.discard();
    }
}

// Checking a large file takes minutes, so a logout stops the check. The bytes must stay for the next run.
TEST_F(InProgress, aStoppedCheckLeavesTheBytesForTheNext) {
    DownloadInProgress run = download();
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    receive(queue, 3);
    EXPECT_EQ(TransferResult::StopRequested, run.check([] { return true; }));
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ(content, readFile(target));
}

// Older versions of the library didn't note from which remote file the bytes of a partial file come. So the hash of the
// whole file has to show whether they are right.
TEST_F(InProgress, bytesOfUnknownOriginAreCheckedByHash) {
    for (const bool isRight : {true, false}) {
        writeFile(partial, isRight ? content.left(700) : QByteArray(700, 'x'));
        DownloadInProgress run = download();
        qint64 offset = -1;
        ASSERT_EQ(0, run.prepareStream(600, offset));
        EXPECT_EQ(700, offset) << "more came than was noted";
        QFile file(partial);
        ASSERT_TRUE(file.open(QIODevice::Append) && file.write(content.mid(700)) > 0);
        file.close();
        EXPECT_EQ(isRight ? 0 : TransferResult::HashMismatch, finish(run, target).code);
    }
    source.contentHash.clear();
    writeFile(partial, content.left(700));
    qint64 offset = -1;
    DownloadInProgress run = download();
    ASSERT_EQ(0, run.prepareStream(600, offset));
    EXPECT_EQ(0, offset) << "nothing could tell";
}

// After a power cut a file may have its length, but gaps instead of bytes. The download must go on at the first gap.
TEST_F(InProgress, aStreamGoesOnFromTheFirstGap) {
    constexpr int written = 64 << 10;
    source.size = 3 * written;
    writeFile(partial, QByteArray(written, 'x'));
    ASSERT_TRUE(QFile::resize(partial, 2 * written));
    qint64 offset = -1;
    ASSERT_EQ(0, download().prepareStream(0, offset));
    EXPECT_EQ(written, offset);
    EXPECT_EQ(written, QFileInfo(partial).size());
}

TEST_F(InProgress, aFileBegunInSlicesIsNoStream) {
    {
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 1);
    }
    qint64 offset = -1;
    ASSERT_EQ(0, download().prepareStream(2000, offset));
    EXPECT_EQ(0, offset) << "there may be gaps";
}

TEST_F(InProgress, twoTasksNeverShareAFile) {
    SliceDownloadQueue queue(device), otherQueue(device);
    {
        DownloadInProgress run = download();
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 2);
        DownloadInProgress other(partial, "sid", "other task", source);
        EXPECT_EQ(TransferResult::FileInUse, other.prepareSlices(otherQueue, sliceSize));
        EXPECT_EQ(content.left(2000), readFile(partial).left(2000));
    }
    DownloadInProgress other(partial, "sid", "other task", source);
    EXPECT_EQ(0, other.prepareSlices(otherQueue, sliceSize));
}

// On a Windows share a lock would also keep out the descriptors through which this process writes the bytes.
TEST_F(InProgress, aFileOnAWindowsShareIsntLocked) {
    isWindowsShare = true;
    qint64 offset = 0;
    DownloadInProgress run = download();
    EXPECT_EQ(0, run.prepareStream(0, offset));
    QFile other(partial);
    ASSERT_TRUE(other.open(QIODevice::ReadWrite));
    EXPECT_TRUE(takeForMyself(other));
    run.read(0, {content.constData(), content.size()});
    EXPECT_TRUE(other.write(QByteArray(content.size(), 'x')) == content.size() && other.flush());
    EXPECT_EQ(TransferResult::HashMismatch, finish(run, target).code) << "others may write to it";
    isWindowsShare = false;
}

// A stop deletes the partial file at once. The same file may be requested again before the stopped run has ended.
// Then this run must not delete the new partial file.
TEST_F(InProgress, aStoppedOneLeavesTheFileOfTheNextAlone) {
    qint64 offset = 0;
    DownloadInProgress stopped = download(), next(partial, "sid", "next task", source);
    ASSERT_EQ(0, stopped.prepareStream(0, offset));
    ASSERT_TRUE(QFile::remove(partial));
    ASSERT_EQ(0, next.prepareStream(0, offset));
    stopped.discard();
    EXPECT_TRUE(QFile::exists(partial));
}

// A paused task has rows about the partial file. They are worthless if another task has begun the file again since.
TEST_F(InProgress, aTaskBelievesOnlyItsOwnBytes) {
    for (const bool hasNotes : {true, false}) {  // notes are extended attributes, which some disks lack
        if (!hasNotes) source = {source.size, {}, {}, {}};
        SliceDownloadQueue queue(device);
        {
            DownloadInProgress run = download();
            ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
            receive(queue, 2);
        }
        {
            DownloadInProgress other(partial, "sid", "other task", source);
            ASSERT_EQ(0, other.prepareSlices(queue, sliceSize));
        }
        QFile file(partial);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        if (!hasNotes) removeNote(file, "download.source");
        ASSERT_EQ(0, download().prepareSlices(queue, sliceSize));
        for (const SliceDownloadInfo& slice : queue.slices) EXPECT_EQ(0, slice.writeBytes);
    }
}

TEST_F(InProgress, aWholeContentIsTakenOnlyWhenItIsRight) {
    writeFile(partial, content + "of an earlier run");
    DownloadInProgress run = download();
    EXPECT_EQ(TransferResult::SizeMismatch, run.takeWhole(content.left(7)));
    EXPECT_EQ(TransferResult::HashMismatch, run.takeWhole(QByteArray(content.size(), 'x')));
    EXPECT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ(content, readFile(target));
}

}  // namespace
