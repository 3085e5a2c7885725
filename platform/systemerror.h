#pragma once
// The error number that the last system call left on this thread, and its text for log lines.
// Read it directly after the failing call.
#include <QString>

int lastSystemError();
QString systemErrorText(int number);
