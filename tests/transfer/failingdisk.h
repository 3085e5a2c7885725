#pragma once
// Replaces system functions, such as those that write files through to the disk. So a test can count or fail them.
#include <atomic>

extern std::atomic<int> failingSyncs;  // how many of the next calls report lost bytes
// isDiskLocal: the next files seem to lie on a disk of this machine. failsAtOnce: the disk can't be written through as
// a whole. writtenAtOnce: how often that was tried.
extern std::atomic<bool> isDiskLocal, failsAtOnce;
extern std::atomic<int> writtenAtOnce;
extern std::atomic<bool> isWindowsShare;  // files seem to lie on a Windows share
// True: files can't have second names, and two files can't exchange theirs. Many disks that a program shows are like
// this.
extern std::atomic<bool> hasOneNameEach;
extern std::atomic<bool> losesNames;  // folders can't be written through
