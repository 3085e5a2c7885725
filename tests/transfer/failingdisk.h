#pragma once
// Replaces system functions, so that a test can count their calls or let them fail.
#include <atomic>

extern std::atomic<int> failingSyncs;  // how many of the next fdatasync() and sync_file_range() report lost bytes
extern std::atomic<bool> isDiskLocal;  // files seem to lie on a local disk, not on a network disk
extern std::atomic<bool> syncfsFails;
extern std::atomic<int> syncfsCalls;
extern std::atomic<bool> isWindowsShare;  // files seem to lie on a Windows share
// True: files can't have hard links, and two files can't exchange their names. Many FUSE disks are like this.
extern std::atomic<bool> hasOneNameEach;
extern std::atomic<bool> losesNames;  // fsync() fails, as if the names in a folder couldn't be written to the disk
