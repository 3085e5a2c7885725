#pragma once
// What remains of a database file in which some pages are damaged. SQLite gives a file up at the first page that it
// can't read, so that one bad sector would keep every later transfer from beginning.
#include <QString>

struct sqlite3;

// Looks at every page, for which a large file needs a second.
bool hasDamagedPage(sqlite3* handle);

// Puts a new file into its place, with every row outside the damaged part of each table; the old one is kept beside it.
// Nobody else may have it open. False: it is as it was.
bool replaceDamaged(const QString& path, const QString& password);
// Before a file is opened: a process that was killed may have put the old one aside, but not the new one into its place.
void finishReplacement(const QString& path);
