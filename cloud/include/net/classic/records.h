#pragma once
// Plain records of the classic API's operations: what callers ask and what they get.
#include <QDateTime>
#include <QString>
#include <QStringList>
#include <functional>

#include "base/api.h"

struct CloudNetUploadResponse;

struct CLOUD_API CloudNetUploadRequestParam {
    QString folderID;  // the catalogue that is to hold the file
    int operation = 0;
    int manualRename = 0;
    QString localPath;
    QString serverPath;
    int fileType = 0;
    QString seqNo;
    QDateTime modifyTime;
    std::function<bool()> isStopped{};  // asked while the file is read; then nothing is sent
    // Asked before each try, with what it says of the file. isUnheard: the try before got no answer, and the service may
    // have done what it was asked for.
    std::function<bool(const CloudNetUploadResponse& offer, bool isUnheard)> mayAsk{};
};

struct CLOUD_API CloudNetDownloadRequestParam {
    QString contentID;
    QString path;  // of the folder that holds the file
    int fileType = 0;
    QString version;
    QString currentSid;
};

// What is to be done with catalogues (folders) and contents (files) of a space, and where they go.
struct CLOUD_API opCloudContentReq {
    int taskType = -1;        // of a batch task
    QString cloudID;          // the family or group
    QString destCloudID;      // the one that copies and batch tasks go to
    QString parentCatalogID;  // of a new folder; of a rename the item itself
    QString newCatalogName;   // the new name of a file, too
    QStringList catalogList;
    QStringList contentList;
    QString destPath;
    QString path;  // of the folder that holds the items
    int manualRename = 0;
    bool isDir = true;  // what is renamed is a folder
    int catalogType = 0;
    int destCatalogType = 0;
    int destType = -1;    // these three for batch tasks
    int actionType = -1;  // of one that deletes or moves: 0, 1 or 2
    int sourceType = -1;
    int routeMode = -1;  // 0: a batch task goes to routeUrl, when there is one
    QString routeUrl;
};

struct CLOUD_API opCloudContentRes {
    QStringList failedCatalogList;
    QStringList failedContentList;
    QStringList doneCatalogList;
    QStringList doneContentList;
    QStringList newCatalogList;  // the copies that were made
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

// Answer to the request for an upload address.
struct CLOUD_API CloudNetUploadResponse {
    QString contentID;
    QString uploadTaskID;
    QString redirectionUrl;  // where the bytes go
    QString contentName;
    bool isNeedUpload = false;  // false: the service has the bytes already
    QDateTime fileModifyTime;   // of the local file that was offered
    QString fileDigest;
};

// One upload task as the service sees it. A number that the answer gave wrongly is -1.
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

// The host's report that a file of the service, which an upload waited for, has been downloaded.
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

// A whole-file upload to an address that the service gave.
struct CLOUD_API CloudNetUploadFileRequest {
    QString url;
    qint64 pos = 0;  // first byte to send
    qint64 totalSize = 0;
    QString taskID;  // the service's
    QString fileName;
};

// ---- what pages of the host ask of the classic managers; a tag and number go back unchanged with the answer ----

struct CLOUD_API H5CreateDirParam {
    int userID = 0;
    QString account;
    int type = 0;  // business type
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
    QStringList filePaths;  // each ends with the item itself
    QStringList directoryPaths;
    int actionType = 0;  // of a batch task: 0, 1 or 2
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API H5RenameParam {
    QString userID;  // the account
    int businessType = 0;
    QString cloudID;
    QString contentSid;
    QString newName;  // the disk manager puts the name here that the service kept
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

// Copies, within a space or from one to another.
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
    int type = 0;  // business type; the answer repeats it
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API H5QueryBatchsDetailParam {
    QString account;
    int businessType = 0;
    QString taskID;
    QString routeUrl;
};

// The client's own log files, which the host has packed into one archive.
struct CLOUD_API H5UploadLogParam {
    QString account;
    int size = 0;
    QString digest;
    int system = 0;  // these two as the log service numbers them
    int device = 0;
    qint64 time = 0;  // milliseconds since the epoch, set when the upload begins
    QString client;
    QString deviceId;
    QString urlApi;  // the address that gives upload addresses; the newer way has one of its own
    QString filePath;
    QString key;  // signs the requests of the classic tree's manager
};
