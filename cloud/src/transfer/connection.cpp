/*
 * Moves bytes between an upload or download and a non-blocking socket. Request heads and
 * everything that TLS produces are queued in m_output, which flush() hands to the socket as far as
 * it has room; file content without TLS goes from the file to the socket directly, once that queue
 * is empty. With TLS, shakeHands() must have returned 1 before anything is read or written.
 * Failures are stored by fail(), whose result Ended travels up to the caller.
 */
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

// Sending a file reports trouble with the file and with the socket through the same system error.
// These numbers blame the file, so the connection isn't reported as broken.
bool isFileError(int systemError) { return systemError == EIO || systemError == EISDIR || systemError == ESTALE; }
}  // namespace

// The CA file is part of the key, so a connection made under other trust settings isn't reused.
// For host "files", port 80 and no proxy the key is "plain files 80 2  0".
QString Origin::key() const {
    return (isSecure ? "tls " + extraCaFile() : QStringLiteral("plain")) + ' ' + host + ' ' + QString::number(port) +
           ' ' + QString::number(proxy.type()) + ' ' + proxy.hostName() + ' ' + QString::number(proxy.port());
}

Connection::Connection(int socket, const Origin& origin)
    : m_handle(socket), m_isSecure(origin.isSecure), m_originKey(origin.key()) {
    if (m_isSecure) m_ssl = newTlsClient(m_handle, origin.host, m_output);
}

// TLS says goodbye only on an idle connection. In the middle of an exchange the socket is just
// closed. flush() tries once and doesn't wait, so the goodbye may get lost.
Connection::~Connection() {
    if (m_ssl && isIdle()) {
        SSL_shutdown(m_ssl.get());
        flush();
    }
    m_ssl.reset();
    tcpstream::close(m_handle);
}

qint64 Connection::fail(QAbstractSocket::SocketError error, const QString& text) {
    m_failure = error;
    m_failureText = text;
    return Ended;
}

qint64 Connection::failBySystem() {
    const int number = lastSystemError();
    return fail(socketError(number), systemErrorText(number));
}

qint64 Connection::failByTls(int result) {
    // Read first, because the calls below could overwrite the system's error number.
    const int systemError = lastSystemError();
    const bool isGreeting = !SSL_is_init_finished(m_ssl.get());
    switch (SSL_get_error(m_ssl.get(), result)) {
        case SSL_ERROR_WANT_READ:
        case SSL_ERROR_WANT_WRITE: return 0;
        case SSL_ERROR_ZERO_RETURN: return fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
        case SSL_ERROR_SYSCALL:
            return systemError ? fail(socketError(systemError), systemErrorText(systemError))
                               : fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
        default: break;
    }
    // OpenSSL can report a connection cut without a goodbye as a protocol error. Callers should
    // see the same error as for any other close by the server. Peeking leaves the entry in the
    // queue for tlsErrorText().
    if (ERR_GET_REASON(ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING) {
        tlsErrorText(nullptr);
        return fail(QAbstractSocket::RemoteHostClosedError, "closed by the server");
    }
    return fail(isGreeting ? QAbstractSocket::SslHandshakeFailedError : QAbstractSocket::SslInternalError,
                tlsErrorText(isGreeting ? m_ssl.get() : nullptr));
}

qint64 Connection::shakeHands() {
    if (!m_isSecure) return 1;
    if (!m_ssl) return fail(QAbstractSocket::SslHandshakeFailedError, "no TLS for this host");
    // SSL_get_error() also looks at the thread's error queue. An entry left by another connection
    // on this thread would make this one seem broken.
    ERR_clear_error();
    const int result = SSL_do_handshake(m_ssl.get());
    if (result != 1 && failByTls(result) == Ended) {
        tcpstream::send(m_handle, m_output.data(), m_output.size(), false);  // tells the server why TLS has failed
        return Ended;
    }
    const qint64 flushed = flush();
    // Returns 1 only when the handshake is finished and its last message is with the socket. If
    // the socket is full, the result is 0, and the next call goes on with flushing.
    return flushed == 1 && result != 1 ? 0 : flushed;
}

qint64 Connection::read(char* data, qint64 size) {
    if (!m_putBackBytes.isEmpty()) {
        const int count = int(std::min<qint64>(size, m_putBackBytes.size()));
        std::copy_n(m_putBackBytes.constData(), count, data);
        m_putBackBytes.remove(0, count);
        return count;
    }
    if (!m_isSecure) {
        const qint64 count = tcpstream::receive(m_handle, data, size);
        if (count >= 0) return count;
        return count == tcpstream::Ended ? fail(QAbstractSocket::RemoteHostClosedError, "closed by the server")
                                         : failBySystem();
    }
    qint64 done = 0;
    // Reading goes on until the buffer is full or TLS has no more, because the socket's notifier
    // stays silent about bytes that are already inside the TLS library.
    while (done < size) {  // SSL_read() returns one TLS record at most
        ERR_clear_error();
        const int count = SSL_read(m_ssl.get(), data + done, int(std::min<qint64>(size - done, 1 << 30)));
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

// SSL_has_pending() also counts bytes that aren't decrypted yet, so even a part of a record makes
// this true.
bool Connection::hasMoreInside() const {
    return !m_putBackBytes.isEmpty() || (m_isSecure && SSL_has_pending(m_ssl.get()));
}

void Connection::write(const QByteArray& head) {
    if (m_isSecure)
        SSL_write(m_ssl.get(), head.constData(), head.size());
    else
        m_output.add(head.constData(), head.size());
}

qint64 Connection::flush(bool moreFollows) {
    while (!m_output.isEmpty()) {
        const qint64 count = tcpstream::send(m_handle, m_output.data(), m_output.size(), moreFollows);
        if (count < 0) return failBySystem();
        if (count == 0) return 0;
        m_output.take(int(count));
    }
    return 1;
}

qint64 Connection::writeFile(int file, qint64 offset, qint64 size) {
    if (m_sendLimit > 0) {
        // The system takes up to 64 KiB more than limitUnsent() allows.
        if (const qint64 flushed = flush(true); flushed != 1) return flushed;
        // With a limit of 256 KiB and 200 KiB still unsent, at most 56 KiB are written now.
        size = std::min(size, m_sendLimit - unsentBytes());
        if (size <= 0) return 0;
    }
    if (m_isSecure) return encryptFile(file, offset, size);
    // The file's bytes bypass m_output. Without this flush they could overtake the request's head.
    if (const qint64 flushed = flush(true); flushed != 1) return flushed;
    const qint64 count = tcpstream::sendFile(m_handle, file, offset, size);
    if (count >= 0) return count;
    // Ended means here that the file has ended too early, not the connection as in read().
    return count == tcpstream::Ended || isFileError(lastSystemError()) ? FileFailed : failBySystem();
}

qint64 Connection::encryptFile(int file, qint64 offset, qint64 size) {
    if (m_output.size() >= clearTextSize)
        if (const qint64 flushed = flush(); flushed != 1) return flushed;
    if (!m_clearText) m_clearText.reset(new char[clearTextSize]);
    const qint64 wanted = std::min(size, clearTextSize);
    if (readFileAt(file, m_clearText.get(), wanted, offset) != wanted) return FileFailed;
    ERR_clear_error();
    const int count = SSL_write(m_ssl.get(), m_clearText.get(), int(wanted));
    if (count <= 0 && failByTls(count) == Ended) return Ended;
    // Encrypted bytes count as written even if the socket takes none of them now, because m_output
    // keeps them. If this returned 0 instead, the caller would send the same part of the file
    // again.
    return flush() == Ended ? qint64(Ended) : std::max(count, 0);
}

qint64 Connection::unsentBytes() const { return m_output.size() + tcpstream::unsentBytes(m_handle); }

void Connection::limitQueue() { limitUnsent(SendLimits::ofProcess().next(this, m_sendLimit, flight(), steadyMs())); }

void Connection::limitUnsent(qint64 limit) {
    // The system is called only if the limit has changed, since limitQueue() comes here several
    // times a second.
    if (std::exchange(m_sendLimit, limit) != limit) tcpstream::limitUnsent(m_handle, int(limit));
}

// Bytes left inside would be taken for the beginning of the next answer, so they rule out reuse as
// much as unsent output does.
bool Connection::isIdle() const { return m_output.isEmpty() && !hasMoreInside() && tcpstream::isIdle(m_handle); }

void Connection::setWakeSize(int bytes) {
    // A wish for 65536 bytes becomes 48128 with TLS. Small wishes fall below zero and are raised
    // to 1, which wakes at the first byte.
    if (m_isSecure) bytes -= recordRest;
    bytes = std::max(bytes, 1);
    // Lowering the size is always allowed, raising it only if mayWakeLate() agrees. After a
    // refusal m_wakeSize keeps the old value, so a later call tries again.
    if (bytes == m_wakeSize || (bytes > m_wakeSize && !tcpstream::mayWakeLate(m_handle, bytes))) return;
    tcpstream::setWakeSize(m_handle, bytes);
    m_wakeSize = bytes;
}
