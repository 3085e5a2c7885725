#include "net/pds/answers.h"

#include <QJsonDocument>

#include "base/host/hooks.h"
#include "base/log.h"

namespace pds {
namespace {

constexpr int AuditPassed = 1;
constexpr int AuditWithheld = 3;

// Reads a local time such as "20240501143000". QDateTime::fromString() would take longer than all the rest of reading a
// listing.
QDateTime timeOf(const QJsonValue& value) {
    const QString text = value.toString();
    constexpr int length = 14;
    const bool isPlain =
        text.size() == length && std::all_of(text.begin(), text.end(), [](QChar c) { return c >= '0' && c <= '9'; });
    if (!isPlain) return {};
    const auto number = [&text](int place, int size) { return text.midRef(place, size).toInt(); };
    const QDate day(number(0, 4), number(4, 2), number(6, 2));
    const QTime time(number(8, 2), number(10, 2), number(12, 2));
    return day.isValid() && time.isValid() ? QDateTime(day, time) : QDateTime();
}

void readNode(const QJsonObject& item, CloudFileBase& node) {
    node.setsid(item["fileId"].toString());
    node.setname(item["name"].toString());
    node.setpsid(item["parentFileId"].toString());
    const QJsonValue created = item["createdAt"], updated = item["updatedAt"];
    node.setcreateTime(timeOf(created));
    node.setupdateTime(updated == created ? node.getcreateTime() : timeOf(updated));
}

void readThumbnails(const QJsonArray& styles, CloudFile& file) {
    for (const QJsonValue& value : styles) {
        const QJsonObject style = value.toObject();
        const QString name = style["style"].toString().toLower(), url = style["url"].toString();
        if (name == "large") {
            file.setthumbnailUrl(url);
            file.setpresentHUrl(url);
        }
        if (name == "small") file.setpresentLUrl(url);
        if (name == "middle") file.setpresentUrl(url);
        if (name == "big") file.setbigThumbnailUrl(url);
    }
    if (file.getthumbnailUrl().isEmpty()) file.setthumbnailUrl(pickThumbnailUrl(styles));
}

}  // namespace

QSharedPointer<CloudFolder> readFolder(const QJsonObject& item) {
    auto folder = QSharedPointer<CloudFolder>::create();
    readNode(item, *folder);
    return folder;
}

QSharedPointer<CloudFile> readFile(const QJsonObject& item) {
    auto file = QSharedPointer<CloudFile>::create();
    readNode(item, *file);
    file->setContentSuffix(item["fileExtension"].toString());
    file->size = toInt64(item["size"]);
    file->setHASH(item["contentHash"].toString());
    file->setcontentHashAlgorithm(item["contentHashAlgorithm"].toString());
    readThumbnails(item["thumbnailUrls"].toArray(), *file);
    return file;
}

qint64 readPage(const QJsonObject& data, QVector<CloudFileBasePtr>& nodes, QString& next) {
    const QJsonValue items = data["items"];
    if (!items.isArray() && !items.isUndefined() && !items.isNull()) return net::Failed;
    for (const QJsonValue& value : items.toArray()) {
        const QJsonObject item = value.toObject();
        const QString type = item["type"].toString().toLower();
        if (type == "folder") nodes.append(readFolder(item));
        if (type == "file") nodes.append(readFile(item));
    }
    next = data["nextPageCursor"].toString();
    return net::Success;
}

QString pickThumbnailUrl(const QJsonArray& styles) {
    QString small, middle, big;
    for (const QJsonValue& value : styles) {
        const QJsonObject style = value.toObject();
        const QString name = style["style"].toString().toLower(), url = style["url"].toString();
        if (name == "small") small = url;
        if (name == "middle") middle = url;
        if (name == "big" || name == "large") big = url;
    }
    return !small.isEmpty() ? small : !middle.isEmpty() ? middle : big;
}

bool readInt64(const QJsonValue& value, qint64& number) {
    constexpr double TooLarge = 9e18;
    const double real = value.toDouble();
    bool isNumber = value.isDouble() && qAbs(real) < TooLarge;
    const qint64 read = isNumber ? qRound64(real) : value.toString().toLongLong(&isNumber);
    if (isNumber) number = read;
    return isNumber;
}

qint64 toInt64(const QJsonValue& value) {
    qint64 number = 0;
    readInt64(value, number);
    return number;
}

qint64 readAudit(const QJsonObject& data) {
    for (const char* audit : {"metadataAuditInfo", "contentAuditInfo"}) {
        const int result = data[QLatin1String(audit)].toObject()["auditResult"].toInt(AuditPassed);
        if (result == AuditPassed) continue;
        CLOUD_LOG(level::critical) << ", This is a Non-compliant documents, " << audit << ".auditResult = " << result
                                   << ", fileId = " << data["fileId"].toString();
        if (result == AuditWithheld) return ContentRefused;
    }
    return net::Success;
}

// Reads the addresses to which the parts of a file are sent. Returns false if the answer has none.
static bool takePartUrls(const QJsonObject& data, CloudNetUploadPDSResponse& response) {
    bool hasAddress = false;
    for (const QJsonValue& value : data["partInfos"].toArray()) {
        const QJsonObject part = value.toObject();
        const QString url = part["uploadUrl"].toString(), cdnUrl = part["cdnUploadUrl"].toString();
        if (url.isEmpty() && cdnUrl.isEmpty()) continue;
        hasAddress = true;
        response.m_strUploadUrl = url;
        response.m_strCdnUploadUrl = cdnUrl;
        const int number = part["partNumber"].toInt();
        if (!response.sliceQueue || number < 1 || number > response.sliceQueue->size()) continue;
        SliceUploadInfo& slice = (*response.sliceQueue)[number - 1];
        slice.uploadUrl = url;
        slice.cdnUploadUrl = cdnUrl;
    }
    return hasAddress;
}

qint64 readPartUrls(const QJsonObject& data, CloudNetUploadPDSResponse& response) {
    if (takePartUrls(data, response)) return net::Success;
    CLOUD_LOG(level::critical) << "json abnormal, partInfos has no address";
    return net::Failed;
}

qint64 readCreated(NewNode kind, const QJsonObject& data, CloudNetUploadPDSResponse& response) {
    response.m_strParentFileId = data["parentFileId"].toString();
    response.m_strFileId = data["fileId"].toString();
    response.m_strType = data["type"].toString();
    response.m_strFileName = data["fileName"].toString();
    response.m_bRapidUpload = data["rapidUpload"].toBool();
    response.m_strUploadId = data["uploadId"].toString();
    response.m_bExist = data["exist"].toBool();
    const QJsonObject file = data["file"].toObject();
    if (!file.isEmpty()) response.m_strThumbnailUrl = pickThumbnailUrl(file["thumbnailUrls"].toArray());
    if (response.m_strFileId.isEmpty()) return net::Failed;
    const bool hasParts = takePartUrls(data, response);
    const bool nothingToSend = kind == NewNode::Folder || response.m_bRapidUpload || response.m_bExist;
    if (nothingToSend || (hasParts && !response.m_strUploadId.isEmpty())) return net::Success;
    CLOUD_LOG(level::critical) << "json abnormal, uploadId or partInfos does not exist";
    return net::Failed;
}

qint64 readUploadedParts(const QJsonObject& data, QVector<SliceUploadInfo>& parts) {
    if (!data["uploadedParts"].isArray()) return net::Failed;
    for (const QJsonValue& value : data["uploadedParts"].toArray()) {
        const QJsonObject listed = value.toObject();
        SliceUploadInfo part;
        part.sid = data["fileId"].toString();
        part.taskId = data["uploadId"].toString();
        part.partIndex = listed["partNumber"].toInt();
        part.partSize = toInt64(listed["partSize"]);
        part.etag = listed["etag"].toString().remove('"').toUpper();
        parts.append(part);
    }
    return net::Success;
}

qint64 readDownload(const QJsonObject& data, bool ofRevision, CloudNetDownloadPDSResponse& response) {
    if (const qint64 audit = readAudit(data)) return audit;
    const QString url = data[ofRevision ? QLatin1String("downloadUrl") : QLatin1String("url")].toString();
    if (url.isEmpty()) return net::Unusable;
    response.m_strDownloadUrl = url;
    readInt64(data["size"], response.m_llSize);
    if (data.contains("contentHash")) response.m_strContentHash = data["contentHash"].toString();
    if (data.contains("contentHashAlgorithm"))
        response.m_strContentHashAlgorithm = data["contentHashAlgorithm"].toString();
    return net::Success;
}

qint64 readExistence(const QJsonObject& answer, bool& exists, QString* fileType, QString* fileId) {
    const QJsonObject data = answer["data"].toObject();
    const QJsonValue exist = data["exist"];
    if (!answer["data"].isObject() || !(exist.isBool() || exist.isUndefined())) return net::Failed;
    exists = exist.toBool();
    if (fileType) *fileType = data["fileType"].toString();
    if (fileId) *fileId = data["fileId"].toString();
    return net::Success;
}

qint64 translateRefusedUpload(const Reply& reply, qint64 code) {
    if (code != result::ParameterRefused) return code;
    if (reply.message == QStringLiteral("文件大小必须大于0")) code = result::FileEmpty;
    if (reply.message == QStringLiteral("文件名称不符合标准")) code = result::NameInvalid;
    QString told = QString::fromUtf8(
        QJsonDocument(QJsonObject{{"errCode", code}, {"message", reply.message}}).toJson(QJsonDocument::Compact));
    ExecNotify(NotifyGeneral, EventUploadRefused, &told);
    return code;
}

bool parseIsoDateTime(const QString& text, qint64& seconds) {
    const QDateTime time = QDateTime::fromString(text, Qt::ISODateWithMs);  // local time if the text names no time zone
    if (!time.isValid()) return false;
    seconds = time.toSecsSinceEpoch();
    return true;
}

}  // namespace pds
