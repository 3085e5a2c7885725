#pragma once
// What requests for uploads ask of the tasks, which a later room keeps: it installs its own. What the service answers
// goes into the record that the request was given.
#include <QDateTime>
#include <QHash>
#include <QSharedPointer>
#include <QStringList>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"

struct CLOUD_API AnnouncedUpload {
    QString contentHash;
    FileStamp source;  // the local file, from before it was hashed
    QString md5{};     // for a family or group, whose lists tell this one
};

struct CLOUD_API CreatedUpload : AnnouncedUpload {
    QString fileId;
    QString fileName;  // as the service calls it: another one may have had the file's own
    QString uploadId;
    QString uploadUrl;
    QString thumbnailUrl;
    QDateTime localUpdateTime;
    bool complete = false;  // the service had the content: nothing to send
};

class CLOUD_API UploadTasks {
public:
    enum Status { Finished = 4 };
    enum HashState { NotHashing = 1, RapidUpload = 5, Hashing = 8 };  // values of status2

    virtual ~UploadTasks() = default;
    // The setters belong in here: whoever stores a task compares the new values with the record's.
    virtual void created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts);
    virtual void hashing(const QString& lsid, bool running);
    // Right before the service is asked to create new files, by local id. It makes a file at once whose content it knows,
    // and this process may end before it hears of that. Returns those that must not be asked for yet.
    virtual QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads);

    static void install(QSharedPointer<UploadTasks> tasks);
    static QSharedPointer<UploadTasks> installed();
};
