#pragma once
// What façades tell and answer the host's pages. None of these functions needs a façade, so that a job that outlives
// it may call them. The host is called on the caller's thread.
//
// A page user is whose pages are on screen, by the number that pages know: -1 while nobody's are.
#include <QJsonObject>
#include <functional>

#include "account/accountwatch.h"
#include "base/host/events.h"
#include "base/records/notify.h"
#include "base/results.h"

namespace pages {

// ---- news ----

enum Message { CountsChanged = 1, WhichFolder = 2 };

int sendMessage(int pageUser, int message);  // 1: there is no page user
// Pages of another user than the folders' hear nothing.
void sendListingsChanged(int pageUser, int userId, int type, const QStringList& folders);
void sendText(HostEvent event, const QJsonObject& json);

// The classic façade's pages have an older name for one error, and hear of errors among their messages.
enum class Dialect { Disk, Classic };
int sendTransferListError(Dialect dialect, int err, int uploadIngCnt, int newAddCnt);  // 1: pages don't know this error

// What a page may ask to be counted; one that isn't offered is empty.
struct Counts {
    std::function<int()> upload, download, finish, sync, backup;
};
// All that are offered (type 0), or one of them by its place. The object stays empty when there is no such type.
QJsonObject countsOf(int userId, int type, const Counts& counts);

// Has the host show its transfer lists and the cloud's folders anew.
void resetLists();

// ---- requests ----

// Whether a page's request names another known user than the one who is here: it comes late, or too early.
bool isOfAnother(int userId, int userHere);

// Asks the service for what a page shows. That fails when its account has left meanwhile: pages of the next one would
// show it, too.
template <class Ask>
qint64 askFor(const QString& account, const Ask& ask) {
    const AccountWatch watch(account);
    const qint64 code = ask();
    return code == result::Success && watch.hasLeft() ? qint64(result::Failed) : code;
}

// ---- answers, each with the tag and the number of its request ----

void answer(const QString& tag, int number, const QJsonValue& data, int result = 0);

struct Listing {
    QList<QSharedPointer<CloudFileBase>> nodes;
    int total = 0;
    QString path;
};
void answerListing(const QString& tag, int number, int dirType, const Listing& listing, int error = 0);

}  // namespace pages
