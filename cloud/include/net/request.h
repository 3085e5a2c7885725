#pragma once
// A request as a description: what it is called, where it goes, what it needs and how its answer is read.
//
//     const Request BatchTrash = Request("CloudPDSNet::batchTrash", "/recyclebin/batchTrash");
//     ...
//     Reply reply;
//     return send(BatchTrash, {json}, reply);
//
// Everything else (headers, login, port, retries, log lines, envelope, rejected tokens) is NetClient::send.
// Descriptions are constants at namespace scope. Each enters the list of Request::all(), by which the tests
// check that every request has been tried with answers that lie.
#include <QByteArray>
#include <QDomDocument>
#include <QJsonArray>
#include <QJsonObject>
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "net/resultcodes.h"

struct Reply;

struct RequestOptions {
    enum class Body { Json, Xml };
    enum class Envelope {
        Pds,          // {"code":"0000","message":"","data":{}}
        ClassicXml,   // <result resultCode="0">
        ClassicJson,  // {"result":{"resultCode":"0"}}
        Signed,       // {"resultCode":0 or 200, as number or text}
        None,         // the caller reads the answer itself
    };
    // What a request wants of the account before it is sent. Without any of it the service decides.
    enum class Login { Anyone = 0, LoggedIn = 1, HasToken = 2, LoggedInWithToken = 3 };
    using Translate = qint64 (*)(const Reply& reply, qint64 code);

    Body bodyKind = Body::Json;
    Envelope envelopeKind = Envelope::Pds;
    Login loginRule = Login::LoggedInWithToken;
    int attemptCount = 1;
    int pauseMs = 0;
    bool retriesServiceCodes = true;
    bool dataNeeded = false;
    bool sharedSpace = false;
    bool bringsHeaders = false;
    qint64 emptyResult = net::Unusable;
    qint64 unusableResult = net::Failed;
    Translate translateCode = nullptr;
    bool (*isFinal)(qint64 code) = nullptr;
    bool expiryNoticeAtOnce = false;
};

class Request : public RequestOptions {
public:
    Request(const char* name, const char* path);
    Request(const Request& other);  // a copy is on the list as well, until it ends
    Request& operator=(const Request&) = delete;
    ~Request();

    Request& body(Body value) { return set(bodyKind, value); }
    Request& envelope(Envelope value) { return set(envelopeKind, value); }
    Request& login(Login value) { return set(loginRule, value); }
    // Up to this many tries, with the pause after each failed one. A rejected token ends them.
    Request& attempts(int count, int pauseAfterFailureMs) {
        attemptCount = count;
        return set(pauseMs, pauseAfterFailureMs);
    }
    // Another try only when no answer came, not when the service refused.
    Request& retryTransportOnly() { return set(retriesServiceCodes, false); }
    // Failures after which another try is useless.
    Request& giveUpOn(bool (*function)(qint64 code)) { return set(isFinal, function); }
    // What an answer without a body, and one that can't be read, come back as.
    Request& emptyAnswer(qint64 result) { return set(emptyResult, result); }
    Request& unusableAnswer(qint64 result) { return set(unusableResult, result); }
    // A successful answer without "data" can't be used.
    Request& needsData() { return set(dataNeeded, true); }
    // Makes a refusal's code more exact, from what else the answer says.
    Request& translate(Translate function) { return set(translateCode, function); }
    // Goes by the account's "group" route, with that API's short header set.
    Request& shared() { return set(sharedSpace, true); }
    // Every header comes with the call; neither the standard set nor the account's authorisation is sent.
    Request& ownHeaders() { return set(bringsHeaders, true); }
    // The host hears at once that the login has expired, not only at the next rejection.
    Request& noticeAtOnce() { return set(expiryNoticeAtOnce, true); }

    static QVector<const Request*> all();

    const char* const name;
    const char* const path;

private:
    template <class T>
    Request& set(T& member, T value) {
        member = value;
        return *this;
    }
};

// What one call adds to its description.
struct Call {
    explicit Call(const QByteArray& body) : body(body) {}
    explicit Call(const QJsonObject& json);

    Call& to(const QString& address) { return set(base, address); }  // instead of the client's own
    Call& with(const QString& header, const QString& value) {        // instead of the standard one of that name
        headers[header] = value;
        return *this;
    }
    // Takes what was asked for out of an answer whose envelope is good. Anything but Success is a failure of the
    // request like a refusal: logged, and tried again where the description says so.
    Call& reading(std::function<qint64(const Reply&)> reader) { return set(read, std::move(reader)); }
    Call& unless(std::function<bool()> stop) { return set(stopped, std::move(stop)); }  // asked before each try

    QByteArray body;
    QString base;
    QMap<QString, QString> headers;
    std::function<qint64(const Reply&)> read;
    std::function<bool()> stopped;

private:
    template <class T>
    Call& set(T& member, T value) {
        member = std::move(value);
        return *this;
    }
};

struct Reply {
    qint64 code = net::Failed;
    bool answered = false;  // the service answered; the code is then its own, or says that it can't be read
    QString codeText;       // as the service wrote it
    QString message;
    QString head;
    QString text;
    QJsonObject json;  // the whole answer
    QJsonObject data;  // its "data"
    QDomDocument xml;
};
