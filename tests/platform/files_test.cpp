/*
 * Tests the helpers that move files, set aside space, take leases into account, set sparse
 * lengths, find locks and list folders, against real files of the running Linux system. Tests work
 * in temporary folders of their own and compare what the helpers report with what stat(), inotify
 * or a plain read shows. Where a second process is needed, a test starts a PEER body by name,
 * passes it one string, and goes on only after that process has printed "locked". Some tests
 * change state of the whole process, such as the limit on open files, and must put it back.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QTemporaryDir>
#include <QThread>
#include <csignal>
#include <iostream>
#include <thread>

#include "fulldisk.h"
#include "peer.h"
#include "platform/directory.h"
#include "platform/fileattributes.h"
#include "platform/filebytes.h"
#include "platform/movefile.h"
#include "platform/namelessfile.h"
#include "smalldisk.h"
#include "wholefiles.h"

namespace {
// Hidden names count too, so that a temporary file left behind by a move makes the comparison
// fail.
QStringList namesIn(const QTemporaryDir& dir) {
    return QDir(dir.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
}

// Each test moves files within one file system, and from one to another.
struct MoveFile : testing::TestWithParam<const char*> {
    QTemporaryDir source{"/dev/shm/move-XXXXXX"};
    QTemporaryDir target{QString(GetParam()) + "/move-XXXXXX"};
    // Both paths are built from the folders above, so they must be declared after them.
    QString from = source.filePath("from"), to = target.filePath("to");
    const QByteArray content = QByteArray(3 << 20, 'n');
};
}  // namespace

// The last part of the path names the test, for example "shm" for "/dev/shm", because a test name
// can't contain a slash.
INSTANTIATE_TEST_SUITE_P(To, MoveFile, testing::Values("/dev/shm", "/tmp"),
                         [](const auto& info) { return QString(info.param).section('/', -1).toStdString(); });

TEST_P(MoveFile, BringsContentTimesAndPermissions) {
    writeFile(from, content);
    chmod(qPrintable(from), 0640);
    // The first entry is the access time, the second the modification time. They are set after
    // writing, which would change them again. A copy that got the current time would not show 2000
    // seconds.
    const timespec times[] = {{1000, 0}, {2000, 0}};
    utimensat(AT_FDCWD, qPrintable(from), times, 0);
    ASSERT_TRUE(moveFile(from, to, false));
    EXPECT_TRUE(readFile(to) == content);
    struct stat facts {};
    ASSERT_EQ(stat(qPrintable(to), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0640u);
    EXPECT_EQ(facts.st_mtim.tv_sec, 2000);
    EXPECT_EQ(namesIn(source), QStringList());
    EXPECT_EQ(namesIn(target), QStringList("to"));
}

TEST_P(MoveFile, ReplacesOnlyWhenAsked) {
    writeFile(from, content);
    writeFile(to, "old");
    EXPECT_FALSE(moveFile(from, to, false));
    // errno has to be checked first, since later calls may overwrite it. The refused move must
    // leave both files whole, because the next one uses them again.
    EXPECT_EQ(errno, EEXIST);
    EXPECT_EQ(readFile(to), "old");
    EXPECT_TRUE(readFile(from) == content);
    EXPECT_TRUE(moveFile(from, to, true));
    EXPECT_TRUE(readFile(to) == content);
    EXPECT_EQ(namesIn(source), QStringList());
    EXPECT_EQ(namesIn(target), QStringList("to"));
}

TEST(MoveFileFailure, AFullDiskCostsNeitherFile) {
    QTemporaryDir source("/dev/shm/move-XXXXXX"), target("/tmp/move-XXXXXX");
    writeFile(source.filePath("from"), QByteArray(3 << 20, 'n'));
    writeFile(target.filePath("to"), "old");
    {
        // The limit of 2 MiB is below the 3 MiB of the source, so the move fails although
        // replacing is allowed. The old target must survive, and no partial file may stay beside
        // it.
        const FullDisk full(2 << 20);
        EXPECT_FALSE(moveFile(source.filePath("from"), target.filePath("to"), true));
        EXPECT_EQ(errno, EFBIG);
    }
    EXPECT_EQ(QFileInfo(source.filePath("from")).size(), 3 << 20);
    EXPECT_EQ(readFile(target.filePath("to")), "old");
    EXPECT_EQ(namesIn(target), QStringList("to"));
}

TEST(MoveFileFailure, AFileMovedOntoItselfStays) {
    QTemporaryDir dir;
    writeFile(dir.filePath("a"), "only copy");
    EXPECT_TRUE(moveFile(dir.filePath("a"), dir.filePath("a"), true));
    // The same file under another spelling: comparing the two paths as text would not notice it.
    EXPECT_TRUE(moveFile(dir.path() + "/./a", dir.filePath("a"), true));
    EXPECT_EQ(readFile(dir.filePath("a")), "only copy");
    EXPECT_FALSE(moveFile(dir.filePath("missing"), dir.filePath("a"), true));
    EXPECT_EQ(readFile(dir.filePath("a")), "only copy");
}

TEST(FileBytes, NoRoomIsSetAsideForMoreThanAFileCanHold) {
    QTemporaryDir dir;
    QFile file(dir.filePath("a"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    EXPECT_TRUE(reserveFileSpace(file.handle(), 0, 4096));
    // 1 plus the largest qint64 doesn't fit in a qint64, so an end computed as that sum would
    // overflow.
    EXPECT_FALSE(reserveFileSpace(file.handle(), 1, std::numeric_limits<qint64>::max()));
}

TEST(NamelessFile, AProgramThatWatchesItsFolderIsToldThatItIsWritten) {
    QTemporaryDir dir;
    NamelessFile file(dir.path());
    if (file.handle() < 0) GTEST_SKIP() << "this disk knows no such files";
    // Without IN_NONBLOCK, read() below would wait forever if no event came. The watch begins
    // before the file takes its name, so it catches what that step causes.
    const int watch = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    inotify_add_watch(watch, qPrintable(dir.path()), IN_CLOSE_WRITE);
    EXPECT_TRUE(file.takeName(dir.filePath("final")));
    EXPECT_FALSE(file.takeName(dir.filePath("final")));
    QByteArray news(1000, ' ');
    // read() returns -1 if there is no event. That becomes length 0, and the search for the name
    // fails as it should. An event carries the file name as plain bytes, so searching the buffer
    // is enough.
    news.truncate(int(qMax<ssize_t>(0, read(watch, news.data(), size_t(news.size())))));
    close(watch);
    EXPECT_TRUE(news.contains("final"));
}

// A file server may hold a lease on a file. Another process can open the file only after the server has given the lease
// back.
TEST(FileBytes, AFileOnLeaseIsReadOnceItHasBeenGivenBack) {
    QTemporaryDir dir;
    QFile file(dir.filePath("file"));
    writeFile(file.fileName(), "content");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const int lease = file.handle();
    fcntl(lease, F_SETSIG, SIGURG);  // otherwise opening the file sends this process SIGIO, which would end it
    if (fcntl(lease, F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "this disk knows no leases";
    // F_GETLEASE stops returning F_WRLCK as soon as another open is waiting for the lease. This
    // must run in a second thread, because the reading thread is blocked in that open until the
    // lease is given back.
    std::thread holder([lease] {
        while (fcntl(lease, F_GETLEASE) == F_WRLCK) QThread::msleep(1);
        fcntl(lease, F_SETLEASE, F_UNLCK);
    });
    QByteArray bytes(7, ' ');
    EXPECT_TRUE(readFile(file.fileName(), bytes.data(), bytes.size()));
    EXPECT_EQ(bytes, "content");
    holder.join();
}

TEST(FileAttributes, ASparseLengthTakesNoSpace) {
    QTemporaryDir dir;
    QFile file(dir.filePath("a"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    file.write("start");
    // Without the cast, 5 << 30 would overflow an int.
    ASSERT_TRUE(setSparseLength(file, qint64(5) << 30));
    struct stat facts {};
    ASSERT_EQ(fstat(file.handle(), &facts), 0);
    EXPECT_EQ(facts.st_size, qint64(5) << 30);
    // st_blocks counts units of 512 bytes, so this allows less than 51200 bytes for a length of 5
    // GiB.
    EXPECT_LT(facts.st_blocks, 100);
    // The gap can't begin before the 5 bytes of "start", but may begin later, since disks hand out
    // whole blocks.
    EXPECT_GE(firstGap(file, 0), 5);
    EXPECT_LT(firstGap(file, 0), 1 << 20);
    EXPECT_FALSE(setSparseLength(file, -1));
}

PEER(HoldsALock) {
    // The argument is the kind and the path, such as "shared|/tmp/x/a". Everything after the first
    // bar is the path. The file stays open, because closing it would end the lock.
    const int file = open(qPrintable(peerArgument().section('|', 1)), O_RDONLY);
    const int kind = peerArgument().startsWith("shared") ? LOCK_SH : LOCK_EX;
    ASSERT_EQ(flock(file, kind), 0);
    std::cout << "locked" << std::endl;
    pause();
}

TEST(FileAttributes, ALockOfAnotherProcessIsSeen) {
    QTemporaryDir dir;
    const QString path = dir.filePath("a");
    writeFile(path, "x");
    EXPECT_FALSE(isLockedByOther(path));
    const int own = open(qPrintable(path), O_RDWR);
    // A flock() belongs to the open file, not to the process, so trying to lock the file through a
    // second open would fail here too. Still, the process's own lock must not be reported.
    flock(own, LOCK_EX);
    EXPECT_FALSE(isLockedByOther(path));
    close(own);
    for (const bool exclusive : {false, true}) {
        Peer peer("HoldsALock", (exclusive ? "exclusive|" : "shared|") + path);
        ASSERT_TRUE(peer.waitForOutput("locked"));
        // Only an exclusive lock counts as locked; a shared one must give false.
        EXPECT_EQ(isLockedByOther(path), exclusive);
        rlimit usual{};
        getrlimit(RLIMIT_NOFILE, &usual);
        // With a soft limit of 0 no further file can be opened. The hard limit stays, so that the
        // usual value can be restored before the next peer starts.
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        EXPECT_EQ(isLockedByOther(path), exclusive) << "while no file is free";
        setrlimit(RLIMIT_NOFILE, &usual);
    }
}

PEER(HoldsManyLocks) {
    const QFileInfoList files = QDir(peerArgument()).entryInfoList(QDir::Files);
    for (const QFileInfo& file : files) ASSERT_EQ(flock(open(qPrintable(file.filePath()), O_RDONLY), LOCK_EX), 0);
    std::cout << "locked" << std::endl;
    // This locks and unlocks the folder itself until the process is killed, while the locks on the
    // files in it stay.
    for (const int other = open(qPrintable(peerArgument()), O_RDONLY);;)
        for (const int step : {LOCK_EX, LOCK_UN}) {
            flock(other, step);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
}

// The system's list of locks is long, and another lock ends while it is being read.
TEST(FileAttributes, NoLockIsMissedInALongList) {
    QTemporaryDir dir;
    QStringList paths;
    for (int i = 0; i < 300; ++i) {
        paths << dir.filePath(QString::number(i));
        writeFile(paths.last(), "x");
    }
    Peer peer("HoldsManyLocks", dir.path());
    ASSERT_TRUE(peer.waitForOutput("locked"));
    for (int i = 0; i < 100; ++i) ASSERT_EQ(lockedByOthers(paths).size(), paths.size()) << i;
}

// On overlayfs, which joins several folders, a file can have another device number than in the system's list of locks.
TEST(FileAttributes, ALockIsSeenOnAJoinedDisk) {
    // In this style the child process runs the test program afresh instead of continuing a fork.
    // Whatever look() changes for its process, such as mounts, stays out of the other tests.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto look = [] {
        SmallDisk::askForOne();
        const QTemporaryDir dir;
        const SmallDisk above(dir.filePath("above")), below(dir.filePath("below"));
        const QString joined = dir.filePath("joined"), path = joined + "/a";
        QDir().mkdir(joined);
        writeFile(below.path() + "/a", "x");
        // Two lower folders without an upper one make a read-only disk. The file exists only in
        // the second, and shows through the empty first one.
        const QString parts = "lowerdir=" + above.path() + ':' + below.path();
        if (!below.isReal() || mount("none", qPrintable(joined), "overlay", 0, qPrintable(parts)) != 0)
            return puts("this system lets no user join disks"), true;
        const bool wasLocked = isLockedByOther(path);
        Peer peer("HoldsALock", "exclusive|" + path);
        const bool isSeen = peer.waitForOutput("locked") && isLockedByOther(path);
        // MNT_DETACH is needed because the peer still has a file open on this disk.
        umount2(qPrintable(joined), MNT_DETACH);
        return isSeen && !wasLocked;
    };
    EXPECT_EXIT(std::_Exit(look() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// lockedByOthers() may use an old list of locks. But before it reports a file as locked, it must read a new one.
TEST(FileAttributes, AnOldListOfLocksIsNotBelieved) {
    QTemporaryDir dir;
    const QString path = dir.filePath("a");
    writeFile(path, "x");
    {
        Peer peer("HoldsALock", "exclusive|" + path);
        ASSERT_TRUE(peer.waitForOutput("locked"));
        EXPECT_TRUE(isLockedByOther(path));
    }
    // The peer has ended with its block, and its lock with it. An allowed age of one hour permits
    // a list from before that, yet the answer must be empty.
    EXPECT_TRUE(lockedByOthers({path}, std::chrono::hours(1)).isEmpty());
}

TEST(Directory, ListsFilesAndFoldersAndLinksOnlyWhenAsked) {
    QTemporaryDir dir;
    writeFile(dir.filePath(QString::fromUtf8("ä 文.txt")), "x");
    QDir(dir.path()).mkdir("folder");
    QFile::link(dir.path(), dir.filePath("link"));
    mkfifo(qPrintable(dir.filePath("pipe")), 0600);
    std::vector<DirectoryEntry> entries;
    ASSERT_TRUE(listDirectory(dir.path(), entries));
    ASSERT_EQ(entries.size(), 2u);
    // The order of entries in a folder isn't fixed, so the file is put first.
    if (entries[0].isFolder) std::swap(entries[0], entries[1]);
    EXPECT_EQ(entries[0].name, QString::fromUtf8("ä 文.txt"));
    EXPECT_EQ(entries[1].name, "folder");
    EXPECT_TRUE(entries[1].isFolder);
    QFile::link(dir.filePath("missing"), dir.filePath("to nowhere"));
    ASSERT_TRUE(listDirectory(dir.path(), entries, Links::Followed));
    // The file, the folder and the link to a folder. The pipe and the link to nowhere are left
    // out, and the two entries of the earlier call are gone from the vector.
    EXPECT_EQ(entries.size(), 3u);
    for (const DirectoryEntry& entry : entries) EXPECT_EQ(entry.isFolder, !entry.name.endsWith(".txt"));
    EXPECT_FALSE(listDirectory(dir.filePath("missing"), entries));
}

TEST(Directory, TellsTheWholeNameAlsoOfOneThatBeginsWithAnInvisibleMark) {
    QTemporaryDir dir;
    // The mark is added as a QChar, because fromUtf8() drops one at the start of its input. A
    // listing that decodes names that way would lose it as well.
    const QString name = QString(QChar::ByteOrderMark) + QString::fromUtf8("ä.txt");
    writeFile(dir.filePath(name), "x");
    std::vector<DirectoryEntry> entries;
    ASSERT_TRUE(listDirectory(dir.path(), entries));
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].name, name);
}
