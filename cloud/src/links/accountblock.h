#pragma once
// What companions are told about an account.
#include <QJsonValue>
#include <QPair>
#include <QVector>
#include <functional>

#include "account/accountdata.h"
#include "links/companionlink.h"

using JsonMembers = QVector<QPair<QString, QJsonValue>>;  // in the order that the system service needs

// loginMembers() returns the account's name and token, and facts about this client. accountBlock() adds more facts
// about the account, and its routes, under the names that the companion expects.
JsonMembers loginMembers(const AccountLogin::AccountData& account);
JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys);
QJsonObject toObject(const JsonMembers& members);

// Calls `send` with the account's login, and after a success again if there is a newer one. So in the end the companion
// has the latest login, even if several threads send logins. If the user changes from this account to another one
// meanwhile, the other account's login is sent, too. Returns the result of the last `send`, or -1 if the account has no
// login.
int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send);
