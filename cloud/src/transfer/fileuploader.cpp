#include "transfer/fileuploader.h"

#include <QDateTime>
#include <QRandomGenerator>

#include "account/accountmanager.h"
#include "answer.h"
#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/steadyms.h"
#include "connection.h"
#include "net/filetransfer.h"
#include "net/resultcodes.h"
#include "platform/filetruth.h"
#include "requestcode.h"
#include "sendturns.h"
#include "transfer/quicksend.h"
#include "transferrequest.h"

namespace {
// After this many bytes, other exchanges on this thread get their turn.
constexpr qint64 mostAtOnce = 8 * 1024 * 1024;
// An upload that waits for its turn sends this many bytes every 5 seconds, to keep its connection alive. Many servers
// give up a request that brings less than 500 bytes a second.
constexpr qint64 signOfLife = 3072;
constexpr int longestAnswer = 64 * 1024;  // a longer answer isn't from the service: perhaps a proxy's error page

// Adds a mark to the address, by which the CDN tells uploads apart.
QString withUploadSid(const QString& cdnUrl) {
    if (cdnUrl.isEmpty()) return {};
    return cdnUrl + "&yun-sid=" + Singleton<AccountManager>::instance()->getUserDomainId() + '-' +
           QString::number(QDateTime::currentMSecsSinceEpoch()) + '-' +
           QString::number(QRandomGenerator::global()->bounded(1000));
}

int refusalIn(const QByteArray& answerBody) {
    const qint64 result = net::refusalIn(QString::fromUtf8(answerBody));
    if (result == net::Success) return TransferResult::Success;
    return result > net::Failed ? resultOf(result) : TransferResult::Failed;
}

const std::vector<int> networkErrors{QAbstractSocket::ConnectionRefusedError, QAbstractSocket::RemoteHostClosedError,
                                     QAbstractSocket::HostNotFoundError,      QAbstractSocket::SocketAccessError,
                                     QAbstractSocket::SocketTimeoutError,     QAbstractSocket::NetworkError};
}  // namespace

const SocketExchange::FailureRules FileUploader::rules = [] {
    FailureRules made{2, networkErrors, {}};
    for (const int error : networkErrors) made.reportedAs[error] = TransferResult::NetworkFailure;
    made.retryable.push_back(QAbstractSocket::SslInternalError);
    made.retryable.push_back(TransferResult::RequestTimeout);
    return made;
}();

FileUploader::FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, Part part,
                           StopTest stopTest, QObject* parent)
    : SocketExchange(cdnUrl.isEmpty() ? uploadUrl : withUploadSid(cdnUrl), rules, std::move(stopTest), parent),
      m_uploadUrl(uploadUrl),
      m_usesCdn(!cdnUrl.isEmpty()),
      m_filePath(filePath),
      m_part(part) {}

FileUploader::FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 start,
                           qint64 end, StopTest stopTest, QObject* parent)
    : FileUploader(uploadUrl, cdnUrl, filePath, Part{start, end - start + 1, true}, std::move(stopTest), parent) {}

FileUploader::FileUploader(const QString& uploadUrl, const QString& filePath, qint64 start, qint64 end,
                           StopTest stopTest, QObject* parent)
    : FileUploader(uploadUrl, {}, filePath, Part{start, end - start + 1, true}, std::move(stopTest), parent) {}

FileUploader::FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 size,
                           StopTest stopTest, QObject* parent)
    : FileUploader(uploadUrl, cdnUrl, filePath, Part{0, size, false}, std::move(stopTest), parent) {}

FileUploader::FileUploader(const QString& uploadUrl, const QString& filePath, qint64 size, StopTest stopTest,
                           QObject* parent)
    : FileUploader(uploadUrl, {}, filePath, Part{0, size, false}, std::move(stopTest), parent) {}

FileUploader::~FileUploader() { SendTurns::ofProcess().leave(this); }

void FileUploader::startUpload(HTTP_METHOD newMethod, const QMap<QString, QString>& newHeaders) {
    m_method = newMethod;
    m_headers = newHeaders;
    if (m_begunAt == 0) m_begunAt = steadyMs();
    start();
}

QString FileUploader::describe() const {
    return QString("%1 m_start = %2,m_end = %3,m_sentBytes = %4,m_partSize = %5,sliceupload")
        .arg(m_filePath)
        .arg(m_part.begin)
        .arg(m_part.begin + m_part.size - 1)
        .arg(m_sent)
        .arg(m_part.size);
}

int FileUploader::openLocalFile() {
    m_sent = 0;
    if (m_part.begin < 0 || m_part.size < 0) return TransferResult::Failed;
    m_file.close();
    if (!CXFileInfo::CXOpenFile(m_file, m_filePath, QIODevice::ReadOnly | QIODevice::Unbuffered)) {
        CLOUD_LOG(level::critical) << describe() << ", can't open the file: " << m_file.errorString();
        return IsFileInUse(m_filePath) ? TransferResult::FileInUse : TransferResult::Failed;
    }
    const FileStamp now = stampByOwnLinks(m_filePath);
    // The file exists, but stampByOwnLinks() couldn't open it: this process may have too many files open.
    if (!now.exists() && fileStamp(m_filePath).exists()) return TransferResult::Failed;
    const bool isSameAsBefore = now.exists() && fileStamp(m_file.handle()) == now && (!m_stamp || *m_stamp == now);
    if (!isSameAsBefore || (!m_part.isRange && now.size != m_part.size)) return TransferResult::LocalFileChanged;
    m_stamp = std::make_unique<FileStamp>(now);
    return TransferResult::Success;
}

QByteArray FileUploader::makeRequest() {
    Headers others = m_headers;
    for (auto it = others.begin(); it != others.end();) {
        // Leaves out the headers that describe the body's length. setHeaderSocket() adds the right one.
        const QString name = it.key().toLower();
        if (name == "accept-encoding") *it = "identity";  // we can't read a compressed answer
        it = name == "content-length" || name == "transfer-encoding" ? others.erase(it) : ++it;
    }
    return setHeaderSocket(others, quint64(m_part.size)).toUtf8();
}

QString FileUploader::setHeaderSocket(const QMap<QString, QString>& others, quint64 bodySize) const {
    return uploadHead(m_method == PUT ? "PUT" : "POST", url(), bodySize, others);
}

void FileUploader::send() {
    if (m_sent == 0) takeTurn();
    for (qint64 taken = 0; m_sent < m_part.size;) {
        if (taken >= mostAtOnce) return notifyWhenWritable(true);
        const qint64 count = uploadNextChunk();
        if (count == 0) return;
        taken += count;
    }
    flush();
}

qint64 FileUploader::uploadNextChunk() {
    if (!isExchanging() || m_sent == m_part.size) return 0;
    if (shouldStop()) {
        closeAfterStop();
        return 0;
    }
    if (!mayWrite()) {
        flush();  // with TLS, the connection may still hold bytes that it has taken
        return 0;
    }
    const qint64 left = m_part.size - m_sent;
    const qint64 count =
        connection().writeFile(m_file.handle(), m_part.begin + m_sent, m_isItsTurn ? left : qMin(left, signOfLife));
    m_sinceWrite.start();
    if (count > 0) {
        noteActivity();
        m_sent += count;
        return count;
    }
    if (count == Connection::FileFailed) {
        CLOUD_LOG(level::critical) << describe() << " read file failed or eof unexpected, fileSize = " << m_file.size();
        const bool hasChanged = fileStamp(m_filePath) != *m_stamp;  // a program may have saved it, shorter than before
        closeSocket(End::Given, hasChanged ? TransferResult::LocalFileChanged : TransferResult::LocalFileUnreadable);
    } else if (count == Connection::Ended) {
        closeAfterWriting();
    } else {
        notifyWhenWritable(true);
    }
    return 0;
}

void FileUploader::onHeader() {
    m_answerText.clear();
    m_sinceAnswer.start();
    const int status = answer().status();
    m_hasAddressExpired = status == 403 && m_wasEnded;
    if (status == 200 || status == 206) return;
    // Some gateways end each long request with 502 or 504. If that happens while the upload waits for its turn, treat
    // it as a time-out, so that the upload is tried again.
    const bool hasWaitedTooLong = status >= 500 && !m_isItsTurn;
    closeSocket(End::Status, hasWaitedTooLong ? int(TransferResult::RequestTimeout) : status);
}

// Reads the body of the answer. It may contain an error even if the status is good. When all of it has been read, the
// connection can usually be used for the next part.
void FileUploader::receive() {
    char bytes[4096];
    AnswerBody body = answer().body(m_answerText, AnswerHead::Open);
    while (body.state == AnswerBody::Arriving && m_answerText.size() < longestAnswer) {
        const qint64 count = connection().read(bytes, sizeof bytes);
        if (count > 0) {
            m_answerText.append(bytes, int(count));
            m_sinceAnswer.start();
        }
        const bool isSilent = m_sinceAnswer.hasExpired(AnswerHead::SilenceMs);
        const auto open = isSilent ? AnswerHead::Silent : AnswerHead::Open;
        body = answer().body(m_answerText, count == Connection::Ended ? AnswerHead::Ended : open);
        if (body.state == AnswerBody::Arriving && count == 0) return;
        if (body.state == AnswerBody::Arriving && count == Connection::Ended) return onDisconnected();
    }
    if (body.state != AnswerBody::Whole) {
        CLOUD_LOG(level::critical) << describe() << ", the body of the answer is too long or can't be read";
        return closeSocket();
    }
    if (m_answerText.size() == answer().bodySize()) keepConnection();
    judge(body.text);
}

void FileUploader::onTick() {
    if (isExchanging()) takeTurn();
    reportProgress();
    if (hasAnswer()) onReadyRead();  // silence may have ended the answer
}

void FileUploader::takeTurn() {
    if (m_isItsTurn || m_sent == 0) m_sinceTurn.start();
    // Small files and parts don't wait for a turn.
    const bool isNext = m_part.size <= largestQuickSend ||
                        SendTurns::ofProcess().maySend(this, m_begunAt, m_stamp->size, m_part.size - arrived(),
                                                       connection().flight().shortestMs, steadyMs());
    // Some servers and gateways end each request after a certain time. This may be one of them if an earlier attempt
    // has failed. If the upload has waited long, little of that time is left. So it begins a new request
    // when its turn comes.
    const bool hasWaitedLong = m_sinceTurn.hasExpired(pauses().inactivityMs / 6);
    if (isNext && hasWaitedLong && m_wasEnded && m_sent < m_part.size / 4) return closeSocket(End::Again);
    const bool onlyAwaitsAnswer = m_sent == m_part.size;
    m_isItsTurn = isNext || onlyAwaitsAnswer;
    if (onlyAwaitsAnswer) return;
    if (m_isItsTurn) connection().limitQueue();
    if (mayWrite()) notifyWhenWritable(true);
}

// An upload that waits for its turn still sends its first bytes at once, together with the request's head: some servers
// wait for the head only a few seconds. Later it sends some bytes every 5 seconds.
bool FileUploader::mayWrite() const {
    return m_isItsTurn || m_sent == 0 || m_sinceWrite.hasExpired(pauses().inactivityMs / 12);
}

qint64 FileUploader::arrived() const { return qMax<qint64>(m_sent - connection().unsentBytes(), 0); }

void FileUploader::judge(const QByteArray& answerBody) {
    if (const int refusal = refusalIn(answerBody)) {
        CLOUD_LOG(level::critical) << describe() << ", the server refused the bytes, result = " << refusal;
        return closeSocket(End::Given, refusal);
    }
    if (m_sent < m_part.size) {
        CLOUD_LOG(level::critical) << describe() << ", the server confirmed what it hasn't got yet";
        return closeSocket();
    }
    if (fileStamp(m_filePath) != *m_stamp) {
        CLOUD_LOG(level::critical) << describe() << ", the file changed while it was sent";
        return closeSocket(End::Given, TransferResult::LocalFileChanged);
    }
    report(m_part.size);
    closeSocket(End::Complete);
}

int FileUploader::onAttemptEnded(End end) {
    if (end != End::Complete) SendTurns::ofProcess().interrupt(this, end != End::Given);
    if (end != End::Again) m_wasEnded = true;
    if (!m_isItsTurn) forgetRetries();  // while it waits for its turn, any number of attempts may fail
    if (end == End::Complete || shouldStop()) return TransferResult::Success;
    m_sent = 0;
    if (m_part.isRange) report(0);
    return TransferResult::Success;
}

bool FileUploader::awaitsAnswer() const {
    // If the stop test runs between the answer and the outcome, the upload has succeeded all the same.
    return m_sent == m_part.size && (hasAnswer() || (isExchanging() && connection().hasSentAll()));
}

void FileUploader::reportProgress() {
    if (!isExchanging()) return;
    if (m_isItsTurn) return report(qMax(m_reported, arrived()));
    // The few bytes that a waiting upload sends don't count as progress. But report the old number again: the caller
    // may give up an upload that reports nothing for minutes.
    emit bytesWritten(m_reported);
}

void FileUploader::report(qint64 bytes) {
    if (bytes == m_reported) return;
    m_reported = bytes;
    emit bytesWritten(bytes);
}

void FileUploader::onOutcome() {
    SendTurns::ofProcess().leave(this);
    m_file.close();
}

bool FileUploader::moveToOtherAddress() {
    if (!m_usesCdn) return false;
    CLOUD_LOG(level::error) << describe() << ", use cdn to upload fail, will use common uploadUrl to reupload.";
    m_usesCdn = false;
    initUrl(m_uploadUrl, false);
    return true;
}
