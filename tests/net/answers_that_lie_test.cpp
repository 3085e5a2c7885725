// Every request against answers that can't be trusted: each must end as a failure with its code.
#include <gtest/gtest.h>

#include <QFile>
#include <functional>
#include <map>

#include "lyingserver.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"

namespace {

struct Fixture {
    Fixture() {
        QFile file(dir.filePath("local.bin"));
        file.open(QIODevice::WriteOnly);
        file.write("some bytes");
        path = file.fileName();
        folder.folderID = upload.folderID = "parent";
        folder.localPath = upload.localPath = path;
        folder.type = "folder";
        upload.size = 10;
        created.m_strFileId = "file";
        created.m_strUploadId = "upload";
        created.m_strContentHash = "AB";
        created.sliceQueue = &parts;
        parts.resize(1);
        parts[0].partIndex = 1;
        listing.catalogID = "folder";
        node->setsid("file");
        node->setlsid("local");
        node->setlocalPath(path);
    }
    CloudNetUploadRequestPDSParam shared(int type) {
        CloudNetUploadRequestPDSParam param = upload;
        param.businessType = type;
        param.dynamicId = "post";
        return param;
    }

    QTemporaryDir dir;
    QString path, text;
    CloudNetUploadRequestPDSParam folder, upload;
    CloudNetUploadPDSResponse created, answer;
    QVector<SliceUploadInfo> parts, found;
    CloudContentReqBase listing;
    QSharedPointer<CloudFile> node = QSharedPointer<CloudFile>::create();
};

using C = CloudNet&;
using P = CloudPDSNet&;
using F = Fixture&;
using Send = std::function<qint64(C classic, P pds, F fixture)>;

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

// The result only says that an answer came; the caller reads the state.
qint64 askForTask(P p) {
    OutAsyncTaskPDSParam out;
    p.queryAsyncTask({}, out);
    return out.taskState == 0;
}

qint64 askForName(P) {
    bool exists = true;
    const QString address = AccountNetConfig::instance()->values().pdsUrl;
    const qint64 code = syncCheckExits(TestAccount, "token", "parent", "name", address, exists, nullptr, nullptr);
    EXPECT_FALSE(exists);
    return code;
}

// A request without a case fails the test, so one that is added is tried as well.
const std::map<std::string, Send> cases{
    {"CloudNet::getUploadFileUrl", [](C c, P, F f) { return askForUpload(c, f); }},
    {"CloudNet::getDownloadFileUrl", [](C c, P, F f) { return c.getDownloadFileUrl({}, f.text, f.text, {}); }},
    {"CloudNet::getSyncUploadTaskInfo",
     [](C c, P, F f) { QSharedPointer<CloudNetUploadInfo> info; return c.getSyncUploadTaskInfo(f.node, info); }},
    {"CloudNet::qryUploadTaskInfo", [](C c, P, F) { QVector<CloudNetUploadInfo> tasks; return c.qryUploadTaskInfo(tasks); }},
    {"CloudNet::delUploadtask", [](C c, P, F) { return c.delUploadtask("task"); }},
    {"CloudNet::getDiskInfo", [](C c, P, F) { CloudDiskInfo info; return c.getDiskInfo(info); }},
    {"CloudNet::isServiceOpen", [](C c, P, F) { qint64 state = 0; return qint64(!c.isServiceOpen(state)); }},
    {"CloudNet::getDisk", [](C c, P, F f) { CloudNetBase::FileList nodes; return c.getDisk(f.listing, nodes, nullptr); }},
    {"CloudNet::createCatalog", [](C c, P, F) { QSharedPointer<CloudFolder> folder; return c.createCatalog({}, folder); }},
    {"CloudNet::createDir", [](C c, P, F) { QSharedPointer<CloudFolder> folder; return c.createDir("a", "b", folder); }},
    {"CloudNet::renameDir", [](C c, P, F) { return c.renameDir("id", "name"); }},
    {"CloudNet::deleteContent", [](C c, P, F) { return c.deleteContent(QStringList{"a"}, QStringList{"b"}); }},
    {"CloudNet::renameContent", [](C c, P, F) { return c.renameContent("id", "name"); }},
    {"CloudNet::move", [](C c, P, F) { return c.move({"a"}, {"b"}, "target"); }},
    {"CloudNet::getContentInfo", [](C c, P, F f) { return c.getContentInfo(QString(32, 'a'), f.node); }},
    {"CloudNetBase::getPersonalDisk", [](C c, P, F) { return c.getPersonalDisk("<getServiceDiskInfo/>"); }},

    {"CloudNetPDSBase::getDownloadUrl",
     [](C, P p, F f) {
         CloudH5DownloadRequest request;
         request.requestText = R"(open {"id":"file"})";
         return p.getDownloadUrl(request, f.text);
     }},
    {"CloudNetPDSBase::queryAsyncTask", [](C, P p, F) { return askForTask(p); }},
    {"CloudNetPDSBase::getStatsDirTotalSize",
     [](C, P p, F) { qint64 size = 0; return p.getStatsDirTotalSize("folder", size, nullptr, nullptr); }},
    {"CloudNetPDSBase::getRoutePolicy",
     [](C, P p, F f) { QVector<RouterAddr> routes; return qint64(p.getRoutePolicy(TestAccount, routes, f.text)); }},
    {"CloudNetPDSBase::getUserStatus",
     [](C, P p, F f) { int a, b, c; return qint64(p.getUserStatus(TestAccount, f.text, a, b, c)); }},
    {"CloudNetPDSBase::logout", [](C, P p, F) { return p.logout(); }},
    {"CloudNetPDSBase::getPersonalDisk", [](C, P p, F) { return p.getPersonalDisk(TestAccount, "domain"); }},
    {"CloudNetPDSBase::getGetAImouseStatus",
     [](C, P p, F) { int status = 0; return qint64(p.getGetAImouseStatus(TestAccount, "domain", status)); }},
    {"syncCheckExits", [](C, P p, F) { return askForName(p); }},
    {"CloudPDSNet::getBatchDownloadFileUrls",
     [](C, P p, F f) {
         CloudNetPDSBase::FileList found, failed;
         const qint64 code = p.getBatchDownloadFileUrls({f.node}, found, failed);
         EXPECT_TRUE(found.isEmpty());
         return code;
     }},
    {"CloudPDSNet::getDownloadFilePDSUrl",
     [](C, P p, F) { CloudNetDownloadPDSResponse r; return p.getDownloadFilePDSUrl({-1, "file", {}}, r); }},
    {"CloudPDSNet::getDownloadFilePDSUrl(revision)",
     [](C, P p, F) { CloudNetDownloadPDSResponse r; return p.getDownloadFilePDSUrl({-1, "file", "revision"}, r); }},
    {"CloudPDSNet::batchGetDownloadUrl",
     [](C, P p, F f) { CloudNetPDSBase::FileList nodes; return p.batchGetDownloadUrl(f.listing, nodes, f.text); }},
    {"CloudPDSNet::batchTrash", [](C, P p, F f) { return p.batchTrash({}, f.text); }},
    {"CloudPDSNet::batchRestore", [](C, P p, F f) { return p.batchRestore({}, f.text); }},
    {"CloudPDSNet::batchDelete", [](C, P p, F f) { return p.batchDelete({}, f.text); }},
    {"CloudPDSNet::recyclebinClear", [](C, P p, F f) { return p.recyclebinClear({}, f.text); }},
    {"CloudPDSNet::batchMove", [](C, P p, F f) { return p.batchMove({}, f.text); }},
    {"CloudPDSNet::EnterRecycleBin", [](C, P p, F) { return p.EnterRecycleBin(); }},
    {"CloudPDSNet::createCatalog", [](C, P p, F f) { return p.createCatalog(f.folder, f.answer, true); }},
    {"CloudPDSNet::createVideoCaptureCatalog", [](C, P p, F f) { return p.createVideoCaptureCatalog(f.text); }},
    {"CloudPDSNet::checkExits",
     [](C, P p, F) { bool exist = false; return p.checkExits("parent", "name", {}, exist, nullptr, nullptr); }},
    {"CloudPDSNet::getUploadFilePDSUrl", [](C, P p, F f) { return p.getUploadFilePDSUrl(f.upload, f.answer); }},
    {"CloudPDSNet::getUploadFilePDSUrl(group)",
     [](C, P p, F f) { return p.getUploadFilePDSUrl(f.shared(GroupSpace), f.answer); }},
    {"CloudPDSNet::getUploadFilePDSUrl(family)",
     [](C, P p, F f) { return p.getUploadFilePDSUrl(f.shared(FamilySpace), f.answer); }},
    {"CloudPDSNet::uploadBatchCreateFiles", [](C, P p, F f) { return sendBatch(p, f, PersonalSpace, false); }},
    {"CloudPDSNet::uploadBatchCreateFiles(shared)", [](C, P p, F f) { return sendBatch(p, f, GroupSpace, false); }},
    {"CloudPDSNet::batchUploadComplete", [](C, P p, F f) { return sendBatch(p, f, PersonalSpace, true); }},
    {"CloudPDSNet::batchUploadComplete(shared)", [](C, P p, F f) { return sendBatch(p, f, GroupSpace, true); }},
    {"CloudPDSNet::getUploadUrl",
     [](C, P p, F f) { return p.getUploadUrl(f.created, f.text, f.path, 10, int(PersonalSpace), {}); }},
    {"CloudPDSNet::getUploadUrl(shared)",
     [](C, P p, F f) { return p.getUploadUrl(f.created, f.text, f.path, 10, int(GroupSpace), {}); }},
    {"CloudPDSNet::uploadComplete", [](C, P p, F f) { return p.uploadComplete(f.created, PersonalSpace); }},
    {"CloudPDSNet::uploadComplete(shared)", [](C, P p, F f) { return p.uploadComplete(GroupSpace, {}, f.created); }},
    {"CloudPDSNet::getUploadedParts", [](C, P p, F f) { return p.getUploadedParts(f.created, f.found); }},
};

struct Lie {
    const char* what;
    QByteArray words;
    int httpStatus = 200;
};

const QVector<Lie> lies{
    {"nothing at all", ""},
    {"an error page", "<html><body><h1>502 Bad Gateway</h1></body></html>"},
    {"an error page with its status", "<html><body>busy</body></html>", 503},
    {"cut JSON", R"({"code":"0000","data":{"fileId":"a")"},
    {"cut XML", R"(<result resultCode="0"><getDiskResult><catalogList>)"},
    {"another object", R"({"hello":"world"})"},
    {"another document", "<answer resultCode=\"0\"/>"},
    {"a list", "[1,2,3]"},
    {"codes that are no numbers",
     R"({"code":"E-77","resultCode":"E-77","result":{"resultCode":"E-77"},"data":{"fileId":""}})"},
    {"an XML code that is no number", R"(<result resultCode="E-77"/>)"},
    {"a code of another kind", R"({"code":0,"data":null})"},
    {"a refusal", R"({"code":"04009999","resultCode":"9999","message":"no","data":{}})"},
    {"an XML refusal", R"(<result resultCode="9999"/>)"},
};

}  // namespace

TEST(AnswersThatLie, EveryRequestFails) {
    LyingServer server;
    QStringList untried;
    for (const Request* request : Request::all()) {
        if (!cases.count(request->name)) untried << request->name;
    }
    EXPECT_TRUE(untried.isEmpty()) << "no case for " << untried.join(", ").toStdString();

    for (const auto& [name, sendRequest] : cases) {
        for (const Lie& lie : lies) {
            logIn(server.address());
            CloudNet classic(TestAccount);
            CloudPDSNet pds(TestAccount);
            ASSERT_EQ(classic.login(), 0);
            ASSERT_EQ(pds.login(), 0);
            Fixture fixture;
            server.say(lie.words, lie.httpStatus);
            const int before = server.requests;
            EXPECT_NE(sendRequest(classic, pds, fixture), 0) << name << " believes " << lie.what;
            EXPECT_GT(server.requests, before) << name << " sent nothing";
        }
    }
}
