#pragma once
// The manager of the classic tree. It transfers files, updates folders from the service, and answers the pages of the
// classic façade.
//
// Ids are those of the tree's nodes (cache/cloudcache.h). The functions for transfers take the run by themselves.
#include "core/singleton.h"
#include "disk/classicmanager.h"
#include "schedule/arrival.h"

class CLOUD_API CloudManager : public Singleton<CloudManager>, public ClassicManager {
    friend class Singleton<CloudManager>;

public:
    int sync() { return 0; }                   // does nothing: folders are refreshed one by one
    void initAccount(const QString& account);  // starts the background work that follows a login

    // ---- transfers ----
    // Uploads the file, also if it is paused or has failed. After sending bytes, waits two seconds, so that the service
    // can list the file.
    qint64 uploadEx(int id);
    // Uploads a file for a worker. passOn() is called as soon as the file is at the service. It may hand the run over
    // to a thread that ends many runs together; otherwise sendOnly() ends it. isSent is false if no bytes were sent,
    // because the service had the content.
    using PassOn = std::function<void(const TaskRunPtr& run, bool isSent)>;
    qint64 sendOnly(int id, const PassOn& passOn);
    qint64 download(int id, std::function<void(unsigned int, unsigned int)> progress);
    // Downloads a file for a worker. May return while a small file still waits for the local disk. tellEnds() is called
    // when the transfer has ended.
    qint64 fetch(int id, const TellEnds& tellEnds);
    qint64 deleteUploadTask(int id, bool removeTask);
    // Find or create folders for an upload. `names` is a path: each folder lies in the one before.
    qint64 UploadcreateDir(const QString name, int parentId, int* id);
    qint64 UploadcreateDir(const QStringList names, int parentId, QVector<int>* ids);
    // A folder that an upload has created is gone at the service, where its id was goneSid. Creates it again, and
    // uploads again what had been uploaded into it. Waits if another thread is doing so for this account.
    qint64 bringBack(int id, const QString& goneSid, const QString& localFolder, cloudcore::Era era,
                     const std::function<bool()>& isStopped);
    QVector<int> getDownloadListIdsCache(int id);

    // ---- the tree ----
    qint64 refreshDirInfo(int id);
    qint64 refreshWhole(int id);  // like refreshDirInfo(), but returns MorePages if the list was incomplete
    void replaceID(int& id);      // if id is an account or its transfer list, changes it to the account's drive

    // ---- what pages ask for ----
    qint64 requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>& nodes, int& total);
    qint64 h5RenameContent(const H5RenameParam&);
    qint64 getIndividualContent(const CloudFindContentRequest&, std::function<void(QVector<CloudFile2>&, bool)>, bool,
                                bool);
    bool getCurrentAccountID(int& id);
    int onH5MailAccIdToCloudAccId(int& id);
    QString makeUploadLogFileCMS_SIGN(const QMap<QString, QString>& fields, const H5UploadLogParam&);
    QString createNonstr();
    int getTransListCount();  // transfers of the sync folder, running and waiting

protected:
    CloudManager();
    virtual ~CloudManager();

private:
    const TaskBook& book() const override;
    QString accountOf(const QSharedPointer<CloudFileBase>& node) const override;
    QString accountOf(int id) const override;
    QString chosenDownloadDir() const override;
    QString signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam&) override;

    // Takes the run of a file's task, calls work() and ends the run, unless work() has handed it over.
    using Transfer = std::function<qint64(const TaskRunPtr&, const QSharedPointer<CloudFile>&)>;
    qint64 transfer(int id, const Transfer& work, const TellEnds& tellEnds = {});
    qint64 sendToItsFolder(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file);
    qint64 recreate(int id, const QString& goneSid, const QString& localFolder, cloudcore::Era era,
                    bool isAboveNew = false);

    qint64 refreshGeneralDir(const QSharedPointer<CloudFolder>& folder);
    qint64 refreshDirGroupOrFamily(const QSharedPointer<CloudFolder>& folder);
    // Stores the listed nodes in the tree. Those of `before` that aren't listed any more are deleted, unless an upload
    // needs them.
    bool merge(int folderId, const Files& nodes, const QSet<int>& before);
    qint64 createDir(const QString& name, int parentId, int& id);
};
extern template class Singleton<CloudManager>;
