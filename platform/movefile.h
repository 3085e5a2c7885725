#pragma once
// Moves and replaces files so that none is ever lost.
#include <QString>
#include <functional>

// Moves a file, also to another file system. It replaces an existing target only if `replace` is true. Returns false if
// the move has failed. Then the source is still there, the target is as before, and lastSystemError() tells why.
//
// Within a file system the file is only renamed. To another file system, the content is copied to a temporary file
// beside the target and written through to the disk. Then the copy takes the target's name, and the source is removed.
// So whatever happens, either the old or the new target is there.
bool moveFile(const QString& from, const QString& to, bool replace);

// Replaces the file `to` by `from`, which lies in the same folder and is already written through to the disk. Before
// the old file is deleted, mayGo() gets its current path and can check whether another program has just changed it. If
// mayGo() returns false, so does this function, and both files stay as they were.
bool replaceFile(const QString& from, const QString& to, const std::function<bool(const QString&)>& mayGo);

// Renames a damaged file, so that what is still readable in it isn't lost. Returns the new path, or an empty text if
// the file is still in its place.
QString setAside(const QString& path);

// Replaces the folder `to` by `from`, which is on the same file system, and deletes the old folder. Other programs
// never see an incomplete folder. Returns false if replacing fails; lastSystemError() then tells why.
bool replaceFolder(const QString& from, const QString& to);
