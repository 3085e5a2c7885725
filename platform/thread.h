#pragma once
// Name and id of the calling thread in the operating system.
#include <QtGlobal>

// Names the calling thread for debuggers, crash reports and process tools; no code reads the name back. The system
// keeps only 15 bytes, so a longer name is cut off.
void setCurrentThreadName(const char* name);

quint64 currentThreadId();
bool isMainThread();  // true on the thread that runs main()
