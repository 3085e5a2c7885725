#pragma once
// The disk manager of the PDS API: transfers one task from its first request to its end, makes folders, lists them
// and does the pages' file operations.
//
// Each call works on the caller's thread and returns a code, 0 for success. A transfer needs the task's run
// (cache/taskrun.h); one that a host starts takes it itself. Net clients get copies of the records and what they
// found out is taken over by comparison, since a shared record must not change behind the cache. No lock is held
// across a request.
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
    // A page opens the safe box anew after a while: what came with its last request serves all earlier ones of its account,
    // too. True: it is a new one.
    bool takeSboxSession(const QString& account, int businessType, const QString& sessionId);
    // For a logout, before the tasks go.
    void closeSafeBox();

    // ---- transfers ----
    qint64 uploadEx(QString lsid, const QMap<QString, QString>& params) override;
    qint64 download(QString lsid, std::function<void(unsigned int, unsigned int)> progress) override;

    // ---- several at once ----
    qint64 getBatchDownloadFileUrls(const Files& tasks, Files& succeeded, Files& failed) override;
    qint64 uploadBatchCreateFiles(Files& tasks, Files& succeeded, Files& failed) override;
    qint64 batchUploadComplete(Files& tasks) override;
    // Before new files are asked for, by local id: what their tasks have to know if this process ends without an answer.
    // Returns those that have just changed, and may have been made of their older content already.
    QStringList keepAnnounced(const QHash<QString, AnnouncedUpload>& uploads);
    // What the service has given for a task's own record, which a host has sent by a client of its own. False: it isn't one.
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
    qint64 missMovedDirs(QSharedPointer<CloudFileBase> folder) override;
    void lookForDirsAgain();  // else each is looked for only now and then, however many files are replaced in it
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
