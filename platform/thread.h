#pragma once
// The calling thread, as the operating system knows it.
#include <QtGlobal>

// Shown by debuggers, crash reports and process tools; nothing reads it back. What the system can't hold is
// cut off, and a thread that can't be named stays as it was.
void setCurrentThreadName(const char* name);

quint64 currentThreadId();
bool isMainThread();  // the one that the process began with
