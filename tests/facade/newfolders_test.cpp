// The service's computers learn of new folders late: for some time, requests that name a new folder are refused.
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "mount/cloudmountcache.h"
#include "net/businesstype.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

struct Place {
    const char* name;
    int space, platform = 0;
};

class NewFolders : public FacadeTest, public ::testing::WithParamInterface<Place> {
protected:
    NewFolders() {
        drive();
        if (GetParam().platform) service.setPlatform(id(), GetParam().platform);
        if (GetParam().space != SafeBoxSpace) return;
        session = service.openSafeBox();
        disk().h5SetSafeBoxSession(Cloud::Account, session, {}, 0);
    }
    static bool isMounted() { return GetParam().space == MountedPds; }
    Drive drive() {
        switch (GetParam().space) {
            case MountedPds: return service.mounted();
            case SafeBoxSpace: return service.safeBox();
            case FamilySpace: return service.family("Home");
            case GroupSpace: return service.group("Hikers");
            default: return service.drive();
        }
    }
    QString id() {
        drive();
        return GetParam().space == FamilySpace ? service.familyId("Home") : service.groupId("Hikers");
    }
    int upload(QVector<QString> paths) {
        QVector<QString> results;
        const int space = GetParam().space;
        if (isMounted()) return disk().h5MountUploadEx(Root, user(), paths, results, space, 0, {}, {}, 0, "up", {}, {});
        return disk().h5UploadEx(space == GroupSpace ? "/" : Root, user(), paths, results, space, 0, {},
                                 isSharedSpace(space) ? id() : QString(), 0, "up", {}, session, 1, {}, {}, 0, "/");
    }
    int download(const QString& name) {
        CloudH5DownloadRequest request;
        request.sid = drive().id(name);
        request.name = name;
        request.type = CloudH5DownloadRequest::Folder;
        request.businessType = GetParam().space;
        request.sessionId = session;
        request.serverFilePath = book().listed(Direction::Up).first()->getserverFilePath();
        request.pdsListing = !isSharedSpace(GetParam().space);
        if (isSharedSpace(GetParam().space)) request.businessRootSid = id();
        return isMounted() ? disk().mountDownloadEx({request}, user(), path("down"), "down")
                           : disk().downloadEx({request}, user(), path("down"), {});
    }
    // Waits until everything has arrived or something has failed.
    static bool haveArrived() {
        const auto isOver = [](const CloudFileBasePtr& task) { return task::isOver(task->status); };
        const auto hasFailed = [](const CloudFileBasePtr& task) { return task->error != 0; };
        TaskBook::Tasks tasks;
        EXPECT_TRUE(eventually([&] {
            tasks = book().all();
            return std::all_of(tasks.begin(), tasks.end(), isOver) ||
                   std::any_of(tasks.begin(), tasks.end(), hasFailed);
        }));
        return std::none_of(tasks.begin(), tasks.end(), hasFailed);
    }
    static TaskBook& book() { return isMounted() ? CloudMountCache::instance()->book() : cache().book(); }

    QString session;
};

TEST_P(NewFolders, AreCreatedOnceAndComeBackWhole) {
    for (const char* name : {"up/a/1", "up/a/2", "up/a/b/3"}) put(name, name);
    NetClient::setPausePercent(100);
    service.agreeLate(500);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(haveArrived());
    EXPECT_EQ(drive().tree(), localTree(path("up")));

    service.agreeLate(0);
    drive().makeOlder("a", 3600);
    drive().put("a/new/4", "of another client");
    service.agreeLate(1000);
    ASSERT_EQ(download("a"), 0);
    EXPECT_TRUE(haveArrived());
    EXPECT_EQ(localTree(path("down")), drive().tree());
}

INSTANTIATE_TEST_SUITE_P(, NewFolders,
                         ::testing::Values(Place{"Personal", PersonalSpace}, Place{"SafeBox", SafeBoxSpace},
                                           Place{"Family", FamilySpace}, Place{"PdsGroup", GroupSpace, 1},
                                           Place{"Mounted", MountedPds}),
                         [](const auto& info) { return info.param.name; });
