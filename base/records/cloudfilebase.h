#pragma once
// A file or folder of the service, or a transfer task for one.
//
// Caches, workers and the host share records by QSharedPointer. Numbers are atomic. Everything else is read and written
// under the record's own lock (base/records/fields.h). The classes CloudFile and CloudFolder derive from this one. A
// dynamic cast tells which of them a record is.
#include <QDateTime>
#include <QSharedPointer>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/records/fields.h"

enum { NodeFolder = 2, NodeFile = 3, NodeUnknown = 4 };
enum OperType { OperUpload = 1, OperDownload = 2, OperUnknown = 3 };

struct CLOUD_API CloudFileNumbers {
    QAtomicInt id{-1};  // id of its database row; -1: none yet
    QAtomicInt accountId{-1};
    QAtomicInt pid{-1};
    QAtomicInt nodeType{NodeUnknown};
    QAtomicInt operType{OperUnknown};
    QAtomicInt type{0};  // the kind of node in the classic tree: see db/treenodes.h
    QAtomicInt businessType{0};
    QAtomicInt netCatalogType{0};
    QAtomicInt h5CatalogType{0};
    QAtomicInt status{0};
    QAtomicInt status2{0};
    QAtomicInt scanFinished{0};  // state of a folder's scan: 1 = complete, 2 = ended without completing
    QAtomicInt showInFinishList{0};
    QAtomicInt sourceId{-1};        // replaced by sourceLsid; older versions stored the top folder's row id here
    QAtomicInt notifyFlag{0};       // above 0: the host is told the task's result
    QAtomicInt realDownloadId{-1};  // in the classic tree: the node that a transfer belongs to; -1: none
    QAtomicInt isShared{0};
    QAtomicInt isOfficeFile{0};
    // For a folder of the personal disk or safe box. 1: the PDS API lists it; 0: the classic API does.
    QAtomicInt pdsListing{0};
    QAtomicInt statsKind{0};  // the library doesn't use it
    AtomicInt64 size{0};
    AtomicInt64 currentSize{0};
    AtomicInt64 fixedTotalSize{0};         // the full size of a downloaded top folder; 0: unknown
    AtomicInt64 reportedFinishedBytes{0};  // the library doesn't use it
    AtomicInt64 speed{0};                  // bytes a second
    // An error code of the service or the library; 0: no error.
    AtomicInt64 error{0};
    // When the service was asked to create the uploaded file or folder, in seconds by the service's clock. 0: not asked
    // yet, or this request no longer counts. cache/remotefile.h tells what that means for an uploaded file.
    AtomicInt64 askedAt{0};
};

class CLOUD_API CloudFileBase : public CloudFileNumbers {
#define CLOUDFILEBASE_FIELDS(X)                                                \
    X(QString, lsid)  /* id on this machine: 32 hexadecimal digits */          \
    X(QString, plsid) /* the parent task's lsid */                             \
    X(QString, sid)   /* id at the service, empty until it has one */          \
    X(QString, psid)                                                           \
    X(QString, sourceLsid) /* lsid of the top folder above this task */        \
    X(QString, name)                                                           \
    X(QString, seqNo)                                                          \
    X(QString, businessRootSid) /* root of the family, group or safe box */    \
    X(QString, serverFilePath)                                                 \
    X(QString, serverParentPath)                                               \
    X(QString, upSrvFilePath)                                                  \
    X(QString, localPath)                                                      \
    X(QString, localStamp) /* what was found at localPath: cache/sameness.h */ \
    X(QString, downRootDir)                                                    \
    X(QString, sharer)                                                         \
    X(QString, modifier)                                                       \
    X(QString, uploader)                                                       \
    X(QString, SessionId)                                                      \
    X(QString, DynamicId)                                                      \
    X(QDateTime, taskStartTime)                                                \
    X(QDateTime, localupdateTime)                                              \
    X(QDateTime, createTime)                                                   \
    X(QDateTime, updateTime)                                                   \
    X(QDateTime, uploadTime)                                                   \
    X(QDateTime, cacheCreateTime) /* not stored in the database */             \
    X(QVector<int>, downloadIds)
    RECORD_FIELDS(CLOUDFILEBASE_FIELDS)

public:
    CloudFileBase() = default;
    CloudFileBase(const CloudFileBase&) = default;
    CloudFileBase& operator=(const CloudFileBase&) = default;
    virtual ~CloudFileBase() = default;

    // Notes the time at which the task reaches a stage. stageTimeToString() lists all these times for the log.
    void recordTimestamp(const QString& stage);
    QString stageTimeToString() const;
    void clearStageTimestamp();

private:
    struct Stages {
        QVector<QPair<QString, QDateTime>> list;
    };
    GuardedValues<Stages> m_stages;
};
using CloudFileBasePtr = QSharedPointer<CloudFileBase>;
