#pragma once
// The manager of the classic tree: transfers its entries, keeps its folders in step with the service and
// answers the pages of the classic façade.
//
// Ids are those of the tree (cache/cloudcache.h). A transfer needs the entry's run (cache/taskrun.h); one
// that a host starts takes it itself. What both classic managers offer stands in disk/classicmanager.h.
#include "core/singleton.h"
#include "disk/classicmanager.h"
#include "schedule/arrival.h"

class CLOUD_API CloudManager : public Singleton<CloudManager>, public ClassicManager {
    friend class Singleton<CloudManager>;

public:
    int sync() { return 0; }                   // folders are refreshed one by one
    void initAccount(const QString& account);  // after a login, in the background

    // ---- transfers ----
    qint64 uploadEx(int id);  // also one that is held; ends when the service lists the file
    // For a worker, who needn't wait for the end of each task: whoever gets the run of a file that is at the service ends
    // it. isSent: bytes had to go.
    using PassOn = std::function<void(const TaskRunPtr& run, bool isSent)>;
    qint64 sendOnly(int id, const PassOn& passOn);
    qint64 download(int id, std::function<void(unsigned int, unsigned int)> progress);
    // For a worker, who needn't wait for the disk with each small file. Whoever ends the transfer tells how that went.
    qint64 fetch(int id, const TellEnds& tellEnds);
    qint64 deleteUploadTask(int id, bool removeTask);
    // Folders on the way of an upload: found or made, level by level.
    qint64 UploadcreateDir(const QString name, int parentId, int* id);
    qint64 UploadcreateDir(const QStringList names, int parentId, QVector<int>* ids);
    // The folder that an upload has made of a local one isn't at the service any more, where it was known by this sid. It comes
    // there again, with all that had gone up into it. Others may be doing so: then this waits for them.
    qint64 bringBack(int id, const QString& goneSid, const QString& localFolder, Era era,
                     const std::function<bool()>& isStopped);
    QVector<int> getDownloadListIdsCache(int id);

    // ---- the tree ----
    qint64 refreshDirInfo(int id);
    qint64 refreshWhole(int id);  // the same; CloudNetBase::MorePages when the service didn't tell all of it
    void replaceID(int& id);      // an account or one of its lists: its top folder

    // ---- what pages ask for ----
    qint64 requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>& nodes, int& total);
    qint64 h5RenameContent(const H5RenameParam&);
    qint64 getIndividualContent(const CloudFindContentRequest&, std::function<void(QVector<CloudFile2>&, bool)>, bool,
                                bool);
    bool getCurrentAccountID(int& id);
    int onH5MailAccIdToCloudAccId(int& id);
    QString makeUploadLogFileCMS_SIGN(const QMap<QString, QString>& fields, const H5UploadLogParam&);
    QString createNonstr();
    int getTransListCount();  // what the sync folder works on, and what waits there

protected:
    CloudManager();
    virtual ~CloudManager();

private:
    const TaskBook& book() const override;
    QString accountOf(const QSharedPointer<CloudFileBase>& node) const override;
    QString accountOf(int id) const override;
    QString chosenDownloadDir() const override;
    QString signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam&) override;

    // The run of a file's entry: taken, used and ended.
    using Transfer = std::function<qint64(const TaskRunPtr&, const QSharedPointer<CloudFile>&)>;
    qint64 transfer(int id, const Transfer& work, const TellEnds& tellEnds = {});
    qint64 sendToItsFolder(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file);
    qint64 makeAnew(int id, const QString& goneSid, const QString& localFolder, Era era, bool isAboveNew = false);

    qint64 refreshGeneralDir(const QSharedPointer<CloudFolder>& folder);
    qint64 refreshDirGroupOrFamily(const QSharedPointer<CloudFolder>& folder);
    // Into the tree. Of what the folder held before, whatever isn't listed goes.
    bool merge(int folderId, const Files& nodes, const QSet<int>& before);
    qint64 createDir(const QString& name, int parentId, int& id);
};
