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
    bool isUsable() const { return curl != nullptr; }
    CURL* handle() const { return curl; }

    // Adds the caller's headers, except those about the body's length and transfer: libcurl sets them itself. With
    // sendsForm, libcurl also sets the content type.
    void setHeaders(const Headers& headers, bool sendsForm = false);
    // Call this if it does no harm when the service gets the request twice, for example because it only reads.
    void allowRepeating() { mayRepeat = true; }
    // During perform(), mustEnd is called again and again: about once a second while nothing arrives. If it returns true,
    // the exchange ends with transport::Ended.
    void endWhen(std::function<bool()> test) { mustEnd = std::move(test); }
    void limitConnecting(int ms) { connectingMs = ms; }  // 30 seconds if this isn't called
    int perform();                                       // returns a transport::Result
    int connectOnly();  // opens a connection, checks the server's certificate, and closes it again

    // False after perform(): the service can't have the request, because there was no connection to it.
    bool hasConnected() const { return isConnected; }

    const HttpHead& head() const { return answerHead; }
    QString errorText() const { return error; }

private:
    static size_t collectHead(char* data, size_t size, size_t count, void* self);
    static int beforeRequest(void* self, char* serverAddress, char* ownAddress, int, int);
    static int onProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent);
    CURLcode performInTime();
    int resultOf(CURLcode code) const;

    CURL* curl = nullptr;
    curl_slist* headerList = nullptr;
    QByteArray origin;
    HttpHead answerHead;
    int addressProblem = 0;
    int connectingMs = 30000;
    bool reusable = true;
    bool usesProxy = false;
    bool mayRepeat = false;
    bool isConnected = false;   // the request can be sent; false while a proxy still connects to the service
    long bytesSentBefore = -1;  // bytes sent before the latest try; -1 once an answer has begun
    bool wasLost = false;       // the connection broke before an answer came, and the request mustn't be repeated
    // The IP addresses of the connection's two ends. Before it is open, serverAddress is empty.
    std::string serverAddress, ownAddress;
    std::function<bool()> mustEnd;
    curl_off_t movedBytes = -1;  // sent and received
    QElapsedTimer sinceMovement;
    QString error;
    char errorBuffer[CURL_ERROR_SIZE] = {};
};
