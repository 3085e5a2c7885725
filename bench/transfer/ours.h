#pragma once
// The library as a contestant. bench_transfer starts itself again for it and calls contest().
#include <QtGlobal>

enum class Way { Plain, Kept, KeptWithCheckpoints, SlowDisk };

// A job with this number of connections uploads its files in slices, with UploaderManager.
constexpr int Sliced = 16;
constexpr qint64 SlowDiskRate = 500LL << 20;  // bytes a second

// Returns whether the library checks the hash of a file of this size that it has downloaded in slices. Larger ones take
// too long to read again.
constexpr bool isHashChecked(qint64 size) { return size <= 100 << 20; }

// Downloads or uploads the files 1, 2, ... of a folder. Returns how many of them have failed. The arguments are:
//     get|put URL FOLDER FILES BYTES CONNECTIONS CA WAY HASH
int contest(char** words);
