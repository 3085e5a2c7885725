#include "transfer/targetfolder.h"

#include <QDir>
#include <QElapsedTimer>
#include <QHash>
#include <QMutex>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/settings.h"
#include "platform/disks.h"
#include "platform/volumes.h"

static constexpr int rememberedMs = 1000;
static constexpr int mostRemembered = 100;
static constexpr quint64 spareMiB = 64;

// This setting lists the download folders at which a disk was mounted (see chooseForDownloads()).
static constexpr char disksKey[] = "DownloadDisks";

// Returns the disks that were mounted at this path or above it, but aren't now. Each disk is named by the folder where
// it was mounted.
static QStringList missingDisks(const QStringList& disks, const QString& path) {
    QStringList missing;
    for (const QString& disk : disks)
        if ((path == disk || path.startsWith(disk + '/')) && !isMountPoint(disk)) missing << disk;
    return missing;
}
static QStringList knownDisks() { return SettingsSingleton::instance()->getValue(disksKey).toStringList(); }
static QString wholePath(const QString& folder) { return QDir::cleanPath(QDir::current().absoluteFilePath(folder)); }

void chooseForDownloads(const QString& folder) {
    CXDir::mkpath(folder);
    const QString path = wholePath(folder);
    const QStringList known = knownDisks(), givenUp = missingDisks(known, path);
    const bool isNew = !known.contains(path) && isMountPoint(path);
    if (!isNew && givenUp.isEmpty()) return;
    SettingsSingleton::instance()->changeValue(disksKey, [&](const QVariant& value) {
        QStringList disks = value.toStringList();
        for (const QString& disk : givenUp) disks.removeAll(disk);
        if (isNew && !disks.contains(path)) disks << path;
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
