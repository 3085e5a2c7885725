#pragma once
// The disk façade as the host has it: one object, with what belongs to the desktop beside it (placeholder files of
// the synchronised folder, uploads from a command line).
#include <QMutex>
#include <QStringList>

#include "base/api.h"
#include "core/singleton.h"
#include "facade/iclouddiskbase.h"
#include "net/classic/records.h"

class CLOUD_API ICloudDisk : public Singleton<ICloudDisk>, public ICloudDiskBase {
    friend class Singleton<ICloudDisk>;

public:
    // False when it couldn't be told. The pin state is -1 where there is none.
    bool getFilePlaceholderState(const QString& path, int& error, int& cloudOnly, int* pinState);
    bool IsCloudFile(const QString& path);
    void notifyCloudFileDownloaded(const CloudFileDownloadedResult& result);
    int accountLoginOut() override;
    int commandLineUpload(const QStringList& files, int type, QString uploadSrvPath, QString cloudPath);
    int setH5currentDirId(int userId, QString dirId, int type);

protected:
    ICloudDisk();
    virtual ~ICloudDisk();

private:
    int doCommandLineUpload();

    static QStringList m_h5waitUploadFile;  // these two are guarded by the lock below
    static QString m_uploadSrvPath;
    static QMutex mcommandLineUploadLock;
};

// Ends the work first: after three seconds no worker waits for the service any more. Only what the host itself keeps longer
// than half a minute, in a hook, stays behind with the object, so that he isn't held up for good.
template <>
CLOUD_API void Singleton<ICloudDisk>::destroy();
