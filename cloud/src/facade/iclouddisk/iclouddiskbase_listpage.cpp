/*
 * Answers a page's request for one part of the list of uploads, downloads or ended transfers.
 * h5transferListNew first collects the ids of the page, with those of the mounted drive merged in
 * or put after the disk's own. It then gathers the totals, has groupH5transferListResponseNew make
 * a row for each id, and packs both into one JSON object. The totals decide the speed text, the
 * percentage and whether "start all" and "pause all" are enabled, so the steps that correct them
 * must run in the order shown.
 */
#include <QJsonObject>
#include <limits>

#include "base/refused.h"
#include "cache/clouddiskcache.h"
#include "facade/iclouddiskbase.h"
#include "listedtasks.h"
#include "mount/cloudmountcache.h"
#include "net/businesstype.h"
#include "schedule/taskqueuemanager.h"

using namespace listedtasks;

namespace {

// The defaults describe a list in which nothing moves and neither button is enabled. They stay in
// force if a folder isn't found or belongs to another user.
struct Totals {
    qint64 speed = 0, remaining = 0, total = 0;
    bool idle = true, canStart = false, canPause = false;
};

// A task that is a file arrives here as a null pointer, because the cast to CloudFolder fails, and
// counts as having no children.
int counterOf(const CloudFolder* folder, QAtomicInt CloudFolderNumbers::*counter) {
    return folder ? (folder->*counter).loadAcquire() : 0;
}

// Sets the totals for a page that shows the contents of this folder.
void addFolder(Totals& totals, const FilePtr& task, int type, qint64 speed) {
    const Progress progress = progressOf(task);
    totals.total = progress.total;
    totals.remaining = progress.left();
    totals.speed = speed;
    const int status = task->status;
    const CloudFolder* const folder = dynamic_cast<const CloudFolder*>(&*task);
    const bool hasPaused = counterOf(folder, &CloudFolderNumbers::pausedChildCount) > 0;
    if (type == UploadList) {
        const bool hasUploading = counterOf(folder, &CloudFolderNumbers::uploadingChildCount) > 0;
        const bool isPausing = isUploadPausing(task);
        // An upload that is just pausing isn't idle, so its speed is still shown, but canPause
        // below is off for it, because it can't be paused a second time.
        totals.idle = !(isRunning(status) || isUploadInFlight(task) || hasUploading || isPausing);
        totals.canStart = holdsPausedUpload(task) || hasPaused;
        totals.canPause =
            !TaskQueueManager::instance()->isPauseUploadAll() && !isPausing && (isUploadPausable(task) || hasUploading);
    } else {
        const bool hasDownloading = counterOf(folder, &CloudFolderNumbers::downloadingChildCount) > 0;
        // A waiting download counts as idle and yet can be paused, so the page may offer "pause
        // all" without showing a speed.
        totals.idle = !(status == STATUS_DOWN_RUN || hasDownloading);
        totals.canStart = status == STATUS_DOWN_PAUSE || hasPaused;
        totals.canPause = status == STATUS_DOWN_RUN || status == STATUS_DOWN_WAIT || hasDownloading;
    }
}

// Merges the ended tasks of the disk and of the mounted drive, the newest first. Both books return them in this order.
QVector<QString> finishedPageOfBoth(int userId, int start, int count, int& total) {
    const TaskBook &ownBook = CloudDiskCache::instance()->book(), &mountedBook = CloudMountCache::instance()->book();
    // Limits count so that the sum can't overflow: with start = 10 and the largest int as count,
    // end becomes the largest int. A negative count gives an empty page.
    const int end = start + std::clamp(count, 0, std::numeric_limits<int>::max() - start);
    int mountedTotal = 0;
    const TaskBook::Tasks mounted = mountedBook.endedPage(userId, 0, end, mountedTotal);
    // Where a page begins in the merged list depends on how many mounted tasks come before it, so
    // both books are read from place 0. With start = 20 and count = 10, each gives up to 30 tasks,
    // and the merge passes over the first 20. If there are no mounted tasks, places 20 to 29 of
    // the disk's own book are enough.
    const int first = mounted.isEmpty() ? start : 0;
    const TaskBook::Tasks own = ownBook.endedPage(userId, first, end - first, total);
    total += mountedTotal;
    QVector<QString> ids;
    auto nextOwn = own.begin(), nextMounted = mounted.begin();
    for (int place = first; place < end && (nextOwn != own.end() || nextMounted != mounted.end()); ++place) {
        // At equal times the disk's own task comes first. A fixed rule is needed, since each page
        // repeats the merge from the beginning and must arrive at the same order.
        const bool isOwn =
            nextMounted == mounted.end() ||
            (nextOwn != own.end() && (*nextOwn)->gettaskStartTime() >= (*nextMounted)->gettaskStartTime());
        const FilePtr& task = isOwn ? *nextOwn++ : *nextMounted++;
        if (place >= start) ids.append(isOwn ? task->getlsid() : mountedListId(task->id));
    }
    return ids;
}

QVector<QString> finishedPage(int userId, const QString& lsid, int startIndex, int count, int& total) {
    // Set first, so that a refused folder reports 0 tasks along with its empty page.
    total = 0;
    if (lsid.isEmpty()) return finishedPageOfBoth(userId, startIndex - 1, count, total);
    const FilePtr folder = CloudDiskCache::instance()->at(lsid);
    // The list of ended transfers never shows files of the safe box.
    if (!folder || folder->accountId != userId || isSafeBoxSpace(folder->businessType)) return {};
    // The book counts from 0 and the page from 1. h5transferListNew raises a count of 0 only for
    // the top list, so for a folder it is done here.
    return CloudDiskCache::instance()->book().finishedPage(lsid, startIndex - 1, count == 0 ? 1 : count, total);
}

// Enables "start all" and "pause all" if there is an upload on this page that can be started or paused.
void addPage(Totals& totals, const QVector<QString>& ids) {
    const bool allPaused = TaskQueueManager::instance()->isPauseUploadAll();
    for (const QString& id : ids) {
        const FilePtr task = findListed(id).record;
        if (!task || task->operType != OperUpload) continue;
        // These flags are only ever switched on here, so what addFolder has found for the folder
        // itself is kept.
        totals.canStart |= holdsPausedUpload(task);
        const bool isWanted = isRunning(task->status) || task->status == STATUS_UP_WAIT || isUploadInFlight(task);
        totals.canPause |= isWanted && !allPaused && !isUploadPausing(task);
    }
}

QString percent(const Totals& totals) {
    // If more remains than the total, the result is 0 and not a negative number.
    const qint64 done = totals.total - std::min(totals.remaining, totals.total);
    if (totals.total <= 0 || done <= 0) return "0%";
    // The product is formed in double, because in qint64 it would overflow from about 922 TB on. 1
    // of 3 bytes gives 3333, shown as "33.33%".
    const qint64 hundredths = qint64(double(done) * 10000.0 / double(totals.total));  // rounded down
    QString text = QString::number(hundredths / 100);
    if (const qint64 fraction = hundredths % 100)
        text += '.' + (fraction % 10 ? QString("%1").arg(fraction, 2, 10, QChar('0')) : QString::number(fraction / 10));
    return text + '%';
}

// Returns whether the numbers have changed. Pages may ask several times a second, and only changes are worth a log
// line.
bool isNews(int list, const QVector<int>& numbers) {
    static QMutex mutex;
    // The map is never deleted, so no destructor takes it away from a late caller when the program
    // exits.
    static auto& last = *new QMap<int, QVector<int>>;
    const QMutexLocker lock(&mutex);
    // Stores the new numbers and compares them with the old ones in one step. The first call for a
    // list finds an empty vector and therefore counts as a change.
    return std::exchange(last[list], numbers) != numbers;
}

}  // namespace

int ICloudDiskBase::h5transferListNew(int userId, int type, const QString& lsid, int startIndex, int count,
                                      QJsonValue& result, int, QString, int) {
    if (type < UploadList || type > FinishedList)
        return REFUSED(-1) << " userId = " << userId << " type is error, type = " << type;
    // The lookups below need the id of the owner, while the reply must carry the id that the page
    // has sent.
    const int asked = std::exchange(userId, ownerOf(userId));
    startIndex = std::max(startIndex, 1);
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const bool isTop = lsid.isEmpty();
    if (isTop && count == 0) count = 1;
    int pageTotal = 0;
    QVector<QString> ids = type == FinishedList ? finishedPage(userId, lsid, startIndex, count, pageTotal)
                           : type == UploadList ? cache.uploadListPageNew(userId, lsid, startIndex, count, pageTotal)
                                                : cache.downloadListPageNew(userId, lsid, startIndex, count, pageTotal);
    if (isTop && type != FinishedList) {  // the mounted drive's tasks come after those of the disk
        int mounted = 0;
        // The offset is counted behind the disk's own tasks. With 12 of them, startIndex = 11 and
        // count = 5, two ids come from the disk and three from place 0 of the mounted drive. The
        // next page, startIndex = 16, goes on at place 15 - 12 = 3.
        for (const FilePtr& task : CloudMountCache::instance()->book().topPage(
                 userId, pages::directionOfList(type), std::max(startIndex - 1 - pageTotal, 0),
                 std::max(count - ids.size(), 0), mounted))
            ids.append(mountedListId(task->id));
        pageTotal += mounted;
    }

    Totals totals;
    if (isTop) {
        groupH5transferListGetAll(userId, type, totals.speed, totals.remaining, totals.total, totals.idle,
                                  totals.canStart, totals.canPause);
    } else if (const FilePtr folder = cache.at(lsid);
               folder && folder->accountId == userId && folder->operType == type) {
        QString text;
        qint64 speed = 0;
        calcuSpeed(folder, text, speed);
        addFolder(totals, folder, type, speed);
    }
    QJsonArray records;
    // Starts at 1 whatever startIndex is, because ids holds nothing but this page.
    groupH5transferListResponseNew(1, count, type, ids, records, 0);
    noteSpeed(type == UploadList, totals.speed, totals.remaining, totals.total);
    if (type == UploadList && !isTop) addPage(totals, ids);
    // Must follow addPage, which may have just set canPause for an upload on this page.
    if (!isTop && mustBeStarted(cache.book(), pages::directionOfList(type))) totals.canStart |= totals.canPause;
    // Chosen before the buttons may be disabled below, so the text still says that something is
    // moving while a click is being handled.
    const QString busy = !totals.canPause       ? QString()
                         : type == UploadList   ? QStringLiteral("上传中")
                         : type == DownloadList ? QStringLiteral("下载中")
                                                : QString();
    // Read once, so that the decision, the comparison in isNews and the log line use the same
    // number.
    const int clicksAtWork = m_asyncTransferOpInProgress;
    if (clicksAtWork > 0) {
        CLOUD_LOG(level::info) << " asyncTransferOpGuard TRIGGER, override enableStartAll=" << totals.canStart
                               << "->false enablePauseAll=" << totals.canPause << "->false";
        totals.canStart = totals.canPause = false;
    }
    if (isNews(type, {pageTotal, records.size(), ids.size(), totals.canStart, totals.canPause, clicksAtWork}))
        CLOUD_LOG(level::info) << " transferList statistics totalRecord=" << pageTotal
                               << " recordsReturned=" << records.size() << ",mergeTransferList.size=" << ids.size()
                               << " final enableStartAll=" << totals.canStart << " enablePauseAll=" << totals.canPause
                               << " asyncTransferOpCounter=" << clicksAtWork;

    // With startIndex = 21 and 10 rows, endIndex is 30. An empty page has endIndex equal to
    // startIndex, just like a page with one row, so only records tells them apart.
    QJsonObject page{{"userId", asked},
                     {"type", type},
                     {"totalRecord", pageTotal},
                     {"startIndex", startIndex},
                     {"endIndex", startIndex + std::max(records.size() - 1, 0)},
                     {"records", records},
                     {"speedSum", totals.idle ? QString() : pages::speedText(totals.speed, busy)},
                     {"progress", percent(totals)},
                     {"enableStartAll", totals.canStart},
                     {"enablePauseAll", totals.canPause}};
    if (cache.isRestoring()) {
        // Replaces the speed text set above until the tasks have been restored.
        page["speedSum"] = QStringLiteral("任务恢复中");
        page["restoring"] = true;
        page["restoreProgress"] = cache.restoreProgress();
    }
    result = page;
    return 0;
}
