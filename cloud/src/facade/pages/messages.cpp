/*
 * Turns news, errors and answers into the forms that the host takes, and passes them on through
 * ExecNotify(). JSON messages run through textOf() and send(), while listing changes and answers
 * go as records whose address is handed over. Nothing is kept between calls, so the current user
 * and the counters come in as arguments.
 */
#include "messages.h"

#include <QJsonDocument>

#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "base/http/transportresult.h"
#include "base/refused.h"
#include "base/results.h"

namespace pages {

namespace {

// Null means that the pages have no name for the code. sendTransferListError() then refuses and
// sends nothing.
const char* errorName(int code) {
    switch (code) {
        case result::TooManyTasks: return "S_UPLOAD_EXCEED_LIMIT";
        case result::TooManyFiles: return "S_SINGLE_UPLOAD_EXCEED_LIMIT";
        case result::ListFull: return "S_DOWN_EXCEED_LIMIT";
        case result::NotUploadableHere: return "S_NO_DRAGGING_AND_UPLOADING";
        case result::TooDeep: return "S_DIR_LEVE_LIMIT";
        case result::LoginEnded: return "S_TOKEN_INVALID";
        case transport::HostNotResolved: return "S_NETWORK_FAIL";
        case result::NoPermission: return "S_NO_PERMISSION_LIMIT";
        default: return nullptr;
    }
}

// Holds only the differences and leaves all other codes to errorName(). Two codes that have a name
// there are unknown here.
const char* classicErrorName(int code) {
    switch (code) {
        case result::TooManyFiles: return "S_SINGLE_DOWN_EXCEED_LIMIT";
        case transport::HostNotResolved:
        case result::NoPermission: return nullptr;
        default: return errorName(code);
    }
}

QString textOf(const QJsonObject& json) {
    return QString::fromUtf8(QJsonDocument(json).toJson(QJsonDocument::Compact));
}

// The text is taken by value because the host gets the address of a QString, which exists only
// until this call returns.
void send(HostEvent event, QString text) { ExecNotify(NotifyGeneral, event, &text); }

}  // namespace

void sendText(HostEvent event, const QJsonObject& json) { send(event, textOf(json)); }

int sendMessage(int pageUser, int message) {
    if (pageUser == -1) return REFUSED(1) << " m_h5currentUserId is invalid. m_h5currentUserId = -1, msg = " << message;
    sendText(EventPageMessage, {{"userId", pageUser}, {"messageType", message}});
    return 0;
}

void sendListingsChanged(int pageUser, int userId, int type, const QStringList& folders) {
    if (userId != pageUser) return;
    H5PushUpdataList changed{userId, type, folders};
    ExecNotify(NotifyGeneral, EventListingsChanged, &changed);
}

int sendTransferListError(Dialect dialect, int err, int uploadIngCnt, int newAddCnt) {
    const bool isClassic = dialect == Dialect::Classic;
    const char* const name = isClassic ? classicErrorName(err) : errorName(err);
    if (!name) return REFUSED(1) << " unknow error , err = " << err;
    QJsonObject json{{"errorCode", name}};
    // The counters go along only for these two limits, and only if something was to be added.
    // TooManyTasks with newAddCnt = 0 gives an object with errorCode alone.
    if ((err == result::TooManyTasks || err == result::TooManyFiles) && newAddCnt > 0) {
        json["uploadIngCnt"] = uploadIngCnt;
        json["newAddCnt"] = newAddCnt;
    }
    if (isClassic)
        send(EventPageMessage, "pushErrorMessage\r\n" + textOf(json));
    else
        sendText(EventTransferListError, json);
    return 0;
}

QJsonObject countsOf(int userId, int type, const Counts& counts) {
    // The position in this array is the type number, so the order matters: "finish" stands third
    // and answers type 3.
    const std::pair<const char*, const std::function<int()>&> lists[] = {{"upload", counts.upload},
                                                                         {"download", counts.download},
                                                                         {"finish", counts.finish},
                                                                         {"sync", counts.sync},
                                                                         {"backup", counts.backup}};
    QJsonObject found;
    int place = 0;
    for (const auto& [name, count] : lists) {
        place++;
        // An empty function must be skipped, as calling it would throw. If type is 4 and sync is
        // empty, nothing is found, and userId isn't added either.
        if (count && (type == 0 || type == place)) found[QLatin1String(name)] = count();
    }
    if (!found.isEmpty()) found["userId"] = userId;
    return found;
}

void resetLists() {
    ResetListUI(41, 7);
    RefreshCloudFolderUI();
}

bool isOfAnother(int userId, int userHere) {
    // An id of -5 fails the first test, so it isn't taken for a number of the host's own, whatever
    // find() gives. If userHere is 3, a request for 8 counts as another's only if find() knows an
    // account 8.
    const bool isOfHost = userId >= -1 && MailAccount::find(userId).id == -1;
    return userHere != -1 && userId != userHere && !isOfHost;
}

void answer(const QString& tag, int number, const QJsonValue& data, int result) {
    H5ResponseGeneral answer;
    answer.requestTag = tag;
    answer.requestSeq = number;
    answer.result = result;
    answer.data = data;
    ExecNotify(NotifyGeneral, EventAnswer, &answer);
}

void answerListing(const QString& tag, int number, int dirType, const Listing& listing, int error) {
    H5ResponseGetFileList answer;
    answer.nodes = listing.nodes;
    answer.dirType = dirType;
    answer.requestSeq = number;
    answer.total = listing.total;
    answer.error = error;
    answer.requestTag = tag;
    answer.path = listing.path;
    ExecNotify(NotifyGeneral, EventListPage, &answer);
}

}  // namespace pages
