#pragma once
// The payloads of the host's events (base/host/events.h). Each record is on the sender's stack, so it only exists
// during the call. Hosts that were built earlier rely on the members' order and types: never change these.
#include <QJsonValue>
#include <QList>
#include <QSharedPointer>
#include <QStringList>

#include "base/api.h"
#include "base/records/spaces.h"

// The payload of notices about transfers and companions.
struct CLOUD_API NotifyRecord {
    enum Kind { SyncFolder = 2, Bubble = 10, Transfer = 11, Detection = 22 };
    enum { NoMessage = 9999 };

    // Only in a companion's news: how many transfers have succeeded, and how many have failed.
    qint32 count1 = 0;
    qint32 count2 = 0;
    qint32 kind = 0;
    qint32 status = 0;
    qint32 action = 0;
    qint32 messageId = NoMessage;
    qint32 style = 1;
    qint32 state = 0;
    qint32 number = 0;
    qint64 bigNumber = 0;
    QString title = QStringLiteral("");
    QString operation;  // "OP_UPLOAD", "OP_DOWNLOAD" or "OP_UPLOAD_CLOUD_FILE"
    QString path = QStringLiteral("");
    QString head = QStringLiteral("");
    QString body = QStringLiteral("");
    QString extra;
};

// One page of a list of files, folders or members. `error` is 0 after a success.
struct CLOUD_API H5ResponseGetFileList {
    QList<QSharedPointer<CloudFileBase>> nodes;
    int dirType = 0;
    int requestSeq = 0;
    int total = 0;
    int error = 0;
    QString requestTag;
    QString path;
};

// Tells in which cloud folders something has changed: `items` are their ids.
struct CLOUD_API H5PushUpdataList {
    int userId = -1;
    int type = -1;
    QStringList items;
};

// The result of an operation on files or folders.
struct CLOUD_API H5ResponseCommon {
    enum Operation { CreateFolder = 1, Delete = 2, Move = 4 };

    QString requestTag;
    int requestSeq = 0;
    int operateType = 0;
    int result = 0;
    int reserved = 0;
    // These three are only set for a created folder.
    QString sid;
    QString serverFilePath;
    QString name;
};

// How large the account's family space is, and how much of it is free. The host may keep `diskInfo` after the call.
struct CLOUD_API H5ResponseGetDiskInfo {
    QString requestTag;
    int requestSeq = 0;
    int type = 0;  // the business type in the request; has no effect on the sizes
    QSharedPointer<CloudDiskInfo> diskInfo;
    int result = 0;
};

// The answer to a page's request that has no answer type of its own.
struct CLOUD_API H5ResponseGeneral {
    QString requestTag;
    int requestSeq = 0;
    int result = 0;
    QJsonValue data;
};
