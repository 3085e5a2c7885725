#pragma once
// Moving a file without ever losing one.
#include <QString>
#include <functional>

// Within a file system this is one atomic step. To another one, the content goes to a temporary file beside
// the target first, is written through to the disk, and takes the target's name in one step; the source is
// removed last. An existing target is replaced only when asked: whatever happens, either the old or the new
// one is there. False: the source is still there, the target as it was, and lastSystemError() says why.
bool moveFile(const QString& from, const QString& to, bool replace);

// Gives a file, whose content is on the disk, the name of another one beside it, which is removed. The test says of that one,
// wherever it is, whether it may go: somebody may have saved it just now. False: both are as they were.
bool replaceFile(const QString& from, const QString& to, const std::function<bool(const QString&)>& mayGo);

// Gives a damaged file a name of its own beside the old one, so that what can still be read in it isn't lost.
// The new path, or empty when the file is still in its place.
QString setAside(const QString& path);

// Puts a folder in the place of another one on the same file system and removes that one. In between nobody
// sees half of either. False: the old one is still there, and lastSystemError() says why.
bool replaceFolder(const QString& from, const QString& to);
