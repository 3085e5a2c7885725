#pragma once
// What CHttpBase2 and FileHttp share: a libcurl handle, which is borrowed from a pool and set up in the same way.
//
// The pool keeps handles with their open connections. So a request can use a connection that another thread has opened.
// A borrowed handle belongs to one thread. Redirects aren't followed, so a login in the headers reaches no server that
// the caller hasn't named.
//
// A request is sent once. If a kept connection turns out to be closed before anything was sent, libcurl opens a new
// one. If the connection breaks later, the request is only sent again if allowRepeating() was called. If a proxy
// refuses the connection, the result is transport::NotConnected: the service wasn't reached.
//
// If no answer comes because the network has changed, CHttpBase2 gets transport::AnswerEmpty after a few seconds. FileHttp
// has a progress function of its own, which waits for a minute.
#include <QByteArray>
#include <QElapsedTimer>
#include <QMap>
#include <QString>
#include <functional>
#include <string>
#include <utility>

#include <curl/curl.h>

// The head of the answer: its status line and its headers. Interim answers (status 100) aren't kept.
struct HttpHead {
    QByteArray text;  // begins with the status line, ends with an empty line
    int status = 0;

    void addLine(const char* data, int size);
    QByteArray value(const QByteArray& lowerCaseName) const;  // empty if there is none
};

class HttpConnection {
public:
    using Headers = QMap<QString, QString>;

    // `port` replaces the port in the address, unless it is 0.
    HttpConnection(const QString& url, quint16 port);
    ~HttpConnection();
    Q_DISABLE_COPY(HttpConnection)

    // False if the address can't be used. Then perform() returns the reason.
    bool isUsable() const { return m_curl != nullptr; }
    CURL* handle() const { return m_curl; }

    // Adds the caller's headers, except those about the body's length and transfer: libcurl sets them itself. With
    // sendsForm, libcurl also sets the content type.
    void setHeaders(const Headers& headers, bool sendsForm = false);
    // Call this if it does no harm when the service gets the request twice, for example because it only reads.
    void allowRepeating() { m_mayRepeat = true; }
    // During perform(), `test` is called again and again: about once a second while nothing arrives. If it returns
    // true, the exchange ends with transport::Ended.
    void endWhen(std::function<bool()> test) { m_mustEnd = std::move(test); }
    void limitConnecting(int ms) { m_connectingMs = ms; }  // 30 seconds if this isn't called
    int perform();                                         // returns a transport::Result
    int connectOnly();  // opens a connection, checks the server's certificate, and closes it again

    // False after perform(): the service can't have the request, because there was no connection to it.
    bool hasConnected() const { return m_isConnected; }

    const HttpHead& head() const { return m_answerHead; }
    QString errorText() const { return m_error; }

private:
    static size_t collectHead(char* data, size_t size, size_t count, void* self);
    static int beforeRequest(void* self, char* serverAddress, char* ownAddress, int, int);
    static int onProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent);
    CURLcode performInTime();
    int resultOf(CURLcode code) const;

    CURL* m_curl = nullptr;
    curl_slist* m_headerList = nullptr;
    QByteArray m_origin;
    HttpHead m_answerHead;
    int m_addressProblem = 0;
    int m_connectingMs = 30000;
    bool m_reusable = true;
    bool m_usesProxy = false;
    bool m_mayRepeat = false;
    bool m_isConnected = false;   // the request can be sent; false while a proxy still connects to the service
    long m_bytesSentBefore = -1;  // bytes sent before the latest try; -1 once an answer has begun
    bool m_wasLost = false;       // the connection broke before an answer came, and the request mustn't be repeated
    // The IP addresses of the connection's two ends. Before it is open, m_serverAddress is empty.
    std::string m_serverAddress, m_ownAddress;
    std::function<bool()> m_mustEnd;
    curl_off_t m_movedBytes = -1;  // sent and received
    QElapsedTimer m_sinceMovement;
    QString m_error;
    char m_errorBuffer[CURL_ERROR_SIZE] = {};
};
