#pragma once
// Notices that a local file became another one while it was read: a digest, a size or a part of the old bytes
// must not be told to the service together with the new ones. For one thread.
#include <QDateTime>

#include "base/files/cxfileinfo.h"

class FileWatch {
public:
    explicit FileWatch(const QString& path)
        : file(path), modified(file.lastModified()), bytes(file.size()), exists(file.exists()) {}

    bool hasChanged() {
        file.refresh();
        return file.exists() != exists || file.lastModified() != modified || file.size() != bytes;
    }
    bool existed() const { return exists; }
    qint64 size() const { return bytes; }

private:
    CXFileInfo file;
    const QDateTime modified;
    const qint64 bytes;
    const bool exists;
};
