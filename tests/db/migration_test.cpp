// Reads databases that older versions have left behind.
#define SQLITE_HAS_CODEC  // the header hides the key functions without it
#include <sqlcipher/sqlite3.h>

#include "stores.h"

using Migration = Stores;

namespace {
// The fixed order makes the answers of two starts comparable as text.
const char* const schema = "SELECT type, name, sql FROM sqlite_master ORDER BY type, name";
// Finds an index on lsid alone, whatever its name and whether it is unique or not. The pattern
// ends at the bracket, so an index with a further column doesn't match.
const char* const indexOfLsids = "SELECT name FROM sqlite_master WHERE sql LIKE '%INDEX%DownUpTasks (lsid)'";

// ASSERT_TRUE leaves only this function, not the test that calls it. The statements after a failed
// one are skipped, but the test goes on.
void make(DbBase& file, std::initializer_list<const char*> statements) {
    for (const char* statement : statements) ASSERT_TRUE(file.run(statement)) << statement;
}
}  // namespace

TEST_F(Migration, ANewFileHasEveryTableAndASecondStartChangesNothing) {
    db();
    const std::string first = answer(schema);
    EXPECT_EQ(answer("SELECT tbl_name, COUNT(*) FROM sqlite_master WHERE type='index' GROUP BY tbl_name"),
              "DownUpTasks,5;DownUpTasksDelHistory,3;HistoryVideoList,2;MountDownUpTasks,3;SliceDownloadInfo,1;"
              "SliceUploadInfo,2");
    close();
    db();
    // The schema holds the text of each CREATE statement, so an index that was made anew with
    // other columns would show up here as well as a missing one.
    EXPECT_EQ(answer(schema), first);

    close();
    File file;
    // The first index keeps its name but gets other columns, so a start that merely looked for the
    // name would leave it as it is. The second one doesn't exist in a new file.
    make(file, {"DROP INDEX idx_seqno_sid", "CREATE INDEX idx_seqno_sid ON DownUpTasks (seqNo, sid)",
                "CREATE INDEX idxPid ON DownUpTasks (pid)"});
    db();
    EXPECT_EQ(answer(schema), first) << "an index of an older version has every file, and nobody needs the other";
}

TEST_F(Migration, IndexNamesThatTheClassicTreeTookStayWithIt) {
    File file;
    make(file, {"CREATE TABLE CloudFile (id INTEGER PRIMARY KEY, sid TEXT, pid INTEGER, updateTime INTEGER)",
                "CREATE INDEX idxPid ON CloudFile (pid)", "CREATE INDEX idxSidPid ON CloudFile (sid, pid)",
                "CREATE INDEX idxUpdateTime ON CloudFile (updateTime)"});
    db();
    // An index name can be used once in a database file. CloudFile keeps the three it had, and
    // DownUpTasks must still get five, as many as in a new file.
    EXPECT_EQ(answer("SELECT tbl_name, COUNT(*) FROM sqlite_master WHERE type='index' AND tbl_name IN "
                     "('CloudFile', 'DownUpTasks') GROUP BY tbl_name"),
              "CloudFile,3;DownUpTasks,5");
}

// Older versions gave each of the two tables an index "idxPid". Index names must differ, so in the second table it was
// called "DownUpTasks_idxPid", for example.
TEST_F(Migration, IndexesThatNobodyNeedsGoAndTheClassicTreesStay) {
    const QString tables[] = {"CloudFile", "DownUpTasks"};
    for (const bool isTreeFirst : {true, false}) {
        const QString& first = tables[isTreeFirst ? 0 : 1];
        const QString& second = tables[isTreeFirst ? 1 : 0];
        db();
        tree();
        {
            File file;
            for (const QString index : {"idxPid", "idxUpdateTime"}) {
                // Both names have to be free for the CREATE statements below: the plain one in
                // both rounds, the one with "CloudFile_" in the round in which DownUpTasks comes
                // first. IF EXISTS lets a name be absent.
                for (const QString& name : {index, "CloudFile_" + index}) file.run("DROP INDEX IF EXISTS " + name);
                EXPECT_TRUE(file.run("CREATE INDEX " + index + " ON " + first + " (pid)"));
                EXPECT_TRUE(file.run("CREATE INDEX " + second + '_' + index + " ON " + second + " (pid)"));
            }
        }
        close();
        db();
        // The patterns match a name with or without the table in front. So the two indexes of
        // CloudFile have to remain and those of DownUpTasks have to go, whichever table had the
        // plain names.
        EXPECT_EQ(answer("SELECT tbl_name, COUNT(*) FROM sqlite_master WHERE type='index' AND "
                         "(name LIKE '%idxPid' OR name LIKE '%idxUpdateTime') GROUP BY tbl_name"),
                  "CloudFile,2")
            << first.toStdString() << " came first";
    }
}

TEST_F(Migration, AnOlderTaskTableKeepsItsRowsAndLearnsTheirFolders) {
    {
        // The block ends the life of this store before the first start reads the file.
        File file;
        make(file, {"CREATE TABLE DownUpTasks (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, accountId INTEGER, "
                    "lsid TEXT, "
                    "plsid TEXT, sid TEXT, pid INTEGER, psid TEXT, name TEXT, seqNo TEXT, nodeType INTEGER, "
                    "operType INTEGER, "
                    "h5CatalogType INTEGER, netCatalogType INTEGER, businessType INTEGER DEFAULT 0, status INTEGER, "
                    "status2 INTEGER, businessRootSid TEXT, serverFilePath TEXT, serverParentPath TEXT, transferUrl "
                    "TEXT, "
                    "taskId TEXT, size BIGINT, currentSize BIGINT, localPath TEXT, localUpdateTime INTEGER, MD5 "
                    "TEXT, "
                    "taskStartTime INTEGER, error INTEGER, upSrvFilePath TEXT, sourceId INTEGER DEFAULT -1)",
                    "INSERT INTO DownUpTasks (accountId, lsid, plsid, name, nodeType, sourceId) VALUES "
                    "(1,'deep','sub','deep',3,-1), (1,'sub','folder','sub',2,-1), (1,'folder','','folder',2,-1), "
                    "(1,'child','folder','child',3,3), (1,'orphan','','orphan',3,99), (1,'twice',NULL,'none',3,NULL), "
                    "(1,'twice','gone','again',3,-5), (1,'ring','ring','ring',2,-1)"});
    }
    // The first start converts the table. The second one finds it converted and must come to the
    // same answers.
    for (int start = 0; start < 2; ++start) {
        close();
        ASSERT_EQ(db().getDownUpTaskList(1, nullptr, false).size(), 8);
        // sourceLsid names the topmost folder. "deep" gets there by way of "sub", while "child"
        // has no need of the way up: its sourceId 3 is the id of "folder". The sourceId 99 of
        // "orphan" belongs to no row, which leaves NULL. "again" has a parent that doesn't exist,
        // and "ring" is its own parent, which must not make the search endless; both get an empty
        // text.
        EXPECT_EQ(answer("SELECT name, sourceLsid FROM DownUpTasks ORDER BY id"),
                  "deep,folder;sub,folder;folder,;child,folder;orphan,NULL;none,;again,;ring,");
        // Two rows have the lsid "twice", so a unique index can't be made. A plain one takes its
        // place, and no row is given up for it.
        EXPECT_EQ(answer(indexOfLsids), "idx_unique_lsid_repeated") << "every change looks a task up by it";
    }
    // The eight old rows have the ids 1 to 8, so a higher one shows that a row was added.
    EXPECT_GT(db().add(task("new")), 8);

    // When no lsid is there twice any more, the index becomes unique again.
    db().del("twice");
    close();
    db();
    EXPECT_EQ(answer(indexOfLsids), "idx_unique_lsid");
}

TEST_F(Migration, AnOlderFileIsReadAlsoWhereItsIndexesFindNoRoom) {
    // This store stays open for the whole test. It shares its connection with db(), and SQLite
    // keeps max_page_count for each connection, so the limit set through it also binds db().
    File file;
    make(file, {"CREATE TABLE DownUpTasks (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, accountId INTEGER, lsid "
                "TEXT, name TEXT, nodeType INTEGER, status INTEGER, seqNo TEXT, localPath TEXT, sourceId INTEGER)",
                "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<5000) INSERT INTO DownUpTasks "
                "(accountId, lsid, name, nodeType, sourceId) SELECT 1, 'lsid of task ' || i, i, 3, i=5000 FROM n",
                "UPDATE DownUpTasks SET sourceId=-1 WHERE id<5000"});
    const int pages = std::stoi(answer("PRAGMA page_count"));
    // Room for the other tables, but not for the index.
    file.run("PRAGMA max_page_count=" + QString::number(pages + 60));
    EXPECT_EQ(db().getDownUpTaskList(1, nullptr, true).size(), 5000);
    EXPECT_EQ(answer(indexOfLsids), "");
    // No unique index can refuse the second row here, so add() itself has to find the old one. It
    // returns that row's id, 7.
    EXPECT_EQ(db().add(task("lsid of task 7")), 7) << "it would be there twice";

    close();
    file.run("PRAGMA max_page_count=1000000");
    EXPECT_EQ(db().getDownUpTaskList(1, nullptr, true).size(), 5000);
    EXPECT_EQ(answer(indexOfLsids), "idx_unique_lsid");
    // Of the two rows asked for, 4999 has sourceId -1 and so an empty text. Row 5000 has sourceId
    // 1, because i=5000 is 1 for it, and so gets the lsid of row 1. The start without room must
    // not have spoiled this link.
    EXPECT_EQ(answer("SELECT sourceLsid FROM DownUpTasks WHERE id>4998"), ";lsid of task 1");
    // A checkpoint alone leaves the log at its size, so it has to be cut as well. QFileInfo also
    // gives 0 if there is no such file.
    EXPECT_EQ(QFileInfo(dir.filePath("clouddb.db-wal")).size(), 0) << "the log of the update";
}

TEST_F(Migration, UploadCheckpointsGetTheirLostKeyColumnsBack) {
    {
        File file;
        // lsid is missing here, and SID is written in capitals.
        make(file, {"CREATE TABLE SliceUploadInfo (Id INTEGER PRIMARY KEY NOT NULL, SID TEXT, partIndex INTEGER)",
                    "INSERT INTO SliceUploadInfo (SID, partIndex) VALUES ('s', 1)"});
    }
    db();
    // SQLite ignores case in column names, so SID already serves as sid and must not be added
    // again. The missing lsid becomes an empty text, not NULL as cdnUploadUrl does, because a
    // comparison with NULL by "=" never holds.
    EXPECT_EQ(answer("SELECT sid, lsid, partIndex, cdnUploadUrl FROM SliceUploadInfo"), "s,,1,NULL");
    SliceUploadInfo slice;
    slice.lsid = "a";
    EXPECT_TRUE(db().addSliceUploadInfo(slice));
}

TEST_F(Migration, TransferListsOfTheOldTreeMoveOnceAndCompletely) {
    {
        // The ids form a tree: account 1 holds list 2, which holds the three lists 3 to 5. The
        // tasks get the ids 6 to 8, two below the upload list and one below the download list.
        File file;
        // A table of the first version: many of today's columns are missing.
        make(file, {"CREATE TABLE CloudFile (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, sid TEXT, pid "
                    "INTEGER, psid TEXT, "
                    "name TEXT, type INTEGER, status INTEGER, localPath TEXT, size BIGINT, error INTEGER, "
                    "taskStartTime INTEGER)",
                    "INSERT INTO CloudFile (id, pid, name, type, status) VALUES (1,-2,'o''neill',100,0), "
                    "(2,1,'list',103,0), "
                    "(3,2,'upload list',103,0), (4,2,'download list',103,0), (5,2,'finish list',103,0)",
                    "INSERT INTO CloudFile (pid, name, type, status, localPath, size, taskStartTime) VALUES "
                    "(3,'later',106,3,'C:\\a\\b.txt',5000000000,20), (3,'earlier',0,1,'/x',0,10), "
                    "(4,'down',300,8,'/y',1,30)"});
    }
    const auto moveAll = [] {
        int moved = 0;
        // The apostrophe would end the text early if the name were put into the statement
        // unquoted.
        const int account = db().getOldAccountId("o'neill");
        const int lists = db().getOldTransListId(account);
        for (const char* name : {"upload list", "download list", "finish list"}) {
            for (const auto& task : db().getOldCloudFileList(db().getOldFileListId(name, lists), account)) {
                // Noted before add(), so that the right old row is deleted even if add() changes
                // the id of the task.
                const int oldRow = task->id;
                // The old row goes only once the new one is stored. An interruption between the
                // two steps leaves the task in both tables, not in neither, and the next run can
                // finish the move.
                if (db().add(task) != -1) moved += db().delOldCloudFileList(oldRow);
            }
        }
        return moved;
    };
    EXPECT_EQ(db().getOldAccountId("nobody"), -1);
    EXPECT_EQ(db().getOldFileListId("upload list", 99), -1);
    // "earlier" was inserted after "later" but has the lower taskStartTime, 10 against 20, so the
    // list has to be sorted by time.
    EXPECT_EQ(db().getOldCloudFileList(3, 1)[0]->getname(), "earlier");

    // As after a kill between storing the new row and deleting the old one.
    EXPECT_GT(db().add(db().getOldCloudFileList(3, 1)[0]), 0);
    // "earlier" is already in the new table, yet its old row must be deleted and counted with the
    // other two. The next run finds nothing left to move.
    EXPECT_EQ(moveAll(), 3);
    EXPECT_EQ(moveAll(), 0);
    // "earlier" appears once although it was added twice. operType comes from the list, 1 for
    // upload and 2 for download. The old type 0 becomes nodeType 2, and 106 and 300 become 3.
    // Backslashes in the path turn into slashes.
    EXPECT_EQ(answer("SELECT name, nodeType, operType, status, localPath, size FROM DownUpTasks ORDER BY "
                     "taskStartTime"),
              "earlier,2,1,1,/x,0;later,3,1,3,C:/a/b.txt,5000000000;down,3,2,8,/y,1");
    // One empty line means that the three rows agree on an empty text. A NULL would be shown as
    // "NULL".
    EXPECT_EQ(answer("SELECT DISTINCT serverFilePath FROM DownUpTasks"), "");
    // Three of the eight rows have moved. The account and its four lists stay.
    EXPECT_EQ(answer("SELECT COUNT(*) FROM CloudFile"), "5");
}

// An old client's file, made without the library: with another journal mode, missing columns, repeated lsids, index
// names that another table has today, and an unknown table.
TEST_F(Migration, EveryRowOfAnOldClientsFileIsSeenAgain) {
    sqlite3* handle = nullptr;
    ASSERT_EQ(sqlite3_open(dir.filePath("clouddb.db").toUtf8(), &handle), SQLITE_OK);
    const QByteArray key = AccountNetConfig::instance()->values().databasePassword.toUtf8();
    // The key has to be set before the first statement touches the file. It is the password that
    // db() uses, so that db() can open the file afterwards.
    sqlite3_key(handle, key.constData(), key.size());
    // The five tasks include two with the lsid "a", two with an empty one and one with NULL. The
    // indexes bear names that are in use today, but lie on other columns or on the other table.
    const char* const statements =
        "CREATE TABLE CloudFile (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, sid TEXT, pid INTEGER, name "
        "TEXT, type INTEGER, status INTEGER, taskStartTime INTEGER, localPath TEXT);"
        "INSERT INTO CloudFile (pid, name, type, localPath) VALUES (-2,'account',100,''), (1,'folder',0,''), "
        "(2,'file',106,'D:\\file');"
        "CREATE INDEX idxPid ON CloudFile (name); CREATE INDEX idxSidPid ON CloudFile (sid);"
        "CREATE TABLE DownUpTasks (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, accountId INTEGER, lsid "
        "TEXT, "
        "plsid TEXT, name TEXT, netCatalogType INTEGER, nodeType INTEGER, size BIGINT, localPath TEXT);"
        "INSERT INTO DownUpTasks (accountId, lsid, name, nodeType, size) VALUES (1,'a','folder',2,1), "
        "(1,'a','file',3,5000000000), (1,NULL,'none',3,1), (1,'','empty',3,1), (1,'','empty',3,1);"
        "CREATE INDEX idx_unique_task ON DownUpTasks (lsid); CREATE INDEX idxUpdateTime ON DownUpTasks "
        "(size);"
        "CREATE TABLE MountDownUpTasks (id INTEGER PRIMARY KEY, accountId INTEGER, nodeType INTEGER, status "
        "INTEGER); INSERT INTO MountDownUpTasks (accountId, nodeType, status) VALUES (1,2,4), (1,2,8), (1,3,3);"
        "CREATE TABLE DownUpTasksDelHistory (id INTEGER PRIMARY KEY, localPath TEXT);"
        "INSERT INTO DownUpTasksDelHistory (localPath) VALUES ('/deleted');"
        "CREATE TABLE SliceDownloadInfo (Id INTEGER PRIMARY KEY NOT NULL, lsid TEXT, partIndex INTEGER);"
        "INSERT INTO SliceDownloadInfo (lsid, partIndex) VALUES ('a',2), ('a',1);"
        "CREATE TABLE SliceUploadInfo (Id INTEGER PRIMARY KEY NOT NULL, lsid TEXT, partIndex INTEGER);"
        "INSERT INTO SliceUploadInfo (lsid, partIndex) VALUES ('a',2), ('a',1);"
        "CREATE TABLE ChangeSkin (Id INTEGER PRIMARY KEY NOT NULL, skinId TEXT);"
        "INSERT INTO ChangeSkin (skinId) VALUES ('cx000');"
        "CREATE TABLE HistoryVideoList (id INTEGER PRIMARY KEY, accountId INTEGER, vid TEXT);"
        "INSERT INTO HistoryVideoList (accountId, vid) VALUES (1,'v');"
        "CREATE TABLE OldSettings (name TEXT); INSERT INTO OldSettings VALUES ('kept');";
    ASSERT_EQ(sqlite3_exec(handle, statements, nullptr, nullptr, nullptr), SQLITE_OK) << sqlite3_errmsg(handle);
    // The handle is closed before db() opens the file, so that no second connection gets in the
    // way of the update.
    sqlite3_close(handle);

    // The first round converts the file and the second reads the result, so rows that only a later
    // start loses are noticed too.
    for (int start = 0; start < 2; ++start) {
        // Rows that share an lsid are still different tasks here. Removing duplicates must leave
        // the five of them.
        db().deDuplicateSubTask();
        const auto tasks = db().getDownUpTaskList(1, nullptr, false);
        ASSERT_EQ(tasks.size(), 5);
        // The second row is the file that shares its lsid with a folder. Its size doesn't fit into
        // 32 bits.
        EXPECT_EQ(tasks[1]->size, 5'000'000'000);
        EXPECT_EQ(db().getMountDownUpTaskList(1).size(), 3);
        // The old table has no such column, so its value has to come from the status: the folder
        // with status 4 gets 1 and the one with status 8 gets 0.
        EXPECT_EQ(answer("SELECT scanFinished FROM MountDownUpTasks WHERE nodeType=2"), "1;0")
            << "one may have been left before anybody looked into it";
        EXPECT_EQ(db().getFolderByDelHistoryLocalePath("/deleted")->id, 1);
        QVector<SliceDownloadInfo> downloads;
        QVector<SliceUploadInfo> uploads;
        QVector<ChangeSkinInfo> skins;
        EXPECT_TRUE(db().fetchSliceDownloadInfo("a", downloads) && db().fetchSliceUploadInfo("a", uploads));
        // Two parts of each kind were stored.
        EXPECT_EQ(downloads.size() + uploads.size(), 4);
        EXPECT_TRUE(db().fetchChangeSkinInfo(skins));
        EXPECT_EQ(skins.size(), 1);
        EXPECT_EQ(db().getHistoryVideoList(1).size(), 1);
        EXPECT_EQ(tree().fetch({1, 2, 3}).size(), 3);
        const auto old = tree().fetch(3).staticCast<CloudFile>();
        EXPECT_EQ(old->getlocalPath(), "D:/file");
        // The old CloudFile table has neither of these columns, so both have to be read as empty
        // and not as some substitute text.
        EXPECT_EQ(old->getMD5() + old->getserverFilePath(), "") << "it would be taken for the content's digest";
        EXPECT_EQ(answer("SELECT name FROM OldSettings"), "kept");
        // The task goes to account 2 and in the second round to account 3, so that account 1 still
        // has five tasks when they are counted again. An id above 5 can't be that of an old row.
        EXPECT_GT(db().add(task("new", 2 + start)), 5);
        EXPECT_GT(tree().add(node(106, "new"), false), 3);
        close();
    }
}
