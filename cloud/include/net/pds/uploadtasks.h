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
    enum Status { Finished = 4 };
    enum HashState { NotHashing = 1, RapidUpload = 5, Hashing = 8 };  // values of a task's status2

    virtual ~UploadTasks() = default;
    // Writes the new upload's facts into the file's record. The caller must not do so before: an implementation that
    // stores tasks has to see the record's old values.
    virtual void created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts);
    virtual void hashing(const QString& lsid, bool running);
    // Called right before the service is asked to create files. The keys of uploads are lsids. The implementation
    // stores the facts, because the service may create a file at once and this process may end before the answer
    // arrives. Returns the lsids of files for which the service must not be asked yet.
    virtual QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads);

    static void install(QSharedPointer<UploadTasks> tasks);
    static QSharedPointer<UploadTasks> installed();
};
