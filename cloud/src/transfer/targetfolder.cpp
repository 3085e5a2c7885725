#include "transfer/targetfolder.h"

#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QHash>
#include <QMutex>
#include <algorithm>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/settings.h"
#include "platform/disks.h"
#include "platform/mounts.h"
#include "platform/volumes.h"

static constexpr int rememberedMs = 1000;
static constexpr int mostRemembered = 100;
static constexpr quint64 spareMiB = 64;

// This setting lists the disks to which the user downloads, by the folders where they are mounted (see
// chooseForDownloads()).
static constexpr char disksKey[] = "DownloadDisks";

// Returns those of the disks that aren't mounted now, and whose place is this path or a folder above it. A disk's place
// is the folder where it is mounted otherwise.
static QStringList missingDisks(const QStringList& disks, const QString& path) {
    QStringList missing;
    for (const QString& disk : disks)
        if ((path == disk || path.startsWith(disk + '/')) && !isMountPoint(disk)) missing << disk;
    return missing;
}
static QStringList knownDisks() { return SettingsSingleton::instance()->getValue(disksKey).toStringList(); }
static QString wholePath(const QString& folder) { return QDir::cleanPath(QDir::current().absoluteFilePath(folder)); }

static bool isInFstabAt(const QString& folder) {
    const QString place = QFileInfo(folder).canonicalFilePath();  // without links; empty if there is no such folder
    return isInFstab(place.isEmpty() ? folder : place);
}

// Returns whether the user has no files in this folder or below it. Folders don't count: while a disk isn't mounted,
// the user may create a download folder again that seems to be gone.
static bool isUnused(const QString& folder) {
    return !QDirIterator(folder, QDir::Files, QDirIterator::Subdirectories).hasNext();
}

// Returns the place of the disk on which this path lies, or would lie if that disk were mounted. Returns an empty text
// for the disk with the user's home, which is always there.
static QString diskAbove(QString path) {
    const QString home = QDir::homePath() + '/';
    for (; !path.isEmpty() && !home.startsWith(path + '/'); path.truncate(path.lastIndexOf('/')))
        if (isMountPoint(path) || (isInFstabAt(path) && isUnused(path))) return path;
    return {};
}

// Returns whether the user has replaced a missing disk by an ordinary folder. While a disk just isn't mounted, its
// folder usually has no files. But programs may have written to it by mistake, so a disk in /etc/fstab still counts.
static bool isGivenUp(const QString& disk) { return !isUnused(disk) && !isInFstabAt(disk); }

void chooseForDownloads(const QString& folder) {
    const QString path = wholePath(folder), disk = diskAbove(path);
    const QStringList known = knownDisks();
    const bool isNew = !disk.isEmpty() && !known.contains(disk);
    QStringList givenUp = missingDisks(isNew ? known + QStringList{disk} : known, path);
    if (std::all_of(givenUp.begin(), givenUp.end(), isGivenUp))
        CXDir::mkpath(folder);
    else
        givenUp.clear();
    if (!isNew && givenUp.isEmpty()) return;
    SettingsSingleton::instance()->changeValue(disksKey, [&](const QVariant& value) {
        QStringList disks = value.toStringList();
        for (const QString& each : qAsConst(givenUp)) disks.removeAll(each);
        if (isNew && !disks.contains(disk)) disks << disk;
        return disks;
    });
}
bool isWithoutItsDisk(const QString& folder) {
    const QStringList known = knownDisks();
    return !known.isEmpty() && !missingDisks(known, wholePath(folder)).isEmpty();
}

bool takesSmallFiles(const QString& folder) {
    static QBasicMutex mutex;  // guards `known`; not held while a disk is asked
    static auto& known = *new QHash<QString, QElapsedTimer>;
    if (!CXDir::exists(folder) || isWithoutItsDisk(folder)) return false;
    {
        QMutexLocker lock(&mutex);
        const auto found = known.constFind(folder);
        if (found != known.constEnd() && !found->hasExpired(rememberedMs)) return true;
    }
    const DiskKind kind = diskOf(folder).kind;
    const bool isOwnDisk = kind == DiskKind::SolidState || kind == DiskKind::Rotating || kind == DiskKind::Memory;
    const bool does = isOwnDisk && isDownloadPathWritable(folder) && CheckClass::getDiskFreeSpace(folder) > spareMiB;
    if (!does) return false;
    QMutexLocker lock(&mutex);
    if (known.size() >= mostRemembered) known.clear();
    known[folder].start();
    return true;
}
