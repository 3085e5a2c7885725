#pragma once
// Opens the service's web pages with the user already signed in. The client exchanges its login token for a ticket that
// works once. In production, the page's address contains this ticket, encrypted with a new secret. It also contains the
// secret, encrypted with the service's public key.
//
// The classic and the PDS clients share these functions. They add only their account, their headers and the addresses
// of their API.
#include <QString>

#include "account/accountdata.h"
#include "net/request.h"

namespace signin {

using Login = AccountLogin::AccountData;

extern const cloudcore::Request Ticket, PublicKey;  // send them with askForTicket() and askForPublicKey()

// Pass the client's own record as `login`, not a copy: each try of the request reads the token from it, and that may
// have been renewed.
cloudcore::Call askForTicket(const Login& login, const QString& channel, QString& passId, QString& ticket);
// Asks for a token with which the user can sign in to the site with this id.
cloudcore::Call askForSpecialToken(const QString& sourceId, QString& token);

enum class Pages { Classic, Orchestrated, Pds };  // three generations of the sign-in page
// In production, `port` is used if the key service's address has none. The default is the setting accountPort.
cloudcore::Call askForPublicKey(Pages pages, const QString& nonce, QString& key, std::optional<int> port = {});
QString signatureForKey(const QString& nonce);  // value of the header CMS-SIGN for the key service
qint64 readPublicKey(const QString& answer, QString& key);

// Returns the login data for the sign-in page, not yet encrypted. In production this is the ticket, in test
// environments the account's name and password.
QString message(const Login& login, const QString& passId, const QString& ticket);
// Returns the address of the sign-in page. It ends in "&redirectUrl=", where the caller adds the page to open. Empty if
// something can't be encrypted or the settings have no address.
QString address(Pages pages, const QString& message, const QString& key, const QString& publicKey);

QString randomKeyText();

template <class Client>
qint64 signInAddress(Client& client, Pages pages, const Login& login, QString& result) {
    QString passId, ticket, publicKey;
    qint64 code = client.getTempTicket(passId, ticket);
    // The nonce here and the secret below are two different random texts, because the nonce is sent unencrypted.
    if (code == net::Success) code = client.rsaPublicKeyBywebLogin(randomKeyText(), publicKey);
    if (code != net::Success) return code;
    result = address(pages, message(login, passId, ticket), randomKeyText(), publicKey);
    return result.isEmpty() ? net::Unusable : code;
}

}  // namespace signin
