#pragma once
// Uploads that have been announced and not yet completed. Their bytes go straight to their place in one file.
// Thread-safe; answers are copies.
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

    // The file it is to become.
    Space* space = nullptr;
    QString community;  // the family or group whose space it is; its member may lose the right meanwhile
    QString fileId, parentId, askedName;
    QString name;  // with a number where the asked one is taken
    Digest algorithm = Digest::Sha256;
    QByteArray hash, md5;  // as announced, in upper case; empty when they weren't
    HashStates states;

    QString file;               // where its bytes are, in the store
    QVector<UploadPart> parts;  // number 1 is the first
    qint64 received = 0;        // of an upload without parts: how many bytes from the start are there
    bool isEnding = false;      // its content is being checked and put into its place

    bool isComplete() const;
};

class Uploads {
public:
    explicit Uploads(Store& store) : store(store) {}

    // Gives it an id, and parts of this size; the last one is shorter. 0: it comes in one stream.
    Upload begin(Upload upload, qint64 partSize);
    std::optional<Upload> find(const QString& id) const;
    QVector<Upload> of(const QString& account) const;
    void change(const QString& id, const std::function<void(Upload&)>& change);
    // Its bytes become a file's content, if that has the announced hash. The upload stays known until it is
    // finished or has failed, so that at every moment there is either the upload or its file.
    ContentPtr take(const QString& id);
    void drop(const QString& id);  // not one that is ending
    void fail(const QString& id);
    // What became of an upload, for those who ask again. Waits for one that is ending.
    void finish(const QString& id, const QString& fileId);
    std::optional<Upload> finished(const QString& id) const;

private:
    Store& store;
    mutable std::mutex mutex;  // guards all below
    mutable std::condition_variable hasEnded;
    QHash<QString, Upload> uploads;
    QHash<QString, Upload> ended;  // without what only its bytes needed
};

}  // namespace cloudservice
