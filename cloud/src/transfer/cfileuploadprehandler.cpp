/*
 * Makes sure, before an upload, that a cloud file in the sync folder has its content on this
 * computer. The uploading thread puts an entry into a shared map, asks the host for the content
 * and sleeps until its entry is complete, stopped or gone. The host's answer comes in through
 * notifyCloudFileDownloaded(), which finds the entry by its task index. Stopping or clearing
 * changes the same map, under the same mutex, and wakes the sleepers to look at their own entries.
 */
#include "transfer/cfileuploadprehandler.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "base/regutil.h"
#include "cache/taskrun.h"
#include "platform/lasting.h"

namespace {

enum Request { Fetch = 0, Withdraw = 3 };

struct Waits {
    std::mutex mutex;  // guards `results`
    std::condition_variable changed;
    std::map<qint64, CloudFileDownloadedResult> results;  // the key is the task index
};
// Never destroyed, because workers may still wait while the process ends.
Waits& waits() { return lasting<waits>(); }

// Call it without holding the mutex of Waits: if the host answers within ExecNotify(),
// notifyCloudFileDownloaded() locks that mutex.
void askHost(Request request, const CloudFileDownloadedResult& file) {
    NotifyRecord record;
    record.kind = NotifyRecord::Transfer;
    record.state = request;
    record.bigNumber = file.taskIndex;
    record.operation = "OP_UPLOAD_CLOUD_FILE";
    record.head = file.localPath;  // the host expects the path here for this event, not in record.path
    record.extra = file.strAccount;
    ExecNotify(NotifyGeneral, EventContentNeeded, &record);
}

// Only marks the entries; the waiting threads take them out after waking. isMeant runs under the
// lock, so it must not lock the same mutex.
template <class IsMeant>
void stopWaits(IsMeant isMeant) {
    std::lock_guard<std::mutex> lock(waits().mutex);
    bool hasStopped = false;
    for (auto& [index, result] : waits().results) {
        if (!isMeant(result)) continue;
        result.bStopped = true;
        hasStopped = true;
    }
    if (hasStopped) waits().changed.notify_all();
}

}  // namespace

// Returns 0 if the upload can go on, also for files that need no download, and 1 if the content
// couldn't be fetched. It blocks the calling thread until the download is over.
qint64 CFileUploadPreHandler::preProcessUploadFile(QString localPath, QString lsid) {
    if (!mountIsSupport() || !isInCurrentSyncDir(localPath)) return 0;
    if (!IsCloudFile(localPath)) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << " localPath: " << localPath << " is normal file !";
        return 0;
    }
    CLOUD_LOG_BAR(level::info, "CLOUD", "Upload")
        << " localPath: " << localPath << " is cloud file, download first ...";
    const bool isThere = DownloadCloudFile(localPath, lsid);
    CLOUD_LOG_BAR(level::info, "CLOUD", "Upload")
        << " localPath: " << localPath << ", download cloud file " << (isThere ? "success" : "failed");
    return isThere ? 0 : 1;
}

// Waits until the host has answered. Pausing or stopping the upload ends the wait. That may happen just before the wait
// begins, so the task's run is checked every second, too. Returns false if clearCloudFileResults() has removed the
// wait.
static bool awaitResult(qint64 index, const TaskRunPtr& run, CloudFileDownloadedResult& result) {
    std::unique_lock<std::mutex> lock(waits().mutex);
    auto& results = waits().results;
    const auto isOver = [&] {
        const auto found = results.find(index);
        return found == results.end() || found->second.bComplete || found->second.bStopped;
    };
    // The entry exists whenever wait_for() returns false, so results[index] can't create a new one
    // here. The mark then ends the loop without another second of waiting.
    while (!waits().changed.wait_for(lock, std::chrono::seconds(1), isOver))
        if (run && run->isRevoked()) results[index].bStopped = true;
    const auto found = results.find(index);
    if (found == results.end()) return false;
    result = found->second;
    results.erase(found);
    return true;
}

bool CFileUploadPreHandler::DownloadCloudFile(QString localPath, QString lsid) {
    static std::atomic<qint64> lastIndex{0};
    CloudFileDownloadedResult result;
    result.localPath = localPath;
    result.strAccount = AccountManager::instance()->getCurrentAccount();
    result.sid = lsid;
    result.taskIndex = ++lastIndex;
    result.bComplete = false;
    const qint64 index = result.taskIndex;
    {
        // The entry must exist before the host is asked. A quick answer would otherwise find
        // nothing and be dropped.
        std::lock_guard<std::mutex> lock(waits().mutex);
        waits().results[index] = result;
    }
    askHost(Fetch, result);

    const TaskRunPtr run = TaskRun::take(lsid);
    QString text = QString(" localPath: %1, sid: %2, taskIndex: %3").arg(localPath, lsid).arg(index);
    if (!awaitResult(index, run, result)) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << text << "not exist in ms_mapCloudFileResult!";
        return false;
    }
    text += QString(", bComplete: %1, bStopped: %2").arg(result.bComplete).arg(result.bStopped);
    if (const QString account = AccountManager::instance()->getCurrentAccount(); account != result.strAccount) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << text << ", the account has changed";
        return false;
    }
    // A stop outweighs a finished download: if both have happened, the upload still ends here and
    // the host is told to withdraw the request.
    if (result.bStopped) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << text << "stopped by user.";
        askHost(Withdraw, result);
        return false;
    }
    CLOUD_LOG_BAR(level::info, "CLOUD", "Upload")
        << text << "download completed. ret:" << (result.bSuccess ? "success" : "failed")
        << ", strErrMsg: " << result.strErrMsg;
    return result.bSuccess;
}

bool CFileUploadPreHandler::isInCurrentSyncDir(QString path) {
    const QString folder = regUtil::ReadRegistryValue(regUtil::clientKey(), "currentSyncDir").trimmed();
    if (folder.isEmpty()) return false;
    QString start = normalizeSyncPath(folder);
    // The slash keeps out folders whose names only begin alike: with "D:/Sync/", the path
    // "D:/Sync2/a.txt" doesn't match.
    if (!start.endsWith('/')) start += '/';
    return normalizeSyncPath(path).startsWith(start, Qt::CaseInsensitive);
}

// One replace() only halves a run of slashes, so it is repeated: "////" becomes "//", then "/".
// The double slash that begins a network path shrinks too, so compare the result only with other
// results of this function.
QString CFileUploadPreHandler::normalizeSyncPath(QString path) {
    path = QString::fromStdWString(NormalizeWindowsLongPath(path.toStdWString())).replace('\\', '/');
    while (path.contains("//")) path.replace("//", "/");
    return path;
}

// The host calls this function when it has fetched the file's content, or has failed. The account of the request is
// kept, because DownloadCloudFile() needs it to notice another login.
void CFileUploadPreHandler::notifyCloudFileDownloaded(const CloudFileDownloadedResult& result) {
    std::lock_guard<std::mutex> lock(waits().mutex);
    const auto asked = waits().results.find(result.taskIndex);
    if (asked == waits().results.end()) return;  // the upload no longer waits
    // A stop may have come while the host was still fetching. The answer replaces the whole entry,
    // so the mark is saved and put back.
    const bool wasStopped = asked->second.bStopped;
    const QString account = asked->second.strAccount;
    asked->second = result;
    asked->second.bStopped = wasStopped || result.bStopped;
    asked->second.strAccount = account;
    waits().changed.notify_all();
}

void CFileUploadPreHandler::abortWaits(const QVector<QString>& lsids) {
    const QSet<QString> wanted(lsids.begin(), lsids.end());
    stopWaits([&wanted](const CloudFileDownloadedResult& result) { return wanted.contains(result.sid); });
}
void CFileUploadPreHandler::abortAllWaits() {
    stopWaits([](const CloudFileDownloadedResult&) { return true; });
}
// Unlike abortAllWaits(), this removes the entries. The waiting uploads then fail without sending
// Withdraw, and later answers are ignored.
void CFileUploadPreHandler::clearCloudFileResults() {
    std::lock_guard<std::mutex> lock(waits().mutex);
    waits().results.clear();
    waits().changed.notify_all();
}
