#pragma once
// The class that hosts use: ICloudDisk::instance() is the only object. It adds two things to ICloudDiskBase: the state
// of placeholder files (platform/placeholders.h), and uploads from a command line.
#include <QMutex>
#include <QStringList>

#include "base/api.h"
#include "core/singleton.h"
#include "facade/iclouddiskbase.h"
#include "net/classic/records.h"

class CLOUD_API ICloudDisk : public Singleton<ICloudDisk>, public ICloudDiskBase {
    friend class Singleton<ICloudDisk>;

public:
    // Sets cloudOnly to 1 if the file's content is only in the cloud, and pinState to a Placeholders::Pin. pinState may
    // be null. Returns false if the file's state can't be read.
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

    // The files that a command line wants to upload wait in m_h5waitUploadFile until their target folder is known.
    // mcommandLineUploadLock guards this list and m_uploadSrvPath.
    static QStringList m_h5waitUploadFile;
    static QString m_uploadSrvPath;
    static QMutex mcommandLineUploadLock;
};

// Interrupts all transfers, then deletes the object. Call this only at the end of the program: a new object would
// transfer nothing. Requests to the service are broken off after three seconds. If a worker still runs after 30
// seconds, for example in a hook of the host, the object isn't deleted, because the worker uses it.
template <>
CLOUD_API void Singleton<ICloudDisk>::destroy();

extern template class Singleton<ICloudDisk>;
