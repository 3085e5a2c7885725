/*
 * Turns a GET or POST into one libcurl transfer over an HttpConnection. Both forms of post() and
 * get() end in exchange(), which sets the options, performs the request, and keeps the error text,
 * the connection state and the answer's time in members for the caller to query. checkNet() only
 * connects, and of these members it replaces just the error text.
 */
#include "base/http/chttpbase2.h"

#include <algorithm>
#include <new>

#include "base/http/httpconnection.h"

namespace {
constexpr int DefaultTimeoutMs = 30000;
constexpr long SlowestBytesPerSecond = 100;       // a single packet in several seconds is more
constexpr long LongestExchange = 10;              // times the limit for silence
constexpr int MaxAnswerSize = 512 * 1024 * 1024;  // much more than any answer has; a QByteArray holds at most 2 GiB

// libcurl calls this for each piece of the body. A result other than the number of bytes given
// makes libcurl end the transfer with an error, so 0 refuses a body that grows too large.
// Exceptions must not pass through libcurl's C code, so a lack of memory ends the transfer in the
// same way.
size_t collectBody(char* data, size_t size, size_t count, void* target) {
    auto& body = *static_cast<QByteArray*>(target);
    const size_t bytes = size * count;
    if (body.size() + bytes > MaxAnswerSize) return 0;
    try {
        body.append(data, static_cast<int>(bytes));
    } catch (const std::bad_alloc&) {
        return 0;
    }
    return bytes;
}

// On a slow or busy line, a long answer may take minutes, and asking again wouldn't help. So the limit is for the time in
// which next to nothing is sent or received.
void limitSilence(CURL* curl, long ms) {
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, SlowestBytesPerSecond);
    // This option takes whole seconds, and 0 would switch the limit off, so 500 ms becomes 1 s.
    // The default of 30000 ms allows 30 s of silence and 300 s for the whole exchange.
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, std::max(ms / 1000, 1L));
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, LongestExchange * ms);
}
}  // namespace

CHttpBase2::CHttpBase2(int, int timeoutMs) : m_timeoutMs(timeoutMs > 0 ? timeoutMs : DefaultTimeoutMs) {}

int CHttpBase2::post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
                     QString& responseBody) {
    QByteArray bytes;
    const int result = post(url, body, headers, responseHead, bytes);
    responseBody = QString::fromUtf8(bytes);
    return result;
}

int CHttpBase2::post(const QString& url, const QByteArray& body, const Headers& headers, QString& responseHead,
                     QByteArray& responseBody) {
    return exchange(url, &body, headers, responseHead, responseBody);
}

int CHttpBase2::get(const QString& url, const Headers& headers, QString& responseHead, QByteArray& responseBody, bool) {
    return exchange(url, nullptr, headers, responseHead, responseBody);
}

// A null `body` means GET; an empty one is still a POST.
int CHttpBase2::exchange(const QString& url, const QByteArray* body, const Headers& headers, QString& responseHead,
                         QByteArray& responseBody) {
    responseHead.clear();
    responseBody.clear();
    HttpConnection connection(url, m_port);
    if (connection.isUsable()) {
        CURL* curl = connection.handle();
        connection.setHeaders(headers);
        connection.limitConnecting(m_timeoutMs);
        limitSilence(curl, m_timeoutMs);
        curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");  // accepts all compressions that libcurl knows
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, &collectBody);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, &responseBody);
        if (m_isAlwaysNew) {
            curl_easy_setopt(curl, CURLOPT_FRESH_CONNECT, 1L);
            curl_easy_setopt(curl, CURLOPT_FORBID_REUSE, 1L);
        }
        connection.endWhen(m_mustEnd);
        if (!body) {
            // Only a GET may be sent again: a repeated POST could be carried out twice.
            connection.allowRepeating();
        } else {
            curl_easy_setopt(curl, CURLOPT_POST, 1L);
            // libcurl doesn't copy these bytes, so `body` must stay unchanged until perform()
            // returns.
            curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body->constData());
            curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body->size()));
        }
    }
    const int result = connection.perform();
    if (connection.head().status == 0) responseBody.clear();  // without a status, the body is a proxy's error page
    responseHead = QString::fromUtf8(connection.head().text);
    const QByteArray date = connection.head().value("date");
    // curl_getdate() returns -1 for a date that it can't read. That becomes 0, as for a missing
    // header.
    m_answerTime = date.isEmpty() ? 0 : qMax<qint64>(curl_getdate(date.constData(), nullptr), 0);
    m_networkError = connection.errorText();
    m_hasConnected = connection.hasConnected();
    return result;
}

int CHttpBase2::checkNet(const QString& host, int probedPort, bool) {
    // The range is checked before the cast, because 70000 would otherwise turn into port 4464.
    const quint16 wanted = probedPort > 0 && probedPort <= 0xffff ? static_cast<quint16>(probedPort) : 0;
    HttpConnection connection(host.contains("://") ? host : "https://" + host, wanted);
    connection.limitConnecting(m_timeoutMs);
    const int result = connection.connectOnly();
    m_networkError = connection.errorText();
    return result;
}
