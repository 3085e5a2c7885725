// Requests for all files of one kind, such as pictures, in any folder. The classic API, the search service and the PDS
// API have separate requests for this. One more request returns the addresses for watching a video.
#include <algorithm>

#include "service/api/classic.h"
#include "service/api/endpoints.h"
#include "service/api/files.h"

namespace cloudservice {
namespace {

enum Kind { Other = 0, Picture = 1, Music = 2, Video = 3, Document = 5 };

Kind kindOf(const Node& node) {
    static const QMap<QString, Kind> known{{"jpg", Picture},  {"jpeg", Picture}, {"png", Picture},  {"gif", Picture},
                                           {"mp3", Music},    {"flac", Music},   {"wav", Music},    {"mp4", Video},
                                           {"mov", Video},    {"avi", Video},    {"txt", Document}, {"pdf", Document},
                                           {"doc", Document}, {"docx", Document}};
    return known.value(node.extension().toLower(), Other);
}

// Returns all files of this kind in a space, sorted by name. If a client asks for another order, that is ignored.
QVector<Node> filesOf(const Space& space, Kind kind, const QString& extension = {}) {
    QVector<Node> found;
    for (const Node& node : space.all()) {
        if (!node.isFolder && kindOf(node) == kind && (extension.isEmpty() || node.extension() == extension))
            found += node;
    }
    std::sort(found.begin(), found.end(), [](const Node& a, const Node& b) { return a.name < b.name; });
    return found;
}

// ---- the classic API

// Returns the kind of file that a request asks for. The classic API has other numbers than Kind for documents (4) and
// other files (5).
Kind kindAsked(const XmlCall& call) {
    const qint64 number = call.number("contentType");
    return number == 4 ? Document : number == 5 ? Other : Kind(number);
}

void addPage(XmlCall& call, QDomElement page) {
    requireOwn(call, "MSISDN");
    const QVector<Node> found = filesOf(spaceOf(call), kindAsked(call), call.optional("contentSuffix"));
    const qint64 first = call.number("startNumber"), last = call.number("endNumber");
    refuseIf(first < 1 || last < first, "startNumber and endNumber count from 1");
    QDomElement list = addElement(page, "contentList");
    for (const Node& node : found.mid(int(first) - 1, int(last - first) + 1)) describe(call, list, node);
    list.setAttribute("length", list.childNodes().size());
    addText(page, "endNumber", QString::number(std::min<qint64>(last, found.size())));
    addText(page, "finish", last >= found.size() ? "1" : "0");
}

void timelinePage(XmlCall& call) { addPage(call, addElement(call.result, "getTimeLineContentRes")); }

void categoryPage(XmlCall& call) {
    QDomElement page = addElement(call.result, "getIndividualContentAsyncRsp");
    addText(page, "isReady", "1");
    addPage(call, page);
}

// ---- the search service

QJsonValue search(JsonCall& call) {
    refuseIf(call.text("account") != call.account.name, "the account isn't the login's");
    const Kind kind = Kind(call.list("types").at(0).toInt());
    const QString extension = call.body["suffixes"].toArray().at(0).toString();
    const QVector<Node> found = filesOf(call.backend.spaces.personal(call.account.name), kind, extension);
    const int first = call.body["sortValues"].toArray().at(0).toInt(), size = int(call.number("pageSize"));
    const QString form = "yyyyMMddHHmmss";
    QJsonArray entries;
    for (const Node& node : found.mid(first, size))
        entries += QJsonObject{{"contID", node.id},
                               {"parentCatalogID", toCatalogId(node.parentId)},
                               {"contName", node.name},
                               {"contSuffix", node.extension()},
                               {"contSize", node.size()},
                               {"uploaderAccount", call.account.name},
                               {"crtTm", node.created.toString(form)},
                               {"updTm", node.updated.toString(form)}};
    QJsonArray next;  // stays empty if this is the last page
    if (first + size < found.size()) next += first + size;
    return QJsonObject{{"ownCloudStdFileRsps", entries}, {"sortValues", next}};
}

// ---- the PDS API

QJsonValue page(JsonCall& call, const QVector<Node>& found) {
    const Page page(call, "found-");
    QJsonArray items;
    for (const Node& node : found.mid(page.first, page.size)) items += describe(call, node);
    return QJsonObject{{"items", items}, {"nextPageCursor", page.next(found.size())}};
}

QJsonValue category(JsonCall& call) {
    static const QMap<QString, Kind> kinds{{"audio", Music}, {"video", Video}, {"doc", Document}};
    const QString name = call.list("categoryList").at(0).toString();
    refuseIf(!kinds.contains(name), "there is no such category");
    return page(call, filesOf(spaceOf(call), kinds[name]));
}

QJsonValue timeline(JsonCall& call) {
    refuseIf(call.text("userId") != call.account.details.userDomainId, "userId isn't the login's user");
    return page(call, filesOf(spaceOf(call), Picture));
}

QJsonValue videoPreview(JsonCall& call) {
    const Node node = spaceOf(call).get(call.text("fileId"));
    if (kindOf(node) != Video) throw Refusal{Problem::NotFound, "it is no video"};
    QStringList qualities;
    for (const QJsonValue& quality : call.body["qualityList"].toArray()) qualities += quality.toString();
    if (qualities.isEmpty()) qualities = QStringList{"HD"};
    QJsonArray previews;
    for (const QString& quality : qualities) {
        const QString address = call.backend.downloadAddress(node.content, node.name, call.request.secure, false,
                                                             int(call.number("expireSec")));
        previews += QJsonObject{{"quality", quality}, {"url", address}};
    }
    return QJsonObject{{"previewList", previews}};
}

}  // namespace

void addSearch(Api& api) {
    api.xml("IIngested", "getTimeLineContent", inside("getTimeLineContentReq", timelinePage));
    api.xml("IContent", "getIndividualContentAsync", inside("getIndividualContentReq", categoryPage));
    api.json("/dmvqsearch/ownCloud/v1.0/stdFile", search);
    api.json("/file/search", category);
    api.json("/album/listTimeLineItems", timeline);
    api.json("/timeline/get", timeline);
    api.json("/videoPreview/getPreviewInfo", videoPreview);
}

}  // namespace cloudservice
