#pragma once
// Facts about one local path, and the file operations that the library does with paths.
#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QString>

class CXFileInfo : public QFileInfo {
public:
    explicit CXFileInfo(const QString& path) : QFileInfo(path) {}

    QString cxAbsoluteDir() const;  // the folder that holds the path

    static bool CXOpenFile(QFile& file, QIODevice::OpenMode mode);
    static bool CXOpenFile(QFile& file, const QString& path, QIODevice::OpenMode mode);
    // Moves a file, also to another disk; replaces an existing target only when asked, then in one step.
    // After false the source is still there.
    static bool CXMoveFile(const QString& from, const QString& to, bool replace = false);
    static bool CXRemoveFile(const QString& path);
};

class CXDir {
public:
    static bool exists(const QString& path);
    static bool mkpath(const QString& path);  // true also when the folder was there
};

bool CreateDir(const QString& parent, const QString& name);
qint64 getFileSize(const QString& path);  // bytes, -1 when it can't be read
bool IsFileInUse(const QString& path);    // another process holds a lock on it
bool isUploadPathReadable(const QString& path);
bool isDownloadPathWritable(const QString& path);
bool isNameExceedMaxLength(const QString& name);
bool isFileNameExceedMaxLength(const QString& name);
bool HideFile(const QString& path);
QString GetAppPath();     // folder of the running executable, no closing slash
QString GetAppDataDir();  // the user's own data folder of this program

// A file name from outside made safe to use inside a local folder: one path component, never empty, "." or
// "..", without separators, control characters or what other systems refuse. Names from the service and the
// host reach a local path through this function only.
QString safeLocalName(const QString& name);
