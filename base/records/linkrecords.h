#pragma once
// What the host and the companions (sync folder, backup disk) tell each other through this library.
//
// Most members have the same names as in the messages. Hosts that were built earlier rely on their order: never move
// one. Numbers have the companion's own meanings. The library mostly passes them on without looking at them.
#include <QMap>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/records/fields.h"

struct CLOUD_API H5NSDBase {
    QString account;
    int index = 0;
    int count = 0;
    QString sourecCmd;
    int cmdIndex = 0;
    QString Function;
    int errorCode = 0;
    QString summary;
    qint64 personalDiskFreeSize = 0;
};

struct CLOUD_API H5TransferInfoNSDReq : H5NSDBase {
    int dataType = 0;
    int dataRange = 0;
};

struct CLOUD_API H5TaskInfoNSD {
    int ID = 0;
    QAtomicInt actionSource{0};
    QString name;
    int type = 0;
    QString speed;
    int status = 0;
    qint64 currentSize = 0;
    qint64 totalSize = 0;
    qint64 finishTime = 0;
    qint64 expectLeftTime = 0;
    qint64 errorCode = 0;
    QString errorStr;
    QString localPath;
    int optionType = 0;
    QString oldName;
};

struct CLOUD_API H5TransferInfoNSDRes {
    qint64 resultCode = 0;
    H5NSDBase head;
    int transCount = 0;
    int waitCount = 0;
    int dataType = 0;
    int dataRange = 0;
    int totalRecord = 0;
    int startIndex = 0;
    int endIndex = 0;
    QVector<H5TaskInfoNSD> records;
};

// The state of the sync folder or the backup disk, as the companion sends it.
struct CLOUD_API H5MacroStatusVar : H5NSDBase {
    int enable = 0;
    int status = 0;
    QString message;
    int syncCount = 0;
    QString nowLocalTime;
    int totalSize = 0;
    int abnormalSize = 0;
    bool isSyncDirExsit = false;
};

struct CLOUD_API H5OnOffNSDReq : H5NSDBase {
    int operation = 0;
    QString SyncDiskPath;
};

struct CLOUD_API H5OpenGuideNSDReq : H5NSDBase {
    QString syncDir;
    int operType = 0;
    int onlyMount = 0;
    QString createMode;
};

struct CLOUD_API H5OpenGuidNSDVar : H5NSDBase {
    int status = 0;
    QString syncDir;
    QString errorText;
};

struct CLOUD_API H5OpenGuidNSDRes {
    qint64 resultCode = 0;
    H5OpenGuidNSDVar answer;
};

struct CLOUD_API H5TransferOperateNSDReq : H5NSDBase {
    int operate = 0;
    // For CCloudSyncZone, the keys are ids and the values statuses. CCloudSyncDisk uses only the values, as ids.
    QMap<int, int> syncids;
};

// The library doesn't use this struct.
struct CLOUD_API H5PushMsg {
    QString account;
    int transCount = 0;
    int waitCount = 0;
    int enable = 0;
    int status = 0;
    QString message;
};

struct CLOUD_API H5SyncErrorInfoNSD {
    QString name;
    int type = 0;
    QString localPath;
    qint64 errorCode = 0;
    QString errorInfo;
};

struct CLOUD_API H5SyncErrorInfoNSDRes {
    qint64 error = 0;
    QString account;
    int count = 0;
    QVector<H5SyncErrorInfoNSD> records;
};

struct CLOUD_API H5BackupDirReq : H5NSDBase {
    int type = 0;
    QString pathKey;
    QString path;
    QString pathNew;
    QString cloudPath;
    QString WXORQQNumber;
};

struct CLOUD_API H5BackupDirInfoBKD {
    QString pathKey;
    QString path;
    int type = 0;
};

struct CLOUD_API H5BackupDirInfoBKDRes {
    qint64 errorCode = 0;
    QString errorCodeText;
    QString summary;
    QVector<H5BackupDirInfoBKD> list;
};

// The settings of the sync folder. If the companion objects to new settings, the last four members tell why.
struct CLOUD_API SyncDiskConfig {
    QString account;
    int status = 0;
    int reason = 0;
    QString SyncDiskPath;
    int noticeEvent = 0;
    int virtualDisk = 0;
    int quickEntry = 0;
    int interval = 0;
    QString caller;
    int illegalType = 0;
    QString illegalMsg;
    int dialogType = 0;
    QString dialogMsg;
};
