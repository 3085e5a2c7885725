// What the classic façade tells the host's pages: counts, errors and changed folders.
#include "../pages/messages.h"
#include "../pages/pagenews.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "classictree.h"
#include "db/treenodes.h"
#include "facade/icloudbase.h"

using namespace classic;

// ---- messages ----

int ICloudBase::h5PushMessage(int messageType) { return pages::sendMessage(m_h5currentUserId, messageType); }

// PageNews merges messages that follow each other quickly.
int ICloudBase::h5PushTransferCount() {
    // The direct call is used without a current user because countsChanged() takes no user and
    // this method would report 0.
    if (m_h5currentUserId == -1) return h5PushMessage(pages::CountsChanged);  // sends nothing, but logs why
    m_news->countsChanged();
    return 0;
}

int ICloudBase::pushTransferListError(int code, int uploadingCount, int newAddCount) {
    return pages::sendTransferListError(pages::Dialect::Classic, code, uploadingCount, newAddCount);
}

// ---- folders whose listing has changed ----

static QString changedFolder(const QSharedPointer<CloudFileBase>& node) {
    // A folder gives its parent's id itself, with no lookup. A file needs the node named by
    // realDownloadId; if that isn't in the tree, the result is empty and pushChangedFolder returns
    // 1.
    if (node.dynamicCast<CloudFolder>()) return node->getpsid();
    auto target = tree().getCloudFolderById(node->realDownloadId);
    // Pages don't know a family's folder for files, only the family's folder above it.
    if (target && target->type == FamilyFilesNode) target = tree().getCloudFolderById(target->pid);
    return target ? target->getsid() : QString();
}

int ICloudBase::pushH5LoadCurrentPage(int id) {
    // Having no node is not an error: nothing is sent, and the result is 0.
    if (id == Tree::NoNode) return 0;
    return pushChangedFolder(tree().at(id), tree().accountId(id));
}

int ICloudBase::pushChangedFolder(const FilePtr& node, int account, bool isListedLater) {
    const QString folder = node ? changedFolder(node) : QString();
    if (folder.isEmpty() || account == Tree::NoNode) return 1;
    // Changes `account` in place from the id of a node to the id of a mail account, which is what
    // m_news gets below. If no mail account matches, nothing is sent, but the caller still gets 0.
    if (onH5CloudAccIdToMailAccId(account) != 0) return 0;
    if (isListedLater)
        m_news->listingWillChange(account, folder);
    else
        m_news->listingChanged(account, folder);
    return 0;
}

// ---- counts ----

QJsonObject ICloudBase::transferCounts(int userId, int type, bool withCompanions) {
    int account = userId;
    // The conversion overwrites `account` and has to come before the functions below, which copy
    // it. `userId` keeps the page's own id for countsOf.
    if (userId == -1 || onH5MailAccIdToCloudAccId(account) != 0) {
        CLOUD_LOG(level::critical) << " parameter is error.  userId = " << userId;
        return {};
    }
    // These are functions, so no list is fetched until countsOf calls one. They ask the tree
    // directly, because sorting wouldn't change a size.
    pages::Counts counts{[=] { return tree().uploadList(account).size(); },
                         [=] { return tree().downloadList(account).size(); },
                         [=] { return tree().finishList(account).size(); },
                         {},
                         {}};
    if (withCompanions) {
        counts.sync = [this] { return newSyncdiskListCount(); };
        counts.backup = [this] { return BackupdiskListCount(); };
    }
    const QJsonObject found = pages::countsOf(userId, type, counts);
    // Both callers take an empty object as failure and return 1, so a valid type must never give
    // one.
    if (found.isEmpty()) CLOUD_LOG(level::critical) << " unknow type,  type = " << type;
    return found;
}

int ICloudBase::onH5GetTransferCount(int userId, int type, QJsonValue& result) {
    const QJsonObject counts = transferCounts(userId, type, false);
    if (counts.isEmpty()) return 1;
    result = counts;
    return 0;
}

// On failure no answer is sent to the page; the caller has to act on the 1. `onH5GetTransferCount`
// differs by writing to `result` instead.
int ICloudBase::onH5GetTransferCountEx(int userId, int type, QJsonValue&, int number, QString text) {
    const QJsonObject counts = transferCounts(userId, type, true);
    if (counts.isEmpty()) return 1;
    pages::answer(text, number, counts);
    return 0;
}

int ICloudBase::newSyncdiskListCount() { return manager().getTransListCount(); }
int ICloudBase::BackupdiskListCount() { return manager().getBackupTransListCount(); }

// ---- accounts that the service has forbidden or frozen ----

void ICloudBase::checkError(int accountId, int errorCode) {
    // The id may be that of a folder below the account, as refreshNow passes the id it has just
    // listed.
    const auto account = tree().getAccountFolder(accountId);
    if (!account) return;
    if (errorCode == result::AccountForbidden || errorCode == result::AccountFrozen)
        account->currentStatus = 0;
    else if (errorCode != 0 || !account->currentStatus.testAndSetOrdered(0, 1))
        return;
    RefreshCloudFolderUI();
}

int ICloudBase::getCurrentStatus(int accountId) {
    const auto account = tree().getAccountFolder(accountId);
    // An unknown account gives 1, the same as an account in good standing.
    return account ? account->currentStatus.loadAcquire() : 1;
}
