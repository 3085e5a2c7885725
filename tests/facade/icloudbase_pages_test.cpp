// What the classic façade answers to the host's pages, and what it tells them.
#include <QUrl>
#include <atomic>

#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "cache/cloudcache.h"
#include "cache/cloudfoldercache.h"
#include "cache/taskstatus.h"
#include "db/treenodes.h"
#include "disk/cloudmanager.h"
#include "facade/icloudbase.h"
#include "facade/icloudfolder.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"
#include "wiring/connectrooms.h"

namespace {

// Exercises the façade through the calls that the host's pages make, and checks both the codes
// they return and what reaches the host's hooks. ClassicPages builds a façade per test around one
// account row and its drive, with hooks that copy the payloads into lists, so a test makes a call
// and compares the newest entry. Some answers arrive before the call returns; others come from a
// thread of the façade and need eventually(). Hooks have to be installed before the façade exists,
// and awaitLists() has to return before a test changes the tree.
class Classic : public ICloudBase {
public:
    Classic() : ICloudBase(Workers::BeginLater) { init(); }
    using ICloudBase::addToUploadQueue, ICloudBase::awaitLists, ICloudBase::checkError, ICloudBase::doRequestListPage,
        ICloudBase::doUploadFile, ICloudBase::doUploadFolder, ICloudBase::groupH5transferListResponse,
        ICloudBase::pushH5LoadCurrentPage, ICloudBase::pushTransferListError;
};

class ClassicPages : public ServiceTest {
protected:
    using Node = QSharedPointer<CloudFileBase>;

    // The order counts: the account gets its number first, then the hooks are installed, then the
    // façade is made. The account's row comes from refreshAccount(), so the two find() calls can't
    // come earlier.
    ClassicPages() {
        connectRooms();
        MailAccount::remember(User, Cloud::Account);
        HostHooks hooks;
        // The event decides what type the payload has, so a wrong pairing here would be an invalid
        // cast. Each object is copied at once, because the hook gets a bare pointer and can't rely
        // on it after it has returned.
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            std::lock_guard<std::mutex> lock(mutex);
            if (event == EventPageMessage) messages << *static_cast<QString*>(payload);
            if (event == EventListPage) listings << *static_cast<H5ResponseGetFileList*>(payload);
            if (event == EventListingsChanged) changed << *static_cast<H5PushUpdataList*>(payload);
            if (event == EventAnswer) answers << *static_cast<H5ResponseGeneral*>(payload);
            // This event carries nothing that a test reads. The comparison gives 0 or 1, so other
            // events leave the count as it is.
            notOpened += event == EventPageNotOpened;
        };
        // An address with "refused" in it makes the hook report a failure, which is how a test
        // brings about EventPageNotOpened.
        hooks.openUrlByDeskEnv = [this](const QString& url) {
            std::lock_guard<std::mutex> lock(mutex);
            opened << url;
            return !url.contains("refused");
        };
        hooks.refreshCloudFolderUI = [this] { ++folderRefreshes; };
        // The returned number rises from 1 with each refresh. Together with refreshesEnded it lets
        // a test compare how many refreshes have begun and how many have ended.
        hooks.newWorkUI = [this](const QString&, int, int, const QString&) { return ++refreshesBegun; };
        hooks.updateWorkUI = [this](int, const QString&, int, int) { ++refreshesEnded; };
        installHostHooks(hooks);

        facade = std::make_unique<Classic>();
        Classic::awaitLists();  // else the façade would also load and start what a test adds
        QVector<int> added;
        tree().refreshAccount(added);
        account = tree().find(tree().rootId(), Cloud::Account, false);
        drive = tree().find(account, DriveNode, false);
        // Tests that compare sids along a path expect this one for the drive, for example as the
        // first of the "pids" in FindTheFoldersOfATransfer.
        tree().at(drive)->setsid(Root);
        Classic::h5SetCurrentUserId(User);
    }
    // The façade goes first, while the hooks and the singletons that it uses still exist. The
    // hooks hold `this`, so they have to be replaced before the members they write to are gone.
    ~ClassicPages() override {
        Classic::h5SetCurrentUserId(-1);
        facade.reset();
        installHostHooks({});
        ICloudFolder::destroy();
        CloudFolderCache::destroy();
        CloudCache::destroy();
        CloudDb::destroy();
        CloudDiskDb::destroy();
    }
    static CloudCache& tree() { return *CloudCache::instance(); }

    // Adds a row below `parent` and returns its id. The sid is derived from the name, so "family"
    // gets "sid of family", which tests compare with what pages are told. A type of 0 keeps the
    // one that Kind sets by itself.
    template <class Kind>
    int add(int parent, const QString& name, int type = 0) {
        const auto node = QSharedPointer<Kind>::create();
        node->pid = parent;
        node->setname(name);
        node->setsid("sid of " + name);
        if (type) node->type = type;
        EXPECT_EQ(tree().add(node, true, false), 0);
        return node->id;
    }
    // Makes an entry but doesn't add it to the tree. The path of the file just written is replaced
    // by the bare name, so entries differ in their paths. A test that wants bytes to move has to
    // set a real path again.
    Node upload(const QString& name) {
        const Node entry = tree().makeUploadNode(drive, put("local", "text"), {});
        entry->setlocalPath(name);
        entry->setname(name);
        return entry;
    }
    // Adds uploads without queueing them, so no worker begins with them.
    QVector<int> addUploads(int count) {
        // The result is the account's whole upload list, not just the new entries. The tests index
        // it from 0, so they call this while the list is still empty.
        QVector<Node> nodes;
        for (int i = 0; i < count; ++i) nodes << upload(QString::number(i));
        EXPECT_EQ(tree().addUploadNode(nodes), 0);
        return tree().uploadList(account);
    }
    // Fetches one page of a transfer list. The rows come through the answer hook and not through
    // the QJsonValue argument, and they come before the call returns, so answers.last() belongs to
    // this request. Tag and sequence number must come back unchanged, as a page matches answers to
    // requests by them.
    QJsonObject page(int type, int start = 1, int count = 50) {
        QJsonValue unused;
        EXPECT_EQ(facade->h5transferListEx(account, type, start, count, unused, 7, "tag", 0), 0);
        EXPECT_EQ(answers.last().requestTag, "tag");
        EXPECT_EQ(answers.last().requestSeq, 7);
        return answers.last().data.toObject();
    }

    static constexpr int User = 7;
    std::unique_ptr<Classic> facade;
    // Row ids in the tree, not sids. Both stay -1 until the constructor has found the rows.
    int account = -1, drive = -1;

    std::mutex mutex;  // guards the lists below, which threads of the façade write, too
    QStringList messages, opened;
    QList<H5ResponseGetFileList> listings;
    QList<H5PushUpdataList> changed;
    QList<H5ResponseGeneral> answers;
    // These are atomic because tests read them without the mutex while a thread of the façade may
    // be counting.
    std::atomic<int> notOpened{0}, folderRefreshes{0}, refreshesBegun{0}, refreshesEnded{0};
};

TEST_F(ClassicPages, ShowHowFarEachTransferIs) {
    // Each case gives a row's status, its stage and the number that the page gets. The stage
    // matters for some: status 1 shows as 1 in stage 2 but as 10 in stage 1, and status 6 as 5 in
    // stage 3 but as 11 in stage 1.
    const struct {
        int status, stage, shown;
    } cases[] = {{0, 0, 3}, {1, 2, 1},  {1, 1, 10}, {2, 0, 2}, {3, 0, 3}, {4, 0, 4},  {5, 0, 2},
                 {6, 3, 5}, {6, 1, 11}, {7, 0, 6},  {8, 0, 7}, {9, 0, 8}, {12, 0, 2}, {10, 0, -1}};
    const int number = int(std::size(cases));
    const QVector<int> ids = addUploads(number);
    ASSERT_EQ(ids.size(), number);
    for (int i = 0; i < number; ++i) {
        const auto file = tree().getCloudFileById(ids[i]);
        file->status = cases[i].status;
        file->status2 = cases[i].stage;
        // One byte less than 1 MiB: 1048575 / 1024 is 1023.99, and the row must show 1023KB/s, so
        // it is cut and not rounded. The sum of two such speeds, 2097150 bytes, is 1.999998 MiB
        // and must show as 2.00MB/s, so that one is rounded.
        file->speed = 1024 * 1024 - 1;
        // One row alone has an error, so the check of "errorStr" below shows both that it is there
        // and that the other rows lack it.
        file->error = i == 3 ? 1 : 0;
    }
    const QJsonObject uploads = page(1, 0);  // 0 counts as 1, the first row
    const QJsonArray rows = uploads["records"].toArray();
    ASSERT_EQ(rows.size(), number);
    for (int i = 0; i < number; ++i) {
        const QJsonObject row = rows[i].toObject();
        EXPECT_EQ(row["ID"], ids[i]);
        // The default of -1 means that status 10 passes if the page gets -1 and also if it gets no
        // number.
        EXPECT_EQ(row["status"].toInt(-1), cases[i].shown) << cases[i].status;
        EXPECT_EQ(row["speed"], "1023KB/s");
        EXPECT_EQ(row.contains("errorStr"), i == 3);
    }
    EXPECT_EQ(uploads["userId"], User);
    EXPECT_EQ(uploads["startIndex"], 1);
    EXPECT_EQ(uploads["endIndex"], number);
    EXPECT_EQ(uploads["speedSum"], "2.00MB/s") << "of the two whose bytes move";

    // Asks for 5 rows from row 14, the last one. One row comes back, while the total still counts
    // all 14.
    const QJsonObject last = page(1, number, 5);
    EXPECT_EQ(last["records"].toArray().size(), 1);
    EXPECT_EQ(last["totalRecord"], number);
    // Ids without a row are taken out of the caller's list, also when they stand at its ends:
    // {99999, ids[0], 99999} becomes {ids[0]}.
    QVector<int> stale{99'999, ids[0], 99'999};
    QJsonArray records;
    qint64 speed = 0;
    EXPECT_EQ(facade->groupH5transferListResponse(1, 5, 1, stale, records, 0, speed), 0);
    EXPECT_EQ(stale, QVector<int>{ids[0]});
    // A start of 0 is an error at this level, although h5transferListEx() accepts it and begins
    // with row 1.
    EXPECT_EQ(facade->groupH5transferListResponse(0, 5, 1, stale, records, 0, speed), -1);
    QJsonValue unused;
    EXPECT_EQ(facade->h5transferListEx(99'999, 1, 1, 5, unused, 0, {}, 0), -1);
    // Type 4 is refused here, though groupH5transferListResponse() takes it for the synchronised
    // folder.
    EXPECT_EQ(facade->h5transferListEx(account, 4, 1, 5, unused, 0, {}, 0), -1);
}

TEST_F(ClassicPages, ShowWhatIsFinishedWithoutTheSafeBox) {
    // The finish list is itself a row of the tree, so finished entries are added as its children.
    const int finished = tree().getFinishList(account);
    const int file = add<CloudFile>(finished, "file", 106), safe = add<CloudFile>(finished, "safe", 106);
    const int folder = add<CloudFolder>(finished, "folder");
    tree().at(file)->status = STATUS_UP_FINISH;
    tree().at(file)->status2 = STAGE_RAPID;
    // This type keeps the entry out of the rows but not out of the total: the page gets 3 as
    // "totalRecord" and two records.
    tree().at(safe)->businessType = 4;
    tree().at(folder)->status = STATUS_UP_FINISH;
    const QJsonObject list = page(3);
    EXPECT_EQ(list["totalRecord"], 3);
    // Keyed by name, so the test doesn't depend on the order of the rows. A row for "safe" would
    // appear as a third key and fail the comparison.
    QMap<QString, int> shown;
    for (const QJsonValue& row : list["records"].toArray()) {
        shown[row["name"].toString()] = row["status"].toInt();
        EXPECT_TRUE(row.toObject().contains("finishTime"));
    }
    EXPECT_EQ(shown, (QMap<QString, int>{{"file", 9}, {"folder", 4}}));
}

TEST_F(ClassicPages, GroupTheListOfTheSynchronisedFolder) {
    const QVector<int> ids = addUploads(5);
    // Changes the entry at this place of `ids`. All five get a speed of 100, so that the sum below
    // tells which of them are counted.
    const auto set = [&](int place, int status, int error, int done) {
        const auto file = tree().getCloudFileById(ids[place]);
        file->status = status;
        file->error = error;
        file->currentSize = done;
        file->speed = 100;
    };
    set(0, STATUS_DOWN_FINISH, 0, 0);
    set(1, STATUS_UP_FINISH, 1, 0);
    set(2, STATUS_UP_RUN, 0, 50);
    set(3, STATUS_DOWN_RUN, 0, 0);
    set(4, STATUS_UP_PAUSE, 0, 0);  // this list shows no paused files
    // Each case has the filter, the largest number of rows, the places in `ids` of the expected
    // rows in their order, and the status shown for each. Running entries come before finished
    // ones. With room for 3 rows, the running entry 3 is dropped and not a finished one: {2, 3, 1,
    // 0} becomes {2, 1, 0}.
    const struct {
        int filter, count;
        QVector<int> places, shown;
    } cases[] = {{0, 5, {2, 3, 1, 0}, {1, 7, 4, 8}},
                 {1, 5, {2, 3}, {1, 7}},
                 {2, 5, {1}, {4}},
                 {3, 5, {1, 0}, {4, 8}},
                 {0, 3, {2, 1, 0}, {1, 4, 8}}};
    for (const auto& test : cases) {
        // A new copy for each case, because the call may remove entries from the list it is given.
        QVector<int> all = ids, places, shown;
        QJsonArray records;
        qint64 speed = 0;
        EXPECT_EQ(facade->groupH5transferListResponse(1, test.count, 4, all, records, test.filter, speed), 0);
        for (const QJsonValue& row : qAsConst(records)) {
            places << ids.indexOf(row["ID"].toInt());
            shown << row["status"].toInt();
        }
        EXPECT_EQ(places, test.places) << test.filter;
        EXPECT_EQ(shown, test.shown) << test.filter;
        // Only place 2 adds to the sum. The entry at place 3 is running and has a speed of 100,
        // too, but isn't counted.
        EXPECT_EQ(speed, test.places.contains(2) ? 100 : 0);
    }
    QVector<int> all = ids;
    QJsonArray records;
    qint64 speed = 0;
    // Filters 0 to 3 are known; 4 gives an error code.
    EXPECT_EQ(facade->groupH5transferListResponse(1, 5, 4, all, records, 4, speed), 1);
}

TEST_F(ClassicPages, AreToldOfCountsAndRefusals) {
    // The entry is put into the finish list and has then to be taken out of the upload list by the
    // next line. So 4 uploads become 3 uploads and 1 finished entry.
    tree().addFinishList(addUploads(4)[0], STATUS_UP_FINISH);
    tree().delUploadList(tree().uploadList(account)[0]);
    QJsonValue counts = "as before";
    // Type 4, the user -1 and a user who isn't the current one are refused with 1, and the
    // caller's value must stay untouched. The Ex variant below does know type 4 and answers
    // through the hook.
    EXPECT_EQ(facade->onH5GetTransferCount(User, 4, counts), 1);
    EXPECT_EQ(facade->onH5GetTransferCount(-1, 0, counts), 1);
    EXPECT_EQ(facade->onH5GetTransferCount(User + 1, 0, counts), 1);
    EXPECT_EQ(counts, "as before");
    EXPECT_EQ(facade->onH5GetTransferCount(User, 0, counts), 0);
    EXPECT_EQ(counts.toObject(), (QJsonObject{{"userId", User}, {"upload", 3}, {"download", 0}, {"finish", 1}}));
    EXPECT_EQ(facade->onH5GetTransferCountEx(User, 4, counts, 1, "tag"), 0);
    EXPECT_EQ(answers.last().data.toObject(), (QJsonObject{{"userId", User}, {"sync", 0}}));

    // The code 507 becomes a name in the message, 2 the uploads under way and 3 the newly added
    // ones. Code 6 has no message, so the call below returns 1.
    EXPECT_EQ(facade->pushTransferListError(507, 2, 3), 0);
    EXPECT_EQ(messages.last(),
              "pushErrorMessage\r\n"
              R"({"errorCode":"S_SINGLE_DOWN_EXCEED_LIMIT","newAddCnt":3,"uploadIngCnt":2})");
    EXPECT_EQ(facade->pushTransferListError(6, 0, 0), 1);
    // A stop of finished entries removes them from the list, and the page is told which user's
    // lists have changed.
    EXPECT_EQ(facade->h5OperateTransfer(User, FinishedList, Stop, tree().finishList(account)), 0);
    EXPECT_TRUE(tree().finishList(account).isEmpty());
    EXPECT_EQ(messages.last(), R"({"messageType":1,"userId":7})");
    EXPECT_EQ(facade->h5PushTransferCount(), 0);
    // Without a current user there is nobody to send the counts to.
    Classic::h5SetCurrentUserId(-1);
    EXPECT_EQ(facade->h5PushTransferCount(), 1);
}

TEST_F(ClassicPages, MayPassNothing) {
    EXPECT_EQ(facade->doUploadFile({}), 1);
    EXPECT_EQ(facade->doUploadFolder({}), 1);
    // The vector isn't empty: it holds one null pointer. The test passes if the call returns.
    facade->addToUploadQueue(QVector<Node>{{}});
}

TEST_F(ClassicPages, AreToldWhichFoldersHaveChanged) {
    // The upload goes into "files", which lies in "family". The page must be told the sid of
    // "family", not that of the inner folder.
    const int family = add<CloudFolder>(drive, "family"), files = add<CloudFolder>(family, "files", FamilyFilesNode);
    const Node entry = upload("file");
    entry->realDownloadId = files;
    EXPECT_EQ(tree().addUploadNode({entry}), 0);
    EXPECT_EQ(facade->pushH5LoadCurrentPage(99'999), 1);
    EXPECT_EQ(facade->pushH5LoadCurrentPage(entry->id), 0);
    ASSERT_EQ(changed.size(), 1) << "the first one doesn't wait";
    EXPECT_EQ(changed[0].userId, User);
    EXPECT_EQ(changed[0].items, QStringList{"sid of family"});
    // For a folder, the message names the folder that contains it, by its psid. add() sets just
    // the pid, so the psid has to be given here.
    tree().at(family)->setpsid(Root);
    EXPECT_EQ(facade->pushH5LoadCurrentPage(family), 0);
    EXPECT_TRUE(eventually([&] {  // the second message comes by itself, a little later
        std::lock_guard<std::mutex> lock(mutex);
        return changed.size() == 2 && changed[1].items == QStringList{Root};
    }));
}

TEST_F(ClassicPages, ShowWhetherTheServiceLetsAnAccountWork) {
    // The set-up may have refreshed the list already, so the steps count from this value.
    const int before = folderRefreshes;
    // Each step has the code that the service gave, the account's status after it and the
    // refreshes so far. A repeated 0 refreshes nothing. Code 1 changes neither status nor count,
    // whereas 200050432 refreshes once more although the status stays 0.
    const struct {
        int code, status, refreshes;
    } steps[] = {{0, 1, 1}, {0, 1, 1}, {200050407, 0, 2}, {1, 0, 2}, {200050432, 0, 3}, {0, 1, 4}};
    for (const auto& step : steps) {
        facade->checkError(drive, step.code);
        EXPECT_EQ(facade->getCurrentStatus(account), step.status);
        EXPECT_EQ(folderRefreshes - before, step.refreshes);
    }
    EXPECT_EQ(facade->getCurrentStatus(-1), 1);
}

TEST_F(ClassicPages, ListFoldersOfTheService) {
    for (const char* name : {"a", "b", "c"}) service.put(QString("folder/") + name, name);
    H5fileListParam request;
    request.account = Cloud::Account;
    request.catalogID = service.drive().id("folder");
    request.type = 0;
    request.toPage = 1;
    request.pageSize = 10;
    request.requestTag = "tag";
    request.requestSeq = 3;
    // The listing reaches the hook before the call returns, so it can be checked without waiting.
    EXPECT_EQ(facade->requestListPage2(request), 0);
    ASSERT_EQ(listings.size(), 1);
    EXPECT_EQ(listings[0].nodes.size(), 3);
    EXPECT_EQ(listings[0].requestSeq, 3);
    EXPECT_EQ(facade->doRequestListPage(tree().getCloudFolderById(drive), request), 0);
    EXPECT_EQ(listings.last().nodes.size(), 3);
    // From here on the service fails each such request, and the error has to arrive twice: as the
    // returned code and in the listing that the page gets.
    service.fail(503, {"/ICatalog", {}, 1, Requests::Always});
    const qint64 code = facade->requestListPage2(request);
    EXPECT_NE(code, 0);
    EXPECT_EQ(listings.last().error, code);
    // This call returns 0 even now; its failure shows in the listing alone. That listing is the
    // fourth, after two good ones and one failed one.
    EXPECT_EQ(facade->requestMumberPage(request), 0);
    EXPECT_EQ(listings.size(), 4);
    EXPECT_NE(listings.last().error, 0);
}

TEST_F(ClassicPages, FollowTheFolderThatTheTreeShows) {
    service.put("first", "text");
    const auto isListed = [&](const QString& name) {
        return eventually([&] { return tree().find(drive, name, false) != Tree::NoNode; });
    };
    facade->setCurrentDir(drive);
    EXPECT_EQ(facade->getCurrentDir(), drive);
    EXPECT_TRUE(isListed("first"));
    // The account's listing may not have ended yet. Even then, sync() has to list the drive again.
    service.put("second", "text");
    // The -1 names no folder, so the one set by setCurrentDir() is meant.
    facade->sync(-1, true);
    EXPECT_TRUE(isListed("second"));
}

// A host may call sync() whenever it is told that a list is new. If each call listed the account again, this would
// never end.
TEST_F(ClassicPages, ListAnAccountOnceUnlessItsListCantBeRead) {
    const auto hasStatus = [&](int id, int status) {
        return eventually([&] { return facade->getDirStatus(id) == status; });
    };
    facade->setCurrentDir(account);
    ASSERT_TRUE(hasStatus(account, 12));
    // Without a forced refresh, an account whose list has been read keeps its status of 12. It is
    // checked at once, since a new listing would change it.
    facade->sync(-1, false);
    EXPECT_EQ(facade->getDirStatus(account), 12);

    service.put("new", "text");
    service.fail(503, {"/ICatalog", {}, 1, Requests::Always});
    // The forced listing fails and leaves 13 on the drive. That is the case in which opening the
    // account again has to list it once more, although it has been listed before.
    facade->sync(drive, true);
    ASSERT_TRUE(hasStatus(drive, 13));
    service.clearFaults();
    facade->setCurrentDir(account);
    // This file was put after the first listing, so its row can come only from a second one.
    EXPECT_TRUE(eventually([&] { return tree().find(drive, "new", false) != Tree::NoNode; }));
}

TEST_F(ClassicPages, ListAFamilysFolderOnceUnlessARefreshIsRequested) {
    Drive home = service.family("Home");
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setname("Home");
    folder->pid = account;
    folder->businessType = FamilySpace;
    // The family's id serves as the folder's own sid and as the root of its space, because this
    // folder is the top of the family's files.
    folder->setbusinessRootSid(service.familyId("Home"));
    folder->setsid(service.familyId("Home"));
    ASSERT_EQ(tree().add(folder, true, false), 0);
    facade->setCurrentDir(folder->id);
    ASSERT_TRUE(eventually([&] { return facade->getDirStatus(folder->id) == 12; }));
    // If the folder were listed again, its status would change to 13 (failed).
    service.fail(503, {"ContentList", {}, 1, Requests::Always});
    facade->sync(-1, false);
    EXPECT_EQ(facade->getDirStatus(folder->id), 12);

    service.clearFaults();
    home.put("new", "text");
    facade->sync(-1, true);
    EXPECT_TRUE(eventually([&] { return tree().find(folder->id, "new", false) != Tree::NoNode; }));
}

// The tree comes from an earlier process, so the user can open this folder before anything is listed.
TEST_F(ClassicPages, ListTheFolderThatTheUserOpensFirst) {
    service.put("folder/file", "text");
    // Lists the drive without the façade. Now the tree knows "folder" but not what is in it, as
    // after a start with a saved tree.
    EXPECT_EQ(CloudManager::instance()->refreshDirInfo(drive), 0);
    const int folder = tree().find(drive, "folder", false);
    facade->setCurrentDir(folder);
    EXPECT_TRUE(eventually([&] { return tree().find(folder, "file", false) != Tree::NoNode; }));
    EXPECT_TRUE(eventually([&] { return facade->getDirStatus(folder) == 12; }));
}

// A folder is listed twice, and the answer to the first request arrives last. This old answer mustn't replace the new
// list.
TEST_F(ClassicPages, ShowTheNewerListingThoughTheOlderAnswerComesLater) {
    service.put("gone", "text");
    std::atomic<bool> isSynced{false};
    // The first answer, which still contains "gone", is held back here until the second listing
    // has put "new" into the tree. After that it is delivered and comes too late.
    service.after({"/ICatalog"}, [&] {
        service.drive().remove("gone");
        service.put("new", "text");
        facade->sync(drive, true);
        isSynced = eventually([&] { return tree().find(drive, "new", false) != Tree::NoNode; });
    });
    facade->setCurrentDir(drive);
    // The end of the refresh shows that the older answer has been dealt with. Checking earlier
    // could pass before that answer had a chance to do harm.
    EXPECT_TRUE(eventually([&] { return refreshesEnded == 1; }));
    EXPECT_TRUE(isSynced);
    EXPECT_NE(tree().find(drive, "new", false), Tree::NoNode);
    EXPECT_EQ(tree().find(drive, "gone", false), Tree::NoNode);
}

TEST_F(ClassicPages, AreToldOfTheEndOfARefreshWhoseAccountLeavesMeanwhile) {
    // Starts at -1, so that a 0 proves that the logout has run and succeeded.
    std::atomic<int> left{-1};
    service.before({"/ICatalog", {}, 1}, [&] { left = facade->accountLoginOut(); });
    // The account leaves during the first round. The second one, after refreshAccount() has
    // brought it back, shows that begin and end still come in pairs.
    for (int times = 1; times <= 2; ++times) {
        facade->sync(drive, true);
        EXPECT_TRUE(eventually([&] { return refreshesEnded == times; }));
        EXPECT_EQ(refreshesBegun, times);
        EXPECT_TRUE(eventually([&] { return left == 0; }));
        facade->refreshAccount(Cloud::Account);
    }
}

TEST_F(ClassicPages, ShowWhatMovesFirstAndHowFast) {
    const QVector<int> ids = addUploads(3);
    service.slow(64 * 1024);
    const Node entry = upload("large");
    // 3 MiB, enough for the slowed service to keep this upload running during the checks below. It
    // needs a real path, since upload() has set a mere name.
    entry->setlocalPath(put("large", QByteArray(3 << 20, 'x')));
    EXPECT_EQ(tree().addUploadNode({entry}), 0);
    tree().entries().book().queueWhenReady(TreeEntries::keys({entry->id}));
    qint64 up = 0, down = 0;
    // The comma drops what getSpeedAll() returns; the speed it has stored in `up` decides.
    EXPECT_TRUE(eventually([&] { return facade->getSpeedAll(account, up, down), up > 0; }));
    EXPECT_EQ(down, 0);
    // The running upload was added last but is listed first. Once paused, it goes behind the
    // waiting ones.
    EXPECT_EQ(facade->uploadList(account), QVector<int>{entry->id} + ids);
    EXPECT_EQ(page(1, 1, 1)["records"].toArray().first().toObject()["status"], 1);
    tree().entries().book().pause(TreeEntries::keys({entry->id}));
    EXPECT_TRUE(eventually([&] { return facade->uploadList(account) == ids + QVector<int>{entry->id}; }));
}

TEST_F(ClassicPages, FindTheFoldersOfATransfer) {
    const int folder = add<CloudFolder>(drive, "folder"), source = add<CloudFile>(folder, "file", 106);
    const int copy = add<CloudFile>(tree().getFinishList(account), "file", 106);
    // The finished entry lies in the finish list, so its own parents say nothing of the folder on
    // the server. This link to the source row does.
    tree().at(copy)->realDownloadId = source;
    tree().at(copy)->setlocalPath(put("file", "text"));
    QJsonValue answer = "as before";
    // With 0 as second argument the call succeeds but leaves the answer alone. With 1 it fills in
    // the path, from the drive down to the file.
    EXPECT_EQ(facade->h5GetServerFolders(copy, 0, answer), 0);
    EXPECT_EQ(answer, "as before");
    EXPECT_EQ(facade->h5GetServerFolders(copy, 1, answer), 0);
    EXPECT_EQ(answer["pids"].toArray(), (QJsonArray{Root, "sid of folder", "sid of file"}));
    EXPECT_EQ(answer["pnames"].toArray().last(), "file");
    // The local file has to exist; otherwise the code is 508, as opposed to 1 for an unknown id.
    tree().at(copy)->setlocalPath("gone");
    EXPECT_EQ(facade->h5GetServerFolders(copy, 1, answer), 508);
    EXPECT_EQ(facade->h5GetServerFolders(99'999, 1, answer), 1);

    EXPECT_EQ(facade->absolutePath(source), QList<int>({account, drive, folder, source}));
    EXPECT_EQ(facade->absolutePath(-1), QList<int>());
    // The folder has no status of its own yet and shows this one of its account. As soon as it has
    // one, 13 below, its own counts.
    tree().at(account)->status = 12;
    EXPECT_EQ(facade->getDirStatus(folder), 12) << "nobody has listed it yet";
    tree().at(folder)->status = 13;
    EXPECT_EQ(facade->getDirStatus(folder), 13);
}

TEST_F(ClassicPages, OpenWebPagesSignedIn) {
    // Returns the oldest address not yet taken, or an empty one after the time is up. The mutex is
    // held for each look only, because the hook needs it to add an address.
    const auto next = [&] {
        QString url;
        eventually([&] {
            std::lock_guard<std::mutex> lock(mutex);
            if (!opened.isEmpty()) url = opened.takeFirst();
            return !url.isEmpty();
        });
        return url;
    };
    // The address of the document becomes part of another one, so its own `?` and `&` have to be
    // encoded: "b c?d&e" becomes "b%20c%3Fd%26e".
    EXPECT_EQ(facade->jumpWebDocPreview(drive, "https://a/b c?d&e"), 0);
    const QString preview = next();
    EXPECT_TRUE(preview.contains("sKey=") && preview.endsWith("https%3A%2F%2Fa%2Fb%20c%3Fd%26e"))
        << preview.toStdString();
    EXPECT_EQ(facade->jumpWebRecycle(drive), 0);
    EXPECT_TRUE(next().contains("sKey="));
    EXPECT_EQ(facade->jumpWebRecycle(-1), 1);
    EXPECT_EQ(facade->jumpWebRecycle(99'999), 1);
    EXPECT_EQ(facade->jumpWebZavizo(), 0);
    EXPECT_FALSE(next().isEmpty());
    Classic::h5SetCurrentUserId(-1);
    EXPECT_NE(facade->jumpWebZavizo(), 0);
    EXPECT_EQ(facade->h5OpenWebSite("file:///bin/sh"), 1);
    // The call returns 0 before it is known whether a browser opens. The refusal comes later, as
    // an event.
    EXPECT_EQ(facade->h5OpenWebSite("https://refused"), 0);
    EXPECT_TRUE(eventually([&] { return notOpened == 1; }));
}

}  // namespace
