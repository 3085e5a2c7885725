// The exact text of the classic API's requests, because some services read it letter by letter.
#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/patience.h"

namespace {

// Each case adds this by itself, not the loop that compares, because four of the bodies below go
// out without it: getServiceDiskInfo, getContentInfo, getFileVerInfo and mgtFileVer.
const QByteArray Declaration = R"(<?xml version="1.0" encoding="utf-8"?>)";
// Used both in the call of getContentInfo and in the body expected of it, so that the two can't
// drift apart.
const QString Id(32, 'c');

// One call of the client and the request that it must end in. The table in
// EveryBodyIsWhatTheServiceReads holds one for each kind of request, and its loop treats them all
// alike. What differs between requests therefore has to be a member here, or be visible in the
// body.
struct Case {
    // The last part of the request's path. The loop puts "/lanterixApp/devapp/" before it.
    const char* interface;
    QByteArray body;
    // Returns nothing on purpose: the server refuses every request of the table, so the call's own
    // result says nothing about the text that was sent.
    std::function<void(CloudNet&)> send;
    // Decides about one header only. ListedService expects "x-yun-svc-type" to be "2", and a case
    // that leaves this member out expects no such header.
    XYunSvcTypeHeaderEx service = PlainService;
};

// Makes the call for a batch task. The lambda copies its captures, because the lists given to it
// are temporaries that are gone before the loop runs the case. An empty list leaves its whole
// element out: the case with two folders has no contentInfoList, and the case with one file has no
// catalogInfoList.
std::function<void(CloudNet&)> task(int type, const QStringList& catalogs, const QStringList& contents) {
    return [=](CloudNet& client) {
        opCloudContentReq request;
        request.taskType = type;
        // This 1 reaches neither of the two expected bodies. Task type 2 is sent with an
        // actionType of 202, and task type 1 without that element.
        request.actionType = 1;
        request.catalogList = catalogs;
        request.contentList = contents;
        request.destPath = "t";
        QString id;
        client.createAsyncTaks(request, id);
    };
}
// The same search serves getIndividualContent and getIndividualContentFromIngested, so their
// bodies can be compared side by side. Documents is written as content type 4. The first and last
// number aren't set here, yet both bodies carry 1 and 100.
CloudFindContentRequest documents() {
    CloudFindContentRequest request;
    request.contentType = CloudFindContentRequest::Documents;
    // The "<" must arrive as an entity, since this value is written as plain text and not in a
    // CDATA section.
    request.contentSuffix = "a<b";
    request.contentSortType = request.sortDirection = 1;
    request.maxDuration = 60;
    return request;
}

// Four cases use this to show how id, version and current id decide what is asked for. With "a",
// "3" and "b" the request names "b" and version 3. If the id is itself the current one, as with
// "b", "3" and "b", the version becomes -1. Without a current id, "a" and 3 are sent as they are.
// Without a version, "a" is sent with -1.
std::function<void(CloudNet&)> download(const QString& id, const QString& version, const QString& current) {
    return [=](CloudNet& client) {
        CloudNetDownloadRequestParam param;
        param.contentID = id;
        param.version = version;
        param.currentSid = current;
        QString url, cdnUrl;
        client.getDownloadFileUrl(param, url, cdnUrl, {});
    };
}
// Only the id and the version vary between the download cases. The version is text here, so that
// "-1" can be given like any other.
QByteArray downloadBody(const char* id, const char* version) {
    return Declaration + "<downloadRequestV2><downloadRequestReqV2><appName /><msisdn>13812345678</msisdn><contentID>" +
           id + "</contentID><ownerMsisdn /><entryShareCatalogID /><operation>0</operation><fileVersion>" + version +
           "</fileVersion><inline>0</inline><extInfo size=\"1\"><item><key>isReturnCdnDownloadUrl</key>"
           "<value>1</value></item></extInfo></downloadRequestReqV2></downloadRequestV2>";
}

}  // namespace

// Compares requests as the test server received them. The tests start from standardHeaders, change
// what their kind of request does differently, and compare the whole map with headers(). So a
// header too many fails as surely as a missing or altered one.
class ClassicWire : public LyingTest {
protected:
    using Headers = QMap<QByteArray, QByteArray>;

    // What a plain request to the service carries. Names are in lower case, since the maps are
    // compared exactly. Each call builds a new map, which a test may change freely. The
    // authorization is the Base64 form of "pc:", the account, a colon and the token, built from
    // the same constants that the fixture offers.
    static Headers standardHeaders() {
        return {{"accept", "text/html, image/gif, image/jpeg, *; q=.2, */*; q=.2"},
                {"authorization", "Basic " + ("pc:" + Account + ":" + Token).toUtf8().toBase64()},
                {"connection", "keep-alive"},
                {"content-type", "text/xml;UTF-8"},
                {"x-deviceid", "a device id"},
                {"x-deviceinfo", "the device"},
                {"x-mm-source", "the source"},
                {"x-yun-uni", "a domain"},
                {"x-zuzedi-channelsrc", "the channel"}};
    }
    // Returns the latest request's headers, without those that the HTTP client adds.
    Headers headers() const {
        // A copy, so that the removals below don't touch what the server has recorded.
        Headers sent = server.last().headers;
        // The host depends on the server's address and the length follows from the body, which is
        // compared by itself.
        for (const char* own : {"host", "content-length"}) sent.remove(own);
        // Uploads ask for "*" themselves, so that value has to stay visible. Any other value is
        // dropped. If the header is missing, the index operator first inserts an empty entry, and
        // the same line then removes it.
        if (sent["accept-encoding"] != "*") sent.remove("accept-encoding");
        return sent;
    }
};

// Sends every request of the table through one client and compares body, path and headers. The
// comparisons are expectations, not assertions, so one wrong body doesn't hide the cases after it.
TEST_F(ClassicWire, EveryBodyIsWhatTheServiceReads) {
    // The name has an ampersand and blanks, which must stay unescaped inside CDATA. The three
    // bytes give the size 3 and the MD5 digest that both upload bodies contain.
    const QString path = put("a & b.txt", "abc");
    {
        // The inner block closes the file before any request is made, so the upload reads it with
        // its time already set.
        QFile file(path);
        // Qt sets a file's time only while the file is open. ReadWrite keeps the content, whereas
        // WriteOnly alone would empty the file and change its size and digest.
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        // The 890 milliseconds show that the time is cut and not rounded: the upload's modifyTime
        // must be 20210304170607, not one that ends in 08.
        ASSERT_TRUE(file.setFileTime(QDateTime({2021, 3, 4}, {17, 6, 7, 890}), QFileDevice::FileModificationTime));
    }
    // Takes the results of createCatalog and createDir. Their lambdas hold it by reference, as
    // others hold the path, so both must live until the loop has ended. Nobody reads it.
    QSharedPointer<CloudFolder> folder;
    // The element names and the blanks in these texts, as in "length = ", are compared letter by
    // letter. Tidying one, or respelling a name such as comlexFlag or vaule, changes what the test
    // demands of the client.
    const Case cases[] = {
        {"IUser", Declaration + "<getDiskInfo><MSISDN>13812345678</MSISDN></getDiskInfo>",
         [](CloudNet& client) {
             CloudDiskInfo info;
             client.getDiskInfo(info);
         }},
        {"IUser", Declaration + "<getUserInfoByMsisdn><MSISDN>13812345678</MSISDN></getUserInfoByMsisdn>",
         [](CloudNet& client) {
             qint64 state = 0;
             client.isServiceOpen(state);
         }},
        {"IUser", "<getServiceDiskInfo>as it came</getServiceDiskInfo>",
         [](CloudNet& client) { client.getPersonalDisk("<getServiceDiskInfo>as it came</getServiceDiskInfo>"); }},
        {"ICatalog",
         Declaration + "<getDisk><MSISDN>13812345678</MSISDN><catalogID>c&amp;</catalogID><entryShareCatalogID>"
                       "</entryShareCatalogID><filterType>1</filterType><catalogSortType>2</"
                       "catalogSortType><contentType>3"
                       "</contentType><contentSortType>4</contentSortType><sortDirection>5</"
                       "sortDirection><startNumber>6"
                       "</startNumber><endNumber>7</endNumber><channelList></channelList><catalogType>8</catalogType>"
                       "<path>p/&lt;q</path><auditFilterFlag>2</auditFilterFlag><contentSuffix></contentSuffix></"
                       "getDisk>",
         [](CloudNet& client) {
             CloudNetBase::FileList nodes;
             // From filterType to catalogType the numbers run from 1 to 8, so two exchanged fields
             // would show. The ampersand in the id and the "<" in the path must come out as
             // entities. The null pointer means that no total is asked for.
             client.getDisk(listing("c&", "p/<q"), nodes, nullptr);
         }},
        {"ICatalog",
         Declaration + "<createCatalogExt><createCatalogExtReq><parentCatalogID>p</"
                       "parentCatalogID><newCatalogName><![CDATA["
                       "a <&> b]]></newCatalogName><ownerMSISDN>13812345678</ownerMSISDN><catalogType>1</catalogType>"
                       "<manualRename>2</manualRename></createCatalogExtReq></createCatalogExt>",
         [&](CloudNet& client) {
             opCloudContentReq request;
             request.parentCatalogID = "p";
             // Unlike ids and paths, names travel in a CDATA section, so these characters appear
             // in the body just as they stand here.
             request.newCatalogName = "a <&> b";
             request.catalogType = 1;
             // Differs from the catalog type above, so an exchange of the two would be noticed.
             // The case after this one, createDir, must send 0 for both.
             request.manualRename = 2;
             client.createCatalog(request, folder);
         }},
        {"ICatalog",
         Declaration + "<createCatalogExt><createCatalogExtReq><parentCatalogID>p</"
                       "parentCatalogID><newCatalogName><![CDATA["
                       "n]]></newCatalogName><ownerMSISDN>13812345678</ownerMSISDN><catalogType>0</catalogType>"
                       "<manualRename>0</manualRename></createCatalogExtReq></createCatalogExt>",
         [&](CloudNet& client) { client.createDir("n", "p", folder); }},
        {"ICatalog",
         Declaration + "<updateCatalogInfo><MSISDN>13812345678</MSISDN><catalogID>c</catalogID><catalogName>"
                       "<![CDATA[n]]></catalogName><catalogType>0</catalogType></updateCatalogInfo>",
         [](CloudNet& client) { client.renameDir("c", "n"); }},
        {"ICatalog",
         Declaration + "<mgtVirDirInfo><mgtVirDirInfoReq><account>13812345678</"
                       "account><virCatalogID>00019700101000000054"
                       "</virCatalogID><catalogIDList "
                       "length=\"1\"><catalogID>c</catalogID></catalogIDList><contentIDList "
                       "length=\"0\" /><opr>2</opr></mgtVirDirInfoReq></mgtVirDirInfo>",
         [](CloudNet& client) { client.deleteDir("c"); }},
        {"ICatalog",
         Declaration + "<moveContentCatalog><MSISDN>13812345678</MSISDN><contentInfoList "
                       "length=\"2\"><ID>f1</ID><ID>f2</ID>"
                       "</contentInfoList><catalogInfoList length=\"1\"><ID>c</ID></catalogInfoList><newCatalogID>t"
                       "</newCatalogID></moveContentCatalog>",
         [](CloudNet& client) {
             // Folders come first in the call but last in the body. Two files and one folder make
             // it visible if the lists were exchanged or a length were counted wrongly.
             client.move({"c"}, {"f1", "f2"}, "t");
         }},
        {"IContent",
         Declaration + "<updateContentInfo><MSISDN>13812345678</MSISDN><contentID>f</contentID><contentName>"
                       "<![CDATA[n]]></contentName></updateContentInfo>",
         [](CloudNet& client) { client.renameContent("f", "n"); }},
        {"IContent",
         "<getContentInfo><contentID>" + Id.toLatin1() +
             "</contentID><entryShareCatalogID></entryShareCatalogID><ownerMSISDN>13812345678</"
             "ownerMSISDN><path>"
             "</path></getContentInfo>",
         [](CloudNet& client) {
             // The object exists before the call, which gets it to fill. Its content is not
             // compared, as the server only refuses.
             auto file = QSharedPointer<CloudFile>::create();
             client.getContentInfo(Id, file);
         }},
        {"IUploadAndDownload",
         Declaration + "<pcUploadFileRequest><ownerMSISDN>13812345678</ownerMSISDN><fileCount>1</fileCount><totalSize>3"
                       "</totalSize><uploadContentList length=\"1\"><uploadContentInfo><contentName><![CDATA[a & "
                       "b.txt]]>"
                       "</contentName><contentSize>3</contentSize><contentDesc></contentDesc><contentTAGList></"
                       "contentTAGList>"
                       "<comlexFlag>0</comlexFlag><comlexCID></comlexCID><resCID length=\"0\"></resCID><digest>"
                       "900150983CD24FB0D6963F7D28E17F72</digest><extInfo "
                       "length=\"1\"><entry><key>modifyTime</key><vaule>"
                       "20210304170607</vaule></entry></extInfo></uploadContentInfo></"
                       "uploadContentList><newCatalogName>"
                       "</newCatalogName><parentCatalogID>p</parentCatalogID><operation>0</operation><path></path>"
                       "<manualRename>2</manualRename></pcUploadFileRequest>",
         [&](CloudNet& client) {
             CloudNetUploadRequestParam param;
             param.folderID = "p";
             // The name, size, digest and modification time in the expected body all come from
             // this file. None of them is given in the parameters.
             param.localPath = path;
             param.manualRename = 2;
             CloudNetUploadResponse response;
             client.getUploadFileUrl(param, response, {}, {});
         }},
        {"IUploadAndDownload", downloadBody("b", "3"), download("a", "3", "b")},
        {"IUploadAndDownload", downloadBody("b", "-1"), download("b", "3", "b")},
        {"IUploadAndDownload", downloadBody("a", "3"), download("a", "3", "")},
        {"IUploadAndDownload", downloadBody("a", "-1"), download("a", "", "b")},
        {"IUploadAndDownload",
         Declaration + "<syncUploadTaskInfo><account>13812345678</account><taskList length = "
                       "\"1\"><liteTaskInfo><taskID>t"
                       "</taskID><contentID>f</contentID></liteTaskInfo></taskList></syncUploadTaskInfo>",
         [](CloudNet& client) {
             const auto file = QSharedPointer<CloudFile>::create();
             // The request needs both ids of the file: this one becomes taskID and the sid becomes
             // contentID.
             file->settaskId("t");
             file->setsid("f");
             QSharedPointer<CloudNetUploadInfo> info;
             client.getSyncUploadTaskInfo(file, info);
         }},
        {"IUploadAndDownload", Declaration + "<qryUploadTaskInfo><msisdn>13812345678</msisdn></qryUploadTaskInfo>",
         [](CloudNet& client) {
             QVector<CloudNetUploadInfo> tasks;
             client.qryUploadTaskInfo(tasks);
         }},
        {"IUploadAndDownload",
         Declaration + "<delUploadTask><account>13812345678</account><taskID>t</taskID></delUploadTask>",
         [](CloudNet& client) { client.delUploadtask("t"); }},
        {"IBatchOprTask",
         Declaration + "<createBatchOprTask><createBatchOprTaskReq><msisdn>13812345678</msisdn><taskType>2</taskType>"
                       "<moduleType>3</moduleType><actionType>202</actionType><taskInfo><catalogInfoList length=\"2\">"
                       "<catalogInfo>c&amp;1</catalogInfo><catalogInfo>c2</catalogInfo></"
                       "catalogInfoList><newCatalogID>t"
                       "</newCatalogID></taskInfo></createBatchOprTaskReq></createBatchOprTask>",
         task(2, {"c&1", "c2"}, {})},
        {"IBatchOprTask",
         Declaration + "<createBatchOprTask><createBatchOprTaskReq><msisdn>13812345678</msisdn><taskType>1</taskType>"
                       "<moduleType>3</moduleType><taskInfo><contentInfoList length=\"1\"><contentInfo>f</contentInfo>"
                       "</contentInfoList><newCatalogID>t</newCatalogID></taskInfo></createBatchOprTaskReq>"
                       "</createBatchOprTask>",
         task(1, {}, {"f"})},
        {"IBatchOprTask",
         Declaration + "<queryBatchOprTaskDetailV3><queryBatchOprTaskDetailReq><msisdn>13812345678</msisdn><taskID>t"
                       "</taskID></queryBatchOprTaskDetailReq></queryBatchOprTaskDetailV3>",
         [](CloudNet& client) {
             AsyncTaskInfo info;
             client.queryAsyncTask("t", info, {});
         }},
        {"IContent",
         "<getFileVerInfo><getFileVerInfoReq><contentID>f</contentID><account>13812345678</account><path>p/f"
         "</path></getFileVerInfoReq></getFileVerInfo>",
         [](CloudNet& client) {
             QVector<CloudFile> versions;
             // One of the two calls marked as ListedService, together with mgtFileVer. Both also
             // give the file's path besides its id.
             client.getFileVerInfo("f", "p/f", versions);
         },
         ListedService},
        {"IContent",
         "<mgtFileVer><mgtFileVerReq><liteFileVerInfoList length = \"1\"><liteFileVerInfo><contentID>f"
         "</contentID><fileVersion>3</fileVersion><path>p/f</path></liteFileVerInfo></liteFileVerInfoList>"
         "<account>13812345678</account><opr>1</opr></mgtFileVerReq></mgtFileVer>",
         [](CloudNet& client) { client.mgtFileVer("f", "p/f", "3"); }, ListedService},
        {"ICatalog",
         Declaration + "<createCatalogExt><createCatalogExtReq><parentCatalogID>00019700101000000001</parentCatalogID>"
                       "<newCatalogName><![CDATA[from video capture]]></newCatalogName><ownerMSISDN>13812345678"
                       "</ownerMSISDN><catalogType>3</catalogType><manualRename>2</manualRename></createCatalogExtReq>"
                       "</createCatalogExt>",
         [](CloudNet& client) {
             QString id;
             // The caller only offers a place for the id. The parent folder, the name, the type 3
             // and the renaming mode 2 in the body are the client's own.
             client.createVideoCaptureCatalog(id);
         }},
        {"IUploadAndDownload",
         Declaration + "<pcUploadFileRequest><ownerMSISDN>13812345678</ownerMSISDN><fileCount>1</fileCount><totalSize>3"
                       "</totalSize><uploadContentList length=\"1\"><uploadContentInfo><contentName><![CDATA[a & "
                       "b.txt]]>"
                       "</contentName><contentSize>3</contentSize><contentDesc></contentDesc><contentTAGList>"
                       "</contentTAGList><comlexFlag>0</comlexFlag><comlexCID></comlexCID><resCID "
                       "length=\"0\"></resCID>"
                       "<digest>900150983CD24FB0D6963F7D28E17F72</digest></uploadContentInfo></uploadContentList>"
                       "<newCatalogName></newCatalogName><parentCatalogID>p</parentCatalogID><operation>0</operation>"
                       "<path></path><manualRename>2</manualRename></pcUploadFileRequest>",
         [&](CloudNet& client) {
             CloudNetUploadResponse response;
             // The same file as in the upload above, but this body must have no extInfo, so the
             // modification time isn't told. The renaming mode 2 is sent although nobody sets it
             // here.
             client.uploadCaptureVideo("p", path, response);
         }},
        {"IContent",
         Declaration + "<getIndividualContentAsync><getIndividualContentReq><MSISDN>13812345678</MSISDN><contentType>4"
                       "</contentType><contentSuffix>a&lt;b</contentSuffix><contentSortType>1</contentSortType>"
                       "<sortDirection>1</sortDirection><startNumber>1</startNumber><endNumber>100</endNumber>"
                       "<maxDuration>60</maxDuration><isForceRefresh>0</isForceRefresh></getIndividualContentReq>"
                       "</getIndividualContentAsync>",
         [](CloudNet& client) {
             QVector<CloudFile2> files;
             qint64 end = 0;
             bool finish = false;
             // Only the last request is compared. It has isForceRefresh=0, unlike the first one.
             client.getIndividualContent(documents(), files, end, finish, true);
         }},
        {"IIngested",
         Declaration + "<getTimeLineContent><getTimeLineContentReq><MSISDN>13812345678</MSISDN><contentType>4"
                       "</contentType><contentSuffix>a&lt;b</contentSuffix><contentSortType>1</contentSortType>"
                       "<sortDirection>1</sortDirection><startNumber>1</startNumber><endNumber>100</endNumber>"
                       "<maxDuration>60</maxDuration></getTimeLineContentReq></getTimeLineContent>",
         [](CloudNet& client) {
             QVector<CloudFile2> files;
             qint64 end = 0;
             bool finish = false;
             // The same search as in the case before, sent to another interface and without
             // isForceRefresh.
             client.getIndividualContentFromIngested(documents(), files, end, finish);
         }},
    };
    CloudNet client = loggedIn<CloudNet>();
    // One refusal answers every case. That is enough, because only the requests are looked at. It
    // must be set before the loop sends the first of them.
    server.say(R"(<result resultCode="9"/>)");
    for (const Case& request : cases) {
        request.send(client);
        // Taken right after the call, because the next case replaces it. Where a call sends
        // several requests, only its final one is seen here.
        const auto sent = server.last();
        // As standard strings, so that a failure prints both texts in readable form.
        EXPECT_EQ(sent.body.toStdString(), request.body.toStdString());
        EXPECT_EQ(sent.target, "/lanterixApp/devapp/" + QByteArray(request.interface));
        // Built anew for each case, because the two lines below may add headers that the next case
        // must not inherit.
        Headers expected = standardHeaders();
        if (request.service == ListedService) expected["x-yun-svc-type"] = "2";
        // Goes by the body and not by a member of the case. It holds for the two requests that ask
        // for an upload address, getUploadFileUrl and uploadCaptureVideo.
        if (sent.body.contains("<pcUploadFileRequest>")) expected["x-zuzedi-uploadsrc"] = "1";
        // The headers don't tell which request they belong to, so the body is printed as the name
        // of the failed case.
        EXPECT_EQ(headers(), expected) << request.body.toStdString();
    }
}

// Follows file bytes through a download, a slice and an upload. A single map of expected headers
// is carried from step to step, and each step changes only what differs from the one before.
// Moving a step therefore means redoing the changes to the map.
TEST_F(ClassicWire, FileBytesTravelWithTheirRange) {
    CloudNet client = loggedIn<CloudNet>();
    QFile target(dir.filePath("target"));
    ASSERT_TRUE(target.open(QIODevice::ReadWrite));
    Headers expected = standardHeaders();
    expected["content-type"] = "application/octet-stream";
    expected["accept"] = "*/*";
    expected["x-zuzedi-channelsrc"] = "the channel of transfers";
    // Transfers send no such header themselves, in contrast to the requests of the table above.
    expected.remove("connection");
    // Both ends of a range count, so 0 to 2 means three bytes, just as many as the "abc" that the
    // server gives. Downloads state the range in two headers.
    expected["range"] = expected["x-range"] = "bytes=0-2";
    server.say("abc");
    EXPECT_EQ(client.downloadEx(server.address() + "/f", 0, 2, target, true, {}, false, {}), 0);
    EXPECT_EQ(headers(), expected);
    QVector<DownloadBufferInfo> pieces;
    // Drops the bytes, since this step is about the headers and the result code.
    const auto ignore = [](char*, qint64, qint64, qint64) {};
    EXPECT_EQ(client.slicedownload(server.address() + "/f", 0, 2, pieces, ignore, {}), 0);
    // The slice must go out without the account's token. Everything else stays as in the download.
    expected.remove("authorization");
    EXPECT_EQ(headers(), expected) << "a slice's address is signed";

    CloudNetUploadFileRequest upload;
    upload.url = server.address() + "/f";
    upload.taskID = "task";
    upload.totalSize = 5;
    // Starting at 2 with a total of 5 leaves the bytes 2, 3 and 4. Hence the range "bytes=2-4",
    // whose end is the total less one, and a body of three bytes.
    upload.pos = 2;
    // Has to be put back, because the step for the slice removed it.
    expected["authorization"] = standardHeaders()["authorization"];
    // An upload states its range only once.
    expected.remove("x-range");
    expected["accept-encoding"] = "*";
    expected["range"] = "bytes=2-4";
    // The size of the whole file, not of the three bytes in this request.
    expected["contentsize"] = "5";
    expected["uploadtaskid"] = "task";
    expected["x-zuzedi-uploadsrc"] = "1";
    // Each digit equals its own offset, so the body "234" proves that sending began at byte 2.
    const QString path = put("up", "01234");
    // How the code in the answer and the HTTP status make the result. A code other than 0 counts
    // even with status 400, so 9149 comes back both times. A code of 0 doesn't outweigh status
    // 500, which gives 1. A code that stands in an attribute and not in an element isn't accepted
    // here, so that answer gives 1 as well.
    const struct {
        const char* answer;
        int status;
        qint64 result;
    } answers[] = {{"<result><resultCode>0</resultCode></result>", 200, 0},
                   {"<result><resultCode>9149</resultCode></result>", 200, 9149},
                   {"<result><resultCode>9149</resultCode></result>", 400, 9149},
                   {"<result><resultCode>0</resultCode></result>", 500, 1},
                   {R"(<result resultCode="0"/>)", 200, 1}};
    for (const auto& answer : answers) {
        server.say(answer.answer, answer.status);
        // The same request object serves all five answers, so each of them must lead to the same
        // bytes and headers again.
        EXPECT_EQ(client.uploadEx(path, upload, {}, true), answer.result) << answer.answer << answer.status;
        EXPECT_EQ(server.last().body, "234");
        EXPECT_EQ(headers(), expected);
    }
}

// Gives the client full answers and checks that each value lands in its own member. Nearly all
// values within an answer differ, so that an exchange would be noticed.
TEST_F(ClassicWire, EveryFactOfAnAnswerArrives) {
    CloudNet client = loggedIn<CloudNet>();
    // Holds two folders and two files, of which one each is kept. The folder that has nothing but
    // an id and the file with a size of -1 are left out. The kept file gives its id as proxyID.
    server.say(R"(<result resultCode="0"><getDiskResult><nodeCount>7</nodeCount><catalogList>
<catalogInfo><catalogID>c</catalogID><catalogName><![CDATA[a <&> b]]></catalogName><parentCatalogID>p</parentCatalogID>
<catalogType>3</catalogType><createTime>20210304170607</createTime><updateTime>20220304170607</updateTime>
<isFixedDir>1</isFixedDir></catalogInfo>
<catalogInfo><catalogID>no parent</catalogID></catalogInfo></catalogList><contentList>
<contentInfo><proxyID>f</proxyID><contentName>n</contentName><parentCatalogId>p</parentCatalogId>
<contentSize>5000000000</contentSize><digest>D</digest><uploadTime>20210304170607</uploadTime>
<updateTime>20220304170607</updateTime><thumbnailURL>1</thumbnailURL><bigthumbnailURL>2</bigthumbnailURL>
<presentURL>3</presentURL><presentLURL>4</presentLURL><presentHURL>5</presentHURL></contentInfo>
<contentInfo><contentID>x</contentID><parentCatalogId>p</parentCatalogId><contentSize>-1</contentSize></contentInfo>
</contentList></getDiskResult></result>)");
    // A year apart, so creation and update can't be confused. For a file the creation time is read
    // from uploadTime.
    const QDateTime created({2021, 3, 4}, {17, 6, 7}), updated({2022, 3, 4}, {17, 6, 7});
    CloudContentReqBase listing;
    listing.catalogID = "c";
    CloudNetBase::FileList nodes;
    int total = 0;
    EXPECT_EQ(client.getDisk(listing, nodes, &total), CloudNetBase::MorePages);
    // The total is the answer's nodeCount, not the number of nodes that were kept.
    EXPECT_EQ(total, 7);
    // An assertion, because the lines below index both nodes and would read past the end of a
    // shorter list.
    ASSERT_EQ(nodes.size(), 2);
    // The cast gives null for a node of another kind, and the assertion below stops the test
    // before such a pointer is used. It also fixes the order: folders before files.
    const auto folder = nodes[0].dynamicCast<CloudFolder>();
    const auto file = nodes[1].dynamicCast<CloudFile>();
    ASSERT_TRUE(folder && file);
    EXPECT_EQ(QStringList({folder->getsid(), folder->getname(), folder->getpsid()}),
              QStringList({"c", "a <&> b", "p"}));
    // Checks two values at once: type 3 and the fixed mark 1 make 31.
    EXPECT_EQ(folder->catalogType * 10 + folder->isFixedDir, 31);
    EXPECT_EQ(QStringList({file->getsid(), file->getname(), file->getpsid(), file->getMD5(), file->getthumbnailUrl(),
                           file->getbigThumbnailUrl(), file->getpresentUrl(), file->getpresentLUrl(),
                           file->getpresentHUrl()}),
              QStringList({"f", "n", "p", "D", "1", "2", "3", "4", "5"}));
    // More than 32 bits can hold, so a narrower type on the way would change it.
    EXPECT_EQ(file->size, 5000000000);
    for (const auto& node : nodes) {
        EXPECT_EQ(node->getcreateTime(), created);
        EXPECT_EQ(node->getupdateTime(), updated);
    }

    // The two tasks use different names for the same facts: url and uploadURL, ctnID and
    // contentID, ctnName and fName, recvSize and pgs. Both forms must fill the same members.
    server.say(
        R"(<result resultCode="0"><array><uploadInfo><taskID>t</taskID><url>u</url><ctnInfo><uploadCtnInfo>
<ctnID>c</ctnID><ctnName>n</ctnName><ctnSize>9</ctnSize><status>1</status><recvSize>many</recvSize>
<timeStamp>20210304170607</timeStamp><origin>2</origin><phyfileId>p</phyfileId></uploadCtnInfo></ctnInfo></uploadInfo>
<other><taskID>t2</taskID><uploadURL>u2</uploadURL><fileUploadInfos><f><contentID>c2</contentID><fName>n2</fName>
<pgs>4</pgs></f></fileUploadInfos></other></array></result>)");
    QVector<CloudNetUploadInfo> tasks;
    EXPECT_EQ(client.qryUploadTaskInfo(tasks), 0);
    ASSERT_EQ(tasks.size(), 2);
    EXPECT_EQ(QStringList({tasks[0].taskID, tasks[0].url, tasks[0].contentID, tasks[0].contentName, tasks[0].phyfileId,
                           tasks[1].taskID, tasks[1].url, tasks[1].contentID, tasks[1].contentName}),
              QStringList({"t", "u", "c", "n", "p", "t2", "u2", "c2", "n2"}));
    // The received size "many" is no number and becomes -1, not 0, which would look like an upload
    // that has just begun. The second task's 4 comes from pgs.
    EXPECT_EQ(
        QVector<qint64>({tasks[0].contentSize, tasks[0].status, tasks[0].recvSize, tasks[0].origin, tasks[1].recvSize}),
        QVector<qint64>({9, 1, -1, 2, 4}));
    EXPECT_EQ(tasks[0].timeStamp, created);

    QString url, cdnUrl;
    // The key and its String share an entry, and this makes "near" the CDN address. The blank
    // between the two elements must not matter.
    server.say(R"(<result resultCode="0"><a><downloadURL>main</downloadURL></a><extInfo><entry>
<key>cdnDownloadUrl</key> <String>near</String></entry></extInfo></result>)");
    EXPECT_EQ(client.getDownloadFileUrl({}, url, cdnUrl, {}), 0);
    EXPECT_EQ(url + " " + cdnUrl, "main near");
    server.say(R"(<result resultCode="0"><entry><key>cdnDownloadUrl</key></entry><String>main</String></result>)");
    EXPECT_EQ(client.getDownloadFileUrl({}, url, cdnUrl, {}), 0);
    // This time the String stands outside the entry with the key, so it isn't the CDN address. The
    // "near" left from the call before has to be cleared, hence nothing after the blank.
    EXPECT_EQ(url + " " + cdnUrl, "main ");

    // Starts at 3, so that the 0 expected below can only come from the call. The answer reports
    // success but says nothing about a membership, and that must count as none.
    int vip = 3;
    server.say(R"({"code":200,"data":{"userId":"who pays no more"}})");
    EXPECT_FALSE(client.queryCalendarVIP(vip));
    EXPECT_EQ(vip, 0);
}

// A document may hold several result codes. The refusal must win whether it is the inner or the
// outer one, and an element without a code changes nothing.
TEST_F(ClassicWire, AnAnswerThatSaysYesAndNoIsARefusal) {
    CloudNet client = loggedIn<CloudNet>();
    for (const char* codes : {R"(<result resultCode="0"><a><result resultCode="9999"/></a><result/></result>)",
                              R"(<result resultCode="9999"><result resultCode="0"/></result>)"}) {
        server.say(codes);
        EXPECT_EQ(client.deleteDir("id"), 9999) << codes;
    }
}

// The first answer can't be read, because its number of entries is no number. So its "isCompleted" must not end the
// list.
TEST_F(ClassicWire, AListDoesntEndByAnAnswerThatCouldntBeRead) {
    CloudNet client = loggedIn<CloudNet>();
    server.sayBy([this](const LyingServer::Request&) -> QByteArray {
        // The counter already includes the request being answered, so 1 means the first. Later
        // answers are readable and empty.
        const QByteArray facts = server.requests == 1 ? "<isCompleted>1</isCompleted><nodeCount>many</nodeCount>" : "";
        return R"(<result resultCode="0"><getDiskResult>)" + facts + "</getDiskResult></result>";
    });
    // Must come after the login and before getDisk, so that the first request counted is the first
    // one for the list.
    server.requests = 0;
    const Patience patience([] { return false; });
    CloudContentReqBase folder;
    folder.catalogID = "c";
    CloudNetBase::FileList nodes;
    EXPECT_EQ(client.getDisk(folder, nodes, nullptr), CloudNetBase::MorePages);
    // The unreadable answer is asked for once more, and the second answer settles the result. It
    // has no isCompleted, so MorePages is right only if the first one's was forgotten.
    EXPECT_EQ(server.requests, 2);
}

// A reader that calls itself for each level would run out of stack here. The client has to report
// the answer as unusable instead.
TEST_F(ClassicWire, ADocumentWithoutABottomBringsNobodyDown) {
    CloudNet client = loggedIn<CloudNet>();
    constexpr int Depth = 300000;
    // Every element is closed and the code is 0, so nothing but the depth can be the reason for
    // the refusal.
    server.say(QByteArray(R"(<result resultCode="0">)") + QByteArray("<a>").repeated(Depth) +
               QByteArray("</a>").repeated(Depth) + "</result>");
    EXPECT_EQ(client.deleteDir("id"), net::Unusable);
}
