#pragma once
// Bytes at a place of an open file, whose own position stays as it is: any number of threads may use one
// handle.
#include <QString>

struct FileBytes {
    const char* data;
    qint64 size;
};

qint64 readFileAt(int file, char* data, qint64 size,
                  qint64 offset);  // less only at the file's end; -1: error
// A file's first bytes, all of them or false. Waits for no pipe, takes nothing of a device, and follows no link of others.
bool readFile(const QString& path, char* data, qint64 size);
// One piece behind the other from offset on. All of it or false.
bool writeFileAt(int file, const FileBytes* pieces, int count, qint64 offset);

// Sets room aside for bytes to come; the file's length stays as it is. False only when the disk is too full,
// or keeps no files of that length.
bool reserveFileSpace(int file, qint64 offset, qint64 size);
// Whether the disk keeps files of that length, 4 GiB on FAT, and the system allows this process one.
bool takesLength(int file, qint64 size);

// What is written over older bytes goes to another place: a loss of power leaves either, and a full disk has room for neither.
bool keepsOldBytes(int file);
// Whether bytes may be changed in memory, where the file is mapped, however full the disk is: a change that finds no room
// there ends the process. Some disks map no file for writing at all.
bool takesMappedWrites(int file);
