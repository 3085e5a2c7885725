#pragma once
// A skin of the host's pages, built in or offered by the service, and its state on this machine.
#include <QString>

#include "base/api.h"

struct CLOUD_API ChangeSkinInfo {
    int Id = -1;  // id of its database row; -1: none yet
    int serviceState = 0;
    int h5State = 0;  // 1: the pages use it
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
