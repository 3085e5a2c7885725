/*
 * Adds the files found at a local path to a running total that the caller keeps, and compares that
 * total with a limit.
 */
#include "localfiles.h"

#include <QDirIterator>
#include <QFileInfo>

#include "base/log.h"

bool pages::countFiles(const char* name, const QString& path, int& count, int limit, QDir::Filters hidden) {
    CLOUD_LOG_PLAIN(level::info) << name << " begin:" << path;
    const QFileInfo info(path);
    if (path.isEmpty() || info.isSymLink()) {
    } else if (info.isFile()) {
        count++;
    } else if (info.isDir()) {
        QDirIterator files(path, QDir::Files | QDir::NoSymLinks | QDir::NoDotAndDotDot | hidden,
                           QDirIterator::Subdirectories);
        // Stops at limit + 1: with a limit of 100 and 98 files counted before, three more end it.
        while (count <= limit && files.hasNext()) {
            files.next();
            count++;
        }
    }
    CLOUD_LOG_PLAIN(level::info) << name << " end:" << count << ",limitSize:" << limit;
    return count > limit;
}
