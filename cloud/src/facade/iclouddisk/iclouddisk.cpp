#include "facade/iclouddisk.h"

#include <QCryptographicHash>
#include <QUuid>

#include "../pages/messages.h"
#include "account/accountmanager.h"
#include "base/refused.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"
#include "platform/placeholders.h"
#include "transfer/cfileuploadprehandler.h"

template class Singleton<ICloudDisk>;

QStringList ICloudDisk::m_h5waitUploadFile;
QString ICloudDisk::m_uploadSrvPath;
QMutex ICloudDisk::mcommandLineUploadLock;
// The user for whom the files in m_h5waitUploadFile wait; 0: the next one who logs in. Guarded by
// mcommandLineUploadLock.
static int waitingFor = 0;

// Worker loops and disk managers call the façade through this port.
ICloudDisk::ICloudDisk() { TransferFacade::setCurrent(this); }
ICloudDisk::~ICloudDisk() = default;

template <>
void Singleton<ICloudDisk>::destroy() {
    ICloudDisk* const facade = s_instance.fetchAndStoreOrdered(nullptr);
    if (!facade) return;
    if (facade->endTransferThreads())
        delete facade;
    else
        CLOUD_LOG(level::critical) << "a worker still uses the facade, which is left behind";
}

int ICloudDisk::accountLoginOut() {
    CLOUD_LOG(level::info) << " LoginOut ...";
    CFileUploadPreHandler::abortAllWaits();
    CFileUploadPreHandler::clearCloudFileResults();
    {
        QMutexLocker lock(&mcommandLineUploadLock);
        m_h5waitUploadFile.clear();
    }
    return ICloudDiskBase::accountLoginOut();
}

// ---- placeholders: files of a synchronised folder whose content may still be in the cloud ----

bool ICloudDisk::getFilePlaceholderState(const QString& path, int& error, int& cloudOnly, int* pinState) {
    const Placeholders& placeholders = Placeholders::current();
    const bool areSupported = placeholders.areSupported();
    const Placeholders::State state = areSupported ? placeholders.read(path) : Placeholders::State();
    const bool isOrdinary = state.error == Placeholders::NotAPlaceholder;
    const bool isKnown = !areSupported || isOrdinary || (state.error == 0 && state.pin != Placeholders::NoPin);
    error = isKnown ? 0 : state.error;
    cloudOnly = state.isContentMissing() || state.error == Placeholders::ContentDenied;
    if (pinState)
        *pinState = !areSupported ? int(Placeholders::Pinned) : isOrdinary ? int(Placeholders::Unpinned) : state.pin;
    return isKnown;
}
bool ICloudDisk::IsCloudFile(const QString& path) {
    int error = 0, cloudOnly = 0;
    return getFilePlaceholderState(path, error, cloudOnly, nullptr) && cloudOnly == 1;
}
void ICloudDisk::notifyCloudFileDownloaded(const CloudFileDownloadedResult& result) {
    CFileUploadPreHandler::notifyCloudFileDownloaded(result);
}

// ---- uploads from a command line go to cloudPath, or else to the folder that the page shows ----

int ICloudDisk::commandLineUpload(const QStringList& files, int, QString uploadSrvPath, QString cloudPath) {
    if (files.isEmpty()) return 0;
    {
        QMutexLocker lock(&mcommandLineUploadLock);
        if (!m_h5waitUploadFile.isEmpty())
            CLOUD_LOG(level::critical) << " commandLineUpload have task delete,  first = "
                                       << m_h5waitUploadFile.first();
        m_h5waitUploadFile = files;
        const int user = m_userId;
        waitingFor = user == -1 ? 0 : user;
        m_uploadSrvPath = uploadSrvPath;
        setH5CurrentDirId(cloudPath);
    }
    if (!h5CurrentDirId().isEmpty()) {
        doCommandLineUpload();
        return 0;
    }
    if (const int code = h5PushMessage(pages::WhichFolder))
        CLOUD_LOG(level::critical) << " h5PushMessage return error,  err = " << code;
    return 0;
}

int ICloudDisk::setH5currentDirId(int userId, QString dirId, int type) {
    if (userId == -1 || pages::isOfAnother(userId, AccountManager::instance()->getCurrentUserID()))
        return REFUSED(1) << " parameter is error\uff0c userId = " << userId << ", dirId = " << dirId
                          << ", type = " << type;
    {
        QMutexLocker lock(&mcommandLineUploadLock);
        showPageOf(userId);
        setH5CurrentDirId(dirId);
        m_h5currenttype = type;
    }
    CloudDiskManager::instance()->setH5currentDirId(userId, dirId);
    doCommandLineUpload();
    return 0;
}

int ICloudDisk::doCommandLineUpload() {
    QMutexLocker lock(&mcommandLineUploadLock);
    if (m_h5waitUploadFile.isEmpty()) return 0;
    const int userId = m_h5currentUserId;
    const QString target = h5CurrentDirId(), serverPath = m_uploadSrvPath;
    if (target.isEmpty()) return REFUSED(1) << " m_h5currentDirId is empty, userId = " << userId;
    QVector<QString> paths = m_h5waitUploadFile.toVector(), results;
    m_h5waitUploadFile.clear();
    const bool isStrangers = waitingFor != 0 && waitingFor != m_userId;
    lock.unlock();
    if (isStrangers) {
        CLOUD_LOG(level::critical) << " another account has logged in, its drive gets none of the waiting files";
        return 0;
    }

    const QByteArray uuid = QUuid::createUuid().toString().toUtf8();
    const QString seqNo = QCryptographicHash::hash(uuid, QCryptographicHash::Md5).toHex().toUpper();
    const int code = h5UploadEx(target, userId, paths, results, PersonalSpace, 0, {}, {}, 0, seqNo, serverPath, {}, 0,
                                {}, {}, 0, {});
    if (code)
        CLOUD_LOG(level::critical) << " upload return failue, destSid = " << target << ", accId = " << userId
                                   << ", err = " << code;
    return code;
}
