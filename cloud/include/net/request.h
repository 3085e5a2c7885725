#pragma once
// A request as a description: what it is called, where it goes, what it needs and how its answer is read.
//
//     const Request BatchTrash = Request("CloudPDSNet::batchTrash", "/recyclebin/batchTrash");
//     ...
//     Reply reply;
//     return send(BatchTrash, Call(json), reply);
//
// Everything else (headers, login, port, retries, log lines, envelope, rejected tokens) is NetClient::send.
// Descriptions are constants at namespace scope, each with a name of its own. Each enters the list of
// Request::all(), by which the tests check that every request has been tried with answers that lie.
#include <QByteArray>
#include <QDomDocument>
#include <QJsonArray>
#include <QJsonObject>
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "net/endpoint.h"
#include "net/resultcodes.h"

struct Reply;

struct RequestOptions {
    enum class Body { Json, Xml };
    // How an answer says whether the service did what it was asked (net/envelope.h reads them).
    enum class Envelope {
        Pds,                 // {"code":"0000","message":"","data":{}}
        ClassicXml,          // <result resultCode="0"> as the root
        ClassicXmlAnywhere,  // the same element at any depth
        ClassicJson,         // {"result":{"resultCode":"0"}}
        Signed,              // {"resultCode":0 or 200, as number or text}
        SuccessFlag,         // {"success":true,"data":{}}; its code only explains a refusal
        None,                // the call's reader tells; without one any answer will do, an error page too
    };
    // What a request wants of the account before it is sent. Without any of it the service decides.
    enum class Login { Anyone = 0, LoggedIn = 1, HasToken = 2, LoggedInWithToken = 3 };
    // What stands in the header before the request's own lines and those of the call are added.
    enum class HeaderSet { Standard, LoginOnly, None };
    using Translate = qint64 (*)(const Reply& reply, qint64 code);

    Body bodyKind = Body::Json;
    Envelope envelopeKind = Envelope::Pds;
    Login loginRule = Login::LoggedInWithToken;
    HeaderSet headerSet = HeaderSet::Standard;
    QMap<QString, QString> ownHeaders;
    int attemptCount = 1;
    int pauseMs = 0;
    bool mayRepeat = false;
    bool mustBeHeard = false;
    bool retriesServiceCodes = true;
    bool pausesAfterRefusal = true;
    bool dataNeeded = false;
    bool anyZeroSucceeds = false;
    bool sharedSpace = false;
    bool tokenIsInBody = false;
    qint64 emptyResult = net::Failed;
    qint64 unusableResult = net::Failed;
    qint64 refusalResult = net::Success;  // the service's own code
    Translate translateCode = nullptr;
    bool (*isFinal)(qint64 code) = nullptr;
    bool hasSecretTexts = false;
};

class Request : public RequestOptions {
public:
    Request(const char* name, const char* path);
    Request(const Request& other);  // a copy is on the list as well, until it ends
    Request(const Request& other, const char* name);
    Request& operator=(const Request&) = delete;
    ~Request();

    Request& body(Body value) { return set(bodyKind, value); }
    Request& envelope(Envelope value) { return set(envelopeKind, value); }
    Request& login(Login value) { return set(loginRule, value); }
    Request& headers(HeaderSet value) { return set(headerSet, value); }
    Request& header(const char* header, const char* value) {
        ownHeaders[QLatin1String(header)] = QLatin1String(value);
        return *this;
    }
    // Goes by the account's "group" route, with that API's short header set.
    Request& shared() { return set(sharedSpace, true); }
    // The login travels in the body: when the service refuses it, that counts as for one in the header.
    Request& tokenInBody() { return set(tokenIsInBody, true); }

    // Up to this many tries, with a pause between them, whoever asks.
    Request& attempts(int count, int pauseBetweenMs) {
        attemptCount = count;
        return set(pauseMs, pauseBetweenMs);
    }
    // Harmless however often it is sent: work in the background gets several tries (net/patience.h).
    // When that is stopped, it doesn't wait for the answer any more.
    Request& repeatable() { return set(mayRepeat, true); }
    // Except for this one, which changes something.
    Request& heardOut() { return set(mustBeHeard, true); }
    // Another try only when no answer came, not when the service refused.
    Request& retryTransportOnly() { return set(retriesServiceCodes, false); }
    // The next try follows a refusal at once; the pause is for a service that can't be reached.
    Request& pauseForTransportOnly() { return set(pausesAfterRefusal, false); }
    // Failures after which another try is useless.
    Request& giveUpOn(bool (*function)(qint64 code)) { return set(isFinal, function); }

    // What an answer that can't be read comes back as, an empty one too.
    Request& unusableAnswer(qint64 result) { return set(emptyResult, result).set(unusableResult, result); }
    Request& emptyAnswer(qint64 result) { return set(emptyResult, result); }
    // What a refusal comes back as, whatever code the service gave.
    Request& refusedAs(qint64 result) { return set(refusalResult, result); }
    // A successful answer without anything in its "data" can't be used.
    Request& needsData() { return set(dataNeeded, true); }
    // The service writes this code as a number: "0" is as good as "0000".
    Request& numericCode() { return set(anyZeroSucceeds, true); }
    // Makes a refusal's code more exact, or finds that it is none, from what else the answer says.
    Request& translate(Translate function) { return set(translateCode, function); }
    // What goes out and comes back isn't logged, only how much it was: names that could tell a secret from
    // other values are missing there, or are anybody's choice.
    Request& confidential() { return set(hasSecretTexts, true); }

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
    static constexpr int TimeoutMs = 30000;

    explicit Call(const QByteArray& body) : body(body) {}
    explicit Call(const QJsonObject& json);

    // The body names the login: written for each try, with the one that is then in place.
    Call& writing(std::function<QByteArray()> writer) { return set(write, std::move(writer)); }
    // Another base address than the client's own. One that names no host fails the call.
    Call& to(const net::Endpoint& endpoint) { return set(target, Target::Base).set(base, endpoint); }
    Call& to(const QString& address) { return to(net::Endpoint::parse(address)); }
    // A complete address, query and all: neither a base nor the description's path is used.
    Call& at(const QString& url) { return set(target, Target::Address).set(address, url); }
    Call& with(const QString& header, const QString& value) {  // instead of any other of that name
        headers[header] = value;
        return *this;
    }
    Call& get() { return set(isGet, true); }  // the body isn't sent
    // What the tries after a refusal send in place of the body.
    Call& afterRefusal(const QByteArray& otherBody) { return set(bodyAfterRefusal, otherBody); }
    Call& within(int ms) { return set(timeoutMs, ms); }
    // Takes what was asked for out of an answer whose envelope is good. Anything but Success is a failure of
    // the request like a refusal: logged, and tried again where the description says so.
    Call& reading(std::function<qint64(const Reply&)> reader) { return set(read, std::move(reader)); }
    // Asked before each try, while the reply still tells of the one before.
    Call& unless(std::function<bool()> stop) { return set(stopped, std::move(stop)); }

    QByteArray body;
    QByteArray bodyAfterRefusal;  // null: the same
    enum class Target { OwnBase, Base, Address } target = Target::OwnBase;
    net::Endpoint base;
    QString address;
    QMap<QString, QString> headers;
    bool isGet = false;
    int timeoutMs = TimeoutMs;
    std::function<QByteArray()> write;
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
    // The service itself has refused. Without an answer, or with one of whatever stands before it, or with one that lacks
    // what was asked for, it may have done all the same what it was asked.
    bool isRefusal() const { return refused && !codeText.isEmpty() && net::resultOfNumber(codeText) != net::Success; }

    qint64 code = net::Failed;
    bool sent = false;      // false: the code is from before the request went out
    bool answered = false;  // the service answered; the code is then its own, or says that it can't be read
    bool refused = false;   // the answer says no, or can't be read; what a call's reader misses is no refusal
    QString codeText;       // as the service wrote it
    QString message;
    QString head;
    QByteArray bytes;
    QString text;      // the same, read as UTF-8
    QJsonObject json;  // the whole answer
    QJsonObject data;  // its "data"
    QDomDocument xml;
};
