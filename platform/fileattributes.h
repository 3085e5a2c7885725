#pragma once
// Gaps in files, locks on files, and hidden files.
#include <QFile>
#include <QStringList>
#include <chrono>

// Sets an open file's length without writing to it: the new part reads as zeros and usually takes no space yet. Returns
// false if that fails. Then the file simply grows when the caller writes to it.
bool setSparseLength(QFile& file, qint64 length);

// Returns where the first gap at or after `offset` begins. A gap is a range that was never written, as after
// setSparseLength(). Returns the file's length if there is no gap, or if the file system can't tell.
qint64 firstGap(const QFile& file, qint64 offset);

// Returns those files that another process has locked for writing. It opens none of them, but reads the system's list
// of all locks. That list is slow to read, so callers that ask often may accept one that is up to `mayBeOld` old.
QStringList lockedByOthers(const QStringList& paths, std::chrono::milliseconds mayBeOld = {});
inline bool isLockedByOther(const QString& path) { return !lockedByOthers({path}).isEmpty(); }

// Does nothing and returns false: Linux hides only files whose name begins with a dot, and a user's file must not be
// renamed for that.
inline bool setHidden(const QString&, bool) { return false; }
