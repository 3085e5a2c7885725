#pragma once
// Reads and writes bytes at a given offset of an open file. This doesn't use the file's own position, so any number of
// threads may share one handle.
#include <QString>

struct FileBytes {
    const char* data;
    qint64 size;
};

// Returns the number of bytes that were read, or -1 after an error. It is less than `size` only at the file's end.
qint64 readFileAt(int file, char* data, qint64 size, qint64 offset);
// Reads the first `size` bytes of a file. Returns false if it is shorter, is a pipe or a device, or if openByOwnLinks()
// refuses it (platform/privacy.h).
bool readFile(const QString& path, char* data, qint64 size);
// Writes the pieces one after another, beginning at `offset`. Returns false if not all of them could be written.
bool writeFileAt(int file, const FileBytes* pieces, int count, qint64 offset);

// Reserves space on the local disk for bytes that are written later; the file's length stays as it is. Returns false
// only if the local disk is too full, or can't store a file of that length.
bool reserveFileSpace(int file, qint64 offset, qint64 size);
// Returns whether a file may have this length: FAT allows only 4 GiB, and the system may have set a limit for this
// process.
bool takesLength(int file, qint64 size);

// Returns whether the file lies on btrfs, which normally stores new bytes elsewhere instead of overwriting the old
// ones. So after a power failure, either the old or the new bytes are there. But if the local disk is full, even
// overwriting fails.
bool keepsOldBytes(int file);
// Returns whether the file can be mapped into memory and safely overwritten there, even if the local disk is full. On
// some file systems a write may then find no room, which would end the process. Others can't map files for writing.
bool takesMappedWrites(int file);
