// From the login to files that are uploaded, listed, moved and deleted, by both APIs.
#include <QJsonArray>
#include <QJsonDocument>
#include <thread>

#include "account/routesource.h"
#include "base/host/hooks.h"
#include "base/mapped.h"
#include "net/mount/cloudmountpdsnet.h"
#include "net/pds/uploadtasks.h"
#include "net/resultcodes.h"
#include "servicetest.h"

namespace {

QMap<QString, QString> idsByName(const CloudNetPDSBase::FileList& nodes) {
    QMap<QString, QString> ids;
    for (const auto& node : nodes) ids[node->getname()] = node->getsid();
    return ids;
}

}  // namespace

class BothApis : public ServiceTest {
protected:
    QStringList paths() {
        QStringList paths;
        for (const auto& [path, facts] : service.tree()) paths << QString::fromStdString(path);
        return paths;
    }
    // Announces the file, sends its parts and completes it.
    void send(CloudPDSNet& client, CloudNetUploadRequestPDSParam param) {
        QVector<SliceUploadInfo> parts;
        CloudNetUploadPDSResponse answer;
        answer.sliceQueue = &parts;
        ASSERT_EQ(client.getUploadFilePDSUrl(param, answer), 0);
        ASSERT_GT(parts.size(), 0);
        CloudNetUploadFilePDSRequest transfer;
        for (SliceUploadInfo& part : parts)
            ASSERT_EQ(client.multipartUpload(param.localPath, transfer, part, {}, true), 0);
        QVector<SliceUploadInfo> held;
        ASSERT_EQ(client.getUploadedParts(answer, held), 0);
        EXPECT_EQ(held.size(), parts.size());
        ASSERT_EQ(client.uploadComplete(answer, param.businessType), 0);
    }
};

TEST_F(BothApis, PdsFoldersUploadsListsMovesAndDeletes) {
    const auto client = pds();
    ASSERT_TRUE(client);
    CloudNetUploadRequestPDSParam folder = upload(dir.filePath("Ein Ordner & mehr"));
    folder.type = "folder";
    CloudNetUploadPDSResponse madeFolder;
    ASSERT_EQ(client->createCatalog(folder, madeFolder, false), 0);

    const QByteArray large = noise(12 << 20);
    send(*client, upload(put("large.bin", large), madeFolder.m_strFileId));
    client->setNetworkOptStatus(true);  // now the parts go through the content delivery network
    const QByteArray other = noise(7 << 20).append('!');
    send(*client, upload(put("other.bin", other), madeFolder.m_strFileId));
    EXPECT_EQ(service.read("Ein Ordner & mehr/large.bin"), large);
    EXPECT_EQ(service.read("Ein Ordner & mehr/other.bin"), other);
    EXPECT_EQ(service.requests("/cdn-upload/"), 2);

    CloudContentReqBase listing;
    listing.catalogID = madeFolder.m_strFileId;
    CloudNetPDSBase::FileList nodes;
    QString cursor;
    ASSERT_EQ(client->batchGetDownloadUrl(listing, nodes, cursor), 0);
    const auto ids = idsByName(nodes);
    ASSERT_EQ(ids.keys(), QStringList({"large.bin", "other.bin"}));

    CloudNetDownloadPDSResponse address;
    ASSERT_EQ(client->getDownloadFilePDSUrl({PersonalSpace, ids["large.bin"], {}}, address), 0);
    EXPECT_EQ(address.m_llSize, large.size());
    QFile back(dir.filePath("back.bin"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    ASSERT_EQ(client->downloadEx(address.m_strDownloadUrl, 0, back, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), large);

    QVector<QByteArray> slices(4);
    std::vector<std::thread> threads;
    for (int i = 0; i < slices.size(); ++i) {
        threads.emplace_back([&, i] {
            QVector<DownloadBufferInfo> buffers;
            const auto collect = [&](char* data, qint64 size, qint64, qint64) { slices[i].append(data, int(size)); };
            const quint64 begin = quint64(i) * (3 << 20), end = begin + (3 << 20) - 1;
            EXPECT_EQ(client->slicedownload(address.m_strDownloadUrl, begin, end, buffers, collect, {}), 0);
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(slices[0] + slices[1] + slices[2] + slices[3], large);

    QString taskId;
    H5MoveContentsParam move;
    move.account = Cloud::Account;
    move.fileIds = QStringList{ids["large.bin"]};
    move.dstDirId = service.drive().id("/");
    ASSERT_EQ(client->batchMove(move, taskId), 0);
    OutAsyncTaskPDSParam task;
    ASSERT_EQ(client->queryAsyncTask({PersonalSpace, {}, taskId, {}}, task), 0);
    EXPECT_EQ(task.taskResult, OutAsyncTaskPDSParam::Succeeded);
    batchTrashData trash;
    trash.body = QStringLiteral(R"({"fileIds":["%1"]})").arg(ids["other.bin"]);
    ASSERT_EQ(client->batchTrash(trash, taskId), 0);
    EXPECT_EQ(paths(), QStringList({"Ein Ordner & mehr/", "large.bin"}));
}

TEST_F(BothApis, ClassicFoldersUploadsListsMovesRenamesAndDeletes) {
    const auto client = classic();
    ASSERT_TRUE(client);
    QSharedPointer<CloudFolder> folder, other;
    ASSERT_EQ(client->createDir("Ein Ordner ]] & mehr", Root, folder), 0);
    ASSERT_EQ(client->createDir("other", Root, other), 0);

    const QByteArray bytes = noise(3 << 20);
    CloudNetUploadRequestParam param;
    param.folderID = folder->getsid();
    param.localPath = put("photo.jpg", bytes);
    CloudNetUploadResponse upload;
    ASSERT_EQ(client->getUploadFileUrl(param, upload, {}, {}), 0);
    EXPECT_TRUE(upload.isNeedUpload);
    CloudNetUploadFileRequest transfer;
    transfer.url = upload.redirectionUrl;
    transfer.taskID = upload.uploadTaskID;
    transfer.totalSize = bytes.size();
    ASSERT_EQ(client->uploadEx(param.localPath, transfer, {}, true), 0);
    EXPECT_EQ(service.read("Ein Ordner ]] & mehr/photo.jpg"), bytes);

    CloudContentReqBase listing;
    listing.catalogID = folder->getsid();
    CloudNetBase::FileList nodes;
    int total = 0;
    ASSERT_EQ(client->getDisk(listing, nodes, &total), 0);
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_EQ(total, 1);
    EXPECT_EQ(nodes[0]->size, bytes.size());
    const QString id = nodes[0]->getsid();

    QString url, cdnUrl;
    CloudNetDownloadRequestParam wanted;
    wanted.contentID = id;
    ASSERT_EQ(client->getDownloadFileUrl(wanted, url, cdnUrl, {}), 0);
    QFile back(dir.filePath("back.jpg"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    ASSERT_EQ(client->downloadEx(url, 0, bytes.size() - 1, back, true, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), bytes);

    ASSERT_EQ(client->renameContent(id, "new & name.jpg"), 0);
    ASSERT_EQ(client->move({}, {id}, other->getsid()), 0);
    ASSERT_EQ(client->renameDir(other->getsid(), "renamed"), 0);
    ASSERT_EQ(client->deleteDir(folder->getsid()), 0);
    EXPECT_EQ(paths(), QStringList({"renamed/", "renamed/new & name.jpg"}));
}

TEST_F(BothApis, AnEmptyFileArrivesEmpty) {
    service.put("empty", 0);
    const QString id = service.drive().id("empty");
    QString url, cdnUrl;
    CloudNetDownloadRequestParam wanted;
    wanted.contentID = id;
    ASSERT_EQ(classic()->getDownloadFileUrl(wanted, url, cdnUrl, {}), 0);
    QFile back(dir.filePath("back"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    EXPECT_EQ(classic()->downloadEx(url, 0, 0, back, true, {}, false, {}), 0);
    CloudNetDownloadPDSResponse found;
    ASSERT_EQ(pds()->getDownloadFilePDSUrl({PersonalSpace, id, {}}, found), 0);
    EXPECT_EQ(pds()->downloadEx(found.m_strDownloadUrl, 0, back, {}, false, {}), 0);
    EXPECT_EQ(back.size(), 0);
}

// An interrupted transfer may create a client for its account after another user has logged in.
TEST_F(BothApis, AShortAccountNameDoesntStandForTheCurrentAccount) {
    const QString other = "li@m.test";
    service.addAccount(other, Cloud::Password);
    logIn(other);
    logIn();
    EXPECT_EQ(CloudPDSNet(other).getAccountName(), other);
    AccountManager::instance()->deleteLoginAccount(other, true);
    EXPECT_EQ(CloudPDSNet(other).getAccountName(), other) << "the user has logged out";
    for (const char* text : {"", "me"}) EXPECT_EQ(CloudPDSNet(text).getAccountName(), Cloud::Account);
}

TEST_F(BothApis, FactsAboutTheAccount) {
    CloudDiskInfo info;
    ASSERT_EQ(classic()->getDiskInfo(info), 0);
    EXPECT_GT(info.diskSize, 0);
    const auto client = pds();
    const QString domain = AccountManager::instance()->getUserDomainId();
    ASSERT_EQ(client->getPersonalDisk(Cloud::Account, domain), 0);
    EXPECT_EQ(AccountManager::instance()->personalDisk().total, info.diskSize);
    AccountManager::instance()->setPersonalDiskTotalSize(-1);
    ASSERT_EQ(classic()->getPersonalDisk("<getServiceDiskInfo><MSISDN/></getServiceDiskInfo>"), 0);
    EXPECT_EQ(AccountManager::instance()->personalDisk().total, info.diskSize);

    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.features["smartMouse"] = 1; });
    int status = 0;
    EXPECT_EQ(client->getGetAImouseStatus({}, domain, status), 0);
    EXPECT_EQ(status, 1);
    QString domainNow;
    int cutover = 0, platform = 0, asset = 0;
    EXPECT_FALSE(client->getUserStatus(Cloud::Account, domainNow, cutover, platform, asset));
    EXPECT_EQ(domainNow, domain);
    logIn();
    EXPECT_EQ(client->logout(), 0);
    service.forgetRequests();
    EXPECT_NE(client->EnterRecycleBin(unused), 0);
    EXPECT_EQ(service.requests("/user/login"), 0) << "who has logged out stays so until he signs in";
}

// A folder has more entries than a page, and a file has more parts than one request may name. Nothing may be missing.
TEST_F(BothApis, WhatDoesntFitIntoOneAnswer) {
    QStringList names;
    for (int i = 0; i < 250; ++i) {
        names << QStringLiteral("many/%1.txt").arg(i, 3, 10, QChar('0'));
        service.put(names.last(), "x");
    }
    const auto client = pds();
    CloudContentReqBase listing;
    listing.catalogID = service.drive().id("many");
    CloudNetPDSBase::FileList nodes;
    QString cursor;
    int pages = 1;
    while (client->batchGetDownloadUrl(listing, nodes, cursor) == CloudNetPDSBase::MorePages && ++pages < 9)
        listing.range.setPageCursor(cursor);
    EXPECT_EQ(pages, 3);
    EXPECT_EQ(nodes.size(), 250);
    EXPECT_EQ(idsByName(nodes).size(), 250);

    CloudContentReqBase page;
    page.catalogID = listing.catalogID;
    CloudNetBase::FileList classicNodes;
    EXPECT_EQ(classic()->getDisk(page, classicNodes, nullptr), CloudNetBase::MorePages);
    page.startNumber = page.endNumber + 1;
    page.endNumber += 200;
    EXPECT_EQ(classic()->getDisk(page, classicNodes, nullptr), 0);
    EXPECT_EQ(classicNodes.size(), 250);

    QFile sparse(dir.filePath("sparse.bin"));
    ASSERT_TRUE(sparse.open(QIODevice::WriteOnly) && sparse.resize(506LL << 20));
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse answer;
    answer.sliceQueue = &parts;
    ASSERT_EQ(client->getUploadFilePDSUrl(upload(sparse.fileName()), answer), 0);
    ASSERT_EQ(parts.size(), 102);
    EXPECT_FALSE(parts[99].uploadUrl.isEmpty());
    EXPECT_TRUE(parts[100].uploadUrl.isEmpty());
    QString url;
    ASSERT_EQ(client->getUploadUrl(answer, url, {}, 0, QVector<int>{100, 101, 102, -1}, int(PersonalSpace), {}), 0);
    EXPECT_EQ(service.requests("/file/getUploadUrl"), 1);
    EXPECT_FALSE(parts[101].uploadUrl.isEmpty());
    ASSERT_EQ(client->getUploadUrl(answer, url, {}, 0, int(PersonalSpace), {}), 0);
    EXPECT_EQ(service.requests("/file/getUploadUrl"), 3) << "all of them, in two requests";

    CloudNetUploadFilePDSRequest transfer;
    ASSERT_EQ(client->multipartUpload(sparse.fileName(), transfer, parts[101], {}, true), 0);
    QVector<SliceUploadInfo> held;
    ASSERT_EQ(client->getUploadedParts(answer, held), 0);
    ASSERT_EQ(held.size(), 1);
    EXPECT_EQ(held[0].partIndex, 102);
    EXPECT_EQ(held[0].etag, parts[101].etag);

    service.forgetUploads();
    EXPECT_EQ(client->getUploadUrl(answer, url, {}, 0, QVector<int>{100}, int(PersonalSpace), {}), 4000010);
    EXPECT_EQ(service.requests("/file/getUploadUrl"), 4) << "the service would say the same again";
}

TEST_F(BothApis, TheSafeBoxIsAnotherDrive) {
    const QString session = service.openSafeBox();
    const auto client = pds(session);
    CloudNetUploadRequestPDSParam param = upload(put("secret.txt", "a diary"));
    param.businessType = SafeBoxSpace;
    send(*client, param);
    EXPECT_EQ(service.safeBox().read("secret.txt"), "a diary");
    EXPECT_FALSE(service.drive().has("secret.txt"));

    auto inBatch = task(put("second.txt", "more of it"), Root);
    inBatch->businessType = SafeBoxSpace;
    CloudNetPDSBase::FileList files{inBatch}, created, failed;
    ASSERT_EQ(client->uploadBatchCreateFiles(files, created, failed), 0);
    EXPECT_EQ(created.size(), 1);
    EXPECT_EQ(service.seen("/file/batchCreate").last().headers["x-yun-sbox-session-id"], session.toLatin1());

    CloudContentReqBase listing;
    listing.catalogID = service.safeBox().id("/");
    listing.businessType = SafeBoxSpace;
    CloudNetPDSBase::FileList nodes;
    QString cursor;
    ASSERT_EQ(client->batchGetDownloadUrl(listing, nodes, cursor), 0);
    EXPECT_EQ(nodes.size(), 1);
    service.closeSafeBoxes();
    EXPECT_EQ(client->batchGetDownloadUrl(listing, nodes, cursor), 4050009);
    EXPECT_EQ(pds()->EnterRecycleBin(unused), 0) << "the account is still logged in";
}

TEST_F(BothApis, FamiliesAndGroupsTakeFilesByTheirOwnRoute) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.userAssetFlag = 2; });
    logIn();
    Drive circle = service.shared("circle");
    circle.makeFolder("album");
    const auto client = pds();
    const CloudNetPDSBase::Params params{{"groupId", "circle"}, {"hashName", "sha1"}};
    const struct {
        int space;
        QString folderId, path;
    } places[] = {{GroupSpace, "CIRCLE", "1.bin"},
                  {FamilySpace, "circle", "2.bin"},
                  {FamilyAlbumSpace, circle.id("album"), "album/3.bin"}};
    for (const auto& place : places) {
        const QByteArray bytes = noise(7 << 20).append(char(place.space));
        auto param = upload(put(QFileInfo(place.path).fileName(), bytes), place.folderId);
        param.businessType = place.space;
        param.groupId = "circle";
        param.dynamicId = "post";
        param.hashAlgorithm = QCryptographicHash::Sha1;
        QVector<SliceUploadInfo> parts;
        CloudNetUploadPDSResponse answer;
        answer.sliceQueue = &parts;
        ASSERT_EQ(client->getUploadFilePDSUrl(param, answer), 0);
        QString url;
        ASSERT_EQ(client->getUploadUrl(answer, url, param.localPath, param.size, place.space, params), 0);
        CloudNetUploadFilePDSRequest transfer;
        for (SliceUploadInfo& part : parts)
            ASSERT_EQ(client->multipartUpload(param.localPath, transfer, part, {}, true), 0);
        ASSERT_EQ(client->uploadComplete(place.space, params, answer), 0);
        EXPECT_EQ(circle.read(place.path), bytes);
    }

    auto sent = task("done", "circle");
    sent->businessType = FamilySpace;
    CloudNetPDSBase::FileList files{sent};
    ASSERT_EQ(client->batchUploadComplete(files), 0);
    EXPECT_NE(sent->error, 0) << "there is no such upload";
    const Cloud::Seen batch = service.seen("/file/batchComplete").last();
    EXPECT_EQ(batch.module, "group");
    EXPECT_EQ(batch.headers["x-yun-op-type"], "3") << "a batch like any other";
}

TEST_F(BothApis, EachFileOfABatchGoesItsOwnWay) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) {
        details.provinceCode = "1";
        details.areaCode = "2";
    });
    logIn();
    const auto client = pds();
    const auto good = task(put("good.txt", "good"), Root), late = task(put("late.txt", "late"), Root),
               nowhere = task(put("nowhere.txt", "nowhere"), "no such folder"),
               badName = task(put("what?\"\\\n\u00e4.txt", "bad name"), Root),
               missing = task(dir.filePath("missing.txt"), Root);
    CloudNetPDSBase::FileList batch{good, late, nowhere, badName, missing, {}, good}, created, failed;
    ASSERT_EQ(client->uploadBatchCreateFiles(batch, created, failed), 0);
    const QJsonDocument body = QJsonDocument::fromJson(service.seen("/file/batchCreate").last().body);
    EXPECT_EQ(body["userRegion"]["cityCode"], "2");
    const auto asked = body["subRequestList"].toArray();
    EXPECT_EQ(mapped<QStringList>(asked, [](const QJsonValue& one) { return one["body"]["name"].toString(); }),
              QStringList({"good.txt", "late.txt", "nowhere.txt", "what?\"\\\n\u00e4.txt"}));
    EXPECT_EQ(created, CloudNetPDSBase::FileList({good, late}));
    EXPECT_EQ(failed.size(), 5);
    EXPECT_EQ(nowhere->error, 4000010);
    EXPECT_EQ(badName->error, 4000002);
    EXPECT_EQ(nowhere->getsid(), "");

    CloudNetUploadFilePDSRequest transfer;
    transfer.url = good->gettransferUrl();
    transfer.taskId = good->gettaskId();
    transfer.totalSize = good->size;
    ASSERT_EQ(client->uploadEx(good->getlocalPath(), transfer, {}, true), 0);
    ASSERT_EQ(client->batchUploadComplete(created), 0);
    EXPECT_EQ(good->error, 0);
    EXPECT_EQ(late->error, 4000021) << "its bytes were never sent";
    EXPECT_EQ(paths(), QStringList("good.txt"));
}

TEST_F(BothApis, WhatTheTasksHoldBackIsNotAnnounced) {
    struct Tasks : UploadTasks {
        QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads) override {
            return uploads.contains("held") ? QStringList("held") : QStringList();
        }
    };
    UploadTasks::install(QSharedPointer<Tasks>::create());
    const auto held = task(put("held.txt", "held"), Root), other = task(put("other.txt", "other"), Root);
    held->setlsid("held");
    CloudNetPDSBase::FileList batch{held, other}, created, failed;
    EXPECT_EQ(pds()->uploadBatchCreateFiles(batch, created, failed), 0);
    EXPECT_EQ(created, CloudNetPDSBase::FileList{other});
    EXPECT_EQ(failed, CloudNetPDSBase::FileList{held});
    CloudNetUploadRequestPDSParam alone = upload(held->getlocalPath());
    alone.lsid = "held";
    CloudNetUploadPDSResponse response;
    EXPECT_NE(pds()->getUploadFilePDSUrl(alone, response), 0);
    EXPECT_EQ(service.requests("/file/create"), 0);
    UploadTasks::install({});
}

TEST_F(BothApis, AnUploadGetsTheNameThatTheServiceChooses) {
    service.put("taken.txt", 10);
    const auto other = task(put("taken.txt", "other"), Root);
    CloudNetPDSBase::FileList batch{other}, created, failed;
    ASSERT_EQ(pds()->uploadBatchCreateFiles(batch, created, failed), 0);
    ASSERT_EQ(created.size(), 1);
    EXPECT_EQ(other->getname(), "taken(1).txt");
}

TEST_F(BothApis, AFileOfTheFirstSecondOf1970IsUploaded) {
    const QString path = put("old.txt", "old");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    ASSERT_TRUE(file.setFileTime(QDateTime::fromSecsSinceEpoch(0), QFileDevice::FileModificationTime));
    CloudNetUploadPDSResponse answer;
    EXPECT_EQ(pds()->getUploadFilePDSUrl(upload(path), answer), 0);
}

TEST_F(BothApis, AFileWhosePredecessorIsGoneBecomesOneOfItsOwn) {
    CloudNetUploadRequestPDSParam param = upload(put("new.txt", "new"));
    param.fileId = "gone";
    CloudNetUploadPDSResponse answer;
    EXPECT_EQ(pds()->getUploadFilePDSUrl(param, answer), 0);
    EXPECT_EQ(param.fileId, "");
    EXPECT_EQ(service.requests("/file/create"), 2);
    param.folderID = "no such folder";
    EXPECT_EQ(pds()->getUploadFilePDSUrl(param, answer), 4000010);
    EXPECT_EQ(service.requests("/file/create"), 3);
}

TEST_F(BothApis, ABatchGetsTheDownloadAddressesThatThereAre) {
    service.put("good.txt", "good");
    service.put("withheld.txt", "bad");
    service.drive().setAudit("withheld.txt", 3);
    const auto wanted = [](const QString& id) {
        auto file = QSharedPointer<CloudFile>::create();
        file->setsid(id);
        return file;
    };
    const QString id = service.drive().id("good.txt");
    const auto good = wanted(id), again = wanted(id), gone = wanted("gone"),
               withheld = wanted(service.drive().id("withheld.txt"));
    CloudNetPDSBase::FileList found, failed;
    ASSERT_EQ(pds()->getBatchDownloadFileUrls({good, gone, {}, withheld, again}, found, failed), 0);
    EXPECT_EQ(found, CloudNetPDSBase::FileList({good, again}));
    EXPECT_EQ(failed, CloudNetPDSBase::FileList({gone, {}, withheld}));
    EXPECT_NE(gone->error, 0);
    EXPECT_FALSE(again->downloadUrlIsExpired());
    EXPECT_EQ(withheld->getDownloadUrl(), "");
}

TEST_F(BothApis, TheHostHearsInTheServicesWordsWhyAFileIsRefused) {
    QStringList told;
    HostHooks hooks;
    hooks.execNotify = [&](NotifyType, int event, void* payload) {
        if (event == EventUploadRefused) told << *static_cast<QString*>(payload);
    };
    installHostHooks(hooks);
    const QString words = "文件名称不符合标准";
    CloudNetUploadPDSResponse answer;
    const int sent = service.requests("/file/create");
    EXPECT_EQ(pds()->getUploadFilePDSUrl(upload(put(" ", "a")), answer), 4000002);
    EXPECT_EQ(service.requests("/file/create"), sent) << "no blank name";
    service.refuse("04000002", {"/file/create"}, words);
    EXPECT_EQ(pds()->getUploadFilePDSUrl(upload(put("a.txt", "a")), answer), 200000400);
    installHostHooks({});
    EXPECT_EQ(told, QStringList(R"({"errCode":200000400,"message":")" + words + R"("})"));
}

TEST_F(BothApis, AFileThatChangesWhileItIsHashedIsntOffered) {
    const QString path = put("moving.bin", noise(9 << 20));
    const auto change = [&](int) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::Append));
        file.write("!");
    };
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse answer;
    answer.sliceQueue = &parts;
    CloudNetUploadRequestPDSParam param = upload(path);
    param.hashProgressFunc = change;
    EXPECT_EQ(pds()->getUploadFilePDSUrl(param, answer), result::FileChanged);
    param.hashProgressFunc = {};  // the file no longer changes, but has another size than announced
    EXPECT_EQ(pds()->getUploadFilePDSUrl(param, answer), result::FileChanged);
    answer.sliceQueue = nullptr;
    EXPECT_EQ(pds()->getUploadFilePDSUrl(param, answer), result::FileChanged);

    CloudNetUploadRequestParam classicParam;
    classicParam.folderID = Root;
    classicParam.localPath = path;
    CloudNetUploadResponse response;
    EXPECT_EQ(classic()->getUploadFileUrl(classicParam, response, change, {}), net::LocalFileUnreadable);
    EXPECT_EQ(service.requests("/file/create") + service.requests("IUploadAndDownload"), 0);
}

// The library renews an ended login by itself. No caller may notice that, whichever API and client they use.
TEST_F(BothApis, ALoginThatEndsIsRenewedForAllClients) {
    const auto client = pds();
    const auto old = classic();
    CloudFindContentRequest search;
    search.account = Cloud::Account;
    search.contentType = CloudFindContentRequest::Documents;
    QVector<CloudFile2> files;
    CloudContentReqBase listing;
    listing.catalogID = Root;
    CloudNetBase::FileList nodes;
    QString positions;
    bool isLast = false;
    const std::pair<const char*, std::function<qint64()>> roads[] = {
        {"a client that was there", [&] { return client->EnterRecycleBin(unused); }},
        {"one of the classic API", [&] { return old->getDisk(listing, nodes, nullptr); }},
        {"one that never logged in", [&] { return CloudNet(Cloud::Account).getDisk(listing, nodes, nullptr); }},
        {"the category lists",
         [&] { return CloudNet(Cloud::Account).getIndividualContentByES(search, files, positions, isLast); }},
        {"the mounted drive",
         [&] {
             batchTrashData nothing;
             nothing.account = Cloud::Account;
             return CloudMountPDSNet(Cloud::Account).mountRecyclebinClear(nothing, unused);
         }},
    };
    MountDiskBaseInfo drive;
    ASSERT_EQ(CloudMountPDSNet(Cloud::Account).createMountDisk({}, drive), 0);
    for (const bool hasHeard : {false, true}) {
        for (const auto& [what, ask] : roads) {
            service.endLogins();
            if (hasHeard) AccountManager::instance()->deleteLoginAccount(Cloud::Account);
            EXPECT_EQ(ask(), 0) << what << (hasHeard ? ", after somebody else was refused" : "");
        }
    }
}

// A user's password is changed elsewhere. Then another user logs in, while requests of the first one still run.
TEST_F(BothApis, OnlyTheCurrentUserIsAskedToLogInAgain) {
    std::atomic<int> asked{0};
    HostHooks hooks;
    hooks.execNotify = [&](NotifyType, int event, void*) {
        asked += event == EventLoginExpired || event == EventTokenInvalid;
    };
    installHostHooks(hooks);
    const auto client = pds();
    service.addAccount(Cloud::Account, "another password");
    service.endLogins();
    service.addAccount("13900005678", Cloud::Password);
    logIn("13900005678");
    EXPECT_NE(client->EnterRecycleBin(unused), 0);
    EXPECT_EQ(asked, 0);
    pds();
    EXPECT_EQ(asked, 0) << "a new client of the same user";
    AccountManager::instance()->setCurrentAccount(Cloud::Account);
    EXPECT_NE(client->EnterRecycleBin(unused), 0);
    EXPECT_EQ(asked, 1);
    installHostHooks({});
    AccountManager::instance()->deleteLoginAccount("13900005678", true);
}

// An upload needs the account's routes, but the login got no answer when it requested them. So the upload must request
// them again.
TEST_F(BothApis, ALoginThatCouldntHearOfItsSpacesRequestsThemAgain) {
    setRouteSource([](const QString& account, QVector<RouterAddr>& routes) {
        QString json;
        return !CloudNetPDSBase(account).getRoutePolicy(account, routes, json);
    });
    AccountManager::instance()->deleteLoginAccount(Cloud::Account, true);
    service.loseAnswer({"/user/route/qryRoutePolicy"});
    logIn();
    send(*pds(), upload(put("file.txt", "text")));
    setRouteSource({});
    EXPECT_EQ(service.read("file.txt"), "text");
}

TEST_F(BothApis, ARefusedPageLeavesAResumedFileAsItWas) {
    service.put("big.bin", 1 << 20);
    const auto client = pds();
    QFile part(dir.filePath("part.bin"));
    ASSERT_TRUE(part.open(QIODevice::ReadWrite | QIODevice::Append));
    part.write(service.read("big.bin").left(1000));
    part.flush();
    const QString address = service.downloadAddress("big.bin");

    service.errorPage({"/download"});
    EXPECT_NE(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    EXPECT_EQ(part.size(), 1000);
    service.clearFaults();
    service.answerRangeWithWholeFile();
    EXPECT_NE(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    EXPECT_EQ(part.size(), 1000);
    service.clearFaults();
    EXPECT_EQ(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    part.seek(0);
    EXPECT_EQ(part.readAll(), service.read("big.bin"));
}
