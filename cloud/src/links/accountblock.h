#pragma once
// What companions are told about an account.
#include <QJsonValue>
#include <QPair>
#include <QVector>
#include <functional>

#include "account/accountdata.h"
#include "links/companionlink.h"

using JsonMembers = QVector<QPair<QString, QJsonValue>>;  // the system service needs them in this order

// the account's name and token, and facts about this client
JsonMembers loginMembers(const AccountLogin::AccountData& account);
JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys);
QJsonObject toObject(const JsonMembers& members);

// Sends the login of an account. If the account then has a newer login, that is sent, too. The same happens if the
// account was the current one and another account has taken its place. Several threads may do this at once, and their
// messages may overtake each other. But in the end the companion has the latest login. Returns the result of the last
// `send`, or -1 if the account has no login.
int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send);
