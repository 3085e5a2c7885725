#pragma once
// The classic façade. With it, the host lists the folders of the classic tree, and uploads and downloads files. These
// transfers have lists of their own, apart from those of ICloudDisk.
//
// Files, folders and transfers are named by their node ids in the tree (cache/cloudcache.h). Ten threads upload and
// five download; at most eight and four of them work on large files. Most members return a code, 0 for success. Any
// thread may call any member, also in a hook.
//
// docs/host/classic-tree.md shows how to list folders.
//
// There are three ways to name a user:
//  - Pages use the id of the mail account (account/mailaccount.h).
//  - The tree uses the id of the account's node. openFile() and h5transferListEx() take this one as userId.
//  - Records such as H5fileListParam have the account's name.
#include <QAtomicInt>
#include <QJsonArray>
#include <QJsonObject>
#include <QJsonValue>
#include <QSharedPointer>
#include <QStringList>
#include <QVector>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>

#include "base/api.h"
#include "base/async/consumer.h"
#include "base/async/producer.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/linkrecords.h"
#include "base/records/requests.h"
#include "base/tree.h"
#include "cache/taskbook.h"
#include "facade/transferlists.h"

class KeepAwake;
class OpenRequest;
class PageNews;
struct OpenScan;

class CLOUD_API ICloudBase : public Tree {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;

    ICloudBase();
    virtual ~ICloudBase();

    // ---- the tree (icloudbase_tree.cpp) ----
    int childNumber(int id) const override;
    int childAt(int id, int row) const override;
    int parent(int id) const override;
    int index(int id) const override;
    QString name(int id) const override;
    int fileNumber(int id);
    int fileIndex(int id);
    FilePtr at(int id);
    int accountId(int id);
    void refreshAccount(QString account);
    int getDefaultDir();
    bool isAccessDir(int id);
    QString defaultNewFolderName(int parentId);
    bool dirExists(const QString& name, int parentId);
    bool fileExists(const QString& name, int parentId);
    // sync() and setCurrentDir() list the folder in the background. Without force, a folder that was listed in the last
    // ten minutes isn't listed again. sync() takes -1 for the current folder.
    void sync(int dirId, bool force);
    void setCurrentDir(int dirId);
    int getCurrentDir() { return m_currentDir; }
    int getDirStatus(int id);  // 11: being listed, 12: listed, 13: failed
    QList<int> absolutePath(int id);

    // Tells whether requests still look for files to transfer. Until they have ended, the transfer lists are
    // incomplete. WaitsForLogin: a search was interrupted, for example because the local disk was full. It goes on
    // after the next login, or when the next façade is created.
    enum class Search { Over, WaitsForLogin, GoesOn };
    static Search searchOf(int accountId);

    // ---- requests of the user; a host may override these ----
    virtual int h5UploadEx(const QString& psid, int accountId, const QVector<QString>& paths,
                           QVector<QString>& failedFolders, int businessType, int catalogKind,
                           const QString& serverFilePath, const QString& businessRootSid, int unused,
                           const QString& seqNo);
    virtual int h5UploadEx(const QString& psid, int accountId, const QVector<QString>& paths, int businessType,
                           int catalogKind, const QString& serverFilePath, const QString& businessRootSid, int unused,
                           const QString& seqNo);
    virtual int openFile(int userId, CloudH5DownloadRequest& request);

    // ---- uploads ----
    int upload(int parentId, const QVector<QString>& paths, int businessType, int isOfficeFile);
    int upload(int parentId, const QVector<QString>& paths, QVector<QString>& failedFolders, int businessType,
               int isOfficeFile);
    bool checkLimit(const QString& localPath, int& count, int limit);  // true: there are more files than `limit`
    bool delOfficeSameUploadTask(const QString& psid, const QString& name);

    // ---- downloads ----
    int download(const QVector<int>& ids, const QString& dir);
    int downloadEx(const QVector<CloudH5DownloadRequest>& requests, int accountId, const QString& dir);
    int openFileById(int id, bool flag);
    qint64 onH5GetDownloadUrl(const CloudH5DownloadRequest& request) { return getDownloadUrl(request); }

    // ---- commands; type is a ListType, ope an Operation (facade/transferlists.h) ----
    int start(int id);
    int pause(int id);
    int stop(int id);
    int start(const QVector<int>& ids);
    int pause(QVector<int> ids);
    int stop(const QVector<int>& ids);
    int startAll(int type);
    int pauseAll(int type);
    int stopAll(int type, const QVector<int>& ids);
    int h5OperateTransfer(int userId, int type, int ope, const QVector<int>& ids);
    int h5OperateTransferEx(int userId, int type, int ope, const QVector<int>& ids, int number, QString text);

    // ---- lists, counts and news for pages ----
    QVector<int> uploadList(int accountId);
    QVector<int> downloadList(int accountId);
    QVector<int> finishedList(int accountId);
    int h5transferListEx(int userId, int type, int startIndex, int count, QJsonValue& result, int number, QString text,
                         int filterCond);
    void getSpeedAll(int accountId, qint64& uploadSpeed, qint64& downloadSpeed);
    int onH5GetTransferCount(int userId, int type, QJsonValue& result);
    int onH5GetTransferCountEx(int userId, int type, QJsonValue& result, int number, QString text);
    int newSyncdiskListCount();
    int BackupdiskListCount();
    int h5PushMessage(int messageType);
    int h5PushTransferCount();
    int getCurrentStatus(int accountId);

    // ---- listings ----
    qint64 requestListPage2(const H5fileListParam& request);
    int requestMumberPage(const H5fileListParam& request);
    int h5GetServerFolders(int fileId, int kind, QJsonValue& result);

    // ---- the account ----
    QString getCurrentAccount();
    int accountLoginOut();
    void haveAccountLogin();
    static void h5SetCurrentUserId(int userId);
    static int getH5CurrentUserId() { return m_h5currentUserId; }
    int onH5MailAccIdToCloudAccId(int& id);
    int onH5CloudAccIdToMailAccId(int& id);
    void setDormancy(int on) { m_dormancy = on; }
    void setUploadTaskLimit(int count) { m_uploadTaskLimit = count; }
    void setDownloadTaskLimit(int count) { m_downloadTaskLimit = count; }

    // ---- web pages, pass-throughs, companions ----
    int jumpWebRecycle(int folderId);
    int jumpWebChangePassword(int folderId);
    int jumpWebDocPreview(int folderId, QString docUrl);
    int jumpWebZavizo();
    int jumpWebShare(const QString& shareLink, const QString& unused, const QString& accessCode);
    int jumpAIWebchat();
    int h5OpenWebExtractFile(const QString& url, int userId);
    int h5OpenWebSite(QString url);
    static int h5Passthrough(QString account, const QString& url, const QString& request, QString& response,
                             bool xmlToJson, bool toBase64, int unused);
    static int h5Passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                             bool toBase64);
    int h5GetSafeBoxEncryptPwd(const QString& password, QString& out);
    int h5GetCloudDynamicEncryptPwd(const QString& text, QString& out);
    int h5GetCloudDynamicAuthentication(const QString& text, QString& out);
    int h5AesEncrypt(const QString& text, QString& out, const QByteArray& key, const QByteArray& iv);
    int h5GetAccountLoginInfo(const QString& account, QString& token, qint64& value);
    int h5SetSafeBoxSession(const QString& account, const QString& session, const QString& time, qint64 value);
    int isSupportSim(const QString& account);
    int setSyncDiskConfig(SyncDiskConfig& config);
    static void callCloudSyncDiskExe();
    static void closeCloudSyncDiskExe();
    static void callBackupDiskExe();
    static void closeBackupDiskExe();
    void NGBuryingPonte(int accountId, int point);  // does nothing, but hosts may call it

    static Producer m_uploadProducer;
    static Producer m_downProducer;
    static QVector<Consumer*> m_uploadConsumers;
    static QVector<Consumer*> m_downConsumers;
    static QString m_h5currentDirId;
    static QAtomicInt m_h5currentUserId;
    static QAtomicInt m_h5currenttype;
    static QAtomicInt m_isHaveNewAccountLogin;

protected:
    // For derived classes. Their constructors call init() at the end, because it starts threads that call virtual
    // members.
    enum class Workers { BeginLater };
    explicit ICloudBase(Workers);
    void init();
    void loadListData();
    void refreshCacheThread();  // saves changes every three seconds until the façade ends
    void handleSleepControl(int flags);
    bool endWork(std::chrono::milliseconds limit);  // false: a thread still uses this object
    static QString h5CurrentDirId();                // reads m_h5currentDirId under its lock
    static void setH5CurrentDirId(const QString& sid);
    static void showPageOf(int userId);               // sets the page's user; for a new one, clears h5CurrentDirId()
    static void leavePageOf(const QString& account);  // clears h5CurrentDirId() if the page is this account's
    static void awaitLists();                         // waits until init() has loaded the transfer lists

    // ---- refreshing folders ----
    void currentIDBuryingPointe(int dirId);  // does nothing; called when the user opens another folder
    void refreshAccountDir(QSharedPointer<CloudFolder> account);
    void refreshDir(QSharedPointer<CloudFolder> folder);
    void fileAccountIdReplace(int& id);  // replaces an account's id by that of the root of its personal disk
    int refreshStartNotify(int id);
    void refreshStopNotify(int id, int error);

    // ---- uploads ----
    int uploadGetPidGroup(const QString& psid, int accountId);
    int uploadCreateDirEx(int parentId, const QString& localPath, int businessType, int isOfficeFile);
    int uploadCreateDirEx(int parentId, const QString& localPath, QVector<QString>& failedFolders, int businessType,
                          int isOfficeFile);
    int uploadCreateDir(int parentId, const QString& localPath, const QString& path, QVector<FilePtr>& nodes,
                        int businessType);
    void addToUploadQueue(const QVector<int>& ids);
    void addToUploadQueue(const QVector<FilePtr>& nodes);
    bool isUploading(int id);
    int doUpload(int id);
    virtual int doUploadFile(QSharedPointer<CloudFile> file);
    virtual int doUploadFolder(QSharedPointer<CloudFolder> folder);
    bool checkNetwork();

    // ---- downloads ----
    int addDownload(const QVector<int>& ids, const QString& dir);
    int addDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& dir, const QString& rootDir);
    int doAddDownloadBase(FilePtr node, const QString& dir, const QString& rootDir, int mode);
    void addToDownQueue(const QVector<int>& ids);
    bool isDownloading(int id);
    int addDownVirtualNode(CloudH5DownloadRequest& request, QSharedPointer<CloudFolder> virtualFolder, int& id);
    int doDownload(int id);
    int doDownloadFolder(QSharedPointer<CloudFolder> folder);
    void localTransferTask(int accountId);
    qint64 getDownloadUrl(const CloudH5DownloadRequest& request);

    // ---- commands for uploads, for downloads, and for finished transfers ----
    int startDown(const QVector<int>& ids);
    int startUpload(const QVector<int>& ids);
    int pauseDown(const QVector<int>& ids);
    int pauseUpload(const QVector<int>& ids);
    int stopDown(const QVector<int>& ids);
    int stopUpload(const QVector<int>& ids);
    int stopFinish(const QVector<int>& ids);
    int startDownAll();
    int startUploadAll();
    int pauseDownAll();
    int pauseUploadAll();
    int stopDownAll();
    int stopUploadAll();
    int stopFinishAll();
    int deleteUploadTask(const QVector<int>& ids);

    // ---- pages ----
    int pushH5LoadCurrentPage(int id);
    int pushTransferListError(int code, int uploadingCount, int newAddCount);
    void checkError(int accountId, int errorCode);
    int groupH5transferListResponse(int startIndex, int count, int type, QVector<int>& ids, QJsonArray& records,
                                    int filterCond, qint64& speedSum);
    int groupH5syncListResponse(int startIndex, int count, int type, QVector<int>& ids, QJsonArray& records,
                                int filterCond, qint64& speedSum);
    int calcuSpeed(QSharedPointer<CloudFile> file, QString& text, qint64& speed);
    void transferListSort(QVector<int>& ids, bool isUpload);
    virtual qint64 doRequestListPage(const H5fileListParam& request);
    virtual qint64 requestList(const H5fileListParam& request, QList<FilePtr>& nodes, int& total);
    int doRequestListPage(QSharedPointer<CloudFolder> folder, const H5fileListParam& request);
    int doRquesListMember(const H5fileListParam& request);
    void responseList(QList<FilePtr>& nodes, int total, int dirType, int number, QString text);
    void responseFail(int error, int dirType, int number, QString text);

    std::atomic<int> m_currentDir{-1};
    QString m_account;
    std::atomic<int> m_dormancy{1};
    std::atomic<int> m_uploadTaskLimit{0};
    std::atomic<int> m_downloadTaskLimit{0};
    std::unique_ptr<KeepAwake> m_powerRequest;
    std::mutex m_powerRequestMutex;

private:
    // ---- threads and account ----
    static void hasLoaded();
    static void inBackground(std::function<void()> job);  // endWork() waits for the job
    static bool sleep(std::chrono::milliseconds time);    // false: the façade is ending
    static bool awaitNextStart();                         // waits after a failed upload; false: the façade is ending
    static void startConsumers(const QVector<Consumer*>& consumers);
    int refreshNow(int folderId);
    void refreshAnyDir(const QSharedPointer<CloudFolder>& folder);  // `folder` may also be an account
    void forceRefresh(const QSharedPointer<CloudFolder>& folder);   // even if it was just listed, or is being listed
    void listInBackground(const QSharedPointer<CloudFolder>& folder);
    void listAccountInBackground(const QSharedPointer<CloudFolder>& account);

    // ---- uploads ----
    struct UploadScan;
    int h5Upload(const QString& psid, int accountId, const QVector<QString>& paths, QVector<QString>* failedFolders,
                 int businessType, int catalogKind, const QString& serverFilePath, const QString& businessRootSid,
                 const QString& seqNo);
    int upload(int parentId, const QVector<QString>& paths, UploadScan& scan);
    int scanForUpload(const OpenScan& due, UploadScan& scan);
    int scanFolder(const OpenScan& due, const QString& localPath, UploadScan& scan);
    static int findOrCreate(const QString& localPath, int parentId, UploadScan& scan, int& folder);
    static int findOrCreateAtService(const QString& localPath, int parentId, UploadScan& scan, int& folder);
    int listAsFailed(const OpenScan& due, const QString& localPath, int failure, UploadScan& scan);
    int scanAgain(const FilePtr& entry);
    int addUploads(const QVector<FilePtr>& nodes, UploadScan& scan, const OpenScan& done, QVector<OpenScan>& below);
    // Continues the account's upload requests that were interrupted, for example by a logout. Stops when the era ends.
    void goOnWithUploads(int account, cloudcore::Era era);
    void sendAgainIfSaved(const FilePtr& node, cloudcore::Era era);
    static void endSent();  // ends the tasks of files whose bytes are at the service
    int addVirtualFolder(int accountId, const QString& psid, int businessType, int catalogKind,
                         const QString& serverFilePath, const QString& businessRootSid, const QString& seqNo);

    // ---- downloads ----
    int downloadNode(const OpenScan& due, OpenRequest& request);
    int scanForDownload(const OpenScan& due, OpenRequest& request);
    int makeFolderEntry(const OpenScan& due, qint64 failure, FilePtr& entry);
    int listAsFailed(const OpenScan& due, qint64 failure, OpenRequest& request);
    int listAgain(const QSharedPointer<CloudFolder>& entry);
    void goOnWithDownloads(int account, cloudcore::Era era);  // like goOnWithUploads()
    int makeDownload(const FilePtr& node, const QString& dir, const QString& rootDir, int mode, FilePtr& entry);
    int addDownloads(const QVector<FilePtr>& entries, OpenRequest& request, const OpenScan& done,
                     QVector<OpenScan>& below);
    int addDownloads(const QVector<FilePtr>& entries, cloudcore::Era era, const std::function<void()>& writeRest = {});
    bool openLocalExistFile(CloudFile& file, const QString& dir);  // false: the file has to be downloaded
    void notifyOpenFile(int notifyFlag, QString path);
    void tellDownloads(const QVector<TaskRunPtr>& runs, const QVector<cloudcore::Ending>& endings);

    // ---- commands and pages ----
    void deleteSetAside();  // asks the service to delete what it has received of stopped uploads
    int commandAll(const std::function<QVector<int>(int account)>& list,
                   int (ICloudBase::*command)(const QVector<int>&));
    qint64 answerWithList(const H5fileListParam& request);
    // Tells pages that the node's folder has changed. The node may have left the tree. isListedLater: the service lists
    // a new file only a moment after its last byte, so pages are told a little later.
    int pushChangedFolder(const FilePtr& node, int account, bool isListedLater = false);
    // Returns an empty object, and logs that, if the user or the type is unknown.
    QJsonObject transferCounts(int userId, int type, bool withCompanions);

    mutable QMutex m_textLock;  // guards m_account
    const std::unique_ptr<PageNews> m_news;

    // Other threads than the workers may still call this object, for example when they have written a small file to the
    // local disk. They hold a copy of m_use meanwhile, and endWork() waits until all copies are gone.
    std::shared_ptr<void> m_use;
    // All workers. endWork() needs this list because at the end of the process, the static m_uploadConsumers and
    // m_downConsumers may be destroyed before this object.
    QVector<Consumer*> m_workers;
};
