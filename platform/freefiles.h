#pragma once
// The system limits how many files and sockets a process may have open. If none is left, Qt ends the process when a
// QThread starts, or when a thread starts its first event loop. These functions check that in time.
#include <functional>

constexpr int SomeFreeFiles = 32;   // enough for this thread and for others that open files at the same time
constexpr int FewestFreeFiles = 8;  // enough for a process whose limit is low

// Calls `use` and returns true if the process can still open this many files. Other callers of these functions wait
// until `use` has returned, so they can't take the files first.
bool useFreeFiles(int number, const std::function<void()>& use);

// Returns whether enough files are free for a transfer. If the process has a low limit, fewer are enough.
bool hasFreeFiles();

// Prepares the calling thread for event loops, which need open files. Returns false if too few files are free. The
// thread must not start an event loop then.
bool prepareEventLoop();
