#pragma once
// Plain records of the PDS API's operations: what callers ask and what they get.
#include <QCryptographicHash>
#include <QDateTime>
#include <QString>
#include <QStringList>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"

struct AnnouncedUpload;  // net/pds/uploadtasks.h

struct CLOUD_API CloudNetUploadRequestPDSParam {
    QString folderID;        // id of the target folder; for the root: "/", or the id of the family or group
    mutable QString fileId;  // the file that this upload replaces; cleared if the service can't find it or its folder
    QString lsid;            // of the transfer task
    // Only for family albums: what happens if the album already has a file with the same name and content. With
    // NoSecondCopy, the service creates no second one. With any other value, it does. getUploadFilePDSUrl() sets
    // NoSecondCopy before another try if the last try may have created the file.
    mutable int renamePolicy = 0;
    QString localPath;
    QString serverParentPath;
    mutable qint64 size = 0;  // in bytes; if announceFunc is empty, the mounted drive's client sets it itself
    int netCatalogType = 0;
    QString seqNo;
    QString dynamicId;  // id of the post that tells a group's members about this upload
    int firstLevel = 0;
    QDateTime localModifyTime;
    QString type = QStringLiteral("file");
    int businessType = -1;
    QString groupId;
    int hashAlgorithm = QCryptographicHash::Sha256;  // for families and groups only
    std::function<bool()> stopFunc;
    std::function<void(int)> hashProgressFunc;
    // Called before another try if the service may have carried out the last one. False: there is no other try.
    std::function<bool()> mayRepeatFunc;
    // Called right before the service is asked to create the file. False: the request isn't sent. If this is empty,
    // UploadTasks::announcing() is called instead.
    std::function<bool(const AnnouncedUpload&)> announceFunc;

    static constexpr int NoSecondCopy = 2;
};

// One upload as the service knows it.
struct CLOUD_API CloudNetUploadPDSResponse {
    bool m_bRapidUpload = false;  // the service has the content: nothing to send
    QString m_strParentFileId;
    QString m_strFileId;
    QString m_strType;
    QString m_strFileName;  // the name that the service gave
    QString m_strUploadId;
    QString m_strUploadUrl;
    QString m_strCdnUploadUrl;
    QString m_strContentHash;
    bool m_bSliceUpload = false;
    QVector<SliceUploadInfo>* sliceQueue = nullptr;  // the caller's list of parts; null: the file is sent as one part
    bool m_bExist = false;
    QString m_strThumbnailUrl;
};

struct CLOUD_API CloudNetDownloadRequestPDSParam {
    int businessType = -1;
    QString fileId;
    QString revisionId;  // empty: the current content
};

struct CLOUD_API CloudNetDownloadPDSResponse {
    QString m_strDownloadUrl;
    QString m_strSecondUrl;
    qint64 m_llSize = 0;
    QString m_strContentHash;
    QString m_strContentHashAlgorithm;
};

// The upload of a file to an address that the service has given.
struct CLOUD_API CloudNetUploadFilePDSRequest {
    QString url;
    qint64 pos = 0;  // first byte to send
    qint64 totalSize = 0;
    QString taskId;
    QString fileName;
    QString cdnUploadUrl;
    bool cdnUsable = true;
};

struct CLOUD_API batchTrashData {
    QString account;
    QString body;           // JSON, as the page has written it
    QString deleteOptions;  // JSON; batchDelete() reads sessionId and businessType from it, not from the members below
    QString sessionId;
    int businessType = 0;
};

// A page of the host asks to move files and folders. requestTag and requestSeq go back to it unchanged with the answer.
struct CLOUD_API H5MoveContentsParam {
    QString account;
    int businessType = 0;
    int dstBusinessType = 0;
    QString cloudID;  // the family or group
    QStringList fileIds;
    QStringList filePaths;
    QStringList directoryIds;
    QStringList directoryPaths;
    QString dstDirId;
    QString toDirectoryPath;
    QString parentFolder;  // the folder that the items are moved out of
    QString sessionId;     // of the safe box
    int srcCatalogType = 0;
    int dstCatalogType = 0;
    QString requestTag;
    int requestSeq = 0;
};

struct CLOUD_API InAsyncTaskPDSParam {
    int businessType = 0;
    QString userId;
    QString taskId;
    QString sessionId;
};

struct CLOUD_API OutAsyncTaskPDSParam {
    enum State { Running = 1, Ended = 2 };
    enum Result { Succeeded = 1, PartlySucceeded = 2, Failed = 3, FailedFirstKind = 4, FailedSecondKind = 5 };
    QString response;
    int taskState = 0;
    int taskResult = 0;
    int progress = 0;
    int resultCount = 0;
    int failedCount = 0;
    int lastErrCode = 0;
    QString failMessage;  // only set for the mounted drive: why a file has failed
};

struct CLOUD_API H5TransferContentsPDSParam {
    int srcBusinessType = 0;
    int dstBusinessType = 0;
    QString userId;
    QString toParentFileId;
    QStringList fileIds;
};

struct CLOUD_API H5VideoDataParam {
    int expireSec = 0;
    QString userId;
    QString category;
    QString fileId;
    QStringList qualityList;  // empty: the service chooses
    QString sessionId;        // of the safe box
};

// Asks for one page of the files of a category, such as all videos.
struct CLOUD_API IndividualContent {
    enum ContentType { Timeline = 1, Audio = 2, Video = 3, Documents = 5 };
    enum Sort { ByUpdate = 0, ByName = 1, BySize = 3, ByCreation = 5, ByShooting = 6 };

    QString account;
    QString parentFileId;  // the folder to search; not used for the timeline
    bool recursive = false;
    int contentType = Timeline;
    int sortType = ByUpdate;
    int descending = 0;
    int pageSize = 100;
    QString pageCursor;
};
