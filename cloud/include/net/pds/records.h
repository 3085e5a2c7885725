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
    QString folderID;        // parent at the service; "/" is the root folder
    mutable QString fileId;  // of the file this upload replaces; emptied when the service no longer knows it
    QString lsid;            // of the transfer task
    // RenameAutomatically asks for a free name, unless the same file has its own. Any other becomes that when it's asked for
    // once more although the service may have made it.
    mutable int renamePolicy = 0;
    QString localPath;
    QString serverParentPath;
    mutable qint64 size = 0;  // the mounted drive's client measures the file itself
    int netCatalogType = 0;
    QString seqNo;
    QString dynamicId;  // group post that the file belongs to
    int firstLevel = 0;
    QDateTime localModifyTime;
    QString type = QStringLiteral("file");
    int businessType = -1;
    QString groupId;
    int hashAlgorithm = QCryptographicHash::Sha256;  // for shared spaces
    std::function<bool()> stopFunc;
    std::function<void(int)> hashProgressFunc;
    // Before it is asked for once more although the service may have made it; false: not yet.
    std::function<bool()> mayRepeatFunc;
    // Right before a new file is asked for; false: not yet. Without it the installed UploadTasks hear of it.
    std::function<bool(const AnnouncedUpload&)> announceFunc;

    static constexpr int RenameAutomatically = 2;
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
    QVector<SliceUploadInfo>* sliceQueue = nullptr;  // the caller's parts; null: one part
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

// A whole-file upload to addresses that the service gave.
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
    QString body;           // the page's complete JSON
    QString deleteOptions;  // {"sessionId","businessType"}
    QString sessionId;
    int businessType = 0;
};

// A page of the host moves files and folders. The tag and number go back unchanged with the answer.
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
    QString parentFolder;  // the one that the items leave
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
    QString failMessage;  // why files of a mounted drive failed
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

// A page of the files of one category.
struct CLOUD_API IndividualContent {
    enum ContentType { Timeline = 1, Audio = 2, Video = 3, Documents = 5 };
    enum Sort { ByUpdate = 0, ByName = 1, BySize = 3, ByCreation = 5, ByShooting = 6 };

    QString account;
    QString parentFileId;  // the folder; the timeline has none
    bool recursive = false;
    int contentType = Timeline;
    int sortType = ByUpdate;
    int descending = 0;
    int pageSize = 100;
    QString pageCursor;
};
