#pragma once
// A file at the service, or the task of a file that is being uploaded or downloaded.
#include <string>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

struct CLOUD_API CloudFileTransferNumbers {
    // While the file is hashed: the progress in percent.
    QAtomicInt calcMd5Progress{0};
    // 1 or 2: after the download, the host is told to open the file, by EventOpenFile or EventOpenFileSecondWay.
    // -1 or -2: the host was already told to open an older copy. It is only told again if the download brings other
    // content. Not stored in the database.
    QAtomicInt openMode{0};
    // 1: a failed attempt may have created the uploaded file. So the next request asks a family album to make no second
    // copy of it. Not stored in the database.
    QAtomicInt uploadCompleteFailed{0};
    QAtomicInt transferUrlFromBatchCreateItf{0};
    // 1: the download still has to ask the service whether the content has changed, for example because the file was
    // requested again. Not stored in the database.
    QAtomicInt isAskedAgain{0};
    // 1: the upload had been stopped, but the file has arrived all the same. If the user requests the file again, the new
    // task takes over this upload. Not stored in the database.
    QAtomicInt hasComeAfterStop{0};
    AtomicInt64 transferStartSize{0};
    AtomicInt64 fileDuration{0};  // in seconds, for videos and music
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
        type = 106;  // an ordinary file; the classic tree tells files from folders by this number
    }
    CloudFile(const CloudFile&) = default;
    CloudFile& operator=(const CloudFile&) = default;

    void setDuration(qint64 seconds) { fileDuration = seconds; }

    // True while the file has an unused upload address, which the service sent when it created the file.
    bool isTransferUrlFromBatchCreateItf() const { return transferUrlFromBatchCreateItf.loadAcquire() != 0; }
    void setTransferUrlFromBatchCreateItf(bool value) { transferUrlFromBatchCreateItf = value; }

    // An address for the download, and the time when it expires. Both are kept only in memory.
    std::string getDownloadUrl() const { return m_downloadAddress.get(&DownloadAddress::url); }
    void setDownloadUrl(const std::string& url);  // an empty one clears it
    void setDownloadUrlExpiredAt(qint64 remainingSeconds);
    bool downloadUrlIsExpired() const;
    // Copies the address and its expiry time from `other`.
    void takeDownloadUrl(const CloudFile& other) { m_downloadAddress = other.m_downloadAddress; }

    // Makes the download ask the service for a new address, because the known one may lead to older content. Called
    // when the file is requested again, for example.
    void askAgain() {
        setDownloadUrl({});
        isAskedAgain = 1;
    }

private:
    struct DownloadAddress {
        std::string url;
        qint64 expiresAtMs = 0;  // on the steady clock
    };
    GuardedValues<DownloadAddress> m_downloadAddress;
};
