/*
 * Checks how a downloaded file gets its final name, and what happens to a file that already has
 * it. A test brings the bytes by slices, as a stream or as a whole content, then has them checked
 * and placed, singly or many together. Callbacks for stopping and replacing double as hooks that
 * change the folder in the middle of this work. Switches for the disk are global, so a test that
 * sets one has to leave it harmless for the next.
 */
#include "transfer/fileplace.h"

#include <sys/stat.h>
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
#include "tests/platform/lockedfile.h"
#include "tests/platform/wholefiles.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

namespace {

// Keeps the order of the places, so a code can be matched to its request by index.
QVector<int> codesOf(const QVector<FilePlace>& places) {
    QVector<int> codes;
    for (const FilePlace& place : places) codes.append(place.code);
    return codes;
}

TEST_F(InProgress, replacesTheOldFileOnlyWhenAllIsRight) {
    writeFile(target, "the old file");
    // The execute bit is unusual for a new file, so default permissions can't pass for those of
    // the old one.
    const QFile::Permissions mine = QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner;
    ASSERT_TRUE(QFile::setPermissions(target, mine));
    DownloadInProgress run = download();
    // The stamp is taken now, at the request, and compared with the one found when the file is
    // placed. A change in between makes the answer no.
    run.setReplaceable([old = fileStamp(target)](const QString&, const FileStamp& now) { return now == old; });
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    ASSERT_EQ(3, queue.slices.size());
    // 2500 bytes in slices of 1000 leave 500 for the third. The end of a range is inclusive, hence
    // 2499.
    EXPECT_EQ(2000, queue.slices[2].rangeBegin);
    EXPECT_EQ(2499, queue.slices[2].rangeEnd);
    receive(queue, 3);
    // The slices went into the partial file, so up to here the old file must be whole.
    EXPECT_EQ("the old file", readFile(target));
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ(content, readFile(target));
    const QFile::Permissions ofOthers = QFile::ReadGroup | QFile::ReadOther;
    // The mask keeps the owner's three bits and the read bits of others: the former must be there,
    // the latter must not.
    EXPECT_EQ(mine, QFile::permissions(target) & (mine | ofOthers)) << "as private as the old one";
    EXPECT_FALSE(QFile::exists(partial));
    EXPECT_TRUE(checkpoints.downloadRows("task").isEmpty());
    QFile finished(target);
    ASSERT_TRUE(finished.open(QIODevice::ReadOnly));
    // The note about the source serves the unfinished file and must not stay on the finished one.
    EXPECT_TRUE(readNote(finished, "download.source").isEmpty());
}

TEST_F(InProgress, aWholeContentThatIsStoppedBeforeItHasItsFileLeavesNothing) {
    DownloadInProgress run = download();
    // The stop is requested from the beginning, yet takeWhole() still succeeds. It is finish()
    // that reports the stop, and then not even a partial file may remain.
    run.setStopTest([] { return true; });
    EXPECT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(TransferResult::StopRequested, finish(run, target).code);
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

TEST_F(InProgress, aWholeContentTakesNoNameThatIsTakenMeanwhile) {
    // An ordinary new file, whose permissions are the measure for the download further down.
    writeFile(folder.filePath("usual"), "");
    DownloadInProgress run = download();
    // Used as a hook: the name is free when the download is made, and somebody takes it before the
    // file is placed.
    run.setStopTest([this] {
        if (!QFile::exists(target)) writeFile(target, "somebody's");
        return false;
    });
    EXPECT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ("somebody's", readFile(target));
    EXPECT_EQ(content, readFile(folder.filePath("file (1).txt")));
    // The same object can take a content again after it has placed one.
    EXPECT_EQ(0, run.takeWhole(content));
    run.setStopTest({});
    const QString free = folder.filePath("free.txt");
    const FilePlace place = finish(run, free);
    EXPECT_EQ(0, place.code);
    EXPECT_EQ(fileStamp(free), place.stamp);
    // Compared separately, so the test doesn't depend on whether == looks at changedNs.
    EXPECT_EQ(fileStamp(free).changedNs, place.stamp.changedNs);
    EXPECT_EQ(QFile::permissions(folder.filePath("usual")), QFile::permissions(free));
    EXPECT_FALSE(QFile::exists(partial));
}

// A taken name leads to "file (1).txt", with one exception: if the file there already has the same
// content, the download counts as arrived under the wanted name and the file isn't touched. The
// second case has the right length but other bytes, so length alone must not decide.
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
        run.setReplaceable([&](const QString&, const FileStamp&) { return test.isReplaceable; });
        ASSERT_EQ(0, run.takeWhole(content));
        const FilePlace place = finish(run, target);
        EXPECT_EQ(0, place.code);
        EXPECT_EQ(folder.filePath(test.arrivesAs), place.path);
        EXPECT_EQ(content, readFile(place.path));
        EXPECT_EQ(fileStamp(place.path), place.stamp);
        EXPECT_EQ(fileStamp(place.path).changedNs, place.stamp.changedNs);
        // Works in both directions: the stamp must change where replacing is allowed, and must
        // stay in the other three cases, also where the path is the target.
        EXPECT_EQ(test.isReplaceable, fileStamp(target) != before);
        EXPECT_FALSE(QFile::exists(partial));
        // Frees the name for the next case, which would otherwise arrive as "file (2).txt" or find
        // its content there already.
        QFile::remove(place.path);
    }
}

// The callback agrees to everything, so the refusal has to come from the kind of file: a pipe is
// no regular file.
TEST_F(InProgress, aPipeKeepsItsNameAlsoFromWhatMayReplaceFiles) {
    ASSERT_EQ(0, mkfifo(qPrintable(target), 0600));
    DownloadInProgress run = download();
    run.setReplaceable([](const QString&, const FileStamp&) { return true; });
    ASSERT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(folder.filePath("file (1).txt"), finish(run, target).path);
    EXPECT_TRUE(QFile::exists(target) && !QFileInfo(target).isFile());
}

TEST_F(InProgress, whatIsSavedWhileItIsReplacedStays) {
    SliceTiming::set({1000, 5000, 3000, 1});
    writeFile(target, "old");
    DownloadInProgress run = download();
    // The first call answers yes for a stamp that is out of date by the time it returns. The
    // placing code has to notice this itself, and the saved file must keep its name.
    run.setReplaceable([this, old = fileStamp(target)](const QString&, const FileStamp& now) {
        // The user saves the file right after it was checked.
        if (now == old && readFile(target) == "old") writeFile(target, "saved");
        return now == old;
    });
    ASSERT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(0, finish(run, target).code);
    EXPECT_EQ("saved", readFile(target));
    EXPECT_EQ(content, readFile(folder.filePath("file (1).txt")));
}

// An earlier download was killed right after it had replaced a file. The replaced file now has the partial file's name,
// and a hard link elsewhere. So nothing may be written to it: the user's file there would change, too.
TEST_F(InProgress, whatWasJustReplacedIsNeitherResumedNorWrittenTo) {
    // Without hash and revision, the source has little but the size to tell contents apart, and
    // the leftover has just that size.
    source.contentHash.clear();
    source.revision.clear();
    const QByteArray old(content.size(), 'x');
    const QString other = folder.filePath("other");
    for (const bool isWhole : {true, false}) {
        writeFile(partial, old);
        // Both names now lead to one file, so a byte written through the partial name would show
        // up in "other".
        ASSERT_EQ(0, link(QFile::encodeName(partial), QFile::encodeName(other)));
        writeFile(target, content);
        DownloadInProgress run = download();
        // Agrees only if asked with an empty path, a changedNs of zero and otherwise the stamp of
        // the leftover. For the target, which has a path, the answer is no.
        run.setReplaceable([old = fileStamp(partial)](const QString& path, const FileStamp& now) {
            return path.isEmpty() && now.changedNs == 0 && now == old;
        });
        qint64 offset = -1;
        EXPECT_EQ(0, isWhole ? run.takeWhole(content) : run.prepareStream(old.size(), offset));
        // takeWhole() doesn't get the offset, which stays -1. The stream must begin at 0, although
        // the leftover is as long as the whole file.
        EXPECT_EQ(isWhole ? -1 : 0, offset);
        if (!isWhole) writeFile(partial, content);
        // The target has the same content already, so the download keeps this name without
        // replacing anything.
        EXPECT_EQ(target, finish(run, target).path);
        EXPECT_EQ(content, readFile(target));
        EXPECT_EQ(old, readFile(other));
        QFile::remove(other);
    }
}

// The partial file was deleted, and another download has begun one with the same name. The first download must not take
// this file for its own.
TEST_F(InProgress, WhatAnotherDownloadHasBegunIsNotTakenForTheWhole) {
    DownloadInProgress run = download();
    SliceDownloadQueue queue(device);
    ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
    receive(queue, 3);
    // check() and placeOne() are called apart here, to swap the file between them. The check has
    // passed, so placing must find out that the name now leads to another file.
    ASSERT_EQ(0, run.check());
    ASSERT_TRUE(QFile::remove(partial));
    writeFile(partial, "half");
    EXPECT_EQ(TransferResult::Failed, placeOne(run, target).code);
    EXPECT_FALSE(QFile::exists(target));
    EXPECT_EQ("half", readFile(partial));
}

TEST_F(InProgress, manyAreFinishedTogether) {
    std::vector<std::unique_ptr<DownloadInProgress>> runs;
    QVector<CheckedFile> all;
    for (int i = 0; i < 4; i++) {
        const QString target = folder.filePath(QString::number(i));
        runs.push_back(std::make_unique<DownloadInProgress>(target + ".CloudDownload", "sid", "task", source));
        all.append({runs.back().get(), target});
        ASSERT_EQ(0, runs.back()->takeWhole(content));
    }
    // The second download was stopped, and the same file is requested again.
    DownloadInProgress next(all[1].wanted + ".CloudDownload", "sid", "next task", source);
    // The next download uses the partial name of the second one and begins its own file there.
    // Placing the second must then fail with FileInUse and leave these bytes alone.
    qint64 offset = 0;
    ASSERT_EQ(0, next.prepareStream(0, offset));
    writeFile(next.path(), "the next one's first bytes");
    ASSERT_TRUE(QDir().mkpath(all[2].wanted));
    // One failure doesn't hold up the others, and the codes come in the order of the requests.
    EXPECT_EQ(QVector<int>({0, TransferResult::FileInUse, 0, 0}), codesOf(placeAll(all)));
    EXPECT_EQ(content, readFile(folder.filePath("2 (1)"))) << "a folder has the name";
    EXPECT_EQ(content, readFile(all[3].wanted));
    EXPECT_EQ("the next one's first bytes", readFile(next.path()));
}

// If the disk has lost the bytes of one file, this download must fail, and no other. This also holds if all files are
// written to the disk together.
TEST_F(InProgress, whatTheDiskHasLostHasNotArrived) {
    // One syncfs() for the whole disk is expected only if the disk is local and little is waiting
    // to be written: 100 KiB here, against 1 GiB in the second case. The codes must be the same
    // whichever way is taken, also when syncfs() itself fails.
    const struct {
        const char* what;
        bool isLocal;
        int dirtyKiB;
        bool fails;
        int syncfsCalls;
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
        QVector<CheckedFile> all;
        for (int i = 0; i < 5; i++) {
            const QString target = place.filePath(QString::number(i));
            runs.push_back(std::make_unique<DownloadInProgress>(target + ".part", "sid", "task", source));
            all.append({runs.back().get(), target});
            ASSERT_EQ(0, runs.back()->takeWhole(content));
        }
        // From here the amount of waiting data is read from the prepared meminfo, not from the
        // real machine.
        setSystemRoot(system.path());
        isDiskLocal = test.isLocal;
        syncfsFails = test.fails;
        syncfsCalls = 0;
        // The loss is reported a single time, and a repeated sync would succeed. The first file
        // must fail all the same.
        failingSyncs = 1;
        EXPECT_EQ(QVector<int>({TransferResult::DiskWriteFailed, 0, 0, 0, 0}), codesOf(placeAll(all)));
        setSystemRoot({});
        EXPECT_EQ(test.syncfsCalls, syncfsCalls);
        // Neither "0" nor "0.part" is left: bytes that may be lost must not be resumed either.
        EXPECT_EQ(QStringList({"1", "2", "3", "4"}), QDir(place.path()).entryList(QDir::Files));
    }
}

TEST_F(InProgress, aFileHasNotArrivedBeforeItsNameIsSafe) {
    const QTemporaryDir place;
    const QString target = place.filePath("file");
    // The failing round comes first. The second then has to arrive as "file", not as "file (1)",
    // and it also switches the fault off again.
    for (const bool isLost : {true, false}) {
        DownloadInProgress run(target + ".part", "sid", "task", source);
        ASSERT_EQ(0, run.takeWhole(content));
        losesNames = isLost;
        EXPECT_EQ(isLost ? TransferResult::DiskWriteFailed : TransferResult::Success, finish(run, target).code);
    }
    EXPECT_EQ(QStringList{"file"}, QDir(place.path()).entryList(QDir::Files));
}

// Here link() fails, and so does renameat2() with flags. The first round finds the name free; the
// edited file written at its end makes the second take "file (1).txt".
TEST_F(InProgress, aDiskWithoutSecondNamesTakesFilesAndReplacesOnlyWhatMayGo) {
    hasOneNameEach = true;
    for (const char* const arrivesAs : {"file.txt", "file (1).txt"}) {
        SliceDownloadQueue queue(device);
        DownloadInProgress run = download();
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 3);
        EXPECT_EQ(folder.filePath(arrivesAs), finish(run, target).path);
        EXPECT_EQ(content, readFile(folder.filePath(arrivesAs)));
        writeFile(target, "edited");
    }
    EXPECT_EQ("edited", readFile(target));
    hasOneNameEach = false;
}

// Another program has locked the old file. If the download replaced it, that program would write into a deleted file.
TEST_F(InProgress, whatAnotherProgramWorksOnStaysAndTheNewFileKeepsItsBytes) {
    SliceTiming::set({1000, 5000, 3000, 1});
    writeFile(target, "old");
    // Agrees to replace whatever has a path, so in the first half it is the lock alone that
    // protects the old file.
    const auto mayReplace = [](const QString& path, const FileStamp&) { return !path.isEmpty(); };
    {
        const LockedFile locked(target);
        SliceDownloadQueue queue(device);
        DownloadInProgress run = download();
        run.setReplaceable(mayReplace);
        ASSERT_EQ(0, run.prepareSlices(queue, sliceSize));
        receive(queue, 3);
        EXPECT_EQ(TransferResult::MoveFailed, finish(run, target).code);
        EXPECT_EQ("old", readFile(target));
    }
    DownloadInProgress next = download();
    SliceDownloadQueue nextQueue(device);
    next.setReplaceable(mayReplace);
    ASSERT_EQ(0, next.prepareSlices(nextQueue, sliceSize));
    // Nothing is received this time: the failed move has kept the partial file and its
    // checkpoints, so the three slices count as finished.
    for (const SliceDownloadInfo& slice : nextQueue.slices) EXPECT_EQ(SliceFinished, slice.state);
    // The lock may still be known for a moment after its release, and placing the file then would
    // fail again.
    EXPECT_TRUE(eventually([&] { return !isLockKnown(target); }));
    EXPECT_EQ(target, finish(next, target).path);
    EXPECT_EQ(content, readFile(target));
}

// The new file must be private from the start. Otherwise a program could open it early, and go on reading it later.
TEST_F(InProgress, WhatReplacesAPrivateFileIsPrivate) {
    writeFile(target, "diary");
    ASSERT_TRUE(QFile::setPermissions(target, QFile::ReadOwner | QFile::WriteOwner));
    DownloadInProgress run = download();
    const auto isPrivate = [](const QString& path) {
        return !(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther));
    };
    // Called while the new file still has its partial name. Checking the permissions only after
    // the move would miss a time when others could open it.
    run.setReplaceable([&](const QString&, const FileStamp&) {
        EXPECT_TRUE(isPrivate(run.path()));
        return true;
    });
    ASSERT_EQ(0, run.takeWhole(content));
    EXPECT_EQ(target, finish(run, target).path);
    EXPECT_TRUE(isPrivate(target));
}

}  // namespace
