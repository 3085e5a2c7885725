#pragma once
// The machinery that CHttpBase2 and FileHttp share: a libcurl handle on loan, set up the same way for both.
//
// Handles are kept for the whole process and keep their connections, so a request of any thread can go on
// over a connection that another one opened. A handle on loan belongs to one thread; the pool is guarded by
// its own lock. Answers are taken as they are: redirects aren't followed, so no header ever reaches a host
// that the caller didn't name.
//
// A request leaves once. When a kept connection turns out to have been closed before any of it went out, a
// new one takes its place; when the connection breaks later, only a request that may be repeated is sent again
// here. What a proxy answers for itself is no answer: the service wasn't reached.
#include <QByteArray>
#include <QMap>
#include <QString>

#include <curl/curl.h>

// The head of the answer, collected line by line; interim answers (100) leave nothing behind.
struct HttpHead {
    QByteArray text;  // begins with the status line, ends with an empty line
    int status = 0;

    void addLine(const char* data, int size);
    QByteArray value(const QByteArray& lowerCaseName) const;  // empty when absent
};

class HttpConnection {
public:
    using Headers = QMap<QString, QString>;

    // The port apart wins over the one in the address; 0 leaves it to the address.
    HttpConnection(const QString& url, quint16 port);
    ~HttpConnection();
    Q_DISABLE_COPY(HttpConnection)

    // False: the address can't be used, and perform() will say so.
    bool isUsable() const { return curl != nullptr; }
    CURL* handle() const { return curl; }

    // Length and framing are always worked out here, whatever the caller's headers say about them.
    // With a form, libcurl names the content's type.
    void setHeaders(const Headers& headers, bool sendsForm = false);
    // The service may get the request twice without harm, as when something is only read.
    void allowRepeating() { mayRepeat = true; }
    int perform();      // transport::Result
    int connectOnly();  // opens a connection, proves the server's identity, and closes it

    const HttpHead& head() const { return answerHead; }
    QString errorText() const { return error; }

private:
    static size_t collectHead(char* data, size_t size, size_t count, void* self);
    static int beforeRequest(void* self, char*, char*, int, int);
    int resultOf(CURLcode code) const;

    CURL* curl = nullptr;
    curl_slist* headerList = nullptr;
    QByteArray origin;
    HttpHead answerHead;
    int addressProblem = 0;
    bool reusable = true;
    bool usesProxy = false;
    bool mayRepeat = false;
    bool isConnected = false;   // to the service itself, through a tunnel if there is one
    long bytesSentBefore = -1;  // when the unanswered request began; below 0 while there is none
    bool wasLost = false;       // the answer to what went out
    QString error;
    char errorBuffer[CURL_ERROR_SIZE] = {};
};
