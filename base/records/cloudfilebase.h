#pragma once
// A file or folder of the service, or a transfer task for one.
//
// Shared by QSharedPointer between caches, workers and the host. Numbers are atomic, everything else is
// read and written under the record's own lock (base/records/fields.h). CloudFile and CloudFolder derive
// from it and are told apart by dynamic cast.
#include <QDateTime>
#include <QSharedPointer>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/records/fields.h"

enum NodeType { NodeFolder = 2, NodeFile = 3, NodeUnknown = 4 };
enum OperType { OperUpload = 1, OperDownload = 2, OperUnknown = 3 };

// The numbers of a record; a struct of its own so that copying a record copies them all.
struct CLOUD_API CloudFileNumbers {
    QAtomicInt id{-1};  // row in its table, -1 while it has none
    QAtomicInt accountId{-1};
    QAtomicInt pid{-1};
    QAtomicInt nodeType{NodeUnknown};
    QAtomicInt operType{OperUnknown};
    QAtomicInt type{0};  // of the classic tree: 100 account, 103 transfer list, 106, 110, 300..303 files
    QAtomicInt businessType{0};
    QAtomicInt netCatalogType{0};
    QAtomicInt h5CatalogType{0};
    QAtomicInt status{0};
    QAtomicInt status2{0};
    QAtomicInt scanFinished{0};  // of a folder: 1 complete, 2 ended without completing
    QAtomicInt showInFinishList{0};
    QAtomicInt sourceId{-1};        // row of the folder task that this one belongs to, -1 none
    QAtomicInt notifyFlag{0};       // above 0: the host is told the task's result
    QAtomicInt realDownloadId{-1};  // of the tree: the node that a transfer entry stands for, -1 none
    QAtomicInt isShared{0};
    QAtomicInt isOfficeFile{0};
    QAtomicInt pdsListing{0};  // a folder is listed by the PDS API, else by the classic one
    QAtomicInt statsKind{0};   // memory only
    AtomicInt64 size{0};
    AtomicInt64 currentSize{0};
    AtomicInt64 fixedTotalSize{0};         // memory only
    AtomicInt64 reportedFinishedBytes{0};  // memory only
    AtomicInt64 speed{0};                  // bytes a second
    AtomicInt64 error{0};                  // service or transfer code, 0 none
    AtomicInt64 askedAt{0};  // of an upload: when the service was asked to make it, by its clock, in seconds; 0 unknown
};

class CLOUD_API CloudFileBase : public CloudFileNumbers {
#define CLOUDFILEBASE_FIELDS(X)                                              \
    X(QString, lsid)  /* id on this machine: 32 hexadecimal digits */        \
    X(QString, plsid) /* of the parent task */                               \
    X(QString, sid)   /* id at the service, empty until it has one */        \
    X(QString, psid)                                                         \
    X(QString, sourceLsid) /* of the folder task that this one belongs to */ \
    X(QString, name)                                                         \
    X(QString, seqNo)                                                        \
    X(QString, businessRootSid) /* family, group or safe-box root */         \
    X(QString, serverFilePath)                                               \
    X(QString, serverParentPath)                                             \
    X(QString, upSrvFilePath)                                                \
    X(QString, localPath)                                                    \
    X(QString, localStamp) /* of what is there: cache/sameness.h */          \
    X(QString, downRootDir)                                                  \
    X(QString, sharer)                                                       \
    X(QString, modifier)                                                     \
    X(QString, uploader)                                                     \
    X(QString, SessionId)                                                    \
    X(QString, DynamicId)                                                    \
    X(QDateTime, taskStartTime)                                              \
    X(QDateTime, localupdateTime)                                            \
    X(QDateTime, createTime)                                                 \
    X(QDateTime, updateTime)                                                 \
    X(QDateTime, uploadTime)                                                 \
    X(QDateTime, cacheCreateTime) /* memory only */                          \
    X(QVector<int>, downloadIds)
    RECORD_FIELDS(CLOUDFILEBASE_FIELDS)

public:
    CloudFileBase() = default;
    CloudFileBase(const CloudFileBase&) = default;
    CloudFileBase& operator=(const CloudFileBase&) = default;
    virtual ~CloudFileBase() = default;

    // Notes when the task reached a stage; the worker loops print the stages later.
    void recordTimestamp(const QString& stage);
    QString stageTimeToString() const;
    void clearStageTimestamp();

private:
    struct Stages {
        QVector<QPair<QString, QDateTime>> list;
    };
    GuardedValues<Stages> stages;
};
using CloudFileBasePtr = QSharedPointer<CloudFileBase>;
