#include "schedule/transfernotices.h"

#include <QFileInfo>
#include <atomic>

#include "account/accountmanager.h"
#include "account/mailaccount.h"
#include "base/host/hooks.h"
#include "base/http/transportresult.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "cache/taskcodes.h"
#include "schedule/transferfacade.h"

namespace {

constexpr qint64 LargestQuietFile = 500 * 1024 * 1024;

void notify(HostEvent event, const CloudFileBase& task, const QString& path, const QString& head, const QString& body) {
    if (MailAccount::hasLeft(task.accountId)) return;
    NotifyRecord record;
    record.kind = NotifyRecord::Transfer;
    record.operation = task.operType == OperDownload ? "OP_DOWNLOAD" : "OP_UPLOAD";
    record.path = path;
    record.head = head;
    record.body = body;
    ExecNotify(NotifyGeneral, event, &record);
}

bool isNetworkFailure(qint64 code) { return code == transport::HostNotResolved || code == transport::TimedOut; }

}  // namespace

void tellOfLargeFile(const CloudFileBase& task, const QString& path, const QString& name, qint64 size, qint64 code) {
    if (size <= LargestQuietFile) return;
    notify(EventTransferNotice, task, path, name, code == 0 ? "showLargeFileCompleteNoti" : QString::number(code));
}

void tellEndOfUpload(const CloudFileBasePtr& task, qint64 code, const QString& lsid, bool isClassic) {
    if (code == task::StopRequested) return;
    const qint64 size = task->size > LargestQuietFile ? QFileInfo(task->getlocalPath()).size() : 0;
    tellOfLargeFile(*task, task->getlocalPath(), task->getname(), size, code);
    if (code == task::SomeLeftOut || code == task::FolderChanged) {
        static std::atomic<bool> wasPushed[2];  // the pages are told only once for each API
        if (!wasPushed[isClassic].exchange(true)) TransferFacade::current().pushH5LoadCurrentPage(lsid);
    }
    const int vipLevel = AccountManager::instance()->getUserVipLevel();
    if (task::isOverSizeCode(code) && task::hasOverSizeCode(vipLevel))
        task->error = task::overSizeCode(vipLevel);  // in memory only: the row keeps the service's code
    if (isNetworkFailure(code)) notify(EventNetworkLost, *task, task->getlocalPath(), QString::number(code), lsid);
}

void tellEndOfDownload(const CloudFileBasePtr& task, qint64 code) {
    if (code == task::StopRequested) return;
    tellOfLargeFile(*task, task->getlocalPath(), task->getname(), task->size, code);
    if (isNetworkFailure(code))
        notify(EventNetworkLost, *task, task->getlocalPath(), QString::number(code), task->getlsid());
}

void tellFailedFolder(const CloudFileBasePtr& task, qint64 code) {
    notify(EventTransferNotice, *task, task->getlocalPath(), task->getname(), QString::number(code));
}

void openArrived(CloudFile& file) {
    const int openMode = file.openMode.fetchAndStoreOrdered(0);
    if (openMode != 0 && !MailAccount::hasLeft(file.accountId))
        TransferFacade::current().notifyOpenFile(openMode, file.getlocalPath());
}

void tellResult(const CloudFileBase& task, qint64 code) {
    if (task.notifyFlag <= 0 || MailAccount::hasLeft(task.accountId)) return;
    const bool isDownload = task.operType == OperDownload;
    (isDownload ? NotifyDownloadResult : NotifyUploadResult)(task.getsid(), task.getlocalPath(), code, {});
}
