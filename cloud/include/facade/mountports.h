#pragma once
// What the disk façade asks of the mounted drive, whose rooms come later and install themselves here. Until then
// its lists are empty, its counts 0, and new transfers of it fail with 1.
#include <QList>
#include <QSharedPointer>
#include <QString>
#include <QVector>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "core/port.h"
#include "db/clouddiskdb.h"

class CLOUD_API MountCache : public Port<MountCache> {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;
    virtual ~MountCache() = default;

    virtual FilePtr at(int) const { return {}; }
    virtual int refreshAccount(int /*userId*/, QString /*account*/) { return 0; }
    virtual int accountId() const { return -1; }
    virtual void setSeqNo(const QString&) {}
    virtual QVector<int> uploadList(int /*userId*/, bool /*withFolders*/, bool /*errorFreeOnly*/) const { return {}; }
    virtual QVector<int> downloadList(int) const { return {}; }
    virtual QVector<int> finishList(int) const { return {}; }
    virtual QVector<int> finishListClear(int) const { return {}; }
    virtual int downloadNumber() const { return 0; }
    virtual FilePtr makeUploadNode(int /*pid*/, QString /*plsid*/, QString /*localPath*/, QString /*psid*/,
                                   int /*businessType*/, const QString& /*seqNo*/,
                                   const QString& /*serverParentPath*/, const QString& /*businessRootSid*/,
                                   const QString& /*upSrvFilePath*/, bool /*persist*/) {
        return {};
    }
    virtual void addNodetoDB(const QVector<FilePtr>&) {}
    virtual int add(FilePtr, bool) { return 1; }
    virtual int modify(int, CloudDiskDb::Field, const QVariant&, bool /*persist*/, bool /*immediate*/) { return 1; }
    virtual int modifyAll(QVector<int>, CloudDiskDb::Field, const QVariant&) { return 1; }
    virtual bool isInDowning(FilePtr) const { return false; }
    virtual void addDelRecord(const QVector<int>&) {}
    virtual int delFinishList(const QVector<int>&) { return 0; }
    virtual void deleteDB(QVector<int>) {}

    QSharedPointer<CloudFile> getCloudFileById(int id) const { return at(id).dynamicCast<CloudFile>(); }
    QSharedPointer<CloudFolder> getCloudFolderById(int id) const { return at(id).dynamicCast<CloudFolder>(); }
};

class CLOUD_API MountQueues : public Port<MountQueues> {
public:
    virtual ~MountQueues() = default;
    virtual void pushUploadTasks(const QList<int>&) {}
    virtual void pushDownloadTasks(const QList<int>&) {}
    virtual void pushNonUpDownTasks(const QList<int>&) {}
    virtual bool containsTask(int) const { return false; }          // of the upload queue
    virtual bool containsDownloadTask(int) const { return false; }
    virtual bool isDownloadQueueEmpty() const { return true; }
    virtual void removeUploads(const QVector<int>&) {}
    virtual void removeDownloads(const QVector<int>&) {}
    virtual void setUploadStopped(bool) {}
    virtual bool isUploadStopped() const { return false; }
    virtual void setDownloadStopped(bool) {}
    virtual bool isDownloadStopped() const { return false; }
    virtual void clearUploadQueue() {}
    virtual void clearDownloadQueue() {}
    virtual void clearBlockRepairRequests() {}
    virtual void addStopUploadKey(const QString&) {}
};

class CLOUD_API MountDisk : public Port<MountDisk> {
public:
    virtual ~MountDisk() = default;
    virtual qint64 refreshDirInfo(int, QVector<QSharedPointer<CloudFileBase>>&) { return 1; }
    virtual qint64 deleteUploadTask(int, bool, bool) { return 1; }
    virtual qint64 h5GetDownloadUrl(const CloudH5DownloadRequest&, QString&) { return 1; }
};

// The drive's worker loops; they run in a pool of the façade and stop with its own.
class CLOUD_API MountLoops : public Port<MountLoops> {
public:
    virtual ~MountLoops() = default;
    virtual void start(class QThreadPool&) {}
    virtual void stop() {}
    virtual QVector<int> currentTasks(int /*operType*/) const { return {}; }  // ids of what is being worked on
};
