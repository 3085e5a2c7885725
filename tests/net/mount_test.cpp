#include "net/mount/cloudmountpdsnet.h"

#include "liecases.h"
#include "servicetest.h"

using namespace lies;

namespace {

CloudMountPDSNet& mountedAt(F f) {
    const QString address = AccountNetConfig::instance()->values().pdsUrl;
    AccountManager::instance()->setRoutes(lies::Account, {{"SHA1", "mount", address, {}}});
    return *f.client<CloudMountPDSNet>();
}

template <class Operation>
Case taskOf(Operation operation) {
    return {Usual, [operation](C, P, F f) { return (mountedAt(f).*operation)({{}, "{}", {}, {}, 0}, f.text); }};
}

const LieCases drive(Speaks::Pds,
                     {
                         {"CloudMountPDSNet::getMountDisk",
                          {Usual,
                           [](C, P, F f) {
                               MountDiskBaseInfo info;
                               return mountedAt(f).getMountDisk("user", info);
                           }}},
                         {"CloudMountPDSNet::createMountDisk",
                          {Usual,
                           [](C, P, F f) {
                               MountDiskBaseInfo info;
                               return mountedAt(f).createMountDisk("user", info);
                           }}},
                         {"CloudMountPDSNet::getContentHashAlgorithm",
                          {Usual, [](C, P, F f) { return mountedAt(f).getContentHashAlgorithm("user", f.text); }}},
                         {"CloudMountPDSNet::getUploadFilePDSUrl",
                          {Usual,
                           [](C, P, F f) { return mountedAt(f).getUploadFilePDSUrl(f.upload, f.answer); },
                           {{good(R"({"fileId":"f","uploadId":"u"})"), 1}}}},
                         {"CloudMountPDSNet::mountBatchTrash", taskOf(&CloudMountPDSNet::mountBatchTrash)},
                         {"CloudMountPDSNet::mountBatchRestore", taskOf(&CloudMountPDSNet::mountBatchRestore)},
                         {"CloudMountPDSNet::mountBatchDelete", taskOf(&CloudMountPDSNet::mountBatchDelete)},
                         {"CloudMountPDSNet::mountRecyclebinClear", taskOf(&CloudMountPDSNet::mountRecyclebinClear)},
                         {"CloudMountPDSNet::mountBatchMove",
                          {Usual,
                           [](C, P, F f) {
                               OutAsyncTaskPDSParam task;
                               return mountedAt(f).mountBatchMove({{}, "{}", {}, {}, 0}, f.text, task);
                           }}},
                         {"CloudMountPDSNet::mountFileGetTask",
                          {Usual,
                           [](C, P, F f) {
                               OutAsyncTaskPDSParam task;
                               return mountedAt(f).mountFileGetTask({}, task);
                           },
                           {{good("{}"), 1}, {good(R"({"taskInfo":"done"})"), 1}}}},
                         {"CloudMountPDSNet::getIndividualContent(timeline)",
                          {Usual,
                           [](C, P, F f) {
                               const qint64 code = mountedAt(f).getIndividualContent({}, f.text);
                               return readByPage(code, f.text);
                           }}},
                         {"CloudMountPDSNet::queryTempTicket",
                          {{-1, -1, -1, transport::AnswerCut, -1},
                           [](C, P, F f) { return mountedAt(f).queryTempTicket("001", f.text); },
                           {{"<root><resultCode>9</resultCode><token>t</token></root>", 9}}}},
                     });

class MountedDrive : public ServiceTest {
protected:
    QSharedPointer<CloudMountPDSNet> mounted() { return CloudNetFactory::mountCreate(Cloud::Account, 0, {}); }
};

TEST_F(MountedDrive, IsThereOnceItWasSwitchedOn) {
    const auto client = mounted();
    MountDiskBaseInfo info;
    EXPECT_EQ(client->getMountDisk({}, info), CloudMountPDSNet::NotYetCreated);
    EXPECT_EQ(info.code, "11020006");
    EXPECT_FALSE(info.isValid());
    EXPECT_EQ(service.requests("/drive/get"), 1) << "the answer was clear";
    EXPECT_EQ(client->createMountDisk({}, info), 0);
    service.mounted().put("a", 300, 1);
    ASSERT_EQ(client->getMountDisk({}, info), 0);
    EXPECT_TRUE(info.isValid());
    EXPECT_EQ(info.usedSize, 300);
    EXPECT_EQ(AccountManager::instance()->mountDisk().free, info.totalSize - 300);

    service.changeAccount(Cloud::Account, [](AccountDetails& d) { d.mountState = AccountDetails::MountSwitchedOff; });
    EXPECT_EQ(client->getMountDisk({}, info), CloudMountPDSNet::SwitchedOff);
    EXPECT_EQ(client->createMountDisk({}, info), CloudMountPDSNet::SwitchedOff);
}

TEST_F(MountedDrive, HasATreeOfItsOwn) {
    service.put("personal", "text");
    const auto client = mounted();
    service.mounted();
    CloudNetUploadPDSResponse created;
    CloudNetUploadRequestPDSParam folder = upload(dir.filePath("folder"));
    folder.type = "folder";
    ASSERT_EQ(client->createCatalog(folder, created, true), 0);
    const QString folderId = created.m_strFileId;
    ASSERT_EQ(client->createCatalog(folder, created, true), 0);
    EXPECT_EQ(created.m_strFileId, folderId) << "the folder that has the name";

    // A file with more parts than one request may name.
    const QString large = dir.filePath("large");
    QFile file(large);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(130 * 5242880LL));
    file.close();
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse begun;
    begun.sliceQueue = &parts;
    ASSERT_EQ(client->getUploadFilePDSUrl(upload(large, folderId), begun), 0);
    ASSERT_EQ(parts.size(), 130);
    for (const SliceUploadInfo& part : parts) EXPECT_FALSE(part.uploadUrl.isEmpty()) << part.partIndex;

    CloudContentReqBase root;
    root.catalogID = Root;
    CloudNetBase::FileList nodes;
    QString next;
    ASSERT_EQ(client->batchGetDownloadUrl(root, nodes, next), 0);
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_EQ(nodes.first()->getname(), "folder");
    root.catalogID = folderId;
    nodes.clear();
    EXPECT_EQ(client->batchGetDownloadUrl(root, nodes, next), 0) << "an empty folder is no failure";
}

TEST_F(MountedDrive, MeasuresAFileThatAHostOnlyNames) {
    service.mounted();
    for (const char* content : {"text", ""}) {
        CloudNetUploadRequestPDSParam request;
        request.folderID = Root;
        request.localPath = dir.filePath("file");
        writeFile(request.localPath, content);
        CloudNetUploadPDSResponse begun;
        ASSERT_EQ(mounted()->getUploadFilePDSUrl(request, begun), 0);
        const QJsonObject body = QJsonDocument::fromJson(service.seen("/file/create").last().body).object();
        EXPECT_EQ(body["size"].toInt(-1), int(strlen(content)));
    }
}

// Requests to the mounted drive must leave out fields that only other spaces know.
TEST_F(MountedDrive, IsToldNoMoreThanItKnows) {
    service.mounted();
    const auto client = mounted();
    const QString file = dir.filePath("small");
    writeFile(file, "text");
    CloudNetUploadPDSResponse begun;
    ASSERT_EQ(client->getUploadFilePDSUrl(upload(file), begun), 0);
    service.mounted().put("a", "text");
    CloudNetDownloadRequestPDSParam wanted;
    wanted.fileId = service.mounted().id("a");
    CloudNetDownloadPDSResponse address;
    ASSERT_EQ(client->getDownloadFilePDSUrl(wanted, address), 0);
    const auto namesIn = [&](const char* path) {
        return QJsonDocument::fromJson(service.seen(path).last().body).object().keys();
    };
    EXPECT_EQ(namesIn("/file/create"),
              (QStringList{"contentHash", "contentHashAlgorithm", "fileRenameMode", "localCreatedAt", "localUpdatedAt",
                           "name", "parentFileId", "partInfos", "size", "type"}));
    EXPECT_EQ(namesIn("/file/getDownloadUrl"), QStringList{"fileId"});
}

// Without an address for the mounted drive, its requests must not go to another space's address.
TEST_F(MountedDrive, AsksNobodyElse) {
    service.fail(500, {"qryRoutePolicy", {}, 1, Requests::Always});
    AccountManager::instance()->setRoutes(Cloud::Account, {{"SHA256", "personal", {}, service.https()}});
    const auto client = mounted();
    service.forgetRequests();
    MountDiskBaseInfo info;
    QString task;
    EXPECT_EQ(client->getMountDisk({}, info), CloudMountPDSNet::NoRoute);
    EXPECT_NE(client->mountBatchDelete({Cloud::Account, R"({"fileIds":["a"]})", {}, {}, 0}, task), 0);
    EXPECT_EQ(service.requests("/drive/get") + service.requests("/file/batchDelete"), 0);
    service.clearFaults();
    service.mounted();
    EXPECT_EQ(client->getMountDisk({}, info), 0) << "it looks for the address once more";
}

TEST_F(MountedDrive, ARouteWithoutAnAddressIsRequestedAgain) {
    service.mounted();
    service.fail(500, {"qryRoutePolicy", {}, 1, Requests::Always});
    AccountManager::instance()->setRoutes(Cloud::Account, {{"SHA256", "mount", {}, {}}});
    MountDiskBaseInfo info;
    EXPECT_EQ(mounted()->getMountDisk({}, info), CloudMountPDSNet::NoRoute);
    service.clearFaults();
    EXPECT_EQ(mounted()->getMountDisk({}, info), 0);
}

TEST_F(MountedDrive, RefusedTasksAreNoSuccess) {
    service.mounted().put("a", "text");
    const auto client = mounted();
    QString task;
    OutAsyncTaskPDSParam state;
    const QString body = QString(R"({"fileIds":["%1","unknown"]})").arg(service.mounted().id("a"));
    ASSERT_EQ(client->mountBatchTrash({Cloud::Account, body, {}, {}, 0}, task), 0);
    InAsyncTaskPDSParam asked;
    asked.taskId = task;
    ASSERT_EQ(client->mountFileGetTask(asked, state), 0);
    EXPECT_EQ(state.taskState, OutAsyncTaskPDSParam::Ended);
    EXPECT_EQ(state.taskResult, 2);
    EXPECT_EQ(state.failedCount, 1);
    EXPECT_FALSE(service.mounted().has("a"));
    service.refuse("04010106", {"batchTrash"});
    EXPECT_EQ(client->mountBatchTrash({Cloud::Account, body, {}, {}, 0}, task), 4010106);
    EXPECT_EQ(task, asked.taskId) << "it is the page's";
    EXPECT_EQ(client->queryTempTicket("001", task), 0);
    EXPECT_FALSE(task.isEmpty());
    constexpr int Bottomless = 300000;
    service.replaceAnswer(200, QByteArray("<a>").repeated(Bottomless) + QByteArray("</a>").repeated(Bottomless),
                          {"querySpecToken"});
    EXPECT_EQ(client->queryTempTicket("001", task), net::Unusable);
}

}  // namespace
