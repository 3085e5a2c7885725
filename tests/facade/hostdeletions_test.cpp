// Functions that hosts call to delete, stop or clear something. They must change nothing else.
#include "account/mailaccount.h"
#include "cache/taskcodes.h"
#include "db/clouddb.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "mount/cloudmountcache.h"
#include "tests/facade/facadetest.h"

// Each case compares two snapshots from seen(). The first, taken before the call, is patched with
// the changes that the case lists; the second, taken after it, must equal this. So a neighbour
// that vanishes fails the test just as a target that stays does.
class HostDeletions : public FacadeTest {
protected:
    using Tasks = QVector<CloudFileBasePtr>;
    using Things = std::map<std::string, std::string>;  // states of what makeThings() has made, by name

    HostDeletions() {
        MailAccount::remember(user(), Cloud::Account);
        ICloud::h5SetCurrentUserId(user());
        disk().h5SetCurrentUserId(user());
        EXPECT_EQ(ICloud::instance()->onH5MailAccIdToCloudAccId(account), 0);
        root = tree().find(account, -1, false);
        // The case of delOfficeSameUploadTask() names its folder by the service's id Root, so the
        // account's root node needs this id.
        tree().at(root)->setsid(Root);
    }
    // endClassicTree() waits for the classic workers first, so that none of them should still be
    // using CloudDb when it is destroyed. The base class then logs out the disk and, in its
    // destructor, destroys the disk's database.
    void TearDown() override {
        endClassicTree();
        CloudDb::destroy();
        FacadeTest::TearDown();
    }

    static CloudMountCache& drive() { return *CloudMountCache::instance(); }
    static CloudCache& tree() { return *CloudCache::instance(); }

    // The paused status is what seen() later reports as "paused". The name decides where seen()
    // looks for the task, so it must begin with "disk" or "drive", according to the cache that
    // gets it.
    CloudFileBasePtr paused(const std::string& name, OperType direction) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlsid(newTaskLsid());
        file->operType = direction;
        file->status = direction == OperUpload ? STATUS_UP_PAUSE : STATUS_DOWN_PAUSE;
        file->accountId = user();
        return tasks[name] = file;
    }
    // Adds two of each: transfers of all drives, folders and slices. Most cases delete or stop only the first, and the
    // second has to stay.
    void makeThings() {
        // Forgets the things of the former case, of which some may still be in the caches. As
        // `made` counts on, each case has a folder name of its own, such as "folder3", and neither
        // its files nor its slices mix with earlier ones.
        tasks.clear();
        folder = QSharedPointer<CloudFolder>::create();
        folder->pid = root;
        folder->setname("folder" + QString::number(++made));
        ASSERT_EQ(tree().add(folder, true, false), 0);
        for (const std::string number : {"1", "2"}) {
            // Gives names such as "disk up 1" or "drive down 2". makeThings() passes through here
            // four times, which makes eight transfers in all.
            for (const auto& [way, direction] : {std::pair("up ", OperUpload), std::pair("down ", OperDownload)}) {
                ASSERT_EQ(cache().add(paused("disk " + (way + number), direction), true, true), 0);
                ASSERT_EQ(drive().add(paused("drive " + (way + number), direction), false), 0);
            }
            const QString local = put(folder->getname() + number.c_str(), "text");
            // This upload counts as failed, so no worker begins it.
            const auto upload = tree().makeUploadNode(root, local, {}, task::FileChanged);
            ASSERT_EQ(tree().addUploadNode({upload}), 0);
            tasks["tree up " + number] = upload;
            // addFinishList() returns a code and no entry. So the finished entry is looked up by
            // the upload's name, such as "folder31" for the first file of the third case, which no
            // other upload of this test has.
            ASSERT_EQ(tree().addFinishList(upload->id, STATUS_UP_FINISH), 0);
            for (const CloudFileBasePtr& finished : tree().at(tree().finishList(account)))
                if (finished->getname() == upload->getname()) tasks["tree finished " + number] = finished;

            const auto listed = QSharedPointer<CloudFolder>::create();
            listed->pid = folder->id;
            listed->setname(number.c_str());
            ASSERT_EQ(tree().add(listed, true, false), 0);
            tasks["listed " + number] = listed;
        }
        // Fills the folder's list of subfolders, whose size seen() reports as "folders listed". It
        // is 2 here, 1 after one child has been deleted, and 0 after clearFolderChildren().
        tree().setFolderChildren(folder->id, folder->getChildren());
        QVector<SliceUploadInfo> slices(2);
        // The slices have the parts 1 and 2, which seen() joins to "12". When part 1 is deleted,
        // "2" is left.
        for (int i = 0; i < 2; i++) {
            slices[i].lsid = folder->getname();
            slices[i].partIndex = i + 1;
        }
        ASSERT_TRUE(CloudDiskDb::instance()->addSliceUploadInfo(slices));
    }
    // The name must be one that makeThings() has stored. For any other, operator[] would add a
    // null pointer, which is then dereferenced.
    int id(const char* name) { return tasks[name]->id; }

    // Looks for the task by its id. A state that is neither held nor stopped, such as a finished
    // one, gives "there".
    static std::string stateIn(const Tasks& list, int id) {
        for (const CloudFileBasePtr& task : list) {
            if (task->id != id) continue;
            const task::State state = task::state(task->status);
            return state == task::State::Held ? "paused" : state == task::State::Stopped ? "stopped" : "there";
        }
        return "gone";
    }
    // Joins what a cache holds with what the database holds, for instance "paused, row paused".
    // The deferred writes run first, else a row could still show the state from before the call.
    Things seen() {
        EXPECT_TRUE(writeRows());
        tree().refreshModifyCache();
        Things seen;
        const auto look = [&](const std::string& place, const Tasks& here, const Tasks& rows) {
            for (const auto& [name, task] : tasks)
                if (name.find(place) == 0) seen[name] = stateIn(here, task->id) + ", row " + stateIn(rows, task->id);
        };
        // Fetches the rows for the ids of all tasks, even of those that aren't in the tree. This
        // does no harm, as look() keeps the names that begin with `place`.
        const auto inTree = [&](const std::string& place, const QVector<int>& list) {
            QVector<int> ids;
            for (const auto& [name, task] : tasks) ids << task->id;
            look(place, tree().at(list).toVector(), CloudDb::instance()->fetch(ids));
        };
        CloudDiskDb& rows = *CloudDiskDb::instance();
        look("disk", cache().book().all(), rows.getDownUpTaskList(user(), {}, false));
        look("drive", drive().book().all(), rows.getMountDownUpTaskList(user()));
        inTree("tree", tree().uploadList(account) + tree().finishList(account));
        inTree("listed", tree().childrenOf(folder->id));
        seen["folders listed"] = std::to_string(folder->getfolderChildren().size());
        QVector<SliceUploadInfo> slices;
        EXPECT_TRUE(rows.fetchSliceUploadInfo(folder->getname(), slices));
        for (const SliceUploadInfo& slice : slices) seen["slices"] += std::to_string(slice.partIndex);
        return seen;
    }

    int account = user(), root = -1, made = 0;
    std::map<std::string, CloudFileBasePtr> tasks;
    QSharedPointer<CloudFolder> folder;
};

TEST_F(HostDeletions, WhatAHostDeletesOrStopsGoesAndItsNeighboursStay) {
    // The using declarations make the two functions accessible here. A pointer such as
    // &Opened::stopUploadAll still belongs to ICloudDiskBase, so it can be called on disk(), which
    // is no Opened.
    struct Opened : ICloudDisk {
        using ICloudDiskBase::stopDownAll;
        using ICloudDiskBase::stopUploadAll;
    };
    // Gives the task an upload that the service really has, so that the call has something to
    // cancel there. With withTask false, the task itself must stay as it is.
    const auto giveUp = [this](bool withTask) {
        const QString upload = service.newUpload(10).id;
        tasks["disk up 1"].staticCast<CloudFile>()->settaskId(upload);
        EXPECT_EQ(CloudDiskManager::instance()->deleteUploadTaskEx(id("disk up 1"), PersonalSpace, false, withTask), 0);
        EXPECT_TRUE(service.addressesOf(upload).id.isEmpty()) << "the service still has it";
    };
    // These are the texts that seen() builds. onlyRow stands for a call that empties the cache but
    // leaves the row, so the task is still paused in the database.
    const std::string gone = "gone, row gone", stopped = "stopped, row stopped", onlyRow = "gone, row paused";
    // `changed` names only what differs from the snapshot before the call. An empty list means
    // that nothing seen here may change.
    const struct {
        const char* function;
        std::function<void()> call;
        Things changed;
    } cases[] = {
        {"CloudDiskManager::deleteUploadTaskEx", [&] { giveUp(true); }, {{"disk up 1", gone}}},
        {"CloudDiskManager::deleteUploadTaskEx, at the service alone", [&] { giveUp(false); }, {}},
        {"CloudDiskPDSManager::deleteUploadTask",
         [&] { CloudDiskPDSManager::instance()->deleteUploadTask(tasks["disk up 1"]->getlsid(), true, true); },
         {{"disk up 1", gone}}},
        {"ICloudDiskBase::stopUploadAll",
         [&] { (disk().*&Opened::stopUploadAll)(); },
         {{"disk up 1", stopped}, {"disk up 2", stopped}, {"drive up 1", gone}, {"drive up 2", gone}}},
        {"ICloudDiskBase::stopDownAll",
         [&] { (disk().*&Opened::stopDownAll)(); },
         {{"disk down 1", gone}, {"disk down 2", gone}, {"drive down 1", gone}, {"drive down 2", gone}}},
        {"ICloudDiskBase::h5OperateTransferEx",
         [&] {
             const QVector<int> ids{id("disk up 1")}, onDrive{id("drive up 1")};
             disk().h5OperateTransferEx(user(), UploadList, Stop, ids, onDrive, 7, "tag");
         },
         {{"disk up 1", gone}, {"drive up 1", gone}}},
        {"ICloudDiskBase::mountDeleteUploadTask",
         [&] { disk().mountDeleteUploadTask({id("drive up 1")}); },
         {{"drive up 1", gone}}},
        {"ICloudBase::delOfficeSameUploadTask",
         [&] { ICloud::instance()->delOfficeSameUploadTask(Root, tasks["tree up 1"]->getname()); },
         {{"tree up 1", gone}}},
        {"CloudDiskCache::remove", [&] { cache().remove(id("disk up 1")); }, {{"disk up 1", gone}}},
        {"CloudDiskCache::deleteCache", [&] { cache().deleteCache(id("disk up 1")); }, {{"disk up 1", onlyRow}}},
        {"CloudMountCache::deleteCache", [&] { drive().deleteCache(id("drive up 1")); }, {{"drive up 1", onlyRow}}},
        {"CloudMountCache::delDownloadList",
         [&] { drive().delDownloadList(id("drive down 1")); },
         {{"drive down 1", gone}}},
        {"CloudCache::delFinishList",
         [&] { tree().delFinishList(id("tree finished 1")); },
         {{"tree finished 1", gone}}},
        {"CloudCache::remove",
         [&] { tree().remove(QVector<int>{id("listed 1")}, false); },
         {{"listed 1", "gone, row there"}, {"folders listed", "1"}}},
        {"CloudCache::clearFolderChildren", [&] { tree().clearFolderChildren(folder->id); }, {{"folders listed", "0"}}},
        {"CloudFolder::deleteChildren",
         [&] { folder->deleteChildren(id("listed 1")); },
         {{"listed 1", "gone, row there"}, {"folders listed", "1"}}},
        {"CloudDiskDb::deleteSliceUploadInfo",
         [&] { CloudDiskDb::instance()->deleteSliceUploadInfo(folder->getname(), 1); },
         {{"slices", "2"}}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.function);
        makeThings();
        Things expected = seen();
        for (const auto& [name, state] : test.changed) expected[name] = state;
        test.call();
        // The result is ignored on purpose. If the states never become equal, the comparison below
        // fails and prints both maps.
        eventually([&] { return seen() == expected; });  // some calls go on in the background
        EXPECT_EQ(seen(), expected);
    }
}
