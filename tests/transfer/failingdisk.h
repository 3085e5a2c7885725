#pragma once
// The system's calls that force files to the disk, for tests that want to see or to fail them.
#include <atomic>

extern std::atomic<int> failingSyncs;  // so many files more turn out to have lost their bytes
// Whether the next files seem to be on a disk of this machine, and how often all of it was written at once.
extern std::atomic<bool> isDiskLocal, failsAtOnce;
extern std::atomic<int> writtenAtOnce;
extern std::atomic<bool> isWindowsShare;  // whether they seem to be on one
// Whether files have no second names, and two can't exchange theirs, as on many disks that a program shows.
extern std::atomic<bool> hasOneNameEach;
extern std::atomic<bool> losesNames;  // whether folders can't be written
