/*
 * Tests the encrypted SQLite layer: values, nested transactions, several threads and processes,
 * full disks, damaged files and unusual file systems. The fixture gives each test a data folder of
 * its own, and Numbers opens the file there and creates a simple table. Trouble is caused from
 * outside: with process limits, by overwriting pages, through a second connection that bypasses
 * the library, and with replacements for system calls. Limits, flags and replaced calls act on the
 * whole process, so they have to be put back before other tests run. Tests on a small disk run in
 * child processes, which hand their result over as an exit code.
 */
#include "base/db/dbbase.h"
#include "base/db/dbutils.h"
#include "base/db/salvage.h"
#include "base/db/table.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QTextCodec>
#include <csignal>
#include <thread>

#include <linux/magic.h>
#include <sys/fsuid.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#define SQLITE_HAS_CODEC  // the header hides the key functions without it
#include <sqlcipher/sqlite3.h>

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "platform/volumes.h"
#include "tests/base/testkit.h"
#include "tests/platform/fulldisk.h"
#include "tests/platform/smalldisk.h"
#include "tests/platform/wholefiles.h"

// Kinds of disks to simulate: one that writes each change to another place, as btrfs does, and one on which no file can
// be mapped for writing.
static bool movesChanges = false, mapsNothing = false;
// Takes the place of the C library's function of this name. It asks the kernel through syscall(),
// because a call by name would end up here again.
extern "C" int fstatfs(int file, struct statfs* disk) noexcept {
    const int result = int(syscall(SYS_fstatfs, file, disk));
    if (movesChanges) disk->f_type = BTRFS_SUPER_MAGIC;
    return result;
}
extern "C" void* mmap(void* place, size_t size, int rights, int kind, int file, off_t from) noexcept {
    // Refuses just shared, writable mappings of files. Memory without a file, which allocators and
    // thread stacks need, must still be available. The comma sets errno before the failure is
    // returned.
    if (mapsNothing && file >= 0 && (kind & MAP_SHARED) && (rights & PROT_WRITE)) return errno = ENODEV, MAP_FAILED;
    return reinterpret_cast<void*>(syscall(SYS_mmap, place, size, rights, kind, file, from));
}

namespace {
const QString password = "correct horse";

// The data folder and the patience are settings of the whole process, so TearDown() resets them
// for the tests that follow.
class Db : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(dir.isValid());
        DbBase::setDataFolder(dir.path());
    }
    void TearDown() override {
        DbBase::setDataFolder({});
        DbConnection::setPatience(std::chrono::seconds(10));
    }
    QString file() const { return dir.filePath("store.db"); }
    QByteArray content() const { return readFile(file()); }

    QTemporaryDir dir;
};

// The default folder ".." leads to the data folder itself, where file() looks for store.db.
// Opening again keeps the rows, because the table is created only if it is absent. `n` is unique,
// but SQLite allows many rows in which it is NULL, and some tests rely on this.
struct Numbers : DbBase {
    Numbers(const QString& folder = "..") : DbBase("store", ::password, folder) {
        run("CREATE TABLE IF NOT EXISTS t (id INTEGER PRIMARY KEY, n INTEGER UNIQUE, s TEXT)");
    }
    int count() {
        SqlQuery rows(db());
        rows.run("SELECT count(*) FROM t");
        // -1 means that the count couldn't be read, which an empty table with its 0 must not be
        // confused with.
        return rows.next() ? rows.intValue(0) : -1;
    }
};

// Opens the file as another process may do, without the library.
sqlite3* openElsewhere(const QString& file) {
    sqlite3* other = nullptr;
    sqlite3_open(file.toUtf8(), &other);
    // The key has to be set before the first access to the file. A wrong one isn't noticed here
    // but at the first statement that reads. The caller closes the connection.
    sqlite3_key(other, password.toUtf8().constData(), password.size());
    return other;
}
bool runs(sqlite3* other, const char* statement) {
    return sqlite3_exec(other, statement, nullptr, nullptr, nullptr) == SQLITE_OK;
}
}  // namespace

TEST_F(Db, KeepsEveryKindOfValueAndHidesThemOnDisk) {
    // Quotes, a percent sign, a backslash, a character of three bytes and a zero in the middle:
    // text that breaks if it is pasted into a statement or treated as a C string.
    const QString text = QString::fromUtf8("d'oh \"50%\" \\ \xe6\x96\x87") + QChar(0) + "end";
    const QDateTime time = QDateTime::fromSecsSinceEpoch(1700000000);
    Numbers store;
    SqlQuery query(store.db());
    ASSERT_TRUE(query.run("CREATE TABLE v (text TEXT, big BIGINT, time INTEGER, unset INTEGER, none, bytes)"));
    ASSERT_TRUE(query.run("INSERT INTO v VALUES (?,?,?,?,?,?)", text, quint64(-2), QVariant(time), QDateTime(),
                          QVariant(), QVariant(QByteArray("a\0b", 3))));
    EXPECT_EQ(query.lastInsertId().toInt(), 1);

    ASSERT_TRUE(query.run("SELECT * FROM v WHERE text = ?", text));
    ASSERT_TRUE(query.next());
    EXPECT_EQ(query.stringValue(0), text);
    // SQLite's integers are signed, so this value is stored as -2, and the cast brings back
    // 18446744073709551614.
    EXPECT_EQ(quint64(query.longLongValue(1)), quint64(-2));
    EXPECT_EQ(query.timeValue(2), time);
    // A time that isn't set is stored as 2^32 - 1. The name in capitals shows that columns are
    // found regardless of case.
    EXPECT_EQ(query.value("UNSET").toLongLong(), 4294967295);
    EXPECT_TRUE(query.value(4).isNull());
    EXPECT_EQ(query.stringValue(4), QString());
    EXPECT_EQ(query.value("bytes").toByteArray(), QByteArray("a\0b", 3));
    EXPECT_FALSE(query.next());

    // Half of a surrogate pair has no form in UTF-8, so it is replaced with U+FFFD and the rest of
    // the name survives.
    ASSERT_TRUE(query.run("SELECT ?", "half a pair " + QString(QChar(0xd83d)) + ".jpg") && query.next());
    EXPECT_EQ(query.stringValue(0), "half a pair " + QString(QChar::ReplacementCharacter) + ".jpg");
    // Decoders tend to drop a byte order mark at the start of a text. Here it belongs to the value
    // and must be kept.
    const QString marked = QString(QChar::ByteOrderMark) + ".jpg";
    ASSERT_TRUE(query.run("SELECT ?", marked) && query.next());
    EXPECT_EQ(query.stringValue(0), marked);

    EXPECT_FALSE(query.run("SELECT * FROM v WHERE text = ?")) << "a value is missing";
    EXPECT_FALSE(query.run("SELECT nonsense"));
    EXPECT_FALSE(query.next());
    // An empty file would pass the next check without proving anything. An unencrypted database
    // begins with the words "SQLite format".
    EXPECT_FALSE(content().isEmpty());
    EXPECT_FALSE(content().contains("SQLite format"));
}

TEST_F(Db, EqualNamesReachOneFileAndNestedTransactionsUndoOnlyTheirOwn) {
    // ".." and "../" name the same folder, so both objects work on the same file, and a
    // transaction of `other` is nested in the one of `store`.
    Numbers store, other("../");
    ASSERT_TRUE(store.transaction());
    EXPECT_TRUE(store.run("INSERT INTO t (n) VALUES (?)", 1));
    {
        // There is no commit(), so the end of the block undoes row 2 and leaves the outer
        // transaction with row 1 alone.
        DbTransaction inner(other);
        EXPECT_TRUE(other.run("INSERT INTO t (n) VALUES (?)", 2));
    }
    {
        DbTransaction inner(other);
        EXPECT_TRUE(other.run("INSERT INTO t (n) VALUES (?)", 3));
        EXPECT_TRUE(inner.commit());
    }
    EXPECT_TRUE(store.commit());
    // Rows 1 and 3 remain.
    EXPECT_EQ(other.count(), 2);

    ASSERT_TRUE(store.transaction());
    EXPECT_TRUE(store.run("DELETE FROM t"));
    EXPECT_TRUE(store.rollback());
    EXPECT_EQ(store.count(), 2);
    EXPECT_FALSE(store.commit()) << "nothing is open";
    EXPECT_FALSE(store.rollback());
}

// Threads 1 and 3 write a row in two steps inside a transaction, while threads 0 and 2 read the
// table. A reader that finds a row without "done" has looked into an unfinished transaction.
TEST_F(Db, OtherThreadsWaitForATransactionAndForAQueryWithRowsLeft) {
    Numbers store;
    ASSERT_TRUE(store.run("INSERT INTO t (n) VALUES (0)"));
    std::vector<std::thread> threads;
    std::atomic<int> torn{0};
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 1; i <= 50; ++i) {
                if (thread % 2) {
                    DbTransaction transaction(store);
                    SqlQuery insert(store.db());
                    insert.run("INSERT INTO t (n) VALUES (?)", thread * 1000 + i);
                    // If another thread could insert in between, this would be the id of its row.
                    // The update below, which also asks for the own number, would then change
                    // nothing and count as torn.
                    const int id = insert.lastInsertId().toInt();
                    insert.run("UPDATE t SET s='done' WHERE id=? AND n=?", id, thread * 1000 + i);
                    torn += insert.numRowsAffected() != 1 || !transaction.commit();
                } else {
                    SqlQuery rows(store.db());
                    rows.run("SELECT n, s FROM t");
                    while (rows.next()) torn += rows.intValue(0) != 0 && rows.stringValue(1) != "done";
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(torn, 0);
    // Two writers with 50 rows each, and the first row with n = 0, which the readers skip because
    // it never gets a text.
    EXPECT_EQ(store.count(), 101);
}

TEST_F(Db, AFileThatCantBeReadIsRefusedAndLeftAlone) {
    { EXPECT_TRUE(Numbers().run("INSERT INTO t (n) VALUES (1)")); }
    // Read after the block has ended and the store is closed, so these bytes are a complete
    // database to return to later.
    const QByteArray whole = content();
    const struct {
        const char* what;
        QByteArray bytes;
        QString password;
    } cases[] = {{"a broken header", QByteArray(100, 'x') + whole.mid(100), password},
                 {"another file", "notes", password},
                 {"another password", whole, "wrong"},
                 {"no password", whole, ""}};
    for (const auto& file : cases) {
        SCOPED_TRACE(file.what);
        writeFile(this->file(), file.bytes);
        LoggedLines log;
        DbBase store("store", file.password, "..");
        EXPECT_FALSE(store.isOpen());
        EXPECT_FALSE(store.transaction());
        EXPECT_FALSE(store.run("CREATE TABLE other (id INTEGER)"));
        // Opening fails and is logged once. The two calls that follow on the closed store fail
        // without further lines.
        EXPECT_EQ(log.all().size(), 1);
        EXPECT_EQ(log.with("store.db: open").size(), 1);
        // The file may be somebody else's or just have another password, so it must be neither
        // replaced nor repaired.
        EXPECT_EQ(content(), file.bytes);
    }
    // The last case has written the whole file back, so the right password finds the row again.
    EXPECT_EQ(Numbers().count(), 1);
}

TEST_F(Db, AReadOnlyFileStaysAsItIs) {
    { EXPECT_TRUE(Numbers().run("INSERT INTO t (n) VALUES (1)")); }
    const QByteArray before = content();
    QFile::setPermissions(file(), QFile::ReadOwner | QFile::ReadGroup | QFile::ReadOther);
    // Lets everybody enter the folder and write to it, since a temporary folder is open to its
    // owner alone. So the missing right to write the file itself is what counts below.
    QFile::setPermissions(dir.path(), QFile::Permissions(0x7777));
    setfsuid(65534);  // this thread loses root's right to write everything
    {
        DbBase store("store", password, "..");
        EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (2)"));
        EXPECT_FALSE(store.transaction());
        SqlQuery rows(store.db());
        EXPECT_TRUE(rows.run("SELECT n FROM t"));
    }
    // The rights have to return before the file is read here and the folder is removed.
    setfsuid(geteuid());
    EXPECT_EQ(content(), before);
}

TEST_F(Db, AFullDiskUndoesTheWholeTransactionAndSaysSo) {
    Numbers store;
    ASSERT_TRUE(store.run("INSERT INTO t (n) VALUES (1)"));
    // With pages of 1024 bytes this is a limit of about 40 KB, so a text of 100,000 characters
    // can't fit.
    ASSERT_TRUE(store.run("PRAGMA max_page_count=40"));
    const QString big(100'000, 'x');

    // If the second of these statements fails, SQLite undoes only this statement. But the library must undo the whole
    // transaction.
    for (const char* tooMuch : {"INSERT INTO t (n, s) VALUES (3, ?)", "INSERT INTO t (n, s) SELECT n + 10, ? FROM t"}) {
        ASSERT_TRUE(store.transaction());
        // This row fits. It must vanish nevertheless, because it belongs to the same transaction
        // as the statement that fails next.
        EXPECT_TRUE(store.run("INSERT INTO t (n) VALUES (2)"));
        EXPECT_FALSE(store.run(tooMuch, big));
        // The transaction is lost: all that follows in it must fail, too.
        store.transaction();
        EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (4)"));
        EXPECT_FALSE(store.commit());
        EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (5)"));
        // The transaction() above opened a nested level, so two commits are needed to close both.
        // Neither may claim success, and the insert between them must fail, or it would be stored
        // without the rows before it.
        EXPECT_FALSE(store.commit());
        EXPECT_EQ(store.count(), 1);
        EXPECT_TRUE(store.run("UPDATE t SET s='y'")) << "the next write has its own chance";
    }
}

TEST_F(Db, AFullDiskIsReadAndTakesWritesAsSoonAsThereIsRoom) {
    { EXPECT_TRUE(Numbers().run("INSERT INTO t (n) VALUES (1)")); }
    // A write beyond the size limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write returns an error, much like on a full disk.
    const auto usualSignal = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // The upper limit stays as it was, so that the usual limit can be set again afterwards.
    const rlimit full{0, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    DbBase store("store", password, "..");
    SqlQuery rows(store.db());
    EXPECT_TRUE(rows.run("SELECT n FROM t") && rows.next());
    rows.finish();
    EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (2)"));
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, usualSignal);
    // The same object must recover as soon as there is room, without being opened anew.
    EXPECT_TRUE(store.run("INSERT INTO t (n) VALUES (3)"));
}

// The number of free file descriptors decides at which step the creation of the database fails.
TEST_F(Db, OneThatIsMadeWhileThereAreTooFewFilesWorksLater) {
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // Tries zero to four free descriptors, so that the creation breaks off at different points.
    // Each try uses a database of its own, named after the number.
    for (int left = 0; left < 5; ++left) {
        const QString name = QString::number(left);
        // A low limit keeps the number of duplicates small that are needed to use up the
        // descriptors.
        const rlimit few{256, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        std::vector<int> taken;
        // Duplicates stderr until no descriptor is left. The next line then frees just `left` of
        // them.
        for (int file; (file = dup(STDERR_FILENO)) >= 0;) taken.push_back(file);
        for (int i = 0; i < left; ++i) close(taken[size_t(i)]);
        DbBase store(name, password, "..");
        store.emptyLog();
        // The first `left` descriptors are closed already, and their numbers may now belong to the
        // database. So this starts after them.
        for (size_t i = size_t(left); i < taken.size(); ++i) close(taken[i]);
        setrlimit(RLIMIT_NOFILE, &usual);
        EXPECT_TRUE(store.run("CREATE TABLE t (n INTEGER)") && store.emptyLog()) << left;
    }
}

// If the write-ahead log can't grow any more, the library has to make room in it. Then a single change succeeds. A
// transaction may fail, but not the next one.
TEST_F(Db, AWriteThatFindsNoRoomGetsThatOfTheLog) {
    Numbers store;
    ASSERT_TRUE(store.run("INSERT INTO t (n, s) VALUES (1, '')"));
    const auto change = [&](int value) { return store.run("UPDATE t SET s=?", value); };
    const QFileInfo log(file() + "-wal");
    // A new QFileInfo is made in each round, because an existing one may remember the old size.
    for (int i = 0; QFileInfo(log.filePath()).size() < 500'000; ++i) ASSERT_TRUE(change(i));
    EXPECT_TRUE(store.emptyLog());
    EXPECT_EQ(QFileInfo(log.filePath()).size(), 0);

    const FullDisk full(100'000);
    // Each change appends at least one page of 1024 bytes with a header of 24 bytes to the log.
    // 300 of them need about 314,000 bytes, so the log has to be emptied on the way.
    for (int i = 0; i < 300; ++i) ASSERT_TRUE(change(i)) << i;
    int lost = 0;
    for (int i = 0; i < 300; ++i) {
        DbTransaction transaction(store);
        const bool written = change(i) && transaction.commit();
        // Counts failures in a row: a success sets it back to 0. One failure is allowed, but the
        // attempt after it must find the room that was made.
        lost = written ? 0 : lost + 1;
        ASSERT_LT(lost, 2) << "the second attempt has the room";
    }
}

namespace {
// Runs each function in a process of its own, all on the same small disk. They return 0 if all went well.
void playOnSmallDisk(std::initializer_list<int (*)(SmallDisk&, Numbers&)> plays) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto run = [plays] {
        SmallDisk::askForOne();
        QTemporaryDir folder;
        SmallDisk disk(folder.filePath("disk"));
        // Where no such disk can be made, the child reports success, so the test passes without
        // having checked anything.
        if (!disk.isReal()) return puts("this system lets no user have a disk"), 0;
        DbBase::setDataFolder(disk.path());
        int result = 0;
        for (const auto play : plays) {
            // The players run one after the other, and each finds the files as the last one left
            // them. The store is opened after the fork, since an SQLite connection must not be
            // carried into a child process.
            const pid_t player = fork();
            if (player == 0) {
                Numbers store;
                // Creates the numbers 0 to 99 for the first player. For later ones they exist
                // already, and their rows stay unchanged.
                for (int i = 0; i < 100; ++i) store.run("INSERT OR IGNORE INTO t (n, s) VALUES (?, 'some text')", i);
                // Skips destructors, so the database isn't closed and its log stays behind. The
                // next player has to cope with that.
                std::_Exit(play(disk, store));  // as if it had been killed
            }
            int end = 1;
            waitpid(player, &end, 0);
            // Keeps the code of the first player that failed, so a later one can't hide it. A
            // player that was killed by a signal counts as 1.
            if (end != 0 && result == 0) result = WIFEXITED(end) ? WEXITSTATUS(end) : 1;
        }
        return result;
    };
    EXPECT_EXIT(std::_Exit(run()), testing::ExitedWithCode(0), "");
}
}  // namespace

namespace {
// Other programs have filled the disk, and take all space that the database gives back.
int changeRowsOnFullDisk(SmallDisk& disk, Numbers& store) {
    disk.leaveRoom(0);
    int lost = 0;
    for (int i = 0; i < 3000; ++i) {
        // `i % 100` always meets a row that exists, so the table gets no new rows. After each
        // change the disk is filled again, which takes away whatever the database has just freed.
        if (!store.run("UPDATE t SET s=? WHERE n=?", QString::number(i), i % 100)) ++lost;
        disk.leaveRoom(0);
    }
    return lost ? 2 : 0;
}

// Two texts of 800 characters don't fit in a page of 1024 bytes, so each row needs a new page. `n`
// stays NULL and can't collide.
bool addRow(Numbers& store) { return store.run("INSERT INTO t (s) VALUES (?)", QString(800, 'x')); }
int pagesOf(Numbers& store) {
    SqlQuery rows(store.db());
    rows.run("PRAGMA page_count");
    return rows.next() ? rows.intValue(0) : 0;
}

int fillDiskAfterNewRows(SmallDisk& disk, Numbers& store) {
    // Starts with an emptied log, so the rows below have to bring their own room with them. The
    // different return codes tell which step has failed.
    if (!store.run("UPDATE t SET s='other' WHERE n=0") || !store.emptyLog()) return 4;
    // There are 4 MiB for ten new rows. Afterwards the disk is filled, and changes of existing
    // rows must still succeed.
    disk.leaveRoom(4 << 20);
    for (int i = 0; i < 10; ++i) {
        DbTransaction transaction(store);
        if (!addRow(store) || !transaction.commit()) return 5;
    }
    return changeRowsOnFullDisk(disk, store);
}

// The database file grows by 256 pages at a time. Fills it nearly to its end, so that the next rows need a larger file.
int fillFileThenDisk(SmallDisk& disk, Numbers& store) {
    disk.leaveRoom();
    // Stops with at most 6 pages left in the block of 256. Ten more rows, at a page each, then go
    // beyond its end.
    while (pagesOf(store) % 256 < 250)
        if (!addRow(store)) return 3;
    return fillDiskAfterNewRows(disk, store);
}

// Cuts off the reserved room at the end of the database file. Files of older versions may lack it.
int endFileWithItsLastPage(SmallDisk& disk, Numbers& store) {
    // The pages are counted first and the log is then moved into the file, so that cutting it
    // after the last page loses no data.
    const qint64 size = pagesOf(store) * 1024;
    return store.emptyLog() && QFile::resize(disk.path() + "/store.db", size) ? 0 : 6;
}
}  // namespace

TEST_F(Db, ChangesOfRowsNeedNoRoomOnTheDisk) {
    // The order matters. The second player starts from the log of a killed one, and the last one
    // adds rows to a file whose reserved room has just been cut off.
    playOnSmallDisk(
        {changeRowsOnFullDisk, changeRowsOnFullDisk, fillFileThenDisk, endFileWithItsLastPage, fillDiskAfterNewRows});
}

TEST_F(Db, ATransactionThatFillsTheDiskGivesItsRoomBack) {
    playOnSmallDisk({[](SmallDisk& disk, Numbers& store) {
        constexpr qint64 room = 24 << 20;
        disk.leaveRoom(room);
        {
            DbTransaction transaction(store);
            while (store.run("INSERT INTO t (s) VALUES (?)", QString(1'000'000, 'x'))) continue;
            // The insert that ended the loop has failed, so the transaction is lost, and a
            // successful commit would be wrong.
            if (transaction.commit()) return 2;
        }
        VolumeSpace left;
        // The transaction ended with the block above. Of the 24 MiB, more than 21 must be free
        // again, so the log may not keep the size that it had grown to.
        return readVolumeSpace(disk.path(), left) && left.free > room - (3 << 20) ? 0 : 3;
    }});
}

// When disk space is scarce, the write-ahead log is moved into the database file more often. All threads wait for that,
// so it must not happen with each transaction.
TEST_F(Db, AScarceDiskIsNotWaitedForByEachTransaction) {
    playOnSmallDisk({[](SmallDisk& disk, Numbers& store) {
        disk.leaveRoom(8 << 20);
        QByteArray before;
        int waits = 0;
        for (int i = 0; i < 200; ++i) {
            DbTransaction transaction(store);
            const QByteArray file = readFile(disk.path() + "/store.db");
            // The file changes when the log is moved into it, so this counts the moves. The first
            // round always counts, because `before` is still empty.
            if (file != before) ++waits;
            before = file;
            if (!store.run("UPDATE t SET s=? WHERE n=?", i, i % 100) || !transaction.commit()) return 2;
        }
        // More than one means that the log was moved at least once during the changes. Less than
        // 50 in 200 transactions means that it isn't done for each.
        return waits > 1 && waits < 50 ? 0 : 3;
    }});
}

TEST_F(Db, TheFolderIsTheOneThatOtherFilesOfItsNameAreIn) {
    QTextCodec* const usual = QTextCodec::codecForLocale();
    // Qt now writes the "ü" of a file name as one byte, while UTF-8 needs two. If the library gave
    // SQLite the name in UTF-8, the database would land in another folder than Qt's own files.
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("ISO-8859-1"));
    // The text is split because "c" is a hexadecimal digit and would otherwise be read as part of
    // the escape before it.
    const QString folder =
        dir.filePath(QString::fromUtf8("b\xc3\xbc"
                                       "cher"));
    DbBase::setDataFolder(folder);
    EXPECT_TRUE(Numbers().isOpen());
    EXPECT_TRUE(QFile::exists(folder + "/store.db"));
    // Has to happen while this codec is set, since the usual one may lead to another name on the
    // disk.
    QDir(folder).removeRecursively();
    QTextCodec::setCodecForLocale(usual);
}

TEST_F(Db, RowsThatBreakOffAreToldFromRowsThatEnd) {
    Numbers store;
    // The second number has no positive counterpart in 64 bits, so abs() fails on it after the
    // first row has been delivered.
    ASSERT_TRUE(store.run("INSERT INTO t (n) VALUES (1), (-9223372036854775808)"));
    SqlQuery rows(store.db());
    for (const bool isWhole : {false, true}) {
        ASSERT_TRUE(rows.run(isWhole ? "SELECT n FROM t ORDER BY id" : "SELECT abs(n) FROM t ORDER BY id"));
        int count = 0;
        while (rows.next()) ++count;
        EXPECT_EQ(count, isWhole ? 2 : 1);
        // next() returns false in both cases, so only hasFailed() tells a complete result from a
        // broken one. The second round also shows that a new query clears the old failure.
        EXPECT_EQ(rows.hasFailed(), !isWhole);
    }
    EXPECT_FALSE(rows.run("SELECT nonsense"));
    EXPECT_TRUE(rows.hasFailed());
}

// A bad sector or a power cut may damage a page. SQLite then reads no rows after it, and refuses to write. So the
// library copies the readable rows to a new file.
TEST_F(Db, ADamagedPageTakesFewRowsAlongAndNothingElse) {
    // Pages are counted from 0 here, so `page * 1024` is where the page begins. It is overwritten
    // with zeros.
    const auto damage = [this](int page) {
        QFile database(file());
        ASSERT_TRUE(database.open(QFile::ReadWrite) && database.seek(page * 1024) &&
                    database.write(QByteArray(1024, 0)) == 1024);
    };
    const auto kept = [this] { return QDir(dir.path()).entryList({"store.db.damaged-*"}).size(); };
    auto store = std::make_unique<Numbers>();
    // AUTOINCREMENT makes SQLite remember the highest id that was ever used. Row 2 is deleted
    // below, so a repair that copies only rows would give its number out again.
    ASSERT_TRUE(store->run("CREATE TABLE other (id INTEGER PRIMARY KEY AUTOINCREMENT, s TEXT)") &&
                store->transaction());
    for (int i = 0; i < 1000; ++i) store->run("INSERT INTO t (n, s) VALUES (?,?)", i, QString(200, 'x'));
    store->run("INSERT INTO other (s) VALUES ('a'), ('b')");
    store->run("DELETE FROM other WHERE id=2");
    ASSERT_TRUE(store->commit());

    int times = 0;
    for (const int page : {100, 200, 2}) {  // two leaves of the table's tree, and its root
        store.reset();
        damage(page);
        // The statement makes this connection really use the file. Replacing it now would leave
        // the other process working on the old one, so the repair has to wait.
        sqlite3* const other = openElsewhere(file());
        ASSERT_TRUE(runs(other, "SELECT count(*) FROM sqlite_master"));
        store = std::make_unique<Numbers>();
        EXPECT_EQ(kept(), times) << "another process uses it";
        store.reset();
        sqlite3_close(other);

        store = std::make_unique<Numbers>();
        EXPECT_EQ(kept(), ++times);
        // For a lost leaf, most of the 1000 rows must return. Without the root, there may be no
        // way to any of them, so no number is demanded.
        EXPECT_GE(store->count(), page > 2 ? 700 : 0);
        // 10,100, 10,200 and 10,002 collide neither with each other nor with the numbers 0 to 999.
        EXPECT_TRUE(store->run("INSERT INTO t (n) VALUES (?)", 10'000 + page));
        SqlQuery rows(store->db());
        EXPECT_TRUE(rows.run("INSERT INTO other (s) VALUES ('c')"));
        // Each round adds one row, so the ids are 3, 4 and 5.
        EXPECT_EQ(rows.lastInsertId().toInt(), 2 + times) << "a number is never given again";
    }

    // Each of three bad sectors damages four pages. The rows in the other pages must still be read.
    store.reset();
    const int before = std::make_unique<Numbers>()->count();
    for (const int sector : {60, 120, 180})
        for (int page = sector; page < sector + 4; ++page) damage(page);
    store = std::make_unique<Numbers>();
    EXPECT_EQ(kept(), ++times);
    // Three sectors of four pages are 12 pages. With texts of 200 characters, a page of 1024 bytes
    // holds at most 5 rows, so no more than 60 may be lost.
    EXPECT_GE(store->count(), before - 12 * 5);

    store.reset();
    const auto rows = std::make_unique<Numbers>()->count();
    ASSERT_TRUE(QFile::rename(file(), file() + ".new"));  // as after a kill before the last step of the repair
    store = std::make_unique<Numbers>();
    EXPECT_EQ(store->count(), rows);

    // A large database is checked for damage only after a read has failed.
    for (int i = 0; i < 30; ++i) store->run("INSERT INTO t (s) VALUES (?)", QString(100'000, 'x'));
    store.reset();
    damage(1000);
    store = std::make_unique<Numbers>();
    EXPECT_EQ(kept(), times);
    // The sum has to read the whole text of each row, and so it meets the damaged page. The repair
    // follows when the database is opened the next time.
    EXPECT_FALSE(store->run("SELECT sum(length(s)) FROM t"));
    store.reset();
    store = std::make_unique<Numbers>();
    EXPECT_EQ(kept(), ++times);

    store.reset();
    damage(0);  // zeros: a power cut may leave a new file like this
    store = std::make_unique<Numbers>();
    EXPECT_EQ(store->count(), 0);
    EXPECT_TRUE(store->run("INSERT INTO t (n) VALUES (1)"));
    // The damaged file is put aside once more, although the new database starts empty.
    EXPECT_EQ(kept(), times + 1);
}

// The log can hold rows that are nowhere else. SQLite would delete it if the database file is empty.
TEST_F(Db, AnEmptiedFileIsDamagedAndKeepsTheRowsOfItsLog) {
    const struct {
        const char* what;
        int rowsInFile;  // the rows that had been moved from the log into the file before; -1: the file is new
        int rowsInLog;
        int logBytes;  // -1: all
        int rows;      // at least so many are there again
        int kept;      // damaged files that were put aside
    } cases[] = {
        {"the log has everything", -1, 1000, -1, 1000, 1},  {"the log has the later rows", 1000, 1000, -1, 1000, 1},
        {"the log has no first page", 1000, 0, -1, 0, 1},   {"killed while it made the file", -1, 1, 0, 0, 0},
        {"killed while it began the log", -1, 1, 32, 0, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        const QTemporaryDir folder, emptied;
        const QString copy = emptied.filePath("store.db");
        DbBase::setDataFolder(folder.path());
        {
            Numbers store;
            const auto add = [&](int count) {
                DbTransaction all(store);
                for (int i = 0; i < count; ++i) store.run("INSERT INTO t (s) VALUES (?)", QString(200, 'x'));
                return all.commit();
            };
            const QString original = folder.filePath("store.db");
            if (test.rowsInFile > 0) {
                // Moves the rows into the database file. The small update after it gives the new
                // log an entry that has nothing to do with those rows.
                ASSERT_TRUE(add(test.rowsInFile) && DbConnection::of(original)->emptyLog());
                ASSERT_TRUE(store.run("UPDATE t SET s='y' WHERE id=1"));
            }
            ASSERT_TRUE(add(test.rowsInLog));
            // Makes an empty database file and puts a copy of the log beside it. The store must
            // still be open, because closing it could move the log into the original file.
            ASSERT_TRUE(QFile(copy).open(QFile::WriteOnly) && QFile::copy(original + "-wal", copy + "-wal"));
        }
        // 32 bytes are just the header of a write-ahead log, without any page. Such a log holds
        // nothing to rescue, so no damaged file is expected.
        ASSERT_TRUE(test.logBytes < 0 || QFile::resize(copy + "-wal", test.logBytes));
        DbBase::setDataFolder(emptied.path());
        const int rows = Numbers().count();
        EXPECT_GE(rows, test.rows);
        EXPECT_TRUE(Numbers().run("INSERT INTO t (n) VALUES (1)"));
        // The rescued database must also take new rows and keep them when it is opened again.
        EXPECT_EQ(Numbers().count(), rows + 1);
        EXPECT_EQ(QDir(emptied.path()).entryList({"store.db.damaged-*"}).size(), test.kept);
    }
}

// A file that can't be opened seems to be damaged from its first page on. It must not be replaced by an empty one.
TEST_F(Db, OnlyAFileThatCouldBeOpenedIsReplaced) {
    std::make_unique<Numbers>()->run("INSERT INTO t (n) VALUES (1)");
    EXPECT_FALSE(replaceDamaged(file(), {}));  // SQLite takes no empty password
    EXPECT_EQ(std::make_unique<Numbers>()->count(), 1);
}

// Simulates a bad sector in the file with this inode.
static ino_t brokenFile = 0;
// Takes the place of pread() in SQLite. A read fails if it touches one of the four pages from
// number 2000 on, and other reads are passed on. The inode, unlike the name, stays with the
// damaged file when it is renamed.
static ssize_t readAroundBadSector(int file, void* bytes, size_t count, off64_t place) {
    constexpr off64_t Begin = 2000 * 1024, End = Begin + 4096;
    struct stat facts {};
    const bool isBad =
        fstat(file, &facts) == 0 && facts.st_ino == brokenFile && place < End && place + off64_t(count) > Begin;
    if (isBad) errno = EIO;
    return isBad ? -1 : pread64(file, bytes, count, place);
}

TEST_F(Db, WhatADiskCantReadIsLeftBehind) {
    auto store = std::make_unique<Numbers>();
    ASSERT_TRUE(store->transaction());
    // At most 5 such rows fit in a page, so there are at least 3000 pages, and the bad sector at
    // page 2000 lies inside the table.
    for (int i = 0; i < 15'000; ++i) store->run("INSERT INTO t (n, s) VALUES (?,?)", i, QString(200, 'x'));
    ASSERT_TRUE(store->commit());
    store.reset();
    struct stat facts {};
    ASSERT_EQ(stat(file().toUtf8(), &facts), 0);
    brokenFile = facts.st_ino;
    sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
    const auto read = reinterpret_cast<sqlite3_syscall_ptr>(readAroundBadSector);
    // SQLite may read through either name, so both are replaced. SQLITE_OK is 0, so the sum equals
    // it if both calls succeed.
    ASSERT_EQ(system->xSetSystemCall(system, "pread64", read) + system->xSetSystemCall(system, "pread", read),
              SQLITE_OK);
    store = std::make_unique<Numbers>();
    EXPECT_FALSE(store->run("SELECT sum(length(s)) FROM t"));
    store.reset();
    store = std::make_unique<Numbers>();
    // Four unreadable pages with at most 5 rows each may cost 20 rows.
    EXPECT_GE(store->count(), 15'000 - 4 * 5);
    // The rescued rows are in a new file with another inode, so reading them no longer meets the
    // bad sector.
    EXPECT_TRUE(store->run("SELECT sum(length(s)) FROM t"));
    // A null pointer restores SQLite's own function. Without this, later tests would still read
    // through the replacement.
    for (const char* name : {"pread64", "pread"}) system->xSetSystemCall(system, name, nullptr);
}

TEST_F(Db, AFileThatAnotherProcessHasLockedIsWaitedForThenRefused) {
    auto store = std::make_unique<Numbers>();
    sqlite3* const other = openElsewhere(file());
    // Takes the right to write at once, before anything is changed. The insert below then has to
    // wait until the thread commits.
    ASSERT_TRUE(runs(other, "BEGIN IMMEDIATE"));
    std::thread letsGo([&] { runs(other, "COMMIT"); });
    EXPECT_TRUE(store->run("INSERT INTO t (n) VALUES (1)"));
    letsGo.join();

    store.reset();
    // With the usual patience of ten seconds, each refused write below would take that long.
    // TearDown() sets it back.
    DbConnection::setPatience(std::chrono::milliseconds(20));
    ASSERT_TRUE(runs(other, "BEGIN IMMEDIATE"));
    store = std::make_unique<Numbers>();
    EXPECT_FALSE(store->transaction());
    EXPECT_FALSE(store->run("INSERT INTO t (n) VALUES (2)"));
    EXPECT_EQ(store->count(), 1) << "reading goes on";
    // Closing the connection also ends its open transaction.
    sqlite3_close(other);
}

// For its write-ahead log, SQLite maps a file ("-shm") into memory. Some file systems can't do that. On others, writing
// to this memory kills the process if the disk is full. On both, the database must work without the log.
TEST_F(Db, WhereNoLogCanBeSharedThereIsNone) {
    sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
    // SQLite calls mmap() through a table of its own, so the replacement is entered there as well.
    ASSERT_EQ(system->xSetSystemCall(system, "mmap", reinterpret_cast<sqlite3_syscall_ptr>(mmap)), SQLITE_OK);
    for (bool* const isSo : {&movesChanges, &mapsNothing}) {
        SCOPED_TRACE(isSo == &movesChanges ? "changes go to another place" : "no file is mapped for writing");
        const QTemporaryDir folder;
        const QString moved = folder.filePath("store.db");
        {
            DbBase::setDataFolder(dir.path());
            Numbers store;
            // The second round opens the same file again, so the row of the first one is deleted
            // before its number is used anew.
            ASSERT_TRUE(store.run("DELETE FROM t") && store.run("INSERT INTO t (n) VALUES (1)"));
            // Copies the open database with its write-ahead log, as a kill would leave them.
            for (const char* part : {"", "-wal"}) ASSERT_TRUE(QFile::copy(file() + part, moved + part));
        }
        DbBase::setDataFolder(folder.path());
        *isSo = true;
        auto store = std::make_unique<Numbers>();
        // This row may still be in the copied log alone, so the log has to be read before the
        // database does without one.
        EXPECT_EQ(store->count(), 1);
        sqlite3* const other = openElsewhere(moved);
        EXPECT_TRUE(runs(other, "INSERT INTO t (n) VALUES (2)"));
        EXPECT_TRUE(store->run("INSERT INTO t (n) VALUES (3)") && store->flush());
        // This is the file that would be mapped into memory, so its absence shows that the log is
        // really not in use.
        EXPECT_FALSE(QFile::exists(moved + "-shm"));
        *isSo = false;

        // A process with an older version switches the database to a log (WAL). Then both processes must use the log.
        store.reset();
        ASSERT_TRUE(runs(other, "PRAGMA journal_mode=WAL; INSERT INTO t (n) VALUES (4)"));
        movesChanges = true;
        store = std::make_unique<Numbers>();
        // Rows 1 to 4 were written by both sides, before and after the switch. Finding them all
        // means that the library reads the log again, although the disk is of the kind that it
        // avoids logs on.
        EXPECT_EQ(store->count(), 4);
        EXPECT_TRUE(store->run("INSERT INTO t (n) VALUES (5)") && runs(other, "INSERT INTO t (n) VALUES (6)"));
        EXPECT_EQ(store->count(), 6);
        movesChanges = false;
        sqlite3_close(other);
    }
    system->xSetSystemCall(system, "mmap", nullptr);
}

// On btrfs (`movesChanges`) the database has no log. Each transaction opens a journal instead, which needs a free file
// descriptor.
TEST_F(Db, WhatHasFoundNoFreeFileIsLostAsAWhole) {
    movesChanges = true;
    Numbers store;
    const int before = store.count();
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // Files that are open already stay usable, but no new one can be opened under this limit.
    const rlimit none{1, usual.rlim_max};
    DbTransaction transaction(store);
    setrlimit(RLIMIT_NOFILE, &none);
    // The transaction has begun before the shortage, so it is the first write that fails, when it
    // needs its journal.
    EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (1)"));
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_FALSE(store.run("INSERT INTO t (n) VALUES (2)")) << "it would be there without the first one";
    EXPECT_TRUE(store.isTransactionLost()) << "who writes later wouldn't try again";
    EXPECT_FALSE(transaction.commit());
    // Neither row is there: the second was refused although a descriptor was free again by then.
    EXPECT_EQ(store.count(), before);
    movesChanges = false;
}

TEST_F(Db, AColumnIsAddedOnceWithItsDefault) {
    Numbers store;
    ASSERT_TRUE(store.run("INSERT INTO t (n) VALUES (1)"));
    SqlQuery query(store.db());
    // The second call finds the column and reports success, so a start of the program may repeat
    // it.
    for (int start = 0; start < 2; ++start) EXPECT_TRUE(DBUtils::addField(query, "t", "MD5 TEXT DEFAULT MD5"));
    EXPECT_TRUE(DBUtils::isFieldExists(query, "t", "md5"));
    EXPECT_FALSE(DBUtils::isFieldExists(query, "t", "MD TEXT"));
    ASSERT_TRUE(query.run("SELECT md5 FROM t"));
    ASSERT_TRUE(query.next());
    // The row is older than the column, so this value can come only from the default.
    EXPECT_EQ(query.stringValue(0), "MD5");
}

namespace {
enum Selector { Lsid, Size, Hash, Started };
// Describes each column with its SQL type, the selector that names it in changes, and its link to
// the record. `flags` has no link, so it exists only in the database. `HASH` is linked to
// CloudFile, so other records of the base type can't supply it.
const Table<CloudFileBase>& files() {
    static const Table<CloudFileBase> table(
        "Files",
        {
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&CloudFileBase::id>()},
            {"lsid", "TEXT", Lsid, field<&CloudFileBase::getlsid, &CloudFileBase::setlsid>()},
            {"size", "BIGINT DEFAULT 7", Size, field<&CloudFileBase::size>()},
            {"HASH", "TEXT", Hash, field<&CloudFile::getHASH, &CloudFile::setHASH>()},
            {"started", "INTEGER", Started,
             field<&CloudFileBase::gettaskStartTime, &CloudFileBase::settaskStartTime>()},
            {"flags", "INTEGER"},
        },
        {{"idxSize", "size", Index::WithTable}, {"uniqueLsid", "lsid", Index::EveryStart, true}});
    return table;
}
}  // namespace

TEST_F(Db, ATableCarriesRecordsBothWays) {
    Numbers store;
    // The second call meets a finished table and must leave it as it is.
    for (int start = 0; start < 2; ++start) files().bringUpToDate(store);
    // `id` is left out on purpose. Reading with this set must then leave the record's id
    // untouched, which is checked below.
    const auto columns = files().columns<CloudFile>({"lsid", "size", "HASH"}, Repeated::IsIgnored);

    CloudFile file;
    file.setlsid("a");
    // Needs more than 32 bits, so a conversion to int on the way would show.
    file.size = 1LL << 40;
    file.setHASH("first");
    EXPECT_EQ(columns.insert(store, file), 1);
    EXPECT_EQ(columns.insert(store, file), -1) << "ignored";

    const QDateTime time = QDateTime::fromSecsSinceEpoch(1700000000);
    EXPECT_TRUE(files().change(store, {{Hash, "second"}, {Started, time}}, "lsid", "a"));
    // No column has the selector 99, so the whole change is refused. "third" must not be written
    // either, as the value read below is still "second".
    EXPECT_FALSE(files().change(store, {{Hash, "third"}, {99, 1}}, "lsid", "a"));
    file.size = 5;
    // Stores the size alone. The record still holds the hash "first", which must not overwrite the
    // newer one in the table.
    EXPECT_TRUE(files().store(store, file, {Size}, "lsid"));
    EXPECT_FALSE(files().store(store, CloudFolder(), {Hash}, "lsid")) << "a folder has none";

    SqlQuery rows(store.db());
    ASSERT_TRUE(rows.run(files().select() + "WHERE started = ?", time));
    ASSERT_TRUE(rows.next());
    CloudFile read;
    columns.read(rows, read);
    EXPECT_EQ(read.getlsid(), "a");
    EXPECT_EQ(read.size, 5);
    EXPECT_EQ(read.getHASH(), "second");
    EXPECT_EQ(read.id, -1) << "not in the set";
    EXPECT_FALSE(rows.next());
}

TEST_F(Db, AnOlderTableGetsWhatItLacksAndKeepsItsRows) {
    Numbers store;
    ASSERT_TRUE(store.run("CREATE TABLE Files (id INTEGER PRIMARY KEY, lsid TEXT)"));
    // The equal values contradict the unique index on `lsid`. The table must get its columns
    // nevertheless, and neither row may be dropped.
    ASSERT_TRUE(store.run("INSERT INTO Files (lsid) VALUES ('twice'), ('twice')"));
    files().bringUpToDate(store);
    SqlQuery rows(store.db());
    EXPECT_EQ(DBUtils::columns(rows, "Files"), QStringList({"id", "lsid", "size", "HASH", "started", "flags"}));
    ASSERT_TRUE(rows.run("SELECT size FROM Files"));
    for (int row = 0; row < 2; ++row) {
        ASSERT_TRUE(rows.next());
        // Rows from before the upgrade get the default of the new column.
        EXPECT_EQ(rows.intValue(0), 7);
    }
}
