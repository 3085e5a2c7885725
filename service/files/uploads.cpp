/*
 * Tracks uploads from begin() until they become files or are given up. An upload stays in
 * m_uploads while its bytes arrive; take() marks it as ending and checks its hashes, then finish()
 * moves it to m_ended or fail() removes it. take() and finished() wait while the upload is marked,
 * so without finish() or fail() they would wait forever.
 */
#include "service/files/uploads.h"

#include <QFile>
#include <algorithm>

#include "service/secrets.h"

namespace cloudservice {

bool Upload::isComplete() const {
    // An empty upload with a part has received == size from the start, so it must wait for the
    // part's flag instead.
    if (parts.isEmpty() || (size > 0 && received == size)) return received == size;
    return std::all_of(parts.begin(), parts.end(), [](const UploadPart& part) { return part.received; });
}

Upload Uploads::begin(Upload upload, qint64 partSize) {
    upload.id = randomHex(32);
    upload.begun = QDateTime::currentDateTimeUtc();
    upload.file = m_store.newFile(upload.size);
    // A size of 25 with parts of 10 gives parts of 10, 10 and 5 bytes. With a partSize of 0, the
    // offset would never grow.
    for (qint64 offset = 0; partSize > 0 && offset < upload.size; offset += partSize)
        upload.parts += UploadPart{offset, std::min(partSize, upload.size - offset), false, {}};
    if (partSize > 0 && upload.parts.isEmpty()) upload.parts += UploadPart();  // an empty file has an empty part
    std::lock_guard lock(m_mutex);
    m_uploads[upload.id] = upload;
    return upload;
}

QVector<Upload> Uploads::of(const QString& account) const {
    std::lock_guard lock(m_mutex);
    QVector<Upload> result;
    for (const Upload& upload : m_uploads)
        if (upload.account == account) result += upload;
    return result;
}

std::optional<Upload> Uploads::find(const QString& id) const {
    std::lock_guard lock(m_mutex);
    const auto upload = m_uploads.constFind(id);
    return upload == m_uploads.constEnd() ? std::nullopt : std::optional(*upload);
}

void Uploads::change(const QString& id, const std::function<void(Upload&)>& change) {
    std::lock_guard lock(m_mutex);
    const auto upload = m_uploads.find(id);
    // `change` runs under m_mutex, which isn't recursive, so it must not call functions of this
    // object that lock it. An unknown id is ignored.
    if (upload != m_uploads.end()) change(*upload);
}

ContentPtr Uploads::take(const QString& id) {
    Upload upload;
    {
        std::unique_lock lock(m_mutex);
        // An unknown id gives a default Upload, which isn't ending. After another thread's
        // finish() or fail() the upload is gone, and this call refuses.
        m_hasEnded.wait(lock, [&] { return !m_uploads.value(id).isEnding; });
        const auto known = m_uploads.find(id);
        if (known == m_uploads.end()) throw Refusal{Problem::NotFound, "there is no such upload"};
        known->isEnding = true;
        // Thanks to the copy, the hashing below runs without the lock, and other uploads can go on
        // meanwhile.
        upload = *known;
    }
    const ContentPtr content = upload.file.isEmpty() ? nullptr : Content::ofFile(upload.file);
    if (!content) throw Refusal{Problem::NotFound, "there is no such upload"};
    if (!upload.hash.isEmpty()) {
        const QByteArray hash = hashWithStates(*content, upload.algorithm, upload.states);
        if (hash.isEmpty()) throw Refusal{Problem::WrongHash, "a part's parallelHashCtx isn't the hash's state there"};
        content->know(upload.algorithm, hash);
        if (hash != upload.hash) throw Refusal{Problem::WrongHash, "the bytes have the hash " + hash};
    }
    if (!upload.md5.isEmpty() && content->digest(Digest::Md5) != upload.md5)
        throw Refusal{Problem::WrongHash, "the bytes have the MD5 " + content->digest(Digest::Md5)};
    return content;
}

void Uploads::fail(const QString& id) {
    std::lock_guard lock(m_mutex);
    m_uploads.remove(id);
    m_hasEnded.notify_all();
}

void Uploads::finish(const QString& id, const QString& fileId) {
    if (id.isEmpty()) return;
    std::lock_guard lock(m_mutex);
    Upload upload = m_uploads.take(id);
    upload.fileId = fileId;
    // With the parts gone, isComplete() compares only these two numbers.
    upload.received = upload.size;
    upload.parts.clear();
    upload.states = {};
    m_ended[id] = upload;
    m_hasEnded.notify_all();
}

std::optional<Upload> Uploads::finished(const QString& id) const {
    std::unique_lock lock(m_mutex);
    m_hasEnded.wait(lock, [&] { return !m_uploads.value(id).isEnding; });
    const auto upload = m_ended.constFind(id);
    return upload == m_ended.constEnd() ? std::nullopt : std::optional(*upload);
}

void Uploads::drop(const QString& id) {
    std::lock_guard lock(m_mutex);
    // take() may be reading the local file right now.
    if (m_uploads.value(id).isEnding) return;
    // The path is empty if there is no such upload any more, or if the local file couldn't be created.
    const QString file = m_uploads.take(id).file;
    if (!file.isEmpty()) QFile::remove(file);
}

}  // namespace cloudservice
