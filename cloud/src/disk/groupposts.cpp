/*
 * The first caller for an upload puts its key into m_inWork and publishes with the mutex released,
 * while later callers wait for that key to vanish and then read m_posts.
 */
#include "groupposts.h"

#include "base/results.h"

GroupPosts& GroupPosts::instance() {
    static auto* const posts = new GroupPosts;
    return *posts;
}

qint64 GroupPosts::find(const QString& upload, const Publish& publish, const std::function<bool()>& isStopped,
                        QString& postId) {
    constexpr std::chrono::milliseconds BetweenTests{200};
    std::unique_lock<std::mutex> lock(m_mutex);
    while (m_inWork.contains(upload)) {
        // Even without a notification the wait ends after 200 ms, so that isStopped is asked
        // regularly.
        m_published.wait_for(lock, BetweenTests);
        lock.unlock();
        const bool mustStop = isStopped();
        lock.lock();
        if (mustStop) return result::StopRequested;
    }
    postId = m_posts.value(upload);
    if (!postId.isEmpty()) return result::Success;
    m_inWork.insert(upload);
    lock.unlock();
    const qint64 code = publish(postId);
    lock.lock();
    // This happens after a failure too, as otherwise the waiting callers would never get their
    // turn.
    m_inWork.remove(upload);
    m_published.notify_all();
    if (code != result::Success) return code;
    if (postId.isEmpty()) return result::Failed;
    m_posts[upload] = postId;
    return result::Success;
}
