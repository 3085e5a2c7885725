#include "platform/fileattributes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>

#include "platform/systemfiles.h"

namespace {
// All locks of the machine. The system lets nobody lock anything while it lists them, which takes milliseconds.
// Threads that ask at the same time share one reading, begun after all of them had asked.
class LockList {
public:
    QByteArray read() {
        std::unique_lock lock(m_mutex);
        const quint64 wanted = m_begun + 1;
        while (m_ended < wanted) {
            if (m_begun > m_ended) {
                m_hasEnded.wait(lock);
                continue;
            }
            ++m_begun;
            lock.unlock();
            QByteArray text = readSystemFile("/proc/locks");
            lock.lock();
            m_text.swap(text);
            m_ended = m_begun;
            m_hasEnded.notify_all();
        }
        return m_text;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_hasEnded;
    quint64 m_begun = 0, m_ended = 0;  // readings
    QByteArray m_text;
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
// As the list names the file; null when there is none.
QByteArray placeOf(const QString& path) {
    struct stat facts {};
    if (stat(QFile::encodeName(path).constData(), &facts) != 0) return {};
    char place[64];
    qsnprintf(place, sizeof place, "%02x:%02x:%llu", major(facts.st_dev), minor(facts.st_dev),
              static_cast<unsigned long long>(facts.st_ino));
    return place;
}

bool isLocked(const QByteArray& place, const QByteArray& locks) {
    if (place.isNull() || !locks.contains(place)) return false;  // nearly always; there may be thousands of lines
    const QByteArray ownId = QByteArray::number(getpid());
    for (const QByteArray& line : locks.split('\n')) {
        // number, kind, ADVISORY or MANDATORY, READ or WRITE, process, device and file, first byte, last
        // byte. Who still waits for the lock has an arrow before the kind, which shifts the columns.
        const QList<QByteArray> columns = line.simplified().split(' ');
        const bool isLock = columns.size() >= 6 && columns[1] != "LEASE" && columns[3] == "WRITE";
        if (isLock && columns[4] != ownId && columns[5] == place) return true;
    }
    return false;
}
}  // namespace

QStringList lockedByOthers(const QStringList& paths) {
    static auto& list = *new LockList;  // threads may outlive the statics
    const QByteArray locks = list.read();
    QStringList locked;
    for (const QString& path : paths)
        if (isLocked(placeOf(path), locks)) locked.append(path);
    return locked;
}
