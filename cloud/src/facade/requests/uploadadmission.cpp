/*
 * Judges local paths for uploads and records a refusal in the task. refuseAboveLimit() counts the
 * files of a whole request, while refuse() takes a single task, gets the reason from
 * whyUnreadable() and passes it to fail(). For callers that list a folder, lookUntilStill()
 * repeats the listing until it can be relied on, and whyUnlisted() explains why it stayed
 * incomplete.
 */
#include "uploadadmission.h"

#include <QFileInfo>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/files/uploadable.h"
#include "base/limits.h"
#include "base/log.h"
#include "cache/taskcodes.h"
#include "disk/catalogtypes.h"
#include "net/businesstype.h"
#include "net/netclient.h"
#include "platform/filetruth.h"
#include "platform/systemerror.h"

QString upload::targetOf(const QString& psid, int businessType, const QString& businessRootSid) {
    const bool isTopOfGroup = businessType == GroupSpace && (psid.isEmpty() || psid == "/" || psid == "0");
    // With psid "0" and businessRootSid "77", a group gets "77"; psid "12" stays "12". Without a
    // businessRootSid, psid is returned as it is.
    return isTopOfGroup && !businessRootSid.isEmpty() ? businessRootSid : psid;
}

void upload::setOrigin(CloudFileBase& task, const Origin& origin) {
    task.h5CatalogType = origin.h5CatalogType;
    // This is derived from the task's businessType, which therefore has to be set before
    // setOrigin() is called.
    task.netCatalogType = getCloudFileBaseType(origin.h5CatalogType, task.businessType, false);
    task.setSessionId(origin.sessionId);
    if (task.nodeType == NodeFile) task.isOfficeFile = origin.isOfficeFile;
}

bool upload::countFiles(const char* name, const QString& path, int& count, int limit, Links links) {
    CLOUD_LOG_PLAIN(level::info) << name << " begin:" << path;
    if (const QFileInfo info(path); info.exists() && (links == Links::Followed || !info.isSymLink()))
        forEachUploadable(
            path, [&](const QString&) { return ++count <= limit; }, links);
    CLOUD_LOG_PLAIN(level::info) << name << " end:" << count << ",limitSize:" << limit;
    return count > limit;
}

int upload::refuseAboveLimit(const QVector<QString>& paths, int active, pages::Dialect dialect, Links links) {
    const int vipLevel = AccountManager::instance()->getUserVipLevel(), limit = limits::mostUploads(vipLevel);
    CLOUD_LOG_PLAIN(level::info) << ", user vip level = " << vipLevel;
    const bool isEachAlone = dialect == pages::Dialect::Classic;
    int total = 0;
    for (const QString& path : paths) {
        // Take a limit of 100, no active files, and paths with 60 and 50 files. Classic counts 60
        // and 50 apart, so only the total of 110 is too much: TooManyTasks. Otherwise the second
        // count starts at 60 and stops at 101: TooManyFiles. Thus the total that the pages are
        // told may be lower than the real number.
        int count = isEachAlone ? 0 : total;
        const bool isTooMuchAlone = countFiles("checkLimit", path, count, limit, links);
        total = isEachAlone ? total + count : count;
        if (!isTooMuchAlone && total + active <= limit) continue;
        const int code = isTooMuchAlone ? TooManyFiles : TooManyTasks;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << "| path = " << path << (isTooMuchAlone ? "| single upload num limit = " : "| upload list limit ")
            << limit << "| pathCount = " << total << "| uplaodListCount = " << active;
        pages::sendTransferListError(dialect, code, active, total);
        return code;
    }
    return NoCode;
}

upload::Code upload::whyUnreadable(const QString& path) {
    const bool isBlank = path.mid(path.lastIndexOf('/') + 1).trimmed().isEmpty();  // the service refuses such names
    if (isUploadPathReadable(path)) return isBlank ? NameInvalid : NoCode;
    if (isIllegible(path) && !QFileInfo::exists(path)) return NameInvalid;
    if (isTooLong(path)) return PathTooLong;
    return isDamaged(path) ? Damaged : Unreadable;
}

upload::Code upload::whyUnlisted(const QString& folder) {
    if (const Code reason = whyUnreadable(folder)) return reason;
    // The error has to be read straight after the failed call, before another system call replaces
    // it. EACCES means that a folder on the way denies access.
    const bool isOthersWay = !stampByOwnLinks(folder).exists() && lastSystemError() == EACCES;
    return isOthersWay ? Unreadable : Code(task::causeOf(Damaged));
}

// An illegible path never counts as gone; whyUnreadable() is left to give the reason for it.
bool upload::hasGone(const QString& path) { return !isIllegible(path) && isGone(path); }

void upload::lookUntilStill(const QString& folder, const std::function<bool(bool isLast)>& look) {
    for (int looks = 1;; ++looks) {
        // The time is read before the look, so that a change during the look shows as a difference
        // afterwards. If the folder never comes to rest, 20 looks with 19 pauses add 1.9 seconds
        // of waiting, and the result of the last look is accepted as it is.
        const auto changed = modifiedMs(folder);
        const bool isWhole = look(looks == MostLooks);
        if (looks == MostLooks || (isWhole && modifiedMs(folder) == changed)) return;
        NetClient::pause(PauseBetweenLooksMs);
    }
}

void upload::fail(TaskStore& tasks, const CloudFileBasePtr& task, Code code) {
    const QString lsid = task->getlsid();
    if (task->nodeType == NodeFolder) return tasks.book().failListing(lsid, code);
    // A failed file is a paused upload with an error code. The code is written first, so that it
    // is there when the status changes.
    tasks.modify(lsid, CloudDiskDb::error, int(code), true, false);
    tasks.modify(lsid, CloudDiskDb::status, STATUS_UP_PAUSE, true, false);
}

upload::Code upload::refuse(TaskStore& tasks, const CloudFileBasePtr& task, Code codeForLongName) {
    const QString path = task->getlocalPath(), lsid = task->getlsid();
    Code code = whyUnreadable(path);
    // A path that is too long overrides any other reason, and the name's length matters only if
    // nothing else was found. size() counts UTF-16 units, not bytes: "é" is 1 here, but 2 bytes in
    // UTF-8.
    if (path.size() > limits::LongestLocalPath) {
        code = PathTooLong;
        CLOUD_LOG(level::critical) << " can not upload cause to system limit, real path is too long. path = " << path
                                   << ", length = " << path.size() << "| id = " << task->id << "| lsid = " << lsid;
    } else if (code != NoCode) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << (task->nodeType == NodeFolder ? "no permission for upload sub-dir, path = "
                                             : "no permission for upload file in folder, path = ")
            << path << "| id = " << task->id << "| lsid = " << lsid << "| err = " << code;
    } else if (codeForLongName != NoCode && isNameExceedMaxLength(task->getname())) {
        code = codeForLongName;
    }
    if (code != NoCode) fail(tasks, task, code);
    return code;
}
