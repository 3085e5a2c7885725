#pragma once
// The one object of the classic façade (facade/icloudbase.h). It also uploads files that the user has named on a
// command line.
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

    // m_commandLineUploadLock guards these three.
    static QStringList m_h5waitUploadFile;
    static int m_h5waitUploadFileType;
    static QString m_waitingFor;  // the account that gets the files; empty: the next one that logs in
    static QMutex m_commandLineUploadLock;
};

// Ends the façade's threads, which wait for the service no longer than three seconds, and deletes the object. If a
// thread still runs after 30 seconds, for example because a hook of the host doesn't return, the object isn't deleted.
template <>
CLOUD_API void Singleton<ICloud>::destroy();

extern template class Singleton<ICloud>;
