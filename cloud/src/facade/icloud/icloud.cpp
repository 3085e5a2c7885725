#include "facade/icloud.h"

#include "../pages/messages.h"
#include "account/accountmanager.h"
#include "base/refused.h"
#include "cache/cloudcache.h"
#include "disk/cloudmanager.h"
#include "net/businesstype.h"

template class Singleton<ICloud>;

QStringList ICloud::m_h5waitUploadFile;
int ICloud::m_h5waitUploadFileType = 0;
QString ICloud::m_waitingFor;
QMutex ICloud::m_commandLineUploadLock;

ICloud::ICloud() : ICloudBase(Workers::BeginLater) { init(); }
ICloud::~ICloud() = default;

template <>
void Singleton<ICloud>::destroy() {
    ICloud* const facade = s_instance.fetchAndStoreOrdered(nullptr);
    if (!facade) return;
    if (facade->endWork(std::chrono::seconds(30)))
        delete facade;
    else
        CLOUD_LOG(level::critical) << "a worker still uses the facade, which is left behind";
    // Another thread may have created the next ICloud already. Its init() did nothing while the old object still had
    // the worker threads, so it is called again.
    QMutexLocker lock(&s_mutex);
    if (ICloud* const next = s_instance.loadAcquire()) next->init();
}

// ---- uploads from a command line ----

int ICloud::setH5currentDirId(int userId, QString dirId, int type) {
    if (userId == -1 || pages::isOfAnother(userId, AccountManager::instance()->getCurrentUserID()))
        return REFUSED(1) << " parameter is error userId = " << userId << ", dirId = " << dirId << ", type = " << type;
    {
        QMutexLocker lock(&m_commandLineUploadLock);
        showPageOf(userId);
        if (!dirId.isEmpty()) setH5CurrentDirId(dirId);
        m_h5currenttype = type;
    }
    CloudManager::instance()->setH5currentDirId(userId, dirId);
    doCommandLineUpload();
    return 0;
}

int ICloud::commandLineUpload(const QStringList& files, int type) {
    if (files.isEmpty()) return 0;
    {
        QMutexLocker lock(&m_commandLineUploadLock);
        if (!m_h5waitUploadFile.isEmpty())
            CLOUD_LOG(level::critical) << " commandLineUpload have task delete,  first = "
                                       << m_h5waitUploadFile.first();
        m_h5waitUploadFile = files;
        m_h5waitUploadFileType = type;
        m_waitingFor = AccountManager::instance()->getCurrentAccount();
    }
    if (!h5CurrentDirId().isEmpty()) {
        doCommandLineUpload();
    } else if (const int code = h5PushMessage(pages::WhichFolder)) {
        CLOUD_LOG(level::critical) << " h5PushMessage return error,  err = " << code;
    }
    return 0;
}

// Uploads the waiting files to the folder that the page shows, or to the top of the drive. If the page hasn't shown a
// folder yet, they go on waiting.
int ICloud::doCommandLineUpload() {
    constexpr int IntoTopFolder = 1, LastFolderType = 3, Drive = -1;
    QMutexLocker lock(&m_commandLineUploadLock);
    if (m_h5waitUploadFile.isEmpty()) return 0;
    const QString shown = h5CurrentDirId();
    const int type = m_h5currenttype;
    int account = m_h5currentUserId;
    lock.unlock();

    if (const int code = onH5MailAccIdToCloudAccId(account)) return code;
    if (shown.isEmpty()) return REFUSED(1) << " m_h5currentDirId is empty, userId = " << account;
    lock.relock();
    const QStringList files = std::exchange(m_h5waitUploadFile, {});  // so that no other thread uploads them, too
    const bool goesToTop = m_h5waitUploadFileType == IntoTopFolder;
    const bool isStrangers = !m_waitingFor.isEmpty() && m_waitingFor != AccountManager::instance()->getCurrentAccount();
    lock.unlock();
    if (files.isEmpty()) return 0;
    if (isStrangers) {
        CLOUD_LOG(level::critical) << " another account has logged in, its drive gets none of the waiting files";
        return 0;
    }
    if (type < 0 || type > LastFolderType) {
        CLOUD_LOG(level::critical) << " No dragging and uploading, userId = " << account;
        pushTransferListError(result::NotUploadableHere, 0, 0);
        return 1;
    }
    const CloudCache& tree = *CloudCache::instance();
    const auto top = goesToTop ? tree.getCloudFolderById(tree.find(account, Drive, false)) : nullptr;
    const QString target = top && !top->getsid().isEmpty() ? top->getsid() : shown;
    // After a failure, the files don't return to m_h5waitUploadFile. Some may be on their way already, and would also
    // be uploaded to the folder that the page shows next.
    const int code = h5UploadEx(target, account, files.toVector(), PersonalSpace, 0, {}, {}, 0, {});
    if (code != 0)
        CLOUD_LOG(level::critical) << " upload return failue, destSid = " << target << ", accId = " << account
                                   << ", err = " << code;
    return code;
}
