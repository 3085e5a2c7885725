/*
 * Exercises the cached tree of cloud nodes and compares it with the rows of the table CloudFile.
 * Most tests add nodes below `drive`, change them through cache(), and then look at both sides:
 * at() and names() show what the cache answers, stored() and tree() what the table has. A change
 * may reach its row at once or only with refreshModifyCache() or closeTree(), so the order of
 * these calls matters. closeTree() also plays the part of a restart, after which the nodes must
 * come from their rows. Other tests take away the disk space, lock the database through a second
 * connection, or let several threads work on one folder.
 */
#include <thread>

#include "tests/base/testkit.h"
#include "treeinmemory.h"

TEST_F(TreeInMemory, AHundredThousandNodesAreBrowsedWithoutBeingRead) {
    // A hundred folders with ten folders of a hundred files each.
    const auto fill = [](int parent, int count, int type) {
        // Counts `row` from 1 to `count` and names each node after its parent and its row, so a
        // name tells where the node must be found. updateTime falls as `row` rises (999 for row 1,
        // 900 for row 100), so the newest-first order of the cache is the order of the rows.
        return tree().run(
            "WITH RECURSIVE place(row) AS (SELECT 1 UNION ALL SELECT row+1 FROM place WHERE row<?) "
            "INSERT INTO CloudFile (pid, type, name, sid, taskStartTime, updateTime) "
            "SELECT ?, ?, ?||'.'||row, ?||'.'||row, row, 1000-row FROM place",
            count, parent, type, parent, parent);
    };
    // The 100 + 1000 + 100'000 rows come from 1101 statements. Without a common transaction, each
    // of these would be committed by itself.
    ASSERT_TRUE(tree().transaction());
    ASSERT_TRUE(fill(drive, 100, 0));
    for (const int folder : tree().children(drive, 0, "asc")) {
        ASSERT_TRUE(fill(folder, 10, 0));
        for (const int inner : tree().children(folder, 0, "asc")) ASSERT_TRUE(fill(inner, 100, 106));
    }
    ASSERT_TRUE(tree().commit());
    closeTree();

    // Positions count from 0 but rows from 1, so position 41 holds the node whose name ends in 42.
    const int folder = cache().childAt(drive, 41);
    EXPECT_EQ(cache().name(folder), QString("%1.42").arg(drive));
    const int inner = cache().childAt(folder, 9);
    EXPECT_EQ(cache().childNumber(inner), 100);
    const int file = cache().childAt(inner, 99);
    EXPECT_EQ(cache().name(file), QString("%1.100").arg(inner));
    EXPECT_EQ(cache().index(file), 99);
    // The valid positions are 0 to 99. Just outside of them, the answer is -1 and not a neighbour.
    EXPECT_EQ(cache().childAt(inner, 100), -1);
    EXPECT_EQ(cache().childAt(inner, -1), -1);
    EXPECT_EQ(cache().accountId(file), account);
    // The search begins at the account and must find a node several levels below it.
    EXPECT_EQ(cache().atBySid(QString("%1.7").arg(inner), account, true, CloudDb::sid, true)->pid, inner);
    EXPECT_EQ(cache().getIdPath(file),
              QString("00019700101000000001/%1.42/%2.10/%3.100").arg(drive).arg(folder).arg(inner));

    // The three lists on the way to the file have 100 + 10 + 100 = 210 entries. The limit of 300
    // has room for them, but not for another list of a hundred files.
    int inMemory = 0;
    for (int id = 1; id <= 101'200; ++id) inMemory += cache().isCache(id);
    EXPECT_LT(inMemory, 300);
}

TEST_F(TreeInMemory, ChangesReachTheTableWhenTheyShould) {
    const int folder = add<CloudFolder>("folder", drive), file = add("file", folder);
    // With `save` = false only the record in memory changes. With `now` = false the row is due but
    // is written later. The result is 0 for a change that was accepted and 1 for a refused one.
    const auto modify = [&](int id, CloudDb::Field field, const QVariant& value, bool save = true, bool now = true) {
        return cache().modify(id, field, value, save, now, true);
    };
    EXPECT_EQ(modify(file, CloudDb::status, 4), 0);
    EXPECT_EQ(stored(file, CloudDb::status), 4);
    // This size needs more than 32 bits, so it would be cut if it passed through an int on its
    // way.
    EXPECT_EQ(modify(file, CloudDb::size, 9'000'000'000LL, false), 0);
    EXPECT_EQ(cache().at(file)->size, 9'000'000'000);
    EXPECT_EQ(stored(file, CloudDb::size), 0);
    EXPECT_EQ(modify(folder, CloudDb::cacheCreateTime, at(5)), 0);
    EXPECT_EQ(cache().at(folder)->getcacheCreateTime(), at(5));

    const struct {
        int id;
        CloudDb::Field field;
    } refused[] = {{folder, CloudDb::size},          {folder, CloudDb::MD5},       {file, CloudDb::totalRecord},
                   {file, CloudDb::cacheCreateTime}, {file, CloudDb::downRootDir}, {file, CloudDb::isOfficeFile},
                   {file, CloudDb::flags},           {99'999, CloudDb::name},      {-1, CloudDb::name}};
    // A folder refuses fields that only files have here, a file those of folders, and an unknown
    // id refuses any change.
    for (const auto& each : refused) EXPECT_EQ(modify(each.id, each.field, 1), 1) << each.id << ' ' << each.field;

    // These rows are written later, but searches must use the new values at once.
    EXPECT_EQ(modify(file, CloudDb::MD5, "old", true, false), 0);
    // Two changes of one field are due now, and the later one must win both in searches and in the
    // row.
    EXPECT_EQ(modify(file, CloudDb::MD5, "new", true, false), 0);
    // The new id is empty while the row still has "file", so a search that asked only the table
    // would find the node by its old id.
    EXPECT_EQ(modify(file, CloudDb::sid, "", true, false), 0);
    EXPECT_EQ(modify(file, CloudDb::localUpdateTime, at(77), true, false), 0);
    EXPECT_EQ(modify(folder, CloudDb::totalRecord, 12, true, false), 0);
    EXPECT_EQ(stored(file, CloudDb::sid), "file");
    EXPECT_EQ(cache().atBySid("new", folder, true, CloudDb::MD5, false)->id, file);
    EXPECT_FALSE(cache().atBySid("old", folder, true, CloudDb::MD5, false));
    EXPECT_FALSE(cache().atBySid("file", folder, true, CloudDb::sid, false)) << "its row still has that id";
    // Forgets the record but not the changes that are due. The next access reads the old row and
    // must put these changes on top of it.
    EXPECT_TRUE(cache().deleteCache(file));
    EXPECT_EQ(cache().getCloudFileById(file)->getMD5(), "new") << "a node that is read again has what was due";
    cache().refreshModifyCache();
    EXPECT_EQ(stored(file, CloudDb::sid), "");
    EXPECT_EQ(stored(file, CloudDb::localUpdateTime), 77);
    EXPECT_EQ(stored(folder, CloudDb::totalRecord), 12);
}

TEST_F(TreeInMemory, WhatIsDeletedStaysAwayBeforeItsRowHasGone) {
    const int folder = add<CloudFolder>("folder", drive), inner = add<CloudFolder>("inner", folder);
    const int file = add("file", inner), other = add("other", folder);
    // This change is still due when the file's folder is deleted. Writing it later must not bring
    // the file back.
    cache().modify(file, CloudDb::status, 4, true, false, true);
    // Takes the folder out of the cache together with what lies in it. The rows follow later, as
    // the check of `file` below shows.
    cache().deleteNote(inner, true);
    EXPECT_EQ(names(folder), QStringList("other"));
    EXPECT_TRUE(stored(file, CloudDb::name).isValid());
    // The folder's list and its record have to be built anew, while the rows of `inner` and `file`
    // are still in the table.
    cache().relist(folder);
    cache().deleteCache(folder);
    EXPECT_EQ(names(folder), QStringList("other"));
    for (const int id : {inner, file}) {
        EXPECT_FALSE(cache().at(id));
        EXPECT_FALSE(cache().at(id, false));
    }
    EXPECT_TRUE(cache().at(QVector<int>{inner, file}).isEmpty());
    EXPECT_FALSE(cache().atBySid("file", -1, true, CloudDb::sid, false));
    closeTree();  // writes all changes, so the rows are deleted now
    EXPECT_FALSE(stored(file, CloudDb::name).isValid());
    EXPECT_FALSE(stored(inner, CloudDb::name).isValid());

    // Here the row of `other` must be gone right after the call, without closeTree().
    cache().deleteDB(folder, true, true, true);
    EXPECT_FALSE(stored(other, CloudDb::name).isValid());
    EXPECT_TRUE(names(drive).isEmpty());
}

TEST_F(TreeInMemory, OnAFullDiskChangesWaitAndNewNodesAreRefused) {
    const int folder = add<CloudFolder>("folder", drive), file = add("file", folder);
    H5fileListParam page;
    const auto isShownAsBefore = [&] {
        return names(folder) == QStringList("file") && cache().uploadList(drive).isEmpty();
    };
    // SQLite doesn't lower this limit below the present size, so the database keeps its pages but
    // can't grow.
    File().run("PRAGMA max_page_count=1");
    const QString text(100'000, 'a');
    // The change is accepted although its row can't be written: the record has it, and the row
    // stays due.
    EXPECT_EQ(cache().modify(file, CloudDb::transferUrl, text, true, true, true), 0);
    QList<Node> nodes{listed("file", folder)};
    // A node that is known already gets a new size in the same listing. Such a change may wait for
    // its row, unlike the thousand new nodes after it.
    nodes[0]->size = 3;
    for (int i = 0; i < 1000; ++i) nodes << listed(text.left(100) + QString::number(i), folder);
    cache().saveList(folder, page, nodes, false);
    EXPECT_TRUE(isShownAsBefore());
    // Without a row there is no id, so the node keeps -1.
    EXPECT_EQ(nodes.last()->id, -1);
    QVector<Node> uploads;
    for (int i = 0; i < 1000; ++i) {
        uploads << cache().makeUploadNode(drive, dir.path(), "");
        uploads.last()->setlocalPath(text.left(100) + QString::number(i));
    }
    // The nodes are added all or not at all: even the first one, which alone might have found
    // room, gets no id.
    EXPECT_EQ(cache().addUploadNode(uploads), 1);
    EXPECT_EQ(uploads[0]->id, -1);
    EXPECT_TRUE(isShownAsBefore());

    // Now there is room. What was due must reach its rows, and the nodes that were refused can be
    // added by the same call.
    File().run("PRAGMA max_page_count=100000");
    cache().refreshModifyCache();
    EXPECT_EQ(stored(file, CloudDb::transferUrl), text);
    EXPECT_EQ(stored(file, CloudDb::size), 3) << "of the listing that couldn't be stored whole";
    EXPECT_EQ(cache().addUploadNode(uploads), 0);
    EXPECT_EQ(cache().uploadList(drive).size(), 1000);
}

TEST_F(TreeInMemory, AMoveOfManyWaitsOnceForAnotherProcessAndIsWrittenLater) {
    const int folder = add<CloudFolder>("folder", drive);
    const QVector<int> files{add("a", drive), add("b", drive), add("c", drive)};
    const auto other = openElsewhere();
    // The wait for a lock is cut to a millisecond, as the other connection keeps its transaction
    // open during both attempts.
    DbConnection::setPatience(std::chrono::milliseconds(1));
    ASSERT_TRUE(other->transaction());
    {
        const LoggedLines log;
        cache().move(files, folder);
        cache().refreshModifyCache();
        // One line comes from move() and one from refreshModifyCache(). If each of the three files
        // tried by itself, there would be more.
        EXPECT_EQ(log.with("failed").size(), 2);
    }
    EXPECT_TRUE(other->rollback());
    // The patience outlives this test, so it has to be set back.
    DbConnection::setPatience(std::chrono::seconds(10));
    cache().refreshModifyCache();
    for (const int file : files) EXPECT_EQ(stored(file, CloudDb::pid), folder);
}

TEST_F(TreeInMemory, FoldersComeFirstAndTheNewestBeforeTheOthers) {
    const int old = add("old file", drive), recent = add("new file", drive);
    const int folder = add<CloudFolder>("folder", drive), fixed = add<CloudFolder>("fixed", drive);
    const int gone = 99'999;
    cache().modify(old, CloudDb::updateTime, at(10), true, true, true);
    cache().modify(recent, CloudDb::updateTime, at(20), true, true, true);
    cache().modify(folder, CloudDb::updateTime, at(30), true, true, true);
    // Only the record in memory learns that this folder is fixed.
    cache().getCloudFolderById(fixed)->isFixedDir = 1;
    // The sorting must also work for a node whose record isn't in memory, by its row.
    cache().deleteCache(recent);
    QVector<int> ids{gone, old, recent, folder, fixed};
    cache().sortChildren(ids);
    // The fixed folder leads, then come the other folder, the files from the newest (20) to the
    // oldest (10), and last the id that nobody knows.
    EXPECT_EQ(ids, QVector<int>({fixed, folder, recent, old, gone}));
    // Holds the record across relist(), which must renew the list in this very record instead of
    // leaving its holders with an old one.
    const auto held = cache().getCloudFolderById(drive);
    cache().relist(drive);
    EXPECT_EQ(held->getChildren(), QVector<int>({fixed, folder, recent, old}));
}

TEST_F(TreeInMemory, ANodeIsMovedAndFoundInItsNewPlace) {
    const int from = add<CloudFolder>("from", drive), to = add<CloudFolder>("to", drive);
    const QVector<int> ids{add("a", from), add<CloudFolder>("b", from)};
    EXPECT_TRUE(cache().move(ids, to));
    EXPECT_TRUE(names(from).isEmpty());
    // "b" is a folder, so it stands before the file "a" although it was named second in the move.
    EXPECT_EQ(names(to), QStringList({"b", "a"}));
    // The list of CloudFolderCache has folders only, so the file is missing in it.
    EXPECT_EQ(Singleton<CloudFolderCache>::instance()->childrenOf(to), QVector<int>{ids[1]});
    EXPECT_EQ(cache().atBySid("a", to, true, CloudDb::sid, false)->id, ids[0]);
    EXPECT_FALSE(cache().atBySid("a", from, true, CloudDb::sid, false));
    // With true as the last argument, the search also goes into the folders below `drive`.
    EXPECT_TRUE(cache().atBySid("a", drive, true, CloudDb::sid, true));
    EXPECT_EQ(cache().findFB(to, CloudDb::name, "a", false)->id, ids[0]);
    EXPECT_EQ(stored(ids[0], CloudDb::pid), to);
    // To move nothing is a success, to move an unknown node is not.
    EXPECT_TRUE(cache().move({}, to));
    EXPECT_FALSE(cache().move({99'999}, to));
}

TEST_F(TreeInMemory, AListingReplacesItsPartOfTheFolder) {
    const int folder = add<CloudFolder>("folder", drive);
    H5fileListParam page;
    // With three nodes to a page, the first listing is page 1 and "d" and "e" are page 2.
    page.pageSize = 3;
    const auto save = [&](QList<Node> nodes) { cache().saveList(folder, page, nodes, true); };
    save({listed<CloudFolder>("a", folder), listed("b", folder), listed("c", folder)});
    page.toPage = 2;
    save({listed("d", folder), listed("e", folder)});
    EXPECT_EQ(names(folder), QStringList({"a", "b", "c", "d", "e"}));
    const Node a = cache().atBySid("a", folder, true, CloudDb::sid, false);
    // Lies in "a", so it shows later whether "a" was kept as a node or replaced by a new one.
    const int inner = add("inner", a->id);

    // At the service, b is another file now, c is gone, and a has a new name.
    const auto held = cache().getCloudFolderById(folder);
    page.toPage = 1;
    // The nodes are matched by their service id, not by their name. So "a2" is the old "a", whose
    // content stays, while "b" has a new id and becomes another node. Page 1 loses "c", and "d"
    // and "e" of page 2 aren't touched.
    save({listed("b", folder, "b again"), listed<CloudFolder>("a2", folder, "a")});
    EXPECT_EQ(names(folder), QStringList({"b", "a2", "d", "e"}));
    EXPECT_EQ(held->getChildren(), cache().childrenOf(folder));
    EXPECT_EQ(a->getname(), "a2") << "the record that others hold";
    EXPECT_TRUE(cache().at(inner));
    EXPECT_TRUE(cache().atBySid("b again", folder, true, CloudDb::sid, false));

    closeTree();
    EXPECT_EQ(names(folder), QStringList({"b", "a2", "d", "e"}));
    page.filterType = 1;
    // Of this page only "f" is taken. The file and "g" behind it are left out, and "a2" stays
    // though the page doesn't name it.
    save({listed<CloudFolder>("f", folder), listed("a file", folder), listed<CloudFolder>("g", folder)});
    EXPECT_EQ(names(folder), QStringList({"b", "f", "a2", "d", "e"})) << "a page of folders had a file in it";
    page.filterType = 0;
    page.pageSize = 100;
    // An empty first page means an empty folder: all its nodes go, and with "a2" also the row of
    // `inner`.
    save({});
    EXPECT_TRUE(names(folder).isEmpty());
    EXPECT_FALSE(stored(inner, CloudDb::name).isValid());
}

TEST_F(TreeInMemory, AccountsGetWhatTheyLackAndAreShownToThePicker) {
    QVector<int> added;
    // Reads the id of the virtual folder through its record, so that folder must exist whenever
    // this is called.
    const auto lists = [&] {
        return QVector<int>{cache().getUploadList(drive), cache().getDownloadList(drive), cache().getFinishList(drive),
                            cache().getVirtualListFolder(drive)->id};
    };
    const QVector<int> before = lists();
    EXPECT_FALSE(before.contains(-1));
    EXPECT_EQ(cache().refreshAccount(added), 1);
    cache().deleteDB(before[3], true, true, true);
    EXPECT_FALSE(cache().getVirtualListFolder(drive));
    cache().clearAll();
    EXPECT_EQ(cache().refreshAccount(added), 1);
    EXPECT_TRUE(added.isEmpty());
    // The upload, download and finish lists keep their ids. The virtual folder was deleted and has
    // been made again, so its id isn't compared.
    EXPECT_EQ(lists().mid(0, 3), before.mid(0, 3));
    EXPECT_EQ(cache().getAccountFolder(drive)->getname(), "13800001234");

    closeTree();
    const int folder = add<CloudFolder>("folder", drive);
    add("file", drive);
    const CloudFolderCache& picker = *Singleton<CloudFolderCache>::instance();
    EXPECT_TRUE(picker.childrenOf(rootId).contains(account));
    // Only the folder counts for the picker, so the file beside it has no position there.
    EXPECT_EQ(picker.childNumber(drive), 1);
    EXPECT_EQ(picker.childAt(drive, 0), folder);
    EXPECT_EQ(picker.childAt(drive, 1), -1);
    EXPECT_EQ(picker.index(folder), 0);
    EXPECT_EQ(picker.name(picker.parent(folder)), cache().name(drive));
}

TEST_F(TreeInMemory, ASpaceIsStillOneAfterARestart) {
    const int groups = cache().add(node<CloudGroup>(107, "groups", account), true, false);
    const int families = cache().add(node<CloudFamily>(108, "families", account), true, false);
    // Each call returns 0 on success, so the sum checks both.
    EXPECT_EQ(groups + families, 0);
    closeTree();
    // The records come from their rows now, and each must be made as the kind of space that it was
    // before.
    const auto family = cache().getRootFamilyFolder(drive);
    ASSERT_TRUE(family && cache().getRootGroupFolder(drive));
    cache().modify(family->id, CloudDb::sid, "family sid", true, true, true);
    // familyContentIdReplace() writes the new id into its argument, so each call needs a variable
    // of its own.
    int files = family->id, again = family->id, photos = family->id, other = family->id;
    // The first call yields the node for the files of the family. The second must find this node
    // instead of making another.
    EXPECT_EQ(cache().familyContentIdReplace(files, 2) + cache().familyContentIdReplace(again, 2), 0);
    // Kind 3 yields the photos, while kind 1 leaves the id of the family as it is.
    EXPECT_EQ(cache().familyContentIdReplace(photos, 3) + cache().familyContentIdReplace(other, 1), 0);
    EXPECT_NE(files, family->id);
    EXPECT_EQ(again, files);
    EXPECT_EQ(cache().getRootPhotoFolder(photos)->id, photos);
    EXPECT_EQ(other, family->id);
    EXPECT_EQ(cache().getFamilyFolder(files)->id, family->id);
    EXPECT_EQ(cache().getGroupFolder(files)->id, family->id) << "a family counts as a group";
    const Node upload = cache().makeUploadNode(files, dir.path(), "");
    ASSERT_TRUE(upload);
    // The node of the files stands for the family at the service, so an upload into it goes to the
    // family's id.
    EXPECT_EQ(upload->getpsid(), "family sid");
    int missing = 99'999;
    EXPECT_EQ(cache().familyContentIdReplace(missing, 2), 1);
}

TEST_F(TreeInMemory, TransfersAreListedOnce) {
    const int file = add("file", drive);
    const auto download = [&](const QString& path) {
        const auto entry = listed("file", drive);
        // Names the node to be downloaded. An entry without it is refused, as "no source" shows
        // below.
        entry->realDownloadId = file;
        entry->setlocalPath(path);
        EXPECT_EQ(cache().addDownloadList(entry), 0);
        return entry->id.loadAcquire();
    };
    const int first = download("/one/file");
    // The same file with the same local path is the same transfer, so the entry gets the old id.
    // Another path makes a second transfer.
    EXPECT_EQ(download("/one/file"), first);
    const int second = download("/two/file");
    EXPECT_EQ(cache().downloadList(account), QVector<int>({first, second}));
    EXPECT_EQ(cache().getDownloadListIdsCache(file), cache().downloadList(account));
    EXPECT_EQ(cache().delDownloadList(first), 0);
    EXPECT_EQ(cache().getDownloadListIdsCache(file), QVector<int>{second});
    // The entry has gone already, so a second deletion reports a failure.
    EXPECT_EQ(cache().delDownloadList(first), 1);
    EXPECT_EQ(cache().addDownloadList(listed("no source", drive)), 1);

    QFile local(dir.filePath("local"));
    ASSERT_TRUE(local.open(QIODevice::WriteOnly) && local.write("four") == 4);
    local.close();
    EXPECT_FALSE(cache().makeUploadNode(drive, dir.filePath("missing"), ""));
    // The target is a file, and only a folder can take an upload.
    EXPECT_FALSE(cache().makeUploadNode(file, local.fileName(), ""));
    const QVector<Node> uploads{cache().makeUploadNode(drive, local.fileName(), "root"),
                                cache().makeUploadNode(drive, dir.path(), "root")};
    ASSERT_TRUE(uploads[0] && uploads[1]);
    EXPECT_EQ(uploads[0]->size, 4);
    EXPECT_EQ(uploads[0]->status, 3);
    EXPECT_EQ(cache().addUploadNode(uploads), 0);
    // Made before the restart but added after it, so the earlier upload must be recognized from
    // its row.
    const Node again = cache().makeUploadNode(drive, local.fileName(), "root");
    closeTree();
    EXPECT_EQ(cache().addUploadNode({again}), 0);
    EXPECT_EQ(again->id, uploads[0]->id);
    EXPECT_EQ(cache().uploadList(account), QVector<int>({uploads[0]->id, uploads[1]->id}));
    EXPECT_TRUE(cache().getCloudFileById(again->id)) << "read back as a folder";
    EXPECT_EQ(cache().delUploadList(again->id), 0);
    closeTree();
    EXPECT_EQ(cache().uploadList(account), QVector<int>{uploads[1]->id});
    EXPECT_EQ(cache().addUploadNode({}), 1);
    EXPECT_EQ(cache().addUploadNode({Node()}), 1);
}

TEST_F(TreeInMemory, TheLatestFinishedTransferComesFirst) {
    const int file = add("file", drive), folder = add<CloudFolder>("folder", drive);
    add("inner", folder);
    // Not every state is taken into the list: 5 is refused for this file, 4 is accepted, and so is
    // 9 for the folder.
    EXPECT_EQ(cache().addFinishList(file, 5), 1);
    EXPECT_EQ(cache().addFinishList(99'999, 4), 1);
    EXPECT_EQ(cache().addFinishList(file, 4) + cache().addFinishList(folder, 9), 0);
    const QVector<int> list = cache().finishList(account);
    EXPECT_EQ(names(cache().getFinishList(account)), QStringList({"folder", "file"}));
    // The entry is a copy that has none of the folder's children.
    EXPECT_EQ(cache().childNumber(list.value(0)), 0);
    cache().modify(file, CloudDb::size, 5, true, true, true);
    // The service id is still the same, so the old entry moves to the front and takes over the new
    // size.
    EXPECT_EQ(cache().addFinishList(file, 4), 0);
    EXPECT_EQ(cache().finishList(account), QVector<int>({list.value(1), list.value(0)})) << "the same file once more";
    EXPECT_EQ(stored(list.value(1), CloudDb::size), 5);
    cache().modify(file, CloudDb::sid, "another file of that name", true, true, true);
    // With another service id it counts as another file, so a third entry appears.
    EXPECT_EQ(cache().addFinishList(file, 4), 0);
    EXPECT_EQ(cache().finishList(account).size(), 3);
    // `list` has the two entries from the beginning, so only the newest of the three remains.
    EXPECT_EQ(cache().delFinishList(list), 0);
    EXPECT_EQ(cache().finishList(account).size(), 1);
}

TEST_F(TreeInMemory, AllThreadsShareOneRecordAndSeeTheSameLists) {
    constexpr int rounds = 50, writers = 3;
    const int folder = add<CloudFolder>("folder", drive);
    std::atomic<int> wrong{0}, working{writers};
    std::vector<std::thread> threads;
    for (int writer = 0; writer < writers; ++writer)
        threads.emplace_back([&, writer] {
            for (int round = 0; round < rounds; ++round) {
                const auto file = listed(QString("%1 %2").arg(writer).arg(round), folder);
                // Collects the failures of all threads, to be checked once after they have ended.
                wrong += cache().add(file, true, false);
                // Odd rounds write the row at once and even ones later, so both ways run against
                // each other.
                cache().modify(file->id, CloudDb::status, 4, true, round % 2, true);
                // Compares the pointers: the cache must give out the record that was added, not a
                // copy.
                wrong += cache().at(file->id) != file;
                // Deletes the rounds 0, 5, ... 45. So 40 of 50 files remain for each writer, 120
                // in all.
                if (round % 5 == 0) cache().deleteNote(file->id, false);
                if (round % 7 == 0) cache().refreshModifyCache();
            }
            --working;
        });
    threads.emplace_back([&] {
        while (working) {
            cache().deleteCache(folder);  // forgets only the record; at() reads the row again
            wrong += !cache().at(folder);
            cache().childrenOf(folder);
        }
    });
    for (std::thread& thread : threads) thread.join();
    cache().refreshModifyCache();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(cache().childNumber(folder), writers * rounds * 4 / 5);
    QVector<int> inMemory = cache().childrenOf(folder), rows = tree().children(folder, 0, "asc");
    // The cache lists the newest first and the table by its own order. Only the content is
    // compared.
    std::sort(inMemory.begin(), inMemory.end());
    std::sort(rows.begin(), rows.end());
    EXPECT_EQ(inMemory, rows);
}
