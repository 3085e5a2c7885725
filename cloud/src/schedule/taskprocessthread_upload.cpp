#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/results.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "platform/directory.h"
#include "schedule/diskmanager.h"
#include "schedule/retrytaskregistry.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"
#include "transfer/cfileuploadprehandler.h"
#include "uploadends.h"

namespace {

using Params = DiskManager::Params;

enum class Api { Pds, Classic, None };

// Returns the API to use for the family or group of this upload, and fills `details`, which the upload needs.
Api routeOfSharedSpace(const FilePtr& task, Params& details, qint64& code) {
    const int space = task->businessType;
    task->recordTimestamp("queryCloudDetail<bf>");
    code = PdsDiskManager::current().queryCloudDetail(space, task->getbusinessRootSid(),
                                                      AccountManager::instance()->getUserDomainId(), details);
    task->recordTimestamp("queryCloudDetail<af>");
    if (code == 0 && details.isEmpty()) code = task::NoSpaceDetails;
    if (code != 0) return Api::None;
    const int platform = details.value("belongsPlatform").toInt();
    details["groupId"] = task->getbusinessRootSid();
    return platform >= 1 && platform <= 3 ? Api::Pds : Api::Classic;
}

// Replaces UnknownSpace by the code for an unknown group or family. Returns other codes as they are.
qint64 namedBySpace(qint64 code, int space) {
    if (code == task::UnknownSpace && space == GroupSpace) return task::GroupUnknown;
    return code == task::UnknownSpace && space == FamilySpace ? task::FamilyUnknown : code;
}

qint64 transfer(const FilePtr& task, bool& isClassic) {
    const int space = task->businessType;
    Params details;
    qint64 code = task::Failed;
    Api api = Api::None;
    if (isOwnSpace(space))
        api = Api::Pds;
    else if (isSharedSpace(space))
        api = routeOfSharedSpace(task, details, code);
    isClassic = api != Api::Pds;
    if (api == Api::None) return namedBySpace(code, space);

    const QString stage = api == Api::Pds ? "CloudDiskPDSManager::uploadEx" : "CloudDiskManager::uploadEx";
    task->recordTimestamp(stage + "<BF>");
    code = api == Api::Pds ? PdsDiskManager::current().uploadEx(task->getlsid(), details)
                           : ClassicDiskManager::current().uploadEx(task->getlsid(), details);
    task->recordTimestamp(stage + "<AF>");
    return namedBySpace(code, space);
}

// Returns why this upload would fail in any case, or 0 if it may begin.
qint64 codeBeforeTransfer(const FilePtr& task) {
    if (CFileUploadPreHandler().preProcessUploadFile(task->getlocalPath(), task->getlsid()) != 0)
        return task::PreparationFailed;
    if (const QString path = task->getlocalPath(); !CXFileInfo(path).exists())
        return isDamaged(path) ? task::FileUnreadable : isIllegible(path) ? task::NameInvalid : task::LocalFileMissing;
    if (task::isFinalUploadError(task->error)) return task->error;
    if (task->getpsid().isEmpty())
        if (const FilePtr parent = cache().at(task->getplsid()); parent && task::isFinalParentError(parent->error))
            return parent->error;
    const AccountManager& accounts = *AccountManager::instance();
    const qint64 limit = qint64(accounts.getUserUploadSizeLimit()) * 1024 * 1024;
    const int vipLevel = accounts.getUserVipLevel();
    // Right after a login, this may still be a task of the former user. The new user's limit doesn't count for it.
    if (limit > 0 && task->size > limit && accounts.checkAccountNotChanged(cache().accountName())) {
        UploadLimitFailTaskCache::instance()->add(task->getlsid());
        return task::overSizeCode(vipLevel);
    }
    return task::Ok;
}

}  // namespace

int TaskProcessThread::upload(QSharedPointer<CloudFileBase> task) {
    if (!task) return task::Failed;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run || isUploadDeleted(task)) {
        CLOUD_LOG(level::info) << "skip deleted upload task |id=" << task->id << " |lsid=" << lsid;
        m_hasNoResult = true;
        return 0;
    }
    const auto finish = [&](qint64 code) {
        afterUploadComplete(task, code, false, {});
        return int(code);
    };
    // STAGE_RAPID: an earlier run has found out that the service has this content. So nothing has to be sent, unless
    // the file has changed since.
    if (task->status2 == STAGE_RAPID && !UploadEnds::hasChanged(*task)) return finish(0);
    if (const qint64 code = codeBeforeTransfer(task)) return finish(code);

    CLOUD_LOG(level::info) << "start |id=" << task->id << "|lsid=" << lsid << "|name" << task->getname()
                           << "|businessType=" << task->businessType << "|notifyFlag=" << task->notifyFlag;
    const Patience patience([&run] { return run->isRevoked(); });  // gives the requests in transfer() several tries
    qint64 code = transfer(task, m_isClassic);
    CLOUD_LOG(level::info) << "finish |id=" << task->id << "lsid=" << lsid << "|name" << task->getname()
                           << " |sid=" << task->getsid() << "|psid=" << task->getpsid() << "|err=" << code;
    if (!run->isMine()) {  // another thread ends the run
        m_hasNoResult = true;
        return 0;
    }
    const bool lostItsFolder =
        code != 0 && code != task::UploadStopped && task->getpsid().isEmpty() && !task->getplsid().isEmpty();
    if (lostItsFolder && !run->isRevoked()) {  // the file's folder is gone or was moved: wait for a new one
        m_hasNoResult = true;
        park(run);
        return 0;
    }
    if (code == result::FileChanged && !m_isClassic) {  // by the classic API, another try could create a second file
        UploadEnds().sendAgain(run);
        m_hasNoResult = true;
        return 0;
    }
    if (code == task::RapidUpload) code = 0;
    if (code == task::UploadStopped) {
        if (isUploadDeleted(task)) {
            cache().deleteDB(lsid);
            m_hasNoResult = true;
            return 0;
        }
        code = task::StopRequested;
    }
    return finish(code);
}

void TaskProcessThread::afterUploadComplete(QSharedPointer<CloudFileBase> task, qint64 error, bool skipH5Push,
                                            std::function<bool(QString, QString, int)>) {
    cache().modify(task->getlsid(), CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
    const TaskRunPtr run = TaskRun::take(task->getlsid());
    const Ending ending = run ? run->end(error, STAGE_BEGUN) : Ending::Over;
    m_hasNoResult = goesOn(ending, error);
    tellEndedUpload(task, error, ending, skipH5Push);
    cache().updateUploadStatus(task);
}

void TaskProcessThread::tellEndedUpload(const QSharedPointer<CloudFileBase>& task, qint64 error, Ending ending,
                                        bool skipH5Push) {
    const QString lsid = task->getlsid();
    if (ending == Ending::Over && isUploadDeleted(task)) {
        CLOUD_LOG(level::info) << "skip deleted upload complete |id=" << task->id << " |lsid=" << lsid
                               << " |err=" << error;
        return;
    }
    if (error != 0)
        CLOUD_LOG(level::critical) << " id = " << task->id << ", name = " << task->getname()
                                   << (ending == Ending::Released ? ", uploading file failed. is canceled ,err="
                                                                  : ", uploading file failed. error = ")
                                   << error;
    TransferFacade& facade = TransferFacade::current();
    if (!skipH5Push) {
        facade.pushH5LoadCurrentPage(lsid);
        facade.h5PushTransferCount();
    }
    if (ending == Ending::Finished) RetryTaskRegistry::instance().Remove(lsid);
    if (ending != Ending::Released) tellEndOfUpload(task, error, lsid, m_isClassic);
}
