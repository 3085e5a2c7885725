// Groups: the exact text of requests, and how answers are read.
#include <QDir>
#include <QJsonDocument>

#include "liecases.h"
#include "net/spaces/cloudgroupnet.h"
#include "net/spaces/groupdynamicpublish.h"
#include "servicetest.h"

using namespace lies;

namespace {

CloudGroupNet& group(Fixture& fixture) { return *fixture.client<CloudGroupNet>(); }

qint64 renamed(F f, bool isCatalog) {
    opCloudContentReq request;
    request.isDir = isCatalog;
    return group(f).modifyContent(request, f.text, nullptr);
}

using Change = qint64 (CloudGroupNet::*)(const opCloudContentReq&, opCloudContentRes&);
Send changing(Change change) {
    return [change](C, P, F f) {
        opCloudContentReq request;
        request.contentList = QStringList{"file"};
        opCloudContentRes result;
        return (group(f).*change)(request, result);
    };
}
const QVector<Incomplete> NothingDone{{goodJson(R"("failedContentIDList":["file"])"), 1}};

const LieCases groupCases(
    Speaks::ClassicJson,
    {
        {"CloudGroupNet::getUploadFileUrl",
         {Usual,
          [](C, P, F f) {
              CloudNetUploadRequestParam param;
              param.localPath = f.path;
              CloudNetUploadResponse response;
              return group(f).getUploadFileUrl(param, response, {}, "group");
          },
          {{goodJson(R"("uploadResult":{})"), 1},
           {goodJson(R"("uploadResult":{"newContentIDList":[{"contentID":"f","isNeedUpload":1}]})"), 1},
           {goodJson(R"("uploadResult":{"newContentIDList":[{"contentID":"f","contentName":"n",)"
                     R"("isNeedUpload":"1"}],"uploadTaskID":"t"})"),
            1}}}},
        {"CloudGroupNet::getDownloadFileUrl",
         {Usual,
          [](C, P, F f) { return group(f).getDownloadFileUrl({}, f.text, f.text, "group"); },
          {{goodJson(R"("downloadURL":"")"), 1}}}},
        {"CloudGroupNet::getSyncUploadTaskInfo",
         {Usual,
          [](C, P, F f) {
              QSharedPointer<CloudNetUploadInfo> info;
              return group(f).getSyncUploadTaskInfo(f.node, info);
          }}},
        {"CloudGroupNet::queryList",
         {Usual,
          [](C, P, F f) {
              CloudNetBase::FileList groups;
              int total = 0;
              return group(f).queryList(groups, total, {}, 1, 100);
          }}},
        {"CloudGroupNet::queryMember",
         {Usual,
          [](C, P, F f) {
              CloudNetBase::FileList members;
              int total = 0;
              return group(f).queryMember(f.listing, members, total);
          }}},
        {"CloudGroupNet::queryContentList",
         {Usual,
          [](C, P, F f) {
              CloudNetBase::FileList nodes;
              int total = 0;
              return group(f).queryContentList(f.listing, nodes, total, nullptr);
          },
          {{goodJson(R"("getGroupContentResult":{})"), 1},
           {goodJson(R"("getGroupContentResult":{"catalogList":[{"catalogID":"c","parentCatalogID":"p"},)"
                     R"({"catalogID":"c"}]})"),
            1},
           {goodJson(R"("getGroupContentResult":{"contentList":[{"contentID":"f","parentCatalogID":"p",)"
                     R"("contentSize":-1}]})"),
            1}}}},
        {"CloudGroupNet::modifyContent", {Usual, [](C, P, F f) { return renamed(f, false); }}},
        {"CloudGroupNet::modifyContent(catalog)", {Usual, [](C, P, F f) { return renamed(f, true); }}},
        {"CloudGroupNet::deleteContent", {Usual, changing(&CloudGroupNet::deleteContent), NothingDone}},
        {"CloudGroupNet::moveContent", {Usual, changing(&CloudGroupNet::moveContent), NothingDone}},
        {"CloudGroupNet::copyToPerson", {Usual, changing(&CloudGroupNet::copyToPerson), NothingDone}},
        {"CloudGroupNet::getContentFromPerson",
         {Usual,
          changing(&CloudGroupNet::getContentFromPerson),
          {{goodJson(R"("successContentIDList":[{}],"failedContentIDList":["file"])"), 1}}}},
        {"CloudGroupNet::createAsyncTaks",
         {Usual,
          [](C, P, F f) { return group(f).createAsyncTaks({}, f.text); },
          {{goodJson(R"("taskID":7)"), 1}, {R"({"result":{"resultCode":"11000005"}})", 1809011908}}}},
        {"CloudGroupNet::queryAsyncTask",
         {Usual,
          [](C, P, F f) {
              AsyncTaskInfo info;
              return group(f).queryAsyncTask("task", info, {});
          }}},
        {"CloudGroupNet::queryDynamicInfo",
         {Usual,
          [](C, P, F f) {
              QVector<QSharedPointer<UserLatestDynamicInfo>> activities;
              int total = 0;
              return group(f).queryDynamicInfo(f.listing, activities, total);
          }}},
        {"CloudGroupNet::createUserDynamicInfo",
         {Usual, [](C, P, F f) { return group(f).createUserDynamicInfo(f.node); }}},
    });

const LieCases newerCases(
    Speaks::Pds,
    {
        {"CloudGroupNet::queryCloudDetail",
         {Usual,
          [](C, P, F f) {
              QMap<QString, QString> details;
              return group(f).queryCloudDetail("group", "user", details);
          },
          {{good(R"({"groupDetail":{}})"), 0}}}},
        {"CloudGroupNet::createCatalog",
         {Usual,
          [](C, P, F f) {
              auto folder = QSharedPointer<CloudFolder>::create();
              return group(f).createCatalog({}, folder);
          },
          {{R"({"success":true,"data":{"catalogName":"n"}})", 1},
           {R"({"success":false,"code":"0"})", 1},
           {R"({"code":"0000","data":{"catalogId":"c"}})", 1}}}},
        {"GroupDynamicPublish::publishLocalDynamic",
         {Usual,
          [](C, P, F f) { return f.client<GroupDynamicPublish>()->publishLocalDynamic("group", 1, 0, {}, {}, f.text); },
          {{R"({"success":true,"dynamicId":"x"})", 1}, {R"({"success":false,"dynamicId":"1"})", 1}}}},
    });

}  // namespace

class GroupWire : public LyingTest {
protected:
    static opCloudContentReq entries() {
        opCloudContentReq request;
        request.cloudID = "g";
        request.path = "the path";
        request.catalogList = QStringList{"a/c", ""};
        request.contentList = QStringList{"f1", "f2"};
        request.destPath = "x/target";
        return request;
    }
};

TEST_F(GroupWire, EveryRequestIsWhatTheServiceReads) {
    const QString path = put("a.txt", "abc");
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.setFileTime(QDateTime({2021, 3, 4}, {17, 6, 7}), QFileDevice::FileModificationTime));
    }
    opCloudContentRes result;
    QString text;
    int total = 0;
    CloudNetBase::FileList nodes;
    const struct {
        const char* path;  // below /kuvo/openApi/, unless it begins with a slash
        const char* body;  // without accountInfo, which is added below to most requests
        std::function<void(CloudGroupNet&)> send;
    } cases[] = {
        {"getGroupFileUploadURLV3",
         "{'groupID':'g','path':'p','seqNo':'S','parentCatalogID':'c','fileCount':1,'totalSize':3,"
         "'manualRename':2,'uploadContent':{'contentName':'a.txt','contentSize':3,'contentDesc':'',"
         "'contentTAGList':'','digest':'900150983CD24FB0D6963F7D28E17F72',"
         "'extInfo':{'modifyTime':'20210304170607'}}}",
         [&](CloudGroupNet& client) {
             CloudNetUploadRequestParam param;
             param.folderID = "c";
             param.manualRename = 2;
             param.localPath = path;
             param.serverPath = "p";
             param.seqNo = "S";
             CloudNetUploadResponse response;
             client.getUploadFileUrl(param, response, {}, "g");
         }},
        {"getGroupFileDownLoadURLV2",
         "{'groupID':'g','path':'p','contentID':'f','extInfo':{'isReturnCdnDownloadUrl':'1'}}",
         [&](CloudGroupNet& client) {
             CloudNetDownloadRequestParam param;
             param.contentID = "f";
             param.path = "p";
             client.getDownloadFileUrl(param, text, text, "g");
         }},
        {"getSyncUploadTaskInfo", "{'taskList':[{'taskID':'t','contentID':'f','path':'p'}]}",
         [&](CloudGroupNet& client) {
             const auto file = QSharedPointer<CloudFile>::create();
             file->settaskId("t");
             file->setsid("f");
             file->setserverFilePath("p");
             QSharedPointer<CloudNetUploadInfo> info;
             client.getSyncUploadTaskInfo(file, info);
         }},
        {"queryGroupV2", "{'pageParameter':{'pageNum':2,'pageSize':50,'isReturnTotal':'1'}}",
         [&](CloudGroupNet& client) { client.queryList(nodes, total, {}, 2, 50); }},
        {"queryMembersV2", "{'groupID':'g','pageParameter':{'pageNum':2,'pageSize':50,'isReturnTotal':'1'}}",
         [&](CloudGroupNet& client) {
             CloudContentReqBase request;
             request.cloudID = "g";
             request.range.toPage = 2;
             request.range.pageSize = 50;
             client.queryMember(request, nodes, total);
         }},
        {"queryGroupContentListV2",
         "{'groupID':'g','path':'p','catalogID':'g','filterType':1,'catalogSortType':2,'contentType':3,"
         "'contentSortType':4,'sortDirection':5,'startNumber':6,'endNumber':7,'catalogType':8,"
         "'contentSuffix':'s'}",
         [&](CloudGroupNet& client) {
             CloudContentReqBase request = listing({}, "p");
             request.cloudID = "g";
             request.contentSuffix = "s";
             client.queryContentList(request, nodes, total, nullptr);
         }},
        {"modifyGroupCatalog",
         "{'groupID':'g','path':'the path','modifyCatalogName':'n','modifyCatalogID':'c','manualRename':1}",
         [&](CloudGroupNet& client) {
             opCloudContentReq request = entries();
             request.newCatalogName = "n";
             request.parentCatalogID = "c";
             request.manualRename = 1;
             client.modifyContent(request, text, nullptr);
         }},
        {"modifyGroupContent", "{'groupID':'g','path':'the path','contentName':'n','contentID':'f','manualRename':0}",
         [&](CloudGroupNet& client) {
             opCloudContentReq request = entries();
             request.newCatalogName = "n";
             request.parentCatalogID = "f";
             request.isDir = false;
             client.modifyContent(request, text, nullptr);
         }},
        {"deleteGroupCatalogContent", "{'groupID':'g','deleteCatalogIDList':['a/c'],'deleteContentIDList':['f1','f2']}",
         [&](CloudGroupNet& client) { client.deleteContent(entries(), result); }},
        {"moveGroupContentCatalog",
         "{'groupID':'g','moveSrcCatalogIDList':['a/c'],'moveSrcContentIDList':['f1','f2'],"
         "'moveDestCatalogID':'x/target'}",
         [&](CloudGroupNet& client) { client.moveContent(entries(), result); }},
        {"copyConsToProCatalog",
         "{'groupID':'g','catalogIDList':['a/c'],'contentIDList':['f1','f2'],"
         "'destProfileCatalogID':'x/target'}",
         [&](CloudGroupNet& client) { client.copyToPerson(entries(), result); }},
        {"uploadConsToGroCatalog",
         "{'groupID':'g','uploadCatalogList':['a/c'],'uploadContentList':['f1','f2'],"
         "'destCatalogID':'x/target'}",
         [&](CloudGroupNet& client) { client.getContentFromPerson(entries(), result); }},
        {"createBatchOprTask",
         "{'taskType':3,'srcType':2,'srcGroupID':'g','catalogList':['a/c'],'contentList':['f1','f2'],"
         "'destType':'3','destGroupID':'h','destCatalogID':'target','destPath':'x/target'}",
         [&](CloudGroupNet& client) {
             opCloudContentReq request = entries();
             request.contentList += QStringList{"f1", ""};
             request.taskType = 3;
             request.sourceType = 5;
             request.destType = 2;
             request.destCloudID = "h";
             client.createAsyncTaks(request, text);
         }},
        {"queryBatchOprTaskDetailV3", "{'taskID':'t'}",
         [&](CloudGroupNet& client) {
             AsyncTaskInfo info;
             client.queryAsyncTask("t", info, {});
         }},
        {"createUserDynamicInfo",
         "{'userDynamicInfo':{'accountInfo':{'accountName':'13812345678','accountType':'7'},'groupID':'g',"
         "'dynamicType':1,'userDynamicContentInfoList':[{'contentType':0,'contentID':'f',"
         "'contentName':'n','contentSize':'2048'}]}}",
         [&](CloudGroupNet& client) {
             const auto file = QSharedPointer<CloudFile>::create();
             file->setbusinessRootSid("g");
             file->setsid("f");
             file->setname("n");
             file->size = 2048;
             client.createUserDynamicInfo(file);
         }},
        {"queryGroupDetail", "{'groupId':'g','accountUserId':'u'}",
         [&](CloudGroupNet& client) {
             QMap<QString, QString> details;
             client.queryCloudDetail("g", "u", details);
         }},
        {"/dynamic/assets/createCatalog",
         "{'parentCatalogId':'0','newCatalogName':'n','groupId':'g','path':'the path',"
         "'account':'13812345678','manualRename':0}",
         [&](CloudGroupNet& client) {
             opCloudContentReq request = entries();
             request.parentCatalogID = "g";
             request.newCatalogName = "n";
             auto folder = QSharedPointer<CloudFolder>::create();
             client.createCatalog(request, folder);
         }},
    };
    const QJsonObject account{{"accountName", Account}, {"accountType", "7"}};
    CloudGroupNet client = loggedIn<CloudGroupNet>();
    for (const auto& request : cases) {
        request.send(client);
        const LyingServer::Request sent = server.last();
        const QString path = request.path;
        EXPECT_EQ(sent.path, path.startsWith('/') ? path : "/kuvo/openApi/" + path);
        QJsonObject expected = json(request.body);
        const bool isNewer = expected.contains("groupId") || expected.contains("userDynamicInfo");
        if (!isNewer) expected["accountInfo"] = account;
        EXPECT_EQ(sent.body.toStdString(), QJsonDocument(expected).toJson().toStdString()) << request.path;
        EXPECT_EQ(sent.headers["content-type"], "application/json;charset=utf-8");
        EXPECT_EQ(sent.headers["x-yun-svc-type"], path == "queryGroupDetail" ? "" : "2");
        EXPECT_EQ(sent.headers["x-yun-api-version"], path.startsWith('/') ? "v2" : "");
    }
}

TEST_F(GroupWire, EveryFactOfAListArrives) {
    CloudGroupNet client = loggedIn<CloudGroupNet>();
    const QDateTime created({2021, 3, 4}, {17, 6, 7}), updated({2022, 3, 4}, {17, 6, 7});
    CloudNetBase::FileList groups, members, nodes;
    int total = 0;
    server.say(goodJson(R"("totalAmount":9,"groupList":[{"groupID":"g","groupName":"n","createUserNickName":"1",
"optNickName":"2","headUrl":"3","headID":"4","headType":5,"createTime":"20210304170607","lastUpdateTime":
"20220304170607","accountInfo":{"accountName":"a","accountType":"t"},"extInfo":{"upgradeResult":6}}])"));
    ASSERT_EQ(client.queryList(groups, total, {}, 1, 10), 0);
    const auto group = groups.value(0).dynamicCast<CloudGroup>();
    ASSERT_TRUE(group);
    EXPECT_EQ(QStringList({group->getsid(), group->getbusinessRootSid(), group->getname(), group->getcreatorNickName(),
                           group->getoptNickName(), group->getheadPortraitUrl(), group->getheadPortraitSid(),
                           group->getaccountInfo().account, group->getserverFilePath()}),
              QStringList({"g", "g", "n", "1", "2", "3", "4", "a", "00019700101000000001/00019700101000000216/g"}));
    EXPECT_EQ(total * 1000 + group->headType * 100 + group->upgradeResult * 10 + group->businessType, 9561);

    server.say(goodJson(R"("totalMemberCount":3,"memberList":[{"nickName":"n","headPortrait":{"portraitUrl":"1",
"portraitId":"2","bigPortraitUrl":"3"},"inviteUserNickName":"4","isAdmin":1,"roleID":2,
"accountInfo":{"accountName":"a","accountType":"t"}}])"));
    CloudContentReqBase request;
    request.cloudID = "g";
    request.path = "p";
    ASSERT_EQ(client.queryMember(request, members, total), 0);
    const auto member = members.value(0).dynamicCast<GroupMember>();
    ASSERT_TRUE(member);
    EXPECT_EQ(QStringList({member->getsid(), member->getpsid(), member->getname(), member->getportraitUrl(),
                           member->getportraitId(), member->getbigPortraitUrl(), member->getinviteUserNickName(),
                           member->getaccountName(), member->getaccountType()}),
              QStringList({"a", "g", "n", "1", "2", "3", "4", "a", "t"}));
    EXPECT_EQ(total * 100 + member->isAdmin * 10 + member->roleID, 312);

    server.say(goodJson(R"("getGroupContentResult":{"nodeCount":5,"catalogList":[{"catalogID":"c",
"parentCatalogID":"q","catalogName":"cn","path":"cp","createTime":"20210304170607","updateTime":"20220304170607",
"isFixedDir":true,"isShared":true,"modifierNickName":"m"}],"contentList":[{"contentID":"f","proxyID":"proxy",
"parentCatalogID":"q","contentName":"fn","contentSize":"5000000000","digest":"D","uploader":"u",
"uploaderGrpNickname":"un","thumbnailURL":"1","createTime":"20200304170607","updateTime":"20220304170607",
"uploadTime":"20220304170607","exif":{"shottime":"20210304170607"}}]})"));
    ASSERT_EQ(client.queryContentList(request, nodes, total, nullptr), 0);
    ASSERT_EQ(nodes.size(), 2);
    const auto folder = nodes[0].dynamicCast<CloudFolder>();
    const auto file = nodes[1].dynamicCast<CloudFile>();
    ASSERT_TRUE(folder && file);
    EXPECT_EQ(QStringList({folder->getsid(), folder->getname(), folder->getserverFilePath(), folder->getmodifier(),
                           folder->getuploader()}),
              QStringList({"c", "cn", "cp", "m", "m"}));
    EXPECT_EQ(folder->isFixedDir + folder->isShared, 2);
    EXPECT_EQ(QStringList({file->getsid(), file->getname(), file->getserverFilePath(), file->getMD5(),
                           file->getmodifier(), file->getuploader(), file->getthumbnailUrl()}),
              QStringList({"proxy", "fn", "p/proxy", "D", "u", "un", "1"}));
    EXPECT_EQ(file->size, 5000000000);
    for (const auto& node : nodes) {
        EXPECT_EQ(node->getcreateTime(), created) << "a photo's is when it was taken";
        EXPECT_EQ(node->getupdateTime(), updated);
        EXPECT_EQ(node->getbusinessRootSid() + node->getserverParentPath() + node->getpsid(), "gpq");
        EXPECT_EQ(node->businessType, 1);
    }
}

TEST_F(GroupWire, ActivityComesNewestFirstAndOnceForAll) {
    CloudGroupNet client = loggedIn<CloudGroupNet>();
    QVector<QSharedPointer<UserLatestDynamicInfo>> activities;
    int total = 0;
    server.say(goodJson(R"("totalCount":4,"userDynamicInfoList":[{"dynamicID":"1","createTime":"20240101030405",
"contentAmout":"0"},{"dynamicID":"none","createTime":"soon","contentAmout":"5"},{"dynamicID":"3",
"createTime":"20240301000000","userDynamicContentInfoList":[{"contentID":"f","contentSize":"8"}]},
{"dynamicID":"2","createTime":"20240201000000"}])"));
    ASSERT_EQ(client.queryDynamicInfo({}, activities, total), 0);
    QStringList ids;
    for (const auto& activity : activities) ids << activity->dynamicID;
    EXPECT_EQ(ids, QStringList({"3", "2", "1", "none"}));
    EXPECT_EQ(activities[0]->contentList.value(0).contentID, "f");
    EXPECT_EQ(activities[2]->createTime + " " + activities[2]->contentAmount, "2024-01-01 03:04:05 1");
    EXPECT_EQ(activities[3]->contentAmount, "5");
}

TEST_F(GroupWire, AnAnswerTellsWhatIsDoneAndWhatIsNot) {
    CloudGroupNet client = loggedIn<CloudGroupNet>();
    opCloudContentRes result;
    server.say(goodJson(R"("failedCatalogIDList":["c"],"failedContentIDList":["x/f1"])"));
    EXPECT_EQ(client.deleteContent(entries(), result), 0);
    EXPECT_EQ(result.failedCatalogList + result.failedContentList, QStringList({"c", "f1"}));
    EXPECT_EQ(result.doneContentList, QStringList{"f2"});

    // A request fails if all its items are refused, also if it names one twice. Without items, it fails and isn't sent.
    opCloudContentReq refused = entries();
    refused.contentList = QStringList{"f1", "f1"};
    server.say(goodJson(R"("failedCatalogIDList":["c"],"failedContentIDList":["f1"])"));
    EXPECT_EQ(client.deleteContent(refused, result), 1);
    refused.catalogList = refused.contentList = QStringList{""};
    const int before = server.requests;
    EXPECT_EQ(client.deleteContent(refused, result), 1);
    EXPECT_EQ(server.requests, before);

    opCloudContentRes copied;
    server.say(goodJson(R"("successCatalogList":[{"srcId":"a/c","rstId":"new"}],"failedContentIDList":["f1"])"));
    EXPECT_EQ(client.getContentFromPerson(entries(), copied), 0);
    EXPECT_EQ(copied.doneCatalogList + copied.newCatalogList + copied.failedContentList,
              QStringList({"c", "new", "f1"}));

    QString problem, name;
    server.say(R"({"result":{"resultCode":"1909011500","resultDesc":"taken"},"catalogName":"n1"})");
    EXPECT_EQ(client.modifyContent({}, problem, &name), 1909011500);
    EXPECT_EQ(problem + ", " + name, "taken, n1");

    auto folder = QSharedPointer<CloudFolder>::create();
    opCloudContentReq request = entries();
    server.say(R"({"success":true,"data":{"catalogId":"c","catalogName":"n"}})");
    ASSERT_EQ(client.createCatalog(request, folder), 0);
    EXPECT_EQ(QStringList({folder->getsid(), folder->getpsid(), folder->getserverFilePath()}),
              QStringList({"c", "g", "the path/c"}));
}

TEST_F(GroupWire, AnUploadIsAnnounced) {
    logIn();
    GroupDynamicPublish client(Account);
    EXPECT_EQ(client.login(), 0);
    QString id;
    for (const char* answer : {R"({"success":true,"data":{"dynamicId":12}})", R"(ok, "dynamicId" : "12".)"}) {
        server.say(answer);
        EXPECT_EQ(client.publishLocalDynamic("g", 3, 1, QString(1500, 'x'), {}, id), 0) << answer;
        EXPECT_EQ(id, "12");
    }
    EXPECT_EQ(server.last().path, "/dynamic/circle/publishLocalDynamic");
    EXPECT_EQ(server.last().body, R"({"assetsNum":3,"content":")" + QByteArray(1000, 'x') +
                                      R"(","deviceId":"","dynamicType":1,"groupId":"g"})");

    const QString face = QString::fromUtf8("\xF0\x9F\x98\x80");  // one character, but two units of UTF-16
    server.say(R"({"success":true,"data":{"dynamicId":12}})");
    EXPECT_EQ(client.publishLocalDynamic("g", 3, 1, QString(999, 'x') + face, {}, id), 0);
    EXPECT_TRUE(server.last().body.contains(QByteArray(999, 'x') + "\"")) << "half a character";

    for (const char* name :
         {"pictures/a.PNG", "pictures/deep/b.png", "pictures/.c/.d.png", "film.tar.mp4", "text.txt"}) {
        QDir(dir.path()).mkpath("pictures/deep");
        QDir(dir.path()).mkpath("pictures/.c");
        put(name, "x");
    }
    const QString pictures = dir.filePath("pictures"), film = dir.filePath("film.tar.mp4"),
                  text = dir.filePath("text.txt");
    QFile::link(text, dir.filePath("pictures/link"));  // links aren't uploaded
    EXPECT_EQ(GroupDynamicPublish::countBatchFiles({pictures, film, dir.filePath("missing")}), 4);
    EXPECT_EQ(GroupDynamicPublish::calcDynamicType({}), 0);
    EXPECT_EQ(GroupDynamicPublish::calcDynamicType({pictures}), 1);
    EXPECT_EQ(GroupDynamicPublish::calcDynamicType({film}), 2);
    EXPECT_EQ(GroupDynamicPublish::calcDynamicType({pictures, film}), 3);
    EXPECT_EQ(GroupDynamicPublish::calcDynamicType({pictures, text, film}), 0);
}

class Group : public ServiceTest {
protected:
    static inline const QString Other = "13900005678";
    Group() {
        service.addAccount(Other, "secret of the other");
        become(Member::Writer);
    }
    void become(Member::Role role) { service.group("Trip", {{Other, Member::Owner}, {Cloud::Account, role}}); }
    Drive files() { return service.group("Trip", {{Other, Member::Owner}, {Cloud::Account, Member::Writer}}); }
    QSharedPointer<CloudNetBase> client() { return CloudNetFactory::create(Cloud::Account, GroupSpace, {}); }

    // Announces the file and sends its bytes.
    qint64 send(CloudNetBase& client, CloudNetUploadRequestParam param, CloudNetUploadResponse& upload) {
        const qint64 code = client.getUploadFileUrl(param, upload, {}, service.groupId("Trip"));
        if (code != 0 || !upload.isNeedUpload) return code;
        CloudNetUploadFileRequest transfer;
        transfer.url = upload.redirectionUrl;
        transfer.taskID = upload.uploadTaskID;
        transfer.totalSize = QFileInfo(param.localPath).size();
        return client.uploadEx(param.localPath, transfer, {}, true);
    }
};

TEST_F(Group, FilesGoInAndOutAndAbout) {
    const auto client = this->client();
    ASSERT_TRUE(client);
    CloudNetBase::FileList groups, nodes;
    int total = 0;
    ASSERT_EQ(client->queryList(groups, total, {}, 1, 100), 0);
    ASSERT_EQ(groups.size(), 1);
    const QString id = groups[0]->getsid(), root = groups[0]->getserverFilePath();
    EXPECT_EQ(id, service.groupId("Trip"));

    opCloudContentReq folder;
    folder.cloudID = folder.parentCatalogID = id;
    folder.path = root;
    folder.newCatalogName = "day 1";
    auto made = QSharedPointer<CloudFolder>::create();
    ASSERT_EQ(client->createCatalog(folder, made), 0);

    const QByteArray bytes = noise(200000);
    CloudNetUploadRequestParam param;
    param.localPath = put("map.jpg", bytes);
    param.folderID = made->getsid();
    param.serverPath = made->getserverFilePath();
    CloudNetUploadResponse upload;
    ASSERT_EQ(send(*client, param, upload), 0);
    EXPECT_EQ(files().read("day 1/map.jpg"), bytes);
    QString post;
    EXPECT_EQ(GroupDynamicPublish(Cloud::Account)
                  .publishLocalDynamic(id, 1, GroupDynamicPublish::Images, "look", made->getsid(), post),
              0);

    CloudContentReqBase listing;
    listing.cloudID = id;
    listing.catalogID = made->getsid();
    listing.path = made->getserverFilePath();
    ASSERT_EQ(client->queryContentList(listing, nodes, total, nullptr), 0);
    ASSERT_EQ(nodes.size(), 1);
    CloudNetDownloadRequestParam wanted;
    wanted.contentID = nodes[0]->getsid();
    QString url, cdnUrl, text;
    ASSERT_EQ(client->getDownloadFileUrl(wanted, url, cdnUrl, id), 0);
    QFile back(dir.filePath("back"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    EXPECT_EQ(client->downloadEx(cdnUrl, 0, quint64(bytes.size() - 1), back, true, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), bytes);

    // Renames, copies and moves the file. At last the service deletes it in the background, which takes a while.
    opCloudContentReq change;
    opCloudContentRes result;
    change.cloudID = id;
    change.parentCatalogID = nodes[0]->getsid();
    change.newCatalogName = "plan.jpg";
    change.isDir = false;
    ASSERT_EQ(client->modifyContent(change, text, nullptr), 0);
    change.contentList = QStringList{nodes[0]->getserverFilePath(), "gone"};
    change.destPath = Root;
    ASSERT_EQ(client->copyToPerson(change, result), 0);
    EXPECT_EQ(result.failedContentList, QStringList{"gone"});
    EXPECT_EQ(service.read("plan.jpg"), bytes);
    change.destPath = id;
    ASSERT_EQ(client->moveContent(change, result), 0);
    EXPECT_TRUE(files().has("plan.jpg"));
    service.put("from home.txt", "x");
    change.contentList = QStringList{service.drive().id("from home.txt")};
    ASSERT_EQ(client->getContentFromPerson(change, result), 0);
    EXPECT_EQ(result.newContentList, QStringList{files().id("from home.txt")});

    service.keepTasksRunning(1);
    change.taskType = 2;
    change.sourceType = change.destType = GroupSpace;
    change.contentList = QStringList{files().id("plan.jpg"), "gone"};
    ASSERT_EQ(client->createAsyncTaks(change, text), 0);
    AsyncTaskInfo task;
    EXPECT_EQ(client->queryAsyncTask(text, task, {}), 0);
    EXPECT_EQ(task.progress, 50);
    EXPECT_EQ(client->queryAsyncTask(text, task, {}), 9149) << "why one of them failed";
    EXPECT_EQ(task.failNum, 1);
    EXPECT_FALSE(files().has("plan.jpg"));

    QVector<QSharedPointer<UserLatestDynamicInfo>> activities;
    ASSERT_EQ(client->queryDynamicInfo(listing, activities, total), 0);
    EXPECT_EQ(activities.size(), 2) << "the upload and the post";
    CloudNetBase::FileList members;
    ASSERT_EQ(client->queryMember(listing, members, total), 0);
    EXPECT_EQ(members.size(), 2);
    QMap<QString, QString> details;
    ASSERT_EQ(client->queryCloudDetail(id, "user", details), 0);
    EXPECT_EQ(details["belongsPlatform"], "0");
}

TEST_F(Group, AMemberWithoutTheRightOnlyLooks) {
    constexpr qint64 NoMember = 200000403, NoRight = 200000404, NoRightNewer = 4010404;
    files().put("a.txt", "a");
    const auto client = this->client();
    const QString id = service.groupId("Trip");
    CloudNetUploadRequestParam param;
    param.localPath = put("b.txt", "new bytes");
    param.folderID = id;
    CloudNetUploadResponse upload;
    ASSERT_EQ(client->getUploadFileUrl(param, upload, {}, id), 0);

    become(Member::Reader);  // after the address was given, and before the bytes are sent
    CloudNetUploadFileRequest transfer;
    transfer.url = upload.redirectionUrl;
    transfer.taskID = upload.uploadTaskID;
    transfer.totalSize = 9;
    EXPECT_EQ(client->uploadEx(param.localPath, transfer, {}, true), NoRight);
    EXPECT_EQ(client->getUploadFileUrl(param, upload, {}, id), NoRight);
    opCloudContentReq change;
    change.cloudID = id;
    change.newCatalogName = "n";
    opCloudContentRes result;
    auto folder = QSharedPointer<CloudFolder>::create();
    EXPECT_EQ(client->createCatalog(change, folder), NoRightNewer);

    CloudContentReqBase listing;
    listing.cloudID = id;
    CloudNetBase::FileList nodes;
    int total = 0;
    ASSERT_EQ(client->queryContentList(listing, nodes, total, nullptr), 0);
    ASSERT_EQ(nodes.size(), 1) << "what was refused isn't there";
    change.contentList = QStringList{nodes[0]->getsid()};
    EXPECT_EQ(client->deleteContent(change, result), NoRight);
    service.group("Trip", {{Other, Member::Owner}});
    EXPECT_EQ(client->queryContentList(listing, nodes, total, nullptr), NoMember);
    listing.catalogID = Root;
    EXPECT_EQ(classic()->getDisk(listing, nodes, nullptr), 0) << "the login is as it was";
}

// The members of a group hear of a new file only by a post. So an upload without a post must fail.
TEST_F(Group, AFileIsOnlyCreatedWithThePostThatItBelongsTo) {
    CloudNetUploadRequestPDSParam file = upload(put("a.txt", "text"), service.groupId("Trip"));
    file.groupId = file.folderID;
    file.businessType = GroupSpace;
    service.forgetRequests();
    for (const char* post : {"", "post"}) {
        file.dynamicId = post;
        CloudNetUploadPDSResponse created;
        EXPECT_EQ(pds()->getUploadFilePDSUrl(file, created) == 0, !file.dynamicId.isEmpty());
    }
    EXPECT_EQ(service.requests("file/create"), 1);
}
