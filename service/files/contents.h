#pragma once
// Every content that some file has, so that bytes which are there already needn't be sent again. Thread-safe.
// Files are hashed when one of their size is first looked for.
#include <QHash>
#include <QVector>
#include <mutex>

#include "service/files/content.h"

namespace cloudservice {

class Contents {
public:
    void add(const ContentPtr& content) {
        std::lock_guard lock(mutex);
        for (Kind& kind : kinds) kind.unhashed[content->size()] += content;
    }

    ContentPtr find(Digest digest, const QByteArray& hash, qint64 size) {
        std::lock_guard lock(mutex);
        Kind& kind = kinds[int(digest)];
        for (const auto& candidate : kind.unhashed.take(size))
            if (const ContentPtr content = candidate.lock()) kind.byHash[content->digest(digest)] = content;
        const ContentPtr found = kind.byHash.value(hash).lock();
        return found && found->size() == size ? found : nullptr;
    }

private:
    struct Kind {
        QHash<qint64, QVector<std::weak_ptr<const Content>>> unhashed;  // by size
        QHash<QByteArray, std::weak_ptr<const Content>> byHash;
    };
    std::mutex mutex;  // guards kinds; held while files are hashed, so that nobody misses them
    Kind kinds[3];     // by Digest
};

}  // namespace cloudservice
