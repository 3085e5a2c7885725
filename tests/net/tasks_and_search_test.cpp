// How the library reads answers about background jobs of the service, file versions, and searches by category.
#include <QJsonDocument>

#include "liecases.h"

using namespace lies;

namespace {

qint64 sendTask(C c, F f) { return c.createAsyncTaks({}, f.text); }
qint64 askForTask(C c) {
    AsyncTaskInfo info;
    return c.queryAsyncTask("task", info, {});
}
qint64 search(C c) {
    QVector<CloudFile2> files;
    qint64 end = 0;
    bool finish = false;
    return c.getIndividualContent({}, files, end, finish, true);
}
qint64 searchTimeline(C c) {
    QVector<CloudFile2> files;
    qint64 end = 0;
    bool finish = false;
    return c.getIndividualContentFromIngested({}, files, end, finish);
}

const LieCases classic(
    Speaks::Xml,
    {
        {"CloudNet::createAsyncTaks",
         {Usual,
          [](C c, P, F f) { return sendTask(c, f); },
          {{goodXml(""), 1}, {goodXml("<createBatchOprTaskRes><taskID/></createBatchOprTaskRes>"), 1}}}},
        {"CloudNet::queryAsyncTask", {Usual, [](C c, P, F) { return askForTask(c); }, {{goodXml(""), 1}}}},
        {"CloudNet::getFileVerInfo",
         {Usual,
          [](C c, P, F) {
              QVector<CloudFile> versions;
              return c.getFileVerInfo("file", "path", versions);
          }}},
        {"CloudNetBase::mgtFileVer", {Usual, [](C c, P, F) { return c.mgtFileVer("file", "path", "1"); }}},
        {"CloudNet::createVideoCaptureCatalog",
         {Always1, [](C c, P, F f) { return c.createVideoCaptureCatalog(f.text); }, {{goodXml(""), 1}}}},
        {"CloudNet::uploadCaptureVideo",
         {Usual,
          [](C c, P, F f) {
              CloudNetUploadResponse response;
              return c.uploadCaptureVideo("folder", f.path, response);
          },
          {{goodXml("<uploadResult><uploadTaskID>t</uploadTaskID></uploadResult>"), 1}}}},
        {"CloudNet::getIndividualContent",
         {Usual,
          [](C c, P, F) { return search(c); },
          {{goodXml(""), 1},
           {goodXml("<getIndividualContentAsyncRsp><isReady>1</isReady></getIndividualContentAsyncRsp>"), 1},
           {goodXml("<getIndividualContentAsyncRsp><isReady>0</isReady></getIndividualContentAsyncRsp>"), 1}}}},
        {"CloudNet::getIndividualContentFromIngested",
         {Usual,
          [](C c, P, F) { return searchTimeline(c); },
          {{goodXml(""), 1}, {goodXml("<getTimeLineContentRes/>"), 1}}}},
    });

const LieCases classicJson(Speaks::ClassicJson, {
                                                    {"CloudNetBase::cloudFamilyRegister",
                                                     {Usual,
                                                      [](C c, P, F) {
                                                          int isExist = 0;
                                                          return c.cloudFamilyRegister(isExist);
                                                      }}},
                                                });

const LieCases pds(Speaks::Pds, {
                                    {"CloudNet::getIndividualContentByES",
                                     {NoReason,
                                      [](C c, P, F f) {
                                          QVector<CloudFile2> files;
                                          bool finish = false;
                                          return c.getIndividualContentByES({}, files, f.text, finish);
                                      }}},
                                    {"CloudNetPDSBase::mgtFileVer",
                                     {Usual, [](C, P p, F) { return p.mgtFileVer("file", "revision"); }}},
                                    {"CloudPDSNet::getFileVerInfo",
                                     {Usual,
                                      [](C, P p, F f) {
                                          const qint64 code = p.getFileVerInfo("file", {}, f.text);
                                          return readByPage(code, f.text);
                                      }}},
                                    {"CloudPDSNet::createAsyncTaks",
                                     {Usual,
                                      [](C, P p, F f) {
                                          const qint64 code = p.createAsyncTaks({}, f.text);
                                          return readByPage(code, f.text);
                                      }}},
                                    {"CloudPDSNet::getVideoDataInformation",
                                     {Usual,
                                      [](C, P p, F f) {
                                          const qint64 code = p.getVideoDataInformation({}, f.text);
                                          return readByPage(code, f.text);
                                      }}},
                                    {"CloudPDSNet::getIndividualContent",
                                     {Usual,
                                      [](C, P p, F f) {
                                          IndividualContent request;
                                          request.contentType = IndividualContent::Video;
                                          const qint64 code = p.getIndividualContent(request, f.text);
                                          return readByPage(code, f.text);
                                      }}},
                                    {"CloudPDSNet::getIndividualContent(timeline)",
                                     {Usual,
                                      [](C, P p, F f) {
                                          const qint64 code = p.getIndividualContent({}, f.text);
                                          return readByPage(code, f.text);
                                      }}},
                                });

}  // namespace

class TasksAndSearch : public LyingTest {
protected:
    CloudNet client() {
        logIn();
        CloudNet client(Account);
        EXPECT_EQ(client.login(), 0);
        return client;
    }
};

TEST_F(TasksAndSearch, ATasksCodeIsThatOfItsWorstItemOnceItHasEnded) {
    const QByteArray refused = "<idRspInfo><reason>5</reason></idRspInfo>",
                     partly = "<idRspInfo><reason>9424</reason></idRspInfo>", fine = "<idRspInfo/>";
    const struct {
        int status, resultCode, progress;
        QByteArray code, items;
        qint64 result;
        int contentNum, failNum, taskResultCode;
    } cases[] = {
        {1, 0, 50, "0", refused, 0, 1, 1, 0},  // the service still works on it: a refused item is no error yet
        {1, 2, 50, "0", refused, 1809011905, 1, 1, 2},
        {2, 0, 100, "8", "", 200000504, 0, 0, 0},
        {2, 0, 100, "0", refused + fine + partly, 9424, 3, 2, 9424},
        {2, 0, 100, "11", partly, 200000412, 1, 1, 9424},
        {2, 0, 100, "E-7", "", 1809011903, 0, 0, 0},
        {2, 1, 100, "0", fine, 0, 1, 0, 1},
    };
    CloudNet asking = client();
    for (const auto& test : cases) {
        const auto element = [](const QByteArray& name, const QByteArray& text) {
            return "<" + name + ">" + text + "</" + name + ">";
        };
        const QByteArray task = element("taskStatus", QByteArray::number(test.status)) +
                                element("taskResultCode", QByteArray::number(test.resultCode)) +
                                element("progress", QByteArray::number(test.progress)) + element("taskType", "3") +
                                element("resultCode", test.code);
        server.say(goodXml(
            element("queryBatchOprTaskDetailRes", element("batchOprTask", task) + element("list", test.items))));
        AsyncTaskInfo info;
        EXPECT_EQ(asking.queryAsyncTask("t", info, {}), test.result) << server.last().body.toStdString();
        EXPECT_EQ(QVector<int>({info.taskType, info.progress, info.contentNum, info.failNum, info.taskResultCode}),
                  QVector<int>({3, test.progress, test.contentNum, test.failNum, test.taskResultCode}));
    }
}

TEST_F(TasksAndSearch, ATaskIsRequestedAtTheAddressThatHasIt) {
    CloudNet asking = client();
    NetConfigValues config = AccountNetConfig::instance()->values();
    config.classicUrl = "http://127.0.0.1:9";  // nobody listens there
    AccountNetConfig::instance()->set(config);
    CloudNet elsewhere(Account);
    opCloudContentReq request;
    request.routeUrl = server.address();
    QString taskId;
    server.say(goodXml("<createBatchOprTaskRes><taskID>t1</taskID></createBatchOprTaskRes>"));
    EXPECT_NE(elsewhere.createAsyncTaks(request, taskId), 0) << "the address counts in mode 0 only";
    request.routeMode = 0;
    EXPECT_EQ(elsewhere.createAsyncTaks(request, taskId), 0);
    EXPECT_EQ(taskId, "t1");
    AsyncTaskInfo info;
    const int before = server.requests;
    elsewhere.queryAsyncTask(taskId, info, server.address());
    EXPECT_EQ(server.requests, before + 1);
}

TEST_F(TasksAndSearch, WhatTheSearchServiceReadsAndFinds) {
    CloudNet asking = client();
    CloudFindContentRequest request;
    request.contentType = 4;
    request.contentSuffix = "pdf";
    request.contentSortType = 1;
    request.sortDirection = 1;
    request.sortValues = "[7,\"a\"]";
    server.say(R"({"success":true,"data":{"sortValues":[8],"ownCloudStdFileRsps":[
        {"contID":"f","contName":"a.pdf","contSize":5000000000,"uploaderAccount":"o","updTm":"20240305010203"}]}})");
    QVector<CloudFile2> files;
    QString position;
    bool finish = true;
    ASSERT_EQ(asking.getIndividualContentByES(request, files, position, finish), 0);
    EXPECT_EQ(server.last().target, "/dmvqsearch/ownCloud/v1.0/stdFile");
    EXPECT_EQ(QJsonDocument::fromJson(server.last().body), QJsonDocument::fromJson(R"({
        "account":"13812345678","pageSize":100,"types":[0],"suffixes":["pdf"],"sortValues":[7,"a"],
        "sorts":[{"sortFiled":"contName.keyword","sortDirection":1},{"sortFiled":"updTm","sortDirection":1}]})"));
    EXPECT_FALSE(finish);
    ASSERT_EQ(files.size(), 1);
    EXPECT_EQ(files[0].contentID + files[0].contentName + files[0].owner, "fa.pdfo");
    EXPECT_EQ(files[0].contentSize, 5000000000);
    EXPECT_EQ(files[0].uploadTime, QDateTime({2024, 3, 5}, {1, 2, 3}));

    request.sortDirection = -1;
    request.sortValues = position;
    server.say(R"({"success":true,"data":{}})");
    ASSERT_EQ(asking.getIndividualContentByES(request, files, position, finish), 0);
    EXPECT_TRUE(finish) << "or the caller asks for the same page for ever";
    const QJsonObject sent = QJsonDocument::fromJson(server.last().body).object();
    EXPECT_EQ(sent["sortValues"], QJsonArray{8});
    EXPECT_FALSE(sent.contains("sorts"));
}

TEST_F(TasksAndSearch, ASearchWaitsUntilTheServiceIsReady) {
    CloudNet asking = client();
    int answers = 0;
    server.sayBy([&answers](const LyingServer::Request& request) {
        const bool isFirst = ++answers == 1;
        EXPECT_EQ(request.body.contains("<isForceRefresh>1<"), isFirst);
        if (isFirst)
            return goodXml("<getIndividualContentAsyncRsp><isReady>5</isReady></getIndividualContentAsyncRsp>");
        return goodXml(R"(<getIndividualContentAsyncRsp><isReady>1</isReady><endNumber>2</endNumber>
            <finish>1</finish><contentList>
            <contentInfo><contentID>a</contentID><uploadTime>20240305010203</uploadTime></contentInfo>
            <contentInfo><contentID>b</contentID><exif><createTime>20200101000000</createTime></exif>
            </contentInfo></contentList></getIndividualContentAsyncRsp>)");
    });
    CloudFindContentRequest request;
    request.contentType = CloudFindContentRequest::Pictures;
    QVector<CloudFile2> files;
    qint64 end = 0;
    bool finish = false;
    ASSERT_EQ(asking.getIndividualContent(request, files, end, finish, true), 0);
    EXPECT_TRUE(finish && end == 2);
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(files[0].shootingTime, files[0].uploadTime);
    EXPECT_EQ(files[1].shootingTime, QDateTime({2020, 1, 1}, {0, 0}));
}

TEST_F(TasksAndSearch, TheFamilyAlbumSaysWhetherItKnewTheAccount) {
    CloudNet asking = client();
    int isExist = 7;
    server.say(R"({"result":{"resultCode":"0"},"isExist":"1"})");
    EXPECT_EQ(asking.cloudFamilyRegister(isExist), 0);
    EXPECT_EQ(isExist, 1);
    EXPECT_EQ(QJsonDocument::fromJson(server.last().body).object()["token"], Token);
    server.say(R"({"result":{"resultCode":"0"},"isExist":1})");
    EXPECT_EQ(asking.cloudFamilyRegister(isExist), 0);
    EXPECT_EQ(isExist, -1);
}
