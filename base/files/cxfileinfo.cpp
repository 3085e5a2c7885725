/*
 * Answers questions about local paths and does simple file operations, mostly by short calls to Qt
 * and to the platform functions. The checks for uploads and downloads share isOpenFolder(), and
 * StorageDir() builds on GetAppDataDir(). Nothing here keeps state between calls.
 */
#include "base/files/cxfileinfo.h"

#include <QCoreApplication>
#include <QDir>
#include <QStandardPaths>

#include "base/limits.h"
#include "base/text/convert.h"
#include "platform/fileattributes.h"
#include "platform/filetruth.h"
#include "platform/movefile.h"
#include "platform/volumes.h"

// Without the execute permission on a folder, Linux doesn't let a user reach the entries in it,
// even if the folder is readable or writable.
static bool isOpenFolder(const QFileInfo& folder) { return folder.isDir() && folder.isExecutable(); }

QDateTime CXFileInfo::lastModified() const {
    const std::optional<qint64> time = modifiedMs(filePath());
    return time ? localTime(*time) : QDateTime();
}

bool CXFileInfo::CXOpenFile(QFile& file, const QString& path, QIODevice::OpenMode mode) {
    file.setFileName(path);
    return file.open(mode);
}

bool CXFileInfo::CXMoveFile(const QString& from, const QString& to, bool replace) {
    return moveFile(from, to, replace);
}

bool CXDir::mkpath(const QString& path) { return QDir().mkpath(path); }

bool CreateDir(const QString& parent, const QString& name) { return CXDir::mkpath(parent + '/' + name); }

// A folder gives -1 too, because isFile() is false for it. An empty file gives 0.
qint64 getFileSize(const QString& path) {
    const QFileInfo file(path);
    return file.isFile() ? file.size() : -1;
}

bool IsFileInUse(const QString& path) { return isLockedByOther(path); }

bool HideFile(const QString& path) { return setHidden(path, true); }

bool isUploadPathReadable(const QString& path) {
    const QFileInfo entry(path);
    return entry.isReadable() && (entry.isFile() || isOpenFolder(entry));
}

bool isDownloadPathWritable(const QString& path) {
    const QFileInfo wanted(path);
    if (wanted.isFile() && !wanted.isWritable()) return false;
    const QFileInfo folder(existingPart(wanted.isFile() ? wanted.absolutePath() : path));
    return isOpenFolder(folder) && folder.isWritable();
}

bool isNameExceedMaxLength(const QString& name) { return name.size() > limits::LongestName; }
bool isFileNameExceedMaxLength(const QString& name) { return isNameExceedMaxLength(name); }

QString GetAppPath() { return QCoreApplication::applicationDirPath(); }

QString GetAppDataDir() { return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation); }

QString StorageDir() { return GetAppDataDir() + "/Plyvorand"; }

QStringList RelativePath(const QString& root, const QString& path) {
    QString top = QDir::cleanPath(root);
    // cleanPath() leaves a slash at the end only of "/" itself. Then top becomes empty, and top +
    // '/' is "/" again.
    if (top.endsWith('/')) top.chop(1);
    const QString inner = QDir::cleanPath(path);
    // The added slash keeps "/a/bc" from counting as inside "/a/b".
    if (inner != top && !inner.startsWith(top + '/')) return {};
    // For top "/home/a" and inner "/home/a/b/c.txt", the last slash of top is at 5, so mid(6)
    // gives "a/b/c.txt".
    return inner.mid(top.lastIndexOf('/') + 1).split('/', Qt::SkipEmptyParts);
}
