#pragma once
// Uploads that have been announced and not yet completed. Their bytes go straight to their place in one file.
// Thread-safe; answers are copies.
#include <QHash>
#include <QVector>
#include <functional>
#include <mutex>
#include <optional>

#include "service/files/store.h"

namespace cloudservice {

struct UploadPart {
    qint64 offset = 0, size = 0;
    bool received = false;
    QString etag;
};

struct Upload {
    QString id;
    QString account;
    QString file;  // in the store
    qint64 size = 0;
    QVector<UploadPart> parts;  // number 1 is the first
    qint64 received = 0;        // of an upload without parts: how many bytes from the start are there

    bool isComplete() const;
};

class Uploads {
public:
    explicit Uploads(Store& store) : store(store) {}

    Upload begin(const QString& account, qint64 size, const QVector<qint64>& partSizes);
    std::optional<Upload> find(const QString& id) const;
    void change(const QString& id, const std::function<void(Upload&)>& change);
    // Ends the upload; its bytes become a file's content.
    ContentPtr take(const QString& id);
    void drop(const QString& id);

private:
    Store& store;
    mutable std::mutex mutex;  // guards uploads
    QHash<QString, Upload> uploads;
};

}  // namespace cloudservice
