#pragma once
// Our side of the comparison: this program again, as a contestant.
#include <QtGlobal>

enum class Way { Plain, Kept, KeptWithCheckpoints, SlowDisk };

constexpr int Sliced = 16;                    // as many connections as the coordinators take when they may
constexpr qint64 SlowDiskRate = 500LL << 20;  // bytes a second

// What the library does with a download of that size whose origin is known.
constexpr bool isHashChecked(qint64 size) { return size <= 100 << 20; }

// get|put URL FOLDER FILES BYTES CONNECTIONS CA WAY HASH: files 1, 2, ... of the folder. Gives the failures.
int contest(char** words);
