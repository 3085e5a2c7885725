#pragma once
// Ports to the disk managers, which are in a later room. Disk managers transfer files and make folders at the service.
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

    // These functions transfer one file. Then the caller ends the run, unless TaskRun::isMine() is false: then another
    // thread ends it, for example after it has reported the upload to the service.
    virtual qint64 uploadEx(QString /*lsid*/, const Params&) { return 1; }
    virtual qint64 download(QString /*lsid*/, Progress) { return 1; }

    // The next two functions make a folder at the service, and note its id in the task. The second one first makes
    // missing folders above it.
    virtual qint64 UploadcreateDir(QSharedPointer<CloudFolder>, bool /*refuseOnConflict*/) { return 1; }
    virtual qint64 recreateUploadFolderForMissingParent(QSharedPointer<CloudFolder>) { return 1; }
    // Looks whether somebody has moved an upload's folder, or a folder above it, at the service. A moved folder counts
    // as deleted and is made again, because the files belong where the user wanted them. The same goes for a renamed
    // one, except in families and groups. Returns an error if the service can't be asked.
    virtual qint64 queueMovedDirs(QSharedPointer<CloudFileBase>) { return 0; }

    // The next three functions send one request for several files. If they return 0, some files may still have failed:
    // the first two list the files that succeeded and failed, and the third one sets the `error` of each file.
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

// One disk manager for each API of the service.
class CLOUD_API PdsDiskManager : public DiskManager, public cloudcore::Port<PdsDiskManager> {};
class CLOUD_API ClassicDiskManager : public DiskManager, public cloudcore::Port<ClassicDiskManager> {};
