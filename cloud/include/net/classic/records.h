#pragma once
// The arguments and results of the classic API's operations. The API calls a folder "catalog" and a file "content".
#include <QDateTime>
#include <QString>
#include <QStringList>
#include <functional>

#include "base/api.h"

struct CloudNetUploadResponse;

struct CLOUD_API CloudNetUploadRequestParam {
    QString folderID;  // the folder that receives the file
    int operation = 0;
    int manualRename = 0;
    QString localPath;
    QString serverPath;
    int fileType = 0;
    QString seqNo;
    QDateTime modifyTime;
    std::function<bool()> isStopped{};  // true: stop reading the file, and send nothing
    // Called before each try of the request; if it returns false, nothing more is sent. offer: has the digest of the
    // local file. isUnheard: the previous try got no clear answer, so the service may have created the file already.
    std::function<bool(const CloudNetUploadResponse& offer, bool isUnheard)> mayAsk{};
};

struct CLOUD_API CloudNetDownloadRequestParam {
    QString contentID;
    QString path;  // the path of the folder that holds the file
    int fileType = 0;
    QString version;
    QString currentSid;
};

// An operation on folders and files of a space. Batch tasks are those on which the service works in the background.
struct CLOUD_API opCloudContentReq {
    int taskType = -1;        // for batch tasks; 1: copy, 2: delete, 3: move, 4: restore
    QString cloudID;          // the family or group
    QString destCloudID;      // the target family or group of copies and batch tasks
    QString parentCatalogID;  // parent of a new folder; for renaming, the item itself
    QString newCatalogName;   // new name of a folder or a file
    QStringList catalogList;
    QStringList contentList;
    QString destPath;
    QString path;  // the path of the folder that holds the items
    int manualRename = 0;
    bool isDir = true;  // for renaming: the item is a folder
    int catalogType = 0;
    int destCatalogType = 0;
    int destType = -1;    // for batch tasks: the target's business type (net/businesstype.h)
    int actionType = -1;  // to delete or move on the personal disk: 0 to 2 for the service's actions 201 to 203
    int sourceType = -1;
    int routeMode = -1;  // 0: send batch tasks to routeUrl if it is set
    QString routeUrl;
};

struct CLOUD_API opCloudContentRes {
    QStringList failedCatalogList;
    QStringList failedContentList;
    QStringList doneCatalogList;
    QStringList doneContentList;
    QStringList newCatalogList;  // ids of the new copies
    QStringList newContentList;
};

struct CLOUD_API AsyncTaskInfo {
    int taskType = 0;
    int taskStatus = 0;
    int taskResultCode = 0;
    int progress = 0;
    int contentNum = 0;
    int failNum = 0;
};

// The answer to the request for an upload's address.
struct CLOUD_API CloudNetUploadResponse {
    QString contentID;
    QString uploadTaskID;
    QString redirectionUrl;  // where the bytes go
    QString contentName;
    bool isNeedUpload = false;  // false: the service has the bytes already
    QDateTime fileModifyTime;   // change time of the local file
    QString fileDigest;
};

// An upload task as the service describes it. Numbers that the answer doesn't tell are 0 or -1.
struct CLOUD_API CloudNetUploadInfo {
    QString taskID;
    QString url;
    QString contentID;
    QString contentName;
    qint64 contentSize = 0;
    int status = 0;
    qint64 recvSize = 0;
    QDateTime timeStamp;
    int origin = 0;
    QString phyfileId;
};

// The host's answer after it was asked to download the content of a placeholder. A placeholder is a local file whose
// content is only in the cloud, so its upload has to wait for this answer.
struct CLOUD_API CloudFileDownloadedResult {
    QString localPath;
    QString strAccount;
    QString strErrMsg;
    QString sid;
    int nValue = 0;
    qint64 taskIndex = 0;
    bool bSuccess = false;
    bool bComplete = true;
    bool bStopped = false;
};

// The upload of a file to an address that the service has given.
struct CLOUD_API CloudNetUploadFileRequest {
    QString url;
    qint64 pos = 0;  // first byte to send
    qint64 totalSize = 0;
    QString taskID;  // the task's id at the service
    QString fileName;
};

// ---- requests of the host's pages; requestTag and requestSeq are returned with the answer ----

struct CLOUD_API H5CreateDirParam {
    int userID = 0;
    QString account;
    int type = 0;  // business type (net/businesstype.h)
    QString name;
    QString parentId;
    QString parentPath;
    QString groupId;  // the family or group
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API H5DeleteContentsParam {
    QString account;
    QString cloudID;  // the family or group
    int businessType = 0;
    QStringList fileIds;
    QStringList directoryIds;
    QString name;
    int h5CatalogType = 0;
    QStringList filePaths;  // each path ends with the id of the file
    QStringList directoryPaths;
    int actionType = 0;  // on the personal disk: 0 to 2 for the service's actions 201 to 203
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API H5RenameParam {
    QString userID;  // the account's name
    int businessType = 0;
    QString cloudID;
    QString contentSid;
    QString newName;  // CloudDiskManager may replace it by the name that the service has given
    int catalogType = 0;
    bool isDir = false;
    QString path;
};

struct CLOUD_API H5RestoreContentsParam {
    QString account;
    QString cloudID;
    int businessType = 0;
    QStringList fileIds;
    QStringList directoryIds;
};

// Copies files and folders within a space or to another one.
struct CLOUD_API H5TransferContentsParam {
    QString account;
    int srcBusinessType = 0;
    int dstBusinessType = 0;
    int srcCatalogType = 0;
    int dstCatalogType = 0;
    QString cloudID;
    QString destCloudID;
    QStringList directoryIds;
    QStringList directoryPaths;
    QStringList fileIds;
    QStringList filePaths;
    QString dstDirId;
    QString toDirectoryPath;
    int routeMode = -1;
    QString routeUrl;
};

struct CLOUD_API H5GetDiskInfoParam {
    int userID = 0;
    int type = 0;  // business type (net/businesstype.h); the answer repeats it
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API H5QueryBatchsDetailParam {
    QString account;
    int businessType = 0;
    QString taskID;
    QString routeUrl;
};

// The upload of the client's own log files, which the host has packed into one archive.
struct CLOUD_API H5UploadLogParam {
    QString account;
    int size = 0;
    QString digest;
    int system = 0;  // the log service defines the numbers for system and device
    int device = 0;
    qint64 time = 0;  // milliseconds since the epoch, set when the upload begins
    QString client;
    QString deviceId;
    QString urlApi;  // uploadLogFile() asks here for the upload's address; uploadLogFileNew() doesn't use it
    QString filePath;
    QString key;  // the secret that signs the requests; only CloudManager uses it
};
