#include <algorithm>
#include <array>

#include <QElapsedTimer>

#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "idleuploads.h"

namespace {

using FilePtr = CloudFileBasePtr;

bool isOneOf(int status, std::initializer_list<int> all) { return std::find(all.begin(), all.end(), status) != all.end(); }
bool isFolder(const CloudFileBase& task) { return task.nodeType == NodeFolder; }

bool isActiveUpload(const CloudFileBase& task) {
    return task.operType == OperUpload && isOneOf(task.status, {STATUS_UP_RUN, STATUS_UP_PAUSE, STATUS_UP_WAIT, STATUS_UP_PAUSING});
}
bool isActiveDownload(const CloudFileBase& task) {
    return task.operType == OperDownload &&
           isOneOf(task.status, {STATUS_DOWN_RUN, STATUS_DOWN_WAIT, STATUS_DOWN_PAUSE, STATUS_DOWN_PAUSING});
}

// ---- what the finish list shows ----

bool isFinishedRootEntry(const CloudFolder& folder) {
    return folder.getsourceLsid().isEmpty() && folder.status2 == STAGE_PARTLY && folder.scanFinished == 1 &&
           folder.showInFinishList == 1;
}
bool hasDoneChildren(const CloudFolder& folder) {
    return folder.totalChildCount > 0 && (folder.finishedChildCount > 0 || folder.errorChildCount > 0);
}

bool isUploadFinishCandidate(const FilePtr& task) {
    if (task->status == STATUS_UP_FINISH) return true;
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return false;
    const bool isStoppedWithData = folder->status == STATUS_UP_STOP && folder->status2 == STAGE_PARTLY && folder->currentSize > 0;
    const bool isComplete = folder->scanFinished == 1 && !folder->getsid().isEmpty() && folder->totalChildCount > 0 &&
                            folder->finishedChildCount == folder->totalChildCount && !folder->errorChildCount;
    return isStoppedWithData || isComplete || isFinishedRootEntry(*folder) || isFolderDoneWithErrors(task);
}

bool isDownloadFinishCandidate(const FilePtr& task) {
    if (task->status == STATUS_DOWN_FINISH) return true;
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return false;
    const bool isOpen = folder->operType == OperDownload && folder->status != STATUS_DOWN_STOP && folder->totalChildCount > 0 &&
                        (folder->finishedChildCount < folder->totalChildCount || folder->errorChildCount > 0 ||
                         folder->status2 == STAGE_PARTLY || folder->status2 == STAGE_FAILED);
    return !isOpen && isFinishedRootEntry(*folder);
}

bool isInFinishList(const FilePtr& task) {
    if (task->businessType == 4) return false;  // the safe box's tasks never show there
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return isOneOf(task->status, {STATUS_UP_FINISH, STATUS_DOWN_FINISH});
    if (task->operType == OperUpload) return isUploadFinishCandidate(task) || hasDoneChildren(*folder);
    if (task->operType == OperDownload) return isDownloadFinishCandidate(task) || hasDoneChildren(*folder);
    return isOneOf(task->status2, {STAGE_DONE, STAGE_PARTLY}) && task->showInFinishList == 1;
}

// ---- children in the lists ----

// A folder that failed stands for its files; in uploads only the one at the top does.
bool isChildShown(const CloudFileBase& child, const CloudFileBase* parent, bool isUpload) {
    const bool isHidden = parent && parent->error && (!isUpload || parent->getsourceLsid().isEmpty());
    if (child.error && isHidden) return false;
    if (!isFolder(child)) return isUpload ? isActiveUpload(child) : isActiveDownload(child);
    if (child.operType != (isUpload ? OperUpload : OperDownload) || !child.error) return false;
    return isUpload ? child.status != STATUS_UP_STOP : !isOneOf(child.status, {STATUS_DOWN_STOP, STATUS_DOWN_FINISH});
}

CloudDiskCache::Filter shownChildren(const CloudDiskCache& cache, bool isUpload) {
    return [&cache, isUpload](const FilePtr& child) {
        return isChildShown(*child, cache.at(child->getplsid()).data(), isUpload);
    };
}

constexpr size_t RankCount = 6;
size_t rankOf(const CloudFileBase& child, bool isUpload) {
    if (!isUpload && child.status == STATUS_DOWN_RUN) return child.status2 == STAGE_PLACING ? 0 : 1;
    switch (child.status) {
        case STATUS_UP_RUN: return isUpload ? 0 : 5;
        case STATUS_UP_WAIT: return isUpload ? 1 : 5;
        case STATUS_UP_PAUSING: return isUpload ? 2 : 5;
        case STATUS_UP_PAUSE: return isUpload ? 3 : 5;
        case STATUS_DOWN_WAIT: return isUpload ? 5 : 2;
        case STATUS_DOWN_PAUSING: return isUpload ? 5 : 3;
        case STATUS_DOWN_PAUSE: return isUpload ? 5 : 4;
        default: return 5;
    }
}

template <class Keep>
QVector<int> idsOf(const TaskBook::Tasks& tasks, int accountId, Keep keep) {
    QVector<int> ids;
    for (const FilePtr& task : tasks)
        if (task->accountId == accountId && keep(task)) ids.append(task->id);
    return ids;
}
template <class Keep>
QVector<QString> lsidsOf(const TaskBook::Tasks& tasks, int accountId, Keep keep) {
    QVector<QString> lsids;
    for (const FilePtr& task : tasks)
        if (task->accountId == accountId && keep(task)) lsids.append(task->getlsid());
    return lsids;
}

bool isRootUploadShown(const FilePtr& task) { return isActiveUpload(*task); }
bool isRootDownloadShown(const FilePtr& task) { return isActiveDownload(*task) && !isDownloadFinishCandidate(task); }

}  // namespace

// ---- whole lists ----

QVector<int> CloudDiskCache::uploadList(int accountId, bool, bool skipErrored) const {
    return idsOf(m_book.all(), accountId, [skipErrored](const FilePtr& task) {
        if (task->operType != OperUpload || (skipErrored && task->error)) return false;
        if (task->status == STATUS_UP_RUN) return !isFolder(*task) || task->status2 != STAGE_DONE;
        return isOneOf(task->status, {STATUS_UP_PAUSE, STATUS_UP_WAIT});
    });
}

QVector<int> CloudDiskCache::downloadList(int accountId) const {
    return idsOf(m_book.all(), accountId, [](const FilePtr& task) {
        if (task->operType != OperDownload) return false;
        if (task->status == STATUS_DOWN_RUN) return !isFolder(*task) || task->status2 != STAGE_DONE;
        return isOneOf(task->status, {STATUS_DOWN_PAUSE, STATUS_DOWN_WAIT});
    });
}

int CloudDiskCache::downloadNumber() const { return downloadList(accountId()).size(); }

QVector<int> CloudDiskCache::finishList(int accountId) const {
    return idsOf(m_book.all(), accountId, [](const FilePtr& task) {
        return !isFolder(*task) && isOneOf(task->status, {STATUS_UP_FINISH, STATUS_DOWN_FINISH});
    });
}

QVector<int> CloudDiskCache::finishListClear(int accountId) const {
    return idsOf(m_book.all(), accountId, [](const FilePtr& task) { return task::isOver(task->status); });
}

bool CloudDiskCache::delDirNode(int accountId) const {
    return idsOf(m_book.all(), accountId, [](const FilePtr& task) {
               return isOneOf(task->status, {STATUS_UP_RUN, STATUS_UP_PAUSE, STATUS_DOWN_WAIT});
           }).isEmpty();
}

bool CloudDiskCache::isInDowning(QSharedPointer<CloudFileBase> task) const {
    if (!task) return false;
    const QString sid = task->getsid(), name = task->getname();
    for (const FilePtr& known : m_book.all()) {
        if (known->operType != OperDownload || known->accountId != task->accountId ||
            !isOneOf(known->status, {STATUS_DOWN_RUN, STATUS_DOWN_PAUSE}) || known->getsid() != sid ||
            known->getname() != name)
            continue;
        task->id = known->id.loadAcquire();
        task->setlsid(known->getlsid());
        task->status = known->status.loadAcquire();
        return true;
    }
    return false;
}

int CloudDiskCache::activeUploadFileCountForLimit(int accountId) const {
    QSet<QString> roots;
    const TaskBook::Tasks tasks = m_book.all();
    for (const FilePtr& task : tasks)
        if (task->accountId == accountId && task->getsourceLsid().isEmpty() && isActiveUpload(*task))
            roots.insert(task->getlsid());
    if (roots.isEmpty()) return 0;
    return int(std::count_if(tasks.begin(), tasks.end(), [&](const FilePtr& task) {
        if (isFolder(*task) || task->accountId != accountId || task->operType != OperUpload || task->error ||
            !isOneOf(task->status, {STATUS_UP_RUN, STATUS_UP_WAIT, STATUS_UP_PAUSE}))
            return false;
        const QString root = task->getsourceLsid();
        return roots.contains(root.isEmpty() ? task->getlsid() : root);
    }));
}

// ---- roots, or what lies below one ----

QVector<int> CloudDiskCache::uploadListNew(int accountId, int parentId) const {
    if (parentId == -1) return idsOf(m_book.roots(Direction::Up), accountId, isRootUploadShown);
    return getChildsById(accountId, parentId, true, shownChildren(*this, true));
}
QVector<QString> CloudDiskCache::uploadListNew(int accountId, const QString& parentLsid) const {
    if (parentLsid.isEmpty()) return lsidsOf(m_book.roots(Direction::Up), accountId, isRootUploadShown);
    return getChildsByLsid(parentLsid, true, shownChildren(*this, true)).toVector();
}
QVector<int> CloudDiskCache::downloadListNew(int accountId, int parentId) const {
    if (parentId == -1) return idsOf(m_book.roots(Direction::Down), accountId, isRootDownloadShown);
    return getChildsById(accountId, parentId, true, shownChildren(*this, false));
}
QVector<QString> CloudDiskCache::downloadListNew(int accountId, const QString& parentLsid) const {
    if (parentLsid.isEmpty()) return lsidsOf(m_book.roots(Direction::Down), accountId, isRootDownloadShown);
    return getChildsByLsid(parentLsid, true, shownChildren(*this, false)).toVector();
}

QVector<int> CloudDiskCache::finishListNew(int accountId, int parentId) const {
    const QString root = parentId == -1 ? QString() : lsidById(parentId);
    if (parentId != -1 && root.isEmpty()) return {};
    return idsOf(m_book.all(), accountId,
                 [&](const FilePtr& task) { return task->getsourceLsid() == root && isInFinishList(task); });
}
QVector<QString> CloudDiskCache::finishListNew(int accountId, const QString& parentLsid) const {
    return lsidsOf(m_book.all(), accountId,
                   [&](const FilePtr& task) { return task->getsourceLsid() == parentLsid && isInFinishList(task); });
}

// ---- pages ----

QVector<QString> CloudDiskCache::uploadListPageNew(int accountId, const QString& rootLsid, int startIndex, int count,
                                                   int& total) {
    return transferListPage(accountId, rootLsid, startIndex, count, true, total);
}
QVector<QString> CloudDiskCache::downloadListPageNew(int accountId, const QString& rootLsid, int startIndex, int count,
                                                     int& total) {
    return transferListPage(accountId, rootLsid, startIndex, count, false, total);
}

QVector<QString> CloudDiskCache::transferListPage(int accountId, const QString& rootLsid, int startIndex, int count,
                                                  bool isUpload, int& total) {
    total = 0;
    if (rootLsid.isEmpty()) {
        const QVector<QString> all = isUpload ? uploadListNew(accountId, rootLsid) : downloadListNew(accountId, rootLsid);
        total = all.size();
        return all.mid(std::max(startIndex - 1, 0), std::max(count, 0));
    }
    const auto root = getCloudFolderByLsid(rootLsid);
    if (startIndex < 1 || count < 1 || !root || root->accountId != accountId) return {};
    std::array<QVector<QString>, RankCount> ranks;
    QHash<QString, FilePtr> folders{{rootLsid, root}};
    for (const FilePtr& child : m_book.below(rootLsid, true)) {
        if (isFolder(*child)) folders[child->getlsid()] = child;
        if (isChildShown(*child, folders.value(child->getplsid()).data(), isUpload))
            ranks[rankOf(*child, isUpload)].append(child->getlsid());
    }
    QVector<QString> page;
    int skipped = startIndex - 1;
    for (const QVector<QString>& rank : ranks) {
        total += rank.size();
        page += rank.mid(skipped, count - page.size());
        skipped = std::max(skipped - rank.size(), 0);
    }
    return total || startIndex != 1 ? page : firstPageFromRows(*root, count, isUpload, total);
}

// For a root whose children aren't all here.
QVector<QString> CloudDiskCache::firstPageFromRows(const CloudFolder& root, int count, bool isUpload, int& total) {
    const bool isOpen = !task::isOver(root.status) || root.status2 == STAGE_PARTLY || root.status2 == STAGE_FAILED;
    if (!root.getsourceLsid().isEmpty() || root.operType != (isUpload ? OperUpload : OperDownload) || !isOpen) return {};
    QElapsedTimer timer;
    timer.start();
    int known = 0;
    QVector<QString> page;
    for (const FilePtr& row : CloudDiskDb::instance()->getTransferChildrenPageBySourceLsid(
             root.accountId, root.getlsid(), isUpload, count, known)) {
        const FilePtr task = at(row->getlsid());
        if (isDeleted(row->id) || (task && task::isOver(task->status))) continue;  // its row hasn't followed yet
        if (!task && !addCache(row)) continue;
        if (page.size() < count) page.append(row->getlsid());
    }
    total = page.isEmpty() ? 0 : known;
    CLOUD_LOG(level::warning) << (page.isEmpty() ? " db first page fallback empty." : " db first page fallback hit.")
                              << " userId = " << root.accountId << " uploadType = " << isUpload
                              << " plsid = " << root.getlsid() << " totalRecord = " << known << " rows = " << page.size()
                              << " elapsed = " << timer.elapsed();
    return page;
}
