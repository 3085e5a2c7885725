#pragma once
// Rescues rows from a database file in which some pages are damaged. SQLite fails at the first page that it can't read.
// Without this, a single bad sector could block all later transfers.
#include <QString>

struct sqlite3;

// Checks every page and returns true if one is damaged. For a large file this takes a second.
bool hasDamagedPage(sqlite3* handle);

// Replaces a damaged file by a new one with the rows that can still be read. Some rows between damaged pages may be
// missing, and if the list of tables is damaged, the new file is empty. The old file stays beside the new one under
// another name. Nobody else may have the file open. Returns false if the file couldn't be replaced.
bool replaceDamaged(const QString& path, const QString& password);
// Call this before a file is opened. If an earlier process was killed during replaceDamaged(), the old file may have
// been moved away already: then this puts the new one into its place.
void finishReplacement(const QString& path);
