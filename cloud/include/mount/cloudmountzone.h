#pragma once
// The link to the process that shows the mounted drive as a folder, and what has to be there for it: the drive at the
// service and the folder on this machine.
//
// Nobody tells this link where the process listens but the host, by setConnectAddress() and setConnectPort(). It asks
// nothing by itself. Any thread may call any member; all of them block.
#include "account/accountdata.h"
#include "base/records/spaces.h"
#include "core/singleton.h"
#include "links/companionlink.h"

class CLOUD_API CCloudMountZone : public CompanionLink, public Singleton<CCloudMountZone> {
    Q_OBJECT
    friend class Singleton<CCloudMountZone>;

public:
    int openCloudMountDiskExe(const QString&, const QString&) { return 0; }  // the host starts the process
    // The folder and the drive, which is made if the user has none. 0; -1; or the service's code.
    int mountCloudMountDiskExe(const QString& account, const QString& mountPath);
    // The user's drive: 0 when there is one.
    int getMountDiskInfo(const QString& account, MountDiskBaseInfo& record);
    // Finds the account's folder, or makes it, on a volume other than the system's if there is any. Always 0; without
    // one the path stays as it is.
    int generateMountPath(const QString& account, QString& path);
    QString getMountPath(const QString& account);  // where the system service has mounted it; empty: nowhere

    // Asks the process. 0: it has heard it, -1: it answers something else; or why it didn't answer.
    int unmountCloudMountDiskExe(const QString& account, const QString& mountPath);
    int getMountStatus(const QString& account, const QString& mountPath);

protected:
    CCloudMountZone();
    ~CCloudMountZone() override;

private:
    qint64 askForDrive(const QString& account, const char* caller, AccountLogin::AccountData& user,
                       MountDiskBaseInfo& record);
    int tell(const char* word, const QString& account, const QString& mountPath,
             const char* caller = __builtin_FUNCTION());
};
