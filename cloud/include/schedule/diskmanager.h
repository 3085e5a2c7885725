#pragma once
// The disk managers, as the worker loops call them. They stand in later rooms and install themselves here; while
// there is none, every task that needs it fails visibly.
#include <QMap>
#include <QSharedPointer>
#include <QString>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "base/records/cloudfolder.h"
#include "core/port.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API DiskManager {
public:
    using Files = QVector<QSharedPointer<CloudFileBase>>;
    using Params = QMap<QString, QString>;
    using Progress = std::function<void(unsigned int, unsigned int)>;

    virtual ~DiskManager() = default;

    // One file. For an upload, 0 means "sent" when the run has been handed over to its report, else "done".
    virtual qint64 uploadEx(QString /*lsid*/, const Params&) { return 1; }
    virtual qint64 download(QString /*lsid*/, Progress) { return 1; }

    // A folder at the service; its id is stored when the call returns 0.
    virtual qint64 UploadcreateDir(QSharedPointer<CloudFolder>, bool /*refuseOnConflict*/) { return 1; }
    virtual qint64 recreateUploadFolderForMissingParent(QSharedPointer<CloudFolder>) { return 1; }
    // A request means the place that it names. Somebody may have moved the folder that an upload has made there, or one above it,
    // or given it another name: then it counts as removed, with all in it. Not 0: nobody knows.
    virtual qint64 missMovedDirs(QSharedPointer<CloudFileBase>) { return 0; }

    // Several at once; each file's own code is in its error.
    virtual qint64 getBatchDownloadFileUrls(const Files&, Files& /*succeeded*/, Files& /*failed*/) { return 1; }
    virtual qint64 uploadBatchCreateFiles(Files&, Files& /*succeeded*/, Files& /*failed*/) { return 1; }
    virtual qint64 batchUploadComplete(Files&) { return 1; }
    virtual qint64 reportUploadComplete(QSharedPointer<CloudFileBase>, QSharedPointer<CloudNetPDSBase>,
                                        CloudNetUploadPDSResponse&, const Params&) {
        return 1;
    }
    virtual qint64 queryCloudDetail(int /*businessType*/, const QString& /*cloudId*/, const QString& /*userId*/,
                                    Params&) {
        return 1;
    }
};

// By API: the one that works on the PDS API, and the one that works on the classic API.
class CLOUD_API PdsDiskManager : public DiskManager, public Port<PdsDiskManager> {};
class CLOUD_API ClassicDiskManager : public DiskManager, public Port<ClassicDiskManager> {};
