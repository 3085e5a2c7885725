// The exact text of PDS requests, and how answers are read.
#include <QJsonDocument>
#include <functional>

#include "lyingtest.h"
#include "net/pds/cloudpdsnet.h"

namespace {

using Headers = QMap<QByteArray, QByteArray>;

QJsonObject json(const QByteArray& text) {
    const QJsonObject object = QJsonDocument::fromJson(text).object();
    EXPECT_FALSE(object.isEmpty() && text != "{}") << text.toStdString();
    return object;
}

const Headers InSafeBox{{"x-yun-module-type", "101"}, {"x-yun-sbox-session-id", "box"}};

}  // namespace

class PdsWire : public LyingTest {
protected:
    PdsWire() {
        logIn();
        NetConfigValues config = AccountNetConfig::instance()->values();
        config.deviceId = "device";
        config.clientInfo = "client";
        config.clientInfoPlatform2 = "client of platform 2";
        config.marketSource = "market";
        config.appChannel = "channel";
        AccountNetConfig::instance()->set(config);
        server.say(R"({"code":"0000","data":{"taskId":"task"}})");
    }
    Headers sentHeaders() const {
        Headers headers = server.last().headers;
        for (const char* ofTheConnection : {"host", "content-length", "accept-encoding"})
            headers.remove(ofTheConnection);
        return headers;
    }
    const Headers standard{
        {"accept", "*/*"},
        {"authorization", "Basic " + ("pc:" + Account + ":" + Token).toUtf8().toBase64()},
        {"connection", "keep-alive"},
        {"content-type", "application/json"},
        {"x-yun-api-version", "v1"},
        {"x-yun-app-channel", "channel"},
        {"x-yun-client-info", "client"},
        {"x-yun-device-id", "device-ENDIN"},
        {"x-yun-market-source", "market"},
        {"x-yun-module-type", "100"},
        {"x-yun-op-type", "1"},
        {"x-yun-svc-type", "1"},
    };
};

TEST_F(PdsWire, EveryRequestHasItsBodyAndHeaders) {
    QString text;
    CloudNetDownloadPDSResponse address;
    CloudNetPDSBase::FileList nodes;
    OutAsyncTaskPDSParam task;
    qint64 size = 0;
    CloudContentReqBase firstPage, nextPage;
    firstPage.catalogID = nextPage.catalogID = "folder";
    nextPage.businessType = SafeBoxSpace;
    nextPage.range.setPageCursor("there");
    batchTrashData batch;
    batch.body = R"({"fileIds":["a"]})";
    batchTrashData fromSafeBox = batch;
    fromSafeBox.deleteOptions = R"({"businessType":4,"sessionId":"other"})";
    H5MoveContentsParam move;
    move.account = "me";
    move.fileIds = QStringList{"a", "b"};
    move.directoryIds = QStringList{"c"};
    move.dstDirId = "target";
    CloudH5DownloadRequest page;
    page.requestText = R"(open {"id":"a","fileId":"old","more":[1]})";
    CloudH5DownloadRequest pageWithoutId;
    pageWithoutId.requestText = R"({"more":[1]})";
    H5TransferContentsPDSParam copy;
    copy.userId = "me";
    copy.toParentFileId = "target";
    H5VideoDataParam anyQuality, oneQuality;
    anyQuality.userId = oneQuality.userId = "me";
    anyQuality.fileId = oneQuality.fileId = "a";
    anyQuality.category = oneQuality.category = "live";
    anyQuality.expireSec = oneQuality.expireSec = 60;
    oneQuality.qualityList = QStringList{"HD"};
    IndividualContent timeline, documents;
    timeline.sortType = IndividualContent::ByShooting;
    timeline.pageCursor = "there";
    documents.contentType = IndividualContent::Documents;
    documents.sortType = IndividualContent::BySize;
    documents.parentFileId = "folder";
    documents.recursive = true;
    const QByteArray styles = R"("thumbnailStyleList":["Small","Big","Middle","Large"])";
    const QByteArray list = R"("parentFileId":"folder","orderBy":"updated_at","orderDirection":"DESC",
                               "imageThumbnailStyleList":["Small","Middle","Big","Large"])";

    const struct {
        std::function<void(CloudPDSNet&)> send;
        const char* path;
        QByteArray body;
        Headers others{};  // headers that differ from the standard ones
    } cases[] = {
        {[&](auto& c) {
             c.getDownloadFilePDSUrl({PersonalSpace, "a", {}}, address);
         },
         "/file/getDownloadUrl", R"({"fileId":"a","expireSec":86400})"},
        {[&](auto& c) {
             c.getDownloadFilePDSUrl({SafeBoxSpace, "a", "r"}, address);
         },
         "/revision/getRevision", R"({"fileId":"a","expireSec":86400,"revisionId":"r"})", InSafeBox},
        {[&](auto& c) { c.batchGetDownloadUrl(firstPage, nodes, text); }, "/file/list", "{" + list + "}"},
        {[&](auto& c) { c.batchGetDownloadUrl(nextPage, nodes, text); }, "/file/list",
         "{" + list + R"(,"pageInfo":{"pageSize":100,"pageCursor":"there"}})", InSafeBox},
        {[&](auto& c) { c.batchTrash(batch, text); }, "/recyclebin/batchTrash", R"({"fileIds":["a"]})", InSafeBox},
        {[&](auto& c) { c.batchRestore(batch, text); }, "/recyclebin/batchRestore", R"({"fileIds":["a"]})"},
        {[&](auto& c) { c.batchDelete(batch, text); }, "/file/batchDelete", R"({"fileIds":["a"]})"},
        {[&](auto& c) { c.batchDelete(fromSafeBox, text); },
         "/file/batchDelete",
         R"({"fileIds":["a"]})",
         {{"x-yun-module-type", "101"}, {"x-yun-sbox-session-id", "other"}}},
        {[&](auto& c) { c.recyclebinClear(batch, text); }, "/recyclebin/clear", ""},
        {[&](auto& c) { c.batchMove(move, text); }, "/file/batchMove",
         R"({"userId":"me","fileIds":["a","b","c"],"toParentFileId":"target"})", InSafeBox},
        {[&](auto& c) { c.EnterRecycleBin(unused); }, "/recyclebin/list",
         R"({"pageInfo":{"pageSize":100,"pageCursor":""}})"},
        {[&](auto& c) { c.getDownloadUrl(page, text); }, "/file/getDownloadUrl",
         R"({"id":"a","fileId":"a","more":[1]})", InSafeBox},
        {[&](auto& c) { c.getDownloadUrl(pageWithoutId, text); }, "/file/getDownloadUrl", R"({"fileId":"","more":[1]})",
         InSafeBox},
        {[&](auto& c) {
             c.queryAsyncTask({0, {}, "t", {}}, task);
         },
         "/task/get", R"({"taskId":"t"})", InSafeBox},
        {[&](auto& c) {
             c.queryAsyncTask({0, "u", "t", {}}, task);
         },
         "/task/get", R"({"taskId":"t","userId":"u"})", InSafeBox},
        {[&](auto& c) { c.getStatsDirTotalSize("folder", size, nullptr, nullptr); }, "/file/statsDir",
         R"({"fileId":"folder"})", InSafeBox},
        {[&](auto&) {
             bool exists;
             syncCheckExits(Account, Token, "folder", "name", server.address(), exists, nullptr, nullptr);
         },
         "/file/checkExists",
         R"({"parentFileId":"folder","fileName":"name"})",
         {{"x-yun-module-type", "102"}}},
        {[&](auto& c) { c.getPersonalDisk("me", "domain"); }, "/disk/getPersonalDiskInfo",
         R"({"account":"me","userDomainId":"domain"})"},
        {[&](auto& c) { c.getFileVerInfo("a", "unread", text); }, "/revision/listRevision",
         R"({"fileId":"a","pageInfo":{"pageSize":100,"pageCursor":""}})", InSafeBox},
        {[&](auto& c) { c.mgtFileVer("a", "r"); }, "/revision/restoreRevision", R"({"fileId":"a","revisionId":"r"})",
         InSafeBox},
        {[&](auto& c) { c.createAsyncTaks(copy, text); }, "/file/batchCopy",
         R"({"userId":"me","toParentFileId":"target","fileIds":[]})"},
        {[&](auto& c) { c.getVideoDataInformation(anyQuality, text); }, "/videoPreview/getPreviewInfo",
         R"({"userId":"me","fileId":"a","category":"live","expireSec":60})", InSafeBox},
        {[&](auto& c) { c.getVideoDataInformation(oneQuality, text); }, "/videoPreview/getPreviewInfo",
         R"({"userId":"me","fileId":"a","category":"live","expireSec":60,"qualityList":["HD"]})", InSafeBox},
        {[&](auto& c) { c.getIndividualContent(timeline, text); }, "/timeline/get",
         "{" + styles + R"(,"userId":"","orderBy":2,"orderDirection":2,
                           "pageInfo":{"pageSize":100,"pageCursor":"there"}})"},
        {[&](auto& c) { c.getIndividualContent(documents, text); }, "/file/search",
         "{" + styles + R"(,"recursive":true,"parentFileId":"folder","categoryList":["doc"],"orderBy":"size",
                           "orderDirection":"ASC","pageInfo":{"pageSize":100,"pageCursor":""}})"},
    };
    CloudPDSNet client(Account);
    client.setSessionid("box");
    for (const auto& test : cases) {
        test.send(client);
        SCOPED_TRACE(test.path);
        EXPECT_EQ(server.last().target, test.path);
        if (test.body.isEmpty())
            EXPECT_EQ(server.last().body, "");
        else
            EXPECT_EQ(json(server.last().body), json(test.body)) << server.last().body.toStdString();
        Headers headers = standard;
        for (auto it = test.others.begin(); it != test.others.end(); ++it) headers[it.key()] = it.value();
        EXPECT_EQ(sentHeaders(), headers);
    }
    client.setNetworkOptStatus(true);
    client.getDownloadFilePDSUrl({PersonalSpace, "a", {}}, address);
    EXPECT_EQ(server.last().header("x-yun-url-type"), "3");
}

// Only a page without a cursor is the last one. If empty pages come without end, the listing fails.
TEST_F(PdsWire, AnEmptyPageEndsNoListing) {
    bool isEndless = false;
    server.sayBy([&](const LyingServer::Request&) -> QByteArray {
        if (server.requests == 3 && !isEndless)
            return R"({"code":"0000","data":{"items":[{"type":"file","fileId":"last"}]}})";
        return R"({"code":"0000","data":{"items":[],"nextPageCursor":")" + QByteArray::number(server.requests) +
               R"("}})";
    });
    CloudContentReqBase request;
    request.catalogID = "c";
    CloudNetPDSBase::FileList nodes;
    QString next;
    EXPECT_EQ(CloudPDSNet(Account).batchGetDownloadUrl(request, nodes, next), 0);
    EXPECT_EQ(nodes.size(), 1);
    isEndless = true;
    EXPECT_EQ(CloudPDSNet(Account).batchGetDownloadUrl(request, nodes, next), 1);
}

TEST_F(PdsWire, AListingKeepsWhatTheServiceTold) {
    server.say(R"({"code":"0000","data":{"nextPageCursor":"next","items":[
        {"type":"file","fileId":"a","name":"b.jpg","parentFileId":"c","fileExtension":"jpg",
         "createdAt":"20240305010203","updatedAt":"2024-03-05T01:02:03","size":5000000000,
         "contentHash":"AB","contentHashAlgorithm":"SHA256","thumbnailUrls":[{"style":"small","url":"s"},7,
         {"style":"LARGE","url":"l"},{"style":"Middle","url":"m"},{"style":"Big","url":"b"}]},
        7, {"type":"link","fileId":"x"}, {"type":"Folder","fileId":"d","name":"e","parentFileId":"f"},
        {"type":"file","fileId":5,"size":1e300,"thumbnailUrls":[{"style":"Big","url":"b"}]}]}})");
    CloudContentReqBase request;
    request.catalogID = "c";
    CloudNetPDSBase::FileList nodes;
    QString next;
    EXPECT_EQ(CloudPDSNet(Account).batchGetDownloadUrl(request, nodes, next), CloudNetPDSBase::MorePages);
    EXPECT_EQ(next, "next");
    ASSERT_EQ(nodes.size(), 3);

    const auto file = nodes[0].dynamicCast<CloudFile>(), odd = nodes[2].dynamicCast<CloudFile>();
    ASSERT_TRUE(file && odd && nodes[1].dynamicCast<CloudFolder>());
    EXPECT_EQ(file->getsid() + file->getname() + file->getpsid() + file->getContentSuffix(), "ab.jpgcjpg");
    EXPECT_EQ(file->getcreateTime(), QDateTime(QDate(2024, 3, 5), QTime(1, 2, 3)));
    EXPECT_FALSE(file->getupdateTime().isValid()) << "another form";
    EXPECT_EQ(file->size, 5000000000);
    EXPECT_EQ(file->getHASH() + file->getcontentHashAlgorithm(), "ABSHA256");
    EXPECT_EQ(file->getthumbnailUrl() + file->getpresentHUrl() + file->getpresentLUrl() + file->getpresentUrl() +
                  file->getbigThumbnailUrl(),
              "llsmb");
    EXPECT_EQ(nodes[1]->getsid() + nodes[1]->getname() + nodes[1]->getpsid(), "def");
    EXPECT_EQ(odd->getsid(), "");
    EXPECT_EQ(odd->size, 0);
    EXPECT_EQ(odd->getthumbnailUrl(), "b");
}

TEST_F(PdsWire, TheAddressesOfAFileThatExistsAreKept) {
    server.say(R"({"code":"0000","data":{"fileId":"f","uploadId":"u","exist":true,
        "partInfos":[{"partNumber":1,"uploadUrl":"one"},{"partNumber":2,"uploadUrl":"two"}]}})");
    CloudNetUploadRequestPDSParam request;
    request.folderID = "/";
    request.localPath = put("a", "bytes");
    request.size = 5;
    CloudNetUploadPDSResponse response;
    EXPECT_EQ(CloudPDSNet(Account).getUploadFilePDSUrl(request, response), 0);
    EXPECT_TRUE(response.m_bExist);
    EXPECT_EQ(response.m_strUploadUrl, "two");
}

TEST_F(PdsWire, ATasksStateIsReadFromItsStatusAndItsFiles) {
    const QByteArray gone = R"({"errCode":"04010317"})", full = R"({"errCode":"04010316"})",
                     done = R"({"errCode":"0000"})";
    const struct {
        const char* status;
        QByteArray files;
        int state, result, count, failed, lastCode;
    } cases[] = {
        {"Running", "", 1, 3, 0, 0, 0},
        {"Succeed", done, 2, 1, 0, 0, 0},
        {"PartialSucceed", done + "," + full + "," + done, 2, 2, 3, 1, 0},
        {"Failed", gone + "," + full, 2, 5, 2, 2, 4010316},
        {"Failed", full + "," + gone, 2, 4, 2, 2, 4010317},
        {"succeed", R"({"errCode":"E"})", 2, 3, 1, 1, 0},
    };
    for (const auto& test : cases) {
        server.say(R"({"code":"0000","data":{"taskInfo":{"progress":40,"status":")" + QByteArray(test.status) +
                   R"("},"batchFileResults":[)" + test.files + "]}}");
        OutAsyncTaskPDSParam out;
        EXPECT_EQ(CloudPDSNet(Account).queryAsyncTask({}, out), 0);
        EXPECT_EQ(QVector<int>(
                      {out.progress, out.taskState, out.taskResult, out.resultCount, out.failedCount, out.lastErrCode}),
                  QVector<int>({40, test.state, test.result, test.count, test.failed, test.lastCode}))
            << test.status;
    }
}

// With "force_rename", an album stores the same file again under another name. If a request gets no answer, the file
// may be there already. So the next tries use "auto_rename", which makes no copy.
TEST_F(PdsWire, AnAlbumIsAskedForAFileOnceMoreWithoutMakingASecondOne) {
    QStringList modes;
    server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
        modes += json(request.body)["fileRenameMode"].toString();
        return modes.size() < 3 ? "<html>Gateway Time-out</html>"
                                : R"({"code":"0000","data":{"fileId":"f","exist":true}})";
    });
    CloudNetUploadRequestPDSParam request;
    request.folderID = "album";
    request.localPath = put("a.jpg", "picture");
    request.size = 7;
    request.businessType = FamilyAlbumSpace;
    CloudNetUploadPDSResponse response;
    CloudPDSNet client(Account);
    EXPECT_EQ(client.login(), 0);
    EXPECT_EQ(client.getUploadFilePDSUrl(request, response), 0);
    EXPECT_EQ(modes, QStringList({"force_rename", "auto_rename", "auto_rename"}));
}
