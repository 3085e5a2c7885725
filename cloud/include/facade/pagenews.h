#pragma once
// News for the host's pages, at a pace that they can follow.
//
// Counts are merged to five a second and changed listings to one in three seconds; the last one always goes. All
// others go at once. Any thread may report; the host is called without a lock, on the thread of a timer or on the
// caller's.
#include <QMutex>
#include <QStringList>
#include <functional>
#include <memory>

class PageNews {
public:
    PageNews(std::function<void()> sendCounts, std::function<void(int userId, QStringList folders)> sendListings);
    ~PageNews();  // drops what is pending
    PageNews(const PageNews&) = delete;
    PageNews& operator=(const PageNews&) = delete;

    void countsChanged();
    void listingChanged(int userId, const QString& folderSid);
    void forget();  // at a logout

private:
    struct State;
    const std::shared_ptr<State> m_state;
};
