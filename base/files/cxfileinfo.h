#pragma once
// Tells facts about local files, and moves, removes and names them.
//
// Like QFileInfo, CXFileInfo reads the facts when they are first asked for, and then keeps them until refresh(). Only
// lastModified() reads the time again at each call. If an operation fails, lastSystemError() (platform/systemerror.h)
// mostly says why, but only until the next operation.
#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QString>
#include <QStringList>

#include "base/api.h"
#include "platform/placeholders.h"  // for callers that need IsCloudFile(), too

class CLOUD_API CXFileInfo : public QFileInfo {
public:
    explicit CXFileInfo(const QString& path) : QFileInfo(path) {}

    QString cxAbsoluteDir() const { return absolutePath(); }  // the folder in which the file lies
    QDateTime lastModified() const;                           // invalid if the file can't be found

    static bool CXOpenFile(QFile& file, QIODevice::OpenMode mode) { return file.open(mode); }
    static bool CXOpenFile(QFile& file, const QString& path, QIODevice::OpenMode mode);
    // Moves a file, also to another local disk. An existing target is replaced only if `replace` is true, and then in
    // one step. If this returns false, the source is still there.
    static bool CXMoveFile(const QString& from, const QString& to, bool replace = false);
    static bool CXRemoveFile(const QString& path) { return QFile::remove(path); }
};

class CLOUD_API CXDir {
public:
    static bool exists(const QString& path) { return QFileInfo(path).isDir(); }
    static bool mkpath(const QString& path);  // true also if the folder exists already
};

CLOUD_API bool CreateDir(const QString& parent, const QString& name);
CLOUD_API qint64 getFileSize(const QString& path);  // in bytes; -1 if there is no such file
CLOUD_API bool IsFileInUse(const QString& path);    // another process has locked it for writing
CLOUD_API bool HideFile(const QString& path);       // always false on Linux, which hides files only by their names

// The first tells whether this user may read the file or folder. The second tells whether a download may write to a
// path, which needn't exist yet.
CLOUD_API bool isUploadPathReadable(const QString& path);
CLOUD_API bool isDownloadPathWritable(const QString& path);

// Both are the same: true if the name of a file or folder is longer than the service allows.
CLOUD_API bool isNameExceedMaxLength(const QString& name);
CLOUD_API bool isFileNameExceedMaxLength(const QString& name);

// Folders, each without a slash at its end:
CLOUD_API QString GetAppPath();     // the folder of the running executable
CLOUD_API QString GetAppDataDir();  // where this user's programs keep their data
CLOUD_API QString StorageDir();     // the folder below GetAppDataDir() for this library's data

// Returns the names on the way from root to path: first root's own name, last the name of path itself. Empty if path
// isn't inside root.
CLOUD_API QStringList RelativePath(const QString& root, const QString& path);

// Returns the path unchanged: only Windows needs a special form for long paths.
inline std::wstring NormalizeWindowsLongPath(const std::wstring& path) { return path; }

// Makes a name from outside safe for use in a local path. The result is the name of one file or folder. It is never
// empty, "." or "..", and has no slash. Every name from the service or the host must go through this function before it
// becomes part of a local path.
//
// Only characters that Linux can't store or that would lead out of the folder are replaced, each by one that looks
// similar. So an uploaded folder comes back with the same names. If a name is too long for the file system, a short
// digest replaces a part of it.
CLOUD_API QString safeLocalName(const QString& name);
