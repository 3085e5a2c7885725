#include "net/classic/answers.h"

#include <QXmlStreamReader>

#include "base/log.h"

namespace classic {
namespace {

using Setter = std::function<void(const QString& text)>;
using Fields = QMap<QString, Setter>;

// Hands the text of each child element to the setter of its name.
void readChildren(const QDomElement& parent, const Fields& fields) {
    for (QDomElement child = parent.firstChildElement(); !child.isNull();
         child = child.nextSiblingElement()) {
        const auto field = fields.constFind(child.tagName());
        if (field != fields.constEnd()) (*field)(child.text());
    }
}

QDateTime timeOf(const QString& text) {
    return QDateTime::fromString(text, "yyyyMMddHHmmss");
}

template <class T>
Setter numberInto(T& target, qint64 whenWrong) {
    return [&target, whenWrong](const QString& text) {
        bool isNumber = false;
        const qint64 value = text.toLongLong(&isNumber);
        target = static_cast<T>(isNumber ? value : whenWrong);
    };
}

Setter textInto(QString& target) {
    return [&target](const QString& text) { target = text; };
}

void readEntries(const QDomElement& list, int businessType, CloudNetBase::FileList& nodes) {
    for (QDomElement entry = list.firstChildElement(); !entry.isNull(); entry = entry.nextSiblingElement()) {
        CloudNetBase::FilePtr node;
        if (entry.tagName() == "catalogInfo") node = readCatalogInfo(entry);
        if (entry.tagName() == "contentInfo") node = readContentInfo(entry);
        if (!node) continue;
        node->businessType = businessType;
        nodes.append(node);
    }
}

qint64 readListingResult(const QDomElement& result, int businessType, ListingPage& page) {
    for (QDomElement part = result.firstChildElement(); !part.isNull(); part = part.nextSiblingElement()) {
        const QString tag = part.tagName();
        if (tag == "catalogList" || tag == "contentList") readEntries(part, businessType, page.nodes);
        if (tag != "isCompleted" && tag != "nodeCount") continue;
        bool isNumber = false;
        const qint64 value = part.text().toLongLong(&isNumber);
        if (!isNumber) {
            CLOUD_LOG(level::critical) << " " << tag << " value was got failure. value = " << part.text();
            return net::Failed;
        }
        if (tag == "nodeCount") page.nodeCount = value;
        if (tag == "isCompleted" && value == 1) page.isCompleted = true;
    }
    return net::Success;
}

void readNewContent(const QDomElement& content, CloudNetUploadResponse& response) {
    readChildren(content,
                 {{"contentID", textInto(response.contentID)},
                  {"contentName", textInto(response.contentName)},
                  {"isNeedUpload", [&](const QString& text) { response.isNeedUpload = text == "1"; }}});
}

void readTaskContent(const QDomElement& content, CloudNetUploadInfo& task) {
    // The two forms of this answer name the same facts apart.
    readChildren(content, {{"ctnID", textInto(task.contentID)},
                           {"contentID", textInto(task.contentID)},
                           {"ctnName", textInto(task.contentName)},
                           {"fName", textInto(task.contentName)},
                           {"phyfileId", textInto(task.phyfileId)},
                           {"timeStamp", [&](const QString& text) { task.timeStamp = timeOf(text); }},
                           {"status", numberInto(task.status, -1)},
                           {"origin", numberInto(task.origin, -1)},
                           {"recvSize", numberInto(task.recvSize, -1)},
                           {"pgs", numberInto(task.recvSize, 0)},
                           {"ctnSize", numberInto(task.contentSize, -1)}});
}

CloudNetUploadInfo readTask(const QDomElement& entry) {
    CloudNetUploadInfo task;
    readChildren(
        entry,
        {{"taskID", textInto(task.taskID)}, {"url", textInto(task.url)}, {"uploadURL", textInto(task.url)}});
    for (const char* tag : {"ctnInfo", "fileUploadInfos"}) {
        const QDomElement content = entry.firstChildElement(tag).firstChildElement();
        if (!content.isNull()) readTaskContent(content, task);
    }
    if (task.taskID.isEmpty() || task.url.isEmpty() || task.contentID.isEmpty()) {
        CLOUD_LOG(level::critical) << " get data error. , taskID = " << task.taskID
                                   << ", contentID = " << task.contentID;
    }
    return task;
}

}  // namespace

QSharedPointer<CloudFolder> readCatalogInfo(const QDomElement& entry) {
    auto folder = QSharedPointer<CloudFolder>::create();
    QString proxyId;
    const auto parent = [&](const QString& text) { folder->setpsid(text); };
    readChildren(entry, {{"catalogName", [&](const QString& text) { folder->setname(text); }},
                         {"catalogID", [&](const QString& text) { folder->setsid(text); }},
                         {"catalogType", [&](const QString& text) { folder->catalogType = text.toInt(); }},
                         {"createTime", [&](const QString& text) { folder->setcreateTime(timeOf(text)); }},
                         {"updateTime", [&](const QString& text) { folder->setupdateTime(timeOf(text)); }},
                         {"parentCatalogId", parent},
                         {"parentCatalogID", parent},
                         {"isFixedDir",
                          [&](const QString& text) {
                              if (text == "0" || text == "1") folder->isFixedDir = text.toInt();
                          }},
                         {"proxyID", textInto(proxyId)}});
    if (folder->getsid().isEmpty() || folder->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " value of catalogID is empty";
        return {};
    }
    if (!proxyId.isEmpty()) folder->setsid(proxyId);
    return folder;
}

QSharedPointer<CloudFile> readContentInfo(const QDomElement& entry) {
    auto file = QSharedPointer<CloudFile>::create();
    QString proxyId;
    readChildren(entry, {{"contentName", [&](const QString& text) { file->setname(text); }},
                         {"contentID", [&](const QString& text) { file->setsid(text); }},
                         {"contentSize", numberInto(file->size, 0)},
                         {"thumbnailURL", [&](const QString& text) { file->setthumbnailUrl(text); }},
                         {"bigthumbnailURL", [&](const QString& text) { file->setbigThumbnailUrl(text); }},
                         {"presentURL", [&](const QString& text) { file->setpresentUrl(text); }},
                         {"presentLURL", [&](const QString& text) { file->setpresentLUrl(text); }},
                         {"presentHURL", [&](const QString& text) { file->setpresentHUrl(text); }},
                         {"updateTime", [&](const QString& text) { file->setupdateTime(timeOf(text)); }},
                         {"uploadTime", [&](const QString& text) { file->setcreateTime(timeOf(text)); }},
                         {"parentCatalogId", [&](const QString& text) { file->setpsid(text); }},
                         {"digest", [&](const QString& text) { file->setMD5(text); }},
                         {"proxyID", textInto(proxyId)}});
    if (!proxyId.isEmpty()) file->setsid(proxyId);
    if (file->getsid().isEmpty() || file->getpsid().isEmpty() || file->size < 0) {
        CLOUD_LOG(level::critical) << " value of contentID is empty or size of file is less than zero.";
        return {};
    }
    return file;
}

qint64 readListing(const QDomElement& root, int businessType, ListingPage& page) {
    qint64 result = net::Failed;
    for (QDomElement part = root.firstChildElement("getDiskResult"); !part.isNull();
         part = part.nextSiblingElement("getDiskResult")) {
        result = readListingResult(part, businessType, page);
    }
    return result;
}

qint64 readCreatedFolder(const QDomElement& root, int businessType, QSharedPointer<CloudFolder>& folder) {
    QSharedPointer<CloudFolder> created;
    for (QDomElement entry = root.firstChildElement("catalogInfo"); !entry.isNull();
         entry = entry.nextSiblingElement("catalogInfo")) {
        if (const auto read = readCatalogInfo(entry)) created = read;
    }
    if (!created) return net::Failed;
    created->businessType = businessType;
    folder = created;
    return net::Success;
}

qint64 readUploadResult(const QDomElement& root, CloudNetUploadResponse& response) {
    // A service that doesn't say whether it has the bytes gets them: the other reading would lose the file.
    response.isNeedUpload = true;
    response.uploadTaskID.clear();
    response.redirectionUrl.clear();
    for (QDomElement part = root.firstChildElement("uploadResult"); !part.isNull();
         part = part.nextSiblingElement("uploadResult")) {
        readChildren(part, {{"uploadTaskID", textInto(response.uploadTaskID)},
                            {"redirectionUrl", textInto(response.redirectionUrl)}});
        readNewContent(part.firstChildElement("newContentIDList").firstChildElement("newContent"), response);
    }
    // Bytes need an address; a file that the service has already must be named.
    const QString& needed = response.isNeedUpload ? response.redirectionUrl : response.contentID;
    if (response.uploadTaskID.isEmpty() || needed.isEmpty()) {
        CLOUD_LOG(level::critical) << "It is empty that taskId or address return from http response";
        return net::Failed;
    }
    return net::Success;
}

QVector<CloudNetUploadInfo> readUploadTasks(const QDomElement& root) {
    QVector<CloudNetUploadInfo> tasks;
    for (QDomElement array = root.firstChildElement("array"); !array.isNull();
         array = array.nextSiblingElement("array")) {
        for (QDomElement entry = array.firstChildElement(); !entry.isNull();
             entry = entry.nextSiblingElement()) {
            tasks.append(readTask(entry));
        }
    }
    return tasks;
}

bool readBatchTask(const QDomElement& answer, AsyncTaskInfo& info, qint64& result, QStringList& reasons) {
    const QDomNodeList tasks = answer.elementsByTagName("batchOprTask"),
                       items = answer.elementsByTagName("idRspInfo");
    for (int i = 0; i < items.size(); ++i)
        reasons += items.at(i).toElement().lastChildElement("reason").text();
    if (tasks.isEmpty()) return false;
    info = {};
    info.contentNum = items.size();  // unless the task says so itself
    for (int i = 0; i < tasks.size(); ++i) {
        const QDomElement task = tasks.at(i).toElement();
        readChildren(task, {{"taskStatus", numberInto(info.taskStatus, 0)},
                            {"taskResultCode", numberInto(info.taskResultCode, 0)},
                            {"progress", numberInto(info.progress, 0)},
                            {"contentNum", numberInto(info.contentNum, 0)},
                            {"taskType", numberInto(info.taskType, 0)}});
        const QString code = task.firstChildElement("resultCode").text();
        result = code.isEmpty() ? qint64(net::Success) : net::resultOfNumber(code);
    }
    return true;
}

QVector<CloudFile> readVersions(const QDomElement& answer) {
    QVector<CloudFile> versions;
    const QDomNodeList entries = answer.firstChildElement("fileVerInfoList").elementsByTagName("contentInfo");
    for (int i = 0; i < entries.size(); ++i) {
        CloudFile file;
        readChildren(entries.at(i).toElement(),
                     {{"contentID", [&](const QString& text) { file.setsid(text); }},
                      {"fileVersion", [&](const QString& text) { file.setversion(text); }},
                      {"contentName", [&](const QString& text) { file.setname(text); }},
                      {"updateTime", [&](const QString& text) { file.setupdateTime(timeOf(text)); }},
                      {"contentSize", numberInto(file.size, 0)},
                      {"digest", [&](const QString& text) { file.setMD5(text); }},
                      {"path", [&](const QString& text) { file.setserverFilePath(text); }}});
        versions += file;
    }
    return versions;
}

qint64 translateRefusal(const Reply& reply, qint64 code) {
    CloudNetBase::translateErrCode(reply.text, code, false);
    return code;
}

void readDownloadUrl(const QString& answer, QString& url, QString& cdnUrl) {
    constexpr auto WholeText = QXmlStreamReader::IncludeChildElements;
    QXmlStreamReader reader(answer);
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement) continue;
        const auto name = reader.name();
        if (name == QLatin1String("String") || name == QLatin1String("downloadURL")) {
            url = reader.readElementText(WholeText);
        } else if (name == QLatin1String("key") && reader.readElementText(WholeText) == "cdnDownloadUrl" &&
                   reader.readNextStartElement()) {
            cdnUrl = reader.readElementText(WholeText);  // the value's element may have any name
        }
    }
}

}  // namespace classic
