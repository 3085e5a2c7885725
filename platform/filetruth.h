#pragma once
// Tells whether a local file has changed or was replaced, and writes its bytes through to the local disk.
#include <QByteArray>
#include <QFile>
#include <QSaveFile>
#include <QVector>
#include <optional>

#include "base/api.h"

// Describes the state of a local file. Two equal stamps of one path mean that the file was neither written to nor
// replaced in between.
//
// There are exceptions: some programs keep a file's size and date when they write to it, as for encrypted containers.
// Only changedNs shows that. But changedNs also changes when the file is renamed or gets other permissions, so
// operator== leaves it out. Where it matters, cache/sameness.h compares it, too.
struct CLOUD_API FileStamp {
    quint64 volume = 0, fileId = 0;
    qint64 size = -1;
    qint64 modifiedNs = 0;
    qint64 changedNs = 0;  // last change of content, name or permissions; 0: unknown

    bool exists() const { return size >= 0; }
    bool operator==(const FileStamp& other) const {
        return volume == other.volume && fileId == other.fileId && size == other.size && modifiedNs == other.modifiedNs;
    }
    bool operator!=(const FileStamp& other) const { return !(*this == other); }
};
CLOUD_API FileStamp fileStamp(const QString& path);
FileStamp fileStamp(int open);
// Returns the file's stamp, or an empty one if openByOwnLinks() can't open the path (platform/privacy.h).
FileStamp stampByOwnLinks(const QString& path);
// Returns when the file or folder was last modified, or nothing if it can't be found. Milliseconds suit any year;
// nanoseconds would end in 2262.
CLOUD_API std::optional<qint64> modifiedMs(const QString& path);
CLOUD_API qint64 createdNs(const QString& path);  // when the file was created; 0 if that is unknown
// Returns false if files may get new inode numbers each time their file system is mounted, as on FAT and FUSE. The
// creation time of a folder isn't reliable there either. Pass the folder itself and not its parent: another file system
// may be mounted on it.
CLOUD_API bool keepsFileNumbers(const QString& folder);
// Returns false on FAT and exFAT: after the disk was taken out, each file's changedNs equals its modifiedNs. NTFS keeps
// the times of the last change, though it is often mounted by FUSE.
bool keepsChangeTimes(const QString& folder);

// Returns whether the open file still lies at its path: it hasn't been deleted, moved away or replaced.
CLOUD_API bool isInPlace(const QFile& file);

// Locks the open file until it is closed. Returns false if somebody else has locked it. On Windows shares, the lock
// stops all other programs, elsewhere only those that call flock(2), too. If the file system has no locks, every caller
// gets true.
CLOUD_API bool takeForMyself(const QFile& file);

// Returns whether the file lies on a Windows share. There, after takeForMyself(), the file can't be read or written
// through any other descriptor, not even by the same process (flock(2)).
CLOUD_API bool isOnWindowsShare(const QFile& file);

// Writes the new content through to the disk and puts it in the file's place. Returns false and keeps the old file if
// that fails. QSaveFile::commit() alone doesn't notice when the last bytes find no room on the disk; an empty file
// would then replace a good one.
CLOUD_API bool commitWhole(QSaveFile& file);

// Waits until all bytes written to the open file so far, also by other programs, would survive a power failure. Returns
// false if writing them has failed.
bool writeThrough(int file);
CLOUD_API bool writeThrough(const QFileDevice& file);  // leaves out what Qt still buffers: call flush() first
// Does the same for several files, in one go if that is quicker. Returns a result for each of them.
QVector<bool> writeThrough(const QVector<int>& files);
// Makes the system start to write the file through, and doesn't wait. With many files, call this for each of them
// first: then the disk writes the others while writeThrough() waits for one.
void beginWriteThrough(int file);
// Waits until the current names of the folder's files would survive a power failure. Returns false only if the local
// disk has failed.
CLOUD_API bool writeNamesThrough(const QString& folder);

// A note is a few bytes that the file system stores beside the file's content and deletes with the file. Not every file
// system can do that. Then writeNote() returns false, and readNote() an empty note.
CLOUD_API bool writeNote(const QFile& file, const char* name, const QByteArray& note);
CLOUD_API QByteArray readNote(const QFile& file, const char* name);
CLOUD_API void removeNote(const QFile& file, const char* name);
