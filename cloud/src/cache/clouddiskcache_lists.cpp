/*
 * Builds the lists of transfers that are shown to the user, as ids or as lsids. Whole lists filter
 * all tasks of the book by account and status. The newer lists show either the tasks at the top or
 * those below one folder, and an id of -1 or an empty lsid selects the top. Pages work likewise,
 * but the first page of a folder can also come from the task table if the book has nothing below
 * that folder.
 */
#include <algorithm>
#include <limits>

#include <QElapsedTimer>

#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/pagerank.h"
#include "cache/taskkeys.h"

namespace {

using FilePtr = CloudFileBasePtr;

bool isOneOf(int status, std::initializer_list<int> all) {
    return std::find(all.begin(), all.end(), status) != all.end();
}
bool isFolder(const CloudFileBase& task) { return task.nodeType == NodeFolder; }

// ---- which tasks a list shows ----

CloudDiskCache::Filter shownChildren(const CloudDiskCache& cache, bool isUpload) {
    // The filter keeps a reference to the cache, so it mustn't outlive it. The parent is looked up
    // only for a failed child. A child without an error, or one whose parent isn't in the book, is
    // therefore shown unless its rank is Hidden.
    return [&cache, isUpload](const FilePtr& child) {
        if (child->operType != (isUpload ? OperUpload : OperDownload)) return false;
        if (pages::rankOf(*child, isFolder(*child)) == pages::Hidden) return false;
        const FilePtr parent = child->error ? cache.at(child->getplsid()) : nullptr;
        return !parent || !pages::hidesFailed(*parent, parent->getsourceLsid().isEmpty());
    };
}

template <class Keep>
TaskBook::Tasks only(const TaskBook::Tasks& tasks, int accountId, Keep keep) {
    return filtered(tasks, [&](const FilePtr& task) { return task->accountId == accountId && keep(task); });
}

}  // namespace

// ---- whole lists ----

QVector<int> CloudDiskCache::uploadList(int accountId, bool, bool skipErrored) const {
    return idsOf(only(m_book.all(), accountId, [skipErrored](const FilePtr& task) {
        if (task->operType != OperUpload || (skipErrored && task->error)) return false;
        // A running folder whose stage is already STAGE_DONE is left out, while a running file is
        // listed at any stage.
        if (task->status == STATUS_UP_RUN) return !isFolder(*task) || task->status2 != STAGE_DONE;
        return isOneOf(task->status, {STATUS_UP_PAUSE, STATUS_UP_WAIT});
    }));
}

QVector<int> CloudDiskCache::downloadList(int accountId) const {
    return idsOf(only(m_book.all(), accountId,
                      [](const FilePtr& task) { return pages::isOpenDownload(*task, isFolder(*task)); }));
}

// Takes only files that ended with success. finishListClear() also takes folders, and every status
// that isOver() accepts.
QVector<int> CloudDiskCache::finishList(int accountId) const {
    return idsOf(only(m_book.all(), accountId, [](const FilePtr& task) {
        return !isFolder(*task) && isOneOf(task->status, {STATUS_UP_FINISH, STATUS_DOWN_FINISH});
    }));
}

QVector<int> CloudDiskCache::finishListClear(int accountId) const {
    return idsOf(only(m_book.all(), accountId, [](const FilePtr& task) { return task::isOver(task->status); }));
}

// Deletes nothing. It returns true if no task of the account has one of these three statuses.
bool CloudDiskCache::delDirNode(int accountId) const {
    return only(m_book.all(), accountId,
                [](const FilePtr& task) {
                    return isOneOf(task->status, {STATUS_UP_RUN, STATUS_UP_PAUSE, STATUS_DOWN_WAIT});
                })
        .isEmpty();
}

// Copies the id, lsid and status of the known download into the caller's task, which stays a
// separate object. The pid isn't compared, so a download of the same name and sid into another
// folder counts too.
bool CloudDiskCache::isInDowning(QSharedPointer<CloudFileBase> task) const {
    if (!task) return false;
    for (const FilePtr& known : m_book.downloadsOf(task->getname(), task->getsid())) {
        if (known->accountId != task->accountId || !isOneOf(known->status, {STATUS_DOWN_RUN, STATUS_DOWN_PAUSE}))
            continue;
        task->id = known->id.loadAcquire();
        task->setlsid(known->getlsid());
        task->status = known->status.loadAcquire();
        return true;
    }
    return false;
}

// ---- tasks at the top, or those below a folder ----

static TaskBook::Tasks shownRoots(const TaskBook& book, int accountId, Direction direction) {
    // A page from 0 with the largest possible count is the whole list, so the total isn't needed.
    int total = 0;
    return book.topPage(accountId, direction, 0, std::numeric_limits<int>::max(), total);
}

QVector<int> CloudDiskCache::uploadListNew(int accountId, int parentId) const {
    if (parentId == -1) return idsOf(shownRoots(m_book, accountId, Direction::Up));
    return getChildsById(accountId, parentId, true, shownChildren(*this, true));
}
QVector<QString> CloudDiskCache::uploadListNew(int accountId, const QString& parentLsid) const {
    if (parentLsid.isEmpty()) return lsidsOf(shownRoots(m_book, accountId, Direction::Up));
    return getChildsByLsid(parentLsid, true, shownChildren(*this, true)).toVector();
}
QVector<int> CloudDiskCache::downloadListNew(int accountId, int parentId) const {
    if (parentId == -1) return idsOf(shownRoots(m_book, accountId, Direction::Down));
    return getChildsById(accountId, parentId, true, shownChildren(*this, false));
}
QVector<QString> CloudDiskCache::downloadListNew(int accountId, const QString& parentLsid) const {
    if (parentLsid.isEmpty()) return lsidsOf(shownRoots(m_book, accountId, Direction::Down));
    return getChildsByLsid(parentLsid, true, shownChildren(*this, false)).toVector();
}

// Returns what the list of finished transfers shows, ordered by lsid: the tasks in this top folder, or those at the top
// if `root` is empty.
static TaskBook::Tasks finishedBelow(const TaskBook& book, int accountId, const QString& root) {
    const auto isMeant = [&root](const FilePtr& task) {
        // The folder pointer is null for a file. The temporary shared pointer behind it lives
        // until isInFinishList() has returned. Comparing sourceLsid with root keeps only the tasks
        // that belong to this top folder.
        return pages::isInFinishList(*task, task.dynamicCast<CloudFolder>().data()) && task->getsourceLsid() == root;
    };
    int total = 0;
    const TaskBook::Tasks tasks = root.isEmpty() ? book.endedPage(accountId, 0, std::numeric_limits<int>::max(), total)
                                                 : only(book.below(root, true), accountId, isMeant);
    // The map sorts by lsid. As an lsid from newTaskLsid() begins with its time in a fixed width,
    // tasks made earlier come first.
    QMap<QString, FilePtr> sorted;
    for (const FilePtr& task : tasks) sorted[task->getlsid()] = task;
    return sorted.values().toVector();
}

QVector<int> CloudDiskCache::finishListNew(int accountId, int parentId) const {
    const QString root = parentId == -1 ? QString() : lsidById(parentId);
    // An id that isn't in the book has an empty lsid. Without this check, finishedBelow() would
    // take that for the top and return the wrong list.
    if (parentId != -1 && root.isEmpty()) return {};
    return idsOf(finishedBelow(m_book, accountId, root));
}
QVector<QString> CloudDiskCache::finishListNew(int accountId, const QString& parentLsid) const {
    return lsidsOf(finishedBelow(m_book, accountId, parentLsid));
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
    // Set before the checks, so that the caller reads 0 and no old value whenever the page is
    // refused.
    total = 0;
    if (rootLsid.isEmpty())
        return lsidsOf(m_book.topPage(accountId, isUpload ? Direction::Up : Direction::Down,
                                      std::max(startIndex - 1, 0), count, total));
    const auto root = getCloudFolderByLsid(rootLsid);
    if (startIndex < 1 || count < 1 || !root || root->accountId != accountId) return {};
    if (root->operType != (isUpload ? OperUpload : OperDownload)) return {};
    const QVector<QString> page = m_book.page(rootLsid, startIndex - 1, count, total);
    // An empty page can be the right answer, for example if the folder has 30 tasks and the list
    // shows none of them. Only if the book has no tasks at all below the folder is the table
    // asked, and only for the first page.
    const bool isKnown = total || m_book.sumsBelow(rootLsid).tasks;
    return startIndex != 1 || isKnown ? page : firstPageFromRows(*root, count, isUpload, total);
}

// Reads the first page of a top folder's files from the table, if the book has no tasks below this folder.
QVector<QString> CloudDiskCache::firstPageFromRows(const CloudFolder& root, int count, bool isUpload, int& total) {
    // A folder that is over can still have open files below it if it ended partly or failed. All
    // other folders that are over, and folders that aren't at the top, get an empty page without a
    // query.
    const bool isOpen = !task::isOver(root.status) || root.status2 == STAGE_PARTLY || root.status2 == STAGE_FAILED;
    if (!root.getsourceLsid().isEmpty() || !isOpen) return {};
    QElapsedTimer timer;
    timer.start();
    int known = 0;
    QVector<QString> page;
    for (const FilePtr& row : CloudDiskDb::instance()->getTransferChildrenPageBySourceLsid(
             root.accountId, root.getlsid(), isUpload, count, known)) {
        // The task in the book is newer than its row, so its status decides. A row whose task is
        // unknown is added to the book, and the next call then finds the folder's tasks there.
        const FilePtr task = at(row->getlsid());
        if (isDeleted(row->id) || (task && task::isOver(task->status))) continue;  // its row is outdated
        if (!task && !addCache(row)) continue;
        // Rows beyond the count still enter the book, but not this page.
        if (page.size() < count) page.append(row->getlsid());
    }
    // If every row was dropped, the number from the table would promise files that the page can't
    // show.
    total = page.isEmpty() ? 0 : known;
    CLOUD_LOG(level::warning) << (page.isEmpty() ? " db first page fallback empty." : " db first page fallback hit.")
                              << " userId = " << root.accountId << " uploadType = " << isUpload
                              << " plsid = " << root.getlsid() << " totalRecord = " << known
                              << " rows = " << page.size() << " elapsed = " << timer.elapsed();
    return page;
}
