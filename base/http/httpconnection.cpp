#include "base/http/httpconnection.h"

#include <QRegularExpression>
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <vector>

#include "base/http/cproxywrapper.h"
#include "base/http/transportresult.h"
#include "base/http/trust.h"
#include "platform/tcpstream.h"

namespace {
using Clock = std::chrono::steady_clock;

constexpr std::size_t MaxIdleHandles = 32;
constexpr auto MaxIdleTime = std::chrono::seconds(90);  // servers have closed the connection by then
constexpr int MaxHeadSize = 1024 * 1024;

// Returns the socket of the connection that the next request can use, or CURL_SOCKET_BAD if none is open.
curl_socket_t socketOf(CURL* curl) {
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(curl, CURLINFO_ACTIVESOCKET, &socket);
    return socket;
}

class HandlePool {
public:
    // Never destroyed: threads may still end a request while the process exits.
    static HandlePool& instance() {
        static auto& only = *new HandlePool;
        return only;
    }

    CURL* take(const QByteArray& origin) {
        while (CURL* curl = takeIdle(origin)) {
            if (!tcpstream::hasNetworkChanged(socketOf(curl))) return curl;
            curl_easy_cleanup(curl);
        }
        return curl_easy_init();
    }

    void giveBack(CURL* curl, const QByteArray& origin, Clock::duration keptFor) {
        std::vector<CURL*> old;
        {
            std::lock_guard lock(m_mutex);
            const auto now = Clock::now();
            m_idle.push_back({curl, origin, now, now + keptFor});
            while (m_idle.size() > MaxIdleHandles || m_idle.front().since + MaxIdleTime < now) {
                old.push_back(m_idle.front().curl);
                m_idle.erase(m_idle.begin());
            }
        }
        for (CURL* handle : old) curl_easy_cleanup(handle);  // may write to the server, so not under the lock
    }

private:
    HandlePool() { curl_global_init(CURL_GLOBAL_DEFAULT); }

    CURL* takeIdle(const QByteArray& origin) {
        std::lock_guard lock(m_mutex);
        const auto now = Clock::now();
        for (auto it = m_idle.rbegin(); it != m_idle.rend(); ++it)
            if (it->origin == origin && now < it->usableUntil) {
                CURL* curl = it->curl;
                m_idle.erase(std::next(it).base());
                return curl;
            }
        return nullptr;
    }

    struct Idle {
        CURL* curl;
        QByteArray origin;
        Clock::time_point since, usableUntil;
    };
    std::mutex m_mutex;
    std::vector<Idle> m_idle;  // in the order in which they became idle
};

// Returns how long the connection may be used for another request. If the service closes it just when a request is
// sent, that request is lost. So the last second of the time that the service allows isn't used.
Clock::duration keptFor(const HttpHead& head) {
    static const QRegularExpression timeout("timeout=(\\d+)", QRegularExpression::CaseInsensitiveOption);
    const auto told = timeout.match(QString::fromLatin1(head.value("keep-alive")));
    const int seconds = told.captured(1).toInt();
    return told.hasMatch() ? std::min<Clock::duration>(MaxIdleTime, std::chrono::seconds(seconds - 1))
                           : Clock::duration(MaxIdleTime);
}

// Encodes only the characters that can't stand in a request line. All others stay as the caller wrote them.
QByteArray encoded(const QString& url) {
    QByteArray result;
    for (const char c : url.trimmed().toUtf8()) {
        const auto byte = static_cast<uchar>(c);
        if (byte <= ' ' || byte >= 0x7f)
            result += '%' + QByteArray(1, c).toHex().toUpper();
        else
            result += c;
    }
    return result;
}

// Returns false if the address names no server. Incomplete settings can lead to "https:///file/create", and libcurl
// would connect to a server named "file".
bool namesHost(const QByteArray& url) {
    const int start = url.indexOf("://") + 3;
    return start > 2 && start < url.size() && !QByteArray("/?#:").contains(url.at(start));
}

struct UrlParts {
    explicit UrlParts(const QByteArray& url) : parsed(curl_url()) {
        // An address without a scheme is refused. libcurl would guess http, and logins would be sent without
        // encryption.
        valid = namesHost(url) && parsed &&
                curl_url_set(parsed, CURLUPART_URL, url.constData(), CURLU_PATH_AS_IS | CURLU_NON_SUPPORT_SCHEME) ==
                    CURLUE_OK &&
                !part(CURLUPART_HOST).isEmpty();
    }
    ~UrlParts() { curl_url_cleanup(parsed); }
    QByteArray part(CURLUPart which, unsigned flags = 0) const {
        char* text = nullptr;
        const QByteArray result = curl_url_get(parsed, which, &text, flags) == CURLUE_OK ? text : "";
        curl_free(text);
        return result;
    }
    CURLU* parsed;
    bool valid;
};

QByteArray oneLine(const QString& text) {
    QByteArray line = text.toUtf8();
    for (const char c : {'\r', '\n', '\0'}) line.replace(c, ' ');
    return line.trimmed();
}

// Sets the proxy for this connection. Returns false if it needs none.
bool useProxy(CURL* curl, const QByteArray& scheme, const QByteArray& host, quint16 port) {
    const QNetworkProxy proxy = Singleton<CProxyWrapper>::instance()->proxyFor(scheme, host, port);
    if (proxy.type() == QNetworkProxy::NoProxy) {
        curl_easy_setopt(curl, CURLOPT_PROXY, "");  // else libcurl would use the proxy in the environment variables
        return false;
    }
    const bool socks = proxy.type() == QNetworkProxy::Socks5Proxy;
    const QByteArray name = proxy.hostName().toUtf8();
    const QByteArray proxyHost = name.contains(':') ? "[" + name + "]" : name;
    curl_easy_setopt(curl, CURLOPT_PROXYTYPE, socks ? CURLPROXY_SOCKS5_HOSTNAME : CURLPROXY_HTTP);
    curl_easy_setopt(curl, CURLOPT_PROXY, proxyHost.constData());
    curl_easy_setopt(curl, CURLOPT_PROXYPORT, static_cast<long>(proxy.port()));
    if (proxy.user().isEmpty()) return true;
    curl_easy_setopt(curl, CURLOPT_PROXYAUTH, CURLAUTH_ANY);
    curl_easy_setopt(curl, CURLOPT_PROXYUSERNAME, proxy.user().toUtf8().constData());
    curl_easy_setopt(curl, CURLOPT_PROXYPASSWORD, proxy.password().toUtf8().constData());
    return true;
}

int tryBriefly(void*, curl_socket_t socket, curlsocktype) {
    tcpstream::limitConnecting(socket);
    return CURL_SOCKOPT_OK;
}

void trustCertificates(CURL* curl) {
    const QString extra = extraCaFile();
    if (extra.isEmpty()) return;  // libcurl trusts the system's certificates by default
    const char* systemFolder = curl_version_info(CURLVERSION_NOW)->capath;
    curl_easy_setopt(curl, CURLOPT_CAINFO, extra.toUtf8().constData());
    curl_easy_setopt(curl, CURLOPT_CAPATH, systemFolder ? systemFolder : "/etc/ssl/certs");
}
}  // namespace

void HttpHead::addLine(const char* data, int size) {
    const QByteArray line = QByteArray::fromRawData(data, size);
    if (line.startsWith("HTTP/")) {
        text.clear();
        status = line.mid(line.indexOf(' ') + 1, 3).toInt();
    }
    text.append(data, size);
}

QByteArray HttpHead::value(const QByteArray& lowerCaseName) const {
    for (const QByteArray& line : text.split('\n')) {
        const int colon = line.indexOf(':');
        if (colon > 0 && line.left(colon).toLower() == lowerCaseName) return line.mid(colon + 1).trimmed();
    }
    return {};
}

HttpConnection::HttpConnection(const QString& url, quint16 port) {
    const QByteArray address = encoded(url);
    const UrlParts parts(address);
    const QByteArray scheme = parts.valid ? parts.part(CURLUPART_SCHEME) : QByteArray();
    if (!parts.valid || (scheme != "http" && scheme != "https")) {
        m_addressProblem = parts.valid ? transport::SchemeRefused : transport::AddressUnusable;
        m_error = parts.valid ? "only http and https addresses are served" : "the address names no host";
        return;
    }
    const QByteArray host = parts.part(CURLUPART_HOST);
    const quint16 usedPort = port ? port : parts.part(CURLUPART_PORT, CURLU_DEFAULT_PORT).toUShort();
    m_origin = scheme + "://" + host + ":" + QByteArray::number(usedPort);

    m_curl = HandlePool::instance().take(m_origin);
    if (!m_curl) {
        m_addressProblem = transport::OutOfMemory;
        return;
    }
    curl_easy_reset(m_curl);  // resets only options; connections stay open
    curl_easy_setopt(m_curl, CURLOPT_URL, address.constData());
    curl_easy_setopt(m_curl, CURLOPT_PATH_AS_IS, 1L);
    curl_easy_setopt(m_curl, CURLOPT_PORT, static_cast<long>(port));
    curl_easy_setopt(m_curl, CURLOPT_PROTOCOLS_STR, "http,https");
    // Callers get the head of the answer as text. With HTTP/2, it would look different.
    curl_easy_setopt(m_curl, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    curl_easy_setopt(m_curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(m_curl, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(m_curl, CURLOPT_HEADERFUNCTION, &HttpConnection::collectHead);
    curl_easy_setopt(m_curl, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(m_curl, CURLOPT_ERRORBUFFER, m_errorBuffer);
    curl_easy_setopt(m_curl, CURLOPT_PREREQFUNCTION, &HttpConnection::beforeRequest);
    curl_easy_setopt(m_curl, CURLOPT_PREREQDATA, this);
    curl_easy_setopt(m_curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(m_curl, CURLOPT_XFERINFOFUNCTION, &HttpConnection::onProgress);
    curl_easy_setopt(m_curl, CURLOPT_XFERINFODATA, this);
    m_usesProxy = useProxy(m_curl, scheme, host, usedPort);
    trustCertificates(m_curl);
}

HttpConnection::~HttpConnection() {
    if (!m_curl) return;
    if (m_reusable) {
        curl_easy_reset(m_curl);  // else the kept handle would point to members of this object
        HandlePool::instance().giveBack(m_curl, m_origin, keptFor(m_answerHead));
    } else {
        curl_easy_cleanup(m_curl);
    }
    curl_slist_free_all(m_headerList);
}

void HttpConnection::setHeaders(const Headers& headers, bool sendsForm) {
    if (!m_curl) return;
    const auto add = [this](const QByteArray& line) {
        if (curl_slist* longer = curl_slist_append(m_headerList, line.constData())) m_headerList = longer;
    };
    bool hasContentType = sendsForm;
    for (auto it = headers.begin(); it != headers.end(); ++it) {
        const QByteArray name = oneLine(it.key());
        const QByteArray lower = name.toLower();
        if (name.isEmpty() || name.contains(':') || lower == "content-length" || lower == "transfer-encoding" ||
            lower == "expect")
            continue;
        hasContentType |= lower == "content-type";
        const QByteArray value = oneLine(it.value());
        add(value.isEmpty() ? name + ";" : name + ": " + value);
    }
    // Without this, libcurl may first ask the server whether it may send the body. Few servers answer that, and libcurl
    // waits a second for it.
    add("Expect:");
    if (!hasContentType) add("Content-Type:");
    curl_easy_setopt(m_curl, CURLOPT_HTTPHEADER, m_headerList);
}

int HttpConnection::perform() {
    if (!m_curl) return m_addressProblem;
    const CURLcode code = performInTime();
    constexpr int ProxyWantsLogin = 407;  // only a proxy answers with this status
    if (code == CURLE_OK && !(m_usesProxy && m_answerHead.status == ProxyWantsLogin)) return transport::AnswerArrived;
    if (code == CURLE_OK) {
        m_answerHead = {};
        m_error = "the proxy wants another login";
        return transport::NotConnected;
    }
    m_error = m_wasLost          ? QStringLiteral("the connection was lost before an answer came")
              : m_errorBuffer[0] ? QString::fromUtf8(m_errorBuffer)
                                 : QString::fromUtf8(curl_easy_strerror(code));
    return resultOf(code);
}

// Connecting may hang although the server can be reached. Then this function connects anew in the time that is left:
// - One of the server's addresses may be dead. libcurl would spend half of the time on it. So at first, the system gives up
//   each address after seconds. On a slow line that may be too early, so the next try has no such limit.
// - The network may have changed.
CURLcode HttpConnection::performInTime() {
    QElapsedTimer timer;
    timer.start();
    qint64 leftMs = m_connectingMs;
    for (bool isBrief = true;; isBrief = m_wasLost) {
        curl_easy_setopt(m_curl, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(leftMs));
        curl_easy_setopt(m_curl, CURLOPT_SOCKOPTFUNCTION, isBrief ? &tryBriefly : nullptr);
        if (socketOf(m_curl) == CURL_SOCKET_BAD) m_ownAddress = tcpstream::ownAddress();
        m_wasLost = false;
        const CURLcode code = curl_easy_perform(m_curl);
        long systemError = 0;
        curl_easy_getinfo(m_curl, CURLINFO_OS_ERRNO, &systemError);
        const bool wasTooBrief = isBrief && code == CURLE_OPERATION_TIMEDOUT && systemError == ETIMEDOUT;
        leftMs = m_connectingMs - timer.elapsed();
        if (m_isConnected || leftMs <= 0 || !(m_wasLost || wasTooBrief)) return code;
    }
}

int HttpConnection::resultOf(CURLcode code) const {
    if (m_wasLost) return transport::AnswerEmpty;
    switch (code) {
        case CURLE_FAILED_INIT: return transport::OutOfMemory;
        case CURLE_PROXY: return transport::NotConnected;
        case CURLE_GOT_NOTHING:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
            // If the request couldn't be sent yet, libcurl was still talking to a proxy. The proxy has refused or
            // broken the connection.
            return m_isConnected ? int(code) : transport::NotConnected;
        default: return code;
    }
}

int HttpConnection::connectOnly() {
    if (!m_curl) return m_addressProblem;
    m_reusable = false;  // libcurl can't send a request over this connection later
    curl_easy_setopt(m_curl, CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_setopt(m_curl, CURLOPT_HTTPPROXYTUNNEL, 1L);
    return perform();
}

// libcurl calls this before each try to send the request. Another try follows if a proxy has asked for a login, or if a
// kept connection has broken before an answer came. After such a break, the service may have the request already. So if
// bytes were sent, this function forbids another try, unless allowRepeating() was called.
int HttpConnection::beforeRequest(void* self, char* serverAddress, char* ownAddress, int, int) {
    auto* connection = static_cast<HttpConnection*>(self);
    connection->m_serverAddress = serverAddress;
    connection->m_ownAddress = ownAddress;
    connection->m_isConnected = true;
    long bytesSent = 0;
    curl_easy_getinfo(connection->m_curl, CURLINFO_REQUEST_SIZE, &bytesSent);
    const bool wentOut = connection->m_bytesSentBefore >= 0 && bytesSent > connection->m_bytesSentBefore;
    connection->m_wasLost = wentOut && !connection->m_mayRepeat;
    connection->m_bytesSentBefore = bytesSent;
    return connection->m_wasLost ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

int HttpConnection::onProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    auto* connection = static_cast<HttpConnection*>(self);
    if (std::exchange(connection->m_movedBytes, received + sent) != received + sent)
        connection->m_sinceMovement.start();
    if (connection->m_sinceMovement.hasExpired(tcpstream::SilenceAfterChangeMs) &&
        tcpstream::hasNetworkChanged(connection->m_serverAddress, connection->m_ownAddress))
        connection->m_wasLost = true;
    return connection->m_wasLost || (connection->m_mustEnd && connection->m_mustEnd());
}

size_t HttpConnection::collectHead(char* data, size_t size, size_t count, void* self) {
    // There is an answer, so the request wasn't lost. If a proxy wants a login, the request is sent again: -1 lets
    // beforeRequest() allow that.
    static_cast<HttpConnection*>(self)->m_bytesSentBefore = -1;
    HttpHead& head = static_cast<HttpConnection*>(self)->m_answerHead;
    const size_t bytes = size * count;
    if (head.text.size() + bytes > MaxHeadSize) return 0;
    head.addLine(data, static_cast<int>(bytes));
    return bytes;
}
