#include "transfer/targetfolder.h"

#include <QElapsedTimer>
#include <QHash>
#include <QMutex>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"

static constexpr int rememberedMs = 1000;
static constexpr int mostRemembered = 100;
static constexpr quint64 spareMiB = 64;

bool takesSmallFiles(const QString& folder) {
    static QBasicMutex mutex;  // guards the folders; no disk is asked under it
    static auto& known = *new QHash<QString, QElapsedTimer>;
    if (!CXDir::exists(folder)) return false;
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
