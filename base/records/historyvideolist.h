#pragma once
// One video of an account's play history. A plain value, handed around by QSharedPointer.
#include <QDateTime>
#include <QString>

#include "base/api.h"

struct CLOUD_API HistoryVideoList {
    int id = -1;  // row in its table, -1 while it has none
    int accountId = -1;
    QString vId;
    QString url;
    QString videoName;
    QDateTime updateTime;
};
