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

// Sends the login of an account. If there is a newer login afterwards, sends that as well. If the account was the
// current one, this includes the login of an account that has taken its place. So even if messages of several threads
// overtake each other, the companion has the latest login in the end. Returns the result of the last `send`, or -1 if
// the account has no login.
int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send);
