#pragma once
// What both managers of the classic API offer a host and its pages: listings, file operations, web pages,
// account and companion forwards.
//
// CloudDiskManager serves the transfer tasks of the disk façade, CloudManager the classic tree. What differs
// between them is a fact in Facts, or one of the few virtual questions at the end; nothing here is written
// twice. Each call works on the caller's thread and returns a code, 0 for success. It makes a client of its
// own and keeps nothing of it. Whoever fills a list appends to it. No lock is held across a request.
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

    // ---- folders on this machine (classicmanager_folders.cpp); empty: none could be found or made ----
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

    // ---- what pages do with files (classicmanager_files.cpp) ----
    qint64 h5CreateDir(const H5CreateDirParam&);  // these three answer with event 163, too
    qint64 h5DeleteContent(const H5DeleteContentsParam&);
    qint64 h5MoveContent(const H5MoveContentsParam&);
    qint64 h5GetDiskInfo(const H5GetDiskInfoParam&);  // answers with event 165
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

    // ---- pages of the web, with the user signed in; requests of the host's pages (classicmanager_web.cpp)
    // ----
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

    // ---- accounts and texts in the forms that pages need (classicmanager_account.cpp) ----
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

    // ---- the client's log, sent to its service (classicmanager_log.cpp) ----
    int uploadLogFile(H5UploadLogParam&);  // 0 or -1
    QString getUploadLogFileUrl(const H5UploadLogParam&);
    QJsonObject QstringToJson(const QString& text);

    // ---- the processes that run beside the host (classicmanager_companions.cpp) ----
    qint64 GetTransferInfoNSD(const H5TransferInfoNSDReq&, H5TransferInfoNSDRes&);
    qint64 h5GetMacroStatusNSD(const H5NSDBase&, H5MacroStatusVar&);
    qint64 h5OpenGuideNSD(const H5OpenGuideNSDReq&, H5OpenGuidNSDVar&);
    qint64 h5OnOffNSD(const H5OnOffNSDReq&, H5NSDBase&);
    qint64 OperateTranslateNSD(const H5TransferOperateNSDReq&);
    bool sendAccountData(const QString& account);  // true: it failed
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
        bool knowsKind113;         // the pages' second kind for photos; else it is an ordinary folder
        bool takesRoute;           // a page may name the address that a batch task goes to
        bool takesTicketSource;    // and the one that a ticket is for
        bool tellsSignInFailure;   // else the address is only empty
        bool tellsGroupsError;     // the service's code, else 1
        bool copiesAnywhere;       // batch copies from the drive reach albums and groups, too
        bool storesWithDownloads;  // files that are opened are kept in the person's folder for downloads
        bool isOfDisk;             // it carries the disk façade's tasks
    };
    explicit ClassicManager(const Facts& facts) : m_facts(facts) {}
    virtual ~ClassicManager();

    using Net = QSharedPointer<CloudNetBase>;
    // Clients that are logged in; null with the reason in code. Business type 20 means the node's own.
    static constexpr int NodesOwnType = 20;
    Net getCloudNetEx(QSharedPointer<CloudFileBase> node, qint64& code, int businessType);
    static Net clientFor(const QString& account, int businessType);
    static Net clientForPage(const QString& account, const QString& url);
    static QSharedPointer<CloudNet> personalNet(const QString& account, qint64& code);

    // ---- transfers of a task, whoever keeps it (classicmanager_transfers.cpp) ----
    // Carries the file up; the run has begun, and the caller ends it. The target says where the file goes. 0: its last
    // byte has just arrived; RapidUpload: the service had it already.
    qint64 sendFile(const std::shared_ptr<TaskRun>& run, const QSharedPointer<CloudFile>& file,
                    const CloudNetUploadRequestParam& target);
    std::unique_ptr<DownloadOrigin> originOf(const QSharedPointer<CloudFile>& file);  // for a DownloadRun
    // Has the service give up what it keeps for an unfinished upload.
    static qint64 dropUpload(const QString& account, const QString& taskId);

    // One page of whatever the request names. path: of a family's folder, as the answer tells it.
    qint64 listPage(const H5fileListParam&, FileList& nodes, int& total, QString& path);
    // The next part of a folder of the drive or the safe box, in three tries. 0: the last one; else
    // CloudNetBase::MorePages.
    qint64 fetchFileList(QSharedPointer<CloudFolder> folder, Files& nodes, CloudContentReqBase&, int& total);
    // All of it, unless all downloads are to end. MorePages: its list doesn't end, nodes has what came.
    qint64 listFolder(QSharedPointer<CloudFolder> folder, Files& nodes);
    qint64 rename(const H5RenameParam&, QString& problem, QString* newName);
    // Has the service of that space work through a batch.
    static qint64 startTask(const QString& account, int space, const opCloudContentReq&, QString& taskId);
    // A deletion, a move or a copy names its files by where they lie.
    static QString folderOf(const QString& path) { return path.left(qMax(0, path.lastIndexOf(QLatin1Char('/')))); }

    // Notes that a finished upload went into the folder of captured videos.
    void noteUploaded(const CloudFileBase& file);

    virtual const TaskBook& book() const = 0;  // of the transfers that it carries
    // What only the owner of the nodes knows. Empty: nobody's.
    virtual QString accountOf(const QSharedPointer<CloudFileBase>& node) const = 0;
    virtual QString accountOf(int id) const = 0;  // of a node, or of the user whom a page names
    virtual QString chosenDownloadDir() const = 0;

    // A request to the log service: signed, without a login. The answer, as far as there was one.
    static qint64 askLogService(const QString& url, const QMap<QString, QString>& params, const QString& signature,
                                const QStringList& numbers, const H5UploadLogParam&, QJsonObject& answer);
    // The older way's two steps. Both managers sign, each in its way.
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
    Guarded<QString> m_videoCapDirId;
};
