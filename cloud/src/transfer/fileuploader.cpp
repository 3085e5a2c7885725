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
// While it's the turn of others, so many bytes each 5 seconds keep a connection alive. Many servers give up a request that
// brings less than 500 bytes a second.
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
      uploadUrl(uploadUrl),
      usesCdn(!cdnUrl.isEmpty()),
      filePath(filePath),
      part(part) {}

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
    method = newMethod;
    headers = newHeaders;
    start();
}

QString FileUploader::describe() const {
    return QString("%1 m_start = %2,m_end = %3,m_sentBytes = %4,m_partSize = %5,sliceupload")
        .arg(filePath)
        .arg(part.begin)
        .arg(part.begin + part.size - 1)
        .arg(sent)
        .arg(part.size);
}

int FileUploader::openLocalFile() {
    sent = 0;
    sinceWrite.start();
    if (part.begin < 0 || part.size < 0) return TransferResult::Failed;
    file.close();
    if (!CXFileInfo::CXOpenFile(file, filePath, QIODevice::ReadOnly | QIODevice::Unbuffered)) {
        CLOUD_LOG(level::critical) << describe() << ", can't open the file: " << file.errorString();
        return IsFileInUse(filePath) ? TransferResult::FileInUse : TransferResult::Failed;
    }
    const FileStamp now = stampByOwnLinks(filePath);
    // The file exists, but stampByOwnLinks() couldn't open it: this process may have too many files open.
    if (!now.exists() && fileStamp(filePath).exists()) return TransferResult::Failed;
    const bool isSameAsBefore = now.exists() && fileStamp(file.handle()) == now && (!stamp || *stamp == now);
    if (!isSameAsBefore || (!part.isRange && now.size != part.size)) return TransferResult::LocalFileChanged;
    stamp = std::make_unique<FileStamp>(now);
    return TransferResult::Success;
}

QByteArray FileUploader::makeRequest() {
    Headers others = headers;
    for (auto it = others.begin(); it != others.end();) {
        // Leaves out the headers that describe the body's length. setHeaderSocket() adds the right one.
        const QString name = it.key().toLower();
        if (name == "accept-encoding") *it = "identity";  // we can't read a compressed answer
        it = name == "content-length" || name == "transfer-encoding" ? others.erase(it) : ++it;
    }
    return setHeaderSocket(others, quint64(part.size)).toUtf8();
}

QString FileUploader::setHeaderSocket(const QMap<QString, QString>& others, quint64 bodySize) const {
    return uploadHead(method == PUT ? "PUT" : "POST", url(), bodySize, others);
}

void FileUploader::send() {
    if (sent == 0) takeTurn();
    for (qint64 taken = 0; sent < part.size;) {
        if (taken >= mostAtOnce) return notifyWhenWritable(true);
        const qint64 count = uploadNextChunk();
        if (count == 0) return;
        taken += count;
    }
    flush();
}

qint64 FileUploader::uploadNextChunk() {
    if (!isExchanging() || sent == part.size) return 0;
    if (shouldStop()) {
        closeAfterStop();
        return 0;
    }
    if (!mayWrite()) {
        notifyWhenWritable(false);
        return 0;
    }
    const qint64 left = part.size - sent;
    const qint64 count =
        connection().writeFile(file.handle(), part.begin + sent, isItsTurn ? left : qMin(left, signOfLife));
    sinceWrite.start();
    if (count > 0) {
        noteActivity();
        sent += count;
        return count;
    }
    if (count == Connection::FileFailed) {
        CLOUD_LOG(level::critical) << describe() << " read file failed or eof unexpected, fileSize = " << file.size();
        closeSocket(End::Given, TransferResult::LocalFileUnreadable);
    } else if (count == Connection::Ended) {
        closeAfterWriting();
    } else {
        notifyWhenWritable(true);
    }
    return 0;
}

void FileUploader::onHeader() {
    answerText.clear();
    sinceAnswer.start();
    const int status = answer().status();
    if (status != 200 && status != 206) closeSocket(End::Status, status);
}

// Reads the body of the answer. It may contain an error even if the status is good. When all of it has been read, the
// connection can usually be used for the next part.
void FileUploader::receive() {
    char bytes[4096];
    AnswerBody body = answer().body(answerText, AnswerHead::Open);
    while (body.state == AnswerBody::Arriving && answerText.size() < longestAnswer) {
        const qint64 count = connection().read(bytes, sizeof bytes);
        if (count > 0) {
            answerText.append(bytes, int(count));
            sinceAnswer.start();
        }
        const bool isSilent = sinceAnswer.hasExpired(AnswerHead::SilenceMs);
        const auto open = isSilent ? AnswerHead::Silent : AnswerHead::Open;
        body = answer().body(answerText, count == Connection::Ended ? AnswerHead::Ended : open);
        if (body.state == AnswerBody::Arriving && count == 0) return;
        if (body.state == AnswerBody::Arriving && count == Connection::Ended) return onDisconnected();
    }
    if (body.state != AnswerBody::Whole) {
        CLOUD_LOG(level::critical) << describe() << ", the body of the answer is too long or can't be read";
        return closeSocket();
    }
    if (answerText.size() == answer().bodySize()) keepConnection();
    judge(body.text);
}

void FileUploader::onTick() {
    if (isExchanging()) takeTurn();
    reportProgress();
    if (hasAnswer()) onReadyRead();  // silence may have ended the answer
}

void FileUploader::takeTurn() {
    // Small files are sent at once, most of them by quickSend().
    isItsTurn = part.size <= largestQuickSend || SendTurns::ofProcess().next(this, stamp->size, part.size - arrived(),
                                                                             connection().flight(), steadyMs());
    if (sent == part.size) return;
    if (isItsTurn) connection().limitQueue();
    if (mayWrite()) notifyWhenWritable(true);
}

bool FileUploader::mayWrite() const { return isItsTurn || sinceWrite.hasExpired(pauses().inactivityMs / 12); }

qint64 FileUploader::arrived() const { return qMax<qint64>(sent - connection().unsentBytes(), 0); }

void FileUploader::judge(const QByteArray& answerBody) {
    if (const int refusal = refusalIn(answerBody)) {
        CLOUD_LOG(level::critical) << describe() << ", the server refused the bytes, result = " << refusal;
        return closeSocket(End::Given, refusal);
    }
    if (sent < part.size) {
        CLOUD_LOG(level::critical) << describe() << ", the server confirmed what it hasn't got yet";
        return closeSocket();
    }
    if (fileStamp(filePath) != *stamp) {
        CLOUD_LOG(level::critical) << describe() << ", the file changed while it was sent";
        return closeSocket(End::Given, TransferResult::LocalFileChanged);
    }
    report(part.size);
    closeSocket(End::Complete);
}

int FileUploader::onAttemptEnded(End end) {
    SendTurns::ofProcess().leave(this);
    if (!isItsTurn) forgetRetries();  // the line may be cut many times while an upload waits
    if (end == End::Complete || shouldStop()) return TransferResult::Success;
    sent = 0;
    if (part.isRange) report(0);
    return TransferResult::Success;
}

bool FileUploader::awaitsAnswer() const {
    // If the stop test runs between the answer and the outcome, the upload has succeeded all the same.
    return sent == part.size && (hasAnswer() || (isExchanging() && connection().hasSentAll()));
}

void FileUploader::reportProgress() {
    if (isExchanging()) report(qMax(reported, arrived()));
}

void FileUploader::report(qint64 bytes) {
    if (bytes == reported) return;
    reported = bytes;
    emit bytesWritten(bytes);
}

void FileUploader::onOutcome() { file.close(); }

bool FileUploader::moveToOtherAddress() {
    if (!usesCdn) return false;
    CLOUD_LOG(level::error) << describe() << ", use cdn to upload fail, will use common uploadUrl to reupload.";
    usesCdn = false;
    initUrl(uploadUrl, false);
    return true;
}
