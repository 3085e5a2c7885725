#pragma once
// The system limits how many files and sockets a process may have open. If none is left, Qt ends the process when a
// QThread starts, or when a thread starts its first event loop. These functions check beforehand if enough are left.
#include <functional>

// Numbers for useFreeFiles(). Normally ask for 32, because other threads need some, too. But if the process may open so
// few files that 32 are never free, 8 must be enough.
constexpr int SomeFreeFiles = 32;
constexpr int FewestFreeFiles = 8;

// If the process can still open this many files, calls `use` and returns true. Other callers of these functions wait
// until `use` has returned, so that enough files are left for it.
bool useFreeFiles(int number, const std::function<void()>& use);

// Returns whether the process can still open enough files for a transfer.
bool hasFreeFiles();

// Prepares the calling thread for event loops, which need open files. Returns false if the process can't open enough of
// them. The thread must not start an event loop then.
bool prepareEventLoop();
