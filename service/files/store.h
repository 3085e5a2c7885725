#pragma once
// The folder in which the files' bytes lie, each under a number; names and places are the tree's business.
#include <QByteArray>
#include <QString>
#include <atomic>

#include "service/files/content.h"

namespace cloudservice {

class Store {
public:
    explicit Store(const QString& folder) : folder(folder) {}

    ContentPtr keep(const QByteArray& bytes);
    // A new file of this size, without any bytes yet; empty when the disk refuses.
    QString newFile(qint64 size);

private:
    const QString folder;
    std::atomic<int> last{0};
};

}  // namespace cloudservice
