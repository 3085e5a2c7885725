#pragma once
// Finds stored content by its hash, so that clients needn't upload what the service already has. To save time, find()
// hashes only contents of the wanted size. Thread-safe.
#include <QHash>
#include <QVector>
#include <mutex>

#include "service/files/content.h"

namespace cloudservice {

class Contents {
public:
    void add(const ContentPtr& content) {
        std::lock_guard lock(m_mutex);
        for (Kind& kind : m_kinds) kind.unhashed[content->size()] += content;
    }

    ContentPtr find(Digest digest, const QByteArray& hash, qint64 size) {
        std::lock_guard lock(m_mutex);
        Kind& kind = m_kinds[int(digest)];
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
    // Guards m_kinds. find() also holds it while it hashes contents, because they are in neither map then, and another
    // thread would miss them.
    std::mutex m_mutex;
    Kind m_kinds[3];  // the index is a Digest
};

}  // namespace cloudservice
