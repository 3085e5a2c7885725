#pragma once
// The folder in memory where processes of one user find each other: events, shared memories.
#include <QString>

// The path of one file there. Only this user may read or write it; any name will do, and different names give
// different files. Empty when the folder can't be made or belongs to somebody else.
QString sharedMemoryPath(const QString& kind, const QString& name);
