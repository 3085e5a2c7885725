#include "platform/movefile.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>
#include <cerrno>
#include <mutex>
#include <vector>

#include "platform/descriptor.h"

namespace {
void removeKeepingError(const QByteArray& path) {
    const int error = errno;
    unlink(path.constData());
    errno = error;
}

QByteArray folderOf(const QByteArray& path) { return path.left(path.lastIndexOf('/') + 1); }

bool isSameFileSystem(const QByteArray& one, const QByteArray& other) {
    struct stat first {
    }, second{};
    return stat(one.constData(), &first) == 0 && stat(other.constData(), &second) == 0 && first.st_dev == second.st_dev;
}

bool writeThrough(const QByteArray& path) {
    const Descriptor file(open(path.constData(), O_RDONLY | O_CLOEXEC));
    return file.number >= 0 && fsync(file.number) == 0;
}

bool renameWithoutReplacing(const QByteArray& from, const QByteArray& to) {
    if (renameat2(AT_FDCWD, from.constData(), AT_FDCWD, to.constData(), RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL) return false;
    // This file system doesn't know RENAME_NOREPLACE. Instead, link() gives the file a second name. It doesn't replace
    // an existing file either.
    if (link(from.constData(), to.constData()) == 0) {
        if (unlink(from.constData()) == 0) return true;
        removeKeepingError(to);
        return false;
    }
    if (errno != EPERM && errno != EOPNOTSUPP && errno != ENOSYS) return false;
    // The file system has no links either, as on many USB sticks. So this checks that the target is free, then renames.
    // Only one thread at a time does this: otherwise two could find the same target free, and one file would be lost.
    // There is one lock for all paths, because "A" and "a" are often the same name on such a file system.
    static std::mutex oneAtATime;
    const std::lock_guard<std::mutex> lock(oneAtATime);
    if (access(to.constData(), F_OK) == 0) {
        errno = EEXIST;
        return false;
    }
    return rename(from.constData(), to.constData()) == 0;
}

bool takeName(const QByteArray& from, const QByteArray& to, bool replace) {
    if (!replace) return renameWithoutReplacing(from, to);
    // The new content must be on the disk before the old one goes: after a power failure one of them has to be there.
    const bool replaces = access(to.constData(), F_OK) == 0 && isSameFileSystem(from, folderOf(to));
    if (replaces && !writeThrough(from)) return false;
    return rename(from.constData(), to.constData()) == 0;
}

bool writeAll(int file, const char* bytes, ssize_t count) {
    while (count > 0) {
        const ssize_t written = write(file, bytes, size_t(count));
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        bytes += written;
        count -= written;
    }
    return true;
}

bool copyBytes(int from, int to) {
    std::vector<char> buffer(1 << 20);
    while (true) {
        const ssize_t count = read(from, buffer.data(), buffer.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return count == 0;
        if (!writeAll(to, buffer.data(), count)) return false;
    }
}

// Copies the whole file with its permissions and times. The copy is written through to the disk when this returns.
bool copyFile(const QByteArray& from, const QByteArray& to) {
    const Descriptor source(open(from.constData(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    struct stat facts {};
    if (source.number < 0 || fstat(source.number, &facts) != 0) return false;
    if (!S_ISREG(facts.st_mode)) {
        errno = EXDEV;
        return false;
    }
    const Descriptor target(open(to.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (target.number < 0) return false;
    if (!copyBytes(source.number, target.number)) return false;
    fchmod(target.number, facts.st_mode & 07777);  // may fail: not every file system has permissions
    const timespec times[] = {facts.st_atim, facts.st_mtim};
    futimens(target.number, times);
    return fsync(target.number) == 0;
}

bool moveToOtherFileSystem(const QByteArray& from, const QByteArray& to, bool replace) {
    // If the source can't be removed, don't copy it for nothing.
    if (access(folderOf(from).constData(), W_OK | X_OK) != 0) return false;
    const QByteArray temporary = folderOf(to) + ".move-" + QUuid::createUuid().toByteArray(QUuid::Id128);
    if (!copyFile(from, temporary) || !takeName(temporary, to, replace)) {
        removeKeepingError(temporary);
        return false;
    }
    writeThrough(folderOf(to));  // the new name must be on the disk before the source is removed
    unlink(from.constData());    // if this fails, both files stay, but the move counts as done
    return true;
}
}  // namespace

bool moveFile(const QString& from, const QString& to, bool replace) {
    const QByteArray source = QFile::encodeName(QFileInfo(from).absoluteFilePath());
    const QByteArray target = QFile::encodeName(QFileInfo(to).absoluteFilePath());
    if (source == target) return access(source.constData(), F_OK) == 0;
    if (takeName(source, target, replace)) return true;
    return errno == EXDEV && moveToOtherFileSystem(source, target, replace);
}

bool replaceFile(const QString& from, const QString& to, const std::function<bool(const QString&)>& mayGo) {
    const QByteArray source = QFile::encodeName(from), target = QFile::encodeName(to);
    const auto exchange = [&] {
        return renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_EXCHANGE) == 0;
    };
    // File systems that can't exchange names report different errors, so any error leads to a normal rename.
    if (!exchange()) return mayGo(to) && rename(source.constData(), target.constData()) == 0;
    const bool isDone = mayGo(from);
    isDone ? unlink(source.constData()) : exchange();
    return isDone;
}

QString setAside(const QString& path) {
    const QString base = path + ".damaged-" + QDateTime::currentDateTime().toString("yyyyMMdd-hhmmss");
    QString target = base;
    for (int number = 2; !moveFile(path, target, false); ++number) {
        if (errno != EEXIST) return {};
        target = base + '-' + QString::number(number);
    }
    return target;
}

bool replaceFolder(const QString& from, const QString& to) {
    const QByteArray source = QFile::encodeName(QFileInfo(from).absoluteFilePath());
    const QByteArray target = QFile::encodeName(QFileInfo(to).absoluteFilePath());
    if (renameWithoutReplacing(source, target)) return true;
    if (errno != EEXIST) return false;
    if (renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_EXCHANGE) == 0) {
        QDir(from).removeRecursively();  // `from` is the old folder now
        return true;
    }
    if (errno != EINVAL) return false;
    // This file system can't exchange two names, so the old folder is first renamed.
    const QByteArray aside = target + ".replaced";
    // A process that was killed here may have left a folder with this name, which would make rename() fail.
    QDir(QFile::decodeName(aside)).removeRecursively();
    if (rename(target.constData(), aside.constData()) != 0) return false;
    if (rename(source.constData(), target.constData()) != 0) {
        const int error = errno;
        rename(aside.constData(), target.constData());
        errno = error;
        return false;
    }
    QDir(QFile::decodeName(aside)).removeRecursively();
    return true;
}
