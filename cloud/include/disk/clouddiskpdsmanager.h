#pragma once
// The disk manager of the PDS API. It works on all tasks of the personal disk and the safe box, and uploads files to
// the families and groups that this API serves. It also does file operations for pages.
//
// Functions work on the caller's thread; most return 0 for success. A transfer uses the calling thread's run, or begins
// one if a host calls the function.
#include <QMap>
#include <QSharedPointer>
#include <QVector>
#include <atomic>
#include <functional>
#include <memory>

#include "account/accountdata.h"
#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "cache/taskrun.h"
#include "core/singleton.h"
#include "disk/pdsdisk.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/records.h"
#include "net/pds/uploadtasks.h"
#include "schedule/diskmanager.h"

class CLOUD_API CloudDiskPDSManager : public Singleton<CloudDiskPDSManager>, public PdsDisk, public PdsDiskManager {
    friend class Singleton<CloudDiskPDSManager>;

public:
    using Files = PdsDisk::Files;

    // ---- settings and the safe box's session ----
    void setNetworkOptStatus(bool on) { m_networkOptStatus = on; }
    bool getNetworkOptStatus() { return m_networkOptStatus; }
    void setLatestSboxSession(QString sessionId);
    QString getLatestSboxSession();
    // Stores the safe box's session that a page has sent with a request. The account's older tasks then use it, too.
    // Returns false if nothing has changed.
    bool takeSboxSession(const QString& account, int businessType, const QString& sessionId);
    // Forgets the safe box's session, also in the tasks. Called at a logout, before the task book is emptied.
    void closeSafeBox();

    // ---- transfers ----
    qint64 uploadEx(QString lsid, const QMap<QString, QString>& params) override;
    qint64 download(QString lsid, std::function<void(unsigned int, unsigned int)> progress) override;

    // ---- many files at once ----
    qint64 getBatchDownloadFileUrls(const Files& tasks, Files& succeeded, Files& failed) override;
    qint64 uploadBatchCreateFiles(Files& tasks, Files& succeeded, Files& failed) override;
    qint64 batchUploadComplete(Files& tasks) override;
    // Called before the service is asked to create new files: see keepAnnounced() in disk/taskfacts.h.
    QStringList keepAnnounced(const QHash<QString, AnnouncedUpload>& uploads);
    // A host has created this upload at the service by a client of its own. Stores the service's answer in the task.
    // False: the record doesn't belong to a task.
    bool keepCreated(const QSharedPointer<CloudFile>& file, const CreatedUpload& upload);
    qint64 reportUploadComplete(QSharedPointer<CloudFileBase> task, QSharedPointer<CloudNetPDSBase> net,
                                CloudNetUploadPDSResponse& response, const QMap<QString, QString>& params) override;
    qint64 deleteUploadTask(int id, bool first, bool second);
    qint64 deleteUploadTask(QString lsid, bool first, bool second);
    qint64 queryCloudDetail(int businessType, const QString& cloudId, const QString& userId,
                            QMap<QString, QString>& detail) override;

    // ---- folders ----
    qint64 UploadcreateDir(QSharedPointer<CloudFolder> folder, bool refuseOnConflict) override;
    qint64 recreateUploadFolderForMissingParent(QSharedPointer<CloudFolder> folder) override;
    qint64 queueMovedDirs(QSharedPointer<CloudFileBase> folder) override;
    // queueMovedDirs() trusts what it has found for some seconds. After this call it asks the service again.
    void lookForDirsAgain();
    bool getVideoCapUploadErr() { return m_videoCapUploadErr; }
    void resetVideoCapUploadErr() { m_videoCapUploadErr = false; }

    // ---- what pages ask for ----
    qint64 h5MoveContentsAsync(const H5MoveContentsParam& request, QString& taskId);
    int onH5GetPersonalDisk(const QString& account, const QString& userDomainId);
    qint64 h5GetRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& answer);
    qint64 h5GetUserStatus(const QString& account, QString& userDomainId, int& cutoverStatus, int& belongsPlatform,
                           int& assetFlag);
    int onH5GetAIMouseWhiteListStatus(const QString& account, const QString& userDomainId, int& status);
    qint64 logout(const QString& account);
    void deleteNetLoginAccount(const QString& account) { CloudNetPDSBase::deleteNetLoginAccount(account); }
    qint64 albumpassthrough(QString account, const QString& url, const QString& request, QString& response,
                            bool xmlToJson, bool toBase64);

protected:
    CloudDiskPDSManager();
    virtual ~CloudDiskPDSManager();

private:
    QSharedPointer<CloudNetPDSBase> getCloudNetEx(QSharedPointer<CloudFileBase> task, qint64& code,
                                                  int businessType) override;
    Client makeClient(const QString& account, int businessType, const QString& sessionId) override;
    TaskStore& store() const override;

    qint64 findDir(const QSharedPointer<CloudFileBase>& folder, bool& isThere);
    QSharedPointer<CloudNetPDSBase> clientForBatch(const Files& tasks, qint64& code);
    qint64 upload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const QMap<QString, QString>& params);
    void noteVideoCapture(const CloudFileBase& file, qint64 code, bool isEnd);
    qint64 uploadComplete(QSharedPointer<CloudNetPDSBase>& net, CloudNetUploadPDSResponse& response,
                          const int& businessType, const QMap<QString, QString>& params);

    std::atomic<bool> m_videoCapUploadErr{false};
    std::atomic<bool> m_networkOptStatus{false};
};
extern template class Singleton<CloudDiskPDSManager>;
