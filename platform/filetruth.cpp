#include "platform/filetruth.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/privacy.h"
#include "platform/systemfiles.h"

namespace {
constexpr int FewFiles = 3;             // up to this many, one fdatasync() for each file is as fast as syncfs()
constexpr qint64 LittleKiB = 32 << 10;  // if all programs together have more unwritten data, syncfs() may take long

template <class Time>
qint64 nanoseconds(const Time& time) {
    return qint64(time.tv_sec) * 1000000000 + time.tv_nsec;
}

FileStamp stampOf(const struct stat& facts) {
    return {quint64(facts.st_dev), quint64(facts.st_ino), qint64(facts.st_size), nanoseconds(facts.st_mtim),
            nanoseconds(facts.st_ctim)};
}

QByteArray attribute(const char* name) { return QByteArray("user.") + name; }

// syncfs() is used only on ext4. On a network disk, it may return before the bytes are safe. On other file systems, it
// may do much more work.
bool isOnExt4(int file) {
    struct statfs disk;
    return ::fstatfs(file, &disk) == 0 && disk.f_type == EXT4_SUPER_MAGIC;
}

bool isLittleUnwritten() {
    const QByteArray facts = readSystemFile("/proc/meminfo");
    const qint64 waiting = kilobytesIn(facts, "Dirty:"), underWay = kilobytesIn(facts, "Writeback:");
    return waiting >= 0 && underWay >= 0 && waiting + underWay < LittleKiB;
}

// Writes all unwritten data of the files' disk in one go, also that of other programs. Returns false if this can't be
// done or may be slower than writing each file through.
bool writeDiskThrough(const QVector<int>& files) {
    const quint64 disk = files.size() > FewFiles ? fileStamp(files[0]).volume : 0;
    const auto isThere = [disk](int file) { return fileStamp(file).volume == disk; };
    return disk != 0 && std::all_of(files.begin(), files.end(), isThere) && isOnExt4(files[0]) && isLittleUnwritten() &&
           ::syncfs(files[0]) == 0;
}
}  // namespace

FileStamp fileStamp(const QString& path) {
    struct stat facts;
    const bool isFile = ::stat(QFile::encodeName(path).constData(), &facts) == 0 && !S_ISDIR(facts.st_mode);
    return isFile ? stampOf(facts) : FileStamp();
}
FileStamp fileStamp(int open) {
    struct stat facts;
    return ::fstat(open, &facts) == 0 ? stampOf(facts) : FileStamp();
}
FileStamp stampByOwnLinks(const QString& path) {
    const int file = openByOwnLinks(path, O_PATH);
    if (file < 0) return {};  // errno tells why
    const FileStamp stamp = fileStamp(file);
    ::close(file);
    return stamp;
}

std::optional<qint64> modifiedMs(const QString& path) {
    struct stat facts;
    if (::stat(QFile::encodeName(path).constData(), &facts) != 0) return {};
    return qint64(facts.st_mtim.tv_sec) * 1000 + facts.st_mtim.tv_nsec / 1'000'000;
}

qint64 createdNs(const QString& path) {
    struct statx facts;
    const bool isKnown = ::statx(AT_FDCWD, QFile::encodeName(path).constData(), 0, STATX_BTIME, &facts) == 0 &&
                         (facts.stx_mask & STATX_BTIME);
    return isKnown ? nanoseconds(facts.stx_btime) : 0;
}

static quint32 diskType(const QString& folder) {  // 0: unknown
    struct statfs disk;
    return ::statfs(QFile::encodeName(folder).constData(), &disk) == 0 ? quint32(disk.f_type) : 0;
}

bool keepsFileNumbers(const QString& folder) {
    const quint32 type = diskType(folder);
    return type != MSDOS_SUPER_MAGIC && type != EXFAT_SUPER_MAGIC && type != FUSE_SUPER_MAGIC;
}

bool keepsChangeTimes(const QString& folder) {
    const quint32 type = diskType(folder);
    return type != MSDOS_SUPER_MAGIC && type != EXFAT_SUPER_MAGIC;
}

bool isInPlace(const QFile& file) {
    struct stat open, named;
    return ::fstat(file.handle(), &open) == 0 && ::stat(QFile::encodeName(file.fileName()).constData(), &named) == 0 &&
           open.st_dev == named.st_dev && open.st_ino == named.st_ino;
}

bool takeForMyself(const QFile& file) { return ::flock(file.handle(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

bool isOnWindowsShare(const QFile& file) {
    struct statfs disk;
    if (::fstatfs(file.handle(), &disk) != 0) return false;
    const auto type = quint32(disk.f_type);
    return type == SMB_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

bool commitWhole(QSaveFile& file) { return file.flush() && writeThrough(file) && file.commit(); }

bool writeThrough(int file) { return ::fdatasync(file) == 0; }
bool writeThrough(const QFileDevice& file) { return writeThrough(file.handle()); }

// With fdatasync(), the disk empties its cache for each file, and the thread sleeps until that is done. One syncfs()
// for many files avoids this.
QVector<bool> writeThrough(const QVector<int>& files) {
    const bool isDone = writeDiskThrough(files);
    QVector<bool> onDisk;
    // After syncfs(), sync_file_range() has nothing to wait for. It only tells whether this file's bytes were written.
    for (const int file : files)
        onDisk.append(isDone ? ::sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE) == 0 : writeThrough(file));
    return onDisk;
}

bool writeNote(const QFile& file, const char* name, const QByteArray& note) {
    return ::fsetxattr(file.handle(), attribute(name).constData(), note.constData(), size_t(note.size()), 0) == 0;
}

void beginWriteThrough(int file) { ::sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE); }

// Only a failing disk counts as a failure: some file systems can't write names through, or don't let this user do it.
bool writeNamesThrough(const QString& folder) {
    const int names = ::open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (names < 0) return true;
    const bool isLost = ::fsync(names) != 0 && (errno == EIO || errno == EROFS);
    ::close(names);
    return !isLost;
}

QByteArray readNote(const QFile& file, const char* name) {
    QByteArray note(1024, Qt::Uninitialized);
    const ssize_t length = ::fgetxattr(file.handle(), attribute(name).constData(), note.data(), size_t(note.size()));
    return note.left(int(qMax<ssize_t>(length, 0)));
}

// Calls fremovexattr() only if the file has such a note: otherwise the call would write to the disk for nothing.
void removeNote(const QFile& file, const char* name) {
    const QByteArray note = attribute(name);
    if (::fgetxattr(file.handle(), note.constData(), nullptr, 0) >= 0) ::fremovexattr(file.handle(), note.constData());
}
