// Functions for hosts that derive a client of their own. Some send requests without a `Request`, others read answers.
#include <QJsonDocument>

#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/mount/cloudmountpdsnet.h"
#include "net/pds/cloudpdsnet.h"

namespace {
struct Classic : CloudNet {
    using CloudNet::CloudNet;
    using CloudNet::cloudNetPost;
    using CloudNet::parserCreateDirResponse;
    using CloudNet::parserDownloadbyUrlResponse;
    using CloudNet::parserGetDisk;
    using CloudNet::parserQryUploadTaskInfo;
    using CloudNet::parserResponResult;
};
struct Pds : CloudPDSNet {
    using CloudPDSNet::CloudPDSNet;
    using CloudPDSNet::parserData;
    using CloudPDSNet::parserDownloadbyUrlPDSResponse;
    using CloudPDSNet::parserFileList;
    using CloudPDSNet::parserSubResponseList;
    using CloudPDSNet::parserUploadedParts;
    using CloudPDSNet::parserUploadFilePDSRequest;
};
}  // namespace

class ParsersTest : public LyingTest {};

TEST_F(ParsersTest, ClassicAnswers) {
    logIn();
    const Classic client(Account);
    const QString catalog = "<catalogInfo><catalogID>a</catalogID><parentCatalogId>b</parentCatalogId></catalogInfo>";
    CloudNetBase::FileList nodes;
    qint64 count = 0;
    bool isCompleted = false;
    EXPECT_EQ(client.parserGetDisk("<result resultCode=\"0\"><getDiskResult><nodeCount>5</nodeCount><catalogList>" +
                                       catalog + "<catalogInfo/></catalogList></getDiskResult></result>",
                                   nodes, count, isCompleted),
              0);
    EXPECT_EQ(nodes.size(), 1);
    EXPECT_EQ(count, 5);
    EXPECT_FALSE(isCompleted);
    QSharedPointer<CloudFolder> folder;
    EXPECT_EQ(client.parserCreateDirResponse("<result resultCode=\"0\">" + catalog + "</result>", folder), 0);
    EXPECT_EQ(folder->getsid(), "a");
    EXPECT_EQ(client.parserCreateDirResponse("<result resultCode=\"7\"/>", folder), 7);
    EXPECT_EQ(client.parserCreateDirResponse("", folder), 1);
    QString url, cdnUrl;
    EXPECT_EQ(Classic::parserDownloadbyUrlResponse("", url, cdnUrl), -1);
}

TEST_F(ParsersTest, UploadTasksInBothForms) {
    const QString full = R"(<uploadInfo><taskID>t</taskID><url>u</url><ctnInfo><uploadCtnInfo><ctnID>c</ctnID>
        <recvSize>5</recvSize><ctnSize>many</ctnSize></uploadCtnInfo></ctnInfo></uploadInfo>)";
    const QString sync =
        R"(<liteTaskInfo><taskID>t2</taskID><uploadURL>u2</uploadURL><fileUploadInfos><fileInfo>
        <contentID>c2</contentID><pgs>6</pgs><status>9</status></fileInfo></fileUploadInfos></liteTaskInfo>)";
    QVector<CloudNetUploadInfo> tasks;
    EXPECT_EQ(Classic::parserQryUploadTaskInfo("<result resultCode=\"0\"><array>" + full + sync + "</array></result>",
                                               tasks, true),
              0);
    ASSERT_EQ(tasks.size(), 2);
    EXPECT_EQ(tasks[0].url + tasks[0].contentID, "uc");
    EXPECT_EQ(tasks[0].recvSize, 5);
    EXPECT_EQ(tasks[0].contentSize, -1);
    EXPECT_EQ(tasks[1].url + tasks[1].contentID, "u2c2");
    EXPECT_EQ(tasks[1].recvSize, 6);
    EXPECT_EQ(tasks[1].status, 0) << "not of this form";
}

TEST_F(ParsersTest, RequestsWithoutADescription) {
    logIn();
    Classic client(Account);
    const QString url = client.getUrl() + "/a", tasks = server.address() + "/createBatchOprTaskV2";
    QJsonObject answer;
    QDomElement root;
    server.say(R"({"result":{"resultCode":"0"},"a":1})");
    EXPECT_EQ(client.cloudNetPost(url, "{}", "Own::request", &answer), 0);
    EXPECT_EQ(answer["a"].toInt(), 1);
    EXPECT_EQ(server.last().headers["x-yun-svc-type"], "2");
    EXPECT_TRUE(server.last().headers.contains("authorization"));
    server.say(R"({"result":{"resultCode":"7"},"a":2})");
    EXPECT_EQ(client.cloudNetPost(url, "{}", "Own::request", &answer), 7);
    EXPECT_EQ(answer["a"].toInt(), 2);
    EXPECT_EQ(client.cloudNetPost(url, "{}", 0, answer), 0) << "the caller judges";
    server.say("<result resultCode=\"0\"><b/></result>");
    EXPECT_EQ(client.cloudNetPost(url, "<a/>", "Own::request", root), 0);
    EXPECT_EQ(root.firstChildElement().tagName(), "b");
    server.say("<html/>");
    EXPECT_EQ(client.cloudNetPost(url, "<a/>", "Own::request", root), 1);

    // If a request creates a batch task, 11000005 means that there are too many such tasks. After other requests it
    // means that the login has ended.
    const QString tooMany = R"({"result":{"resultCode":"11000005"}})";
    server.say(tooMany.toUtf8());
    QJsonDocument document;
    EXPECT_EQ(client.cloudNetPost(tasks, "{}", "Own::request", &answer), 1809011908);
    EXPECT_EQ(client.parserResponResult(tasks, "{}", {}, tooMany, document, "Own::request"), 1809011908);
    AccountLogin::AccountData record;
    EXPECT_TRUE(AccountManager::instance()->getAccountInfo(Account, record));
    EXPECT_EQ(client.parserResponResult(url, "{}", {}, tooMany, document, "Own::request"), 11000005);
    EXPECT_FALSE(AccountManager::instance()->getAccountInfo(Account, record)) << "the login has ended";
    const int sent = server.requests;
    EXPECT_EQ(client.cloudNetPost(url, "{}", "Own::request", &answer), 516);
    EXPECT_EQ(server.requests, sent);
}

TEST_F(ParsersTest, PdsAnswers) {
    logIn();
    Pds client(Account);
    QString code, url, hash, algorithm;
    QJsonArray responses;
    EXPECT_EQ(client.parserData(R"({"code":"0000"})", code), 0);
    EXPECT_EQ(client.parserSubResponseList(R"({"code":"0000"})", responses, code), 1);
    EXPECT_EQ(client.parserSubResponseList(R"({"code":"0000","data":{"subResponseList":[1]}})", responses, code), 0);
    EXPECT_EQ(responses.size(), 1);
    CloudNetUploadPDSResponse upload;
    EXPECT_EQ(client.parserUploadFilePDSRequest(QStringLiteral(R"({"code":"4000002","message":"文件名称不符合标准"})"),
                                                upload),
              200000400);
    const QString made = R"({"code":"0000","data":{"fileId":"f","type":"%1"}})";
    EXPECT_EQ(client.parserUploadFilePDSRequest(made.arg("folder"), upload), 0) << "it has no parts";
    EXPECT_EQ(client.parserUploadFilePDSRequest(made.arg("file"), upload), 1);
    qint64 size = 7;
    EXPECT_EQ(client.parserDownloadbyUrlPDSResponse("", url, unused, size, hash, algorithm, false), -1);
    EXPECT_EQ(client.parserDownloadbyUrlPDSResponse(R"({"code":"0000","data":{"url":"a","contentHash":"h"}})", url,
                                                    unused, size, hash, algorithm, false),
              0);
    EXPECT_EQ(url + hash, "ah");
    EXPECT_EQ(size, 7);

    CloudNetBase::FileList nodes;
    QString next;
    bool isLastPage = false;
    const QString page = R"({"code":"0000","data":{"items":[{"type":"file","fileId":"f"}],"nextPageCursor":"%1"}})";
    EXPECT_EQ(client.parserFileList(page.arg("n"), nodes, next, isLastPage), 0);
    EXPECT_EQ(next, "n");
    EXPECT_FALSE(isLastPage);
    EXPECT_EQ(client.parserFileList(page.arg(""), nodes, next, isLastPage), 0);
    EXPECT_TRUE(isLastPage);
    EXPECT_EQ(nodes.size(), 2);
    EXPECT_EQ(client.parserFileList(R"({"code":"0000"})", nodes, next, isLastPage), 1);
    QVector<SliceUploadInfo> parts;
    EXPECT_EQ(client.parserUploadedParts(
                  R"({"code":"0000","data":{"uploadedParts":[{"partNumber":3,"etag":"\"ab\""}]}})", code, parts),
              0);
    ASSERT_EQ(parts.size(), 1);
    EXPECT_EQ(parts[0].etag, "AB");
    EXPECT_EQ(client.parserUploadedParts(R"({"code":"5"})", code, parts), 1);
    EXPECT_EQ(code, "5");
    CloudMountPDSNet mounted(Account);  // hosts call these functions for the mounted drive, too
    EXPECT_EQ(mounted.parserFileList({}, nodes, next, isLastPage), 1);
    EXPECT_EQ(mounted.parserUploadedParts({}, code, parts), 1);

    AccountLogin::AccountData record;
    EXPECT_EQ(client.parserData(R"({"code":"4006"})", code), 4006);
    EXPECT_FALSE(AccountManager::instance()->getAccountInfo(Account, record)) << "the login has ended";
}
