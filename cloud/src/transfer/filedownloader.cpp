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
      filePath(filePath),
      isRange(true),
      begin(start),
      partSize(end - start + 1),
      received(downloaded),
      written(downloaded),
      reported(downloaded),
      references(std::make_shared<References>()) {
    onSSD = IsPathOnSSD(filePath.toStdString(), &mediaType, &busType);
}

FileDownloader::FileDownloader(const QString& url, const QString& filePath, qint64 offset, QMutex*, StopTest stopTest,
                               QObject* parent)
    : SocketExchange(url, rules, std::move(stopTest), parent),
      filePath(filePath),
      isRange(false),
      begin(offset),
      partSize(0),
      received(0),
      written(0),
      reported(0),
      references(std::make_shared<References>()) {
    onSSD = IsPathOnSSD(filePath.toStdString(), &mediaType, &busType);
}

FileDownloader::~FileDownloader() { unregisterActiveDownloader(); }

void FileDownloader::startDownload() { startDownload({}); }

void FileDownloader::startDownload(const QMap<QString, QString>& newHeaders) {
    headers = newHeaders;
    registerActiveDownloader();
    start();
}

QString FileDownloader::describe() const {
    return QString("%1,m_start = %2,m_end = %3,m_downloadedBytes = %4,m_partSize = %5,slicedownload")
        .arg(filePath)
        .arg(begin)
        .arg(begin + partSize - 1)
        .arg(received)
        .arg(partSize);
}

ByteRange FileDownloader::missingRange() const { return {begin + received, isRange ? begin + partSize - 1 : -1}; }

int FileDownloader::openLocalFile() {
    // The file is still open from the attempt before, but may have been deleted or replaced meanwhile.
    if (file) return file->isInPlace() ? TransferResult::Success : TransferResult::Failed;
    if (begin < 0 || partSize < 0 || received < 0 || (isRange && received > partSize)) return TransferResult::Failed;
    // Only a new download of a whole file creates the local file. In any other case a missing file was probably deleted
    // by a stop, and a new one would remain for ever.
    const bool isNew = !isRange && begin == 0 && !QFile::exists(filePath) && !shouldStop();
    int result = TransferResult::Failed;
    file = TargetFile::open(filePath, isNew ? TargetFile::Make : TargetFile::Refuse, result);
    if (!file) return result;
    if ((received > 0 || !isRange) && file->size() < begin + received)
        return REFUSED(TransferResult::Failed)
               << describe() << ", the file is shorter than what it is said to hold: " << file->size();
    if (isRange && received == partSize) closeSocket(End::Complete);
    return TransferResult::Success;
}

QByteArray FileDownloader::makeRequest() {
    const ByteRange wanted = missingRange();
    Headers all = headers;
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
    const bool startsOver = match.size < 0 && status == 200 && !isRange && begin == 0;
    if (startsOver) match = matchRange(answer(), {});
    if (match.size >= 0 && totalSize >= 0 && match.totalSize >= 0 && match.totalSize != totalSize)
        match = {-1, -1, "a file of another size than before"};
    if (match.size < 0) {
        CLOUD_LOG(level::critical) << describe() << ", refused the answer: " << match.problem;
        const RangeMatch whole = status == 200 && !isRange ? matchRange(answer(), {}) : RangeMatch();
        // True if the server has sent the whole file instead of its rest. A proxy's error page fails the length test.
        const bool isWhole = whole.size > 0 && lengthTest && lengthTest(whole.totalSize);
        return isWhole ? closeSocket(End::Given, RangeIgnored) : closeSocket();
    }
    if (lengthTest && !lengthTest(match.totalSize)) {
        CLOUD_LOG(level::critical) << describe() << ", the remote file has another length by now: " << match.totalSize;
        totalSize = match.totalSize;
        return closeSocket(End::Given, TransferResult::SizeMismatch);
    }
    // startOver() deletes the bytes that we have. A proxy's error page can't cause that: it fails the length test.
    if (startsOver && !startOver()) return closeSocket();
    if (match.totalSize >= 0) totalSize = match.totalSize;
    if (isRange && received + match.size < partSize)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] adjust range tail by content-range|path=" << filePath
                               << "|oldPartSize=" << partSize << "|newPartSize=" << received + match.size
                               << "|responseTotal=" << totalSize;
    partSize = received + match.size;
    if (match.size == answer().bodySize()) keepConnection();
    // Unless this is a range, cuts off older local bytes behind `begin`: after an interruption they could be taken for
    // new ones. Until a suitable answer has arrived, they are kept.
    const bool isCut = isRange || received > 0 || file->size() <= begin || file->cutTo(begin);
    if (!isCut || (match.size >= worthReserving && !file->reserve(begin + received, match.size))) {
        diskFailed = true;
        return closeSocket(End::Given, TransferResult::DiskWriteFailed);
    }
    if (received == partSize) closeSocket(End::Complete);
}

// Begins again at the first byte of the file. First waits until no write is queued: a late write would put its bytes
// far behind the new ones. A later attempt could then continue at the file's end and never fill the gap.
bool FileDownloader::startOver() {
    if (!awaitQueuedWrites()) return false;
    noteActivity();
    received = 0;
    written = 0;
    return file->cutTo(0);
}

void FileDownloader::downloadNextChunk() {
    if (!isExchanging() || !hasAnswer()) return;
    for (qint64 taken = 0; taken < mostAtOnce;) {
        if (shouldStop()) return closeAfterStop();
        const qint64 count = readToBuffer();
        // If the server is slow, the buffer is written before it is full, so that its bytes count as progress.
        if (count == 0 && onSSD) writeBufferToFile();
        if (diskFailed) return closeSocket(End::Given, TransferResult::DiskWriteFailed);
        if (count == 0) return connection().setWakeSize(int(qMin(worthWakingFor, partSize - received)));
        if (count == Connection::Ended) return onDisconnected();
        noteActivity();
        taken += count;
        if (received == partSize) return closeSocket(End::Complete);
        if (!isExchanging()) return;
    }
    continueSoon();
}
