#include "platform/volumes.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <climits>
#include <memory>

#include "platform/mounts.h"
#include "platform/systemfiles.h"

namespace {
bool isOptionSet(const Mount& mount, const QByteArray& option) { return mount.options.split(',').contains(option); }

// Returns whether the folder belongs to the system or to programs, so that users don't keep files there.
bool isSystemFolder(const QString& folder) {
    if (folder == "/") return true;
    if (folder.startsWith("/run/media/")) return false;
    static const QStringList names{"boot", "dev",  "efi", "etc", "nix", "proc", "root",
                                   "run",  "snap", "sys", "tmp", "usr", "var"};
    return names.contains(folder.section('/', 1, 1));
}

// Returns the last name in a link's target, for example "sdb1", or an empty text. A relative link begins at `folder`.
QByteArray nameOfTarget(int folder, const char* link) {
    char target[PATH_MAX];
    const ssize_t size = readlinkat(folder, link, target, sizeof target);
    const QByteArray path(target, int(qMax<ssize_t>(size, 0)));
    return path.mid(path.lastIndexOf('/') + 1);
}
}  // namespace

QString existingPart(const QString& path) {
    QString part = QDir::cleanPath(QDir::current().absoluteFilePath(path));
    while (part != "/" && access(QFile::encodeName(part).constData(), F_OK) != 0)
        part = part.left(qMax(1, part.lastIndexOf('/')));
    return part;
}

bool readVolumeSpace(const QString& path, VolumeSpace& space) {
    struct statvfs figures {};
    const auto read = [&figures](const QString& of) {
        return statvfs(QFile::encodeName(of).constData(), &figures) == 0;
    };
    if (!read(path) && !read(existingPart(path))) return false;
    if (figures.f_blocks == 0) return false;
    space = {qint64(figures.f_bavail * figures.f_frsize), qint64(figures.f_blocks * figures.f_frsize)};
    return true;
}

// Uses the system's functions and not QDir, which takes twice as long: with thousands of files on a card, this is called
// for each. The answer isn't remembered, as the next card often gets the same device.
QString volumeId(const QString& path) {
    struct stat facts;
    if (stat(QFile::encodeName(path).constData(), &facts) != 0) return {};
    const QString device = QString("/sys/dev/block/%1:%2").arg(major(facts.st_dev)).arg(minor(facts.st_dev));
    const QByteArray disk = nameOfTarget(AT_FDCWD, QFile::encodeName(systemPath(device)));
    if (disk.isEmpty()) return {};  // a disk without a device, such as a network disk
    const std::unique_ptr<DIR, int (*)(DIR*)> ids(opendir(QFile::encodeName(systemPath("/dev/disk/by-uuid"))),
                                                  closedir);
    while (const dirent* const id = ids ? readdir(ids.get()) : nullptr)
        if (nameOfTarget(dirfd(ids.get()), id->d_name) == disk) return QFile::decodeName(id->d_name);
    return {};
}

QString volumeRoot(const QString& path) {
    const QVector<Mount> all = mounts();
    const Mount* mount = mountOf(all, QFileInfo(existingPart(path)).canonicalFilePath());
    if (!mount) return "/";  // in a chroot, the list may lack the mount that holds "/"
    // A volume can be mounted in several folders; the first of them stands for all.
    for (const Mount& other : all)
        if (other.device == mount->device) return other.point;
    return mount->point;
}

bool isMountPoint(const QString& path) {
    struct statx facts;
    return ::statx(AT_FDCWD, QFile::encodeName(path).constData(), AT_STATX_DONT_SYNC, 0, &facts) == 0 &&
           (facts.stx_attributes & facts.stx_attributes_mask & STATX_ATTR_MOUNT_ROOT);
}

QVector<Volume> userVolumes() {
    const QVector<Mount> all = mounts();
    const QString home = QDir::homePath();
    const Mount* homeMount = mountOf(all, home);
    QList<QByteArray> known{homeMount ? homeMount->device : QByteArray()};
    QVector<Volume> volumes{{home + '/', true}};
    for (const Mount& mount : all) {
        const bool isForUser = mount.source.startsWith("/dev/") && !isSystemFolder(mount.point) &&
                               !isOptionSet(mount, "ro") && !known.contains(mount.device) &&
                               QFileInfo(mount.point).isDir() &&
                               access(QFile::encodeName(mount.point).constData(), W_OK | X_OK) == 0;
        if (!isForUser) continue;
        known.append(mount.device);
        volumes.append({mount.point + '/', false});
    }
    return volumes;
}
