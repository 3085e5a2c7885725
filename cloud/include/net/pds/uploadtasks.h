#pragma once
// A port through which upload requests tell the transfer tasks what happens. The tasks are in a later room, so wiring/
// installs the real implementation. The default one only writes the service's answer into the file's record.
#include <QDateTime>
#include <QHash>
#include <QSharedPointer>
#include <QStringList>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"

struct CLOUD_API AnnouncedUpload {
    QString contentHash;
    FileStamp source;  // the local file's state before it was hashed
    QString md5{};     // only for families and groups: their listings show the MD5 instead of contentHash
};

struct CLOUD_API CreatedUpload : AnnouncedUpload {
    QString fileId;
    QString fileName;  // the name at the service; differs from the local one if that was taken
    QString uploadId;
    QString uploadUrl;
    QString thumbnailUrl;
    QDateTime localUpdateTime;
    bool complete = false;  // the service had the content: nothing to send
};

class CLOUD_API UploadTasks {
public:
    // Values of a task's status and status2. cache/taskstatus.h has them all, but this room can't include it.
    enum Status { Finished = 4 };
    enum HashState { NotHashing = 1, RapidUpload = 5, Hashing = 8 };
    // The result if the service may have created many files, but its answer got lost.
    static constexpr qint64 BatchNotAnswered = 4;

    virtual ~UploadTasks() = default;
    // Writes the new upload's facts into the file's record. The caller must not do that itself: the task book would
    // miss the change.
    virtual void created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts);
    virtual void hashing(const QString& lsid, bool running);
    // Called right before the service is asked to create files. `uploads` has their hashes, by lsid. Returns the lsids
    // of files that must not be created now: an older request without an answer may have created them with their old
    // content. For the other new files, the implementation stores the hashes. If the answer gets lost, they help to
    // find the files at the service.
    virtual QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads);

    static void install(QSharedPointer<UploadTasks> tasks);
    static QSharedPointer<UploadTasks> installed();
};
