#pragma once
// The library as a contestant: bench_transfer starts itself once more, and that process calls contest().
#include <QtGlobal>

enum class Way { Plain, Kept, KeptWithCheckpoints, SlowDisk };

// Uploads with this number of connections are sent in slices, by UploaderManager.
constexpr int Sliced = 16;
constexpr qint64 SlowDiskRate = 500LL << 20;  // bytes per second that the disk of Way::SlowDisk writes

// Returns whether the library checks the hash of a file of this size that it has downloaded in slices. Larger ones take
// too long to read again.
constexpr bool isHashChecked(qint64 size) { return size <= 100 << 20; }

// Downloads or uploads the files 1, 2, ... of a folder. Returns how many of them have failed. The arguments are:
//     get|put URL FOLDER FILES BYTES CONNECTIONS CA WAY HASH
// FILES is their number, BYTES the size and HASH the SHA-256 of each, CA a file with the certificate to trust, and WAY
// the number of a Way.
int contest(char** words);
