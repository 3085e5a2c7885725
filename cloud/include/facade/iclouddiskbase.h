#pragma once
// Uploads and downloads files and folders for the host, lists these transfers, and carries out the user's clicks on
// "pause", "start" and "stop". In docs/host/, uploads.md and downloads.md explain the parameters, transfer-lists.md the
// JSON of lists and the status numbers, and hooks.md the events.
//
// Most functions return a code, 0 for success. Any thread may call them, also from a hook. Worker loops keep the
// transfers going. They end with the object or with the process, and can't be started again after that.
//
// The task books (cache/taskbook.h) hold the tasks. This class only remembers which ones were added since their list
// was last empty (TransferBatch).
#include <QAtomicInt>
#include <QJsonArray>
#include <QJsonValue>
#include <QMutex>
#include <QSharedPointer>
#include <QStringList>
#include <QVector>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/api.h"
#include "base/async/threadpool.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/linkrecords.h"
#include "base/records/requests.h"
#include "cache/taskbook.h"
#include "facade/transferlists.h"
#include "schedule/transferfacade.h"

class BulkCommands;
class KeepAwake;
class PageNews;
class TaskMountProcessThread;
class TaskProcessThread;
class TaskStore;
class TransferBatch;

struct DiskSession;
namespace same {
class FolderNames;
}

class CLOUD_API ICloudDiskBase : public TransferFacade {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;

    ICloudDiskBase();
    virtual ~ICloudDiskBase();

    // ---- the user's requests; a host may override them ----
    // Uploads files and folders in the background. docs/host/uploads.md explains the parameters and codes. businessType
    // must be a number less than PersonalPds (net/businesstype.h).
    virtual int h5UploadEx(const QString& psid, int accId, QVector<QString>& paths, QVector<QString>& results,
                           int businessType, int h5CatalogType, const QString& reserved1,
                           const QString& businessRootSid, int reserved2, const QString& seqNo,
                           const QString& upSrvFilePath, const QString& sessionId, int notifyFlag,
                           const QString& dynamicId, const QString& content, int publishMode,
                           const QString& serverParentPath);
    virtual int h5MountUploadEx(const QString& psid, int accId, const QVector<QString>& paths,
                                QVector<QString>& outPaths, int businessType, int h5CatalogType,
                                const QString& serverParentPath, const QString& businessRootSid, int reserved,
                                const QString& seqNo, const QString& upSrvFilePath, const QString& sessionId);
    // The first step of a logout: interrupts the transfers and removes them from memory. Their rows stay for the next
    // login. If this returns 0, call AccountManager::deleteLoginAccount(account, true), which ends the login. Returns
    // -1 if the logout has failed: something still ran after ten seconds, or a new login has begun.
    virtual int accountLoginOut();
    virtual int openFile(int userId, CloudH5DownloadRequest& request, bool isMount);

    // ---- the account ----
    void loadListData();  // call it after each login: loads the user's tasks, also ICloud's; interrupted ones go on
    void loadTask();
    void filterPauseTask(QVector<QString>& lsids);
    QString getCurrentAccount() const;
    int accountId(int) { return 0; }
    bool isAccessDir(int) { return false; }
    static int getH5CurrentUserId() { return m_h5currentUserId; }
    static void h5SetCurrentUserId(int id);
    QString getCurrentDirSid() const;
    void setCurrentDirSid(const QString& sid);
    void refreshAccount(QString account);
    void refreshAccountId(QString account);
    void refreshMountedDrive(const QString& account);  // as refreshAccount(), but the disk's tasks don't go on
    void haveAccountLogin() { m_isHaveNewAccountLogin = 1; }
    void setCutoverStatus(int status) { m_cutoverStatus = status; }  // lasts until the next login
    static void callBackupDiskExe();
    static void closeBackupDiskExe();
    static void callCloudSyncDiskExe();
    static void closeCloudSyncDiskExe();
    int newSyncdiskListCount();
    int BackupdiskListCount();
    int setSyncDiskConfig(SyncDiskConfig& config);

    // ---- worker loops, limits, sleep ----
    void stopAllTransferThreads() { endTransferThreads(); }
    void setUploadTaskLimit(int count);
    void setDownloadTaskLimit(int count);
    void setDormancy(int on);
    int uploadTaskLimit() const override { return m_uploadTaskThreads; }
    int downloadTaskLimit() const override { return m_downloadTaskThreads; }
    std::vector<TaskProcessThread*> otherTaskLoops() const override { return m_nonUpDownTaskProcess; }
    std::vector<TaskProcessThread*> scanLoops() const override { return m_scanTaskProcess; }

    // ---- uploads ----
    int upload(const QString& psid, QVector<QString>& paths, QVector<QString>& results, const QString& seqNo,
               int businessType, int h5CatalogType, const QString& reserved1, const QString& businessRootSid,
               const QString& upSrvFilePath, int uploadFlag, const QString& sessionId, int notifyFlag,
               QString dynamicId, const QString& content, int publishMode, const QString& serverParentPath);
    int uploadCreateDirEx(QSharedPointer<CloudFileBase> folderTask, int h5CatalogType, int uploadFlag,
                          const QString& sessionId, QSharedPointer<CloudFolder> parentFolder) override;
    void scheduleToUploadQueue(QSharedPointer<CloudFileBase> task);
    // Adds the number of files at and below this path to count. Stops and returns true once count is above the limit.
    bool checkLimit(const QString& localPath, int& count, int limit);
    bool checkLimitNt(const std::wstring& localPath, int& count, int limit);
    // Returns whether an upload under this name to this folder (psid) is unfinished. If it was paused or has failed, it
    // starts again. Pass businessType, too, because the roots of several spaces have the same id.
    static constexpr int AnySpace = -1;
    bool hasUploadingTaskByDirectoryAndName(const QString& psid, const QString& name, const QString& localPath = {},
                                            int businessType = AnySpace, const QString& businessRootSid = {});
    bool delOfficeSameUploadTask(const QString& psid, const QString& name);

    // ---- downloads ----
    // A file that was requested by itself replaces the local file of the same name. If somebody changes that file
    // meanwhile, a number is added to the download's name. The same happens to a requested folder whose name is taken.
    int downloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& dir,
                   const QString& sessionId);
    int doAddDownloadBase(QSharedPointer<CloudFileBase> node, bool enqueue, int openMode);
    int downloadDir(QSharedPointer<CloudFileBase> folder) override;
    int openFileById(int userId, CloudH5DownloadRequest& request);
    void notifyOpenFile(int openMode, QString localPath) override;

    // ---- the mounted drive ----
    int mountUpload(const QString& psid, const QVector<QString>& paths, QVector<QString>& outPaths,
                    const QString& seqNo, int businessType, int h5CatalogType, const QString& serverParentPath,
                    const QString& businessRootSid, const QString& upSrvFilePath, int isOfficeFile,
                    const QString& sessionId);
    int mountDownloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& localDir,
                        const QString& seqNo);
    int genMountDownNode(CloudH5DownloadRequest& request, int accId, int pid, const QString& psid,
                         QVector<QSharedPointer<CloudFileBase>>& out, const QString& seqNo);
    int mountDoAddDownloadBase(QSharedPointer<CloudFileBase> node, const QString& localDir, const QString& localDir2,
                               int openMode, cloudcore::Era era = {});
    int mountAddDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& localDir, const QString& localDir2,
                               cloudcore::Era era = {}, TaskScanPtr* scan = nullptr);
    void scanMounted(const QString& lsid) override;
    int pushH5MountLoadCurrentPage(int id) override;
    int pushH5MountToastCurrentPage(int toast) override;
    int mountOpenFileById(int userId, CloudH5DownloadRequest& request);
    int mountDeleteUploadTask(const QVector<int>& ids);

    // ---- commands; type is a ListType (facade/transferlists.h) ----
    int start(const QVector<int>& ids, int type, bool isMount);
    int start(const QVector<QString>& lsids, int type, bool isMount);
    int pause(QVector<int> ids, int type, bool isMount);
    int pause(QVector<QString> lsids, int type, bool isMount);
    int stop(const QVector<int>& ids, int type, bool isMount);
    int stop(const QVector<QString>& lsids, int type, bool isMount);
    int startAll(int type);
    int pauseAll(int type);
    int stopAll(int type, const QVector<int>& ids);
    // ope is an Operation (facade/transferlists.h).
    int h5OperateTransferEx(int userId, int type, int ope, const QVector<int>& ids, const QVector<int>& mountIds,
                            int tag, QString text);
    int h5OperateTransferEx(int userId, int type, int ope, const QVector<QString>& lsids, const QVector<int>& mountIds,
                            int tag, QString text);
    int delCreateDirTaskDBCache();

    // ---- lists ----
    QVector<int> uploadListNew(int userId, int parentId, bool noSort);
    QVector<int> downloadListNew(int userId, int parentId, bool noSort);
    QVector<QString> uploadListNew(int userId, const QString& lsid, bool noSort);
    QVector<QString> downloadListNew(int userId, const QString& lsid, bool noSort);
    QVector<int> finishedListNew(int userId, int parentId, bool noSort);
    QVector<QString> finishedListNew(int userId, const QString& lsid, bool noSort);
    QVector<int> mountUploadList(int accountId, bool noSort);
    QVector<int> mountDownloadList(int accountId, bool noSort);
    QVector<int> mountFinishedList(int accountId, bool noSort);
    void mountTransferListSort(QVector<int>& ids);
    void transferListSortMergeMount(QVector<QString>& keys, QVector<int>& mountIds, QVector<QString>& merged,
                                    bool unused);
    QVector<QString> finishedListMergeMount(int userId);
    QSharedPointer<CloudFileBase> at(int taskId);

    // ---- the transfer list as pages show it ----
    // lsid: empty for the whole list, or that of a folder to list what is in it. startIndex counts from 1.
    int h5transferListNew(int userId, int type, const QString& lsid, int startIndex, int count, QJsonValue& result, int,
                          QString, int);
    void getSpeedAll(qint64& uploadSpeed, qint64& downloadSpeed);

    // ---- news for pages ----
    int h5PushMessage(int messageType);
    int h5PushTransferCount() override;
    int h5PushTransferScanProgress(const QSharedPointer<CloudFolder>& folder);
    void noticeH5PushListModify(int userId, int type, QStringList lsids) override;
    void listingsChange(int userId, const QStringList& sids) override;
    int pushTransferListError(int err, int uploadIngCnt, int newAddCnt);
    int onH5GetTransferCountEx(int userId, int type, QJsonValue& result, int tag, QString text);
    int onH5GetTransferCount(int, int, QJsonValue&) { return 0; }
    int pushH5LoadCurrentPage(int id);
    int pushH5LoadCurrentPage(QString lsid) override;

    // ---- what pages ask for ----
    int h5GetServerFolders(QString id, int type, QJsonValue& answer, std::function<int(int, QString&)> classicPath);
    qint64 requestListPage2(const H5fileListParam& request);
    int requestMumberPage(const H5fileListParam& request);
    qint64 onH5GetDownloadUrl(const CloudH5DownloadRequest& request) { return getDownloadUrl(request); }
    void setDefaultDownloadDir(QString dir);
    QString getDefaultDownloadDir();
    QString defaultDownloadDir() override { return getDefaultDownloadDir(); }
    int h5GetSafeBoxEncryptPwd(const QString& password, QString& out, int type, QString publicKey);
    int h5GetCloudDynamicEncryptPwd(const QString& text, QString& out, int type);
    int h5GetZvbEncryptPwd(const QString& text, QString& out);
    int h5GetCloudDynamicAuthentication(const QString& text, QString& out);
    int h5GetAccountLoginInfo(const QString& account, QString& out, qint64& value);
    int h5SetSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);
    int h5GetCloudDynmiacMd5Encrypt(const QString& text, QString& out, int type);
    int isSupportSim(const QString& account);
    int h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv);

    // ---- web pages, and requests that pages have written themselves ----
    int jumpWebRecycle(int userId);
    int jumpWebChangePassword(int userId);
    int jumpWebDocPreview(int userId, QString documentAddress);
    int jumpWebPlatformUrllink(int userId, QString link);
    int jumpWebZavizo();
    int jumpAIWebchat();
    int jumpWebShare(const QString&, const QString&, const QString&);
    int h5OpenWebExtractFile(const QString& url, int userId);
    int h5OpenWebSite(QString url);
    int dataReporting(QString data);
    static int h5Passthrough(QString account, const QString& url, const QString& request, QString& response, bool, bool,
                             int, int);
    static int h5Passthrough(const QString& url, const QString& request, QString& response, bool, bool, int);
    static int h5AlbumPassthrough(QString account, const QString& url, const QString& request, QString& response, bool,
                                  bool, int, int);
    static int h5AlbumPassthrough(const QString& url, const QString& request, QString& response, bool, bool, int);

    static QAtomicInt m_h5currentUserId;
    static QAtomicInt m_h5currenttype;
    static QString m_h5currentDirId;  // the folder that the page shows; use the next two functions, which lock it
    static QString h5CurrentDirId();
    static void setH5CurrentDirId(const QString& sid);  // an empty sid changes nothing
    static void showPageOf(int userId);                 // if the user changes, the page's folder is forgotten
    static QAtomicInt m_cutoverStatus;
    static QAtomicInt m_asyncTransferOpInProgress;
    static QAtomicInt m_isHaveNewAccountLogin;

protected:
    // ---- start and end of the loops ----
    void init();
    bool endTransferThreads();  // false: a worker still runs and uses this object
    void createAndStartTransTaskProcess(int type, int count, ThreadPool& pool, std::vector<TaskProcessThread*>& loops,
                                        bool hold);
    void createAndStartMountTaskProcess(int type, int count, ThreadPool& pool,
                                        std::vector<TaskMountProcessThread*>& loops, bool isEnabled);
    void ensureMountTaskProcessStarted();
    void handleSleepControl(int flags);

    // ---- queues: addToUploadQueue() and addToDownQueue() leave out paused and failed tasks ----
    void addToUploadQueue(QSharedPointer<CloudFileBase> task);
    void addToUploadQueue(const QVector<QString>& lsids);
    void addToUploadQueue(const QVector<int>& ids);
    void addToUploadQueue(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    void addToDownQueue(const QVector<QString>& lsids);
    void addToDownQueue(const QVector<int>& ids);
    void addToDownQueue(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    bool isUploading(const QString& lsid);
    bool isDownloading(const QString& lsid);
    bool isNonUpDownRuning(const QString& lsid);
    int genDownNode(CloudH5DownloadRequest& request, int accountId, int pid, const QString& psid,
                    QVector<QSharedPointer<CloudFileBase>>& out);

    // ---- commands, by direction ----
    int startUpload(const QVector<int>& ids, bool mount);
    int startUpload(const QVector<QString>& lsids, bool mount);
    int pauseUpload(const QVector<int>& ids, bool mount);
    int pauseUpload(const QVector<QString>& lsids, bool mount);
    int stopUpload(const QVector<int>& ids, bool mount);
    int stopUpload(const QVector<QString>& lsids, bool mount);
    int startDown(const QVector<int>& ids, bool mount);
    int startDown(const QVector<QString>& lsids, bool mount);
    int pauseDown(const QVector<int>& ids, bool mount);
    int pauseDown(const QVector<QString>& lsids, bool mount);
    int stopDown(const QVector<int>& ids, bool mount);
    int stopDown(const QVector<QString>& lsids, bool mount);
    int stopFinish(const QVector<int>& ids, bool mount);
    int stopFinish(const QVector<QString>& lsids, bool mount);
    int startUploadAll();
    int startDownAll();
    int stopUploadAll();
    int stopDownAll();
    int stopFinishAll();
    int pauseUploadAll();
    int pauseDownAll();

    // ---- listings ----
    qint64 doRequestListPage(const H5fileListParam& request);
    qint64 requestList(const H5fileListParam& request, QList<QSharedPointer<CloudFileBase>>& nodes, int& total,
                       QString& text);
    void responseList(QList<QSharedPointer<CloudFileBase>>& nodes, int total, int dirType, int number,
                      QString correlationText, QString text);
    void responseFail(int error, int dirType, int number, QString correlationText);
    int doRquesListMember(const H5fileListParam& request);
    qint64 getDownloadUrl(const CloudH5DownloadRequest& request);
    int deleteUploadTask(const QVector<int>& ids);

    // ---- the mounted drive's queues ----
    int mountUploadCreateDirEx(int pid, QString plsid, QString psid, const QString& localPath,
                               QVector<QString>& results, const QString& seqNo, int businessType, int h5CatalogType,
                               const QString& serverParentPath, const QString& businessRootSid,
                               const QString& upSrvFilePath, int isOfficeFile, const QString& sessionId,
                               cloudcore::Era era = {}, TaskScanPtr* scan = nullptr);
    void mountAddToUploadQueue(const QVector<int>& ids);
    void mountAddToUploadQueue(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    void mountAddToDownQueue(const QVector<int>& ids) { mountAddToUploadQueue(ids); }
    bool mountIsUploading(int id);
    bool mountIsDownloading(int id);

    // ---- rows and totals of the transfer list ----
    int groupH5transferListResponseNew(int start, int count, int type, QVector<QString>& ids, QJsonArray& records, int);
    int groupH5transferListGetAll(int userId, int type, qint64& speedSum, qint64& remainingBytes, qint64& totalBytes,
                                  bool& idle, bool& enableStartAll, bool& enablePauseAll);
    int calcuSpeed(QSharedPointer<CloudFileBase> task, QString& speedText, qint64& speed);
    void transferListSort(QVector<int>& ids, bool upload);

    QString m_currentDirSid;
    QString m_account;
    std::atomic<int> m_userId{-1};
    ThreadPool m_transThreadPool{0, 39, 0, "transferLoop"};
    std::vector<TaskProcessThread*> m_transTaskProcess;
    ThreadPool m_nonUpDownThreadPool{0, 10, 0, "otherTaskLoop"};
    std::vector<TaskProcessThread*> m_nonUpDownTaskProcess;
    ThreadPool m_scanThreadPool{0, 5, 0, "scanLoop"};
    std::vector<TaskProcessThread*> m_scanTaskProcess;
    std::atomic<bool> m_mountTaskProcessStarted{false};
    std::mutex m_mountLoopLock;  // guards m_mountTaskProcess
    std::vector<TaskMountProcessThread*> m_mountTaskProcess;
    std::mutex m_powerRequestLock;
    std::unique_ptr<KeepAwake> m_powerRequest;
    std::mutex m_uploadingTaskLock;
    const std::unique_ptr<TransferBatch> m_uploadingTask;
    std::mutex m_downloadBatchLock;
    const std::unique_ptr<TransferBatch> m_downloadBatchTasks;
    std::atomic<qint64> m_lastDownloadSpeed{0}, m_lastUploadSpeed{0};
    std::atomic<qint64> m_lastDownloadSpeedTick{0}, m_lastUploadSpeedTick{0};
    QMutex m_addDownloadLock;  // guards the next six members, the speed statistic
    QVector<double> m_uploadSamples;
    qint64 s_beginTimestamp = 0, f_pos = 0;
    bool m_uploadSampleRestart = true;
    qint64 s_endTimestamp = 0, l_pos = 0;
    std::atomic<int> m_dormancy{1};
    std::atomic<int> m_uploadTaskThreads{0};
    std::atomic<int> m_downloadTaskThreads{0};
    QString m_defaultDownloadDir;

private:
    // If the user opens a file and an earlier download has left a copy, tells the host to open that copy. But an
    // outdated copy is opened only if the user has edited it. Returns false if the file still has to be downloaded, for
    // example because the cloud has a newer version.
    bool openLocalExistFile(CloudFile& task, const QString& dir);
    // Loads the account's tasks, unless they are loaded already. Returns null if the account is empty, or if a newer
    // login or logout has begun.
    std::shared_ptr<const DiskSession> logIn(const QString& name);
    bool logOut();
    void loadTasksOf(const QString& account, int userId);
    // Returns the id of the account whose tasks a page means by `userId`. Hosts can use numbers of their own: an id
    // that no account has means the user who is logged in.
    int ownerOf(int userId) const;
    // Returns the session for a request that adds transfers; the caller holds it until the request ends. Returns null
    // if nobody is logged in or isMeant() refuses the session. Waits for a login that is under way. First carries out
    // waiting clicks on "pause all" and "start all", because these must not affect the new transfers.
    std::shared_ptr<const DiskSession> sessionFor(const TaskStore& tasks,
                                                  const std::function<bool(const DiskSession&)>& isMeant);
    std::shared_ptr<const DiskSession> sessionOf(int userId, const TaskStore& tasks);
    std::shared_ptr<const DiskSession> sessionOf(const QString& account, const TaskStore& tasks);
    void goOnWithMountedDrive();
    void startMounted(const QVector<int>& ids);
    // Queues the task by calling queueTask(). For a folder, also carries out a scan, if one can begin now. With
    // scanOfCaller, the caller gets the scan instead and has to carry it out later, by scanForRequest().
    qint64 beginMounted(const QSharedPointer<CloudFileBase>& task, TaskScanPtr* scanOfCaller,
                        const std::function<void()>& queueTask);
    qint64 beginMounted(const QSharedPointer<CloudFileBase>& task, TaskScanPtr* scanOfCaller = nullptr);
    // Scan a folder on the mounted drive. If an earlier scan couldn't reach the service, pass its error as outOfReach:
    // then this scan fails with the same error at once, instead of waiting for another time-out. If a scan is broken
    // off, scanMounted() returns ScanBrokenOff. scanForRequest() then returns StopRequested if the folder was stopped,
    // or Ok if it is scanned again later.
    qint64 scanForRequest(const TaskScanPtr& scan, qint64 outOfReach = 0);
    qint64 scanMounted(const TaskScanPtr& scan, qint64 outOfReach = 0);
    // Prepares an unfinished folder task for another scan, because the folder was requested again. Returns false if the
    // task has just ended.
    static bool prepareRescan(TaskStore& tasks, const QSharedPointer<CloudFileBase>& folder);
    bool goOnWithMounted(const QSharedPointer<CloudFileBase>& known, qint64& code, TaskScanPtr* scanOfCaller = nullptr);
    void forgetBatches();
    static QVector<QSharedPointer<CloudFileBase>> unfinishedRoots(cloudcore::Direction direction);
    void rememberUploads(const QVector<QSharedPointer<CloudFileBase>>& tasks);  // adds them to m_uploadingTask
    void rememberDownloads(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    void forgetUploads(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    void forgetDownloads(const QVector<QSharedPointer<CloudFileBase>>& tasks);
    bool forgetUploadsThatEnded();  // if no upload is unfinished, empties m_uploadingTask and returns true
    void forgetDownloadsThatEnded();
    // Adds a download task. If the same file is being downloaded already, its task goes on, and `node` is set to that.
    // If openLocalExistFile() returns true, the host opens a local copy, and no task is added.
    int addDownload(QSharedPointer<CloudFileBase>& node, bool enqueue, int openMode, cloudcore::Era era);
    void noteSpeed(bool isUpload, qint64 speed, qint64 remaining, qint64 total);
    void restartSpeedStatistic();  // the caller holds m_addDownloadLock
    void signalTransferThreads();
    bool awaitTransferThreads();
    struct UploadRequest;
    int dropUselessPaths(UploadRequest& request);
    // Returns a task of m_uploadingTask that uploads to this folder under this name, and for which isMeant() returns
    // true; or null.
    QSharedPointer<CloudFileBase> findUpload(const TaskStore& store, const QString& psid, const QString& name,
                                             const std::function<bool(const CloudFileBase&)>& isMeant);
    QSharedPointer<CloudFileBase> uploadLike(const TaskStore& store, const CloudFileBase& asked,
                                             same::FolderNames& names);
    // Stops an older upload from the same local path if a folder has replaced the file there, or a file the folder.
    // That upload could only fail.
    void stopFormer(const TaskStore& store, const CloudFileBase& asked);
    // Lets an unfinished task go on that was requested again; a folder is scanned again, too. Returns false if the
    // folder's task has just ended: then the request needs a new task.
    bool goOnWith(const QSharedPointer<CloudFileBase>& known, int notifyFlag);
    int postToGroup(UploadRequest& request);
    QSharedPointer<CloudFileBase> makeUpload(const UploadRequest& request, const QString& path);

    mutable QMutex m_textLock;          // guards m_account, m_currentDirSid and m_defaultDownloadDir
    std::atomic<int> m_lastUserId{-1};  // kept after a logout, because the page may still show this user
    std::unique_ptr<PageNews> m_news;
    const std::unique_ptr<BulkCommands> m_bulk;  // last, so that it's destroyed first: its jobs use the other members
};
