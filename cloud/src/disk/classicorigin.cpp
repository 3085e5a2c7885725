#include "disk/classicorigin.h"

#include <QDateTime>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <utility>

#include "account/mailaccount.h"
#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "net/businesstype.h"
#include "net/endpoint.h"
#include "transfer/sliceplan.h"
#include "transfer/transferresult.h"

// If neither digest nor revision is known, the time of the last change tells whether the content is the same.
static void describeContent(const CloudFile& file, DownloadSource& source) {
    source.contentHash = file.getMD5();
    source.revision = file.getrevisionId();
    if (source.contentHash.isEmpty() && source.revision.isEmpty())
        source.revision = file.getupdateTime().toUTC().toString(Qt::ISODate);
}

ClassicOrigin::ClassicOrigin(const CloudFile& file, const Drive& drive)
    : m_drive(drive), m_isShared(isSharedSpace(file.businessType)), m_ownRevision(newTaskLsid()) {}

void ClassicOrigin::begin() {
    m_client.reset();
    ++m_attempt;
}

qint64 ClassicOrigin::connect() {
    if (m_client) return task::Ok;
    qint64 code = task::Failed;
    m_client = m_drive.login(code);
    if (m_client) return task::Ok;
    return code == task::Ok ? task::Failed : code;
}

// The task knows the content from a listing, which may be outdated. So this asks the service again in three cases: some
// bytes are here already, an attempt has failed, or a large file has neither digest nor date. If the service doesn't
// describe the file any more, earlier bytes are usually given up. If it can't be asked, they are kept for a later run.
qint64 ClassicOrigin::lookAgain(const CloudFile& file, DownloadSource& source) const {
    // find() may be called again after the bytes have arrived. Those of a small file may then be in memory only,
    // without a partial file.
    const bool isInMemory = m_attempt == 1 && !m_link.url.isEmpty();
    const bool isBegun =
        isInMemory || QFile::exists(partialDownloadPath(QFileInfo(file.getlocalPath()).absolutePath(), file));
    const bool isKnown = !source.contentHash.isEmpty() || !source.revision.isEmpty();
    if (m_attempt == 1 && !isBegun && (isKnown || source.size < defaultDownloadSliceSize)) return task::Ok;
    auto now = QSharedPointer<CloudFile>::create();
    const qint64 code = m_drive.look(file, now);
    if (code == task::Ok) {
        source.size = now->size;
        describeContent(*now, source);
    } else if (isBegun) {
        if (code != result::NotInCloud && !task::isOfService(code)) return code;
        source.revision = m_ownRevision;
    }
    return task::Ok;
}

qint64 ClassicOrigin::find(const CloudFile& file, QString& url, DownloadSource& source) {
    constexpr int Picture = 300;
    CloudNetDownloadRequestParam request;
    request.contentID = file.getsid();
    request.path = file.getserverFilePath();
    if (const QString own = '/' + request.contentID; request.path.endsWith(own)) request.path.chop(own.size());
    request.fileType = file.type == Picture ? Picture : file.netCatalogType.loadAcquire();
    request.version = file.getversion();
    request.currentSid = file.getcurrentSid();
    QString common, cdn;
    if (const qint64 code = m_client->getDownloadFileUrl(request, common, cdn, file.getbusinessRootSid())) return code;

    describeContent(file, source);
    const bool isOlderVersion = !request.version.isEmpty() && request.contentID != request.currentSid;
    if (file.getrevisionId().isEmpty() && !isOlderVersion)
        if (const qint64 unclear = lookAgain(file, source)) return unclear;
    source.contentHashAlgorithm = source.contentHash.isEmpty() ? QString() : QString("md5");

    m_isLarge = source.size >= defaultDownloadSliceSize;
    const bool isCdn = !cdn.isEmpty() && (!m_hasLinkFailed || common.isEmpty());
    url = isCdn ? cdn : common;
    m_link = {url, isCdn};
    m_hasBoth |= !cdn.isEmpty() && !common.isEmpty();
    return task::Ok;
}

QMap<QString, QString> ClassicOrigin::headers(const QString& url) const {
    QMap<QString, QString> headers;
    if (!m_client) return headers;
    m_client->fillDownloadHttpHeadEx(headers, 0, !m_isShared && net::mayCarryLogin(url));
    headers["x-Range"] = QString();  // the downloader fills in the range of each request
    return headers;
}

// Small files of the disk get three requests for their bytes, and two more if they have a second address. Large files
// and those of the classic tree have no such limit.
int ClassicOrigin::mostFetches() const {
    if (!m_drive.isOfDisk || m_isLarge) return DownloadOrigin::mostFetches();
    return m_hasBoth ? 5 : 3;
}

// ---- what the host hears ----

void ClassicOrigin::begins(const CloudFile& file) {
    const bool isFirst = m_toldLink.url.isEmpty();
    if (m_hasArrived || (!isFirst && m_link.isCdn == m_toldLink.isCdn)) return;
    if (!isFirst) tell(file, State::Failed);
    m_toldLink = m_link;
    tell(file, State::Begins);
}

void ClassicOrigin::hasArrived(const CloudFile& file) {
    if (!std::exchange(m_hasArrived, true)) tell(file, State::Succeeded);
}

// Returns false if the failure surely comes from the user or this computer, and not from the address.
static bool isOfLink(qint64 code) {
    switch (code) {
        case task::StopRequested:
        case TransferResult::LocalFileChanged:
        case TransferResult::NoFreeFile:
        case TransferResult::FileInUse:
        case TransferResult::NoRoomForFile:
        case TransferResult::DiskWriteFailed: return false;
        default: return true;
    }
}

void ClassicOrigin::hasFailed(qint64 code) { m_hasLinkFailed |= isOfLink(code); }

void ClassicOrigin::end(const CloudFile& file, qint64 code) {
    if (!m_toldLink.url.isEmpty() && !m_hasArrived && isOfLink(code)) tell(file, State::Failed);
}

void ClassicOrigin::tell(const CloudFile& file, State state) const {
    if (!m_drive.isOfDisk || MailAccount::hasLeft(file.accountId)) return;
    const QJsonObject report{{"link", m_toldLink.url},
                             {"linkType", m_toldLink.isCdn ? 1 : 0},
                             {"fileName", file.getname()},
                             {"fileSize", QString::number(file.size)},
                             {"downloadTime", QString::number(QDateTime::currentSecsSinceEpoch())},
                             {"state", int(state)}};
    QString text = QString::fromUtf8(QJsonDocument(QJsonObject{{"CDNDonwloadReport", report}}).toJson());
    ExecNotify(NotifyGeneral, EventPageMessage, &text);
    CLOUD_LOG(level::info) << "report data : " << file.getname() << ", link = " << urlForLog(m_toldLink.url)
                           << ", state = " << int(state);
}
