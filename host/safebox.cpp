#include "host/safebox.h"

#include "host/failure.h"
#include "host/terminal.h"
#include "net/spaces/cloudsafeboxnet.h"

namespace {

constexpr qint64 WrongPassword = 4050010;

// Sends the page's own request as the safe box's client sends its own.
class Page : public CloudSafeBoxNet {
public:
    using CloudSafeBoxNet::CloudSafeBoxNet;
    using CloudSafeBoxNet::send;
};

}  // namespace

QString openSafeBox(const QString& account) {
    static const Request Login("the safe box's login", "/safebox/login");
    const QString password = askPassword("CLOUD_SAFE_PASSWORD", "Password of the safe box: ");
    const QString encrypted = CloudSafeBoxNet::encryptedPassword(password, 0, {});
    if (encrypted.isEmpty())
        throw Failure{Failure::BadSettings, "The service's settings lack the safe box's keys."};
    Page page(account);
    require(page.login(), "The safe box");
    Reply reply;
    const qint64 code =
        page.send(Login, Call(QJsonObject{{"account", account}, {"password", encrypted}}), reply);
    if (code == WrongPassword) throw Failure{Failure::LoginRefused, "That isn't the safe box's password."};
    require(code, "The safe box");
    const QString session = reply.data["appSessionID"].toString();
    CloudSafeBoxNet::setSafeBoxSession(account, session, reply.data["expireTime"].toString(), 0);
    return session;
}
