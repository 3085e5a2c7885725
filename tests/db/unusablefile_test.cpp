// If a file can't be opened or written, each store must say so, and must not harm what is in the file.
#define SQLITE_HAS_CODEC  // the header hides the key functions without it
#include <sqlcipher/sqlite3.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include "base/db/dbutils.h"
#include "stores.h"
#include "tests/base/testkit.h"
#include "tests/platform/fulldisk.h"

namespace {
class UnusableFile : public Stores {
protected:
    struct Obstacle {
        const char* name;
        bool isUnreadable;
        std::function<void()> put, remove;
    };

    void TearDown() override {
        AccountNetConfig::instance()->set({});
        DbConnection::setPatience(std::chrono::seconds(10));
        Stores::TearDown();
    }
    static void setPassword(const QString& password) {
        NetConfigValues config;
        config.databasePassword = password;
        AccountNetConfig::instance()->set(config);
    }
    QStringList files() const {
        return {dir.filePath("clouddb.db"), dir.filePath("databases/cloudpdsdb.db"),
                dir.filePath("databases/classifieddb.db")};
    }
    // Root may write to every file. So a test that runs as root accesses files as another user while they are
    // read-only.
    void setWritable(bool writable) {
        setfsuid(getuid());
        const QFile::Permissions reading = QFile::ReadOwner | QFile::ReadGroup | QFile::ReadOther;
        const QFile::Permissions writing = QFile::WriteOwner | QFile::WriteGroup | QFile::WriteOther;
        const QFile::Permissions entering = QFile::ExeOwner | QFile::ExeGroup | QFile::ExeOther;
        for (const QString& file : files())
            ASSERT_TRUE(QFile::setPermissions(file, writable ? reading | writing : reading));
        for (const QString& folder : {dir.path(), dir.filePath("databases")})
            ASSERT_TRUE(QFile::setPermissions(folder, reading | writing | entering));
        if (!writable && getuid() == 0) setfsuid(65534);
    }
    QVector<sqlite3*> lockEachFile() {
        QVector<sqlite3*> handles;
        for (const QString& file : files()) {
            sqlite3* handle = nullptr;
            sqlite3_open(file.toUtf8(), &handle);
            const QByteArray key = AccountNetConfig::instance()->values().databasePassword.toUtf8();
            sqlite3_key(handle, key.constData(), key.size());
            EXPECT_EQ(sqlite3_exec(handle, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
            handles << handle;
        }
        return handles;
    }
};

const QString big(2'000'000, 'x');

CloudFindContentRequest pictures() {
    CloudFindContentRequest request;
    request.account = "account";
    request.contentType = 1;
    return request;
}
}  // namespace

TEST_F(UnusableFile, EveryWriteSaysThatItFailedAndTheFileStaysAsItWas) {
    const LoggedLines log;
    auto video = QSharedPointer<HistoryVideoList>::create();
    ChangeSkinInfo skin;
    const auto fill = [&] {
        return tree().add(node(106, "first"), false) != -1 && pds().add(task("first"), false) != -1 &&
               db().addChangeSkinInfo(skin) != -1 && db().addHistoryVideoRecord(video, false) != -1 &&
               categories().saveClassifiedQueryFiles(pictures(), QVector<CloudFile2>(1));
    };
    const auto rows = [] {
        return answer(
                   "SELECT (SELECT COUNT(*) FROM CloudFile), (SELECT COUNT(*) FROM ChangeSkin), (SELECT "
                   "COUNT(*) FROM HistoryVideoList)") +
               "," + answer("SELECT COUNT(*) FROM DownUpTasks", File("cloudpdsdb", "")) + "," +
               answer("SELECT COUNT(*) FROM classifiedContents", File("classifieddb", ""));
    };
    ASSERT_TRUE(fill());
    ASSERT_EQ(rows(), "1,1,1,1,1");

    QVector<sqlite3*> others;
    const Obstacle obstacles[] = {
        {"another password", true,
         [] {
             close();
             setPassword("wrong");
         },
         [] {
             close();
             setPassword(NetConfigValues().databasePassword);
         }},
        {"a read-only file", false,
         [this] {
             close();
             setWritable(false);
         },
         [this] {
             close();
             setWritable(true);
         }},
        {"another process", false,
         [&] {
             close();
             DbConnection::setPatience(std::chrono::milliseconds(5));
             others = lockEachFile();
         },
         [&] {
             for (sqlite3* other : others) sqlite3_close(other);
         }},
    };
    for (const Obstacle& obstacle : obstacles) {
        SCOPED_TRACE(obstacle.name);
        obstacle.put();
        EXPECT_EQ(tree().add(node(106, "a"), false), -1);
        EXPECT_EQ(!tree().fetch(1), obstacle.isUnreadable);
        EXPECT_FALSE(tree().modify(1, CloudDb::transferUrl, "signed"));
        EXPECT_FALSE(tree().del(1));
        EXPECT_FALSE(tree().del(QSet<int>{1}));
        EXPECT_EQ(pds().add(task("a"), true), -1);
        EXPECT_FALSE(pds().modify(1, CloudDiskPDSDb::uploadUrl, "signed"));
        EXPECT_FALSE(pds().modify(1, CloudDiskPDSDb::downloadUrl, "signed"));
        EXPECT_FALSE(pds().modifyStatus(1, 1));
        EXPECT_FALSE(pds().del(1));
        EXPECT_EQ(db().addChangeSkinInfo(skin), -1);
        EXPECT_FALSE(db().addChangeSkinInfo(QVector<ChangeSkinInfo>{skin}));
        EXPECT_FALSE(db().modifyChangeSkinInfo(skin));
        EXPECT_EQ(db().addHistoryVideoRecord(video, false), -1);
        EXPECT_EQ(db().updateHVRecordUpdateTime(video), 0);
        EXPECT_EQ(db().delHistoryVideoRecord(video), 0);
        EXPECT_EQ(db().delAllHistoryVideoRecordByAccountId(-1), 0);
        EXPECT_FALSE(categories().saveClassifiedQueryFiles(pictures(), {}));
        obstacle.remove();
        EXPECT_EQ(rows(), "1,1,1,1,1");
    }
    EXPECT_TRUE(fill());

    const QString text = log.text();
    EXPECT_TRUE(text.contains("| field = 13| newValue = ***"));
    for (const char* secret : {"signed", "wrong", "Wexmoral"}) EXPECT_FALSE(text.contains(secret)) << secret;
}

// Simulates a damaged database, in which one row of a table can't be read. A view replaces the table and calls abs()
// for a column. In that row, the column has the lowest integer, for which abs() fails.
TEST_F(UnusableFile, AListThatBreaksOffIsNoShorterList) {
    const auto spoil = [](DbBase&& file, const QString& table, const QString& column, int id) {
        SqlQuery query(file.db());
        const QString columns = DBUtils::columns(query, table).join(',');
        EXPECT_TRUE(file.run("UPDATE " + table + " SET " + column + "=-9223372036854775808 WHERE id=?", id));
        EXPECT_TRUE(file.run("ALTER TABLE " + table + " RENAME TO Whole" + table));
        EXPECT_TRUE(file.run("CREATE VIEW " + table + " AS SELECT " +
                             QString(columns).replace(column, "abs(" + column + ") AS " + column) + " FROM Whole" +
                             table));
    };
    const auto upload = [](int part) {
        SliceUploadInfo slice;
        slice.lsid = "a";
        slice.partIndex = part;
        return slice;
    };
    for (const char* lsid : {"a", "b"}) {
        auto child = task(lsid);
        child->setsourceLsid("root");
        child->status = 3;
        ASSERT_GT(db().add(child), 0);
        ChangeSkinInfo skin;
        ASSERT_GT(db().addChangeSkinInfo(skin), 0);
    }
    ASSERT_TRUE(db().addSliceUploadInfo({upload(1), upload(2)}));
    const int folder = tree().add(node<CloudFolder>(0, "folder", 0), false);
    for (const char* name : {"a", "b"}) tree().add(node(106, name, folder), false);
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(pictures(), QVector<CloudFile2>(2)));
    ASSERT_EQ(tree().fetch(folder).dynamicCast<CloudFolder>()->childrenSize(), 2);

    spoil(File(), "DownUpTasks", "currentSize", 2);
    EXPECT_EQ(db().getDownUpTaskList(1, nullptr, false).size(), 1) << "a login brings back what can be read";
    EXPECT_TRUE(db().getDownUpTaskList(1, nullptr, true).isEmpty());
    int total = 0;
    EXPECT_TRUE(db().getTransferChildrenPageBySourceLsid(1, "root", true, 20, total).isEmpty());
    EXPECT_EQ(total, 2);

    spoil(File(), "SliceUploadInfo", "sendBytes", 2);
    QVector<SliceUploadInfo> slices;
    EXPECT_FALSE(db().fetchSliceUploadInfo("a", slices));
    EXPECT_TRUE(slices.isEmpty());

    spoil(File(), "ChangeSkin", "isPush", 2);
    QVector<ChangeSkinInfo> skins(1);
    EXPECT_FALSE(db().fetchChangeSkinInfo(skins));
    EXPECT_EQ(skins.size(), 1);

    spoil(File(), "CloudFile", "type", folder + 2);
    EXPECT_FALSE(tree().fetch(folder)) << "it would have one child";
    EXPECT_TRUE(tree().fetch({folder + 1, folder + 2}).isEmpty());

    spoil(File("classifieddb", ""), "classifiedContents", "contentSize", 2);
    CloudFindContentRequest request = pictures();
    QVector<CloudFile2> files;
    EXPECT_FALSE(categories().loadClassifiedQueryFiles("account", request, files));
    EXPECT_TRUE(files.isEmpty());
}

TEST_F(UnusableFile, AFullDiskTakesNothingThatWasThere) {
    const int id = tree().add(node(106, "first"), false);
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(pictures(), QVector<CloudFile2>(1)));
    db();
    // The stores use the same connections as File. So this keeps their files from growing, as a full disk does.
    File().run("PRAGMA max_page_count=1");
    File("classifieddb", "").run("PRAGMA max_page_count=1");
    EXPECT_EQ(tree().add(node(106, big), false), -1);
    EXPECT_FALSE(tree().modify(id, CloudDb::transferUrl, big));
    EXPECT_EQ(tree().fetch(id)->getname(), "first");
    ChangeSkinInfo skin;
    skin.configInfo = big;
    EXPECT_FALSE(db().addChangeSkinInfo(QVector<ChangeSkinInfo>{skin}));

    QVector<CloudFile2> files(2);
    files[1].path = big;
    EXPECT_FALSE(categories().saveClassifiedQueryFiles(pictures(), files));
    CloudFindContentRequest request = pictures();
    files.clear();
    EXPECT_TRUE(categories().loadClassifiedQueryFiles("account", request, files));
    EXPECT_TRUE(files.isEmpty()) << "half a listing would pass for the whole";
}

// The local disk has room for no database at all, for databases without tables, or for some of the tables.
TEST_F(UnusableFile, WhatAFirstStartFindsNoRoomForIsMadeWhenThereIsSome) {
    for (const rlim_t size : {500, 30'000, 60'000}) {
        SCOPED_TRACE(size);
        const QTemporaryDir fresh;
        DbBase::setDataFolder(fresh.path());
        int stored = 0;
        {
            const FullDisk full(size);
            stored += db().add(task("first")) != -1;
            pds(), tree(), categories();
            EXPECT_EQ(db().add(task<CloudFolder>("first" + big)), -1);
        }
        EXPECT_GT(db().add(task("second")), 0);
        EXPECT_EQ(db().getDownUpTaskList(1, nullptr, true).size(), stored + 1);
        EXPECT_GT(db().addMount(task("second"), false), 0);
        EXPECT_GT(pds().add(task("second"), false), 0);
        EXPECT_GT(tree().add(node(106, "second"), false), 0);
        EXPECT_TRUE(categories().saveClassifiedQueryFiles(pictures(), QVector<CloudFile2>(1)));
        close();
    }
}
