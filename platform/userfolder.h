#pragma once
// The folder in memory where processes of one user find each other: events, shared memories.
#include <QString>

// Ends with a slash; only this user may read or write there. Empty when it can't be made or belongs to
// somebody else.
QString sharedMemoryFolder();

// A name of any kind as one file name in that folder: distinct names stay distinct.
QString sharedMemoryFileName(const QString& name);
