#pragma once
// What companions are told about an account.
#include <QJsonValue>
#include <QPair>
#include <QVector>
#include <functional>

#include "account/accountdata.h"
#include "links/companionlink.h"

using JsonMembers = QVector<QPair<QString, QJsonValue>>;  // the system service needs them in this order

// loginMembers() returns the account's name and token, and facts about this client. accountBlock() adds more facts
// about the account, and its routes, under the names that the companion expects.
JsonMembers loginMembers(const AccountLogin::AccountData& account);
JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys);
QJsonObject toObject(const JsonMembers& members);

// Sends the login of an account, and repeats this while there is a newer login. So the companion has the latest one in
// the end, even if messages of several threads overtake each other. If the user changes from this account to another
// one meanwhile, sends the other account's login, too. Returns the result of the last `send`, or -1 if the account has
// no login.
int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send);
