#pragma once
// A skin that the configuration service offers, with what has come of it here. A plain value.
#include <QString>

#include "base/api.h"

struct CLOUD_API ChangeSkinInfo {
    int Id = -1;  // row in its table, -1 while it has none
    int serviceState = 0;
    int h5State = 0;  // 1: the user chose it
    int isPush = 0;
    int isZipComplete = 0;
    QString skinId;
    QString skinName;
    QString skinUrl;
    QString skinPath;
    QString skinMd5;
    QString skinVersion;
    QString startTime;
    QString endTime;
    QString configInfo;
};
