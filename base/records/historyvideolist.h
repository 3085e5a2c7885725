#pragma once
// One video in an account's play history. The record has no lock: threads mustn't use it at the same time.
#include <QDateTime>
#include <QString>

#include "base/api.h"

struct CLOUD_API HistoryVideoList {
    int id = -1;  // id of its database row; -1: none yet
    int accountId = -1;
    QString vId;
    QString url;
    QString videoName;
    QDateTime updateTime;
};
