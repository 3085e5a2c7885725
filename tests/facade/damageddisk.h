#pragma once
// A disk that still lists what it can't read any more. While it is damaged, the system can't describe what begins with
// "damaged" or lies below it, nor list a folder that begins with "torn".
#include <atomic>

extern std::atomic<bool> isDiskDamaged;

// So often what lies in a folder "restless" gets another name right after somebody has listed it: "film 2" becomes "film 1", and
// "folder 2" does so, too.
extern std::atomic<int> newNames;

// Called whenever the system is asked for somebody's rights to what begins with "slow".
extern std::atomic<void (*)()> whenDiskIsAsked;
