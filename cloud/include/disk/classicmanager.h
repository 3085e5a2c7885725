#pragma once
// The base of the two managers that use the classic API: CloudDiskManager for the disk, CloudManager for the classic
// tree. They differ in Facts and in the virtual functions near the end.
//
// Functions work on the caller's thread; most return 0 for success.
#include <QAtomicInt>
#include <QJsonObject>
#include <QList>
#include <QSharedPointer>
#include <QVector>
#include <functional>
#include <memory>

#include "base/api.h"
#include "base/async/guarded.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/linkrecords.h"
#include "base/records/requests.h"
#include "cache/taskbook.h"
#include "net/classic/cloudnet.h"
#include "net/classic/records.h"
#include "net/pds/records.h"

class AccountWatch;
class DownloadOrigin;
class TaskRun;

class CLOUD_API ClassicManager {
public:
    using Files = QVector<QSharedPointer<CloudFileBase>>;
    using FileList = QList<QSharedPointer<CloudFileBase>>;

    // ---- folders on this computer (classicmanager_folders.cpp); an empty path: none could be found or created ----
    QString cloudFileStorageDir();
    QString mkDownloadDefaultDir();
    QString mkSyncDefaultDir(int selector = -1);
    int validSyncDir(int accountId, const QString& localPath);

    // ---- listings (classicmanager_lists.cpp) ----
    qint64 h5GetMemberList(const H5fileListParam&, FileList& members, int& total);
    int getContentInfo(const QSharedPointer<CloudFile>& source, QSharedPointer<CloudFile>& file);
    void setCurrentDir(int id) { m_currentDir = id; }
    qint64 h5GetDynamicInfo(const H5fileListParam&, QVector<QSharedPointer<UserLatestDynamicInfo>>& posts);
    qint64 h5GetCatalogInfo(const H5fileListParam&, QVector<QSharedPointer<CloudFolder>>& catalogs);

    // ---- operations on files (classicmanager_files.cpp) ----
    // The first three also send EventOperationDone to the host, and h5GetDiskInfo() sends EventDiskSize. But if the
    // user has logged out meanwhile, nothing is sent.
    qint64 h5CreateDir(const H5CreateDirParam&);
    qint64 h5DeleteContent(const H5DeleteContentsParam&);
    qint64 h5MoveContent(const H5MoveContentsParam&);
    qint64 h5GetDiskInfo(const H5GetDiskInfoParam&);
    qint64 h5GetFileVerInfo(const CloudContentReqBase&, QVector<CloudFile>& versions);
    qint64 h5MgtFileVer(const CloudContentReqBase&, const QString version);
    qint64 h5CopyContents(const H5TransferContentsParam&);
    qint64 h5TransferContentsAsync(const H5TransferContentsParam&, QString& taskId);
    qint64 h5DeleteContentsAsync(const H5DeleteContentsParam&, QString& taskId);
    qint64 h5MoveContentsAsync(const H5MoveContentsParam&, QString& taskId);
    qint64 h5QueryTaskAsync(const H5QueryBatchsDetailParam&, AsyncTaskInfo&);
    int setH5currentDirId(int userId, QString) { return m_h5CurrentUserId = userId, 0; }
    int getCloudFileBaseType(int h5CatalogType, int businessType, bool isFile) const;
    int getH5CatalogType(int baseType) const;

    // ---- web pages with the user logged in, and requests of the host's pages (classicmanager_web.cpp) ----
    int getRecycleUrl(QSharedPointer<CloudFileBase> node, QString& url);
    int getChangePasswordUrl(QSharedPointer<CloudFileBase> node, QString& url);
    int getZavizoWebAuthenticationUrl(QSharedPointer<CloudFileBase> node, QString& url);
    int getZavizoWebUrl(QSharedPointer<CloudFileBase> node, QString& url);
    int getAIWebchatUrl(QSharedPointer<CloudFileBase> node, QString& url);
    int getShareUrl(QSharedPointer<CloudFileBase> node, QString& url, const QString& shareLink, const QString& unused,
                    const QString& accessCode);
    int getWebLoginUrl(int id, QString& url);
    qint64 passthrough(QString account, const QString& url, const QString& request, QString& response, bool xmlToJson,
                       bool toBase64);
    qint64 passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson, bool toBase64);
    int downloadFileNotLogin(const QString& url, const QString& localPath);
    qint64 h5GetDownloadUrl(const CloudH5DownloadRequest&, QString& url);

    // ---- accounts, and encrypted texts for pages (classicmanager_account.cpp) ----
    int h5SafeBoxEncrypt(const QString& password, QString& out, int kind = 0, QString text = {});
    int h5GetCloudDynamicEncryptPwd(const QString& text, QString& out, int unused = 0);
    int h5GetCloudDynamicAuthentication(const QString& text, QString& out);
    int h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv);
    int h5GetAccountLoginInfo(const QString& account, QString& token, qint64& value);
    int h5SetSafeBoxSession(const QString& account, const QString& session, const QString& time, qint64 value);
    int h5GetAccountTicket(const QString& account, QString& source, QString& ticket);
    int isSupportSim(const QString& account);
    void deleteNetLoginAccount(const QString& account) { CloudNetBase::deleteNetLoginAccount(account); }
    qint64 docPreviewLoginReport(const QString& account, bool online);

    // ---- sending the client's log to the service (classicmanager_log.cpp) ----
    int uploadLogFile(H5UploadLogParam&);  // returns 0, or -1 on failure
    QString getUploadLogFileUrl(const H5UploadLogParam&);
    QJsonObject QstringToJson(const QString& text);

    // ---- companions (classicmanager_companions.cpp) ----
    qint64 GetTransferInfoNSD(const H5TransferInfoNSDReq&, H5TransferInfoNSDRes&);
    qint64 h5GetMacroStatusNSD(const H5NSDBase&, H5MacroStatusVar&);
    qint64 h5OpenGuideNSD(const H5OpenGuideNSDReq&, H5OpenGuidNSDVar&);
    qint64 h5OnOffNSD(const H5OnOffNSDReq&, H5NSDBase&);
    qint64 OperateTranslateNSD(const H5TransferOperateNSDReq&);
    bool sendAccountData(const QString& account);  // true: failed
    int setSyncDiskConfig(SyncDiskConfig&);
    int setSyncDiskConfig(int unused, QString account, QString syncDiskPath, int status, int reason);
    int getSyncDiskConfig(SyncDiskConfig&);
    bool isSyncDiskConnected();
    int checkSyncTask(const QString& account, const int& optType, int& taskStatus);
    bool closeCloudSyncDiskExe();
    bool callCloudSyncDiskExe();
    bool immediatelySync();
    int sendLogoutToSyncDisk(const QString& account);
    int clearSyncTaskRec(const QString& account);
    bool closeBackupDiskExe();
    bool callBackupDiskExe();
    int getBackupTransListCount();

    // ---- videos that the host has captured ----
    qint64 createVideoCapDir(QString account, QString& catalogId);
    qint64 uploadCapVideo(QString account, QString filePath);
    bool getVideoCapUpload() const { return m_videoCapUpload != 0; }
    void resetVideoCapUpload() { m_videoCapUpload = 0; }

protected:
    struct Facts {
        bool knowsKind113;         // false: the pages' type 113 (a family's music) counts as an ordinary folder
        bool takesRoute;           // a page may choose which server makes its background copies
        bool takesTicketSource;    // a page may choose for which web site it gets a login ticket
        bool tellsSignInFailure;   // true: signedInPage() returns why the login for the web page failed; false: 0
        bool tellsGroupsError;     // true: a failed listing of the groups returns the service's code; false: 1
        bool copiesAnywhere;       // background copies from the personal disk can also go to albums and groups
        bool storesWithDownloads;  // opened files are kept in the user's download folder
        bool isOfDisk;             // true for CloudDiskManager
    };
    explicit ClassicManager(const Facts& facts) : m_facts(facts) {}
    virtual ~ClassicManager();

    using Net = QSharedPointer<CloudNetBase>;
    // These functions return a client that is logged in, or null; `code` then tells why. If getCloudNetEx() gets the
    // businessType NodesOwnType, the client is for the space in which the node lies.
    static constexpr int NodesOwnType = 20;
    Net getCloudNetEx(QSharedPointer<CloudFileBase> node, qint64& code, int businessType);
    static Net clientFor(const QString& account, int businessType);
    static Net clientForPage(const QString& account, const QString& url);
    static QSharedPointer<CloudNet> personalNet(const QString& account, qint64& code);

    // ---- transfers (classicmanager_transfers.cpp) ----
    // Uploads the file of a run that has begun; the caller ends the run. target names the folder at the service.
    // Returns 0 if all bytes were sent, and RapidUpload if the service has the content already.
    qint64 sendFile(const std::shared_ptr<TaskRun>& run, const QSharedPointer<CloudFile>& file,
                    const CloudNetUploadRequestParam& target);
    std::unique_ptr<DownloadOrigin> originOf(const QSharedPointer<CloudFile>& file);  // for a DownloadRun
    static qint64 dropUpload(const QString& account, const QString& taskId);

    // Lists one page of a folder, or of the account's families or groups. Sets `path` only for folders of families.
    qint64 listPage(const H5fileListParam&, FileList& nodes, int& total, QString& path);
    // Lists the next part of a folder of the personal disk or the safe box, with up to three tries. Returns 0 for the
    // last part, and CloudNetBase::MorePages for those before.
    qint64 fetchFileList(QSharedPointer<CloudFolder> folder, Files& nodes, CloudContentReqBase&, int& total);
    // Lists the whole folder. Returns ListingStopped if mustStopListing() has ended the listing. Returns MorePages if
    // the service announces more and more pages without end. Then `nodes` has what arrived.
    qint64 listFolder(QSharedPointer<CloudFolder> folder, Files& nodes);
    qint64 rename(const H5RenameParam&, QString& problem, QString* newName);
    // Has the service copy, move, delete or restore many items in the background. taskId is the id of this job.
    static qint64 startTask(const QString& account, int space, const opCloudContentReq&, QString& taskId);
    static QString folderOf(const QString& path) { return path.left(qMax(0, path.lastIndexOf(QLatin1Char('/')))); }

    // If this upload went into the folder of captured videos, notes it for getVideoCapUpload().
    void noteUploaded(const CloudFileBase& file);

    virtual const TaskBook& book() const = 0;  // the tasks that this manager transfers
    // If the account isn't known, CloudManager returns an empty text, and CloudDiskManager mostly the current account.
    virtual QString accountOf(const QSharedPointer<CloudFileBase>& node) const = 0;
    virtual QString accountOf(int id) const = 0;  // CloudManager: a node's id; CloudDiskManager: the page's userID
    virtual QString chosenDownloadDir() const = 0;

    // Sends a signed request to the log service, without a login.
    static qint64 askLogService(const QString& url, const QMap<QString, QString>& params, const QString& signature,
                                const QStringList& numbers, const H5UploadLogParam&, QJsonObject& answer);
    // Signs a request of uploadLogFile() or getUploadLogFileUrl().
    virtual QString signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam&) = 0;

    const Facts m_facts;
    QAtomicInt m_currentDir{-1};
    QAtomicInt m_h5CurrentUserId{-1};

private:
    qint64 findAgain(const CloudFile& file, QSharedPointer<CloudFile>& now);
    qint64 listPlace(const CloudFile& file, const QString& sid, const QString& path, int kind, Files& nodes);
    using SignIn = qint64 (CloudNet::*)(QString& address);
    int signedInPage(const QString& account, SignIn, const QString& page, QString& url);
    static void tellDone(const AccountWatch&, int operation, qint64 code, int requestSeq, const QString& requestTag,
                         const CloudFolder&);
    qint64 createDir(const H5CreateDirParam&, QSharedPointer<CloudFolder>&);
    qint64 deleteContent(const H5DeleteContentsParam&);
    qint64 moveContent(const H5MoveContentsParam&);

    QAtomicInt m_videoCapUpload{0};
    cloudcore::Guarded<QString> m_videoCapDirId;
};
