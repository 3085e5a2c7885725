#pragma once
// The mounted drive's manager with a service, an account that is logged in and has the drive, and no tasks. No loop
// runs: a test calls the manager as a host would.
#include "cache/taskcodes.h"
#include "mount/cloudmountcache.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/mounttaskqueuemanager.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"
#include "transfer/slicetiming.h"
#include "transfer/socketexchange.h"

class MountTest : public ServiceTest {
protected:
    MountTest() {
        SliceTiming::set({5, 20, 1, 1});
        SocketExchange::setTiming({60000, 1});
        service.mounted();
        MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
        queues.clearUploadQueue();
        // Drop folders that earlier tests have queued by their ids: new tasks get the same ids.
        while (queues.takeFolderNow()) continue;
        cache().refreshAccount(User, Cloud::Account);
    }
    ~MountTest() override {
        cache().refreshAccount(-1, {});
        CloudDiskDb::destroy();
    }

    static CloudMountPDSManager& disk() { return *CloudMountPDSManager::instance(); }
    static CloudMountCache& cache() { return *CloudMountCache::instance(); }

    // Adds an upload of a local file or folder. Without `above` it goes to the top of the drive.
    static CloudFileBasePtr addUpload(const QString& path, const CloudFileBasePtr& above = {}) {
        const auto task = cache().makeUploadNode(above ? int(above->id) : 0, above ? above->getlsid() : QString(), path,
                                                 above ? above->getsid() : Root, MountedPds, "batch", {}, {}, {}, true);
        EXPECT_TRUE(task && task->id != -1);
        return task;
    }
    static void startAgain(const CloudFileBasePtr& task) { cache().book().start({task->getlsid()}); }

    static constexpr int User = 7;
};
