#pragma once
// The link to the companion that shows the mounted drive as a folder. It also makes what the companion needs: the drive
// at the service, and a folder on this computer.
//
// The host tells where the companion listens, by setConnectAddress() and setConnectPort(). The link sends nothing by
// itself. Any thread may call any member. The calls block until there is an answer.
#include "account/accountdata.h"
#include "base/records/spaces.h"
#include "core/singleton.h"
#include "links/companionlink.h"

class CLOUD_API CCloudMountZone : public CompanionLink, public Singleton<CCloudMountZone> {
    Q_OBJECT
    friend class Singleton<CCloudMountZone>;

public:
    int openCloudMountDiskExe(const QString&, const QString&) { return 0; }  // no effect: the host starts the companion
    // Doesn't mount the drive itself. Makes a local folder for it, and the drive at the service if the user has none.
    // Returns 0, -1 or the service's code.
    int mountCloudMountDiskExe(const QString& account, const QString& mountPath);
    // Gets the facts of the user's drive. Returns 0 only if there is one.
    int getMountDiskInfo(const QString& account, MountDiskBaseInfo& record);
    // Finds or makes the local folder for the account's drive. If there are several volumes, normally avoids that of
    // the operating system. Always returns 0. If no folder can be made, `path` keeps its value.
    int generateMountPath(const QString& account, QString& path);
    QString getMountPath(const QString& account);  // asks the system service; empty: it names no path

    // Send a command to the companion. 0: it has confirmed the command; -1: it has given another answer; otherwise the
    // reason why there is no answer.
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
extern template class Singleton<CCloudMountZone>;
