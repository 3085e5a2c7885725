// The network side of FileDownloader: its request, and the check whether the answer fits.
#include "transfer/filedownloader.h"

#include <limits>

#include "answer.h"
#include "base/files/disks.h"
#include "base/refused.h"
#include "connection.h"
#include "downloadreferences.h"
#include "filewriterunnable.h"
#include "transferrequest.h"

// After this many bytes, other exchanges on this thread get their turn.
constexpr qint64 mostAtOnce = 8 * 1024 * 1024;
constexpr qint64 worthReserving = 1024 * 1024;
constexpr qint64 worthWakingFor = 128 * 1024;

const SocketExchange::FailureRules FileDownloader::rules{
    3,
    {QAbstractSocket::ConnectionRefusedError, QAbstractSocket::RemoteHostClosedError,
     QAbstractSocket::HostNotFoundError, QAbstractSocket::SocketTimeoutError, QAbstractSocket::NetworkError,
     TransferResult::RequestTimeout},
    {{QAbstractSocket::ConnectionRefusedError, TransferResult::NetworkFailure},
     {QAbstractSocket::HostNotFoundError, TransferResult::NetworkFailure},
     {QAbstractSocket::SocketTimeoutError, TransferResult::NetworkFailure},
     {QAbstractSocket::NetworkError, TransferResult::NetworkFailure},
     {404, TransferResult::NotFound}}};

FileDownloader::FileDownloader(const QString& url, const QString& filePath, qint64 start, qint64 end, qint64 downloaded,
                               QMutex*, StopTest stopTest, QObject* parent)
    : SocketExchange(url, rules, std::move(stopTest), parent),
      m_filePath(filePath),
      m_isRange(true),
      m_begin(start),
      m_partSize(end - start + 1),
      m_received(downloaded),
      m_written(downloaded),
      m_reported(downloaded),
      m_references(std::make_shared<References>()) {
    m_onSSD = IsPathOnSSD(filePath.toStdString(), &m_mediaType, &m_busType);
}

FileDownloader::FileDownloader(const QString& url, const QString& filePath, qint64 offset, QMutex*, StopTest stopTest,
                               QObject* parent)
    : SocketExchange(url, rules, std::move(stopTest), parent),
      m_filePath(filePath),
      m_isRange(false),
      m_begin(offset),
      m_partSize(0),
      m_received(0),
      m_written(0),
      m_reported(0),
      m_references(std::make_shared<References>()) {
    m_onSSD = IsPathOnSSD(filePath.toStdString(), &m_mediaType, &m_busType);
}

FileDownloader::~FileDownloader() { unregisterActiveDownloader(); }

void FileDownloader::startDownload() { startDownload({}); }

void FileDownloader::startDownload(const QMap<QString, QString>& newHeaders) {
    m_headers = newHeaders;
    registerActiveDownloader();
    start();
}

QString FileDownloader::describe() const {
    return QString("%1,m_start = %2,m_end = %3,m_downloadedBytes = %4,m_partSize = %5,slicedownload")
        .arg(m_filePath)
        .arg(m_begin)
        .arg(m_begin + m_partSize - 1)
        .arg(m_received)
        .arg(m_partSize);
}

ByteRange FileDownloader::missingRange() const {
    return {m_begin + m_received, m_isRange ? m_begin + m_partSize - 1 : -1};
}

int FileDownloader::openLocalFile() {
    // The file is still open from the attempt before, but may have been deleted or replaced meanwhile.
    if (m_file) return m_file->isInPlace() ? TransferResult::Success : TransferResult::Failed;
    if (m_begin < 0 || m_partSize < 0 || m_received < 0 || (m_isRange && m_received > m_partSize))
        return TransferResult::Failed;
    // Only a new download of a whole file creates the local file. In any other case a missing file was probably deleted
    // by a stop, and a new one would remain for ever.
    const bool isNew = !m_isRange && m_begin == 0 && !QFile::exists(m_filePath) && !shouldStop();
    int result = TransferResult::Failed;
    m_file = TargetFile::open(m_filePath, isNew ? TargetFile::Make : TargetFile::Refuse, result);
    if (!m_file) return result;
    if ((m_received > 0 || !m_isRange) && m_file->size() < m_begin + m_received)
        return REFUSED(TransferResult::Failed)
               << describe() << ", the file is shorter than what it is said to hold: " << m_file->size();
    if (m_isRange && m_received == m_partSize) closeSocket(End::Complete);
    return TransferResult::Success;
}

QByteArray FileDownloader::makeRequest() {
    const ByteRange wanted = missingRange();
    Headers all = m_headers;
    fillpartDownloadHttpHead(all, quint64(wanted.first), quint64(wanted.last), false);
    return setHeaderSocket(all).toUtf8();
}

void FileDownloader::fillpartDownloadHttpHead(QMap<QString, QString>& all, quint64 start, quint64 end, bool) const {
    const bool isOpen = end == std::numeric_limits<quint64>::max();
    const QString range = isOpen && start == 0
                              ? QString()
                              : "bytes=" + QString::number(start) + "-" + (isOpen ? QString() : QString::number(end));
    // If the caller has added a Range or x-Range header (for old servers), that header gets this range, too.
    for (auto it = all.begin(); it != all.end(); ++it)
        if (it.key().compare("Range", Qt::CaseInsensitive) == 0 ||
            it.key().compare("x-Range", Qt::CaseInsensitive) == 0)
            *it = range;
    all["Range"] = range;
    all["Accept"] = "*/*";
    all["Connection"] = "keep-alive";
}

QString FileDownloader::setHeaderSocket(const QMap<QString, QString>& all) const { return downloadHead(url(), all); }

// Returns true if nothing is left to download: the remote file is empty, or all its bytes are here. Then the requested
// range begins at the file's end, and servers refuse it with the status 416.
bool FileDownloader::isAtRemoteEnd() const {
    return answer().status() == 416 && lengthByRefusal(answer()) == missingRange().first;
}

void FileDownloader::onHeader() {
    const int status = answer().status();
    if (status != 200 && status != 206 && !isAtRemoteEnd()) return closeSocket(End::Status, status);
    RangeMatch match = isAtRemoteEnd() ? RangeMatch{0, missingRange().first} : matchRange(answer(), missingRange());
    // A retry asks for the rest of the file. If the server sends the whole file, the download can start over, provided
    // that it began at offset 0.
    const bool startsOver = match.size < 0 && status == 200 && !m_isRange && m_begin == 0;
    if (startsOver) match = matchRange(answer(), {});
    if (match.size >= 0 && m_totalSize >= 0 && match.totalSize >= 0 && match.totalSize != m_totalSize)
        match = {-1, -1, "a file of another size than before"};
    if (match.size < 0) {
        CLOUD_LOG(level::critical) << describe() << ", refused the answer: " << match.problem;
        const RangeMatch whole = status == 200 && !m_isRange ? matchRange(answer(), {}) : RangeMatch();
        // True if the server has sent the whole file instead of its rest. A proxy's error page fails the length test.
        const bool isWhole = whole.size > 0 && m_lengthTest && m_lengthTest(whole.totalSize);
        return isWhole ? closeSocket(End::Given, RangeIgnored) : closeSocket();
    }
    if (m_lengthTest && !m_lengthTest(match.totalSize)) {
        CLOUD_LOG(level::critical) << describe() << ", the remote file has another length by now: " << match.totalSize;
        m_totalSize = match.totalSize;
        return closeSocket(End::Given, TransferResult::SizeMismatch);
    }
    // startOver() deletes the bytes that we have. A proxy's error page can't cause that: it fails the length test.
    if (startsOver && !startOver()) return closeSocket();
    if (match.totalSize >= 0) m_totalSize = match.totalSize;
    if (m_isRange && m_received + match.size < m_partSize)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] adjust range tail by content-range|path=" << m_filePath
                               << "|oldPartSize=" << m_partSize << "|newPartSize=" << m_received + match.size
                               << "|responseTotal=" << m_totalSize;
    m_partSize = m_received + match.size;
    if (match.size == answer().bodySize()) keepConnection();
    // Unless this is a range, cuts off older local bytes behind m_begin: after an interruption they could be taken for
    // new ones. Until a suitable answer has arrived, they are kept.
    const bool isCut = m_isRange || m_received > 0 || m_file->size() <= m_begin || m_file->cutTo(m_begin);
    if (!isCut || (match.size >= worthReserving && !m_file->reserve(m_begin + m_received, match.size))) {
        m_diskFailed = true;
        return closeSocket(End::Given, TransferResult::DiskWriteFailed);
    }
    if (m_received == m_partSize) closeSocket(End::Complete);
}

// Begins again at the first byte of the file. First waits until no write is queued: a late write would put its bytes
// far behind the new ones. A later attempt could then continue at the file's end and never fill the gap.
bool FileDownloader::startOver() {
    if (!awaitQueuedWrites()) return false;
    noteActivity();
    m_received = 0;
    m_written = 0;
    return m_file->cutTo(0);
}

void FileDownloader::downloadNextChunk() {
    if (!isExchanging() || !hasAnswer()) return;
    for (qint64 taken = 0; taken < mostAtOnce;) {
        if (shouldStop()) return closeAfterStop();
        const qint64 count = readToBuffer();
        // If the server is slow, the buffer is written before it is full, so that its bytes count as progress.
        if (count == 0 && m_onSSD) writeBufferToFile();
        if (m_diskFailed) return closeSocket(End::Given, TransferResult::DiskWriteFailed);
        if (count == 0) return connection().setWakeSize(int(qMin(worthWakingFor, m_partSize - m_received)));
        if (count == Connection::Ended) return onDisconnected();
        noteActivity();
        taken += count;
        if (m_received == m_partSize) return closeSocket(End::Complete);
        if (!isExchanging()) return;
    }
    continueSoon();
}
