#pragma once
// The port by which worker loops and disk managers reach the disk façade, which is in a later room. Without the façade
// folders can't be scanned, and the host's pages get no news.
#include <QSharedPointer>
#include <QStringList>
#include <vector>

#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "core/port.h"

class TaskProcessThread;

class CLOUD_API TransferFacade : public cloudcore::Port<TransferFacade> {
public:
    virtual ~TransferFacade() = default;

    virtual int uploadCreateDirEx(QSharedPointer<CloudFileBase>, int /*h5CatalogType*/, int /*uploadFlag*/,
                                  const QString& /*sessionId*/, QSharedPointer<CloudFolder> /*parent*/) {
        return 1;
    }
    virtual int downloadDir(QSharedPointer<CloudFileBase>) { return 1; }
    virtual void scanMounted(const QString& /*lsid*/) {}  // scans a folder task of the mounted drive

    // News for the host and its pages.
    virtual int pushH5LoadCurrentPage(QString /*lsid*/) { return 0; }
    virtual int h5PushTransferCount() { return 0; }
    virtual void noticeH5PushListModify(int /*userId*/, int /*type*/, QStringList /*sids*/) {}
    // Tells the pages that these folders have changed, but a moment later, when the service's lists show the change.
    virtual void listingsChange(int /*userId*/, const QStringList& /*sids*/) {}
    virtual void notifyOpenFile(int /*openMode*/, QString /*localPath*/) {}

    // News of the mounted drive. id: of the task's row; toast: number of a short message.
    virtual int pushH5MountLoadCurrentPage(int /*id*/) { return 0; }
    virtual int pushH5MountToastCurrentPage(int /*toast*/) { return 0; }

    virtual QString defaultDownloadDir() { return {}; }  // as the host has set it

    // How many large files the user wants to transfer at the same time. 0: as the processor's load allows.
    virtual int uploadTaskLimit() const { return 0; }
    virtual int downloadTaskLimit() const { return 0; }
    virtual std::vector<TaskProcessThread*> otherTaskLoops() const { return {}; }
    virtual std::vector<TaskProcessThread*> scanLoops() const { return {}; }
};
