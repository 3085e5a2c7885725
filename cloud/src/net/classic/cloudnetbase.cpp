#include "net/classic/cloudnetbase.h"

#include <QCryptographicHash>
#include <QLocale>
#include <QUuid>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "base/files/filehash.h"
#include "base/log.h"
#include "base/results.h"
#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "net/uploadhashpermits.h"
#include "platform/filetruth.h"
#include "platform/lasting.h"

namespace {

// Never destroyed, because clients may still exist after the library's static objects are gone.
LoginCache& classicLogins() { return lasting<classicLogins>(); }

QByteArray freshDigest(QCryptographicHash::Algorithm algorithm) {
    return QCryptographicHash::hash(QUuid::createUuid().toString().toUtf8(), algorithm).toHex();
}

constexpr int PersonalDiskTries = 3;
const Request PersonalDisk = Request("CloudNetBase::getPersonalDisk", "/lanterixApp/devapp/IUser")
                                 .body(Request::Body::Xml)
                                 .envelope(Request::Envelope::ClassicXml)
                                 .login(Request::Login::Anyone)
                                 .attempts(PersonalDiskTries, 0)
                                 .retryTransportOnly()
                                 .unusableAnswer(net::Unusable);

}  // namespace

CloudNetBase::CloudNetBase(const QString& account) : NetClient(RequestLayer::Classic, classicLogins(), account) {
    const net::Endpoint endpoint = net::environmentEndpoint(net::Api::Classic);
    m_baseUrl = endpoint.base;
    m_port = endpoint.port;
}

void CloudNetBase::deleteNetLoginAccount(const QString& account) { classicLogins().remove(account); }

bool CloudNetBase::hasLoggedIn(const QString& account) {
    AccountLogin::AccountData record;
    return classicLogins().find(account, record);
}

QString CloudNetBase::getHost() const {
    const int scheme = m_baseUrl.indexOf("://");
    return scheme > 0 ? m_baseUrl.mid(scheme + 3) : m_baseUrl;
}

QString CloudNetBase::getUUID() { return QString::fromLatin1(freshDigest(QCryptographicHash::Md5)).toUpper(); }
QString CloudNetBase::makeCGUID128() { return QString::fromLatin1(freshDigest(QCryptographicHash::Sha512)); }

// ---- codes ----

qint64 CloudNetBase::changeErrorCode(const qint64& code) {
    static const QMap<qint64, qint64> known{{1, 1809011903}, {2, 1909011532},     {4, 1809011904}, {5, 1809011905},
                                            {6, 1809011906}, {7, 1809011907},     {8, 200000504},  {9, 9599},
                                            {11, 200000412}, {1000012, 200000412}};
    return known.value(code, code);
}

void CloudNetBase::translateErrCode(const QString& text, qint64& code, bool flag) {
    if (const qint64 known = errorCodeInText(text, flag)) code = known;
}

// ---- headers ----

void CloudNetBase::fillHttpHead(Headers& headers, bool json, CloudUploadHeaderEx uploadSrc,
                                XYunSvcTypeHeaderEx svcType) const {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    headers["Accept"] = "text/html, image/gif, image/jpeg, *; q=.2, */*; q=.2";
    headers["Connection"] = "keep-alive";
    headers["Authorization"] = basicAuthorisation();
    headers["x-deviceID"] = m_accountData.deviceId;
    headers["x-zuzedi-channelSrc"] = config.channel;
    headers["x-DeviceInfo"] = config.deviceInfo;
    headers["x-MM-Source"] = config.source;
    if (uploadSrc != NoUploadSource) headers["x-zuzedi-uploadSrc"] = QString::number(uploadSrc);
    if (svcType == ListedService) headers["x-yun-svc-type"] = QString::number(svcType);
    headers["Content-Type"] = json ? "application/json;charset=utf-8" : "text/xml;UTF-8";
    headers["x-yun-uni"] = m_accountData.userDomainId;
}

void CloudNetBase::fillSearchByESHttpHeadEx(Headers& headers) const {
    headers["Content-Type"] = "application/json";
    headers["Authorization"] = basicAuthorisation();
    headers["x-yun-uni"] = m_accountData.userDomainId;
}

NetClient::Headers CloudNetBase::standardHeaders(const Request& type) {
    Headers headers;
    fillHttpHead(headers, type.bodyKind == Request::Body::Json, NoUploadSource, PlainService);
    return headers;
}

// ---- personal disk size ----

qint64 CloudNetBase::getPersonalDisk(const QString& body) {
    const QString& alternative = m_secondAlternative.isEmpty() ? m_firstAlternative : m_secondAlternative;
    // If the host has set no other address, use the general one of the classic API: the account's route refuses this
    // request.
    const net::Endpoint endpoint =
        alternative.isEmpty() ? net::environmentEndpoint(net::Api::Classic) : net::Endpoint::parse(alternative);
    return send(PersonalDisk, Call(body.toUtf8()).to(endpoint).reading([&](const Reply& reply) -> qint64 {
        const QDomElement sizes = reply.xml.documentElement().firstChildElement("serviceDiskInfo");
        bool hasTotal = false, hasUsed = false;
        const qint64 total = sizes.firstChildElement("totalSize").text().toLongLong(&hasTotal);
        const qint64 used = sizes.firstChildElement("usedSize").text().toLongLong(&hasUsed);
        if (!hasTotal || !hasUsed) return net::Unusable;
        if (!isCurrentAccount()) return net::Success;
        AccountManager::instance()->setPersonalDiskFreeSize(total - used);
        AccountManager::instance()->setPersonalDiskTotalSize(total);
        return net::Success;
    }));
}

// ---- local files ----

void CloudNetBase::getFileModifyTime(const wchar_t* path, QDateTime& time) {
    const CXFileInfo file(QString::fromWCharArray(path));
    if (!file.exists()) return;
    const QDateTime modified = file.lastModified();
    time = localTime(modified.toSecsSinceEpoch() * 1000);
}

QString CloudNetBase::FileMd5(const QString& path, const HashProgress& progress,
                              const std::function<bool()>& isStopped) {
    return ::FileMd5(path, progress, isStopped);
}

QString CloudNetBase::FileHash(const QString& path) { return ::FileHash(path, QCryptographicHash::Sha1).toLower(); }

qint64 CloudNetBase::readFileFacts(const CloudNetUploadRequestParam& param, const HashProgress& progress,
                                   CloudNetUploadResponse& response, qint64& size) {
    const QString& path = param.localPath;
    if (!CXFileInfo(path).isFile()) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " local file doesn't exists or is a directory. path = " << path;
        return net::LocalFileMissing;
    }
    const FileStamp stamp = fileStamp(path);
    getFileModifyTime(path.toStdWString().c_str(), response.fileModifyTime);
    // Reading two large files at the same time slows a local disk down, so ask for a permit before reading a large one.
    // A small one needs none: reading it takes less time than finding out on which disk it lies.
    constexpr qint64 SmallFile = 1024 * 1024;
    UploadHashPermitGuard permit;
    const qint64 refused = stamp.size > SmallFile ? permit.acquire(path, param.isStopped) : net::Success;
    if (refused != net::Success) return refused;
    response.fileDigest = FileMd5(path, progress, param.isStopped);
    if (param.isStopped && param.isStopped()) return result::StopRequested;
    if (response.fileDigest.isEmpty() || fileStamp(path) != stamp) return net::LocalFileUnreadable;
    size = stamp.size;
    return net::Success;
}

std::function<bool()> CloudNetBase::stopOf(const CloudNetUploadRequestParam& param, const CloudNetUploadResponse& offer,
                                           const Reply& last) {
    if (!param.mayAsk) return {};
    return [&] { return !param.mayAsk(offer, last.sent && !last.isRefusal()); };
}

// ---- dates and lists of ids ----

bool CloudNetBase::converTime(QString& text) {
    if (text.isEmpty()) return false;
    const QLocale system = QLocale::system(), standard;
    const QDateTime readings[] = {
        QDateTime::fromString(text, Qt::TextDate),       QDateTime::fromString(text, Qt::ISODate),
        system.toDateTime(text, QLocale::ShortFormat),   system.toDateTime(text, QLocale::LongFormat),
        standard.toDateTime(text, QLocale::ShortFormat), standard.toDateTime(text, QLocale::LongFormat),
        QDateTime::fromString(text, Qt::RFC2822Date),    QDateTime::fromString(text, Qt::ISODateWithMs),
        QDateTime::fromString(text, "yyyyMMddHHmmss"),
    };
    for (const QDateTime& reading : readings) {
        if (!reading.isValid()) continue;
        text = DateTimeToCompactString(reading);
        return true;
    }
    return false;
}

void CloudNetBase::dealQstringList(QStringList& paths) {
    for (QString& path : paths) path = path.section('/', -1);
}

void CloudNetBase::removeDuplicate(QStringList& ids, QStringList& failed) {
    // An id may be in ids several times. It is removed only as often as it is in failed.
    QHash<QString, int> left;
    for (const QString& id : qAsConst(failed)) ++left[id];
    const auto isFailed = [&](const QString& id) {
        const auto count = left.find(id);
        return count != left.end() && (*count)-- > 0;
    };
    ids.erase(std::remove_if(ids.begin(), ids.end(), isFailed), ids.end());
}

// ---- defaults for spaces that lack these operations ----

qint64 CloudNetBase::getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                                      const QString&) {
    return net::Failed;
}
qint64 CloudNetBase::getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString&, QString&, const QString&) {
    return net::Failed;
}
qint64 CloudNetBase::getSyncUploadTaskInfo(const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&) {
    return net::Failed;
}
qint64 CloudNetBase::queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                                      int&) {
    return net::Failed;
}
qint64 CloudNetBase::getCatalogInfo(const CloudContentReqBase&, QVector<QSharedPointer<CloudFolder>>&) {
    return net::Failed;
}
