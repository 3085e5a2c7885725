#pragma once
// The disk façade, as worker loops and disk managers call it. It stands in a later room and installs itself here;
// until then nobody hears of anything and folders can't be scanned.
#include <QSharedPointer>
#include <QStringList>
#include <vector>

#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "core/port.h"

class TaskProcessThread;

class CLOUD_API TransferFacade : public Port<TransferFacade> {
public:
    virtual ~TransferFacade() = default;

    virtual int uploadCreateDirEx(QSharedPointer<CloudFileBase>, int /*h5CatalogType*/, int /*uploadFlag*/,
                                  const QString& /*sessionId*/, QSharedPointer<CloudFolder> /*parent*/) {
        return 1;
    }
    virtual int downloadDir(QSharedPointer<CloudFileBase>) { return 1; }
    virtual void lookIntoMounted(const QString& /*lsid*/) {}  // a folder of the mounted drive's tasks

    // News for the host's pages.
    virtual int pushH5LoadCurrentPage(QString /*lsid*/) { return 0; }
    virtual int h5PushTransferCount() { return 0; }
    virtual void noticeH5PushListModify(int /*userId*/, int /*type*/, QStringList /*sids*/) {}
    virtual void listingsChange(int /*userId*/, const QStringList& /*sids*/) {}  // the service lists it in a moment
    virtual void notifyOpenFile(int /*openMode*/, QString /*localPath*/) {}

    // The same of the mounted drive, whose tasks go by their ids; a toast, by its number.
    virtual int pushH5MountLoadCurrentPage(int /*id*/) { return 0; }
    virtual int pushH5MountToastCurrentPage(int /*toast*/) { return 0; }

    virtual QString defaultDownloadDir() { return {}; }  // as the host has set it

    // What the user has fixed, 0: follow the processor's load.
    virtual int uploadTaskLimit() const { return 0; }
    virtual int downloadTaskLimit() const { return 0; }
    virtual std::vector<TaskProcessThread*> otherTaskLoops() const { return {}; }
    virtual std::vector<TaskProcessThread*> scanLoops() const { return {}; }
};
