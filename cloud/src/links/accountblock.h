#pragma once
// What companions are told of an account.
#include <QJsonValue>
#include <QPair>
#include <QVector>
#include <functional>

#include "account/accountdata.h"
#include "links/companionlink.h"

using JsonMembers = QVector<QPair<QString, QJsonValue>>;  // the service wants them in this order

JsonMembers loginMembers(const AccountLogin::AccountData& account);  // who it is, and its token
JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys);
QJsonObject toObject(const JsonMembers& members);

// Messages may overtake each other. Whoever finds afterwards that there is a newer login than the one that it sent, or
// that another account has taken the place of the current one, sends that, too: the companion ends with the latest.
// Gives the last result, -1 for an unknown account.
int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send);
