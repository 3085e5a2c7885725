/*
 * Runs the HTTP conversation on one connection: serve() reads and parses a head, asks the Site for
 * faults and an answer, and sends that answer. readHead() and readBody() share one buffer, so body
 * bytes or a next request that arrive together with a head are kept for the next reader.
 * m_bodyLeft counts the unread part of the body; it must be zero before another head is read, or
 * the connection has to close. Streamed request bodies and answer bodies pass through pass(),
 * which applies the speed limits and early ends that a test wants. A failure travels upwards as
 * false, and false from serve() ends the connection.
 */
#include "service/http/exchange.h"

#include <QHash>
#include <QUrl>
#include <algorithm>
#include <cstring>

namespace cloudservice {
constexpr size_t MostHead = 64 * 1024;
// Limits only bodies that are held in memory. Streamed ones aren't checked against it.
constexpr qint64 MostBody = 64 * 1024 * 1024;
// Must stay larger than MostHead, or readHead() could run out of room before it refuses a long
// header.
constexpr size_t BufferSize = 256 * 1024;

static QByteArray reason(int status) {
    static const QHash<int, QByteArray> texts{
        {200, "OK"},
        {206, "Partial Content"},
        {302, "Found"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {408, "Request Timeout"},
        {409, "Conflict"},
        {411, "Length Required"},
        {413, "Payload Too Large"},
        {416, "Range Not Satisfiable"},
        {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"},
        {500, "Internal Server Error"},
        {502, "Bad Gateway"},
        {503, "Service Unavailable"},
        {504, "Gateway Timeout"},
    };
    return texts.value(status, "Status");
}

// `new char[]` doesn't clear the buffer, so the system only provides the memory that is really used. Most connections
// use little of it.
Exchange::Exchange(Stream& stream, Site& site, const QString& module, bool secure)
    : m_stream(stream), m_site(site), m_module(module), m_secure(secure), m_buffer(new char[BufferSize]) {}

bool Exchange::readHead(QByteArray& head) {
    static const char blank[] = "\r\n\r\n";
    // Bytes left over from the previous request may already hold a complete head. Then nothing is
    // read from the stream.
    size_t searched = m_first;
    while (true) {
        const char *from = m_buffer.get() + searched, *to = m_buffer.get() + m_last;
        const char* found = std::search(from, to, blank, blank + 4);
        if (found != to) {
            head = QByteArray(m_buffer.get() + m_first, int(found - m_buffer.get() - long(m_first)));
            // Skips the blank line too, so m_first is now at the first byte of the body or of the
            // next request.
            m_first = size_t(found - m_buffer.get()) + 4;
            return true;
        }
        // After this check at most 64 KiB are kept, so at least 192 KiB of the buffer are free for
        // the next read.
        if (m_last - m_first > MostHead) return refuse(431, "The header is longer than 64 KiB.");
        memmove(m_buffer.get(), m_buffer.get() + m_first, m_last - m_first);
        m_last -= m_first;
        m_first = 0;
        // The blank line may be split between two reads, so the last three bytes are searched
        // again. With 100 bytes kept, the search goes on at 97.
        searched = m_last > 3 ? m_last - 3 : 0;
        const qint64 got = m_stream.read(m_buffer.get() + m_last, qint64(BufferSize - m_last));
        // This is also the normal end of a kept connection: the client closes it instead of
        // sending another request, and no answer is due.
        if (got <= 0) return false;
        m_last += size_t(got);
    }
}

bool Exchange::parse(const QByteArray& head, Request& request) {
    // Splitting at the line feed leaves a carriage return at the end of the lines. The trimmed()
    // calls below remove it.
    QList<QByteArray> lines = head.split('\n');
    const QList<QByteArray> first = lines.takeFirst().trimmed().split(' ');
    if (first.size() != 3 || !first[2].startsWith("HTTP/1.") || !first[1].startsWith('/'))
        return refuse(400, "The request line must be: METHOD /path HTTP/1.1");
    request.method = first[0];
    request.target = first[1];
    request.site = m_module;
    request.secure = m_secure;
    // The query is cut off before decoding, so an encoded question mark stays in the path:
    // "/a%3Fb?c=1" gives the path "/a?b" and the query "c=1".
    const int question = request.target.indexOf('?');
    request.path = QUrl::fromPercentEncoding(question < 0 ? request.target : request.target.left(question));
    if (question >= 0) request.query = QUrlQuery(QString::fromUtf8(request.target.mid(question + 1)));

    for (const QByteArray& line : qAsConst(lines)) {
        const int colon = line.indexOf(':');
        if (colon <= 0 || line[colon - 1] == ' ') return refuse(400, "A header line has no name: " + line.trimmed());
        const QByteArray name = line.left(colon).toLower();
        // Names are compared in lower case, so "Host" and "host" count as the same header.
        if (request.headers.contains(name)) return refuse(400, "A header stands there twice: " + name);
        request.headers[name] = line.mid(colon + 1).trimmed();
    }
    if (!request.headers.contains("host")) return refuse(400, "The Host header is missing.");
    if (request.headers.contains("transfer-encoding")) return refuse(411, "The body's length must be told.");

    const QByteArray length = request.header("content-length");
    bool isNumber = true;
    request.contentLength = length.isEmpty() ? 0 : length.toLongLong(&isNumber);
    if (!isNumber || request.contentLength < 0) return refuse(400, "Content-Length is no number.");
    if (length.isEmpty() && request.method != "GET" && request.method != "HEAD")
        return refuse(411, "The body's length must be told.");
    // Set only after all checks. When a request is refused above, m_bodyLeft is still 0 and send()
    // doesn't try to read a body.
    m_bodyLeft = request.contentLength;
    m_continueExpected = request.header("expect").toLower() == "100-continue";
    m_closing = request.header("connection").toLower() == "close" || first[2] == "HTTP/1.0";
    return true;
}

bool Exchange::readBody(const std::function<bool(const char*, qint64)>& sink) {
    // If body bytes are already in the buffer, the client hasn't waited, and the interim answer is
    // left out.
    if (m_continueExpected && m_bodyLeft > 0 && m_first == m_last) {
        static const char go[] = "HTTP/1.1 100 Continue\r\n\r\n";
        if (!m_stream.write(go, sizeof go - 1)) return false;
    }
    // send() takes a flag that is still set as a sign that the client is waiting, so it is cleared
    // as soon as the body is asked for.
    m_continueExpected = false;
    while (m_bodyLeft > 0) {
        if (m_first == m_last) {
            // Asks for no more than the rest of the body, so this read can't take bytes of the
            // next request.
            const qint64 got = m_stream.read(m_buffer.get(), std::min(m_bodyLeft, qint64(BufferSize)));
            if (got <= 0) {
                // The body can't be completed, so serve() must not send an answer.
                m_over = true;
                return false;
            }
            m_first = 0;
            m_last = size_t(got);
        }
        // The buffer can hold more than this body. With 100 bytes left and 150 in the buffer, the
        // sink gets 100, and 50 stay for the next readHead().
        const qint64 size = std::min(m_bodyLeft, qint64(m_last - m_first));
        const char* data = m_buffer.get() + m_first;
        // The bytes count as used before the sink sees them. If it fails, the counters still match
        // the stream, and send() can skip the rest.
        m_first += size_t(size);
        m_bodyLeft -= size;
        if (!sink(data, size)) return false;
    }
    return true;
}

bool Exchange::readWholeBody(Request& request) {
    // Checked before the reservation, so a huge Content-Length takes no memory. It also keeps the
    // sizes within the range of int.
    if (request.contentLength > MostBody) return refuse(413, "The body is longer than 64 MiB.");
    request.body.reserve(int(request.contentLength));
    return readBody([&](const char* data, qint64 size) {
        request.body.append(data, int(size));
        return true;
    });
}

bool Exchange::serve() {
    QByteArray head;
    Request request;
    // The state of the previous request is cleared before reading, because a refusal already goes
    // through send(), which uses both fields.
    m_trouble = {};
    m_bodyLeft = 0;
    if (!readHead(head) || !parse(head, request)) return false;
    // Must come before the body is read: a streamed body passes through pass(), which looks at
    // m_trouble.
    m_trouble = m_site.trouble(request);

    if (!m_site.streams(request)) {
        if (!readWholeBody(request)) return false;
    } else {
        // The handler pulls the body through this function from inside answer(). pass() may divide
        // a piece further, and `at` is then the offset within that piece, not within the body.
        request.stream = [this](const auto& sink) {
            return readBody([&](const char* data, qint64 size) {
                return pass(size, [&](qint64 at, qint64 part) { return sink(data + at, part); });
            });
        };
    }

    if (!request.stream && m_trouble.delayMs > 0) {
        end(End::Close);
        m_stream.pause(m_trouble.delayMs);
    }
    for (const auto& step : m_trouble.steps) step();
    // The handler does the work twice, as if the request had arrived twice, and the first answer
    // is dropped. Streamed requests are left out, since their body can be read only once.
    if (!request.stream && m_trouble.isRepeated) m_site.answer(request);
    Response response = m_trouble.answer ? std::move(*m_trouble.answer) : m_site.answer(request);
    // m_over can also have been set during answer(), when a streamed body broke off.
    if (m_trouble.answerLost || m_over) {
        m_site.answering(request, 0);  // count the request before the client sees that the connection closes
        if (!m_over) end(End::Close);
        return false;
    }
    for (const auto& change : m_trouble.changes) change(response);
    m_site.answering(request, response.status);
    // m_closing is tested after send(), which may still set it.
    return send(response) && !m_closing;
}

bool Exchange::refuse(int status, const QByteArray& why) {
    // Where the next request would start is uncertain after a refusal, so the connection isn't
    // used again. This is set first so that the answer says so.
    m_closing = true;
    send(Response::text(status, "text/plain", why + "\n"));
    return false;
}

bool Exchange::send(const Response& response) {
    // The handler may have left a part of the body unread. If that is short, read and ignore it. Otherwise close the
    // connection after the answer. Also close it if the client still waits for "100 Continue" before it sends the body.
    if (m_bodyLeft > 1024 * 1024 || (m_bodyLeft > 0 && m_continueExpected)) m_closing = true;
    if (m_bodyLeft > 0 && !m_closing) readBody([](const char*, qint64) { return true; });

    // A test can remove Content-Length. Then the end of the connection must show the client where the body ends.
    if (response.headers.contains("Content-Length") && response.headers["Content-Length"].isNull()) m_closing = true;

    const qint64 length = response.content ? response.length : response.body.size();
    QByteArray bytes = "HTTP/1.1 " + QByteArray::number(response.status) + ' ' + reason(response.status) + "\r\n";
    for (auto header = response.headers.begin(); header != response.headers.end(); ++header)
        if (!header.value().isNull()) bytes += header.key() + ": " + header.value() + "\r\n";
    // A header with a null value is skipped above but still counts as contained, so a removed
    // Content-Length isn't added again here.
    if (!response.headers.contains("Content-Length")) bytes += "Content-Length: " + QByteArray::number(length) + "\r\n";
    if (m_closing) bytes += "Connection: close\r\n";
    bytes += "\r\n";

    if (response.content) return m_stream.write(bytes.constData(), bytes.size()) && sendContent(response);
    // Head and body go out in one write, so a small answer isn't spread over several packets.
    if (m_trouble.isHarmless()) {
        bytes += response.body;
        return m_stream.write(bytes.constData(), bytes.size());
    }
    // The head is written whole. Speed limits and early ends apply to the body alone.
    return m_stream.write(bytes.constData(), bytes.size()) &&
           pass(length, [&](qint64 at, qint64 size) { return m_stream.write(response.body.constData() + at, size); });
}

bool Exchange::sendContent(const Response& response) {
    const auto source = response.content->reader();
    const int file = m_stream.canSendFiles() ? source->file() : -1;
    if (file >= 0)
        return pass(response.length,
                    [&](qint64 at, qint64 size) { return m_stream.sendFile(file, response.offset + at, size); });

    const std::unique_ptr<char[]> block(new char[BufferSize]);
    // A piece may be larger than the block: without faults it is the whole length. 600 KiB are
    // copied in steps of 256, 256 and 88 KiB.
    return pass(response.length, [&](qint64 at, qint64 size) {
        for (qint64 done = 0; done < size;) {
            const qint64 step = std::min(size - done, qint64(BufferSize));
            // The status and length have already been sent, so a read error can only be shown by
            // ending the connection early.
            if (!source->read(response.offset + at + done, block.get(), step)) return false;
            if (!m_stream.write(block.get(), step)) return false;
            done += step;
        }
        return true;
    });
}

bool Exchange::pass(qint64 size, const std::function<bool(qint64, qint64)>& piece) {
    if (m_trouble.isHarmless()) return piece(0, size);
    for (qint64 at = 0; at < size;) {
        qint64 wanted = std::min<qint64>(size - at, 1024 * 1024);
        if (m_trouble.bytesPerSecond > 0) {
            // Aims at twenty pieces per second: at 100000 bytes per second, 5000 bytes follow each
            // pause of 50 ms. Below 20 bytes per second the division gives 0, so one byte is the
            // least, and the pause grows instead.
            wanted = std::min(wanted, std::max<qint64>(1, m_trouble.bytesPerSecond / 20));
            if (!m_stream.pause(int(1000 * wanted / m_trouble.bytesPerSecond))) return end(End::Close);
        }
        End how = End::Close;
        const qint64 allowed = m_trouble.allow(wanted, how);
        // If fewer bytes are allowed than wanted, those still go through before the connection
        // ends, so the cut comes at the exact byte.
        if (allowed > 0 && !piece(at, allowed)) return false;
        if (allowed < wanted) return end(how);
        at += allowed;
    }
    return true;
}

// Returns false in every case, so that callers can end the connection and report the failure in
// one statement.
bool Exchange::end(End how) {
    m_over = true;
    // Waits without a limit until the client hangs up or Stream::interrupt() shuts the socket
    // down. Then the stream is closed as usual.
    if (how == End::Stall) m_stream.pause(-1);
    how == End::Reset ? m_stream.reset() : m_stream.close();
    return false;
}

}  // namespace cloudservice
