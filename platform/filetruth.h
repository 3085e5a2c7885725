#pragma once
// Whether a file is still the one it was, and whether its bytes are on the disk.
#include <QByteArray>
#include <QFile>
#include <QSaveFile>
#include <QVector>
#include <optional>

#include "base/api.h"

// Two equal stamps of one path: nobody has written to the file in between, or put another in its place. An encrypted
// container may keep its size and date when it is written: only the time of the last change tells, of its facts and names as
// well. So that one isn't compared here, but where it counts (cache/sameness.h).
struct CLOUD_API FileStamp {
    quint64 volume = 0, fileId = 0;
    qint64 size = -1;
    qint64 modifiedNs = 0;
    qint64 changedNs = 0;  // 0: unknown

    bool exists() const { return size >= 0; }
    bool operator==(const FileStamp& other) const {
        return volume == other.volume && fileId == other.fileId && size == other.size && modifiedNs == other.modifiedNs;
    }
    bool operator!=(const FileStamp& other) const { return !(*this == other); }
};
CLOUD_API FileStamp fileStamp(const QString& path);
FileStamp fileStamp(int open);
FileStamp stampByOwnLinks(const QString& path);  // none where somebody else's link leads (platform/privacy.h)
// When somebody last wrote to the file or folder, in any year: nanoseconds end in 2262. Nothing without one.
CLOUD_API std::optional<qint64> modifiedMs(const QString& path);
CLOUD_API qint64 createdNs(const QString& path);  // when the file was made; 0 where its file system can't tell
// False on disks that number their files anew with each mount, as FAT does, and those that a program shows. There a folder gets
// another time at which it was made, too. Ask for a folder itself: another disk may be mounted on it.
CLOUD_API bool keepsFileNumbers(const QString& folder);

// The open file is the one that its path names: it hasn't been deleted, moved away or replaced.
CLOUD_API bool isInPlace(const QFile& file);

// Takes an open file for its holder alone, until it's closed; false when somebody else has done so. Only
// those who ask are kept away. Where the file system knows no locks, everybody gets the file.
CLOUD_API bool takeForMyself(const QFile& file);

// There a file taken so refuses every byte that comes by another descriptor, also its holder's own (flock(2)).
CLOUD_API bool isOnWindowsShare(const QFile& file);

// Puts a new content in its place, or leaves the old one. QSaveFile::commit() alone overlooks that the last
// bytes found no room on the disk, and an empty file then takes the place of a good one.
CLOUD_API bool commitWhole(QSaveFile& file);

// Returns when everything written to the open file so far, by whomever, would outlive a loss of power.
bool writeThrough(int file);
CLOUD_API bool writeThrough(const QFileDevice& file);
QVector<bool> writeThrough(const QVector<int>& files);  // the same for each of them, at once where the disk can
// Has the system begin with that. For many files, each before the first is waited for.
void beginWriteThrough(int file);
// The same for the names that a folder's files have now. False when the disk has failed.
bool writeNamesThrough(const QString& folder);

// A few bytes kept with an open file, gone when it is gone. Not every file system can: then false, and an
// empty note.
CLOUD_API bool writeNote(const QFile& file, const char* name, const QByteArray& note);
CLOUD_API QByteArray readNote(const QFile& file, const char* name);
CLOUD_API void removeNote(const QFile& file, const char* name);
