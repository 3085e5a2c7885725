#pragma once
// Tells the host's pages what has changed, but not too often: counts at most five times a second, listings at most once
// in three seconds. Changes in between are reported together afterwards. Any thread may call any member. The host is
// called without a lock, on the caller's thread or on that of a timer.
#include <QAtomicInt>
#include <memory>

class PageNews {
public:
    // pageUser is read before each message. It has to exist until the process ends.
    explicit PageNews(const QAtomicInt& pageUser);
    ~PageNews();  // drops what is pending
    Q_DISABLE_COPY(PageNews)

    void countsChanged();
    void listingChanged(int userId, const QString& folderSid);
    // The same for a change that the service's listings show only a moment later: tells the pages after two seconds.
    void listingWillChange(int userId, const QString& folderSid);
    void forget();  // at a logout: drops what is pending, but not the news of listingWillChange()

private:
    struct State;
    const std::shared_ptr<State> m_state;
};
