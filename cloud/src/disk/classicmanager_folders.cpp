// Finds or creates the local folders for downloads, for opened files and for the sync folder.
#include <QDir>
#include <QObject>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/log.h"
#include "base/settings.h"
#include "disk/classicmanager.h"
#include "platform/privacy.h"
#include "transfer/targetfolder.h"

namespace {

const QString StorageKey = QStringLiteral("cloudDir"), DownloadKey = QStringLiteral("DefaultDownloadPath");

// Returns whether this user can safely keep files in the folder: they can write to it, and it doesn't belong to another
// user of this computer, who could read the files.
bool isForUs(const QString& folder) { return !isOfAnotherUser(folder) && isDownloadPathWritable(folder); }

QString folderIn(const QString& parent, const QString& name) {
    const QString path = parent + name;
    // A new folder is private, because other people may use the local disk, too. An existing folder keeps its rights.
    const auto make = [&] { return QDir(parent).mkdir(name) && makePrivateFolder(path); };
    const bool isThere = !parent.isEmpty() && (CXDir::exists(path) || make());
    return isThere && isForUs(path) ? path : QString();
}

// Tries the system's volume (the first one) last, so that it doesn't fill up. But on computers of the type CloudBook it
// comes first, because they have one large volume for the system and for files.
QString folderOnSomeVolume(const QString& name) {
    const QStringList volumes = getVolumeIds();
    for (int i = isVorDunaCloudBook() ? 0 : 1; i < volumes.size(); ++i) {
        const QString folder = folderIn(volumes[i], name);
        if (!folder.isEmpty()) return folder;
    }
    return folderIn(volumes.value(0), name);
}

QString createCloudStorageDir() {
    for (const QString& parent : {GetAppPath(), StorageDir()}) {
        const QString folder = parent + "/cache";
        if (makePrivateFolder(folder) && isForUs(folder)) return folder;
    }
    return StorageDir();
}

}  // namespace

QString ClassicManager::cloudFileStorageDir() {
    SettingsSingleton& settings = *SettingsSingleton::instance();
    const QString chosen = settings.getValue(DownloadKey, QString()).toString();
    if (!chosen.isEmpty() && m_facts.storesWithDownloads) {
        if (isWithoutItsDisk(chosen) || !CXDir::mkpath(chosen))
            CLOUD_LOG(level::critical) << "create path err, path=" << chosen;
        return chosen;
    }
    const QString stored = settings.getValue(StorageKey, QString()).toString();
    // The setting may name the folder of an older client, at the root of a volume. It isn't used any more.
    if (!stored.isEmpty() && CXDir::exists(stored) && isForUs(stored) && !stored.contains("/682MainDiskDownload"))
        return stored;
    const QString made = createCloudStorageDir();
    if (!made.isEmpty()) settings.setValue(StorageKey, made);
    return made;
}

QString ClassicManager::mkDownloadDefaultDir() {
    const QString chosen = chosenDownloadDir();
    if (!chosen.isEmpty() && CXDir::exists(chosen)) return chosen;
    const QString folder = folderOnSomeVolume("QuelbyDownload");
    CLOUD_LOG(level::info) << "make Default Downlaod Path: " << folder;
    return folder;
}

QString ClassicManager::mkSyncDefaultDir(int selector) {
    return selector == -1 ? folderOnSomeVolume(QObject::tr("Kessmora Sync Folder")) : QString();
}

int ClassicManager::validSyncDir(int accountId, const QString& localPath) {
    enum Verdict { Empty = 0, IsRoot = 1, Inaccessible = 3, Missing = 4, Good = 6 };
    const auto refuse = [&](Verdict verdict, const char* why) {
        CLOUD_LOG(level::critical) << why << " id = " << accountId << ", path = " << localPath;
        return int(verdict);
    };
    if (localPath.isEmpty()) return refuse(Empty, " the folder is empty,");
    const QFileInfo folder(QFileInfo(localPath).canonicalFilePath());
    if (!folder.isDir()) return refuse(Missing, " the folder is nonexistent,");
    if (!folder.isReadable()) return refuse(Inaccessible, " the folder is inaccessible,");
    const QString path = folder.filePath();
    if (folder.isRoot() || getVolumeIds().contains(path.endsWith('/') ? path : path + '/'))
        return refuse(IsRoot, " the folder is root dir,");
    return Good;
}
