#pragma once
// The local folder with the bytes of the service's files. The local files are named by numbers. A Space knows the names
// in the cloud.
#include <QByteArray>
#include <QString>
#include <atomic>

#include "service/files/content.h"

namespace cloudservice {

class Store {
public:
    explicit Store(const QString& folder) : m_folder(folder) {}

    ContentPtr keep(const QByteArray& bytes);
    // Creates a local file of this size: a hole that needs no disk space yet. Returns its path, or an empty text if
    // that fails.
    QString newFile(qint64 size);

private:
    const QString m_folder;
    std::atomic<int> m_last{0};
};

}  // namespace cloudservice
