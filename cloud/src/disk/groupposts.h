#pragma once
// The posts in groups' activities that uploads belong to. An upload without one gets it here: one for all its files,
// however many ask at once. Any thread; no lock is held while a post is published.
#include <QHash>
#include <QSet>
#include <QString>
#include <condition_variable>
#include <functional>
#include <mutex>

class GroupPosts {
public:
    static GroupPosts& instance();

    using Publish = std::function<qint64(QString& postId)>;
    // The post of this upload. Whoever comes first publishes it, the others wait; should he fail, the next one tries.
    // isStopped ends the wait.
    qint64 find(const QString& upload, const Publish& publish, const std::function<bool()>& isStopped, QString& postId);

private:
    std::mutex m_mutex;  // guards all below
    std::condition_variable m_published;
    QHash<QString, QString> m_posts;
    QSet<QString> m_inWork;
};
