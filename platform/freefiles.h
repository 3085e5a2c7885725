#pragma once
// A process may have only so many files open, with its sockets among them. Where there is none to be had, Qt ends the process
// that begins a thread of its own or a thread's first event loop.

// Whether there are some dozens, as other threads open theirs at the same moment.
constexpr int SomeFreeFiles = 32;
bool hasFreeFiles(int number = SomeFreeFiles);

// Gives the calling thread what all its event loops need. False: there may be no file for that, so it can have none now.
bool prepareEventLoop();
