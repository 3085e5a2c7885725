#include "connection.h"

#include <algorithm>
#include <utility>

#include "base/http/trust.h"
#include "base/steadyms.h"
#include "platform/filebytes.h"
#include "platform/systemerror.h"
#include "sendlimits.h"

namespace {
constexpr qint64 clearTextSize = 64 * 1024;  // fits into the processor's cache
// The TLS library may have taken up to this many bytes of an incomplete record from the socket already. setWakeSize()
// subtracts them. Otherwise the socket could wait for more bytes than are still to come.
constexpr qint64 recordRest = 17 * 1024;

QAbstractSocket::SocketError socketError(int systemError) {
    switch (systemError) {
        case ECONNREFUSED: return QAbstractSocket::ConnectionRefusedError;
        case ECONNRESET:
        case EPIPE: return QAbstractSocket::RemoteHostClosedError;
        case ETIMEDOUT: return QAbstractSocket::SocketTimeoutError;
        case ENOMEM:
        case ENOBUFS: return QAbstractSocket::SocketResourceError;
        default: return QAbstractSocket::NetworkError;
    }
}

bool isFileError(int systemError) { return systemError == EIO || systemError == EISDIR || systemError == ESTALE; }
}  // namespace

QString Origin::key() const {
    return (isSecure ? "tls " + extraCaFile() : QStringLiteral("plain")) + ' ' + host + ' ' + QString::number(port) +
           ' ' + QString::number(proxy.type()) + ' ' + proxy.hostName() + ' ' + QString::number(proxy.port());
}

Connection::Connection(int socket, const Origin& origin)
    : handle(socket), isSecure(origin.isSecure), originKey(origin.key()) {
    if (isSecure) ssl = newTlsClient(handle, origin.host, output);
}

Connection::~Connection() {
    if (ssl && isIdle()) {
        SSL_shutdown(ssl.get());
        flush();
    }
    ssl.reset();
    tcpstream::close(handle);
}

qint64 Connection::fail(QAbstractSocket::SocketError error, const QString& text) {
    failure = error;
    failureText = text;
    return Ended;
}

qint64 Connection::failBySystem() {
    const int number = lastSystemError();
    return fail(socketError(number), systemErrorText(number));
}

qint64 Connection::failByTls(int result) {
    const int systemError = lastSystemError();
    const bool isGreeting = !SSL_is_init_finished(ssl.get());
    switch (SSL_get_error(ssl.get(), result)) {
        case SSL_ERROR_WANT_READ:
        case SSL_ERROR_WANT_WRITE: return 0;
        case SSL_ERROR_ZERO_RETURN: return fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
        case SSL_ERROR_SYSCALL:
            return systemError ? fail(socketError(systemError), systemErrorText(systemError))
                               : fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
        default: break;
    }
    if (ERR_GET_REASON(ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING) {
        tlsErrorText(nullptr);
        return fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
    }
    return fail(isGreeting ? QAbstractSocket::SslHandshakeFailedError : QAbstractSocket::SslInternalError,
                tlsErrorText(isGreeting ? ssl.get() : nullptr));
}

qint64 Connection::shakeHands() {
    if (!isSecure) return 1;
    if (!ssl) return fail(QAbstractSocket::SslHandshakeFailedError, "no TLS for this host");
    ERR_clear_error();
    const int result = SSL_do_handshake(ssl.get());
    if (result != 1 && failByTls(result) == Ended) {
        tcpstream::send(handle, output.data(), output.size(), false);  // tells the server why TLS has failed
        return Ended;
    }
    const qint64 flushed = flush();
    return flushed == 1 && result != 1 ? 0 : flushed;
}

qint64 Connection::read(char* data, qint64 size) {
    if (!putBackBytes.isEmpty()) {
        const int count = int(std::min<qint64>(size, putBackBytes.size()));
        std::copy_n(putBackBytes.constData(), count, data);
        putBackBytes.remove(0, count);
        return count;
    }
    if (!isSecure) {
        const qint64 count = tcpstream::receive(handle, data, size);
        if (count >= 0) return count;
        return count == tcpstream::Ended ? fail(QAbstractSocket::RemoteHostClosedError, "closed by the server")
                                         : failBySystem();
    }
    qint64 done = 0;
    while (done < size) {  // SSL_read() returns one TLS record at most
        ERR_clear_error();
        const int count = SSL_read(ssl.get(), data + done, int(std::min<qint64>(size - done, 1 << 30)));
        if (count <= 0) {
            // Return the bytes that have arrived. The next call will report the error.
            const qint64 result = done > 0 ? done : failByTls(count);
            if (result != Ended) flush();  // the server may have begun another handshake, which needs an answer
            return result;
        }
        done += count;
    }
    return done;
}

bool Connection::hasMoreInside() const { return !putBackBytes.isEmpty() || (isSecure && SSL_has_pending(ssl.get())); }

void Connection::write(const QByteArray& head) {
    if (isSecure)
        SSL_write(ssl.get(), head.constData(), head.size());
    else
        output.add(head.constData(), head.size());
}

qint64 Connection::flush(bool moreFollows) {
    while (!output.isEmpty()) {
        const qint64 count = tcpstream::send(handle, output.data(), output.size(), moreFollows);
        if (count < 0) return failBySystem();
        if (count == 0) return 0;
        output.take(int(count));
    }
    return 1;
}

qint64 Connection::writeFile(int file, qint64 offset, qint64 size) {
    if (sendLimit > 0) {
        // The system takes up to 64 KiB more than limitUnsent() allows.
        if (const qint64 flushed = flush(true); flushed != 1) return flushed;
        size = std::min(size, sendLimit - unsentBytes());
        if (size <= 0) return 0;
    }
    if (isSecure) return encryptFile(file, offset, size);
    if (const qint64 flushed = flush(true); flushed != 1) return flushed;
    const qint64 count = tcpstream::sendFile(handle, file, offset, size);
    if (count >= 0) return count;
    return count == tcpstream::Ended || isFileError(lastSystemError()) ? FileFailed : failBySystem();
}

qint64 Connection::encryptFile(int file, qint64 offset, qint64 size) {
    if (output.size() >= clearTextSize)
        if (const qint64 flushed = flush(); flushed != 1) return flushed;
    if (!clearText) clearText.reset(new char[clearTextSize]);
    const qint64 wanted = std::min(size, clearTextSize);
    if (readFileAt(file, clearText.get(), wanted, offset) != wanted) return FileFailed;
    ERR_clear_error();
    const int count = SSL_write(ssl.get(), clearText.get(), int(wanted));
    if (count <= 0 && failByTls(count) == Ended) return Ended;
    return flush() == Ended ? qint64(Ended) : std::max(count, 0);
}

qint64 Connection::unsentBytes() const { return output.size() + tcpstream::unsentBytes(handle); }

void Connection::limitQueue() { limitUnsent(SendLimits::ofProcess().next(this, sendLimit, flight(), steadyMs())); }

void Connection::limitUnsent(qint64 limit) {
    if (std::exchange(sendLimit, limit) != limit) tcpstream::limitUnsent(handle, int(limit));
}

bool Connection::isIdle() const { return output.isEmpty() && !hasMoreInside() && tcpstream::isIdle(handle); }

void Connection::setWakeSize(int bytes) {
    if (isSecure) bytes -= recordRest;
    bytes = std::max(bytes, 1);
    if (bytes == wakeSize || (bytes > wakeSize && !tcpstream::mayWakeLate(handle, bytes))) return;
    tcpstream::setWakeSize(handle, bytes);
    wakeSize = bytes;
}
