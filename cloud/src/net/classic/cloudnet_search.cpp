// Finds the files of one category. Each call gets one page; the caller keeps the position between the calls.
#include <QJsonDocument>

#include "account/accountnetconfig.h"
#include "base/log.h"
#include "base/text/convert.h"
#include "net/classic/cloudnet.h"
#include "net/classic/xmlbody.h"
#include "net/pds/answers.h"
#include "xmlrequests.h"

namespace {

using classic::ContentPath;
using classic::xmlRequest;
using Login = Request::Login;
using Find = CloudFindContentRequest;

constexpr int Tries = 3;
constexpr int PauseMs = 1000;
constexpr int RoundsUntilReady = 3;
constexpr int LongestWaitSeconds = 10;
constexpr int SearchPageSize = 100;
constexpr int TestService = 22;

const Request Category = xmlRequest("CloudNet::getIndividualContent", ContentPath, Login::Anyone)
                             .attempts(Tries, PauseMs)
                             .pauseForTransportOnly();
const Request Timeline =
    xmlRequest("CloudNet::getIndividualContentFromIngested", "/lanterixApp/devapp/IIngested", Login::Anyone)
        .attempts(Tries, PauseMs)
        .pauseForTransportOnly();
const Request Search = Request("CloudNet::getIndividualContentByES", "/ownCloud/v1.0/stdFile")
                           .headers(Request::HeaderSet::LoginOnly)
                           .envelope(Request::Envelope::SuccessFlag)
                           .login(Login::Anyone)
                           .attempts(Tries, PauseMs)
                           .pauseForTransportOnly();

// ---- bodies of the requests ----

// Swaps the types 4 and 5: documents are 5 for the host (Find::Documents), but 4 in the XML interfaces.
int classicType(int contentType) { return contentType == 4 ? 5 : contentType == 5 ? 4 : contentType; }

void addSearch(XmlBody& body, const QString& account, const Find& request) {
    body.text("MSISDN", account)
        .text("contentType", classicType(request.contentType))
        .text("contentSuffix", request.contentSuffix)
        .text("contentSortType", request.contentSortType)
        .text("sortDirection", request.sortDirection)
        .text("startNumber", request.startNumber)
        .text("endNumber", request.endNumber);
    if (request.minDuration > 0) body.text("minDuration", request.minDuration);
    if (request.maxDuration > 0) body.text("maxDuration", request.maxDuration);
}

QByteArray categoryBody(const QString& account, const Find& request, bool forceRefresh) {
    XmlBody body("getIndividualContentAsync");
    addSearch(body.open("getIndividualContentReq"), account, request);
    return body.text("isForceRefresh", forceRefresh ? 1 : 0).bytes();
}

QJsonArray positionIn(const QString& sortValues) { return QJsonDocument::fromJson(sortValues.toUtf8()).array(); }

QJsonObject searchBody(const QString& account, const Find& request) {
    static const QMap<int, QString> sortFields{{0, "updTm"}, {1, "contName.keyword"}, {5, "shotTm"}, {6, "shotTm"}};
    QJsonObject body{{"account", account}, {"pageSize", SearchPageSize}};
    const int type = request.contentType == 4 ? 0 : request.contentType;
    if (type >= 0) body["types"] = QJsonArray{type};
    if (!request.contentSuffix.isEmpty()) body["suffixes"] = QJsonArray{request.contentSuffix};
    QJsonArray sorts;
    for (const int key : {request.contentSortType, request.secondSortType}) {
        if (request.sortDirection >= 0 && sortFields.contains(key))
            sorts += QJsonObject{{"sortFiled", sortFields[key]}, {"sortDirection", request.sortDirection}};
    }
    if (!sorts.isEmpty()) body["sorts"] = sorts;
    const QJsonArray position = positionIn(request.sortValues);
    if (!position.isEmpty()) body["sortValues"] = position;
    return body;
}

// ---- files in the answers ----

struct TextField {
    QString CloudFile2::*member;
    const char* element;  // in XML answers
    const char* key;      // in answers of the search service; null if they don't have it
};
const TextField textFields[] = {
    {&CloudFile2::contentID, "contentID", "contID"},
    {&CloudFile2::parentCatalogID, "parentCatalogId", "parentCatalogID"},
    {&CloudFile2::contentName, "contentName", "contName"},
    {&CloudFile2::contentSuffix, "contentSuffix", "contSuffix"},
    {&CloudFile2::thumbnailURL, "thumbnailURL", "thumbnailURL"},
    {&CloudFile2::midthumbnailURL, "midthumbnailURL", "midthumbnailURL"},
    {&CloudFile2::bigthumbnailURL, "bigthumbnailURL", "bigthumbnailURL"},
    {&CloudFile2::presentURL, "presentURL", "presentURL"},
    {&CloudFile2::presentLURL, "presentLURL", "presentLURL"},
    {&CloudFile2::presentHURL, "presentHURL", "presentHURL"},
    {&CloudFile2::digest, "digest", nullptr},
    {&CloudFile2::path, "path", "path"},
    {&CloudFile2::modifier, "modifier", nullptr},
    {&CloudFile2::owner, "owner", "uploaderAccount"},
};

QDateTime timeOf(const QString& text, const QString& otherwise = {}) {
    return fromCompactString(text.isEmpty() ? otherwise : text);
}

qint64 durationIn(const QDomElement& extInfo) {
    qint64 duration = 0;
    const QDomNodeList items = extInfo.elementsByTagName("item");
    for (int i = 0; i < items.size(); ++i) {
        const QDomElement item = items.at(i).toElement();
        if (item.firstChildElement("key").text() == "duration")
            duration = item.firstChildElement("value").text().toLongLong();
    }
    return duration;
}

CloudFile2 readFound(const QDomElement& entry, int contentType) {
    const auto text = [&](const char* tag) { return entry.firstChildElement(tag).text(); };
    CloudFile2 file;
    for (const TextField& field : textFields) file.*field.member = text(field.element);
    file.contentType = contentType;
    file.isShared = text("isShared").toInt();
    file.contentSize = text("contentSize").toLongLong();
    file.uploadTime = timeOf(text("uploadTime"));
    file.updateTime = timeOf(text("updateTime"));
    if (contentType == Find::Videos) file.duration = durationIn(entry.firstChildElement("extInfo"));
    if (contentType == Find::Pictures) {
        const QString taken = entry.firstChildElement("exif").firstChildElement("createTime").text();
        file.shootingTime = taken.isEmpty() ? file.uploadTime : timeOf(taken);
    }
    return file;
}

CloudFile2 readFound(const QJsonObject& entry) {
    const auto text = [&](const char* key) { return entry[QLatin1String(key)].toString(); };
    CloudFile2 file;
    for (const TextField& field : textFields)
        if (field.key) file.*field.member = text(field.key);
    file.contentSize = pds::toInt64(entry["contSize"]);
    file.duration = pds::toInt64(entry["duration"]);
    file.uploadTime = timeOf(text("crtTm"), text("updTm"));
    file.updateTime = timeOf(text("updTm"), text("crtTm"));
    file.shootingTime = timeOf(text("shotTm"), text("updTm"));
    return file;
}

// Reads one page. A page that isn't the last must tell where the next one begins. If it doesn't, this is an error,
// because the caller would ask for the same page again and again.
qint64 readPage(const QDomElement& page, int contentType, QVector<CloudFile2>& files, qint64& endNumber, bool& finish) {
    bool isNumber = false;
    const qint64 end = page.firstChildElement("endNumber").text().toLongLong(&isNumber);
    const bool isLast = page.firstChildElement("finish").text().toInt() != 0;
    if (!isNumber && !isLast) return net::Failed;
    endNumber = end;
    finish = isLast;
    const QDomNodeList entries = page.firstChildElement("contentList").elementsByTagName("contentInfo");
    for (int i = 0; i < entries.size(); ++i) files += readFound(entries.at(i).toElement(), contentType);
    return net::Success;
}

}  // namespace

qint64 CloudNet::getIndividualContent(const CloudFindContentRequest& request, QVector<CloudFile2>& files,
                                      qint64& endNumber, bool& finish, bool forceRefresh) {
    for (int roundsLeft = RoundsUntilReady;; --roundsLeft) {
        Call call(categoryBody(ownerName(), request, forceRefresh));
        QString ready;
        const qint64 code = send(
            Category,
            call.afterRefusal(categoryBody(ownerName(), request, false)).reading([&](const Reply& reply) -> qint64 {
                const QDomElement page = reply.xml.documentElement().firstChildElement("getIndividualContentAsyncRsp");
                ready = page.firstChildElement("isReady").text();
                if (page.isNull()) return net::Failed;
                if (ready != "1") return net::Success;
                return readPage(page, request.contentType, files, endNumber, finish);
            }));
        if (code != net::Success || ready == "1") return code;
        if (roundsLeft == 0) break;
        CLOUD_LOG(level::info) << ", getIndividualContent is not ready, gotoTimes = " << roundsLeft;
        bool isNumber = false;
        const int seconds = ready.toInt(&isNumber);
        pause(1000 * (isNumber ? qBound(1, seconds, LongestWaitSeconds) : LongestWaitSeconds));
        forceRefresh = false;
    }
    CLOUD_LOG(level::critical) << " try to getIndividualContent times = 0 was not ready";
    return net::Failed;
}

qint64 CloudNet::getIndividualContentFromIngested(const CloudFindContentRequest& request, QVector<CloudFile2>& files,
                                                  qint64& endNumber, bool& finish) {
    XmlBody body("getTimeLineContent");
    addSearch(body.open("getTimeLineContentReq"), ownerName(), request);
    return send(Timeline, Call(body.bytes()).reading([&](const Reply& reply) {
        const QDomElement page = reply.xml.documentElement().firstChildElement("getTimeLineContentRes");
        return readPage(page, request.contentType, files, endNumber, finish);
    }));
}

qint64 CloudNet::getIndividualContentByES(const CloudFindContentRequest& request, QVector<CloudFile2>& files,
                                          QString& sortValues, bool& finish) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    Call call(searchBody(ownerName(), request));
    call.to(config.environment == TestService ? config.searchTestUrl : config.searchUrl + "/dmvqsearch");
    fillSearchByESHttpHeadEx(call.headers);
    call.headers.remove("Authorization");  // send() adds it for each try, with the current token
    Reply reply;
    if (const qint64 code = send(Search, call, reply)) return code;
    for (const QJsonValue& entry : reply.data["ownCloudStdFileRsps"].toArray()) files += readFound(entry.toObject());
    // If the answer has no position for the next page, this was the last one.
    const QJsonArray position = reply.data["sortValues"].toArray();
    if (!reply.data.isEmpty()) sortValues = QString::fromUtf8(QJsonDocument(position).toJson());
    finish = position.isEmpty();
    return net::Success;
}
