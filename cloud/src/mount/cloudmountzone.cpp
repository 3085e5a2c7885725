/*
 * Looks up or creates an account's drive at the service, prepares the local folder for it, and
 * sends mount commands to the companion process. mountCloudMountDiskExe() joins the first two: it
 * makes the folder, asks for the drive, creates one if there is none, and then informs the system
 * service. Codes of the service pass through shortCode() on their way to callers that expect an
 * int, where 0 means success.
 */
#include "mount/cloudmountzone.h"

#include <QJsonDocument>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/text/redact.h"
#include "links/serviceipcmanager.h"
#include "net/mount/cloudmountpdsnet.h"
#include "platform/privacy.h"

template class Singleton<CCloudMountZone>;

constexpr int Failed = -1;

// Narrows a code to int without turning an error into a success. For example, 4294967296 (2 to the
// power of 32) has only zeros in its lower 32 bits and would become 0, so it is replaced by
// Failed.
static int shortCode(qint64 code) { return code != 0 && int(code) == 0 ? Failed : int(code); }

CCloudMountZone::CCloudMountZone() : CompanionLink({"CCloudMountZone", AccountKeys::Mount}) {}
CCloudMountZone::~CCloudMountZone() { close(); }

// ---- the drive ----

// Uses this account's login, even if another account is the current one. If the user has no drive, returns a success,
// but the record isn't valid.
qint64 CCloudMountZone::askForDrive(const QString& account, const char* caller, AccountLogin::AccountData& user,
                                    MountDiskBaseInfo& record) {
    if (!AccountManager::instance()->getAccountInfo(account, user)) {
        logLine(level::critical, caller) << " getCurrentInfo failure, account = " << AccountDesensitization(account);
        return Failed;
    }
    const qint64 code = CloudMountPDSNet(user.userName).getMountDisk(user.userDomainId, record);
    // NotYetCreated counts as a success, so that mountCloudMountDiskExe() can go on and create the
    // drive. Callers have to check record.isValid().
    if (code == net::Success || code == CloudMountPDSNet::NotYetCreated) return net::Success;
    logLine(level::warning, caller) << " the drive can't be asked for, err = " << code;
    return code;
}

int CCloudMountZone::getMountDiskInfo(const QString& account, MountDiskBaseInfo& record) {
    AccountLogin::AccountData user;
    if (const qint64 code = askForDrive(account, "getMountDiskInfo", user, record)) return shortCode(code);
    // Here a user without a drive gets Failed, although askForDrive() has reported a success.
    return record.isValid() ? 0 : Failed;
}

int CCloudMountZone::mountCloudMountDiskExe(const QString& account, const QString&) {
    QString folder;
    AccountLogin::AccountData user;
    // Called for its effect on the disk: it makes the folder. The mount goes on even if no volume
    // could take it.
    generateMountPath(account, folder);
    MountDiskBaseInfo record;
    if (const qint64 code = askForDrive(account, "mountCloudMountDiskExe", user, record)) return shortCode(code);
    // The drive exists already, so no second one is requested.
    if (record.isValid()) return 0;
    if (const qint64 code = CloudMountPDSNet(user.userName).createMountDisk(user.userDomainId, record))
        return shortCode(code);
    CServiceIpcManager::instance()->logonAccount(account);  // so that the system service looks for the new drive
    return 0;
}

// ---- the folder ----

int CCloudMountZone::generateMountPath(const QString& account, QString& path) {
    if (account.isEmpty() || safeLocalName(account) != account) return 0;  // the name would lead to another folder
    const QStringList volumes = getVolumeIds();
    // If this is true, the system drive is skipped, even when none of the other volumes turns out
    // to be usable. A single volume is used in any case.
    const bool hasOthers = volumes.size() > 1 && !isVorDunaCloudBook();
    for (const QString& volume : volumes) {
        if (hasOthers && isSystemDrives(volume)) continue;
        // Volume "D:/" and account "anna" give "D:/mountDisk/anna". No slash is added after the
        // volume, so its text has to end with one.
        const QString above = volume + "mountDisk", folder = above + '/' + account;
        // The order matters: the upper folder is checked before mkpath(), so that nothing is
        // created inside another user's folder. The account's folder is checked afterwards,
        // because it may have existed before.
        const bool isThere = !isOfAnotherUser(above) && CXDir::mkpath(folder) && !isOfAnotherUser(folder);
        logLine(level::info, "generateMountPath") << " volume = " << volume << ", is there = " << isThere;
        if (!isThere) continue;
        path = folder;
        break;
    }
    // The result is 0 even if no volume was usable. Callers can only tell from path, which then
    // keeps its old value.
    return 0;
}

QString CCloudMountZone::getMountPath(const QString& account) {
    QString path;
    CServiceIpcManager::instance()->getMountPath(account, path);
    return path;
}

// ---- commands to the companion ----

int CCloudMountZone::unmountCloudMountDiskExe(const QString& account, const QString& mountPath) {
    return tell("unmoutDisk", account, mountPath);  // the companion expects this spelling
}
int CCloudMountZone::getMountStatus(const QString& account, const QString& mountPath) {
    return tell("getMountStatus", account, mountPath);
}

int CCloudMountZone::tell(const char* word, const QString& account, const QString& mountPath, const char* caller) {
    const QJsonObject body{{"account", account}, {"mountPath", mountPath}};
    // The request is the command word, a line break and the JSON body, for example
    // "getMountStatus", CR LF, then the object with account and mountPath.
    const QByteArray request = QByteArray(word) + "\r\n" + QJsonDocument(body).toJson();
    QByteArray answer;
    const qint64 code = sendRequire(request, answer, false);
    if (code != 0) {
        logLine(level::warning, caller) << " sendRequire return failure, err = " << code;
        return shortCode(code);
    }
    // The companion confirms by sending back the same bytes. Any other answer counts as a failure,
    // even if it arrived without an error.
    if (answer == request) return 0;
    logLine(level::warning, caller) << " response return failure,response = " << bodyForLog(QString::fromUtf8(answer));
    return Failed;
}
