// What the host's pages request from the classic manager.
#include <QMutex>

#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "disk/appcalldocpreview.h"
#include "disk/clouddiskmanager.h"
#include "disktest.h"

namespace {

using Nodes = QList<QSharedPointer<CloudFileBase>>;

class ClassicPagesTest : public DiskTest {
protected:
    static CloudDiskManager& classic() { return *CloudDiskManager::instance(); }

    H5fileListParam folder(int type, const QString& spaceId, const QString& catalogId = {}, const QString& path = {}) {
        H5fileListParam request;
        request.account = Cloud::Account;
        request.type = type;
        request.cloudID = spaceId;
        request.catalogID = catalogId;
        request.path = path;
        return request;
    }
    QStringList names(const H5fileListParam& request) {
        Nodes nodes;
        int total = 0;
        QString path;
        EXPECT_EQ(classic().requestList(request, nodes, total, path), 0);
        QStringList names;
        for (const auto& node : nodes) names += node->getname();
        names.sort();
        return names;
    }
};

TEST_F(ClassicPagesTest, EverySpaceIsListedByItsOwnRequest) {
    service.put("own/a.txt", "a");
    service.family("Home").put("b.txt", "b");
    service.group("Friends").put("c.txt", "c");
    H5fileListParam families = folder(FamilySpace, {}), groups = folder(GroupSpace, {});
    families.dirType = H5fileListParam::FamilyList;
    groups.dirType = H5fileListParam::GroupList;

    EXPECT_EQ(names(folder(PersonalSpace, {}, Root)), QStringList{"own"});
    EXPECT_EQ(names(families), QStringList{"Home"});
    EXPECT_EQ(names(groups), QStringList{"Friends"});
    EXPECT_TRUE(names(folder(FamilySpace, service.familyId("Home"))).contains("b.txt"));
    EXPECT_EQ(names(folder(GroupSpace, service.groupId("Friends"), service.groupId("Friends"))), QStringList{"c.txt"});

    Nodes nodes{{}};
    int total = 5;
    QString path = "as before";
    EXPECT_EQ(classic().requestList(folder(SafeBoxSpace, {}), nodes, total, path), 1);
    EXPECT_TRUE(nodes.size() == 1 && total == 5 && path == "as before");
}

TEST_F(ClassicPagesTest, AFolderComesWholeHoweverManyPagesItHas) {
    for (int i = 0; i < 250; ++i) {
        service.put(QString("many/%1").arg(i), "x");
        service.family("Home").put(QString("many/%1").arg(i), "x");
    }
    const auto listed = [&](int type, const QString& spaceId, const QString& id, const QString& path) {
        auto folder = QSharedPointer<CloudFolder>::create();
        folder->businessType = type;
        folder->setbusinessRootSid(spaceId);
        folder->setsid(id);
        folder->setserverFilePath(path);
        CloudDiskManager::Files nodes;
        const qint64 code = type == PersonalSpace ? classic().refreshGeneralDir(folder, nodes)
                                                  : classic().refreshDirGroupOrFamily(folder, nodes);
        EXPECT_EQ(code, 0);
        QSet<QString> names;
        for (const auto& node : nodes) names += node->getname();
        return qMakePair(nodes.size(), names.size());
    };
    const QString home = service.familyId("Home");
    EXPECT_EQ(listed(PersonalSpace, {}, service.drive().id("many"), {}), qMakePair(250, 250));
    Nodes top;
    int total = 0;
    QString path;
    ASSERT_EQ(classic().requestList(folder(FamilySpace, home), top, total, path), 0);
    const auto many = std::find_if(top.begin(), top.end(), [](const auto& node) { return node->getname() == "many"; });
    ASSERT_NE(many, top.end());
    EXPECT_EQ(listed(FamilySpace, home, (*many)->getsid(), (*many)->getserverFilePath()), qMakePair(250, 250));
}

// An event tells the pages how a request has ended, also if it has failed.
TEST_F(ClassicPagesTest, PagesAreToldWhatBecameOfTheirRequests) {
    static QVector<H5ResponseCommon> told;
    told.clear();
    HostHooks hooks;
    hooks.execNotify = [](NotifyType, int event, void* payload) {
        if (event == EventOperationDone) told.append(*static_cast<H5ResponseCommon*>(payload));
    };
    installHostHooks(hooks);
    service.family("Home").put("old/a.txt", "a");
    H5CreateDirParam create;
    create.account = Cloud::Account;
    create.type = FamilySpace;
    create.groupId = service.familyId("Home");
    create.name = "New";
    create.requestTag = "tag";
    create.requestSeq = 9;
    EXPECT_EQ(classic().h5CreateDir(create), 0);
    H5MoveContentsParam move;  // families don't offer this
    move.account = Cloud::Account;
    move.businessType = FamilySpace;
    EXPECT_EQ(classic().h5MoveContent(move), 1);
    installHostHooks({});

    ASSERT_EQ(told.size(), 2);
    EXPECT_EQ(told[0].operateType, H5ResponseCommon::CreateFolder);
    EXPECT_EQ(told[0].result, 0);
    EXPECT_EQ(told[0].name, "New");
    EXPECT_FALSE(told[0].sid.isEmpty());
    EXPECT_EQ(told[0].requestTag, "tag");
    EXPECT_EQ(told[0].requestSeq, 9);
    EXPECT_EQ(told[1].operateType, H5ResponseCommon::Move);
    EXPECT_EQ(told[1].result, 1);
    EXPECT_TRUE(names(folder(FamilySpace, service.familyId("Home"))).contains("New"));
}

TEST_F(ClassicPagesTest, TheNextUsersPageIsToldNothingOfEarlierRequests) {
    static constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    std::atomic<int> told{0};
    HostHooks hooks;
    hooks.execNotify = [&told](NotifyType, int event, void*) { told += event == EventOperationDone; };
    installHostHooks(hooks);
    H5CreateDirParam create;
    create.account = Cloud::Account;
    create.parentId = Root;
    create.name = "New";
    service.after({"atalog"}, [] { AccountManager::instance()->setCurrentAccount(Other); });
    EXPECT_EQ(classic().h5CreateDir(create), 0);
    EXPECT_EQ(service.tree().count("New/"), 1u);
    EXPECT_EQ(told, 0);
    installHostHooks({});
}

// A caller may delete the originals after a copy. So the code must be 0 only if everything was copied or deleted.
TEST_F(ClassicPagesTest, WhatIsCopiedAndDeletedSaysWhetherAllOfItWas) {
    const QString unknown = "00000000000000000000000000000000";
    for (const int space : {int(FamilySpace), int(GroupSpace)}) {
        Drive shared = space == FamilySpace ? service.family("Home") : service.group("Friends");
        const QString id = space == FamilySpace ? service.familyId("Home") : service.groupId("Friends");
        const auto pathOf = [&](const QString& name) {
            Nodes nodes;
            int total = 0;
            QString path;
            EXPECT_EQ(
                classic().requestList(folder(space, id, space == GroupSpace ? id : QString()), nodes, total, path), 0);
            for (const auto& node : nodes)
                if (node->getname() == name) return node->getserverFilePath();
            return QString();
        };
        const auto copy = [&](int from, int to, const QStringList& files, const QString& target) {
            H5TransferContentsParam request;
            request.account = Cloud::Account;
            request.srcBusinessType = from;
            request.dstBusinessType = to;
            (from == PersonalSpace ? request.destCloudID : request.cloudID) = id;
            request.filePaths = files;
            request.toDirectoryPath = target;
            return classic().h5CopyContents(request);
        };
        const auto remove = [&](const QStringList& paths) {
            H5DeleteContentsParam request;
            request.account = Cloud::Account;
            request.businessType = space;
            request.cloudID = id;
            request.filePaths = paths;
            return classic().h5DeleteContent(request);
        };
        const QString name = QString::number(space) + ".txt";
        shared.put(name, "text");
        const QString path = pathOf(name), other = path.section('/', 0, -2) + '/' + unknown;
        EXPECT_EQ(copy(space, PersonalSpace, {path}, Root), 0) << space;
        EXPECT_TRUE(service.drive().has(name)) << space;
        EXPECT_NE(copy(space, PersonalSpace, {path, other}, Root), 0) << space;

        const auto before = service.tree();
        EXPECT_NE(copy(space, space == FamilySpace ? GroupSpace : FamilySpace, {path}, Root), 0) << "nobody offers it";
        EXPECT_EQ(service.tree(), before) << space;

        EXPECT_NE(remove({path, other}), 0) << space;
        EXPECT_FALSE(shared.has(name)) << space;
        EXPECT_NE(remove({}), 0) << space;
    }
}

// For some targets in other spaces, the service would put the files on the personal disk. Such requests aren't sent.
TEST_F(ClassicPagesTest, OnlyWhatWouldLandOnTheOwnDriveIsntSent) {
    enum Way { CopyNow, Copy, Move };
    const struct {
        Way way;
        int from, to;
        QString folder;
        bool isSent;
    } cases[] = {
        {CopyNow, FamilySpace, GroupSpace, Root, true},   {Copy, PersonalSpace, SafeBoxSpace, "folder", true},
        {Copy, PersonalSpace, SafeBoxSpace, Root, false}, {Copy, PersonalSpace, SafeBoxSpace, {}, false},
        {Copy, FamilySpace, GroupSpace, "folder", false}, {Copy, FamilySpace, SafeBoxSpace, "folder", false},
        {Copy, GroupSpace, FamilySpace, "folder", false}, {Move, PersonalSpace, FamilySpace, "folder", true},
        {Move, PersonalSpace, FamilySpace, Root, false},  {Move, GroupSpace, SafeBoxSpace, "folder", false},
    };
    for (const auto& test : cases) {
        const auto fill = [&test](auto request) {
            request.account = Cloud::Account;
            request.dstBusinessType = test.to;
            request.fileIds = request.filePaths = QStringList{"file"};
            request.dstDirId = request.toDirectoryPath = test.folder;
            return request;
        };
        H5TransferContentsParam copy = fill(H5TransferContentsParam());
        copy.srcBusinessType = test.from;
        H5MoveContentsParam move = fill(H5MoveContentsParam());
        move.businessType = test.from;
        service.forgetRequests();
        QString task;
        const qint64 code = test.way == CopyNow ? classic().h5CopyContents(copy)
                            : test.way == Copy  ? classic().h5TransferContentsAsync(copy, task)
                                                : classic().h5MoveContentsAsync(move, task);
        EXPECT_NE(code, 0) << "there is no such file";
        EXPECT_EQ(service.requests("copyContentCatalog") + service.requests("BatchOprTask") > 0, test.isSent)
            << test.way << ", from " << test.from << " to " << test.to << ", " << test.folder.toStdString();
    }
}

TEST_F(ClassicPagesTest, AFileFromOutsideComesWholeOrNotAtAllAndItsServerIsToldNothingOfUs) {
    service.put("a.txt", "text");
    const QString address = service.downloadAddress("a.txt"), path = dir.filePath("came.txt");
    for (const int status : {302, 404, 500}) {
        service.replaceAnswer(status, "<html>another page</html>", {"/download/"});
        service.forgetRequests();
        EXPECT_EQ(classic().downloadFileNotLogin(address, path), 1) << status;
        EXPECT_EQ(service.requests(), 1) << status;
        EXPECT_EQ(QDir(dir.path()).entryList({"came*"}, QDir::Files), QStringList()) << status;
    }
    EXPECT_EQ(classic().downloadFileNotLogin(address, path), 0);
    EXPECT_EQ(readFile(path), "text");
    EXPECT_EQ(service.seen().last().headers.keys(), QList<QByteArray>({"accept", "accept-encoding", "host"}));
    service.put("a.txt", "newer");
    EXPECT_EQ(classic().downloadFileNotLogin(address, path), 1);
    EXPECT_EQ(readFile(path), "text") << "what is there stays";
}

TEST_F(ClassicPagesTest, ACapturedVideoArrives) {
    EXPECT_EQ(classic().uploadCapVideo(Cloud::Account, put("video.mp4", "moving pictures")), 0);
    EXPECT_TRUE(service.tree().size() == 2) << "its folder and itself";
    EXPECT_TRUE(classic().getVideoCapUpload());
    EXPECT_NE(classic().uploadCapVideo(Cloud::Account, "/nowhere/video.mp4"), 0);
}

TEST_F(ClassicPagesTest, TheLogArrivesByBothWays) {
    const QString archive = put("log.zip", "packed lines");
    H5UploadLogParam log;
    log.account = Cloud::Account;
    log.size = int(QFileInfo(archive).size());
    log.digest = "abc";
    log.client = "0020105";
    log.deviceId = "d";
    log.filePath = archive;
    log.urlApi = service.https() + "/quelby-log-api/file/getFormUrl";
    EXPECT_EQ(classic().uploadLogFileNew(log), 0);
    EXPECT_EQ(classic().uploadLogFile(log), 0);
    EXPECT_EQ(log.account, Cloud::Account) << "a second try would name nobody";
    ASSERT_EQ(service.logsSent().size(), 2);
    for (const SentLog& sent : service.logsSent()) {
        EXPECT_EQ(sent.account, Cloud::Account);
        EXPECT_EQ(sent.bytes, "packed lines");
    }

    service.fail(500, {"/archive"});
    EXPECT_EQ(classic().uploadLogFileNew(log), -1);
    EXPECT_EQ(service.logsSent().size(), 2);
}

TEST_F(ClassicPagesTest, TheServiceKnowsWhoseClientIsThere) {
    AppCallDocPreview& presence = *AppCallDocPreview::instance();
    emit presence.sigLogin(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return service.isPresent(); }));
    emit presence.sigLogoff(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return !service.isPresent(); }));
    AppCallDocPreview::destroy();
}

TEST_F(ClassicPagesTest, WebPagesOpenSignedIn) {
    const auto node = QSharedPointer<CloudFileBase>::create();
    QString url;
    EXPECT_EQ(classic().getRecycleUrl(node, url), 0);
    EXPECT_TRUE(url.contains("encryptMsg=") &&
                url.endsWith(QString::fromLatin1(
                    AccountNetConfig::instance()->values().recycleBinPage.toUtf8().toPercentEncoding())))
        << url.toStdString();
    EXPECT_EQ(classic().getShareUrl(node, url, "https://s.test/a%2B%1", {}, "c0de"), 0);
    EXPECT_TRUE(url.endsWith(QString::fromLatin1(QByteArray("https://s.test/a%2B%1&PC=c0de").toPercentEncoding())))
        << url.toStdString();
    EXPECT_EQ(classic().getRecycleUrl({}, url), 1);
}

}  // namespace
