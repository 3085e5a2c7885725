#include <QJsonDocument>
#include <QJsonObject>

#include "base/host/hooks.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "pagenews.h"

namespace {

void tell(HostEvent event, const QJsonObject& json) {
    QString text = QString::fromUtf8(QJsonDocument(json).toJson(QJsonDocument::Compact));
    ExecNotify(NotifyGeneral, event, &text);
}

const char* errorName(int code) {
    switch (code) {
        case 502: return "S_UPLOAD_EXCEED_LIMIT";
        case 507: return "S_SINGLE_UPLOAD_EXCEED_LIMIT";
        case 500: return "S_DOWN_EXCEED_LIMIT";
        case 504: return "S_NO_DRAGGING_AND_UPLOADING";
        case 200000650: return "S_DIR_LEVE_LIMIT";
        case 4006: return "S_TOKEN_INVALID";
        case 6: return "S_NETWORK_FAIL";
        case 300000008: return "S_NO_PERMISSION_LIMIT";
        default: return nullptr;
    }
}

}  // namespace

int pages::sendMessage(int message) {
    const int userId = ICloudDiskBase::m_h5currentUserId;
    if (userId == -1) {
        CLOUD_LOG(level::critical) << " m_h5currentUserId is invalid. m_h5currentUserId = -1, msg = " << message;
        return 1;
    }
    tell(EventPageMessage, QJsonObject{{"userId", userId}, {"messageType", message}});
    return 0;
}

void pages::sendListingsChanged(int userId, int type, const QStringList& folders) {
    if (userId != ICloudDiskBase::m_h5currentUserId) return;
    H5PushUpdataList changed{userId, type, folders};
    ExecNotify(NotifyGeneral, EventListingsChanged, &changed);
}

int pages::sendTransferListError(int err, int uploadIngCnt, int newAddCnt) {
    const char* const name = errorName(err);
    if (!name) {
        CLOUD_LOG(level::critical) << " unknow error , err = " << err;
        return 1;
    }
    QJsonObject json{{"errorCode", name}};
    if ((err == 502 || err == 507) && newAddCnt > 0) {
        json["uploadIngCnt"] = uploadIngCnt;
        json["newAddCnt"] = newAddCnt;
    }
    tell(EventTransferListError, json);
    return 0;
}

int ICloudDiskBase::h5PushMessage(int messageType) { return pages::sendMessage(messageType); }
void ICloudDiskBase::noticeH5PushListModify(int userId, int type, QStringList lsids) {
    pages::sendListingsChanged(userId, type, lsids);
}
int ICloudDiskBase::pushTransferListError(int err, int uploadIngCnt, int newAddCnt) {
    return pages::sendTransferListError(err, uploadIngCnt, newAddCnt);
}

// Merged with others that come at the same time; the last one always goes.
int ICloudDiskBase::h5PushTransferCount() {
    if (m_h5currentUserId == -1) return pages::sendMessage(pages::CountsChanged);  // which logs why it isn't sent
    m_news->countsChanged();
    return 0;
}

int ICloudDiskBase::h5PushTransferScanProgress(const QSharedPointer<CloudFolder>& folder) {
    if (!folder || m_h5currentUserId == -1) return 1;
    const int files = folder->scanFileCount, folders = folder->scanDirCount;
    tell(EventPageMessage, QJsonObject{{"userId", m_h5currentUserId.loadAcquire()},
                            {"messageType", pages::CountsChanged},
                            {"lsid", folder->getlsid()},
                            {"taskCount", files + folders},
                            {"fileCount", files},
                            {"dirCount", folders},
                            {"totalFileCount", folder->totalFileCount.loadAcquire()},
                            {"totalDirCount", folder->totalDirCount.loadAcquire()},
                            {"scanFinished", folder->scanFinished.loadAcquire()}});
    return 0;
}

int ICloudDiskBase::onH5GetTransferCountEx(int userId, int type, QJsonValue& result, int tag, QString text) {
    enum { All, Uploads, Downloads, Finished, Sync, Backup };
    if (userId == -1 || type < All || type > Backup) {
        CLOUD_LOG(level::critical) << " parameter is error.  userId = " << userId << " type = " << type;
        return 1;
    }
    QJsonObject counts{{"userId", userId}};
    const auto add = [&](int kind, const char* key, auto count) {
        if (type == All || type == kind) counts[key] = count();
    };
    const auto shown = [userId](Direction direction) { return cache().book().topSums(userId, direction).tasks; };
    add(Uploads, "upload", [&] { return shown(Direction::Up) + mountUploadList(userId, true).size(); });
    add(Downloads, "download",
        [&] { return shown(Direction::Down) + mountDownloadList(userId, true).size(); });
    add(Finished, "finish",
        [&] {
            int ended = 0;
            cache().book().endedPage(userId, 0, 0, ended);
            return ended + mountFinishedList(userId, true).size();
        });
    add(Sync, "sync", [&] { return newSyncdiskListCount(); });
    add(Backup, "backup", [&] { return BackupdiskListCount(); });
    result = counts;
    H5ResponseGeneral answer;
    answer.requestTag = text;
    answer.requestSeq = tag;
    answer.data = counts;
    ExecNotify(NotifyGeneral, EventAnswer, &answer);
    return 0;
}

int ICloudDiskBase::onH5GetTransferCount(int, int, QJsonValue&) { return 0; }

// ---- folders whose listing has changed ----

int ICloudDiskBase::pushH5LoadCurrentPage(int id) {
    if (id == -1) return 0;
    const QString lsid = CloudDiskCache::instance()->lsidById(id);
    return lsid.isEmpty() ? 1 : pushH5LoadCurrentPage(lsid);
}

int ICloudDiskBase::pushH5LoadCurrentPage(QString lsid) {
    if (lsid.isEmpty()) return 0;  // what is pending goes by itself
    const FilePtr task = CloudDiskCache::instance()->at(lsid);
    if (!task || task->getpsid().isEmpty()) return 1;
    if (task.dynamicCast<CloudFolder>() && task->getsourceLsid().isEmpty()) {  // the person waits to see it
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << "pushH5LoadCurrentPage force push top-level upload folder |lsid="
                                                      << lsid << " |psid=" << task->getpsid() << " |sid=" << task->getsid();
        noticeH5PushListModify(task->accountId, -1, {task->getpsid()});
        return 0;
    }
    m_news->listingChanged(task->accountId, task->getpsid());
    return 0;
}
