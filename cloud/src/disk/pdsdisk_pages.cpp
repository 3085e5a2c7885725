// Requests of the host's pages, for the account and space that the page names. The page gets the result and decides
// whether to try again.
#include <QJsonDocument>

#include "account/mailaccount.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "disk/pdsdisk.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"

constexpr qint64 NoClient = net::Failed;
constexpr qint64 NoAccount = -1;

// Returns the space whose client starts the copy. That is the source, or for copies from the personal disk the family
// or group to which they go.
static int spaceThatCopies(const H5TransferContentsPDSParam& request) {
    // For example, a copy from a group to a family gets the source's client, but one from the
    // personal disk to a family album gets the client of FamilyPds.
    if (request.srcBusinessType != PersonalPds) return request.srcBusinessType;
    switch (request.dstBusinessType) {
        case FamilyPds:
        case FamilyAlbumPds: return FamilyPds;
        case GroupPds: return GroupPds;
        default: return PersonalPds;
    }
}

// True if the target is the top folder of a space that the client doesn't serve. Only spaces from
// GroupSpace to SafeBoxSpace are checked.
bool PdsDisk::missesSpace(int client, int target, const QString& folder) {
    // Callers may pass a space in either of two numberings. Subtracting PersonalPds from the
    // higher one makes them comparable; PersonalPds itself becomes 0.
    const auto numberOf = [](int space) { return space >= PersonalPds ? space - PersonalPds : space; };
    const int space = numberOf(target);
    // A folder is the top one if no id is given, or if its parent is "/". Deeper folders pass this
    // check in any space.
    const bool isTop = folder.isEmpty() || pds::parentId(folder) == "/";
    return isTop && space >= GroupSpace && space <= SafeBoxSpace && space != numberOf(client);
}

// The callers pass their own Q_FUNC_INFO as the operation, so the log names the request that
// failed and not this helper. They have to check for null themselves.
PdsDisk::Client PdsDisk::clientFor(const char* operation, const QString& account, int businessType,
                                   const QString& sessionId) {
    const Client client = makeClient(account, businessType, sessionId);
    if (!client)
        SpdlogBridge::getInstance().stream(level::critical).at(__FILE__, __LINE__).cloud(operation)
            << "  no client, name = " << AccountDesensitization(account) << ", businessType = " << businessType;
    return client;
}

// Doesn't log the request, because it may contain a login.
qint64 PdsDisk::relay(const char* operation, Relay send, const QString& account, const QString& url,
                      const QString& request, QString& response, bool xmlToJson, bool toBase64) {
    if (account.isEmpty()) return REFUSED(NoAccount) << "account is empty.";
    const Client client = clientFor(operation, account);
    // The method to call comes as a member pointer, so requests with the same parameters can share
    // the account check and the logging.
    return client ? (*client.*send)(url, request, response, xmlToJson, toBase64) : NoClient;
}

// ---- files and folders: the service does this in a batch task ----

qint64 PdsDisk::h5DeleteContentsAsync(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    // Calls batchTrash, unlike h5BatchDelete(), which calls batchDelete. Success means only that
    // the request was accepted without an error; h5QueryTaskAsync() asks about the task.
    return client ? client->batchTrash(request, taskId) : NoClient;
}

// This method and the next two choose the client by the account alone. The space and session in
// the request don't affect that choice.
qint64 PdsDisk::h5RestoreContentsAsync(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->batchRestore(request, taskId) : NoClient;
}

qint64 PdsDisk::h5BatchDelete(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->batchDelete(request, taskId) : NoClient;
}

qint64 PdsDisk::h5RecyclebinClear(const batchTrashData& request, QString& taskId) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->recyclebinClear(request, taskId) : NoClient;
}

// The client returns 0 even if the service has refused. Only an answer with a taskId means that the copying has begun.
qint64 PdsDisk::h5TransferContentsAsync(const H5TransferContentsPDSParam& request, QString& taskId) {
    // The check assumes the client of the personal disk, whichever client is chosen below. A
    // target that fails it is refused before any client is made.
    if (missesSpace(PersonalPds, request.dstBusinessType, request.toParentFileId)) return net::Failed;
    const Client client = clientFor(Q_FUNC_INFO, request.userId, spaceThatCopies(request));
    if (!client) return NoClient;
    QString text;
    const qint64 code = client->createAsyncTaks(request, text);
    if (code != net::Success) return code;
    const QJsonObject answer = QJsonDocument::fromJson(text.toUtf8()).object();
    const QString begun = answer["data"].toObject()["taskId"].toString();
    // Without a taskId, the code in the answer tells the reason. Even if it reads as success the
    // result is Failed, because there is no task that the page could ask about. Text that isn't
    // JSON ends here too.
    if (begun.isEmpty()) {
        const qint64 refusal = net::resultOf(net::codeText(answer["code"]));
        return refusal == net::Success ? net::Failed : refusal;
    }
    // Set only now, so after a refusal the caller's taskId is unchanged.
    taskId = begun;
    return code;
}

qint64 PdsDisk::h5QueryTaskAsync(const InAsyncTaskPDSParam& request, OutAsyncTaskPDSParam& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.userId, request.businessType, request.sessionId);
    return client ? client->queryAsyncTask(request, answer) : NoClient;
}

// The account, space and session only select the client here and in h5MgtFileVer(). The call
// itself gets just the two ids.
qint64 PdsDisk::h5GetFileVerInfo(const CloudContentReqBase& request, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->getFileVerInfo(request.contentID, request.revisionID, answer) : NoClient;
}

qint64 PdsDisk::h5MgtFileVer(const CloudContentReqBase& request) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->mgtFileVer(request.contentID, request.revisionID) : NoClient;
}

qint64 PdsDisk::h5GetVideoData(const H5VideoDataParam& request, QString& answer) {
    // The space is fixed to the personal disk, whatever the page asks for.
    const Client client = clientFor(Q_FUNC_INFO, request.userId, PersonalPds, request.sessionId);
    return client ? client->getVideoDataInformation(request, answer) : NoClient;
}

qint64 PdsDisk::h5GetIndividualContent(const IndividualContent& request, QString& answer) {
    const Client client = clientFor(Q_FUNC_INFO, request.account);
    return client ? client->getIndividualContent(request, answer) : NoClient;
}

qint64 PdsDisk::h5GetDownloadUrl(const CloudH5DownloadRequest& request, QString& url) {
    const Client client = clientFor(Q_FUNC_INFO, request.account, request.businessType, request.sessionId);
    return client ? client->getDownloadUrl(request, url) : NoClient;
}

// Needs an account, because relay() makes a client for it. The overload without an account is
// static at the client and skips both.
qint64 PdsDisk::passthrough(QString account, const QString& url, const QString& request, QString& response,
                            bool xmlToJson, bool toBase64) {
    return relay(Q_FUNC_INFO, &CloudNetPDSBase::passthrough, account, url, request, response, xmlToJson, toBase64);
}

qint64 PdsDisk::passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                            bool toBase64) {
    return CloudNetPDSBase::passthroughNotLogin(url, request, response, xmlToJson, toBase64);
}

// The address contains a ticket that works once, so it isn't logged.
int PdsDisk::getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase> task, QString& url) {
    if (!task) return net::Failed;
    // This client exists only for this call, so it has to log in here before it can ask for the
    // address.
    CloudPDSNet client(MailAccount::ofPage(task->accountId));  // the web pages are those of the personal disk
    if (client.login() != net::Success) return net::Failed;
    client.setRouterAddr("personal");
    QString address;
    const qint64 code = client.webLoginUrlEx(address);
    // Here the page gets the real code, while a failed login above is reported only as Failed.
    if (code != net::Success) return int(code);
    // The caller's url changes only on success.
    url = address;
    CLOUD_LOG(level::critical) << " the web login address was obtained.";
    return net::Success;
}
