#pragma once
// Simulates a damaged disk, which still lists what it can't read. While isDiskDamaged is true, the system knows nothing
// about files and folders whose names begin with "damaged", nor about what lies in them. It also can't list folders
// whose names begin with "torn".
#include <atomic>

extern std::atomic<bool> isDiskDamaged;

// How many times the contents of a folder "restless" still get new names. Right after a listing, "folder 2" becomes
// "folder 1", and "film 2" becomes "film 1".
extern std::atomic<int> newNames;

// Called when the library asks the system for its access rights to a file or folder whose name begins with "slow".
extern std::atomic<void (*)()> whenDiskIsAsked;
