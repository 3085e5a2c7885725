#pragma once
// Simulates a damaged disk, which still lists what it can't read. While isDiskDamaged is true, files and folders can't
// be read if their name begins with "damaged", nor can what lies in them. Folders can't be listed if their name begins
// with "torn".
#include <atomic>

extern std::atomic<bool> isDiskDamaged;

// Until this is 0, each listing of the folder "restless" lowers it by one, and renames what is in the folder. At 2, for
// example, "film 2" becomes "film 1", and "folder 2" becomes "folder 1".
extern std::atomic<int> newNames;

// Called when the library asks the system for its access rights to a path with "/slow" in it.
extern std::atomic<void (*)()> whenDiskIsAsked;
