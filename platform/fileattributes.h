#pragma once
// What the file system keeps about a file beside its bytes.
#include <QFile>
#include <QStringList>
#include <chrono>

// Gives an open file its length without writing: the missing part reads as zeros and takes no space yet.
// False leaves the file as it was; the caller then lets it grow.
bool setSparseLength(QFile& file, qint64 length);

// Where the first gap from the offset on begins: bytes that nobody has written, as a sparse length leaves
// them. The file's length when it has none, or its file system can't tell.
qint64 firstGap(const QFile& file, qint64 offset);

// Those that another process has locked for itself. Looks once for all of them, and opens none. Who asks for many files
// in turn may take what was seen a moment ago.
QStringList lockedByOthers(const QStringList& paths, std::chrono::milliseconds mayBeOld = {});
inline bool isLockedByOther(const QString& path) { return !lockedByOthers({path}).isEmpty(); }

// Hides a file or shows it again where its file system has a mark for that. Linux hides by name alone (a
// leading dot), and nothing here renames a user's file: so there is nothing to mark, and the answer is false.
inline bool setHidden(const QString&, bool) { return false; }
