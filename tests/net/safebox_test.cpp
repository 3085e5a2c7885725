// The safe box: the exact text of requests, how answers are read, and the session.
#include "liecases.h"
#include "net/spaces/cloudsafeboxnet.h"
#include "servicetest.h"

using namespace lies;

namespace {

CloudSafeBoxNet& safeBox(Fixture& fixture) { return *fixture.client<CloudSafeBoxNet>(); }

const LieCases safeBoxCases(Speaks::Xml,
                            {
                                {"CloudSafeBoxNet::getUploadFileUrl",
                                 {Usual,
                                  [](C, P, F f) {
                                      CloudNetUploadRequestParam param;
                                      param.folderID = "parent";
                                      param.localPath = f.path;
                                      CloudNetUploadResponse response;
                                      return safeBox(f).getUploadFileUrl(param, response, {}, {});
                                  },
                                  {{goodXml("<uploadResult><uploadTaskID>t</uploadTaskID></uploadResult>"), 1}}}},
                                {"CloudSafeBoxNet::getDownloadFileUrl",
                                 {Minus,
                                  [](C, P, F f) { return safeBox(f).getDownloadFileUrl({}, f.text, f.text, {}); },
                                  {{goodXml(""), 1}, {goodXml("<String></String>"), 1}}}},
                                {"CloudSafeBoxNet::getSyncUploadTaskInfo",
                                 {Usual,
                                  [](C, P, F f) {
                                      QSharedPointer<CloudNetUploadInfo> info;
                                      return safeBox(f).getSyncUploadTaskInfo(f.node, info);
                                  }}},
                                {"CloudSafeBoxNet::createCatalog",
                                 {Usual,
                                  [](C, P, F f) {
                                      QSharedPointer<CloudFolder> folder;
                                      return safeBox(f).createCatalog({}, folder);
                                  },
                                  {{goodXml(""), 1}}}},
                                {"CloudSafeBoxNet::getDisk",
                                 {Usual,
                                  [](C, P, F f) {
                                      CloudNetBase::FileList nodes;
                                      return safeBox(f).getDisk(f.listing, nodes, nullptr);
                                  },
                                  {{goodXml(""), 1}, {R"(<result resultCode="2"/>)", 1}}}},
                                {"CloudSafeBoxNet::queryAsyncTask",
                                 {Usual,
                                  [](C, P, F f) {
                                      AsyncTaskInfo info;
                                      return safeBox(f).queryAsyncTask("task", info, {});
                                  },
                                  {{goodXml("<safeBoxQueryBatchOprTaskDetailRes/>"), 1}}}},
                                {"CloudSafeBoxNet::getFileVerInfo",
                                 {{1, 1, {}, 1},
                                  [](C, P, F f) {
                                      QVector<CloudFile> versions;
                                      return safeBox(f).getFileVerInfo("id", "path", versions);
                                  }}},
                                {"CloudSafeBoxNet::isSupportSim",
                                 {Usual,
                                  [](C, P, F f) { return qint64(safeBox(f).isSupportSim(Account)); },
                                  {{goodXml(""), 1},
                                   {goodXml("<getAbilityRes><resultCode>x</resultCode></getAbilityRes>"), 1},
                                   {R"(<result resultCode="4294967296"/>)", 1}}}},  // would be 0 in 32 bits
                            });

const QByteArray Declaration = R"(<?xml version="1.0" encoding="utf-8"?>)";

}  // namespace

class SafeBoxWire : public LyingTest {
protected:
    QStringList secrets() const override {
        return LyingTest::secrets() << Session << ("pc:" + Account + ":" + Token).toUtf8().toBase64();
    }
    // Returns a client that is logged in, with an open safe box.
    CloudSafeBoxNet open() {
        logIn();
        CloudSafeBoxNet client(Account);
        EXPECT_EQ(client.login(), 0);
        EXPECT_EQ(CloudSafeBoxNet::setSafeBoxSession(Account, Session, "2030-01-01 00:00:00", 5), 0);
        return client;
    }
    static inline const QString Session = "a-session-that-no-log-may-show";
};

TEST_F(SafeBoxWire, EveryRequestIsWhatTheServiceReads) {
    const QString path = put("a & ]]> b.txt", "abc");
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.setFileTime(QDateTime({2021, 3, 4}, {17, 6, 7}), QFileDevice::FileModificationTime));
    }
    const struct {
        const char* interface;
        bool hasSession;
        QByteArray body;
        std::function<void(CloudSafeBoxNet&)> send;
    } cases[] = {
        {"saes_safeBox.ISafeBox", true,
         Declaration + "<safeBoxPcUploadFileRequest><safeBoxPcUploadFileRequestReq><ownerMSISDN>13812345678"
                       "</ownerMSISDN><fileCount>1</fileCount><totalSize>3</totalSize><uploadContentList length=\"1\">"
                       "<uploadContentInfo><contentName>a &amp; ]]&gt; b.txt</contentName><contentSize>3</contentSize>"
                       "<contentDesc></contentDesc><contentTAGList></contentTAGList><comlexFlag>0</comlexFlag>"
                       "<comlexCID></comlexCID><resCID length=\"0\"></resCID>"
                       "<digest>900150983CD24FB0D6963F7D28E17F72</digest><extInfo length=\"1\"><entry><key>modifyTime"
                       "</key><vaule>20210304170607</vaule></entry></extInfo></uploadContentInfo></uploadContentList>"
                       "<parentCatalogID>p</parentCatalogID><operation>1</operation><manualRename>2</manualRename>"
                       "</safeBoxPcUploadFileRequestReq></safeBoxPcUploadFileRequest>",
         [&](CloudSafeBoxNet& client) {
             CloudNetUploadRequestParam param;
             param.localPath = path;
             param.folderID = "p";
             param.operation = 1;
             param.manualRename = 2;
             CloudNetUploadResponse response;
             client.getUploadFileUrl(param, response, {}, {});
         }},
        {"saes_safeBox.ISafeBox", true,
         Declaration + "<safeBoxDownloadRequest><safeBoxDownloadRequestReq><MSISDN>13812345678</MSISDN>"
                       "<contentID>f</contentID></safeBoxDownloadRequestReq></safeBoxDownloadRequest>",
         [](CloudSafeBoxNet& client) {
             CloudNetDownloadRequestParam param;
             param.contentID = "f";
             QString url;
             client.getDownloadFileUrl(param, url, url, {});
         }},
        {"IUploadAndDownload", false,
         Declaration + "<syncUploadTaskInfo><account>13812345678</account><taskList length = \"1\">"
                       "<liteTaskInfo><taskID>t</taskID><contentID>f</contentID></liteTaskInfo></taskList>"
                       "</syncUploadTaskInfo>",
         [](CloudSafeBoxNet& client) {
             const auto file = QSharedPointer<CloudFile>::create();
             file->setsid("f");
             file->settaskId("t");
             QSharedPointer<CloudNetUploadInfo> info;
             client.getSyncUploadTaskInfo(file, info);
         }},
        {"saes_safeBox.ISafeBox", true,
         Declaration + "<safeBoxGetDisk><safeBoxGetDiskReq><MSISDN>13812345678</MSISDN><catalogID>c</catalogID>"
                       "<filterType>1</filterType><catalogSortType>2</catalogSortType><contentType>3</contentType>"
                       "<contentSortType>4</contentSortType><sortDirection>5</sortDirection><startNumber>6"
                       "</startNumber><endNumber>7</endNumber><catalogType>8</catalogType><path>p</path>"
                       "<contentSuffix></contentSuffix></safeBoxGetDiskReq></safeBoxGetDisk>",
         [](CloudSafeBoxNet& client) {
             CloudNetBase::FileList nodes;
             client.getDisk(listing("c", "p"), nodes, nullptr);
         }},
        {"saes_safeBox.ISafeBox", true,
         Declaration + "<safeBoxCreateCatalogExt><safeBoxCreateCatalogExtReq><parentCatalogID>p</parentCatalogID>"
                       "<newCatalogName><![CDATA[a ]]]]><![CDATA[> b]]></newCatalogName><ownerMSISDN>13812345678"
                       "</ownerMSISDN><catalogType>1</catalogType><manualRename>2</manualRename>"
                       "</safeBoxCreateCatalogExtReq></safeBoxCreateCatalogExt>",
         [](CloudSafeBoxNet& client) {
             opCloudContentReq request;
             request.parentCatalogID = "p";
             request.newCatalogName = "a ]]> b";
             request.catalogType = 1;
             request.manualRename = 2;
             QSharedPointer<CloudFolder> folder;
             client.createCatalog(request, folder);
         }},
        {"saes_safeBox.ISafeBox", true,
         Declaration + "<safeBoxQueryBatchOprTaskDetailV2><safeBoxQueryBatchOprTaskDetailReq><msisdn>13812345678"
                       "</msisdn><taskID>t</taskID></safeBoxQueryBatchOprTaskDetailReq>"
                       "</safeBoxQueryBatchOprTaskDetailV2>",
         [](CloudSafeBoxNet& client) {
             AsyncTaskInfo info;
             client.queryAsyncTask("t", info, {});
         }},
        {"saes_safeBox.ISafeBox", true,
         "<safeBoxGetFileVerInfo><safeBoxGetFileVerInfoReq><contentID>f</contentID><account>13812345678"
         "</account><path>p</path></safeBoxGetFileVerInfoReq></safeBoxGetFileVerInfo>",
         [](CloudSafeBoxNet& client) {
             QVector<CloudFile> versions;
             client.getFileVerInfo("f", "p", versions);
         }},
        {"saes_sim.ISim", false,
         "<?xml version=\"1.0\" encoding=\"utf-8\" standalone = \"no\"?><getAbility><getAbilityReq>"
         "<account>anna</account></getAbilityReq></getAbility>",
         [](CloudSafeBoxNet& client) { client.isSupportSim("anna@example.org"); }},
    };
    CloudSafeBoxNet client = open();
    for (const auto& request : cases) {
        request.send(client);
        const LyingServer::Request sent = server.last();
        EXPECT_EQ(sent.path, QString("/lanterixApp/devapp/") + request.interface);
        EXPECT_EQ(sent.body, request.body);
        EXPECT_EQ(sent.headers["content-type"], "text/xml;UTF-8");
        EXPECT_EQ(sent.headers["x-app-sessionid"], request.hasSession ? Session.toLatin1() : QByteArray())
            << request.body.constData();
        EXPECT_EQ(sent.headers["x-yun-svc-type"], sent.path.endsWith("ISim") ? "2" : "");
    }
}

TEST_F(SafeBoxWire, WhatTheServiceRepeatsStaysOutOfTheLog) {
    CloudSafeBoxNet client = open();
    const QString login = "pc:" + Account + ":" + Token;
    server.say(QStringLiteral(R"(<result resultCode="77" desc="%1 of %2 (%3) can't go to http://a/b?%1"/>)")
                   .arg(Session, Token, QString(login.toUtf8().toBase64()))
                   .toUtf8());
    CloudNetBase::FileList nodes;
    CloudContentReqBase listing;
    listing.catalogID = "c";
    EXPECT_EQ(client.getDisk(listing, nodes, nullptr), 77);
}

TEST_F(SafeBoxWire, WhatBecomesOfATask) {
    CloudSafeBoxNet client = open();
    const auto task = [](const QByteArray& resultCode, const QByteArray& reasons) {
        return "<safeBoxQueryBatchOprTaskDetailRes><batchOprTask><taskStatus>2</taskStatus><progress>100"
               "</progress><contentNum>3</contentNum><taskType>4</taskType><resultCode>" +
               resultCode + "</resultCode><idRspInfos>" + reasons +
               "</idRspInfos></batchOprTask></safeBoxQueryBatchOprTaskDetailRes>";
    };
    const QByteArray fine = "<idRspInfo><reason>0</reason></idRspInfo>", full =
                                                                             "<idRspInfo><reason>8</reason>"
                                                                             "</idRspInfo>";
    const struct {
        QByteArray answer;
        qint64 code;
        int failures;
    } cases[] = {
        {goodXml(task("0", fine + fine)), 0, 0},
        {goodXml(task("0", fine + full)), 0, 1},
        {goodXml(task("5", fine + full)), 200000504, 1},
        {goodXml(task("5", fine)), 1809011905, 0},
        {goodXml(task("1", "")), 1809011903, 0},
        {R"(<result resultCode="77">)" + task("0", "") + "</result>", 77, 0},
        {R"(<result resultCode="77">)" + task("9", "") + "</result>", 9599, 0},
    };
    for (const auto& expected : cases) {
        server.say(expected.answer);
        AsyncTaskInfo info;
        EXPECT_EQ(client.queryAsyncTask("t", info, {}), expected.code) << expected.answer.constData();
        EXPECT_EQ(info.failNum, expected.failures) << expected.answer.constData();
        EXPECT_EQ(info.taskStatus * 1000 + info.progress + info.contentNum * 10 + info.taskType, 2134);
    }
}

// Opens the safe box as a page of the host does.
class Page : public CloudSafeBoxNet {
public:
    using CloudSafeBoxNet::CloudSafeBoxNet;

    qint64 open(const QString& password) {
        const Request type("a page's login to the safe box", "/safebox/login");
        const QString encrypted = encryptedPassword(password, 0, {});
        Reply reply;
        const qint64 code =
            send(type, Call(QJsonObject{{"account", getAccountName()}, {"password", encrypted}}), reply);
        if (code != 0) return code;
        return setSafeBoxSession(getAccountName(), reply.data["appSessionID"].toString(),
                                 reply.data["expireTime"].toString(), 1);
    }
};

class SafeBox : public ServiceTest {
protected:
    QStringList secrets() const override {
        const QString password = AccountDetails::SafeBoxPassword;
        return ServiceTest::secrets() << password
                                      << CloudSafeBoxNet::encryptedPassword(password, 0, {}).section("::", 0, 0);
    }
    QSharedPointer<CloudNetBase> box() { return CloudNetFactory::create(Cloud::Account, SafeBoxSpace, {}); }

    qint64 open(const QString& password = AccountDetails::SafeBoxPassword) {
        Page page(Cloud::Account);
        EXPECT_EQ(page.login(), 0);
        return page.open(password);
    }
};

TEST_F(SafeBox, ASessionThatEndsDuringAnUploadDoesntEndTheLogin) {
    constexpr qint64 Closed = 200000414;
    const auto client = box();
    ASSERT_TRUE(client);
    CloudContentReqBase listing;
    listing.catalogID = Root;
    CloudNetBase::FileList nodes;
    EXPECT_EQ(client->getDisk(listing, nodes, nullptr), Closed);
    EXPECT_EQ(open("wrong"), 4050010);
    ASSERT_EQ(open(), 0);

    opCloudContentReq request;
    request.parentCatalogID = Root;
    request.newCatalogName = "letters";
    QSharedPointer<CloudFolder> folder;
    ASSERT_EQ(client->createCatalog(request, folder), 0);

    const QByteArray bytes = noise(300000);
    CloudNetUploadRequestParam param;
    param.folderID = folder->getsid();
    param.localPath = put("a & b.txt", bytes);
    CloudNetUploadResponse upload;
    ASSERT_EQ(client->getUploadFileUrl(param, upload, {}, {}), 0);
    CloudNetUploadFileRequest transfer;
    transfer.url = upload.redirectionUrl;
    transfer.taskID = upload.uploadTaskID;
    transfer.totalSize = bytes.size();
    service.dropConnections();  // if a reused connection is cut, the HTTP client sends everything again
    service.cutAfter(100000);
    EXPECT_NE(client->uploadEx(param.localPath, transfer, {}, true), 0);

    service.closeSafeBoxes();
    EXPECT_EQ(client->getUploadFileUrl(param, upload, {}, {}), Closed);
    EXPECT_EQ(classic()->getDisk(listing, nodes, nullptr), 0) << "the account is still logged in";

    // When the safe box is open again, the upload goes on after the bytes that have arrived.
    ASSERT_EQ(open(), 0);
    const auto task = QSharedPointer<CloudFile>::create();
    task->settaskId(transfer.taskID);
    task->setsid(upload.contentID);
    QSharedPointer<CloudNetUploadInfo> state;
    ASSERT_EQ(client->getSyncUploadTaskInfo(task, state), 0);
    ASSERT_TRUE(state);
    EXPECT_EQ(state->recvSize, 100000);
    transfer.url = state->url;
    transfer.pos = state->recvSize;
    EXPECT_EQ(client->uploadEx(param.localPath, transfer, {}, true), 0);
    EXPECT_EQ(service.safeBox().read("letters/a & b.txt"), bytes);

    listing.catalogID = folder->getsid();
    nodes.clear();
    ASSERT_EQ(client->getDisk(listing, nodes, nullptr), 0);
    ASSERT_EQ(nodes.size(), 1);
    CloudNetDownloadRequestParam wanted;
    wanted.contentID = nodes[0]->getsid();
    QString url, cdnUrl;
    ASSERT_EQ(client->getDownloadFileUrl(wanted, url, cdnUrl, {}), 0);
    QFile back(dir.filePath("back"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    EXPECT_EQ(client->downloadEx(url, 0, quint64(bytes.size() - 1), back, true, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), bytes);

    service.safeBox().put("letters/a & b.txt", "newer");
    QVector<CloudFile> versions;
    ASSERT_EQ(client->getFileVerInfo(wanted.contentID, "p", versions), 0);
    ASSERT_EQ(versions.size(), 2);
    EXPECT_EQ(versions[0].getversion() + versions[1].getversion(), "21");
    EXPECT_EQ(versions[1].size, bytes.size());
    EXPECT_EQ(client.dynamicCast<CloudSafeBoxNet>()->isSupportSim(Cloud::Account), 0);

    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.safeBoxSeconds = 0; });
    ASSERT_EQ(open(), 0);
    EXPECT_EQ(client->getDisk(listing, nodes, nullptr), Closed) << "it has ended by itself";
}
