// Web pages that a client opens with the user already signed in. For the portal the client asks for a ticket and for
// the service's public key, and sends the ticket encrypted. For the other pages it puts a token into the address.
#include "service/api/signin.h"

#include <QJsonDocument>
#include <QRegularExpression>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"
#include "service/crypto.h"

namespace cloudservice {
namespace {

const char* const PortalTicket = "portal";
constexpr char CustomerServiceSource[] = "001248", ShareSource[] = "001005";

// ---- tickets ----

QByteArray ticket(Backend& backend, const QDomElement& root) {
    const QString name = root.firstChildElement("msisdn").text();
    const QString token = root.firstChildElement("token").text();
    const auto account = backend.accounts.authorised("Basic " + ("pc:" + name + ':' + token).toUtf8().toBase64());
    if (!account) throw Refusal{Problem::TokenInvalid, "there is no such login"};
    const QString passId = QString::number(account->userId);
    return ("<ticket><![CDATA[" + backend.tickets.issue(account->name, PortalTicket + passId) + "]]></ticket><passID>" +
            passId + "</passID>")
        .toLatin1();
}

QJsonValue specialToken(JsonCall& call) {
    return QJsonObject{{"resultCode", "104000"},
                       {"token", call.backend.tickets.issue(call.account.name, call.text("toSourceId"))}};
}

QJsonValue specialTestToken(JsonCall& call) {
    refuseIf(call.text("phoneNumber") != call.account.name, "the login is another account's");
    return specialToken(call);
}

// ---- the service's public key ----

// Checks a signature of the form "time,nonce,MD5". A client may use each nonce only once.
void requireKeySignature(Backend& backend, const Request& request) {
    static const QRegularExpression nonce("^[0-9a-f]{16}$");
    const QList<QByteArray> parts = request.header("cms-sign").split(',');
    refuseIf(parts.size() != 3 || !nonce.match(parts[1]).hasMatch() || request.header("cms-client") != SignInClientCode,
             "CMS-CLIENT or CMS-SIGN is malformed");
    requireFresh(parts[0]);
    const QByteArray text =
        QByteArray("clientCode=") + SignInClientCode + "&type=1&key=" + md5(parts[0] + ':' + parts[1]);
    if (parts[2] != md5(text).toUpper()) throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
    refuseIf(!backend.tickets.isNew(parts[1]), "the nonce was used before");
}

Response signInKey(Backend& backend, const Request& request) {
    try {
        requireContentType(request, "application/json");
        requireKeySignature(backend, request);
        const QJsonObject body = QJsonDocument::fromJson(request.body).object();
        refuseIf(body != QJsonObject{{"clientCode", SignInClientCode}, {"type", 1}}, "clientCode or type is wrong");
        return json({{"statusCode", 200}, {"data", QString(publicKey())}});
    } catch (const Refusal& refusal) {
        return json({{"statusCode", 400}, {"message", refusal.message}});
    }
}

// ---- the pages ----

Response page(const QString& account) {
    return account.isEmpty() ? Response::text(403, "text/html", "<html>Please sign in.</html>")
                             : Response::text(200, "text/html", "<html>Hello " + account.toUtf8() + "</html>");
}

QByteArray queryItem(const Request& request, const char* name) {
    return request.query.queryItemValue(name, QUrl::FullyDecoded).toLatin1();
}

QString signedIn(Backend& backend, const QJsonObject& message) {
    const QString account = message["account"].toString(), password = message["dycPwd"].toString();
    if (message["loginStyle"] == "passTmpTicker") return backend.tickets.redeem(password, PortalTicket + account);
    const auto known = backend.accounts.find(account);
    const bool isRight = message["loginStyle"] == "passPwd" && known && known->password == password;
    return isRight ? account : QString();
}

Response portal(Backend& backend, const Request& request) {
    const QByteArray key = decryptByPrivateKey(QByteArray::fromBase64(queryItem(request, "sKey")));
    // Clients must encrypt each message with a new key. The nonce of an earlier signature is refused as a key, too:
    // nonces aren't encrypted, so others may know them.
    if (!backend.tickets.isNew(key)) return page({});
    const QByteArray message = decrypt(QByteArray::fromBase64(queryItem(request, "encryptMsg")), key);
    const bool isFirst = request.path.contains("/zavizo/");
    if (isFirst != (queryItem(request, "clientCode") == SignInClientCode)) return page({});
    return page(signedIn(backend, QJsonDocument::fromJson(message).object()));
}

Response sharePage(Backend& backend, const Request& request) {
    return page(backend.tickets.redeem(queryItem(request, "token"), ShareSource));
}

Response customerServicePage(Backend& backend, const Request& request) {
    const QByteArray product = decrypt(QByteArray::fromHex(queryItem(request, "product")), "KTRWB47293518462");
    if (product != "vuk" || queryItem(request, "channel") != "pc") return page({});
    return page(backend.tickets.redeem(queryItem(request, "token"), CustomerServiceSource));
}

}  // namespace

void addSignIn(Api& api, Backend& backend) {
    const auto add = [&](const QByteArray& method, const QString& path, Response (*handler)(Backend&, const Request&)) {
        api.raw(method, path, [&backend, handler](Request& request) { return handler(backend, request); });
    };
    api.root("/tellin/usr/puc/duvezi/sso/gettmpticket.do", ticket);
    api.json("/user/querySpecTokenV2", specialToken);
    api.json("/user-dev/v2/user/querySpecToken", specialTestToken);

    const QString first = FirstTestFolder, second = SecondTestFolder;
    for (const QString& path : {QString("/zavizo/openapi/authentication"), first + "/zavizo/openapi/authentication"}) {
        add("POST", path + "/key/getRsaPublicKey", signInKey);
        add("GET", path + "/singleLogin", portal);
    }
    for (const QString& folder : {QString("/orchestration"), first})
        add("POST", folder + "/auth-rebuild/key/v1.0/getRsaPublicKeyExt", signInKey);
    for (const QString& folder :
         {QString("/orchestration/auth"), QString("/orchestration/auth-rebuild"), QString("/orchestration-test/auth"),
          first + "/auth", first + "/auth-rebuild", second + "/auth-rebuild"})
        add("GET", folder + "/permission/v1.0/singleLogin", portal);
    add("GET", "/share/api/login/ssoTokenLogin", sharePage);
    for (const char* folder : {"/cs-wap", "/cs-wap-test"})
        add("GET", QString(folder) + "/sso/ssoLogin", customerServicePage);
}

}  // namespace cloudservice
