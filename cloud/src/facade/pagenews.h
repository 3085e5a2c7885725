#pragma once
// News for the host's pages. None of these functions needs the façade, so that a job that outlives it may call them.
//
// PageNews sends them at a pace that pages can follow: counts are merged to five a second and changed listings to one
// in three seconds; the last one always goes. Any thread may report; the host is called without a lock, on the thread
// of a timer or on the caller's.
#include <QStringList>
#include <memory>

namespace pages {

enum Message { CountsChanged = 1, WhichFolder = 2 };

int sendMessage(int message);  // 1: no page user is known
void sendListingsChanged(int userId, int type, const QStringList& folders);
int sendTransferListError(int err, int uploadIngCnt, int newAddCnt);  // 1: pages don't know this error

}  // namespace pages

class PageNews {
public:
    PageNews();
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
