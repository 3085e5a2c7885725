#include "platform/fileattributes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QHash>
#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace {
QByteArray deviceText(uint major, uint minor) {  // as /proc/locks writes it
    char text[32];
    qsnprintf(text, sizeof text, "%02x:%02x", major, minor);
    return text;
}

// Knows which files other processes have locked for writing. It takes the system milliseconds to list all locks of the
// machine, and no process can lock anything meanwhile. So the threads share the list. If a thread needs a new list
// while another thread is reading one, it waits for the next reading: the current one may lack the newest locks.
class LockList {
    using Clock = std::chrono::steady_clock;

public:
    using Locks = QMultiHash<QByteArray, QByteArray>;  // the locked files: inode and device, as /proc/locks writes them

    LockList() { open(m_mounts); }

    Locks read(std::chrono::milliseconds mayBeOld) {
        std::unique_lock lock(m_mutex);
        if (m_ended > 0 && Clock::now() - m_readAt < mayBeOld) return m_locks;
        const quint64 wanted = m_begun + 1;
        while (m_ended < wanted) {
            if (m_begun > m_ended) {
                m_hasEnded.wait(lock);
                continue;
            }
            ++m_begun;
            lock.unlock();
            const Clock::time_point begin = Clock::now();
            // The system gives the list in parts of 4 KB. If a lock ends in between, the next part can lack the lock with
            // which it should begin. So the list is read once more, in parts that begin elsewhere.
            Locks locks = lockedFiles(readAgain(m_list) + readAgain(m_list, 2000));
            lock.lock();
            std::swap(m_locks, locks);
            m_readAt = begin;
            m_ended = m_begun;
            m_hasEnded.notify_all();
        }
        return m_locks;
    }

    // Returns the device of the mount with this id, or null. Call it only if that matters: with thousands of mounts, the
    // system takes many milliseconds to list them.
    QByteArray deviceOf(quint64 mount) {
        const std::lock_guard lock(m_mountsMutex);
        for (const QByteArray& line : readAgain(m_mounts).split('\n')) {
            const QList<QByteArray> columns = line.split(' ');  // they begin with: id, parent's id, device
            const QList<QByteArray> numbers = columns.value(2).split(':');
            if (numbers.size() == 2 && columns[0].toULongLong() == mount)
                return deviceText(numbers[0].toUInt(), numbers[1].toUInt());
        }
        return {};
    }

private:
    static bool open(QFile& list) { return list.isOpen() || list.open(QIODevice::ReadOnly | QIODevice::Unbuffered); }
    static QByteArray readAgain(QFile& list, int firstPart = 0) {  // firstPart: its length in bytes
        if (!open(list) || !list.seek(0)) return {};
        const QByteArray first = list.read(firstPart);
        return first + list.readAll();
    }

    static Locks lockedFiles(const QByteArray& locks) {
        const QByteArray ownId = QByteArray::number(getpid());
        Locks files;
        for (const QByteArray& line : locks.split('\n')) {
            // Columns: number, kind, ADVISORY or MANDATORY, READ or WRITE, process, device and file, first byte, last
            // byte. If a process still waits for its lock, an arrow before the kind shifts the columns, so the line
            // isn't counted.
            const QList<QByteArray> columns = line.simplified().split(' ');
            const bool isLock = columns.size() >= 6 && columns[1] != "LEASE" && columns[3] == "WRITE";
            const int end = isLock && columns[4] != ownId ? columns[5].lastIndexOf(':') : -1;
            if (end <= 0) continue;
            const QByteArray inode = columns[5].mid(end + 1), device = columns[5].left(end);
            if (!files.contains(inode, device)) files.insert(inode, device);  // a file can have many locks
        }
        return files;
    }

    // They stay open: without a free descriptor, the process couldn't open them again, and no file would seem locked.
    QFile m_list{"/proc/locks"}, m_mounts{"/proc/self/mountinfo"};
    std::mutex m_mutex, m_mountsMutex;
    std::condition_variable m_hasEnded;
    quint64 m_begun = 0, m_ended = 0;  // how often reading the list has begun, and ended
    Clock::time_point m_readAt;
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

// Returns whether another process has locked the file. /proc/locks names the device of the whole file system. On btrfs
// and overlayfs, the file itself can have another device number, so the device of its mount is compared, too.
static bool isIn(const LockList::Locks& locks, const QString& path, LockList& list) {
    struct statx file {};
    if (::statx(AT_FDCWD, QFile::encodeName(path).constData(), 0, STATX_INO | STATX_MNT_ID, &file) != 0) return false;
    const QByteArray inode = QByteArray::number(quint64(file.stx_ino));
    if (!locks.contains(inode)) return false;
    if (locks.contains(inode, deviceText(file.stx_dev_major, file.stx_dev_minor))) return true;
    // Before Linux 5.8, the system doesn't tell a file's mount.
    return (file.stx_mask & STATX_MNT_ID) && locks.contains(inode, list.deviceOf(file.stx_mnt_id));
}

QStringList lockedByOthers(const QStringList& paths, std::chrono::milliseconds mayBeOld) {
    static auto& list = *new LockList;  // never destroyed: threads may use it until the process has ended
    const LockList::Locks locks = list.read(mayBeOld);
    const auto isLocked = [&locks](const QString& path) { return isIn(locks, path, list); };
    QStringList locked;
    if (!locks.isEmpty()) std::copy_if(paths.begin(), paths.end(), std::back_inserter(locked), isLocked);
    // The list of locks names files by inode. In an old list, this may be the inode of a deleted file, which a new file
    // has got since. So before a file is reported as locked, the list is read again.
    const bool isSure = locked.isEmpty() || mayBeOld.count() == 0;
    return isSure ? locked : lockedByOthers(locked);
}
