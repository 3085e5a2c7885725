#include "transfer/downloadinprogress.h"

#include <sys/resource.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QTemporaryDir>

#include "checkpoints.h"
#include "failingdisk.h"
#include "platform/filebytes.h"
#include "platform/filetruth.h"
#include "platform/systemfiles.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

namespace {
constexpr qint64 sliceSize = 1000;
const QByteArray content = QByteArray("0123456789").repeated(250);  // three slices

struct InProgress : testing::Test {
    InProgress() {
        source.size = content.size();
        source.contentHash = hashOf(content);
        source.contentHashAlgorithm = "SHA256";
        source.revision = "7";
    }
    static QString hashOf(const QByteArray& bytes) {
        return QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex());
    }
    DownloadInProgress download() { return {partial, "sid", "task", source}; }

    // What a coordinator does: bytes into the file, progress into the queue and the rows.
    void receive(SliceDownloadQueue& queue, int slices, const QString& path = {}) {
        QFile file(path.isEmpty() ? partial : path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        for (int index = 0; index < slices; ++index) {
            SliceDownloadInfo& slice = queue.slices[index];
            file.seek(slice.rangeBegin);
            file.write(content.mid(int(slice.rangeBegin), int(slice.partSize)));
            slice.state = SliceFinished;
            slice.writeBytes = slice.partSize;
        }
        checkpoints.flush(queue.slices);
    }

    Checkpoints checkpoints;
    QTemporaryDir folder;
    const QString partial = folder.filePath("sid.CloudDownload"), target = folder.filePath("file.txt");
    DownloadSource source;
    QFile device;
};

TEST_F(InProgress, replacesTheOldFileOnlyWhenAllIsRight) {
    writeFile(target, "the old file");
    const QFile::Permissions mine = QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner;
    ASSERT_TRUE(QFile::setPermissions(target, mine));
    DownloadInProgress run = download();
    run.setReplaceable([old = fileStamp(target)](const FileStamp& now) { return now == old; });
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    ASSERT_EQ(3, queue.slices.size());
    EXPECT_EQ(2000, queue.slices[2].rangeBegin);
    EXPECT_EQ(2499, queue.slices[2].rangeEnd);
    receive(queue, 3);
    EXPECT_EQ("the old file", readFile(target));
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ(content, readFile(target));
    const QFile::Permissions ofOthers = QFile::ReadGroup | QFile::ReadOther;
    EXPECT_EQ(mine, QFile::permissions(target) & (mine | ofOthers)) << "as private as the old one";
    EXPECT_FALSE(QFile::exists(partial));
    EXPECT_TRUE(checkpoints.downloadRows("task").isEmpty());
    QFile finished(target);
    ASSERT_TRUE(finished.open(QIODevice::ReadOnly));
    EXPECT_TRUE(readNote(finished, "download.source").isEmpty());
}

// A user of the same disk may have put it there.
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
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ(content, readFile(target));
    EXPECT_EQ("precious", readFile(victim));
    EXPECT_EQ(QFile::permissions(victim), QFile::permissions(target)) << "as the user's other files";
    EXPECT_EQ(QStringList({"file.txt", "sid.CloudDownload", "victim"}), QDir(folder.path()).entryList(QDir::Files));
}

// What happens to a download between two runs, and how many of its bytes the second one may believe.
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

// As FAT's 4 GiB.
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
        receive(queue, code == TransferResult::HashMismatch ? 2 : 3);  // one slice is a hole
        if (code == TransferResult::SizeMismatch) QFile::resize(partial, content.size() + 1);
        EXPECT_EQ(code, run.finish(target));
        EXPECT_EQ("the old file", readFile(target));
        EXPECT_FALSE(QFile::exists(partial)) << "it can't be used again";
        EXPECT_TRUE(checkpoints.downloadRows("task").isEmpty());
    }
}

// A large file takes minutes, for which nobody waits who logs out.
TEST_F(InProgress, aStoppedCheckLeavesTheBytesForTheNext) {
    DownloadInProgress run = download();
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    receive(queue, 3);
    EXPECT_EQ(TransferResult::StopRequested, run.check([] { return true; }));
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ(content, readFile(target));
}

// A file left by a version that kept no notes may be from anywhere: its hash decides.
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
        EXPECT_EQ(isRight ? 0 : int(TransferResult::HashMismatch), run.finish(target));
    }
    source.contentHash.clear();
    writeFile(partial, content.left(700));
    qint64 offset = -1;
    DownloadInProgress run = download();
    ASSERT_EQ(0, run.prepareStream(600, offset));
    EXPECT_EQ(0, offset) << "nothing could tell";
}

// After a loss of power a file may have its length, but not all of its bytes.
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

// A lock there keeps out all other descriptors, also those that bring the bytes.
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
    EXPECT_EQ(TransferResult::HashMismatch, run.finish(target)) << "others may write to it";
    isWindowsShare = false;
}

// After a stop the file is gone at once, and the same one may be wanted again before the old run has let go.
TEST_F(InProgress, aStoppedOneLeavesTheFileOfTheNextAlone) {
    qint64 offset = 0;
    DownloadInProgress stopped = download(), next(partial, "sid", "next task", source);
    ASSERT_EQ(0, stopped.prepareStream(0, offset));
    ASSERT_TRUE(QFile::remove(partial));
    ASSERT_EQ(0, next.prepareStream(0, offset));
    stopped.discard();
    EXPECT_TRUE(QFile::exists(partial));
}

// The rows of a task that was held tell nothing any more once another one has begun the same file anew.
TEST_F(InProgress, aTaskBelievesOnlyItsOwnBytes) {
    for (const bool hasNotes : {true, false}) {  // as the file system can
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
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ(content, readFile(target));
}

TEST_F(InProgress, aWholeContentThatIsStoppedBeforeItHasItsFileLeavesNothing) {
    DownloadInProgress run = download();
    run.setStopTest([] { return true; });
    EXPECT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(TransferResult::StopRequested, run.finish(target));
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

// It is complete, and about to get its name.
TEST_F(InProgress, aWholeContentLeavesANameToWhomeverHasGotItMeanwhile) {
    writeFile(folder.filePath("usual"), "");
    DownloadInProgress run = download();
    run.setStopTest([this] {
        if (!QFile::exists(target)) writeFile(target, "somebody's");
        return false;
    });
    EXPECT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ("somebody's", readFile(target));
    EXPECT_EQ(content, readFile(folder.filePath("file (1).txt")));
    EXPECT_EQ(0, run.takeWhole(content));
    run.setStopTest({});
    const QString free = folder.filePath("free.txt");
    EXPECT_EQ(0, run.finish(free));
    EXPECT_EQ(fileStamp(free), run.placedStamp());
    EXPECT_EQ(QFile::permissions(folder.filePath("usual")), QFile::permissions(free));
    EXPECT_FALSE(QFile::exists(partial));
}

TEST_F(InProgress, whatMayNotBeReplacedKeepsItsNameAndStaysUntouched) {
    const struct {
        const char* what;
        QByteArray there;
        bool isReplaceable;
        QString arrivesAs;
    } cases[] = {
        {"a person has saved it", "saved", false, "file (1).txt"},
        {"the same length", QByteArray(content.size(), 'x'), false, "file (1).txt"},
        {"the same content, as another download has brought it", content, false, "file.txt"},
        {"as it was at the request", "old", true, "file.txt"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        writeFile(target, test.there);
        const FileStamp before = fileStamp(target);
        DownloadInProgress run = download();
        run.setReplaceable([&](const FileStamp&) { return test.isReplaceable; });
        ASSERT_EQ(0, run.takeWhole(content));
        EXPECT_EQ(0, run.finish(target));
        EXPECT_EQ(folder.filePath(test.arrivesAs), run.placedPath());
        EXPECT_EQ(content, readFile(run.placedPath()));
        EXPECT_EQ(fileStamp(run.placedPath()), run.placedStamp());
        EXPECT_EQ(test.isReplaceable, fileStamp(target) != before);
        EXPECT_FALSE(QFile::exists(partial));
        QFile::remove(run.placedPath());
    }
}

TEST_F(InProgress, whatIsSavedWhileItIsReplacedStays) {
    SliceTiming::set({1000, 5000, 3000, 1});
    writeFile(target, "old");
    DownloadInProgress run = download();
    run.setReplaceable([this, old = fileStamp(target)](const FileStamp& now) {
        if (now == old && readFile(target) == "old") writeFile(target, "saved");  // right after somebody has looked
        return now == old;
    });
    ASSERT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(0, run.finish(target));
    EXPECT_EQ("saved", readFile(target));
    EXPECT_EQ(content, readFile(folder.filePath("file (1).txt")));
}

// A kill has left the old file under the partial one's name, and it has another name elsewhere.
TEST_F(InProgress, whatWasJustReplacedIsNeitherResumedNorWrittenTo) {
    source.contentHash.clear();
    source.revision.clear();
    const QByteArray old(content.size(), 'x');
    const QString other = folder.filePath("other");
    for (const bool isWhole : {true, false}) {
        writeFile(partial, old);
        ASSERT_EQ(0, link(QFile::encodeName(partial), QFile::encodeName(other)));
        writeFile(target, content);
        DownloadInProgress run = download();
        run.setReplaceable([old = fileStamp(partial)](const FileStamp& now) { return now == old; });
        qint64 offset = -1;
        EXPECT_EQ(0, isWhole ? run.takeWhole(content) : run.prepareStream(old.size(), offset));
        EXPECT_EQ(isWhole ? -1 : 0, offset);
        if (!isWhole) writeFile(partial, content);
        EXPECT_EQ(0, run.finish(target));
        EXPECT_EQ(target, run.placedPath());
        EXPECT_EQ(content, readFile(target));
        EXPECT_EQ(old, readFile(other));
        QFile::remove(other);
    }
}

// One that fails keeps no other from its place.
TEST_F(InProgress, manyAreFinishedTogether) {
    std::vector<std::unique_ptr<DownloadInProgress>> runs;
    QVector<DownloadInProgress*> all;
    QStringList targets;
    for (int i = 0; i < 4; i++) {
        targets.append(folder.filePath(QString::number(i)));
        const QString path = targets.last() + ".CloudDownload";
        runs.push_back(std::make_unique<DownloadInProgress>(path, "sid", "task", source));
        all.append(runs.back().get());
        ASSERT_EQ(0, all.last()->takeWhole(content));
    }
    // It was stopped, and is wanted again.
    DownloadInProgress next(targets[1] + ".CloudDownload", "sid", "next task", source);
    qint64 offset = 0;
    ASSERT_EQ(0, next.prepareStream(0, offset));
    writeFile(next.path(), "the next one's first bytes");
    ASSERT_TRUE(QDir().mkpath(targets[2]));
    EXPECT_EQ(QVector<int>({0, TransferResult::FileInUse, TransferResult::MoveFailed, 0}),
              DownloadInProgress::finishAll(all, targets));
    EXPECT_EQ(content, readFile(targets[3]));
    EXPECT_EQ("the next one's first bytes", readFile(targets[1] + ".CloudDownload"));
}

// However many are forced to the disk at once, each that has lost its bytes is found.
TEST_F(InProgress, whatTheDiskHasLostHasNotArrived) {
    const struct {
        const char* what;
        bool isLocal;
        int dirtyKiB;
        bool fails;
        int atOnce;
    } cases[] = {
        {"all at once", true, 100, false, 1},
        {"other programs have much to write", true, 1 << 20, false, 0},
        {"a disk elsewhere", false, 100, false, 0},
        {"something on the disk can't be written", true, 100, true, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        const QTemporaryDir system, place;
        QDir(system.path()).mkpath("proc");
        writeFile(system.filePath("proc/meminfo"),
                  "MemFree: 9 kB\nDirty:  " + QByteArray::number(test.dirtyKiB) + " kB\nWriteback:  0 kB\n");
        std::vector<std::unique_ptr<DownloadInProgress>> runs;
        QVector<DownloadInProgress*> all;
        QStringList targets;
        for (int i = 0; i < 5; i++) {
            targets.append(place.filePath(QString::number(i)));
            runs.push_back(std::make_unique<DownloadInProgress>(targets[i] + ".part", "sid", "task", source));
            all.append(runs.back().get());
            ASSERT_EQ(0, all.last()->takeWhole(content));
        }
        setSystemRoot(system.path());
        isDiskLocal = test.isLocal;
        failsAtOnce = test.fails;
        writtenAtOnce = 0;
        failingSyncs = 1;
        EXPECT_EQ(QVector<int>({TransferResult::DiskWriteFailed, 0, 0, 0, 0}),
                  DownloadInProgress::finishAll(all, targets));
        setSystemRoot({});
        EXPECT_EQ(test.atOnce, writtenAtOnce);
        EXPECT_EQ(QStringList({"1", "2", "3", "4"}), QDir(place.path()).entryList(QDir::Files));
    }
}

TEST_F(InProgress, aFileHasNotArrivedBeforeItsNameIsSafe) {
    const QTemporaryDir place;
    const QString target = place.filePath("file");
    for (const bool isLost : {true, false}) {
        DownloadInProgress run(target + ".part", "sid", "task", source);
        ASSERT_EQ(0, run.takeWhole(content));
        losesNames = isLost;
        EXPECT_EQ(QVector<int>{isLost ? TransferResult::DiskWriteFailed : TransferResult::Success},
                  DownloadInProgress::finishAll({&run}, {target}));
    }
    EXPECT_EQ(QStringList{"file"}, QDir(place.path()).entryList(QDir::Files));
}

TEST_F(InProgress, aDiskWithoutSecondNamesTakesFilesAndReplacesOnlyWhatMayGo) {
    hasOneNameEach = true;
    for (const char* const arrivesAs : {"file.txt", "file (1).txt"}) {
        SliceDownloadQueue queue(device);
        DownloadInProgress run = download();
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 3);
        EXPECT_EQ(0, run.finish(target));
        EXPECT_EQ(folder.filePath(arrivesAs), run.placedPath());
        EXPECT_EQ(content, readFile(run.placedPath()));
        writeFile(target, "edited");
    }
    EXPECT_EQ("edited", readFile(target));
    hasOneNameEach = false;
}

TEST_F(InProgress, aFailedMoveKeepsBothFiles) {
    SliceTiming::set({1000, 5000, 3000, 1});
    ASSERT_TRUE(QDir(folder.path()).mkpath("file.txt/occupied"));  // a folder has the name
    {
        DownloadInProgress run = download();
        SliceDownloadQueue queue(device);
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 3);
        EXPECT_EQ(TransferResult::MoveFailed, run.finish(target));
    }

    DownloadInProgress next = download();
    SliceDownloadQueue nextQueue(device);
    ASSERT_EQ(0, next.prepareSlices(nextQueue, sliceSize));
    for (const SliceDownloadInfo& slice : nextQueue.slices) EXPECT_EQ(SliceFinished, slice.state);
    EXPECT_EQ(0, next.finish(folder.filePath("other.txt")));
    EXPECT_EQ(content, readFile(folder.filePath("other.txt")));
}

}  // namespace
