#include "platform/fileattributes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <QSet>
#include <algorithm>
#include <condition_variable>
#include <ctime>
#include <mutex>

namespace {
using Clock = std::chrono::steady_clock;

struct Locks {
    Clock::time_point begun;  // reading them
    time_t second = 0;        // the same, as files tell their times
    QSet<QByteArray> places;  // files that other processes have locked for writing, as the system's list names them
};

// The system lets nobody lock anything while it lists all locks of the machine, which takes milliseconds. Threads that ask
// at the same time share one reading, begun after all of them had asked.
class LockList {
public:
    Locks read(std::chrono::milliseconds mayBeOld) {
        std::unique_lock lock(m_mutex);
        if (m_ended > 0 && Clock::now() - m_endedAt < mayBeOld) return m_locks;
        const quint64 wanted = m_begun + 1;
        while (m_ended < wanted) {
            if (m_begun > m_ended) {
                m_hasEnded.wait(lock);
                continue;
            }
            ++m_begun;
            lock.unlock();
            Locks locks{Clock::now(), time(nullptr), {}};
            locks.places = lockedPlaces(readList());
            lock.lock();
            std::swap(m_locks, locks);
            m_endedAt = Clock::now();
            m_ended = m_begun;
            m_hasEnded.notify_all();
        }
        return m_locks;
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
            // number, kind, ADVISORY or MANDATORY, READ or WRITE, process, device and file, first byte, last
            // byte. Who still waits for the lock has an arrow before the kind, which shifts the columns.
            const QList<QByteArray> columns = line.simplified().split(' ');
            const bool isLock = columns.size() >= 6 && columns[1] != "LEASE" && columns[3] == "WRITE";
            if (isLock && columns[4] != ownId) places.insert(columns[5]);
        }
        return places;
    }

    QFile m_list{"/proc/locks"};  // stays open: while no file is free, nobody would seem to have locked any
    std::mutex m_mutex;
    std::condition_variable m_hasEnded;
    quint64 m_begun = 0, m_ended = 0;  // readings
    Clock::time_point m_endedAt;       // with thousands of locks a reading takes longer than its result may be old
    Locks m_locks;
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
// As the list names the file.
QByteArray placeOf(const struct stat& facts) {
    char place[64];
    qsnprintf(place, sizeof place, "%02x:%02x:%llu", major(facts.st_dev), minor(facts.st_dev),
              static_cast<unsigned long long>(facts.st_ino));
    return place;
}
}  // namespace

QStringList lockedByOthers(const QStringList& paths, std::chrono::milliseconds mayBeOld) {
    static auto& list = *new LockList;  // threads may outlive the statics
    const Clock::time_point askedAt = Clock::now();
    const Locks locks = list.read(mayBeOld);
    if (locks.places.isEmpty()) return {};
    QStringList locked;
    bool mayBeOthers = false;
    for (const QString& path : paths) {
        struct stat facts {};
        if (stat(QFile::encodeName(path).constData(), &facts) != 0 || !locks.places.contains(placeOf(facts))) continue;
        locked.append(path);
        mayBeOthers = mayBeOthers || facts.st_ctime >= locks.second;
    }
    // The list names files by inode. If a locked file was deleted after an old list was read, a new file may have its inode
    // now. Only a file that has changed since can be such a new one: thousands of others don't need a new list each.
    return mayBeOthers && locks.begun < askedAt ? lockedByOthers(locked) : locked;
}
