#pragma once
// The uploads that clients have begun. The bytes of an upload are written directly to their place in one local file,
// which later becomes the content of the uploaded file. Thread-safe; functions return copies.
#include <QHash>
#include <QVector>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

#include "service/files/hashstates.h"
#include "service/files/space.h"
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
    qint64 size = 0;
    QDateTime begun;

    // The file that the upload will become:
    Space* space = nullptr;
    // Id of the family or group that owns the space, empty for other spaces. When the upload ends, the service
    // checks whether the account may still write there.
    QString community;
    QString fileId, parentId, askedName;
    QString name;  // askedName, with a number added if this name is taken
    Digest algorithm = Digest::Sha256;
    QByteArray hash, md5;  // as the client has announced them, in upper case; empty if it hasn't
    HashStates states;

    QString file;               // path of the local file with the received bytes
    QVector<UploadPart> parts;  // parts[0] is the part with number 1
    qint64 received = 0;        // for an upload without parts: how many bytes have arrived
    bool isEnding = false;      // true while the content is checked and becomes a file

    bool isComplete() const;
};

class Uploads {
public:
    explicit Uploads(Store& store) : m_store(store) {}

    // Begins an upload with parts of this size. With partSize 0 it has no parts, and the client sends it in one piece.
    Upload begin(Upload upload, qint64 partSize);
    std::optional<Upload> find(const QString& id) const;
    QVector<Upload> of(const QString& account) const;
    void change(const QString& id, const std::function<void(Upload&)>& change);
    // Returns the bytes of an upload that is to end, or throws a Refusal if they don't have the announced hash. The
    // caller then creates the file and calls finish(). If take() or the creation fails, the caller calls fail(). Until
    // one of these two calls, find() still returns the upload, so that clients find the upload or its file.
    ContentPtr take(const QString& id);
    void drop(const QString& id);  // deletes the upload, unless it is just becoming a file
    void fail(const QString& id);
    void finish(const QString& id, const QString& fileId);
    // Returns the upload if it has become a file, for clients that ask again because they got no answer. Waits if the
    // upload is just ending.
    std::optional<Upload> finished(const QString& id) const;

private:
    Store& m_store;
    mutable std::mutex m_mutex;  // guards all below
    mutable std::condition_variable m_hasEnded;
    QHash<QString, Upload> m_uploads;
    QHash<QString, Upload> m_ended;  // finished uploads, without their parts and hash states
};

}  // namespace cloudservice
