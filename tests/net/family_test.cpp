// Families: the exact text of requests, how answers are read, and two members who share a family.
#include "liecases.h"
#include "net/spaces/cloudfamilynet.h"
#include "net/spaces/cloudfamilypdsnet.h"
#include "servicetest.h"
#include "tests/base/photo.h"

using namespace lies;

static_assert(std::is_copy_assignable_v<CloudFamilyNet>, "callers keep one client and put another in it");

class FamilyWire : public LyingTest {
protected:
    static std::string lines(const QMap<QByteArray, QByteArray>& headers) {
        std::string text;
        for (auto it = headers.begin(); it != headers.end(); ++it)
            text += (it.key() + ": " + it.value() + '\n').toStdString();
        return text;
    }
    static opCloudContentReq entries(int from = 0, int to = 0) {
        opCloudContentReq request;
        request.cloudID = "f";
        request.destCloudID = "g";
        request.path = "p";
        request.destPath = "x/target";
        request.parentCatalogID = "c";
        request.newCatalogName = "n";
        request.manualRename = 1;
        request.catalogType = from;
        request.destCatalogType = to;
        request.catalogList = QStringList{"a/c", ""};
        request.contentList = QStringList{"1", "2"};
        return request;
    }
    static CloudContentReqBase page(int kind) {
        CloudContentReqBase request;
        request.cloudID = "f";
        request.path = "p";
        request.catalogType = kind;
        request.range.toPage = 2;
        request.range.pageSize = 50;
        request.contentType = 4;
        request.catalogSortType = 2;
        request.contentSortType = 5;
        request.sortDirection = 1;
        request.startNumber = 6;
        request.endNumber = 7;
        return request;
    }

    opCloudContentRes result;
    CloudNetBase::FileList nodes;
    QString text;
    int total = 0;
};

TEST_F(FamilyWire, EveryRequestIsWhatTheServiceReads) {
    const QString path = put("a.txt", "abc");
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.setFileTime(QDateTime({2021, 3, 4}, {17, 6, 7}), QFileDevice::FileModificationTime));
    }
    using Net = CloudFamilyNet;
    const auto renaming = [&](int kind, bool isFolder) {
        return [&, kind, isFolder](Net& client) {
            opCloudContentReq request = entries(kind);
            request.isDir = isFolder;
            client.modifyContent(request, text, nullptr);
        };
    };
    const auto listing = [&](int kind) {
        return [&, kind](Net& client) { client.queryContentList(page(kind), nodes, total, nullptr); };
    };
    const auto copying = [&](int from, int to) {
        return [&, from, to](Net& client) { client.copyContents(entries(from, to), result); };
    };
    const auto creating = [&](int kind) {
        return [&, kind](Net& client) {
            auto folder = QSharedPointer<CloudFolder>::create();
            client.createCatalog(entries(kind), folder);
        };
    };
    const struct {
        const char* path;
        const char* body;  // without "commonAccountInfo", which is added below
        std::function<void(Net&)> send;
    } cases[] = {
        {"getFileUploadURLV3",
         "{'cloudID':'f','path':'p','cloudType':1,'catalogType':3,'seqNo':'S','fileCount':1,'totalSize':3,"
         "'manualRename':2,'uploadContentList':[{'contentName':'a.txt','contentSize':3,"
         "'localSaveTime':'20210304170607','contentDesc':'','contentTAGList':'',"
         "'digest':'900150983CD24FB0D6963F7D28E17F72','extInfo':{'modifyTime':'20210304170607'}}]}",
         [&](Net& client) {
             CloudNetUploadRequestParam param;
             param.manualRename = 2;
             param.localPath = path;
             param.serverPath = "p";
             param.seqNo = "S";
             CloudNetUploadResponse response;
             client.getUploadFileUrl(param, response, {}, "f");
         }},
        {"getFileDownLoadURLV2",
         "{'cloudID':'f','path':'p','cloudType':1,'catalogType':2,'contentID':'1',"
         "'extInfo':{'isReturnCdnDownloadUrl':'1'}}",
         [&](Net& client) {
             CloudNetDownloadRequestParam param;
             param.contentID = "1";
             param.path = "p";
             param.fileType = 300;
             client.getDownloadFileUrl(param, text, text, "f");
         }},
        {"getSyncUploadTaskInfo", "{'taskList':[]}",
         [&](Net& client) {
             QSharedPointer<CloudNetUploadInfo> info;
             client.getSyncUploadTaskInfo({}, info);
         }},
        {"createCloudDocV2", "{'cloudID':'f','path':'p','catalogType':3,'docLibName':'n','manualRename':1}",
         creating(0)},
        {"createCloudPhoto", "{'cloudID':'f','photoName':'n','theme':0}", creating(112)},
        {"modifyCloudDocV2",
         "{'cloudID':'f','path':'p','docLibName':'n','docLibraryID':'c','catalogType':3,'manualRename':1}",
         renaming(0, true)},
        {"modifyContentInfo", "{'cloudID':'f','path':'p','contentName':'n','contentID':'c'}", renaming(0, false)},
        {"modifyCloudPhoto", "{'cloudID':'f','photoName':'n','photoID':'c'}", renaming(112, true)},
        {"deleteCloudPhoto", "{'cloudID':'f','photoID':'a/c'}",
         [&](Net& client) { client.deleteContent(entries(112), result); }},
        // This sends two requests: the first one deletes the files, the second one the folders. Only the second one is
        // compared.
        {"deleteCloudDocV2", "{'cloudID':'f','catalogType':3,'catalogIDs':['a/c']}",
         [&](Net& client) { client.deleteContent(entries(), result); }},
        {"deleteContents", "{'cloudID':'f','path':'p','cloudType':1,'catalogType':3,'contentIDList':['1','2']}",
         [&](Net& client) {
             opCloudContentReq request = entries();
             request.catalogList.clear();
             client.deleteContent(request, result);
         }},
        {"copyContentsMCSV2",
         "{'catalogList':['a/c'],'contentList':['1','2'],'destPath':'x/target','destCloudID':'f',"
         "'sourceType':3000,'destType':1002}",
         [&](Net& client) { client.getContentFromPerson(entries(), result); }},
        {"copyContentsToMCS",
         "{'cloudID':'f','catalogList':['a/c'],'contentList':['1','2'],'destPath':'x/target',"
         "'sourceType':1001}",
         [&](Net& client) { client.copyToPerson(entries(113), result); }},
        {"copyContentsEx", "{'sourceCloudID':'f','destCloudID':'g','destCatalogID':'x/target','contentList':['1','2']}",
         copying(112, 112)},
        {"copyContents",
         "{'sourceCloudID':'f','destCloudID':'g','destCatalogID':'x/target','contentList':['1','2'],"
         "'sourceType':1000,'destType':1001,'sourceCatalogID':'p'}",
         copying(112, 113)},
        {"copyContentCatalog",
         "{'sourceCloudID':'f','destCloudID':'g','destCatalogID':'x/target','sourceCatalogIDs':['a/c'],"
         "'sourceContentIDs':['1','2']}",
         copying(0, 0)},
        {"createBatchOprTaskV2",
         "{'taskType':1,'sourceType':'1','sourceCloudID':'f','sourceCatalogType':1000,'path':'p',"
         "'destType':'3','destCloudID':'g','destCatalogType':1002,'destPath':'x/target',"
         "'contentList':[],'catalogList':['a/c']}",
         [&](Net& client) {
             opCloudContentReq request = entries(110);
             request.taskType = 1;
             request.sourceType = FamilyAlbumSpace;
             request.contentList.clear();
             client.createAsyncTaks(request, text);
         }},
        {"queryBatchOprTaskDetailV3", "{'taskID':'t'}",
         [&](Net& client) {
             AsyncTaskInfo info;
             client.queryAsyncTask("t", info, {});
         }},
        {"queryFamilyCloudDetail", "{'cloudId':'f','accountUserId':'u'}",
         [&](Net& client) {
             QMap<QString, QString> details;
             client.queryCloudDetail("f", "u", details);
         }},
        {"getUserInfo", "{'commonAccountInfoList':[{'account':'13812345678','accountType':1}]}",
         [&](Net& client) {
             CloudDiskInfo info;
             client.getDiskInfo(info);
         }},
        {"queryContentListV3",
         "{'cloudID':'f','path':'p','cloudType':1,'contentType':0,'contentSortType':5,'catalogSortType':0,"
         "'sortDirection':1,'pageInfo':{'pageNum':2,'pageSize':50},'catalogType':2}",
         listing(113)},
        {"queryCloudPhoto", "{'cloudID':'f','pageInfo':{'pageNum':2,'pageSize':50}}", listing(111)},
        {"getCatalogInfos", "{'cloudID':'f','catalogType':6}",
         [&](Net& client) {
             QVector<QSharedPointer<CloudFolder>> folders;
             client.getCatalogInfo(page(3), folders);
         }},
        {"queryFamilyCloud", "{'pageInfo':{'pageNum':2,'pageSize':50}}",
         [&](Net& client) { client.queryList(nodes, total, {}, 2, 50); }},
        {"queryCloudMemberV3",
         "{'cloudID':'f','pageInfo':{'pageNum':2,'pageSize':50},'filter':0,'sortDirection':1,'returnType':2}",
         [&](Net& client) { client.queryMember(page(0), nodes, total); }},
        {"queryDynamicInfoList", "{'pageInfo':{'pageNum':2,'pageSize':50}}",
         [&](Net& client) {
             QVector<QSharedPointer<UserLatestDynamicInfo>> feed;
             client.queryDynamicInfo(page(0), feed, total);
         }},
    };
    const QByteArray login = "Basic " + ("pc:" + Account + ":" + Token).toUtf8().toBase64();
    const QMap<QByteArray, QByteArray> usual{{"accept", "text/html, image/gif, image/jpeg, *; q=.2, */*; q=.2"},
                                             {"authorization", login},
                                             {"connection", "keep-alive"},
                                             {"content-type", "application/json;charset=utf-8"},
                                             {"x-deviceid", "a device id"},
                                             {"x-deviceinfo", "the device"},
                                             {"x-mm-source", "the source"},
                                             {"x-yun-svc-type", "2"},
                                             {"x-yun-uni", "a domain"},
                                             {"x-zuzedi-channelsrc", "the channel"}};
    const QMap<QByteArray, QByteArray> few{
        {"authorization", login}, {"content-type", "application/json;charset=utf-8"}, {"x-deviceinfo", "the device"}};
    CloudFamilyNet client = loggedIn<CloudFamilyNet>();
    for (const auto& request : cases) {
        server.say(goodJson(R"("any":1)"));
        request.send(client);
        LyingServer::Request sent = server.last();
        EXPECT_EQ("POST " + sent.path, QString("POST /orvAlbum/openApi/") + request.path);
        QJsonObject expected = json(request.body);
        if (!expected.contains("cloudId") && !expected.contains("commonAccountInfoList"))
            expected["commonAccountInfo"] = QJsonObject{{"account", Account}, {"accountType", "7"}};
        EXPECT_EQ(sent.body.toStdString(), QJsonDocument(expected).toJson().toStdString()) << request.path;
        for (const char* ofTheTransport : {"host", "content-length", "accept-encoding"})
            sent.headers.remove(ofTheTransport);
        const bool isShort = expected.contains("cloudId");
        if (isShort) sent.headers.remove("accept");
        EXPECT_EQ(lines(sent.headers), lines(isShort ? few : usual)) << request.path;
    }

    client.queryContentList(page(112), nodes, total, nullptr);
    QJsonObject album = QJsonDocument::fromJson(server.last().body).object();
    EXPECT_EQ(server.last().path, "/orvAlbum/openApi/queryContentInfoV2");
    const QStringList suffixes = album.take("contentSuffix").toString().split('|');
    EXPECT_TRUE(suffixes.contains("ICO") && suffixes.contains("TS")) << "two lists, not one word between them";
    album.remove("commonAccountInfo");
    EXPECT_EQ(album, json("{'isSumnum':1,'contentSortType':4,'contentType':0,'sortDirection':1,"
                          "'startNumber':6,'endNumber':7,'catalogID':''}"));
}

TEST_F(FamilyWire, ABatchTaskMayGoToAnotherAddress) {
    CloudFamilyNet client = loggedIn<CloudFamilyNet>();
    opCloudContentReq request = entries();
    request.routeUrl = server.address("localhost");
    request.routeMode = 0;
    AccountLogin::AccountData record;
    server.say(goodJson(R"("taskID":"t")"));
    EXPECT_EQ(client.createAsyncTaks(request, text), 0);
    EXPECT_TRUE(server.last().header("host").startsWith("localhost"));
    EXPECT_FALSE(server.last().headers.contains("authorization")) << "an address that nobody knows";
    client.queryList(nodes, total, {}, 1, 1);
    EXPECT_TRUE(server.last().header("host").startsWith("127.0.0.1"));
}

TEST_F(FamilyWire, AlbumsThatAreDeletedOneByOneAreAllListed) {
    CloudFamilyNet client = loggedIn<CloudFamilyNet>();
    server.say(goodJson(R"("any":1)"));
    opCloudContentReq request = entries(112);
    for (const char* album : {"a/c", "d"}) {
        request.catalogList = QStringList{album};
        EXPECT_EQ(client.deleteContent(request, result), 0);
    }
    EXPECT_EQ(result.doneCatalogList, QStringList({"c", "d"}));
}

TEST_F(FamilyWire, EveryFactOfAListArrives) {
    CloudFamilyNet client = loggedIn<CloudFamilyNet>();
    const QDateTime first({2021, 3, 4}, {17, 6, 7}), second({2022, 3, 4}, {17, 6, 7});
    CloudContentReqBase request;
    request.cloudID = "f";

    server.say(goodJson(R"("totalCount":9,"path":"a/b","cloudCatalogList":[{"catalogID":"c","catalogName":"n",
"createTime":"20210304170607","lastUpdateTime":"20220304170607","creatorNickname":"u"}],"cloudContentList":[
{"contentID":"x","parentCatalogID":"q","contentSize":"1024","uploader":"m","lastUpdateTime":"20220304170607",
"contentName":"n","exif":{},"shottime":"20210304170607","createTime":"20220304170607","uploaderNickName":"u",
"extInfo":{"uploader":"","duration":60}}])"));
    ASSERT_EQ(client.queryContentList(request, nodes, total, &text), 0);
    ASSERT_EQ(nodes.size(), 3);
    EXPECT_EQ(QStringList({nodes[0]->getsid(), nodes[0]->getserverParentPath(), text, QString::number(total)}),
              QStringList({"fFamilyMusicId", "a/b", "a/b", "9"}));
    const auto file = nodes[2].dynamicCast<CloudFile>();
    ASSERT_TRUE(nodes[1].dynamicCast<CloudFolder>() && file);
    EXPECT_EQ(nodes[1]->getpsid() + nodes[1]->getserverFilePath() + nodes[1]->getuploader(), "fa/b/cu");
    EXPECT_EQ(file->getpsid() + file->getserverFilePath() + file->getmodifier() + file->getuploaderAccount(),
              "qa/b/xmm");
    EXPECT_EQ(file->size + file->currentSize + file->fileDuration, 2 * 1024 + 60);
    for (const auto& node : {nodes[1], nodes[2]}) {
        EXPECT_EQ(node->getcreateTime(), first) << "a photo's is when it was taken";
        EXPECT_EQ(node->getupdateTime(), second);
        EXPECT_EQ(node->businessType, FamilySpace);
    }

    nodes.clear();
    request.catalogType = 112;
    request.path = "r";
    server.say(goodJson(R"("getDiskResult":{"nodeCount":5,"contentList":[{"contentID":"x","parentCatalogId":"q",
"sign":"abc","digest":"D","extInfo":{"shotTime":"20210304170607","address":
"{\"la\":1.5,\"lo\":2.5,\"shotCountry\":\"A\",\"province\":\"B\",\"city\":\"C\",\"district\":\"D\",\"cityCode\":\"E\"}"}},
{"contentID":"y","parentCatalogId":"q","extInfo":{"address":"nowhere"}},{"contentID":"z"}]})"));
    ASSERT_EQ(client.queryContentList(request, nodes, total, nullptr), 1) << "the third has no parent";
    ASSERT_EQ(nodes.size(), 2) << "those before it are kept";
    const auto photo = nodes[0].dynamicCast<CloudFile>();
    EXPECT_EQ(QStringList({photo->getuploader(), photo->getMD5(), photo->getshotArea(), photo->getserverFilePath()}),
              QStringList({"abc", "D", "ABCE", "r/x"}));
    EXPECT_EQ(photo->getlatitude() * 10 + photo->getlongitude(), 17.5);
    EXPECT_EQ(photo->getshotTime(), first);
    EXPECT_EQ(photo->businessType * 1000 + photo->type, 3110);

    nodes.clear();
    server.say(goodJson(R"("totalCount":"12","cloudMemberList":[{"nickname":"n","relation":3,
"isDefaultHeadPicture":"true","commonAccountInfo":{"account":"a","accountType":"t"}}])"));
    ASSERT_EQ(client.queryMember(request, nodes, total), 0);
    const auto member = nodes.value(0).dynamicCast<FamilyMember>();
    ASSERT_TRUE(member);
    EXPECT_EQ(total * 100 + member->relation * 10 + member->isDefaultHeadPicture, 1230);
    EXPECT_EQ(member->getsid() + member->getmemberAccountType() + member->getpsid() + member->getname(), "atfn");
}

// ---- with the stand-in for the service ----

class SharedFamily : public ServiceTest {
protected:
    static constexpr char Other[] = "13900005678";

    SharedFamily() { service.addAccount(Other, "second secret"); }

    CloudFamilyNet& net(int space = FamilySpace) {
        client = CloudNetFactory::create(Cloud::Account, space, {}).dynamicCast<CloudFamilyNet>();
        EXPECT_TRUE(client);
        return *client;
    }
    qint64 send(const QString& path, const QString& folderPath, const std::function<void()>& between = {}) {
        CloudNetUploadRequestParam param;
        param.localPath = path;
        param.serverPath = folderPath;
        CloudNetUploadResponse response;
        const qint64 code = net().getUploadFileUrl(param, response, {}, family);
        if (code != 0 || !response.isNeedUpload) return code;
        if (between) between();
        CloudNetUploadFileRequest upload;
        upload.url = response.redirectionUrl;
        upload.taskID = response.uploadTaskID;
        upload.totalSize = QFileInfo(path).size();
        return client->uploadEx(path, upload, {}, true);
    }
    CloudNetBase::FileList list(const QString& path) {
        CloudContentReqBase request;
        request.cloudID = family;
        request.catalogID = path.section('/', -1);
        request.path = path;
        CloudNetBase::FileList nodes;
        int total = 0;
        EXPECT_EQ(net().queryContentList(request, nodes, total, nullptr), 0);
        return nodes;
    }

    QString root() {
        CloudContentReqBase request;
        request.cloudID = family;
        CloudNetBase::FileList nodes;
        int total = 0;
        QString path;
        EXPECT_EQ(net().queryContentList(request, nodes, total, &path), 0);
        return path;
    }
    AsyncTaskInfo finish(const QString& taskId) {
        AsyncTaskInfo task;
        for (int asked = 0; asked < 10 && task.progress < 100; ++asked)
            taskResult = net().queryAsyncTask(taskId, task, {});
        return task;
    }

    qint64 taskResult = -1;
    const Members both{{Cloud::Account, Member::Writer, "Ann"}, {Other, Member::Owner, "Bob"}};
    Drive home = service.family("Miller", both);
    const QString family = service.familyId("Miller");
    QSharedPointer<CloudFamilyNet> client;
};

TEST_F(SharedFamily, AMemberLosesAccessInTheMiddle) {
    constexpr qint64 NoRight = 200000404, NoMember = 200000403;
    auto folder = QSharedPointer<CloudFolder>::create();
    opCloudContentReq request;
    request.cloudID = family;
    request.newCatalogName = "trip";
    request.path = root();
    ASSERT_EQ(net().createCatalog(request, folder), 0);
    const QString trip = folder->getserverFilePath();

    EXPECT_EQ(send(put("1.txt", "first"), trip), 0);
    EXPECT_EQ(home.read("trip/1.txt"), "first");

    // While the second file is being sent, this member loses the right to write.
    Members fewer = both;
    fewer[0].role = Member::Reader;
    EXPECT_NE(send(put("2.txt", "second"), trip, [&] { service.family("Miller", fewer); }), 0);
    EXPECT_FALSE(home.has("trip/2.txt"));
    EXPECT_EQ(send(put("3.txt", "third"), trip), NoRight);
    opCloudContentRes result;
    request.contentList = QStringList{home.id("trip/1.txt")};
    EXPECT_EQ(net().deleteContent(request, result), NoRight);
    EXPECT_EQ(result.failedContentList, request.contentList);
    EXPECT_EQ(list(trip).size(), 1);
    EXPECT_EQ(home.read("trip/1.txt"), "first");

    service.family("Miller", {both[1]});
    CloudNetBase::FileList nodes;
    int total = 0;
    CloudContentReqBase look;
    look.cloudID = family;
    EXPECT_EQ(net().queryContentList(look, nodes, total, nullptr), NoMember);
    EXPECT_EQ(net().queryList(nodes, total, {}, 1, 10), 0);
    EXPECT_TRUE(nodes.isEmpty()) << "it's no family of his";
}

TEST_F(SharedFamily, FilesMoveBetweenTheDriveAndTheFamily) {
    service.put("own/a.txt", "from the drive");
    opCloudContentReq request;
    request.cloudID = request.destCloudID = family;
    request.catalogList = QStringList{service.drive().id("own")};
    opCloudContentRes result;
    ASSERT_EQ(net().getContentFromPerson(request, result), 0);
    EXPECT_EQ(home.read("own/a.txt"), "from the drive");
    EXPECT_EQ(result.newCatalogList, QStringList{home.id("own")});

    home.put("b.txt", "from the family");
    request.catalogList.clear();
    request.contentList = QStringList{home.id("b.txt"), "gone"};
    result = {};
    EXPECT_EQ(net().copyToPerson(request, result), 9149);
    EXPECT_EQ(service.read("b.txt"), "from the family") << "the first was copied before the second failed";
    EXPECT_EQ(result.failedContentList, QStringList{"gone"});

    // Now tasks of the service copy the files, which takes a while.
    service.keepTasksRunning(2);
    request.taskType = 1;
    request.sourceType = FamilySpace;
    request.destType = PersonalSpace;
    QString taskId;
    ASSERT_EQ(net().createAsyncTaks(request, taskId), 0);
    AsyncTaskInfo task = finish(taskId);
    EXPECT_EQ(task.contentNum * 10 + task.failNum, 21);
    EXPECT_EQ(taskResult, 9149);
    EXPECT_EQ(service.read("b(1).txt"), "from the family");

    const auto pds = CloudNetFactory::pdsCreate(Cloud::Account, FamilyPds, {});
    ASSERT_TRUE(pds.dynamicCast<CloudFamilyPDSNet>());
    H5TransferContentsPDSParam copy;
    copy.userId = Cloud::Account;
    copy.toParentFileId = home.id("own");
    copy.fileIds = QStringList{service.drive().id("b.txt")};
    QString answer;
    EXPECT_EQ(pds->createAsyncTaks(copy, answer), 0);
    EXPECT_EQ(home.read("own/b.txt"), "from the family") << answer.toStdString();
}

TEST_F(SharedFamily, AnAlbumTakesPhotos) {
    opCloudContentReq request;
    request.cloudID = family;
    request.newCatalogName = "Summer";
    request.catalogType = 112;
    auto album = QSharedPointer<CloudFolder>::create();
    ASSERT_EQ(net(FamilyAlbumSpace).createCatalog(request, album), 0);

    CloudNetUploadRequestParam param;
    param.localPath = put("beach.jpg", Photo);
    param.serverPath = album->getserverFilePath();
    param.fileType = 112;
    CloudNetUploadResponse response;
    ASSERT_EQ(net(FamilyAlbumSpace).getUploadFileUrl(param, response, {}, family), 0);
    const QByteArray asked = service.seen("getFileUploadURLV3").last().body;
    const QJsonObject item = QJsonDocument::fromJson(asked).object()["uploadContentList"].toArray().first().toObject();
    EXPECT_EQ(QStringList({item["shottime"].toString(), item["latitude"].toString(), item["longitude"].toString()}),
              QStringList({"20240501123000", "-33.8600", "151.2000"}));
    CloudNetUploadFileRequest upload;
    upload.url = response.redirectionUrl;
    upload.taskID = response.uploadTaskID;
    upload.totalSize = QFileInfo(param.localPath).size();
    ASSERT_EQ(client->uploadEx(param.localPath, upload, {}, true), 0);

    CloudContentReqBase listing;
    listing.cloudID = family;
    listing.catalogType = 111;
    CloudNetBase::FileList albums, photos;
    int total = 0;
    ASSERT_EQ(client->queryContentList(listing, albums, total, nullptr), 0);
    EXPECT_EQ(albums.value(0)->getname(), "Summer");
    listing.catalogType = 112;
    listing.catalogID = album->getsid();
    ASSERT_EQ(client->queryContentList(listing, photos, total, nullptr), 0);
    ASSERT_EQ(total, 1);
    EXPECT_EQ(photos[0]->getname(), "beach.jpg");

    QVector<QSharedPointer<UserLatestDynamicInfo>> feed;
    ASSERT_EQ(client->queryDynamicInfo(listing, feed, total), 0);
    EXPECT_EQ(feed.value(0)->dynamicTitle + feed.value(0)->nickName, "beach.jpgAnn");
}
