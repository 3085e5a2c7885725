#pragma once
// What the host gets with the notification "the login is no longer valid" (NotifyLogin, event 63). Never move a member:
// compiled hosts rely on the order.
#include <QString>

#include "base/api.h"

struct CLOUD_API LoginExpiredNotice {
    qint32 source = 0;
    qint32 reason = 0;
    QString title;
    QString text;
    qint32 kind = 1;
    bool silent = false;
    QString address;
    qint32 flags = 0;
    qint32 reserved1 = 0;
    QString detail;
    qint32 reserved2 = 0;
    QString account;
    QString extra;
    qint32 loginNumber = 0;
};
