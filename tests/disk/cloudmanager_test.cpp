/*
 * Runs the cloud manager against a test service whose content and faults a test sets up. The usual
 * path is to put files at the service, call refreshDirInfo so that the tree gets nodes for them,
 * find those nodes by name and pass their numbers to the manager. Uploads and downloads are
 * entries of their own, which have to be added to the tree's lists before the manager can work on
 * their numbers. The tree and the databases are shared by the whole process, so the fixture takes
 * them down after a test. Dropping the tree alone, in the middle of a test, shows what comes back
 * from the database.
 */
#include "disk/cloudmanager.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "net/spaces/cloudsafeboxnet.h"
#include "tests/base/application.h"
#include "tests/net/lyingtest.h"
#include "tests/net/servicetest.h"
#include "transfer/socketexchange.h"

namespace {

// `account` and `drive` are numbers of nodes in the tree, while User is the number under which the
// account was remembered. The two kinds must not be mixed up: the manager has a call of its own to
// turn one into the other.
class ClassicTreeTest : public ServiceTest {
protected:
    ClassicTreeTest() {
        // Set before the first request, so that it applies to the whole test.
        SocketExchange::setTiming({60000, 1});
        MailAccount::remember(User, Cloud::Account);
        QVector<int> added;
        tree().refreshAccount(added);
        account = tree().find(tree().rootId(), Cloud::Account, false);
        drive = account;
        // replaceID changes its argument in place, from the account's node to the folder that is
        // listed in its place. Thus `account` keeps the upper number, and `drive` gets the one
        // whose children the tests look at.
        manager().replaceID(drive);
    }
    // The tree goes first and the two databases after it, so that the next test finds neither
    // nodes nor rows of this one.
    ~ClassicTreeTest() override {
        forgetTree();
        CloudDb::destroy();
        CloudDiskDb::destroy();
    }
    static CloudManager& manager() { return *CloudManager::instance(); }
    static CloudCache& tree() { return *CloudCache::instance(); }
    static void forgetTree() { CloudCache::destroy(); }  // as a restart does

    // Sorting makes the result independent of the order in which the tree keeps children. QString
    // compares code units, so digits come before capitals and capitals before small letters: "449"
    // < "FamilyMusic" < "new 10".
    static QStringList names(int folder) {
        QStringList names;
        for (const int id : tree().childrenOf(folder)) names << tree().name(id);
        names.sort();
        return names;
    }
    static int child(int folder, const QString& name) { return tree().find(folder, name, false); }
    // Puts the top folder of a space into the tree by hand. The space's id serves as name, sid and
    // root sid at once, so a trace that prints the folder's name shows this id. The number
    // returned is the one that the node has after add().
    int spaceFolder(int businessType, const QString& spaceId, int type = 0) {
        const auto folder = QSharedPointer<CloudFolder>::create();
        folder->type = type;
        folder->setname(spaceId);
        folder->pid = account;
        folder->businessType = businessType;
        folder->setbusinessRootSid(spaceId);
        folder->setsid(spaceId);
        EXPECT_EQ(tree().add(folder, true, false), 0);
        return folder->id;
    }

    // Adds a download of this file into the folder "down".
    QSharedPointer<CloudFile> newEntry(const CloudFile& file) {
        // mkdir just returns false if the folder exists, so several downloads of one test can
        // share it.
        QDir(dir.path()).mkdir("down");
        // A copy, so that the listed node isn't changed. It carries over what the list said about
        // the file, even if that is out of date by now, and several tests rely on this. The id of
        // -1 is replaced by a real number when the entry is added, and realDownloadId keeps the
        // link to the listed node.
        const auto entry = QSharedPointer<CloudFile>::create(file);
        entry->id = -1;
        entry->realDownloadId = file.id;
        entry->status = STATUS_DOWN_WAIT;
        entry->setdownRootDir(dir.filePath("down"));
        // What has come so far lies under the sid and not under the file's name. A test can write
        // to this path beforehand to pretend that an earlier try left some bytes.
        entry->setlocalPath(dir.filePath("down/" + file.getsid() + ".CloudDownload"));
        EXPECT_EQ(tree().addDownloadList(entry), 0);
        return entry;
    }
    // Reads the file under its final name, so the bytes have to be moved there from the partial
    // file before download() returns.
    QByteArray download(const CloudFile& file) {
        EXPECT_EQ(manager().download(newEntry(file)->id, {}), 0);
        return readFile(dir.filePath("down/" + file.getname()));
    }

    static constexpr int User = 7;
    int account = -1, drive = -1;
};

}  // namespace

// The folder is refreshed twice with heavy changes in between. Files that stayed must keep their
// node numbers, and files that went or were replaced must lose theirs.
TEST_F(ClassicTreeTest, AFolderFollowsTheServiceAndItsNodesKeepTheirRecords) {
    QStringList many;
    for (int i = 0; i < 450; ++i) {
        // Leading zeros make the order of the texts the same as that of the numbers: 7 becomes
        // "007", and many[i] is file i. The folder "in" sorts behind them.
        many << QString("%1").arg(i, 3, 10, QChar('0'));
        service.put("folder/" + many.last(), "x");
    }
    service.put("folder/in/deep.txt", "x");
    service.put("top.txt", "x");
    EXPECT_EQ(manager().refreshDirInfo(drive), 0);
    EXPECT_EQ(names(drive), QStringList({"folder", "top.txt"}));
    const int folder = child(drive, "folder");
    EXPECT_EQ(tree().childNumber(folder), 0) << "nobody has looked into it yet";
    EXPECT_EQ(manager().refreshDirInfo(folder), 0);
    EXPECT_EQ(names(folder), many + QStringList{"in"});
    const int in = child(folder, "in");
    EXPECT_EQ(manager().refreshDirInfo(in), 0);
    const int deep = child(in, "deep.txt");
    EXPECT_EQ(tree().at(folder)->status, 12);

    // Held across the refresh, to check that an object handed out earlier shows the new children
    // too.
    const auto held = tree().getCloudFolderById(folder);
    const int replaced = child(folder, "007"), kept = child(folder, "449");
    service.drive().remove("folder/in");
    // Files 8 to 448 go, which are 441. Together with "007", which goes and comes back, nine names
    // are left: "000" to "007" and "449".
    for (int i = 8; i < 449; ++i) service.drive().remove("folder/" + many[i]);
    service.drive().remove("folder/007");
    // The name is the same but the file is new, so its node must get another number. The size of 5
    // is that of "again".
    service.put("folder/007", "again");
    // Checked once on the refreshed tree and once after the tree was dropped. The second time the
    // same node numbers have to come from the database.
    const auto expectNow = [&] {
        EXPECT_EQ(names(folder), QStringList({"000", "001", "002", "003", "004", "005", "006", "007", "449"}));
        EXPECT_EQ(child(folder, "449"), kept);
        EXPECT_NE(child(folder, "007"), replaced);
        EXPECT_EQ(tree().at(child(folder, "007"))->size, 5);
        EXPECT_FALSE(tree().at(deep)) << "what lay below a folder goes with it";
    };
    EXPECT_EQ(manager().refreshDirInfo(folder), 0);
    EXPECT_EQ(held->getChildren(), tree().childrenOf(folder));
    expectNow();
    forgetTree();
    expectNow();
}

// A refresh that breaks off halfway can't tell a removed file from one on a page that didn't come,
// so it must not remove nodes.
TEST_F(ClassicTreeTest, WhatCantBeListedStaysAsItIs) {
    for (int i = 0; i < 250; ++i) service.put(QString("%1").arg(i), "x");
    EXPECT_EQ(manager().refreshDirInfo(drive), 0);
    service.drive().remove("0");
    service.put("new", "x");
    // The first page still comes and the requests from the second one on fail. 250 files are
    // enough to need a second page.
    service.fail(503, {"/ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(manager().refreshDirInfo(drive), 0);
    // The 250 known nodes have to stay, including "0", which is gone at the service. "new" may
    // have come with the first page, which would make 251, so no exact number is expected.
    EXPECT_GE(tree().childNumber(drive), 250);
    // In the test above, a refresh that went through left 12 here. The failed one has to leave
    // another status.
    EXPECT_EQ(tree().at(drive)->status, 13);
    EXPECT_EQ(manager().refreshDirInfo(99'999), 1);
    EXPECT_EQ(manager().refreshDirInfo(account), 1) << "its folder is listed in its place";
    EXPECT_EQ(manager().refreshDirInfo(tree().getUploadList(account)), 0);
}

TEST_F(ClassicTreeTest, AListThatNeverEndsIsGivenUpAndItsFilesAreKept) {
    LyingServer server;
    // The answer contradicts itself: it speaks of 900 nodes and an unfinished list, but brings one
    // file. If a loop relied on the count or on the flag, it would go on asking. It has to stop
    // when nothing new comes, and still keep what it got.
    server.say(
        "<result resultCode=\"0\"><getDiskResult><nodeCount>900</nodeCount><isCompleted>0</isCompleted><contentList>"
        "<contentInfo><contentID>1</contentID><contentName>a.txt</contentName><contentSize>1</contentSize>"
        "<parentCatalogId>2</parentCatalogId></contentInfo></contentList></getDiskResult></result>");
    // Sends the account's requests to the lying server instead of `service`. This has to come
    // before the refresh.
    AccountManager::instance()->setRoutes(Cloud::Account, {{"sha256", "personal", server.address(), server.address()}});
    EXPECT_EQ(manager().refreshDirInfo(drive), 0);
    EXPECT_EQ(names(drive), QStringList("a.txt"));
    EXPECT_LT(server.requests, 10);
}

TEST_F(ClassicTreeTest, FamiliesAndGroupsFollowTheirServices) {
    for (int i = 0; i < 120; ++i) {
        service.family("Home").put(QString("%1").arg(i), "x");
        service.group("Friends").put(QString("%1").arg(i), "x");
    }
    const int family = spaceFolder(FamilySpace, service.familyId("Home"));
    const int group = spaceFolder(GroupSpace, service.groupId("Friends"));
    for (const int space : {family, group}) {
        EXPECT_EQ(manager().refreshDirInfo(space), 0);
        // A family can have one node more than its files, because the library adds a folder for
        // music. The exact number is therefore checked in totalRecord.
        EXPECT_GE(tree().childNumber(space), 120);
        EXPECT_EQ(tree().getCloudFolderById(space)->totalRecord, 120);
        EXPECT_GT(child(space, "119"), 0);
    }
    // Files 10 to 119 go and ten are left. Nodes from a page that no longer exists must go as
    // well, though no answer mentions their place.
    for (int i = 10; i < 120; ++i) service.group("Friends").remove(QString("%1").arg(i));
    EXPECT_EQ(manager().refreshDirInfo(group), 0);
    EXPECT_EQ(tree().childNumber(group), 10) << "it is shorter by a whole page";
}

TEST_F(ClassicTreeTest, FoldersForUploadsAreMadeOnce) {
    service.put("taken", "a file");
    EXPECT_EQ(manager().refreshDirInfo(drive), 0);
    QVector<int> ids, again;
    // The list is a path, one name for one level, and `ids` gets the numbers from top to bottom.
    // Here "taken" is wanted below a/b, so the file of this name at the top of the drive isn't in
    // its way.
    EXPECT_EQ(manager().UploadcreateDir(QStringList{"a", "b", "taken"}, drive, &ids), 0);
    EXPECT_EQ(ids.size(), 3);
    EXPECT_EQ(tree().parent(ids.value(2)), ids.value(1));
    // Sets the count to zero. The second call must find the whole path in the tree and ask the
    // service nothing.
    service.forgetRequests();
    EXPECT_EQ(manager().UploadcreateDir(QStringList{"a", "b", "taken"}, drive, &again), 0);
    EXPECT_EQ(again, ids);
    EXPECT_EQ(service.requests(), 0);

    int lost = -1;
    // The service creates the folder but its answer doesn't arrive. The manager has to find the
    // folder that is there instead of failing or making a second one.
    service.loseAnswer({"/ICatalog"});
    EXPECT_EQ(manager().UploadcreateDir("lost", drive, &lost), 0);
    EXPECT_EQ(tree().name(lost), "lost");
    EXPECT_EQ(tree().at(lost)->getsid(), service.drive().id("lost"));
    // The five are the file "taken", the folders a, a/b and a/b/taken, and "lost". A repeated
    // request that made another folder would give six.
    EXPECT_EQ(service.tree().size(), 5u);

    int none = -1;
    service.fail(503, {"/ICatalog", {}, 1, Requests::Always});
    // If the service refuses, the caller's number must stay as it was, so that -1 still means that
    // there is no folder.
    EXPECT_NE(manager().UploadcreateDir("refused", drive, &none), 0);
    EXPECT_EQ(none, -1);
    EXPECT_EQ(manager().UploadcreateDir("nowhere", 99'999, &none), 1);
    // The folder's number is checked before the list of results is needed, so a null pointer does
    // no harm here.
    EXPECT_EQ(manager().UploadcreateDir(QStringList{"a"}, -1, nullptr), 1);
}

TEST_F(ClassicTreeTest, AccountsAreKnownByTheNumbersOfTheirPages) {
    int current = -1, ofPage = User, unknown = 99;
    EXPECT_TRUE(manager().getCurrentAccountID(current));
    EXPECT_EQ(current, account);
    // Changes its argument in place, from 7 to the number of the account's node. For an unknown
    // number it returns -1 and must leave the argument alone, as the 99 below shows.
    EXPECT_EQ(manager().onH5MailAccIdToCloudAccId(ofPage), 0);
    EXPECT_EQ(ofPage, account);
    EXPECT_EQ(manager().onH5MailAccIdToCloudAccId(unknown), -1);
    EXPECT_EQ(unknown, 99);
    // replaceID has to turn the account's upload list into the drive, too. Numbers that stand for
    // nothing or for an ordinary folder stay as they are.
    int list = tree().getUploadList(account), none = -1, other = drive;
    manager().replaceID(list);
    manager().replaceID(none);
    manager().replaceID(other);
    EXPECT_EQ(list, drive);
    EXPECT_EQ(none, -1);
    EXPECT_EQ(other, drive);
}

// Root may have created the program's folder, so that it is closed to this user.
TEST_F(ClassicTreeTest, FilesAreNotOpenedInAFolderThatIsClosedToThisUser) {
    const QString closed = dir.filePath("closed");
    QDir().mkpath(closed);
    // The owner may read and enter the folder but not write to it. For an ordinary user this is
    // enough.
    QFile::setPermissions(closed, QFile::ReadOwner | QFile::ExeOwner);
    SettingsSingleton::instance()->setValue("cloudDir", closed);
    const uid_t own = getuid();
    // The first argument is the real user id, and -1 keeps the effective and the saved one. Thus
    // access(), which judges by the real id, answers as for another user, while the effective id
    // still allows the change back. The raw system call affects just this thread, whereas the C
    // library's function would change the whole process.
    if (own == 0) syscall(SYS_setresuid, 65534, -1, -1);  // this thread loses root's right to write everything
    const QString chosen = manager().cloudFileStorageDir();
    // Set back before the check and before the fixture cleans up.
    if (own == 0) syscall(SYS_setresuid, own, -1, -1);
    EXPECT_NE(chosen, closed);
}

TEST_F(ClassicTreeTest, AFileIsUploadedAndComesBackThroughCutConnectionsInEverySpace) {
    const QByteArray content(3'000'000, 'x');
    const QString local = put("local/a.txt", content);
    const Drive family = service.family("Home"), group = service.group("Friends");
    const struct {
        int folder;
        Drive there;
    } spaces[] = {{drive, service.drive()},
                  {spaceFolder(FamilySpace, service.familyId("Home")), family},
                  {spaceFolder(GroupSpace, service.groupId("Friends")), group}};
    QVector<int> finished;
    // One round for the drive, the family and the group: upload, list, download. The file that the
    // round uploads is the one that it then downloads.
    for (const auto& space : spaces) {
        SCOPED_TRACE(tree().name(space.folder).toStdString());
        const auto entry = tree().makeUploadNode(space.folder, local, dir.path());
        ASSERT_EQ(tree().addUploadNode({entry}), 0);
        // The connection breaks after 1,000,000 of the 3,000,000 bytes, so one try can't carry the
        // whole file. The same is set again before the download.
        service.cutAfter(1'000'000);
        EXPECT_EQ(manager().uploadEx(entry->id), 0);
        EXPECT_EQ(space.there.read("a.txt"), content);
        EXPECT_EQ(entry->status, STATUS_UP_FINISH);
        EXPECT_EQ(manager().uploadEx(entry->id), 1) << "it isn't waiting any more";

        ASSERT_EQ(manager().refreshDirInfo(space.folder), 0);
        const auto listed = tree().getCloudFileById(child(space.folder, "a.txt"));
        ASSERT_TRUE(listed);
        const QString target = dir.filePath("down" + QString::number(space.folder));
        QDir().mkdir(target);
        // Built by hand instead of with newEntry, because the file is called a.txt in all three
        // spaces and needs a folder of its own for each.
        const auto download = QSharedPointer<CloudFile>::create(*listed);
        download->id = -1;
        download->realDownloadId = listed->id.loadAcquire();
        download->status = STATUS_DOWN_WAIT;
        download->setdownRootDir(target);
        download->setlocalPath(target + '/' + listed->getsid() + ".CloudDownload");
        ASSERT_EQ(tree().addDownloadList(download), 0);
        service.cutAfter(1'000'000);
        EXPECT_EQ(manager().download(download->id, {}), 0);
        // Compares the whole folder, so it also fails if the partial file is still there beside
        // a.txt.
        EXPECT_EQ(localTree(target), (FileTree{{"a.txt", localContent(local)}}));
        // Newest first. After two rounds the list reads: second download, second upload, first
        // download, first upload. The finished list must come back from the database in this
        // order.
        finished = QVector<int>{download->id, entry->id} + finished;
    }
    forgetTree();
    EXPECT_EQ(tree().finishList(account), finished);
    // finished[0] is the download of the last round, hence spaces[2]. Its stored path must be the
    // final name and no longer that of the partial file.
    EXPECT_EQ(tree().at(finished[0])->getlocalPath(), dir.filePath(QString("down%1/a.txt").arg(spaces[2].folder)));
}

// The service has the content, so it creates the file at the first request. But its answer gets lost.
TEST_F(ClassicTreeTest, AKnownContentWhoseAnswerGotLostIsThereOnceInSharedFolders) {
    // The same four bytes under another name, so that the service knows the content before the
    // upload begins.
    service.put("elsewhere", "text");
    const QString local = put("a.txt", "text");
    // The comma operator creates the space first and then asks for its id. The order inside the
    // braces matters, since the id is needed for the folder in the tree.
    const std::pair<int, Drive> spaces[] = {
        {spaceFolder(FamilySpace, (service.family("Home"), service.familyId("Home"))), service.family("Home")},
        {spaceFolder(GroupSpace, (service.group("Friends"), service.groupId("Friends"))), service.group("Friends")}};
    for (auto [space, there] : spaces) {
        SCOPED_TRACE(tree().name(space).toStdString());
        // Creates the folder and takes the name a.txt with other content, so the upload has to end
        // up as "a(1).txt".
        there.put("trip/a.txt", "other");
        ASSERT_EQ(manager().refreshDirInfo(space), 0);
        const auto entry = tree().makeUploadNode(child(space, "trip"), local, dir.path());
        ASSERT_TRUE(entry);
        ASSERT_EQ(tree().addUploadNode({entry}), 0);
        service.loseAnswer({"UploadURL"});
        EXPECT_EQ(manager().uploadEx(entry->id), 0);
        EXPECT_EQ(there.read("trip/a(1).txt"), "text");
        // If the request were just repeated after the lost answer, the service would add a third
        // file and the size would be four.
        EXPECT_EQ(there.tree().size(), 3u) << "the folder and two files";
    }
}

// A host can give a family's files and its music the same id. While "a" awaits its list, "b" and "c" wait for the next one.
TEST_F(ClassicTreeTest, AListOfAFamilysFilesDoesntAnswerForItsMusic) {
    constexpr int Music = 113;
    service.family("Home");
    Drive songs = service.familyPart("Home", "music");
    songs.put("c", "other");
    // Its content is "c", just what the third upload below sends. That upload must recognise it as
    // its own work and add nothing.
    songs.put("c(1)", "c");  // created for an upload that never got the answer
    const int files = spaceFolder(FamilySpace, service.familyId("Home"));
    // Both folders have the same sid and root sid and differ just in their type. This is what a
    // list shared between waiting uploads has to take into account.
    const int music = spaceFolder(FamilySpace, service.familyId("Home"), Music);
    std::atomic<bool> areAllWaiting{false};
    // Holds the answer to the first list until all three uploads have been started, so that the
    // later two find a list under way.
    service.before({"ContentList"}, [&] { eventually([&] { return areAllWaiting.load(); }); });
    std::vector<std::thread> threads;
    for (const auto& [name, folder] : {std::pair("a", files), std::pair("b", files), std::pair("c", music)}) {
        const auto entry = tree().makeUploadNode(folder, put(name, name), dir.path()).dynamicCast<CloudFile>();
        entry->setMD5(QCryptographicHash::hash(name, QCryptographicHash::Md5).toHex());
        // Makes the entry look as if it had asked for its file eleven minutes ago and got no
        // answer. Such an upload has to look into the list for its file before it creates one.
        entry->askedAt = QDateTime::currentSecsSinceEpoch() - 11 * 60;
        ASSERT_EQ(tree().addUploadNode({entry}), 0);
        // The number is copied, because `entry` ends with this round of the loop while the thread
        // goes on.
        threads.emplace_back([id = int(entry->id)] { EXPECT_EQ(manager().uploadEx(id), 0); });
        EXPECT_TRUE(eventually([&] { return entry->status2 == STAGE_HASHING; }));
        // The hashing stage can be seen from outside, but the wait for a list can't. The pause
        // gives the thread time to get there before the next one starts.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    areAllWaiting = true;
    for (std::thread& thread : threads) thread.join();
    // Just "c" and "c(1)". If the list of the files had answered for the music, "c(1)" would have
    // been missed and a third file created.
    EXPECT_EQ(songs.tree().size(), 2u);
}

TEST_F(ClassicTreeTest, APausedUploadGoesOnAndARemovedOneLeavesNothingAtTheService) {
    const auto entry = tree().makeUploadNode(drive, put("a.txt", QByteArray(8'000'000, 'x')), dir.path());
    ASSERT_EQ(tree().addUploadNode({entry}), 0);
    const TaskBook::Keys key = TreeEntries::keys({entry->id});
    service.slow(4'000'000);
    // A paused upload returns 0 as well, so the outcome has to be read from the status.
    std::thread worker([&] { EXPECT_EQ(manager().uploadEx(entry->id), 0); });
    EXPECT_TRUE(eventually([&] { return entry->currentSize > 1'000'000; }));
    tree().entries().book().pause(key);
    worker.join();
    EXPECT_EQ(entry->status, STATUS_UP_PAUSE);
    EXPECT_FALSE(service.drive().has("a.txt"));
    service.clearFaults();

    forgetTree();
    // After this `entry` is an object of the old tree, and just its number is still of use.
    // `after` is the same upload as it was read back, so the later checks look there.
    tree().entries().load(account);
    const auto after = tree().getCloudFileById(entry->id);
    EXPECT_EQ(manager().sendOnly(entry->id, {}), 1) << "workers leave it alone";
    TaskBook& book = tree().entries().book();
    book.shut(Gate::StopUploads);
    // A shut gate turns the call away and leaves the status alone, so the upload can still go on
    // later.
    EXPECT_EQ(manager().uploadEx(entry->id), 1) << "uploads are stopped";
    EXPECT_EQ(after->status, STATUS_UP_PAUSE);
    book.open(Gate::StopUploads);
    book.check();
    // Unlike sendOnly above, this call takes up a paused upload by itself.
    EXPECT_EQ(manager().uploadEx(entry->id), 0);
    EXPECT_GT(after->transferStartSize, 0) << "it began anew";
    EXPECT_EQ(service.drive().has("a.txt"), true);

    const auto other = tree().makeUploadNode(drive, put("b.txt", "text"), dir.path());
    ASSERT_EQ(tree().addUploadNode({other}), 0);
    EXPECT_EQ(manager().deleteUploadTask(other->id, true), 0) << "the service has never heard of it";
    // The first upload has finished and the second was removed, so neither is left in the list.
    EXPECT_TRUE(tree().uploadList(account).isEmpty());
}

// The service doesn't answer whether the file has changed. Then the paused download has to go on, not begin again.
TEST_F(ClassicTreeTest, APausedDownloadGoesOnThoughTheServiceDoesntAnswer) {
    const QByteArray content(8'000'000, 'x');
    service.put("a.txt", content);
    ASSERT_EQ(manager().refreshDirInfo(drive), 0);
    const auto listed = tree().getCloudFileById(child(drive, "a.txt"));
    const auto entry = newEntry(*listed);
    service.slow(4'000'000);
    std::thread worker([&] { manager().download(entry->id, {}); });
    EXPECT_TRUE(eventually([&] { return entry->currentSize > 2'000'000; }));
    tree().entries().book().pause(TreeEntries::keys({entry->id}));
    worker.join();
    service.clearFaults();
    // The first two questions about the file fail. If no answer were taken for a change, the bytes
    // that are there would be thrown away.
    service.fail(503, {"/IContent", {}, 1, 2});
    tree().entries().book().start(TreeEntries::keys({entry->id}));
    EXPECT_EQ(manager().download(entry->id, {}), 0);
    EXPECT_GT(entry->transferStartSize, 0) << "it began anew";
    EXPECT_EQ(readFile(dir.filePath("down/a.txt")), content);
}

TEST_F(ClassicTreeTest, AFileThatWasListedAgainIsDownloadedOnlyOnce) {
    // The second round replaces the file under the same name, so the tree has to give up what it
    // knew of the first one.
    for (const char* content : {"old", "new"}) {
        service.put("a.txt", content);
        ASSERT_EQ(manager().refreshDirInfo(drive), 0);
    }
    service.forgetRequests();
    EXPECT_EQ(download(*tree().getCloudFileById(child(drive, "a.txt"))), "new");
    // One request for an address is enough if the entry has the size and digest of "new". Values
    // left from "old" would make the first try look wrong.
    EXPECT_EQ(service.requests("/IUploadAndDownload"), 1) << "it came twice";
}

// The service may name a download address on another server, even one without encryption. The login must not be sent to
// such an address.
TEST_F(ClassicTreeTest, ADownloadTakesTheLoginOnlyWhereItIsSafe) {
    NetConfigValues config = AccountNetConfig::instance()->values();
    // Gives the program a value to send as x-deviceinfo. The check below uses this header to show
    // that both servers get the ordinary ones.
    config.deviceInfo = "device";
    AccountNetConfig::instance()->set(config);
    service.put("a.txt", "text");
    ASSERT_EQ(manager().refreshDirInfo(drive), 0);
    const auto listed = tree().getCloudFileById(child(drive, "a.txt"));
    EXPECT_EQ(download(*listed), "text");

    Cloud stranger;
    stranger.put("a.txt", "text");
    // Changes the host name too, so that the address differs in more than the port.
    const QString plain = stranger.downloadAddress("a.txt").replace("127.0.0.1", "localhost");
    // The address stands inside XML, where an & between its parameters has to be escaped.
    const QString answer = "<result resultCode=\"0\"><downloadURL>" + plain.toHtmlEscaped() + "</downloadURL></result>";
    service.replaceAnswer(200, answer.toUtf8(), {"/IUploadAndDownload", {}, 1, 1});
    // Both servers send "text". If the first file stayed, it could pass for the result of the
    // second download.
    EXPECT_TRUE(QFile::remove(dir.filePath("down/a.txt")));
    EXPECT_EQ(download(*listed), "text");

    for (const Cloud* const asked : {&service, &stranger}) {
        const QList<Cloud::Seen> seen = asked->seen("/download/");
        ASSERT_EQ(seen.size(), 1);
        EXPECT_EQ(seen.first().headers["x-deviceinfo"], "device");
        // Just the server of the account may see the login.
        EXPECT_EQ(seen.first().headers.contains("authorization"), asked == &service);
    }
}

// The service tells nothing about a single file of the safe box, so the file's folder has to be listed. If a page
// hasn't named this folder, the file is downloaded as it was listed before.
TEST_F(ClassicTreeTest, AFileOfTheSafeBoxIsDownloadedAsItIsNowOrAsItWasListed) {
    ASSERT_EQ(manager().refreshDirInfo(drive), 0);  // logs in
    ASSERT_EQ(CloudSafeBoxNet::setSafeBoxSession(Cloud::Account, service.openSafeBox(), {}, 0), 0);
    Drive box = service.safeBox();
    // Puts a file into the box and returns a node with what a list would say at this moment. A
    // later put changes the file but not the node.
    const auto list = [&](const QString& name, const QByteArray& content) {
        box.put("in/" + name, content);
        const auto listed = QSharedPointer<CloudFile>::create();
        listed->setname(name);
        listed->setsid(box.id("in/" + name));
        listed->size = content.size();
        listed->type = 106;
        listed->businessType = SafeBoxSpace;
        listed->pid = drive;
        return listed;
    };
    const auto changed = list("a.txt", "old content");
    // Names the folder that can be listed for news of the file. The second file below gets no such
    // sid, which is the other case.
    changed->setpsid(box.id("in"));
    ASSERT_EQ(tree().add(changed, true, false), 0);
    box.put("in/a.txt", "new");
    // The node still says 11 bytes, while the service now has 3. The new size has to come from the
    // folder's list.
    EXPECT_EQ(download(*changed), "new");

    const auto begun = list("b.txt", "content");
    begun->setMD5(QCryptographicHash::hash("content", QCryptographicHash::Md5).toHex().toUpper());
    ASSERT_EQ(tree().add(begun, true, false), 0);
    // Three of seven bytes, as an earlier try would have left them. The folder "down" exists since
    // the download above.
    writeFile(dir.filePath("down/" + begun->getsid() + ".CloudDownload"), "con");
    // With a wrong byte in what comes, the digest doesn't fit. The download has to try again with
    // the listed size and digest, since it can learn no others.
    service.damage();
    EXPECT_EQ(download(*begun), "content");
}

// If a try fails, a download asks the service for the file's current size and digest. These are always those of the
// newest version, so the download of an older one must not use them.
TEST_F(ClassicTreeTest, AnOlderVersionIsDownloadedThroughTrouble) {
    service.put("a.txt", "older content");
    service.put("a.txt", "new");
    ASSERT_EQ(manager().refreshDirInfo(drive), 0);
    const auto listed = tree().getCloudFileById(child(drive, "a.txt"));
    CloudContentReqBase request;
    request.account = Cloud::Account;
    request.contentID = listed->getsid();
    QVector<CloudFile> versions;
    ASSERT_EQ(manager().h5GetFileVerInfo(request, versions), 0);
    ASSERT_EQ(versions.size(), 2);
    CloudFile older = *listed;
    // The copy keeps name and sid, which the versions share. Version, digest and size must be
    // replaced together, or the check at the end would compare the older bytes with the newest
    // digest. The newest version comes first in the list, so the older one is versions[1].
    older.setversion(versions[1].getversion());
    older.setMD5(versions[1].getMD5());
    older.size = versions[1].size.loadAcquire();
    // The first three requests for the content fail, which leads the download to the point where
    // it would ask for the current size and digest.
    service.fail(500, {"/download/", {}, 1, 3});
    EXPECT_EQ(download(older), "older content");
}

// Other clients remove files while the folder is listed. Then later files move to earlier pages.
TEST_F(ClassicTreeTest, WhatMovesWhileItIsListedIsNeitherMissedNorSeenTwice) {
    const Drive group = service.group("Friends"), family = service.family("Home");
    const int home = spaceFolder(FamilySpace, service.familyId("Home"));
    const struct {
        int folder;
        Drive there;
        const char* listing;
    } folders[] = {{drive, service.drive(), "/ICatalog"},
                   {spaceFolder(GroupSpace, service.groupId("Friends")), group, "ContentList"},
                   {home, family, "ContentList"}};
    for (auto [folder, there, listing] : folders) {
        SCOPED_TRACE(listing);
        QStringList left;
        int added = 10;  // two digits: `left` stays sorted
        for (int i = 0; i < 450; ++i) {
            left << QString("%1").arg(i, 3, 10, QChar('0'));
            there.put(left.last(), "x");
        }
        if (folder == home) left << "FamilyMusic";  // the library adds this folder
        // Runs before the second page is answered. The indexes go from high to low, so that taking
        // one out of `left` doesn't shift the next. `there` is copied by name because a lambda
        // can't capture a structured binding by reference before C++20.
        service.before({listing, {}, 2}, [&, there = there]() mutable {
            for (const int i : {440, 230, 5}) there.remove(left.takeAt(i));
        });
        EXPECT_EQ(manager().refreshDirInfo(folder), 0);
        EXPECT_EQ(names(folder), left);
        // Another client saves a file while the folder is listed. This moves the file to the end of the list, but no
        // file may be left out or found twice.
        service.before({listing, {}, 2}, [&, there = there]() mutable { there.put(left[5], "saved"); });
        EXPECT_EQ(manager().refreshDirInfo(folder), 0);
        EXPECT_EQ(names(folder), left);
        // One file goes and another comes, so the number of files stays the same.
        const auto exchangeOne = [&, there = there]() mutable {
            // File 7 was on the first page already, and the new one goes to the end. The total
            // stays equal, so comparing counts doesn't reveal that the later files moved up by
            // one.
            there.remove(left.takeAt(7));
            left << QString("new %1").arg(added++);
            there.put(left.last(), "x");
        };
        // The change comes once in the middle of the list and once later. In both cases the
        // refresh has to notice it and still end with the right names.
        for (const int page : {2, 3}) {
            service.before({listing, {}, page}, exchangeOne);
            EXPECT_EQ(manager().refreshDirInfo(folder), 0);
            EXPECT_EQ(names(folder), left);
        }
        // This goes on all the time. A list that may lack files mustn't count as complete.
        service.before({listing, {}, 2, Requests::Always}, exchangeOne);
        EXPECT_NE(manager().refreshDirInfo(folder), 0);
        // Ends the hook as well, which would otherwise go on changing files during the next steps.
        service.clearFaults();
        // Somebody sorts files from later pages into new folders, which belong on the first page.
        const auto sortOne = [&, there = there]() mutable {
            const QString name = QString("folder %1").arg(added++);
            // Takes a file from far down the list and puts it into a folder that didn't exist. The
            // file leaves a later page, and the folder appears on one that was read before.
            there.move(left.takeAt(400), name);
            left << name;
        };
        service.before({listing, {}, 2, Requests::Always}, sortOne);
        EXPECT_NE(manager().refreshDirInfo(folder), 0);
        service.clearFaults();
        // The folders were appended behind the "new" files but sort before them, so `left` has to
        // be put in order again for the comparison.
        left.sort();
        EXPECT_EQ(manager().refreshDirInfo(folder), 0);
        EXPECT_EQ(names(folder), left);
    }
}
