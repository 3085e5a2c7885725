#pragma once
// Facts about one local path, and the file operations that the library does with paths.
//
// The facts are read when first asked for and then kept; refresh() forgets them. After a failed operation
// lastSystemError() says why, if read at once.
#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QString>
#include <QStringList>

#include "base/api.h"
#include "platform/placeholders.h"  // IsCloudFile

class CLOUD_API CXFileInfo : public QFileInfo {
public:
    explicit CXFileInfo(const QString& path) : QFileInfo(path) {}

    QString cxAbsoluteDir() const { return absolutePath(); }  // the folder that holds the path
    QDateTime lastModified() const;                           // valid for every file that exists

    static bool CXOpenFile(QFile& file, QIODevice::OpenMode mode) { return file.open(mode); }
    static bool CXOpenFile(QFile& file, const QString& path, QIODevice::OpenMode mode);
    // Moves a file, also to another disk; replaces an existing target only when asked, then in one step.
    // After false the source is still there.
    static bool CXMoveFile(const QString& from, const QString& to, bool replace = false);
    static bool CXRemoveFile(const QString& path) { return QFile::remove(path); }
};

class CLOUD_API CXDir {
public:
    static bool exists(const QString& path) { return QFileInfo(path).isDir(); }
    static bool mkpath(const QString& path);  // true also when the folder was there
};

CLOUD_API bool CreateDir(const QString& parent, const QString& name);
CLOUD_API qint64 getFileSize(const QString& path);  // bytes, -1 when it can't be read
CLOUD_API bool IsFileInUse(const QString& path);    // another process holds it for itself
CLOUD_API bool HideFile(const QString& path);       // false where the file system has no such mark

// Whether a file or folder may be read, and whether a download may write at a path that needn't exist yet.
CLOUD_API bool isUploadPathReadable(const QString& path);
CLOUD_API bool isDownloadPathWritable(const QString& path);

// Longer than the service takes as one name.
CLOUD_API bool isNameExceedMaxLength(const QString& name);
CLOUD_API bool isFileNameExceedMaxLength(const QString& name);

CLOUD_API QString GetAppPath();     // folder of the running executable, no closing slash
CLOUD_API QString GetAppDataDir();  // where programs of this user keep their data, no closing slash
CLOUD_API QString StorageDir();     // this program's own folder in there

// The folder names from root down to path, root's own name first. Empty when path lies elsewhere.
CLOUD_API QStringList RelativePath(const QString& root, const QString& path);

// The form in which the system takes paths of any length. Here every path has it.
inline std::wstring NormalizeWindowsLongPath(const std::wstring& path) { return path; }

// A file name from outside made safe to use inside a local folder: one path component, never empty, "." or
// "..". Names from the service and the host reach a local path through this function only.
//
// Only what this system can't store, or what would leave the folder, is replaced, by a character that looks
// like it: a folder comes back with the names that it went with, and different names stay different. A name
// too long for the file system loses its middle to a short digest.
CLOUD_API QString safeLocalName(const QString& name);
