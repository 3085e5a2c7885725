/*
 * Limits how many files are hashed for upload at the same time: one per volume, and 1 to 3 in
 * total depending on a setting. acquireUploadHashPermit() waits until both limits allow the file,
 * and releaseUploadHashPermit() wakes the waiting threads. A caller that passes `bypassed` lets
 * files of up to 600 MiB go ahead without a permit instead of waiting. UploadHashPermitGuard
 * remembers which of the two happened, so that it gives back only a permit that it really holds.
 */
#include "net/uploadhashpermits.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QMutex>
#include <QMutexLocker>
#include <QStorageInfo>
#include <QWaitCondition>

#include "base/log.h"
#include "base/settings.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/resultcodes.h"
#include "platform/lasting.h"

namespace {
constexpr qint64 LargestQuickFile = 600 * 1024 * 1024;
constexpr int RecheckMs = 200;

struct Permits {
    QMutex mutex;  // guards holders; not locked while files or settings are read or the caller's stop() runs
    QWaitCondition released;
    QHash<QString, QString> holders;  // by volume: the file that is being hashed there
};
Permits& permits() { return lasting<permits>(); }

bool isQuickHashFile(const QString& path) { return QFileInfo(path).size() <= LargestQuickFile; }

QString volumeKeyOfPath(const QString& path) {
    const QString root = QStorageInfo(QFileInfo(path).absolutePath()).rootPath();
    // Upper case and a cleaned path make different spellings of a root the same key. Files whose
    // volume can't be found share one key, so they are hashed one after another.
    return (root.isEmpty() ? QStringLiteral("<unknown-volume>") : QDir::cleanPath(root)).toUpper();
}

int uploadHashParallelLimit() {
    bool isNumber = false;
    const int limit = SettingsSingleton::instance()->getValue("UploadHashParallel", false, 2).toInt(&isNumber);
    // A setting of 0 gives 1, and 8 gives 3. A value that isn't a number gives 2.
    return isNumber ? qBound(1, limit, 3) : 2;
}
}  // namespace

qint64 CloudNetPDSBase::acquireUploadHashPermit(const QString& filePath, const std::function<bool()>& stop,
                                                bool* bypassed) {
    // The file's size and volume are looked up once, before the loop, because disk access mustn't
    // happen under the mutex.
    const bool mayBypass = bypassed && isQuickHashFile(filePath);
    if (bypassed) *bypassed = false;
    const QString volume = volumeKeyOfPath(filePath);
    Permits& all = permits();
    for (;;) {
        if (stop && stop()) {
            CLOUD_LOG(level::info) << " upload hash permit wait stopped.";
            return net::StopRequested;
        }
        // Read again in each round, so a changed setting also reaches threads that are already
        // waiting.
        const int limit = uploadHashParallelLimit();
        QMutexLocker lock(&all.mutex);
        if (all.holders.size() < limit && !all.holders.contains(volume)) {
            all.holders.insert(volume, filePath);
            const int running = all.holders.size();
            lock.unlock();
            CLOUD_LOG(level::info) << " upload hash permit acquired. running =" << running << ", limit =" << limit
                                   << ", volume =" << volume;
            return net::Success;
        }
        if (mayBypass) {
            *bypassed = true;
            lock.unlock();
            CLOUD_LOG(level::info) << " upload hash permit bypassed for quick file. filePath = " << filePath
                                   << ", volume = " << volume;
            return net::Success;
        }
        // Nobody signals a stop request or a changed setting, so the wait ends after RecheckMs at
        // the latest and the loop checks again. The mutex is free during the wait.
        all.released.wait(&all.mutex, RecheckMs);
    }
}

void CloudNetPDSBase::releaseUploadHashPermit(const QString& filePath) {
    Permits& all = permits();
    QMutexLocker lock(&all.mutex);
    const QString volume = all.holders.key(filePath);  // not volumeKeyOfPath(): the volume may be unplugged by now
    // For a path that holds no permit, key() returns a null string and nothing is removed.
    all.holders.remove(volume);
    const int running = all.holders.size();
    all.released.wakeAll();
    lock.unlock();
    CLOUD_LOG(level::info) << " upload hash permit released. running =" << running << ", volume =" << volume;
}

qint64 UploadHashPermitGuard::acquire(const QString& path, const std::function<bool()>& stop) {
    // A second call while held changes nothing, even with another path: release() comes first.
    if (m_held) return net::Success;
    const qint64 code = CloudNetPDSBase::acquireUploadHashPermit(path, stop, &m_bypassed);
    m_held = code == net::Success;
    if (m_held) m_filePath = path;
    return code;
}

void UploadHashPermitGuard::release() {
    // After a bypass there's no entry of its own to remove. Releasing anyway could free the permit
    // of another thread that is hashing the same file.
    if (m_held && !m_bypassed) CloudNetPDSBase::releaseUploadHashPermit(m_filePath);
    m_held = m_bypassed = false;
    m_filePath.clear();
}
