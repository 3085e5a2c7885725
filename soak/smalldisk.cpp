#include "smalldisk.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QProcess>

static bool ownsMounts = false;

static bool write(const char* path, const QByteArray& text) {
    QFile file(path);
    return file.open(QFile::WriteOnly | QFile::Unbuffered) && file.write(text) == text.size();
}

void SmallDisk::askForOne() {
    const QByteArray user = QByteArray::number(getuid()), group = QByteArray::number(getgid());
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return;
    // The same user as before, who needs to be named before he may do anything.
    ownsMounts = write("/proc/self/setgroups", "deny") &&
                 write("/proc/self/uid_map", user + ' ' + user + " 1") &&
                 write("/proc/self/gid_map", group + ' ' + group + " 1") &&
                 mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

static bool makeDisk(const QString& path) {
    QDir().mkpath(path);
    return ownsMounts && mount("none", qPrintable(path), "tmpfs", 0, "mode=700") == 0;
}

SmallDisk::SmallDisk(const QString& path) : m_path(path), m_isReal(makeDisk(path)) {
    leaveRoom();
}

SmallDisk::~SmallDisk() {
    if (m_isReal) umount2(qPrintable(m_path), MNT_DETACH);
}

// The disk refuses to be smaller than what somebody writes meanwhile.
void SmallDisk::leaveRoom(qint64 bytes) {
    for (int tries = 0; m_isReal && tries < 100; ++tries) {
        struct statvfs disk {};
        statvfs(qPrintable(m_path), &disk);
        const qint64 used = qint64(disk.f_blocks - disk.f_bfree) * qint64(disk.f_frsize);
        const QByteArray size = "size=" + QByteArray::number(used + bytes);
        if (mount("none", qPrintable(m_path), nullptr, MS_REMOUNT, size.constData()) == 0) return;
    }
}

void SmallDisk::keepFiles() {
    if (!m_isReal) return;
    const QString copy = m_path + ".copy";
    QProcess::execute("cp", {"-a", m_path, copy});
    umount2(qPrintable(m_path), MNT_DETACH);
    m_isReal = false;
    QDir().rmdir(m_path);
    QDir().rename(copy, m_path);
}
