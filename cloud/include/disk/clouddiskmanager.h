#pragma once
// The disk manager of the classic API. In families and groups it downloads files and creates folders. It also uploads
// files to them if the PDS API doesn't serve that family or group. And it answers the disk façade's pages.
//
// A transfer uses the calling thread's run, or begins one if a host calls the function.
#include "core/singleton.h"
#include "disk/classicmanager.h"
#include "schedule/diskmanager.h"

struct ChangeSkinInfo;

class CLOUD_API CloudDiskManager : public Singleton<CloudDiskManager>,
                                   public ClassicManager,
                                   public ClassicDiskManager {
    friend class Singleton<CloudDiskManager>;

public:
    using Files = ClassicManager::Files;

    // ---- after a login, in the background ----
    // initAccount() tells the companions about the login, loads stored category lists and starts the presence report.
    void initAccount(const QString& account);
    void initSkin();  // from the first call on, updates the skins once a day

    // ---- transfers ----
    qint64 uploadEx(QString lsid, const Params&) override;
    qint64 uploadEx(int id);  // takes the id of the task's row; returns 0 also after a rapid upload
    qint64 download(QString lsid, Progress) override;
    qint64 UploadcreateDir(QSharedPointer<CloudFolder>, bool unused = false) override;
    // Does nothing: on the disk, each folder has a task of its own.
    qint64 UploadcreateDir(QStringList, int, QVector<int>*) { return 0; }
    qint64 deleteUploadTask(int id, bool markFailure, bool deleteRecord);
    qint64 deleteUploadTaskEx(int id, int businessType, bool unused, bool deleteRecord);

    // ---- listings ----
    qint64 requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>& nodes, int& total, QString& path);
    qint64 refreshDirInfo(int id, Files& nodes);
    qint64 refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes);
    qint64 refreshDirGroupOrFamily(QSharedPointer<CloudFolder> folder, Files& nodes);
    // Searches the target folder of an upload to a family or group. Sets found if an entry fits.
    qint64 findBeside(const CloudFileBase& upload, const std::function<bool(const CloudFileBase&)>& fits,
                      CloudFileBasePtr& found);
    qint64 getIndividualContent(const CloudFindContentRequest&, std::function<void(QVector<CloudFile2>&, bool)> onPage,
                                QString& cursor, bool refresh, bool dropStored);

    // ---- what pages ask for ----
    qint64 h5RenameContent(H5RenameParam&, QString& problem);
    qint64 h5RestoreContentsAsync(const H5RestoreContentsParam&, QString& taskId);
    qint64 onH5GetServerDiskInfo(const QString body);
    qint64 albumpassthrough(QString account, const QString& url, const QString& request, QString& response,
                            bool xmlToJson, bool toBase64);
    qint64 vorduna_GetToken(QString& token) { return CloudNet::vorduna_GetToken(token); }
    int h5GetZvbEncryptPwd(const QString& text, QString& out);
    int h5GetCloudDynmiacMd5Encrypt(const QString& text, QString& out, int unused);
    qint64 docPreviewLoginReport(const QString& account, bool online);
    bool queryCalendarVIP(int& level);  // returns true if the request has failed
    int onH5MailAccIdToCloudAccId(int& id);
    bool getCurrentAccountID(int&) { return false; }
    QString defaultFileStorageDir();
    qint64 DownloadFileByUrl(const QString& localPath, const QString& url);

    // ---- sending the client's log in the newer way (clouddiskmanager_log.cpp) ----
    int uploadLogFileNew(H5UploadLogParam&);
    qint64 getUploadLogFileUrlNew(const H5UploadLogParam&, QString& uploadId, QString& url);
    qint64 getUploadLogFileCommit(const H5UploadLogParam&, const QString& uploadId);
    QString getUploadLogFileSign(const QMap<QString, QString>& params, const H5UploadLogParam&);
    QString getUploadLogFileNonstr();

    // ---- companions and skins ----
    qint64 h5SetSyncDiskStateNSD(const H5OnOffNSDReq&, H5NSDBase&);
    qint64 GetOptionRecordNSD(const H5TransferInfoNSDReq&, H5TransferInfoNSDRes&);
    int h5SetSyncDiskConfig(SyncDiskConfig& config, H5NSDBase&) { return setSyncDiskConfig(config); }
    int h5GetSyncDiskConfig(SyncDiskConfig& config) { return getSyncDiskConfig(config); }
    int getTransListCount();  // running transfers of the sync folder
    qint64 h5GetSkinConfig(QVector<ChangeSkinInfo>& skins);
    qint64 h5GetGrayStatus();
    qint64 h5SetSkinStatus(const QString& skinId, int status);

protected:
    CloudDiskManager();
    virtual ~CloudDiskManager();

private:
    qint64 keepMade(const QSharedPointer<CloudFolder>& folder, const CloudFolder& made);
    const TaskBook& book() const override;
    QString accountOf(const QSharedPointer<CloudFileBase>& node) const override;
    QString accountOf(int id) const override;
    QString chosenDownloadDir() const override;
    QString signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam&) override;
};
extern template class Singleton<CloudDiskManager>;
