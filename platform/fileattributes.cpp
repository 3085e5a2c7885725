#include "platform/fileattributes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <QSet>
#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace {
// Knows which files other processes have locked for writing. It takes the system milliseconds to list all locks of the
// machine, and no process can lock anything meanwhile. So the threads share the list. If a thread needs a new list
// while another thread is reading one, it waits for the next reading: the current one may lack the newest locks.
class LockList {
    using Clock = std::chrono::steady_clock;

public:
    QSet<QByteArray> read(std::chrono::milliseconds mayBeOld) {
        std::unique_lock lock(m_mutex);
        if (m_ended > 0 && Clock::now() - m_readAt < mayBeOld) return m_places;
        const quint64 wanted = m_begun + 1;
        while (m_ended < wanted) {
            if (m_begun > m_ended) {
                m_hasEnded.wait(lock);
                continue;
            }
            ++m_begun;
            lock.unlock();
            const Clock::time_point begin = Clock::now();
            QSet<QByteArray> places = lockedPlaces(readList());
            lock.lock();
            m_places.swap(places);
            m_readAt = begin;
            m_ended = m_begun;
            m_hasEnded.notify_all();
        }
        return m_places;
    }

private:
    QByteArray readList() {
        const bool isOpen = m_list.isOpen() || m_list.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
        return isOpen && m_list.seek(0) ? m_list.readAll() : QByteArray();
    }

    static QSet<QByteArray> lockedPlaces(const QByteArray& locks) {
        const QByteArray ownId = QByteArray::number(getpid());
        QSet<QByteArray> places;
        for (const QByteArray& line : locks.split('\n')) {
            // Columns: number, kind, ADVISORY or MANDATORY, READ or WRITE, process, device and file, first byte, last
            // byte. If a process still waits for its lock, an arrow before the kind shifts the columns, so the line
            // isn't counted.
            const QList<QByteArray> columns = line.simplified().split(' ');
            const bool isLock = columns.size() >= 6 && columns[1] != "LEASE" && columns[3] == "WRITE";
            if (isLock && columns[4] != ownId) places.insert(columns[5]);
        }
        return places;
    }

    // Stays open: without a free descriptor, the process couldn't open it again, and no file would seem locked.
    QFile m_list{"/proc/locks"};
    std::mutex m_mutex;
    std::condition_variable m_hasEnded;
    quint64 m_begun = 0, m_ended = 0;  // how often reading the list has begun, and ended
    Clock::time_point m_readAt;
    QSet<QByteArray> m_places;
};
}  // namespace

bool setSparseLength(QFile& file, qint64 length) { return file.flush() && ftruncate(file.handle(), length) == 0; }

qint64 firstGap(const QFile& file, qint64 offset) {
    const off_t position = lseek(file.handle(), 0, SEEK_CUR);
    const off_t gap = lseek(file.handle(), offset, SEEK_HOLE);
    lseek(file.handle(), position, SEEK_SET);
    return gap < 0 ? file.size() : gap;
}

namespace {
// Returns how /proc/locks names the file: by its device and inode. Null if there is no such file.
QByteArray placeOf(const QString& path) {
    struct stat facts {};
    if (stat(QFile::encodeName(path).constData(), &facts) != 0) return {};
    char place[64];
    qsnprintf(place, sizeof place, "%02x:%02x:%llu", major(facts.st_dev), minor(facts.st_dev),
              static_cast<unsigned long long>(facts.st_ino));
    return place;
}
}  // namespace

QStringList lockedByOthers(const QStringList& paths, std::chrono::milliseconds mayBeOld) {
    static auto& list = *new LockList;  // never destroyed: threads may use it until the process has ended
    const QSet<QByteArray> places = list.read(mayBeOld);
    const auto isLocked = [&places](const QString& path) { return places.contains(placeOf(path)); };
    QStringList locked;
    if (!places.isEmpty()) std::copy_if(paths.begin(), paths.end(), std::back_inserter(locked), isLocked);
    // The list of locks names files by inode. In an old list, this may be the inode of a deleted file, which a new file
    // has got since. So before a file is reported as locked, the list is read again.
    const bool isSure = locked.isEmpty() || mayBeOld.count() == 0;
    return isSure ? locked : lockedByOthers(locked);
}
