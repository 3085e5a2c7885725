#pragma once
// A process may have only so many files open, with its sockets among them. Where there is none to be had, Qt ends the process
// that begins a thread of its own or a thread's first event loop.
#include <functional>

constexpr int SomeFreeFiles = 32;   // other threads open theirs at the same moment
constexpr int FewestFreeFiles = 8;  // for a process that never has more

// Does it when so many are free. Nobody else who asks comes between.
bool useFreeFiles(int number, const std::function<void()>& use);

// Whether there are some for a transfer. Where the limit is low, fewer have to do.
bool hasFreeFiles();

// Gives the calling thread what all its event loops need. False: there may be no file for that, so it can have none now.
bool prepareEventLoop();
