#include "wiring/connectrooms.h"

#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/pds/uploadtasks.h"
#include "schedule/taskqueuemanager.h"

namespace {

// Handles what requests by the PDS API report about uploads:
// - created(): writes the service's answer into the request's record. If the task book has this record, the answer is
//   stored in the database, too. If the record is a copy, the caller of the request has to store the answer.
// - hashing(): shows in the task that its file is being hashed.
// - announcing(): stores the hashes of new files before the service is asked to create them. If its answer gets lost,
//   they help to find the files there.
class UploadsOfCache : public UploadTasks {
    void created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts) override {
        if (!CloudDiskPDSManager::instance()->keepCreated(file, facts)) UploadTasks::created(file, facts);
    }
    void hashing(const QString& lsid, bool running) override {
        CloudDiskCache::instance()->modify(lsid, CloudDiskDb::status2, running ? Hashing : NotHashing, false, false);
    }
    QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads) override {
        return CloudDiskPDSManager::instance()->keepAnnounced(uploads);
    }
};

}  // namespace

// This may run before the static objects of other files are created, so nothing here may use them.
void connectRooms() {
    TaskQueueManager::installPorts();
    PdsDiskManager::setCurrent([]() -> PdsDiskManager* { return CloudDiskPDSManager::instance(); });
    ClassicDiskManager::setCurrent([]() -> ClassicDiskManager* { return CloudDiskManager::instance(); });
    UploadTasks::install(QSharedPointer<UploadsOfCache>::create());
}

[[maybe_unused]] static const bool isConnected = (connectRooms(), true);
