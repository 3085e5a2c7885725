#include "transfer/targetfolder.h"

#include <QDir>
#include <QElapsedTimer>
#include <QHash>
#include <QMutex>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/settings.h"
#include "platform/volumes.h"

static constexpr int rememberedMs = 1000;
static constexpr int mostRemembered = 100;
static constexpr quint64 spareMiB = 64;

static const QString disksKey = "DownloadDisks";  // the folders at which disks were mounted

void chooseForDownloads(const QString& folder) {
    CXDir::mkpath(folder);
    const QString path = QDir::cleanPath(folder);
    const bool isDisk = isMountPoint(path);
    SettingsSingleton& settings = *SettingsSingleton::instance();
    if (settings.getValue(disksKey).toStringList().contains(path) == isDisk) return;
    settings.changeValue(disksKey, [&](const QVariant& known) {
        QStringList disks = known.toStringList();
        disks.removeAll(path);
        return isDisk ? disks << path : disks;
    });
}
bool isWithoutItsDisk(const QString& folder) {
    const QStringList disks = SettingsSingleton::instance()->getValue(disksKey).toStringList();
    const QString path = disks.isEmpty() ? QString() : QDir::cleanPath(folder);
    return disks.contains(path) && !isMountPoint(path);
}

bool takesSmallFiles(const QString& folder) {
    static QBasicMutex mutex;  // guards the folders; no disk is asked under it
    static auto& known = *new QHash<QString, QElapsedTimer>;
    if (!CXDir::exists(folder) || isWithoutItsDisk(folder)) return false;
    {
        QMutexLocker lock(&mutex);
        const auto found = known.constFind(folder);
        if (found != known.constEnd() && !found->hasExpired(rememberedMs)) return true;
    }
    const bool does = isDownloadPathWritable(folder) && IsPathOnSSD(folder.toStdString(), nullptr, nullptr) &&
                      CheckClass::getDiskFreeSpace(folder) > spareMiB;
    if (!does) return false;
    QMutexLocker lock(&mutex);
    if (known.size() >= mostRemembered) known.clear();
    known[folder].start();
    return true;
}
