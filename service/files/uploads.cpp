#include "service/files/uploads.h"

#include <QFile>
#include <algorithm>

#include "service/secrets.h"

namespace cloudservice {

bool Upload::isComplete() const {
    if (parts.isEmpty()) return received == size;
    return std::all_of(parts.begin(), parts.end(), [](const UploadPart& part) { return part.received; });
}

Upload Uploads::begin(const QString& account, qint64 size, const QVector<qint64>& partSizes) {
    Upload upload;
    upload.id = randomHex(32);
    upload.account = account;
    upload.size = size;
    upload.file = store.newFile(size);
    qint64 offset = 0;
    for (const qint64 partSize : partSizes) {
        upload.parts += {offset, partSize, false, {}};
        offset += partSize;
    }
    std::lock_guard lock(mutex);
    uploads[upload.id] = upload;
    return upload;
}

std::optional<Upload> Uploads::find(const QString& id) const {
    std::lock_guard lock(mutex);
    const auto upload = uploads.constFind(id);
    return upload == uploads.constEnd() ? std::nullopt : std::optional(*upload);
}

void Uploads::change(const QString& id, const std::function<void(Upload&)>& change) {
    std::lock_guard lock(mutex);
    const auto upload = uploads.find(id);
    if (upload != uploads.end()) change(*upload);
}

ContentPtr Uploads::take(const QString& id) {
    std::lock_guard lock(mutex);
    const Upload upload = uploads.take(id);
    return upload.file.isEmpty() ? nullptr : Content::ofFile(upload.file);
}

void Uploads::drop(const QString& id) {
    std::lock_guard lock(mutex);
    QFile::remove(uploads.take(id).file);
}

}  // namespace cloudservice
