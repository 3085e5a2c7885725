/*
 * Scans a folder that is to be downloaded, asks for its totals before and sometimes after that,
 * and returns the scan's code to the caller.
 */
#include "base/refused.h"
#include "cache/cache.h"
#include "disk/clouddiskpdsmanager.h"
#include "downloadtasks.h"
#include "facade/iclouddiskbase.h"
#include "folderscan.h"

int ICloudDiskBase::downloadDir(QSharedPointer<CloudFileBase> node) {
    // Null for a task that isn't a folder, and for a null node as well.
    const auto folder = node.dynamicCast<CloudFolder>();
    if (!folder) return REFUSED(task::Failed) << " parameter inputed is error.";
    // One count above zero is enough to skip this request.
    if (folder->totalFileCount == 0 && folder->totalDirCount == 0) download::askTotals(*folder, {});
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=begin for file list";
    const qint64 code = scanDownload({cache(), *CloudDiskPDSManager::instance(), Links::LeftOut}, folder,
                                     cache().book().scanOf(folder->getlsid()))
                            .code;
    // What it held when it was asked for may be gone by now, and nobody waits for that.
    if (code == task::Ok && folder->scanFileCount == 0 && folder->fixedTotalSize > 0) download::askTotals(*folder, {});
    if (code == download::ListFull) pushTransferListError(download::ListFull, 0, 0);
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=end for file list";
    // The code has 64 bits: 4294967297 would be cut to 1 and pass for another code, so whatever
    // doesn't fit an int becomes Failed.
    return code == int(code) ? int(code) : int(task::Failed);
}
