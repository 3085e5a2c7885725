#pragma once
// Messages and answers from the façades to the host's pages. These functions need no façade object, so a job may call
// them after the façade is gone. They call the host on the caller's thread.
//
// `pageUser` is the user whose pages are shown, as the id of their mail account. It is -1 if there is none.
#include <QJsonObject>
#include <functional>

#include "account/accountwatch.h"
#include "base/host/events.h"
#include "base/records/notify.h"
#include "base/results.h"

namespace pages {

// ---- news ----

enum Message { CountsChanged = 1, WhichFolder = 2 };

int sendMessage(int pageUser, int message);  // 1: pageUser is -1
// Does nothing if the folders belong to another user than `pageUser`.
void sendListingsChanged(int pageUser, int userId, int type, const QStringList& folders);
void sendText(HostEvent event, const QJsonObject& json);

// Pages of the classic façade know fewer errors than those of the disk façade, and have another name for one of them.
enum class Dialect { Disk, Classic };
int sendTransferListError(Dialect dialect, int err, int uploadIngCnt, int newAddCnt);  // 1: pages don't know this error

// Each function counts one list. It is empty if the façade doesn't offer that count.
struct Counts {
    std::function<int()> upload, download, finish, sync, backup;
};
// Returns all counts for type 0, or a single one: type 1 is the first member of Counts. The object is empty if there is
// no such count.
QJsonObject countsOf(int userId, int type, const Counts& counts);

// Has the host load its transfer lists and the folders of the cloud again.
void resetLists();

// ---- requests ----

// Returns whether a page's request is for another user who is known on this computer. While the user changes, requests
// may still come for the former user, or already for the next one.
bool isOfAnother(int userId, int userHere);

// Calls ask(), which gets data from the service for a page. If the account leaves meanwhile, this returns a failure.
// Otherwise the next user's pages would show the data.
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
