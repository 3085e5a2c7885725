// Requests to families, sent to a server with wrong answers.
#include "liecases.h"
#include "net/spaces/cloudfamilynet.h"
#include "net/spaces/cloudfamilypdsnet.h"
#include "net/spaces/cloudgrouppdsnet.h"

using namespace lies;

namespace {

// The one request behind all changes below. Its only item is called "folder", and the answers
// about failed items use that name, so the two must be changed together. The kind goes into source
// and target alike and decides which request the client makes: 0 for files, 112 for photos and
// albums, 113 for music.
opCloudContentReq operation(int kind = 0) {
    opCloudContentReq request;
    request.cloudID = request.destCloudID = "family";
    request.parentCatalogID = "entry";
    request.newCatalogName = "name";
    request.catalogList = QStringList{"folder"};
    request.catalogType = request.destCatalogType = kind;
    return request;
}

// The mark for a folder tells the renaming of a catalog from that of a file. The ids stay the
// same.
opCloudContentReq renamed(bool isCatalog, int kind = 0) {
    opCloudContentReq request = operation(kind);
    request.isDir = isCatalog;
    return request;
}

CloudContentReqBase listed(int kind) {
    CloudContentReqBase request;
    request.cloudID = "family";
    request.catalogType = kind;
    return request;
}

using Change = qint64 (CloudFamilyNet::*)(const opCloudContentReq&, opCloudContentRes&);
// Wraps any method with the signature of Change, so the copying methods share one check. The
// request is copied into the lambda, since the caller's temporary is gone when the call is made.
Send change(Change operate, const opCloudContentReq& request) {
    return [=](C, P, F f) {
        opCloudContentRes result;
        const qint64 code = (f.client<CloudFamilyNet>()->*operate)(request, result);
        // None of the answers confirms a copy, so nothing may be listed as done, whatever the code
        // says.
        EXPECT_TRUE(result.doneCatalogList.isEmpty() && result.doneContentList.isEmpty()) << "done for nobody";
        return code;
    };
}
Send deletion(bool ofFiles, int kind = 0) {
    opCloudContentReq request = operation(kind);
    // operation() fills only the catalog list, so the swap moves "folder" to the files and leaves
    // the catalogs empty.
    if (ofFiles) request.contentList.swap(request.catalogList);
    return [=](C, P, F f) {
        opCloudContentRes result;
        const qint64 code = f.client<CloudFamilyNet>()->deleteContent(request, result);
        // Adding the lists lets one check serve files and folders. The item must be reported as
        // failed exactly once, even if the answer names it by a longer path or not at all.
        EXPECT_EQ(result.failedCatalogList + result.failedContentList, QStringList{"folder"})
            << "whoever believes that it's gone would drop it";
        return code;
    };
}
// Kind 0 creates a family folder and kind 112 an album, through the same method of the client.
Send creation(int kind) {
    return [=](C, P, F f) {
        auto folder = QSharedPointer<CloudFolder>::create();
        return f.client<CloudFamilyNet>()->createCatalog(operation(kind), folder);
    };
}
// The new name is in the request. Only the code is compared here.
Send renaming(const opCloudContentReq& request) {
    return [=](C, P, F f) { return f.client<CloudFamilyNet>()->modifyContent(request, f.text, nullptr); };
}
Send listing(int kind) {
    return [=](C, P, F f) {
        CloudNetBase::FileList nodes;
        int total = 0;
        return f.client<CloudFamilyNet>()->queryContentList(listed(kind), nodes, total, nullptr);
    };
}

// Answers to a copy that look like success but name a failed item, each with the code expected.
// The reason 1809011503 counts whether it is written as text or as a number. A reason that can't
// be read, or an entry without one, gives 1 and never 0.
const QVector<Incomplete> NoCopies{
    {goodJson(R"("catalogList":[],"contentList":[{}])"), 1},
    {goodJson(R"("catalogList":[{"srcId":"folder","reason":"1809011503"}])"), 1809011503},
    {goodJson(R"("catalogList":[{"srcId":"folder","reason":1809011503}])"), 1809011503},
    {goodJson(R"("catalogList":[{"srcId":"folder","reason":"who knows"}])"), 1}};

// One body for the family and the group client, which differ only in their type.
template <class Client>
qint64 copiesFromDrive(C, P, F f) {
    // The call is a statement of its own because readByPage needs both the code and the text that
    // was handed to the call, and the order in which arguments are evaluated isn't fixed.
    const qint64 code = f.client<Client>()->createAsyncTaks({}, f.text);
    return readByPage(code, f.text);
}

// Each entry pairs a method's name with a call and with answers of its own, each followed by the
// code that the call must then return. Kinds such as 112 lead one public method to several
// requests, which is why some methods are tried more than once.
const LieCases family(
    Speaks::ClassicJson,
    {{"CloudFamilyNet::getUploadFileUrl",
      {Usual,
       [](C, P, F f) {
           // The answers below each lack something that an upload needs, and each must give 1. One
           // has an address but doesn't say whether the bytes are wanted, one wants them but has
           // no address, and one wants none but doesn't name the file.
           CloudNetUploadRequestParam param;
           param.localPath = f.path;
           CloudNetUploadResponse response;
           return f.client<CloudFamilyNet>()->getUploadFileUrl(param, response, {}, "family");
       },
       {{goodJson(R"("uploadResult":{})"), 1},
        {goodJson(R"("uploadResult":{"uploadTaskID":"t","redirectionUrl":"http://a","newContentIDList":
                     [{"contentID":"c","contentName":"n"}]})"),
         1},
        {goodJson(R"("uploadResult":{"uploadTaskID":"t","newContentIDList":
                     [{"contentID":"c","contentName":"n","isNeedUpload":"1"}]})"),
         1},
        {goodJson(R"("uploadResult":{"newContentIDList":[{"isNeedUpload":"0"}]})"), 1}}}},
     {"CloudFamilyNet::getDownloadFileUrl",
      {Usual,
       [](C, P, F f) { return f.client<CloudFamilyNet>()->getDownloadFileUrl({}, f.text, f.text, "family"); },
       {{goodJson(R"("downloadURL":"","extInfo":{"cdnDownloadUrl":7})"), 1}}}},
     {"CloudFamilyNet::getSyncUploadTaskInfo",
      {Usual,
       [](C, P, F f) {
           QSharedPointer<CloudNetUploadInfo> info;
           const qint64 code = f.client<CloudFamilyNet>()->getSyncUploadTaskInfo(f.node, info);
           // A caller that finds an object here would take it for a real task, so the pointer has
           // to stay null.
           EXPECT_FALSE(info);
           return code;
       }}},
     {"CloudFamilyNet::createFamilyCatalog",
      {Usual, creation(0), {{goodJson(R"("catalogInfo":{"catalogName":"a"})"), 1}}}},
     {"CloudFamilyNet::createFamilyPhoto", {Usual, creation(112), {{goodJson(R"("photoID":5)"), 1}}}},
     {"CloudFamilyNet::modifyFamilyContent(catalog)", {Usual, renaming(renamed(true))}},
     {"CloudFamilyNet::modifyFamilyContent", {Usual, renaming(renamed(false))}},
     {"CloudFamilyNet::modifyFamilyPhoto",
      {Usual,
       renaming(renamed(true, 112)),
       {{R"({"result":{"resultCode":"9","resultDesc":"content is sensitive words"}})", 200002400}}}},
     {"CloudFamilyNet::deleteFamilyContent",
      {Usual, deletion(true), {{goodJson(R"("failureContIDList":["a/b/folder"])"), 1}}}},
     {"CloudFamilyNet::deleteFamilyCatalog",
      {Usual,
       deletion(false),
       {{goodJson(R"("catalogRst":[{"iD":"folder","result":"x"}])"), 1},
        {goodJson(R"("catalogRst":[{"result":"5"}])"), 1}}}},
     {"CloudFamilyNet::deleteFamilyPhoto", {Usual, deletion(false, 112)}},
     {"CloudFamilyNet::getContentFromPerson",
      {Usual, change(&CloudFamilyNet::getContentFromPerson, operation()), NoCopies}},
     {"CloudFamilyNet::copyToPerson", {Usual, change(&CloudFamilyNet::copyToPerson, operation()), NoCopies}},
     {"CloudFamilyNet::copyContents", {Usual, change(&CloudFamilyNet::copyContents, operation()), NoCopies}},
     {"CloudFamilyNet::copyContents(music)", {Usual, change(&CloudFamilyNet::copyContents, operation(113)), NoCopies}},
     {"CloudFamilyNet::copyContents(albums)", {Usual, change(&CloudFamilyNet::copyContents, operation(112)), NoCopies}},
     {"CloudFamilyNet::createAsyncTaks",
      {Usual,
       [](C, P, F f) { return f.client<CloudFamilyNet>()->createAsyncTaks(operation(), f.text); },
       {{goodJson(R"("taskID":"")"), 1}, {R"({"result":{"resultCode":"11000005"}})", 1809011908}}}},
     {"CloudFamilyNet::queryAsyncTask",
      {Usual,
       [](C, P, F f) {
           // Reasons of 0 are passed over: 0 and 1809 give 1809. Entries count both inside
           // batchOprTask and beside it. Some codes are translated, as 1000012 is to 200000412. A
           // task code that is no number gives 1809011903, but a task without any code gives 1.
           AsyncTaskInfo info;
           return f.client<CloudFamilyNet>()->queryAsyncTask("task", info, {});
       },
       // If an entry gives a reason, this counts instead of the task's code.
       {{goodJson(R"("batchOprTask":{"resultCode":5,"contentList":[{"reason":"1000012"}]})"), 200000412},
        {goodJson(R"("batchOprTask":{"resultCode":5},"catalogList":[{"reason":0},{"reason":1809}])"), 1809},
        {goodJson(R"("batchOprTask":{"resultCode":5,"catalogList":[{"reason":"0"},{"reason":"no"}]})"), 1809011905},
        {goodJson(R"("batchOprTask":{"resultCode":5,"contentList":[{"reason":"1"},{"reason":"8"}]})"), 1809011903},
        {goodJson(R"("batchOprTask":{"resultCode":"who knows"})"), 1809011903},
        {goodJson(R"("batchOprTask":{})"), 1}}}},
     {"CloudFamilyNet::queryCloudDetail",
      {Usual,
       [](C, P, F f) {
           QMap<QString, QString> details;
           const qint64 code = f.client<CloudFamilyNet>()->queryCloudDetail("family", "user", details);
           // Holds even for the empty data that counts as success. Without the frame that goodJson
           // adds, the same data gives 1.
           EXPECT_TRUE(details.isEmpty());
           return code;
       },
       {{goodJson(R"("data":{})"), 0}, {R"({"data":{}})", 1}}}},
     {"CloudFamilyNet::getDiskInfo",
      {Usual,
       [](C, P, F f) {
           // An empty serviceDiskInfo gives 1, but a total size alone is enough for 0.
           CloudDiskInfo info;
           return f.client<CloudFamilyNet>()->getDiskInfo(info);
       },
       {{goodJson(R"("serviceDiskInfo":{})"), 1}, {goodJson(R"("serviceDiskInfo":{"totalSize":1000})"), 0}}}},
     {"CloudFamilyNet::queryList",
      {Usual,
       [](C, P, F f) {
           CloudNetBase::FileList families;
           int total = 0;
           return f.client<CloudFamilyNet>()->queryList(families, total, {}, 1, 10);
       }}},
     {"CloudFamilyNet::queryMember",
      {Usual,
       [](C, P, F f) {
           CloudNetBase::FileList members;
           int total = 0;
           return f.client<CloudFamilyNet>()->queryMember(listed(0), members, total);
       }}},
     {"CloudFamilyNet::queryFamilyContentList",
      {Usual,
       listing(0),
       {{goodJson(R"("cloudCatalogList":[{"catalogName":"a"}])"), 1},
        {goodJson(R"("cloudContentList":[{"contentID":"a","parentCatalogID":"b","contentSize":-1}])"), 1}}}},
     {"CloudFamilyNet::queryPhotoContentList",
      {Usual,
       listing(112),
       // For photos the member is called "parentCatalogId". So this answer lacks the parent's id.
       {{goodJson(R"("getDiskResult":{"contentList":[{"contentID":"a","parentCatalogID":"b"}]})"), 1}}}},
     {"CloudFamilyNet::quertFamilyPhotoList", {Usual, listing(111)}},
     {"CloudFamilyNet::getCatalogInfo",
      {Usual,
       [](C, P, F f) {
           // A folder without any facts must fail the whole call with 1 and not appear as a
           // nameless entry.
           QVector<QSharedPointer<CloudFolder>> folders;
           return f.client<CloudFamilyNet>()->getCatalogInfo(listed(113), folders);
       },
       {{goodJson(R"("catalogInfoList":[{}])"), 1}}}},
     {"CloudFamilyNet::queryDynamicInfo", {Usual, [](C, P, F f) {
                                               QVector<QSharedPointer<UserLatestDynamicInfo>> feed;
                                               int total = 0;
                                               return f.client<CloudFamilyNet>()->queryDynamicInfo(listed(0), feed,
                                                                                                   total);
                                           }}}});

// Kept apart from the table above because a table has one way of speaking for all its entries, and
// these two clients are answered as Pds.
const LieCases copiesOfDriveFiles(Speaks::Pds,
                                  {{"CloudFamilyPDSNet::createAsyncTaks", {Usual, copiesFromDrive<CloudFamilyPDSNet>}},
                                   {"CloudGroupPDSNet::createAsyncTaks", {Usual, copiesFromDrive<CloudGroupPDSNet>}}});

}  // namespace
