#pragma once
// The classic façade as the host has it: one object, with the uploads that a command line asks for beside it.
#include <QMutex>
#include <QStringList>

#include "base/api.h"
#include "core/singleton.h"
#include "facade/icloudbase.h"

class CLOUD_API ICloud : public Singleton<ICloud>, public ICloudBase {
    friend class Singleton<ICloud>;

public:
    int setH5currentDirId(int userId, QString dirId, int type);
    int commandLineUpload(const QStringList& files, int type);

protected:
    ICloud();
    virtual ~ICloud();

private:
    int doCommandLineUpload();

    static QStringList m_h5waitUploadFile;  // these are guarded by the lock below
    static int m_h5waitUploadFileType;
    static QString m_waitingFor;  // the account; empty: whoever logs in next
    static QMutex m_commandLineUploadLock;
};

// Ends the work first: after three seconds no worker waits for the service any more. Only what the host itself keeps longer
// than half a minute, in a hook, stays behind with the object, so that he isn't held up for good.
template <>
CLOUD_API void Singleton<ICloud>::destroy();
