#pragma once
// A file: at the service, or on its way up or down.
#include <string>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

struct CLOUD_API CloudFileTransferNumbers {
    QAtomicInt calcMd5Progress{0};  // 0 to 100 while the file is hashed
    QAtomicInt openMode{
        0};  // 1 and 2: the host is asked to open it after the download, below 0 if it is a new file; memory only
    QAtomicInt uploadCompleteFailed{0};
    QAtomicInt transferUrlFromBatchCreateItf{0};
    QAtomicInt isAskedAgain{0};  // since its download has last looked at the service; memory only
    AtomicInt64 transferStartSize{0};
    AtomicInt64 fileDuration{0};  // seconds, videos and music
};

class CLOUD_API CloudFile : public CloudFileBase, public CloudFileTransferNumbers {
#define CLOUDFILE_FIELDS(X)                                 \
    X(QString, transferUrl)                                 \
    X(QString, taskId) /* the service's upload id */        \
    X(QString, uploadPsid)                                  \
    X(QString, MD5)                                         \
    X(QString, HASH)                                        \
    X(QString, contentHash)                                 \
    X(QString, contentHashAlgorithm)                        \
    X(QString, version)                                     \
    X(QString, currentSid)                                  \
    X(QString, revisionId) /* empty: the current content */ \
    X(QString, ContentSuffix)                               \
    X(QString, thumbnailUrl)                                \
    X(QString, bigThumbnailPath)                            \
    X(QString, bigThumbnailUrl)                             \
    X(QString, presentUrl)                                  \
    X(QString, presentLUrl)                                 \
    X(QString, presentHUrl)                                 \
    X(QString, uploaderAccount)                             \
    X(double, latitude)                                     \
    X(double, longitude)                                    \
    X(QString, shotCountry)                                 \
    X(QString, province)                                    \
    X(QString, city)                                        \
    X(QString, district)                                    \
    X(QString, cityCode)                                    \
    X(QString, shotArea)                                    \
    X(QDateTime, shotTime)                                  \
    X(QDateTime, transferStartTime)
    RECORD_FIELDS(CLOUDFILE_FIELDS)

public:
    CloudFile() {
        nodeType = NodeFile;
        type = 106;  // an ordinary one; the classic tree tells files from folders by it
    }
    CloudFile(const CloudFile&) = default;
    CloudFile& operator=(const CloudFile&) = default;

    void setDuration(qint64 seconds) { fileDuration = seconds; }

    // The upload address came from batch creation and is unused so far.
    bool isTransferUrlFromBatchCreateItf() const { return transferUrlFromBatchCreateItf.loadAcquire() != 0; }
    void setTransferUrlFromBatchCreateItf(bool value) { transferUrlFromBatchCreateItf = value; }

    // A download address lives in memory only, with its end of life.
    std::string getDownloadUrl() const { return downloadAddress.get(&DownloadAddress::url); }
    void setDownloadUrl(const std::string& url);  // an empty one clears it
    void setDownloadUrlExpiredAt(qint64 remainingSeconds);
    bool downloadUrlIsExpired() const;
    void takeDownloadUrl(const CloudFile& other) { downloadAddress = other.downloadAddress; }  // with its end

    // Somebody wants it as it is now: the address may lead to what it was when it was asked for before.
    void askAgain() {
        setDownloadUrl({});
        isAskedAgain = 1;
    }

private:
    struct DownloadAddress {
        std::string url;
        qint64 expiresAtMs = 0;  // on the steady clock
    };
    GuardedValues<DownloadAddress> downloadAddress;
};
