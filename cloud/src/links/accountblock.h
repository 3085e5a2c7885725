#pragma once
// What companions are told of an account.
#include <QJsonValue>
#include <QPair>
#include <QVector>

#include "account/accountdata.h"
#include "links/companionlink.h"

using JsonMembers = QVector<QPair<QString, QJsonValue>>;  // the service wants them in this order

JsonMembers loginMembers(const AccountLogin::AccountData& account);  // who it is, and its token
JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys);
QJsonObject toObject(const JsonMembers& members);
