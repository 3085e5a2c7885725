#pragma once
// The system limits how many files and sockets a process may have open. If none is left, Qt ends the process when a
// QThread starts, or when a thread starts its first event loop. These functions check beforehand if enough are left.
#include <functional>

// Numbers for useFreeFiles(). Normally 32 files should be free, because other threads need some, too. But some systems
// allow a process so few files that 8 must be enough.
constexpr int SomeFreeFiles = 32;
constexpr int FewestFreeFiles = 8;

// Calls `use` and returns true if the process can still open this many files. Other callers of these functions wait
// until `use` has returned, so they can't take the files first.
bool useFreeFiles(int number, const std::function<void()>& use);

// Returns whether the process can still open enough files for a transfer.
bool hasFreeFiles();

// Prepares the calling thread for event loops, which need open files. Returns false if the process can't open enough of
// them. The thread must not start an event loop then.
bool prepareEventLoop();
