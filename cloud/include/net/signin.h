#pragma once
// Opening the service's web pages already signed in. The login's token buys a ticket that works once; the
// page's address carries it encrypted with a key of its own, and that one encrypted for the service.
//
// Clients of both generations of the API have the same operations for it. What each does stands here; their
// members only add what is theirs: account, headers, and which generation's addresses they use.
#include <QString>

#include "account/accountdata.h"
#include "net/request.h"

namespace signin {

using Login = AccountLogin::AccountData;

extern const Request Ticket, PublicKey;  // send these with the calls below

// login: the client's own, which sending keeps up to date.
Call askForTicket(const Login& login, const QString& channel, QString& passId, QString& ticket);
Call askForSpecialToken(const QString& sourceId, QString& token);  // for one other service

enum class Pages { Classic, Orchestrated, Pds };  // three generations of the sign-in page and its keys
// port: in production, unless the address names one; else that of the account's service.
Call askForPublicKey(Pages pages, const QString& nonce, QString& key, std::optional<int> port = {});
QString signatureForKey(const QString& nonce);  // what the key service wants to see first
qint64 readPublicKey(const QString& answer, QString& key);

// Test services have no tickets: there the account signs in with its password.
QString message(const Login& login, const QString& passId, const QString& ticket);
// Ends in "&redirectUrl=", for the caller to go on. Empty when something can't be encrypted.
QString address(Pages pages, const QString& message, const QString& key, const QString& publicKey);

QString freshKey();

template <class Client>
qint64 signInAddress(Client& client, Pages pages, const Login& login, QString& result) {
    QString passId, ticket, publicKey;
    qint64 code = client.getTempTicket(passId, ticket);
    // The nonce can be read on its way, so it is never the key.
    if (code == net::Success) code = client.rsaPublicKeyBywebLogin(freshKey(), publicKey);
    if (code != net::Success) return code;
    result = address(pages, message(login, passId, ticket), freshKey(), publicKey);
    return result.isEmpty() ? qint64(net::Unusable) : code;
}

}  // namespace signin
