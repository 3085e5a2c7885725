/*
 * Exchanges the safe box's password for a session. The password is encrypted, sent in a
 * handwritten HTTP request through a logged-in client, and the session is picked out of the JSON
 * answer. The session goes to the library, filed under the account, and to the caller.
 */
#include "host/safebox.h"

#include <QJsonDocument>
#include <QJsonObject>

#include "account/accountnetconfig.h"
#include "host/failure.h"
#include "host/login.h"
#include "host/terminal.h"
#include "net/spaces/cloudsafeboxnet.h"

constexpr int WrongPassword = 4050010;

QString openSafeBox() {
    const QString account = currentAccount();
    const QString password = terminal::askPassword("CLOUD_SAFE_PASSWORD", "Password of the safe box: ");
    if (password.isEmpty()) throw Failure{Failure::BadUsage, "No password was given."};
    const QString encrypted = CloudSafeBoxNet::encryptedPassword(password, 0, {});
    if (encrypted.isEmpty()) throw Failure{Failure::BadSettings, "The service's settings lack the safe box's keys."};
    // The library has no function that opens the safe box. So the host writes the request, and passthrough() sends it.
    const QJsonObject body{{"account", account}, {"password", encrypted}};
    const QString request = "POST /safebox/login HTTP/1.1\r\nContent-Type: application/json\r\n\r\n" +
                            QString::fromUtf8(QJsonDocument(body).toJson(QJsonDocument::Compact));
    CloudSafeBoxNet client(account);
    // The client logs in first; passthrough() then sends the request with the same client.
    require(client.login(), "The safe box");
    QString text;
    const QString address = AccountNetConfig::instance()->values().classicUrl + "/safebox/login";
    require(client.passthrough(address, request, text, false, false), "The safe box");
    // Parsing starts at the first brace, which skips anything before the JSON. If there is no
    // brace or the JSON is broken, the object is empty, and so are the code and the session: the
    // check below then throws.
    const QJsonObject answer = QJsonDocument::fromJson(text.mid(text.indexOf('{')).toUtf8()).object();
    const QString code = answer["code"].toString();
    if (code.toInt() == WrongPassword) throw Failure{Failure::LoginRefused, "That isn't the safe box's password."};
    const QJsonObject data = answer["data"].toObject();
    const QString session = data["appSessionID"].toString();
    // Only a session counts as success, whatever code came with it.
    if (session.isEmpty())
        throw Failure{Failure::General, "The safe box doesn't open. The service's code is " + code + "."};
    CloudSafeBoxNet::setSafeBoxSession(account, session, data["expireTime"].toString(), 0);
    return session;
}
