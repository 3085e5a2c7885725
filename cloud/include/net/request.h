#pragma once
// Descriptions of requests: name, path, what a request needs, and how its answer is read.
//
//     const Request BatchTrash = Request("CloudPDSNet::batchTrash", "/recyclebin/batchTrash");
//     ...
//     Reply reply;
//     return send(BatchTrash, Call(json), reply);
//
// NetClient::send does everything else: headers, login, port, retries, log lines, envelope, rejected tokens.
// Most Requests are constants at namespace scope, each with a name of its own. Request::all() lists them, so that a
// test can check that each request has been tried with wrong answers.
#include <QByteArray>
#include <QDomDocument>
#include <QJsonArray>
#include <QJsonObject>
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "net/endpoint.h"
#include "net/resultcodes.h"

namespace cloudcore {

struct Reply;

struct RequestOptions {
    enum class Body { Json, Xml };
    // How an answer says whether the service did what it was asked. net/envelope.h reads these forms.
    enum class Envelope {
        Pds,                 // {"code":"0000","message":"","data":{}}
        ClassicXml,          // <result resultCode="0"> as the root
        ClassicXmlAnywhere,  // the same element at any depth
        ClassicJson,         // {"result":{"resultCode":"0"}}
        Signed,              // {"resultCode":0 or 200, as number or text}
        SuccessFlag,         // {"success":true,"data":{}}; "code" only counts if it reports an invalid login
        // Call::reading() decides. Without it any answer that isn't empty is a success, even an error page.
        None,
    };
    // Which login the request needs. NetClient logs the account in if necessary. With Anyone, the request is sent even
    // if that fails, and the service decides. HasToken accepts any valid login. So does LoggedIn, but a classic client
    // may call login() first, because that also tells the system service.
    enum class Login { Anyone, LoggedIn, HasToken };
    // The headers that NetClient itself puts into a request. Request::header() and Call::with() add others, or replace
    // those of the same name.
    enum class HeaderSet { Standard, LoginOnly, None };
    using Translate = qint64 (*)(const Reply& reply, qint64 code);

    Body bodyKind = Body::Json;
    Envelope envelopeKind = Envelope::Pds;
    Login loginRule = Login::LoggedIn;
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
    qint64 refusalResult = net::Success;  // Success: a refusal's result is the service's own code
    Translate translateCode = nullptr;
    bool (*isFinal)(qint64 code) = nullptr;
    bool hasSecretTexts = false;
};

class Request : public RequestOptions {
public:
    Request(const char* name, const char* path);
    Request(const Request& other);  // adds the copy to the list that all() returns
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
    // For uploads to families and groups: uses the account's "group" route, and fewer headers.
    Request& shared() { return set(sharedSpace, true); }
    // For a request with the token in its body. If the service refuses the token, the login is renewed, as for a token
    // in a header.
    Request& tokenInBody() { return set(tokenIsInBody, true); }

    // Allows this many tries with a pause between them. Unlike repeatable(), this also works outside the background.
    Request& attempts(int count, int pauseBetweenMs) {
        attemptCount = count;
        return set(pauseMs, pauseBetweenMs);
    }
    // For a request that does no harm if it is sent several times. Background work (net/patience.h) gives it more
    // tries, and breaks it off when the work is stopped.
    Request& repeatable() { return set(mayRepeat, true); }
    // For a repeatable request that changes something at the service. If the background work is stopped, its thread
    // still waits for the answer. Only Patience::Everything breaks the request off.
    Request& heardOut() { return set(mustBeHeard, true); }
    // Tries again only if no answer came, not if the service refused the request.
    Request& retryTransportOnly() { return set(retriesServiceCodes, false); }
    // Skips the pause before the next try if the service has answered. The pause remains if the service can't be
    // reached.
    Request& pauseForTransportOnly() { return set(pausesAfterRefusal, false); }
    // The function returns true for error codes after which another try is useless.
    Request& giveUpOn(bool (*function)(qint64 code)) { return set(isFinal, function); }

    // The result for an answer that is empty or can't be read.
    Request& unusableAnswer(qint64 result) { return set(emptyResult, result).set(unusableResult, result); }
    Request& emptyAnswer(qint64 result) { return set(emptyResult, result); }
    // The result for every refusal, whatever the service's code is. It also replaces the errors that the two functions
    // above set.
    Request& refusedAs(qint64 result) { return set(refusalResult, result); }
    // An answer with a success code but an empty "data" counts as one that can't be read.
    Request& needsData() { return set(dataNeeded, true); }
    // The service writes its code as a number, so "0" means success as well as "0000".
    Request& numericCode() { return set(anyZeroSucceeds, true); }
    // The function gets each answer whose code isn't a success, and returns the final code. It can find a more exact
    // code in the rest of the answer, or return Success if the answer is good after all.
    Request& translate(Translate function) { return set(translateCode, function); }
    // For requests with secrets that the log can't recognise by their names. Logs no headers, and of the request's and
    // the answer's body only the length.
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

// What a caller adds to a Request when it sends it: body, address, further headers and callbacks.
struct Call {
    static constexpr int TimeoutMs = 30000;

    explicit Call(const QByteArray& body) : body(body) {}
    explicit Call(const QJsonObject& json);

    // The function writes the body before each try. For example, a body with the login then always has the current
    // token.
    Call& writing(std::function<QByteArray()> writer) { return set(write, std::move(writer)); }
    // Uses this base address instead of the client's. If it names no server, the request fails.
    Call& to(const net::Endpoint& endpoint) { return set(target, Target::Base).set(base, endpoint); }
    Call& to(const QString& address) { return to(net::Endpoint::parse(address)); }
    // Uses this complete address, including its query, instead of the client's base address and the Request's path.
    Call& at(const QString& url) { return set(target, Target::Address).set(address, url); }
    Call& with(const QString& header, const QString& value) {  // replaces this header
        headers[header] = value;
        return *this;
    }
    Call& get() { return set(isGet, true); }  // sends a GET request without the body
    // If a try fails although an answer came, further tries send this body instead of the first one.
    Call& afterRefusal(const QByteArray& otherBody) { return set(bodyAfterRefusal, otherBody); }
    // For a request that must not be carried out twice. It is only sent again if it can't have reached the service, or
    // if the service has refused the login.
    Call& once() { return set(isOnce, true); }
    Call& within(int ms) { return set(timeoutMs, ms); }
    // The function reads the wanted data from an answer that reports success. If it returns anything but Success, the
    // request has failed. The failure is logged, and the request may be tried again, as after a refusal.
    Call& reading(std::function<qint64(const Reply&)> reader) { return set(read, std::move(reader)); }
    // The function is called before each try; true ends the request with StopRequested. The function can look at the
    // caller's Reply, which still has the result of the previous try.
    Call& unless(std::function<bool()> stop) { return set(stopped, std::move(stop)); }

    QByteArray body;
    QByteArray bodyAfterRefusal;  // null: send the same body again
    enum class Target { OwnBase, Base, Address } target = Target::OwnBase;
    net::Endpoint base;
    QString address;
    QMap<QString, QString> headers;
    bool isGet = false;
    bool isOnce = false;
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
    // True if the service itself has answered with an error code. After any other failure of a request that was sent,
    // the service may have carried it out. For example, the answer got lost, or it lacks the wanted data.
    bool isRefusal() const { return refused && !codeText.isEmpty() && net::resultOfNumber(codeText) != net::Success; }

    qint64 code = net::Failed;
    bool sent = false;      // false: the last try failed before the request was sent
    bool answered = false;  // an answer came, and `code` tells what it says
    // True if the answer reports an error or can't be read. An error from the function of Call::reading() counts only
    // with Envelope::None.
    bool refused = false;
    QString codeText;  // the service's code, as it wrote it
    QString message;
    QString head;
    QByteArray bytes;
    QString text;      // `bytes` as text
    QJsonObject json;  // the whole answer
    QJsonObject data;  // "data" in `json`
    QDomDocument xml;
};

}  // namespace cloudcore
