#pragma once
// A small disk that only this process has, so that a test can fill it. If the system allows no such disk, it is a plain
// folder.
#include <sched.h>
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QProcess>

class SmallDisk {
public:
    // Allows the process to mount disks that others don't see. The system refuses this if there are threads already.
    static void askForOne();

    explicit SmallDisk(const QString& path);
    ~SmallDisk();  // deletes the files, unless this is a plain folder
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;

    bool isReal() const { return m_isReal; }
    const QString& path() const { return m_path; }
    void leaveRoom(qint64 bytes = Plenty);  // limits the free space to this size
    void keepFiles();                       // replaces the disk by a plain folder with its files

private:
    static constexpr qint64 Plenty = qint64(8) << 30;  // costs nothing: the disk only uses memory for files
    static bool writeAtOnce(const char* path, const QByteArray& text);
    static bool make(const QString& path);

    static inline bool ownsMounts = false;
    const QString m_path;
    bool m_isReal;
};

// Without a buffer, because files such as /proc/self/uid_map take their text only in one write.
inline bool SmallDisk::writeAtOnce(const char* path, const QByteArray& text) {
    QFile file(path);
    return file.open(QFile::WriteOnly | QFile::Unbuffered) && file.write(text) == text.size();
}

inline void SmallDisk::askForOne() {
    const QByteArray user = QByteArray::number(getuid()), group = QByteArray::number(getgid());
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return;
    // In the new namespace the process's user and group have no rights until they are named here.
    ownsMounts = writeAtOnce("/proc/self/setgroups", "deny") &&
                 writeAtOnce("/proc/self/uid_map", user + ' ' + user + " 1") &&
                 writeAtOnce("/proc/self/gid_map", group + ' ' + group + " 1") &&
                 mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

inline bool SmallDisk::make(const QString& path) {
    QDir().mkpath(path);
    return ownsMounts && mount("none", qPrintable(path), "tmpfs", 0, "mode=700") == 0;
}

inline SmallDisk::SmallDisk(const QString& path) : m_path(path), m_isReal(make(path)) { leaveRoom(); }

inline SmallDisk::~SmallDisk() {
    if (m_isReal) umount2(qPrintable(m_path), MNT_DETACH);
}

// If files grow after their size was measured, the disk's new size may be too small for them. Then the system refuses
// it, and this function tries again.
inline void SmallDisk::leaveRoom(qint64 bytes) {
    for (int tries = 0; m_isReal && tries < 100; ++tries) {
        struct statvfs disk {};
        statvfs(qPrintable(m_path), &disk);
        const qint64 used = qint64(disk.f_blocks - disk.f_bfree) * qint64(disk.f_frsize);
        const QByteArray size = "size=" + QByteArray::number(used + bytes);
        if (mount("none", qPrintable(m_path), nullptr, MS_REMOUNT, size.constData()) == 0) return;
    }
}

inline void SmallDisk::keepFiles() {
    if (!m_isReal) return;
    const QString copy = m_path + ".copy";
    QProcess::execute("cp", {"-a", m_path, copy});
    umount2(qPrintable(m_path), MNT_DETACH);
    m_isReal = false;
    QDir().rmdir(m_path);
    QDir().rename(copy, m_path);
}
