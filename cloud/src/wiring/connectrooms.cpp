#include "wiring/connectrooms.h"

#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/pds/uploadtasks.h"
#include "schedule/taskqueuemanager.h"

namespace {

// The facts of a created upload go into the record that the request was given. The library sends copies and stores itself
// what is new; a host may send the tasks themselves. Hashing is shown while it lasts, and what is about to be asked for is
// kept before.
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

// Runs before static objects of other sources are made: nothing here may need one of them.
void connectRooms() {
    TaskQueueManager::installPorts();
    PdsDiskManager::setCurrent([]() -> PdsDiskManager* { return CloudDiskPDSManager::instance(); });
    ClassicDiskManager::setCurrent([]() -> ClassicDiskManager* { return CloudDiskManager::instance(); });
    UploadTasks::install(QSharedPointer<UploadsOfCache>::create());
}

[[maybe_unused]] static const bool isConnected = (connectRooms(), true);
