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

int sendMessage(int pageUser, int message);  // sends nothing and returns 1 if pageUser is -1
// Does nothing if the folders belong to another user than `pageUser`.
void sendListingsChanged(int pageUser, int userId, int type, const QStringList& folders);
void sendText(HostEvent event, const QJsonObject& json);

// Pages of the classic façade know fewer errors than those of the disk façade, and have another name for TooManyFiles.
enum class Dialect { Disk, Classic };
int sendTransferListError(Dialect dialect, int err, int uploadIngCnt, int newAddCnt);  // returns 1 for unknown errors

// Each function counts the entries of one list. If the façade doesn't offer a count, that function is empty.
struct Counts {
    std::function<int()> upload, download, finish, sync, backup;
};
// Returns all counts if type is 0. Types 1 to 5 stand for one count each, in the order of the members of Counts. The
// object is empty if there is no such count.
QJsonObject countsOf(int userId, int type, const Counts& counts);

// Tells the host to load its transfer lists and the folders of the cloud again.
void resetLists();

// ---- requests ----

// Returns whether a page's request is for another user than `userHere`. That happens while another user logs in.
// Returns false if no user with this id has ever logged in on this computer: hosts may use numbers of their own. But ids
// below -1 are made by the library, and each of them belongs to one user.
bool isOfAnother(int userId, int userHere);

// Calls ask(), which gets data from the service for a page. If the user has logged out meanwhile, this returns a
// failure. Otherwise the next user's pages would show the data.
template <class Ask>
qint64 askFor(const QString& account, const Ask& ask) {
    const AccountWatch watch(account);
    const qint64 code = ask();
    return code == result::Success && watch.hasLeft() ? result::Failed : code;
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
