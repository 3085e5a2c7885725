// The classic tree for a tree view of the host, and how its folders are refreshed.
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/errorcodemanagement.h"
#include "base/text/redact.h"
#include "classictree.h"
#include "db/treenodes.h"
#include "facade/icloudbase.h"
#include "treenames.h"

using classic::manager;
using classic::tree;

namespace {

enum FolderStatus { NotListed = 0, Refreshing = 11, Refreshed = 12, NotRefreshed = 13 };
constexpr int ListingSeconds = 600;
constexpr int AccountRefresh = 12;  // the host's number for the refresh of an account

QString nameForLog(const CloudFolder& folder) {
    return folder.type == AccountNode ? AccountDesensitization(folder.getname()) : folder.getname();
}

// Returns true if the folder is due to be listed, and marks it as being listed. Then the caller has to list it.
bool takeRefresh(CloudFolder& folder) {
    const int status = folder.status;
    const bool isDue =
        status == NotListed || status == NotRefreshed || (status == Refreshed && folder.isInvalid(ListingSeconds));
    if (isDue && folder.status.testAndSetOrdered(status, Refreshing)) return true;
    if (status != Refreshing && status != Refreshed)
        CLOUD_LOG(level::critical) << " Status of folder may be error.  status = " << status
                                   << ", name = " << nameForLog(folder);
    return false;
}

// The host shows one progress message for all refreshes of an account that overlap.
int tellRefreshBegins(const QSharedPointer<CloudAccount>& account) {
    if (!account) return 1;
    if (account->runningRefreshCount.fetchAndAddOrdered(1) != 0) return 0;
    account->refreshWorkId = NewWorkUI(account->getname(), AccountRefresh, account->id,
                                       QObject::tr("Cloud synchronizing, please wait for a moment..."));
    return 0;
}

void tellRefreshEnds(const QSharedPointer<CloudAccount>& account, int error) {
    if (!account || account->runningRefreshCount.fetchAndAddOrdered(-1) != 1) return;
    const int work = account->refreshWorkId.fetchAndStoreOrdered(-1);
    if (work == -1) return;
    if (error == 0) {
        UpdateWorkUI(work, QObject::tr("Cloud synchronizing successful."), 0, 0);
        return;
    }
    const QString problem = CloudErrorDescription(error, ErrOpNone, NodeFile);
    UpdateWorkUI(work, QObject::tr("Cloud synchronizing failure:") + ' ' + problem, 2, error);
}

}  // namespace

// ---- the tree ----

int ICloudBase::childNumber(int id) const {
    const auto folder = tree().getCloudFolderById(id);
    return !folder || folder->type == TransferListNode || folder->type == DriveNode ? 0 : tree().childNumber(id);
}
int ICloudBase::childAt(int id, int row) const { return tree().childAt(id, row); }
int ICloudBase::parent(int id) const { return tree().parent(id); }
int ICloudBase::index(int id) const { return tree().index(id); }
QString ICloudBase::name(int id) const { return tree().name(id); }

int ICloudBase::fileNumber(int id) {
    fileAccountIdReplace(id);
    return tree().fileNumber(id);
}
int ICloudBase::fileIndex(int id) { return tree().fileIndex(id); }
ICloudBase::FilePtr ICloudBase::at(int id) { return tree().at(id); }
int ICloudBase::accountId(int id) { return tree().accountId(id); }

int ICloudBase::getDefaultDir() {
    const int account = tree().accountId(m_currentDir);
    return account == NoNode ? int(NoNode) : tree().find(account, DriveNode, false);
}

bool ICloudBase::isAccessDir(int id) {
    const auto folder = tree().getCloudFolderById(id);
    return folder && folder->type == ServerFolderNode;
}

void ICloudBase::fileAccountIdReplace(int& id) {
    const auto folder = tree().getCloudFolderById(id);
    if (!folder || folder->type != AccountNode) return;
    const int drive = tree().find(id, DriveNode, false);
    if (drive != NoNode) id = drive;
}

QString ICloudBase::defaultNewFolderName(int parentId) { return freeFolderName(tree(), parentId); }

bool ICloudBase::dirExists(const QString& name, int parentId) {
    return tree().findIf(parentId, false, [&](int id) {
        const auto folder = tree().getCloudFolderById(id);
        return folder && folder->getname() == name;
    }) != NoNode;
}
bool ICloudBase::fileExists(const QString& name, int parentId) {
    return tree().findIf(parentId, false, [&](int id) {
        const auto file = tree().getCloudFileById(id);
        return file && file->getname() == name;
    }) != NoNode;
}

// ---- refreshing folders ----

// The service can't list an account. The root of its personal disk is listed instead.
void ICloudBase::refreshAccountDir(QSharedPointer<CloudFolder> account) {
    if (!account || account->type != AccountNode) {
        CLOUD_LOG(level::critical) << " refreshAccountDir is called but parameter to input has error.";
        return;
    }
    if (takeRefresh(*account)) listAccountInBackground(account);
}

void ICloudBase::listAccountInBackground(const QSharedPointer<CloudFolder>& account) {
    inBackground([this, account] {
        int listed = account->id;
        fileAccountIdReplace(listed);
        const int code = refreshNow(listed);
        if (code == 0) {
            ResetCloudListUI();
            RefreshCloudFolderUI();
        } else {
            CLOUD_LOG(level::critical) << " AccountDir refresh failure ., name = " << nameForLog(*account);
        }
        // The user may have opened a folder that had to wait until the account was listed. Begin to list this folder
        // before the account becomes Refreshed. Otherwise the folder would seem listed, too, because getDirStatus()
        // returns the account's status for unlisted folders.
        const auto shown = code == 0 ? tree().getCloudFolderById(m_currentDir) : nullptr;
        const bool hasWaited = shown && shown->status == NotListed && tree().accountId(shown->id) == account->id;
        if (hasWaited && takeRefresh(*shown)) listInBackground(shown);
        account->status = code == 0 ? Refreshed : NotRefreshed;
        ObjectEventUI(AccountRefresh, NoNode, code == 0 ? 0 : 2, code, true);
    });
}

void ICloudBase::refreshDir(QSharedPointer<CloudFolder> folder) {
    if (!folder || folder->type == AccountNode) {
        CLOUD_LOG(level::critical) << " refreshDir is called but parameter to input has error.";
        return;
    }
    const auto account = tree().getCloudFolderById(tree().accountId(folder->id));
    if (!account) {
        CLOUD_LOG(level::critical) << " Node of account was got failure. folder name = " << folder->getname();
        return;
    }
    const bool isFirst = folder->status == NotListed && account->status != Refreshed;
    const bool isUnknown = account->status == Refreshed && folder->type == DriveNode && folder->getsid().isEmpty();
    if (isFirst || isUnknown) {
        CLOUD_LOG(level::info) << " Status of account is error. name = " << nameForLog(*account)
                               << ", status = " << account->status << ", sid = " << folder->getsid();
        refreshAccountDir(account);
        return;
    }
    if (takeRefresh(*folder)) listInBackground(folder);
}

// Lists the folder even if that was just done. If a listing is under way, another one begins: the first may have missed
// the change that the caller wants to see.
void ICloudBase::forceRefresh(const QSharedPointer<CloudFolder>& folder) {
    const auto account = tree().getCloudFolderById(tree().accountId(folder->id));
    const bool isKnown = folder != account && !folder->getsid().isEmpty();
    const bool canBeListed = (isKnown && folder->type == ServerFolderNode) || (account && account->status == Refreshed);
    if (folder != account && canBeListed && (isKnown || folder->type != DriveNode)) {
        folder->status = Refreshing;
        listInBackground(folder);
    } else if (account) {
        folder->status = NotListed;
        account->status = Refreshing;
        listAccountInBackground(account);
    }
}

void ICloudBase::listInBackground(const QSharedPointer<CloudFolder>& folder) {
    inBackground([this, folder] {
        const int code = refreshNow(folder->id);
        folder->status = code == 0 ? Refreshed : NotRefreshed;
        if (code == 0) ResetCloudListUI();
    });
}

// The account may leave the tree during the refresh. `account` keeps its record, so that the host is still told when
// the refresh ends.
int ICloudBase::refreshNow(int id) {
    const auto account = tree().getAccountFolder(id);
    tellRefreshBegins(account);
    const int code = int(manager().refreshDirInfo(id));
    tellRefreshEnds(account, code);
    checkError(id, code);
    return code;
}

int ICloudBase::refreshStartNotify(int id) { return tellRefreshBegins(tree().getAccountFolder(id)); }
void ICloudBase::refreshStopNotify(int id, int error) { tellRefreshEnds(tree().getAccountFolder(id), error); }
