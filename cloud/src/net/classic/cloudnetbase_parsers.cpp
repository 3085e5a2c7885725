// Functions that read whole answers of the classic API, and single elements of them.
#include "base/refused.h"
#include "base/text/convert.h"
#include "elements.h"
#include "net/classic/answers.h"
#include "net/classic/cloudnetbase.h"
#include "net/envelope.h"

using classic::numberInto;
using classic::readChildren;
using classic::textInto;

namespace {

struct ClassicAnswer : Reply {
    explicit ClassicAnswer(const QString& answer) {
        RequestOptions type;
        type.envelopeKind = RequestOptions::Envelope::ClassicXml;
        text = answer;
        code = net::readEnvelope(type, *this);
    }
    bool isGood() const { return code == net::Success; }
    QDomElement root() const { return xml.documentElement(); }
};

bool isMarked(const QDomElement& entry, const char* tag) { return entry.firstChildElement(tag).text().toInt() == 1; }

qint64 checkTask(const CloudNetUploadInfo& task) {
    const bool hasSizes = task.recvSize != -1 && task.contentSize != -1;
    if (!task.taskID.isEmpty() && !task.url.isEmpty() && !task.contentID.isEmpty() && hasSizes) return net::Success;
    CLOUD_LOG(level::critical) << " get data error. , taskID = " << task.taskID << ", contentID = " << task.contentID
                               << ", recvSize = " << task.recvSize << ", contentSize = " << task.contentSize;
    return net::Failed;
}

}  // namespace

// ---- listings ----

qint64 CloudNetBase::parserGetDisk(QString answer, FileList& nodes, qint64& nodeCount, bool& isCompleted) const {
    const ClassicAnswer read(answer);
    return read.isGood() ? parserGetDiskResult(read.root(), nodes, nodeCount, isCompleted) : read.code;
}

qint64 CloudNetBase::parserGetDiskResult(const QDomElement& root, FileList& nodes, qint64& nodeCount,
                                         bool& isCompleted) const {
    qint64 result = net::Failed;
    for (QDomElement part = root.firstChildElement("getDiskResult"); !part.isNull();
         part = part.nextSiblingElement("getDiskResult")) {
        result = parserGetDiskResultSub(part, nodes, nodeCount, isCompleted);
    }
    return result;
}

qint64 CloudNetBase::parserGetDiskResultSub(const QDomElement& result, FileList& nodes, qint64& nodeCount,
                                            bool& isCompleted) const {
    for (QDomElement part = result.firstChildElement(); !part.isNull(); part = part.nextSiblingElement()) {
        const QString tag = part.tagName();
        if (tag == "catalogList" || tag == "contentList") parserGetDiskList(part, nodes);
        if (tag != "isCompleted" && tag != "nodeCount") continue;
        bool isNumber = false;
        const qint64 value = part.text().toLongLong(&isNumber);
        if (tag == "nodeCount") nodeCount = isNumber ? value : -1;
        if (tag == "isCompleted" && value == 1) isCompleted = true;
        if (isNumber) continue;
        CLOUD_LOG(level::critical) << " " << tag << " value was got failure. value = " << part.text();
        return net::Failed;
    }
    return net::Success;
}

qint64 CloudNetBase::parserGetDiskList(const QDomElement& list, FileList& nodes) const {
    bool moved = false, tombstoned = false;
    for (QDomElement entry = list.firstChildElement(); !entry.isNull(); entry = entry.nextSiblingElement()) {
        FilePtr node;
        if (entry.tagName() == "catalogInfo") node = parserGetDiskCataLogInfo(entry, moved, tombstoned);
        if (entry.tagName() == "contentInfo") node = parserGetDiskContentInfo(entry, moved, tombstoned);
        if (!node) continue;
        node->businessType = m_businessType;
        nodes.append(node);
    }
    return net::Success;
}

CloudNetBase::FilePtr CloudNetBase::parserGetDiskCataLogInfo(const QDomElement& entry, bool& moved, bool& tombstoned) {
    auto folder = QSharedPointer<CloudFolder>::create();
    QString proxyId;
    const auto parent = [&](const QString& text) { folder->setpsid(text); };
    readChildren(entry, {{"catalogName", [&](const QString& text) { folder->setname(text); }},
                         {"catalogID", [&](const QString& text) { folder->setsid(text); }},
                         {"catalogType", [&](const QString& text) { folder->catalogType = text.toInt(); }},
                         {"createTime", [&](const QString& text) { folder->setcreateTime(fromCompactString(text)); }},
                         {"updateTime", [&](const QString& text) { folder->setupdateTime(fromCompactString(text)); }},
                         {"parentCatalogId", parent},
                         {"parentCatalogID", parent},
                         {"isFixedDir",
                          [&](const QString& text) {
                              if (text == "0" || text == "1") folder->isFixedDir = text.toInt();
                          }},
                         {"proxyID", textInto(proxyId)}});
    moved |= isMarked(entry, "moved");
    tombstoned |= isMarked(entry, "tombstoned");
    if (folder->getsid().isEmpty() || folder->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " value of catalogID is empty";
        return {};
    }
    if (!proxyId.isEmpty()) folder->setsid(proxyId);
    return folder;
}

CloudNetBase::FilePtr CloudNetBase::parserGetDiskContentInfo(const QDomElement& entry, bool& moved, bool& tombstoned) {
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
                         {"updateTime", [&](const QString& text) { file->setupdateTime(fromCompactString(text)); }},
                         {"uploadTime", [&](const QString& text) { file->setcreateTime(fromCompactString(text)); }},
                         {"parentCatalogId", [&](const QString& text) { file->setpsid(text); }},
                         {"digest", [&](const QString& text) { file->setMD5(text); }},
                         {"proxyID", textInto(proxyId)}});
    moved |= isMarked(entry, "moved");
    tombstoned |= isMarked(entry, "tombstoned");
    if (!proxyId.isEmpty()) file->setsid(proxyId);
    if (file->getsid().isEmpty() || file->getpsid().isEmpty() || file->size < 0) {
        CLOUD_LOG(level::critical) << " value of contentID is empty or size of file is less than zero.";
        return {};
    }
    return file;
}

// ---- created folders ----

qint64 CloudNetBase::parserCreateDirResponse(QString answer, QSharedPointer<CloudFolder>& folder) const {
    const ClassicAnswer read(answer);
    return read.isGood() ? parserCreateDirResult(read.root(), folder) : read.code;
}

qint64 CloudNetBase::parserCreateDirResult(const QDomElement& root, QSharedPointer<CloudFolder>& folder) const {
    QSharedPointer<CloudFolder> created;
    bool moved = false, tombstoned = false;
    for (QDomElement entry = root.firstChildElement("catalogInfo"); !entry.isNull();
         entry = entry.nextSiblingElement("catalogInfo")) {
        if (const FilePtr read = parserGetDiskCataLogInfo(entry, moved, tombstoned))
            created = read.staticCast<CloudFolder>();
    }
    if (!created) return net::Failed;
    noteNewFolder(created->getsid());
    created->businessType = m_businessType;
    folder = created;
    return net::Success;
}

// ---- uploads that begin or end ----

qint64 CloudNetBase::parserUploadFileRequest(QString answer, CloudNetUploadResponse& response) {
    const ClassicAnswer read(answer);
    return read.isGood() ? parserUploadResult(read.root(), response) : read.code;
}

qint64 CloudNetBase::parserUploadResult(const QDomElement& root, CloudNetUploadResponse& response) {
    // Stays true if the answer has no "isNeedUpload": better send the content in vain than lose a file.
    response.isNeedUpload = true;
    response.uploadTaskID.clear();
    response.redirectionUrl.clear();
    for (QDomElement part = root.firstChildElement("uploadResult"); !part.isNull();
         part = part.nextSiblingElement("uploadResult")) {
        parserUploadResultSub(part, response);
    }
    // Content that must be sent needs an address. If the service has the content already, the answer must have the
    // file's id.
    const QString& needed = response.isNeedUpload ? response.redirectionUrl : response.contentID;
    if (response.uploadTaskID.isEmpty() || needed.isEmpty())
        return REFUSED(net::Failed) << "It is empty that taskId or address return from http response";
    return net::Success;
}

qint64 CloudNetBase::parserUploadResultSub(const QDomElement& result, CloudNetUploadResponse& response) {
    readChildren(result, {{"uploadTaskID", textInto(response.uploadTaskID)},
                          {"redirectionUrl", textInto(response.redirectionUrl)}});
    return parserNewContentIDList(result.firstChildElement("newContentIDList"), response);
}

qint64 CloudNetBase::parserNewContentIDList(const QDomElement& list, CloudNetUploadResponse& response) {
    return parserNewContent(list.firstChildElement("newContent"), response);
}

qint64 CloudNetBase::parserNewContent(const QDomElement& content, CloudNetUploadResponse& response) {
    readChildren(content, {{"contentID", textInto(response.contentID)},
                           {"contentName", textInto(response.contentName)},
                           {"isNeedUpload", [&](const QString& text) { response.isNeedUpload = text == "1"; }}});
    return net::Success;
}

qint64 CloudNetBase::parserUploadFile(QString answer) { return net::readUploadAnswer(answer); }

qint64 CloudNetBase::parserCompleteUploadRequest(QString answer, CloudNetUploadResponse&) {
    return ClassicAnswer(answer).code;
}

qint64 CloudNetBase::parserUploadFilePDSRequest(QString answer, CloudNetUploadResponse&) {
    Reply reply;
    reply.text = answer;
    return net::readEnvelope(RequestOptions(), reply);
}

// ---- upload tasks ----

qint64 CloudNetBase::parserQryUploadTaskInfo(QString answer, QVector<CloudNetUploadInfo>& tasks, const bool&) {
    const ClassicAnswer read(answer);
    return read.isGood() ? parserQryUploadTaskResult(read.root(), tasks) : read.code;
}

qint64 CloudNetBase::parserQryUploadTaskResult(const QDomElement& root, QVector<CloudNetUploadInfo>& tasks) {
    for (QDomElement array = root.firstChildElement("array"); !array.isNull();
         array = array.nextSiblingElement("array")) {
        parserQryUploadTaskArray(array, tasks);
    }
    return net::Success;
}

qint64 CloudNetBase::parserQryUploadTaskArray(const QDomElement& array, QVector<CloudNetUploadInfo>& tasks) {
    for (QDomElement entry = array.firstChildElement(); !entry.isNull(); entry = entry.nextSiblingElement()) {
        CloudNetUploadInfo task;
        const bool isFull = entry.tagName() == "uploadInfo";
        isFull ? parserQryUploadTaskUploadInfo(entry, task) : parserQrySyncUploadTaskUploadInfo(entry, task);
        tasks.append(task);  // even if data is missing: the caller checks that
    }
    return net::Success;
}

qint64 CloudNetBase::parserQryUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task) {
    readChildren(entry, {{"taskID", textInto(task.taskID)}, {"url", textInto(task.url)}});
    return parserQryUploadTaskCtnInfo(entry.firstChildElement("ctnInfo"), task);
}

qint64 CloudNetBase::parserQrySyncUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task) {
    readChildren(entry, {{"taskID", textInto(task.taskID)}, {"uploadURL", textInto(task.url)}});
    return parserQryUploadTaskCtnInfo(entry.firstChildElement("fileUploadInfos"), task);
}

qint64 CloudNetBase::parserQryUploadTaskCtnInfo(const QDomElement& list, CloudNetUploadInfo& task) {
    const QDomElement content = list.firstChildElement();
    if (content.isNull()) return net::Success;
    return content.tagName() == "uploadCtnInfo" ? parserQryUploadTaskUploadCtnInfo(content, task)
                                                : parserQrySyncUploadTaskUploadCtnInfo(content, task);
}

qint64 CloudNetBase::parserQryUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task) {
    readChildren(content, {{"ctnID", textInto(task.contentID)},
                           {"ctnName", textInto(task.contentName)},
                           {"phyfileId", textInto(task.phyfileId)},
                           {"timeStamp", [&](const QString& text) { task.timeStamp = fromCompactString(text); }},
                           {"status", numberInto(task.status, -1)},
                           {"origin", numberInto(task.origin, -1)},
                           {"recvSize", numberInto(task.recvSize, -1)},
                           {"ctnSize", numberInto(task.contentSize, -1)}});
    return checkTask(task);
}

qint64 CloudNetBase::parserQrySyncUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task) {
    readChildren(content, {{"contentID", textInto(task.contentID)},
                           {"fName", textInto(task.contentName)},
                           {"pgs", numberInto(task.recvSize, 0)}});
    return checkTask(task);
}

// ---- download addresses ----

qint64 CloudNetBase::parserDownloadbyUrlResponse(QString answer, QString& url, QString& cdnUrl) {
    Reply reply;
    RequestOptions type;
    type.envelopeKind = RequestOptions::Envelope::ClassicXmlAnywhere;
    type.emptyResult = type.unusableResult = net::Unusable;
    reply.text = answer;
    const qint64 code = net::readEnvelope(type, reply);
    if (code == net::Success) classic::readDownloadUrl(answer, url, cdnUrl);
    return code;
}
