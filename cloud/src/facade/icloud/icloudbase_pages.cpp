// Answers pages and the tree view of the host: listings, folders, and the user whose pages are shown.
#include <QFileInfo>

#include "../pages/messages.h"
#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "classictree.h"
#include "db/treenodes.h"
#include "facade/icloudbase.h"

using namespace classic;

// ---- listings: each request is answered by one event ----

qint64 ICloudBase::requestListPage2(const H5fileListParam& request) {
    // The success event is sent further down, in answerWithList, and the failure event here.
    // Sending a failure down there as well would answer one request twice.
    const qint64 code = doRequestListPage(request);
    if (code != 0) responseFail(int(code), request.dirType, request.requestSeq, request.requestTag);
    return code;
}

// The result is 0 even on failure; the page learns of the error through the event alone.
int ICloudBase::requestMumberPage(const H5fileListParam& request) {
    const int code = doRquesListMember(request);
    if (code != 0) responseFail(code, request.dirType, request.requestSeq, request.requestTag);
    return 0;
}

// Answers the page on success only. On failure it just returns the code, and sending the failure
// event is left to the callers.
qint64 ICloudBase::answerWithList(const H5fileListParam& request) {
    QList<FilePtr> nodes;
    int total = 0;
    const qint64 code = pages::askFor(request.account, [&] { return requestList(request, nodes, total); });
    if (code == 0) responseList(nodes, total, request.dirType, request.requestSeq, request.requestTag);
    return code;
}

qint64 ICloudBase::doRequestListPage(const H5fileListParam& request) {
    const qint64 code = answerWithList(request);
    if (code != 0)
        CLOUD_LOG(level::critical) << " requestList return failure, name = " << request.directoryName
                                   << ", cloudID = " << request.cloudID << ", directoryID = " << request.catalogID
                                   << ", dirType = " << request.dirType << ", err = " << code;
    return code;
}

// Unlike requestListPage2, this sends no failure event, so its caller has to handle the code.
// `folder` may be null, as it merely supplies a name for the log.
int ICloudBase::doRequestListPage(QSharedPointer<CloudFolder> folder, const H5fileListParam& request) {
    const qint64 code = answerWithList(request);
    if (code != 0)
        CLOUD_LOG(level::critical) << " requestList return failure(A), name = "
                                   << (folder ? folder->getname() : QString()) << ", sid = " << request.catalogID
                                   << ", err = " << code;
    return int(code);
}

qint64 ICloudBase::requestList(const H5fileListParam& request, QList<FilePtr>& nodes, int& total) {
    return manager().requestList(request, nodes, total);
}

int ICloudBase::doRquesListMember(const H5fileListParam& request) {
    QList<FilePtr> nodes;
    int total = 0;
    const qint64 code =
        pages::askFor(request.account, [&] { return manager().h5GetMemberList(request, nodes, total); });
    if (code == 0) responseList(nodes, total, request.dirType, request.requestSeq, request.requestTag);
    return int(code);
}

void ICloudBase::responseList(QList<FilePtr>& nodes, int total, int dirType, int number, QString text) {
    pages::answerListing(text, number, dirType, {nodes, total, {}});
}
void ICloudBase::responseFail(int error, int dirType, int number, QString text) {
    pages::answerListing(text, number, dirType, {}, error);
}

// Returns a downloaded file's path at the service: ids and names of the folders above it, and of the file itself.
int ICloudBase::h5GetServerFolders(int fileId, int kind, QJsonValue& result) {
    constexpr int ClassicNode = 1, NoLocalFile = 508;
    // Other kinds also give 0 but leave `result` untouched, so 0 alone doesn't prove that a path
    // was written.
    if (kind != ClassicNode) return 0;
    const auto file = tree().at(fileId);
    if (!file) return REFUSED(1) << " cache not found, fileID = " << fileId;
    if (!QFileInfo::exists(file->getlocalPath())) return NoLocalFile;
    // The arrays start with the file, and each folder above is put in front. For file c in folder
    // b in folder a, the names grow from [c] to [b, c] to [a, b, c], and both arrays keep the same
    // order.
    QJsonArray sids{file->getsid()}, names{file->getname()};
    tree().foreachParent(file->realDownloadId, [&](int id) {
        const auto folder = tree().at(id);
        // Ends the climb at the account, which isn't part of the path. A node that can't be found
        // ends it too; the path then starts below the gap, and the result is still 0.
        if (!folder || folder->type == AccountNode) return true;
        sids.prepend(folder->getsid());
        names.prepend(folder->getname());
        return false;
    });
    result = QJsonObject{{"cloudType", file->businessType.loadAcquire()}, {"pids", sids}, {"pnames", names}};
    return 0;
}

// ---- the folder that the tree view shows ----

void ICloudBase::refreshAnyDir(const QSharedPointer<CloudFolder>& folder) {
    if (folder->type == AccountNode)
        refreshAccountDir(folder);
    else
        refreshDir(folder);
}

void ICloudBase::sync(int dirId, bool force) {
    // NoNode stands for the folder that is shown at present.
    const auto folder = tree().getCloudFolderById(dirId == Tree::NoNode ? m_currentDir.load() : dirId);
    if (!folder) return;
    force ? forceRefresh(folder) : refreshAnyDir(folder);
}

void ICloudBase::setCurrentDir(int dirId) {
    // exchange() returns the previous folder, so the hook is told of real changes alone. The rest
    // runs even for the same folder, which lets opening it again refresh it when it is due.
    if (m_currentDir.exchange(dirId) != dirId) currentIDBuryingPointe(dirId);
    manager().setCurrentDir(dirId);
    const auto folder = tree().getCloudFolderById(dirId);
    if (!folder) return;
    if (folder->type == TransferListNode) ResetListUI(41, 7);
    // m_currentDir has to be set before this. If the account must be listed first,
    // listAccountInBackground reads m_currentDir afterwards to begin the folder that had to wait.
    refreshAnyDir(folder);
    ResetCloudListUI();
}

// A folder that was never listed shows its account's status, because the account has to be listed first.
int ICloudBase::getDirStatus(int id) {
    const auto node = tree().at(id);
    if (!node) return 0;
    // Files and accounts always give their own status, even 0. An unlisted folder below an account
    // with status 11 gives 11.
    const bool isListed = node->status != 0 || node->type == AccountNode || !node.dynamicCast<CloudFolder>();
    const auto account = isListed ? nullptr : tree().getAccountFolder(id);
    return account ? account->status : node->status;
}

QList<int> ICloudBase::absolutePath(int id) {
    QList<int> path;
    if (id != Tree::NoNode) path.append(id);
    // The nearest parent comes first in parentList(), so putting each one in front gives a path
    // from the root down. With root 1, [1, 5, 9] becomes [5, 9] below, while the root alone stays
    // [1].
    for (const int above : tree().parentList(id)) path.prepend(above);
    if (path.size() > 1) path.removeFirst();  // the root isn't shown
    return path;
}

// ---- the user whose pages are shown ----

void ICloudBase::h5SetCurrentUserId(int userId) {
    showPageOf(userId);
    AccountManager::instance()->setCurrentUserID(userId);
}

int ICloudBase::onH5MailAccIdToCloudAccId(int& id) {
    awaitLists();  // until the lists are loaded, the tree may lack the account
    if (manager().onH5MailAccIdToCloudAccId(id) == 0) return 0;
    // If the local disk was full at the login, the tree may lack this account. It is added now.
    QVector<int> made;
    // The conversion is tried once more, and just if the accounts could be refreshed; otherwise
    // the result is -1.
    return tree().refreshAccount(made) == 0 ? manager().onH5MailAccIdToCloudAccId(id) : -1;
}

int ICloudBase::onH5CloudAccIdToMailAccId(int& id) {
    const auto node = tree().at(id);
    const QString name = node ? node->getname() : QString();
    const QVector<MailAccount> accounts = MailAccount::all();
    // The search runs from the back, so if several accounts share a name, the last one wins. The
    // test of `node` stops a missing node, whose name is empty here, from matching an account
    // without a name.
    const auto last = std::find_if(accounts.rbegin(), accounts.rend(),
                                   [&](const MailAccount& account) { return node && account.account == name; });
    if (last == accounts.rend())
        return REFUSED(1) << " id convert failure.  accId = " << id << ", name = " << AccountDesensitization(name);
    // `id` is overwritten on success alone, so after a refusal the caller still holds the node's
    // id.
    id = last->id;
    return 0;
}
