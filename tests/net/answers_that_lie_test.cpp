// Sends each request to a server that gives wrong answers. The request must fail each time, with the right error code.
#include "liecases.h"

using namespace lies;

namespace {

qint64 sendBatch(P p, F f, int type, bool complete) {
    f.node->businessType = type;
    CloudNetPDSBase::FileList nodes{f.node}, created, failed;
    const qint64 code = complete ? p.batchUploadComplete(nodes) : p.uploadBatchCreateFiles(nodes, created, failed);
    EXPECT_TRUE(created.isEmpty());
    return code;
}

qint64 askForUpload(C c, F f) {
    CloudNetUploadRequestParam param;
    param.folderID = "parent";
    param.localPath = f.path;
    CloudNetUploadResponse response;
    return c.getUploadFileUrl(param, response, {}, {});
}

// The result of queryAsyncTask() only says that an answer has come. So callers read the state.
qint64 askForTask(P p) {
    OutAsyncTaskPDSParam out;
    p.queryAsyncTask({}, out);
    return out.taskState == 0;
}

qint64 askForName(P) {
    bool exists = true;
    const QString address = AccountNetConfig::instance()->values().pdsUrl;
    const qint64 code = syncCheckExits(Account, "token", "parent", "name", address, exists, nullptr, nullptr);
    EXPECT_FALSE(exists);
    return code;
}

const QVector<Incomplete> NoUpload{
    {good(R"({"uploadId":"u","partInfos":[{"partNumber":1,"uploadUrl":"http://a"}]})"), 1},
    {good(R"({"fileId":"f","partInfos":[{"partNumber":1,"uploadUrl":"http://a"}]})"), 1},
    {good(R"({"fileId":"f","uploadId":"u"})"), 1},
    {good(R"({"fileId":"f","uploadId":"u","partInfos":[{"partNumber":1}]})"), 1},
    {good(R"({"fileId":5,"uploadId":"u","partInfos":"none"})"), 1},
    {good(R"("text")"), 1},
};
const QVector<Incomplete> NoPartUrls{{good(R"({"partInfos":[]})"), 1},
                                     {good(R"({"partInfos":[{"partNumber":1,"uploadUrl":7}]})"), 1}};
const QVector<Incomplete> NoFolderId{{good(R"({"type":"folder"})"), 1}, {good("[]"), 1}};
const QVector<Incomplete> NoWord{{good("null"), 1},
                                 {good(R"({"exist":"yes"})"), 1},
                                 {good("{}"), 0},  // no file has the name
                                 {good(R"({"fileId":"f"})"), 0}};
const QVector<Incomplete> NoAddress{
    {good(R"({"fileId":"f","size":1})"), -1},
    {good(R"({"url":3,"downloadUrl":3})"), -1},
    {good(R"({"url":"http://a","downloadUrl":"http://a","contentAuditInfo":{"auditResult":3}})"), 6001}};

const LieCases classic(
    Speaks::Xml,
    {
        {"CloudNet::getUploadFileUrl",
         {Usual,
          [](C c, P, F f) { return askForUpload(c, f); },
          {{goodXml("<uploadResult><redirectionUrl>http://a</redirectionUrl></uploadResult>"), 1},
           {goodXml("<uploadResult><uploadTaskID>t</uploadTaskID></uploadResult>"), 1}}}},
        {"CloudNet::getDownloadFileUrl",
         {Minus,
          [](C c, P, F f) { return c.getDownloadFileUrl({}, f.text, f.text, {}); },
          {{goodXml(""), -1}, {goodXml("<downloadURL></downloadURL>"), -1}}}},
        {"CloudNet::getSyncUploadTaskInfo",
         {Usual,
          [](C c, P, F f) {
              QSharedPointer<CloudNetUploadInfo> info;
              return c.getSyncUploadTaskInfo(f.node, info);
          }}},
        {"CloudNet::qryUploadTaskInfo",
         {Usual,
          [](C c, P, F) {
              QVector<CloudNetUploadInfo> tasks;
              return c.qryUploadTaskInfo(tasks);
          }}},
        {"CloudNet::delUploadtask", {Usual, [](C c, P, F) { return c.delUploadtask("task"); }}},
        {"CloudNet::getDiskInfo",
         {Minus,
          [](C c, P, F) {
              CloudDiskInfo info;
              return c.getDiskInfo(info);
          }}},
        {"CloudNet::isServiceOpen",
         {Always1,
          [](C c, P, F) {
              qint64 state = 0;
              return qint64(!c.isServiceOpen(state));
          },
          {{goodXml(""), 1}, {goodXml("<userState>2</userState>"), 1}}}},
        {"CloudNet::getDisk",
         {Usual,
          [](C c, P, F f) {
              CloudNetBase::FileList nodes;
              return c.getDisk(f.listing, nodes, nullptr);
          },
          {{goodXml(""), 1},
           {goodXml("<getDiskResult><isCompleted>yes</isCompleted></getDiskResult>"), 1},
           {R"(<result resultCode="2"/>)", 1}}}},  // must not be taken for MorePages, which is also 2
        {"CloudNet::createCatalog",
         {Usual,
          [](C c, P, F) {
              QSharedPointer<CloudFolder> folder;
              return c.createCatalog({}, folder);
          },
          {{goodXml(""), 1}}}},
        {"CloudNet::createDir",
         {Usual,
          [](C c, P, F) {
              QSharedPointer<CloudFolder> folder;
              return c.createDir("a", "b", folder);
          },
          {{goodXml("<catalogInfo><catalogName>a</catalogName></catalogInfo>"), 1}}}},
        {"CloudNet::renameDir", {Minus, [](C c, P, F) { return c.renameDir("id", "name"); }}},
        {"CloudNet::deleteContent",
         {Minus, [](C c, P, F) { return c.deleteContent(QStringList{"a"}, QStringList{"b"}); }}},
        {"CloudNet::renameContent", {Minus, [](C c, P, F) { return c.renameContent("id", "name"); }}},
        {"CloudNet::move", {Minus, [](C c, P, F) { return c.move({"a"}, {"b"}, "target"); }}},
        {"CloudNet::getContentInfo",
         {Usual, [](C c, P, F f) { return c.getContentInfo(QString(32, 'a'), f.node); }, {{goodXml(""), 1}}}},
        {"CloudNetBase::getPersonalDisk",
         {Minus,
          [](C c, P, F) { return c.getPersonalDisk("<getServiceDiskInfo/>"); },
          {{goodXml(""), -1},
           {goodXml("<serviceDiskInfo><usedSize>1</usedSize><totalSize>x</totalSize></serviceDiskInfo>"), -1}}}},

    });

const LieCases pds(
    Speaks::Pds,
    {
        {"CloudNetPDSBase::getDownloadUrl",
         {NoReason,
          [](C, P p, F f) {
              CloudH5DownloadRequest request;
              request.requestText = R"(open {"id":"file"})";
              return p.getDownloadUrl(request, f.text);
          },
          {{good(R"({"fileId":"f"})"), 1},
           {good(R"({"url":"http://a","metadataAuditInfo":{"auditResult":3}})"), 6001}}}},
        {"CloudNetPDSBase::queryAsyncTask",
         {Always1, [](C, P p, F) { return askForTask(p); }, {{good(R"({"taskInfo":"done"})"), 1}}}},
        {"CloudNetPDSBase::getStatsDirTotalSize",
         {NoReason,
          [](C, P p, F) {
              qint64 size = 0;
              return p.getStatsDirTotalSize("folder", size, nullptr, nullptr);
          }}},
        {"CloudNetPDSBase::getRoutePolicy",
         {Always1,
          [](C, P p, F f) {
              QVector<RouterAddr> routes;
              return qint64(p.getRoutePolicy(Account, routes, f.text));
          },
          {{good("{}"), 1}, {good(R"({"routePolicyList":"none"})"), 1}}}},
        {"CloudNetPDSBase::getUserStatus",
         {Always1,
          [](C, P p, F f) {
              int a, b, c;
              return qint64(p.getUserStatus(Account, f.text, a, b, c));
          },
          {{good("null"), 1}}}},
        {"CloudNetPDSBase::logout",
         {NoReason,
          [](C, P p, F) { return p.logout(); },
          {{"<root><return>9999</return></root>", 9999}, {"<root><return>no</return></root>", 1}}}},
        {"CloudNetPDSBase::getPersonalDisk",
         {Usual, [](C, P p, F) { return p.getPersonalDisk(Account, "domain"); }, {{good("{}"), 1}}}},
        {"CloudNetPDSBase::getGetAImouseStatus",
         {Usual,
          [](C, P p, F) {
              int status = 0;
              return qint64(p.getGetAImouseStatus(Account, "domain", status));
          },
          {{R"({"resultCode":"4294967296"})", 1}}}},  // would be 0 in 32 bits
        {"syncCheckExits", {Usual, [](C, P p, F) { return askForName(p); }, NoWord}},
        {"CloudPDSNet::getBatchDownloadFileUrls",
         {Minus,
          [](C, P p, F f) {
              CloudNetPDSBase::FileList found, failed;
              const qint64 code = p.getBatchDownloadFileUrls({f.node}, found, failed);
              EXPECT_TRUE(found.isEmpty());
              return code;
          },
          {{good("{}"), -1}, {good(R"({"items":{"fileId":"file"}})"), -1}}}},
        {"CloudPDSNet::getDownloadFilePDSUrl",
         {MinusIfEmpty,
          [](C, P p, F) {
              CloudNetDownloadPDSResponse r;
              return p.getDownloadFilePDSUrl({-1, "file", {}}, r);
          },
          NoAddress}},
        {"CloudPDSNet::getDownloadFilePDSUrl(revision)",
         {MinusIfEmpty,
          [](C, P p, F) {
              CloudNetDownloadPDSResponse r;
              return p.getDownloadFilePDSUrl({-1, "file", "revision"}, r);
          },
          NoAddress}},
        {"CloudPDSNet::batchGetDownloadUrl",
         {Usual,
          [](C, P p, F f) {
              CloudNetPDSBase::FileList nodes;
              f.listing.range.setPageCursor("here");
              const qint64 code = p.batchGetDownloadUrl(f.listing, nodes, f.text);
              EXPECT_TRUE(nodes.isEmpty()) << "whoever asks again would have them twice";
              return code;
          },
          {{good("{}"), 1},
           {good(R"({"items":"none"})"), 1},
           {good(R"({"items":null})"), 0},
           {good(R"({"items":[],"nextPageCursor":"here"})"), 0},
           // The same cursor again: the list would have no end.
           {good(R"({"items":[{"type":"file"}],"nextPageCursor":"here"})"), 1},
           {good(R"({"items":[{"type":"link"}],"nextPageCursor":"here"})"), 1},
           {R"({"code":"2"})", 1}}}},  // must not be taken for MorePages, which is also 2
        {"CloudPDSNet::batchTrash", {Usual, [](C, P p, F f) { return p.batchTrash({}, f.text); }}},
        {"CloudPDSNet::batchRestore", {Usual, [](C, P p, F f) { return p.batchRestore({}, f.text); }}},
        {"CloudPDSNet::batchDelete", {Usual, [](C, P p, F f) { return p.batchDelete({}, f.text); }}},
        {"CloudPDSNet::recyclebinClear",
         {Usual,
          [](C, P p, F f) { return p.recyclebinClear({}, f.text); },
          {{R"({"code":"0000","success":false,"data":{}})", 1}}}},
        {"CloudPDSNet::batchMove", {Usual, [](C, P p, F f) { return p.batchMove({}, f.text); }}},
        {"CloudPDSNet::EnterRecycleBin", {Usual, [](C, P p, F) { return p.EnterRecycleBin(unused); }}},
        {"CloudPDSNet::createCatalog",
         {Usual, [](C, P p, F f) { return p.createCatalog(f.folder, f.answer, true); }, NoFolderId}},
        {"CloudPDSNet::createVideoCaptureCatalog",
         {Usual, [](C, P p, F f) { return p.createVideoCaptureCatalog(f.text); }, NoFolderId}},
        {"CloudPDSNet::checkExits",
         {Usual,
          [](C, P p, F) {
              bool exist = false;
              return p.checkExits("parent", "name", {}, exist, nullptr, nullptr);
          },
          NoWord}},
        {"CloudPDSNet::getUploadFilePDSUrl",
         {Usual, [](C, P p, F f) { return p.getUploadFilePDSUrl(f.upload, f.answer); }, NoUpload}},
        {"CloudPDSNet::getUploadFilePDSUrl(group)",
         {Usual, [](C, P p, F f) { return p.getUploadFilePDSUrl(f.shared(GroupSpace), f.answer); }, NoUpload}},
        {"CloudPDSNet::getUploadFilePDSUrl(family)",
         {Usual, [](C, P p, F f) { return p.getUploadFilePDSUrl(f.shared(FamilySpace), f.answer); }, NoUpload}},
        {"CloudPDSNet::uploadBatchCreateFiles",
         {{2, 1, {}, 4},
          [](C, P p, F f) { return sendBatch(p, f, PersonalSpace, false); },
          {{good(R"({"subResponseList":{}})"), 1}}}},
        {"CloudPDSNet::uploadBatchCreateFiles(shared)",
         {{2, 1, {}, 4}, [](C, P p, F f) { return sendBatch(p, f, GroupSpace, false); }}},
        {"CloudPDSNet::batchUploadComplete",
         {Usual, [](C, P p, F f) { return sendBatch(p, f, PersonalSpace, true); }, {{good("{}"), 1}}}},
        {"CloudPDSNet::batchUploadComplete(shared)",
         {Usual, [](C, P p, F f) { return sendBatch(p, f, GroupSpace, true); }}},
        {"CloudPDSNet::getUploadUrl",
         {Usual, [](C, P p, F f) { return p.getUploadUrl(f.created, f.text, f.path, 10, int(PersonalSpace), {}); },
          NoPartUrls}},
        {"CloudPDSNet::getUploadUrl(shared)",
         {Usual, [](C, P p, F f) { return p.getUploadUrl(f.created, f.text, f.path, 10, int(GroupSpace), {}); },
          NoPartUrls}},
        {"CloudPDSNet::uploadComplete",
         {Usual, [](C, P p, F f) { return p.uploadComplete(f.created, PersonalSpace); }}},
        {"CloudPDSNet::uploadComplete(shared)",
         {Usual, [](C, P p, F f) { return p.uploadComplete(GroupSpace, {}, f.created); }}},
        {"CloudPDSNet::getUploadedParts",
         {NoReason,
          [](C, P p, F f) { return p.getUploadedParts(f.created, f.found); },
          {{good(R"({"uploadedParts":{"partNumber":1}})"), 1}}}},
    });

enum class Means { Nothing, Unreadable, NoCode, Refusal };
struct Lie {
    const char* what;
    QByteArray words;
    Means toXml, toPds;
    int httpStatus = 200;
    Means toClassicJson = Means::Unreadable;

    Means to(Speaks language) const {
        return language == Speaks::Xml ? toXml : language == Speaks::Pds ? toPds : toClassicJson;
    }
};

const QVector<Lie> allLies{
    {"nothing at all", "", Means::Nothing, Means::Nothing, 200, Means::Nothing},
    {"an error page", "<html><body><h1>502 Bad Gateway</h1></body></html>", Means::Unreadable, Means::Unreadable},
    {"an error page with its status", "<html><body>busy</body></html>", Means::Unreadable, Means::Unreadable, 503},
    {"cut JSON", R"({"code":"0000","data":{"fileId":"a")", Means::Unreadable, Means::Unreadable},
    {"cut XML", R"(<result resultCode="0"><getDiskResult><catalogList>)", Means::Unreadable, Means::Unreadable},
    {"another object", R"({"hello":"world"})", Means::Unreadable, Means::Unreadable},
    {"another document", "<answer resultCode=\"0\"/>", Means::Unreadable, Means::Unreadable},
    {"a list", "[1,2,3]", Means::Unreadable, Means::Unreadable},
    {"a code that is no number", R"({"code":"E-77","resultCode":"E-77","data":{"fileId":""}})", Means::Unreadable,
     Means::NoCode},
    {"a code of another kind", R"({"code":0,"data":null})", Means::Unreadable, Means::NoCode},
    {"a code too large for a number", R"({"code":"99999999999999999999","data":{}})", Means::Unreadable, Means::NoCode},
    {"an XML code that is no number", R"(<result resultCode="E-77"/>)", Means::Unreadable, Means::Unreadable},
    {"an XML code that is missing", "<result/>", Means::Unreadable, Means::Unreadable},
    {"a refusal", R"({"code":"00009999","resultCode":"00009999","message":"no","data":{}})", Means::Unreadable,
     Means::Refusal},
    {"a refusal written as a number", R"({"code":9999,"resultCode":9999})", Means::Unreadable, Means::Refusal},
    {"an XML refusal", R"(<result resultCode="9999"/>)", Means::Refusal, Means::Unreadable},
    {"a classic refusal in JSON", R"({"result":{"resultCode":"9999"}})", Means::Unreadable, Means::Unreadable, 200,
     Means::Refusal},
    {"a classic code in JSON that is no number", R"({"result":{"resultCode":"E-77"}})", Means::Unreadable,
     Means::Unreadable},
};

qint64 expected(const Codes& codes, Means meaning) {
    switch (meaning) {
        case Means::Nothing: return codes.empty;
        case Means::Unreadable: return codes.unreadable;
        case Means::Refusal: return codes.refused.value_or(9999);
        case Means::NoCode: break;
    }
    return codes.noCode;
}

}  // namespace

class AnswersThatLie : public LyingTest {
protected:
    qint64 send(const Case& request) {
        logIn();
        CloudNet classic(Account);
        CloudPDSNet pds(Account);
        EXPECT_EQ(classic.login(), 0);
        EXPECT_EQ(pds.login(), 0);
        Fixture fixture(path);
        const int before = server.requests;
        const qint64 code = request.send(classic, pds, fixture);
        EXPECT_GT(server.requests, before) << "sent nothing";
        return code;
    }

    const QString path = put("local.bin", "some bytes");
};

TEST_F(AnswersThatLie, EveryRequestHasACase) {
    QStringList untried, names;
    for (const Request* request : Request::all()) {
        if (!LieCases::all().count(request->name)) untried << request->name;
        EXPECT_FALSE(names.contains(request->name)) << request->name << " is there twice";
        names << request->name;
    }
    EXPECT_TRUE(untried.isEmpty()) << "no case for " << untried.join(", ").toStdString();
    logIn();
    CloudPDSNet(Account).EnterRecycleBin(unused);
}

TEST_F(AnswersThatLie, NoRequestBelievesThem) {
    const std::map<Speaks, QByteArray> half{{Speaks::Xml, goodXml("")},
                                            {Speaks::ClassicJson, goodJson(R"("count":1)")},
                                            {Speaks::Pds, good(R"({"fileId":"f"})")}};
    for (const auto& [name, entry] : LieCases::all()) {
        const Codes& codes = entry.request.codes;
        for (const Lie& lie : allLies) {
            server.say(lie.words, lie.httpStatus);
            EXPECT_EQ(send(entry.request), expected(codes, lie.to(entry.language))) << name << " to " << lie.what;
        }
        server.sayHalfOf(half.at(entry.language));
        EXPECT_EQ(send(entry.request), codes.cut) << name << " to half an answer";
    }
}

TEST_F(AnswersThatLie, NoRequestIsContentWithoutWhatItRequested) {
    for (const auto& [name, entry] : LieCases::all()) {
        for (const Incomplete& answer : entry.request.incomplete) {
            server.say(answer.words);
            EXPECT_EQ(send(entry.request), answer.code) << name << " to " << answer.words.toStdString();
        }
    }
}

TEST_F(AnswersThatLie, AFileThatABatchDoesntNameIsntDone) {
    logIn();
    CloudPDSNet client(Account);
    auto named = QSharedPointer<CloudFile>::create(), unnamed = QSharedPointer<CloudFile>::create(),
         refused = QSharedPointer<CloudFile>::create();
    CloudNetPDSBase::FileList files{named, unnamed, {}, refused};
    named->error = 7;
    server.say(good(R"({"subResponseList":[{"id":"1","code":"0000"},{"id":"4","code":4000021},{"id":"9"}]})"));
    EXPECT_EQ(client.batchUploadComplete(files), 0);
    EXPECT_EQ(named->error, 0);
    EXPECT_EQ(unnamed->error, 1);
    EXPECT_EQ(refused->error, 4000021);

    for (const auto& file : {named, unnamed}) file->setlocalPath(path);
    named->setlsid("z");
    unnamed->setlsid("a");
    files = {named, unnamed};
    CloudNetPDSBase::FileList created, failed;
    server.say(good(R"({"subResponseList":[]})"));
    EXPECT_EQ(client.uploadBatchCreateFiles(files, created, failed), 0);
    EXPECT_EQ(failed, files) << "in their order, in which they are sent one by one";
}
