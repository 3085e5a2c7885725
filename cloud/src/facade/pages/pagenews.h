#pragma once
// Sends news to the host's pages at a pace that they can follow: counts are merged to five a second and changed
// listings to one in three seconds; the last one always goes. Any thread may report; the host is called without a lock,
// on the thread of a timer or on the caller's.
#include <QAtomicInt>
#include <memory>

class PageNews {
public:
    explicit PageNews(const QAtomicInt& pageUser);  // asked for whenever something goes; lives as long as the process
    ~PageNews();                                    // drops what is pending
    Q_DISABLE_COPY(PageNews)

    void countsChanged();
    void listingChanged(int userId, const QString& folderSid);
    void listingChanges(int userId, const QString& folderSid);  // the service's lists follow in a moment
    void forget();                                              // at a logout

private:
    struct State;
    const std::shared_ptr<State> m_state;
};
