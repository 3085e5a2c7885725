#include "damageddisk.h"

#include <future>

#include "account/mailaccount.h"
#include "base/text/errorcodemanagement.h"
#include "cache/cloudcache.h"
#include "facade/icloud.h"
#include "mount/cloudmountcache.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

static bool haveAllEnded(const TaskBook& book) {
    const auto all = book.all();
    return std::all_of(all.begin(), all.end(), [](const CloudFileBasePtr& task) {
        return task::isOver(task->status) || task::state(task->status) == task::State::Held;
    });
}

class DamagedDisk : public FacadeTest {
protected:
    DamagedDisk() {
        for (const char* name : {"good", "damaged", "damaged folder/file", "torn/file"})
            put(QString("up/a/") + name, QByteArray("content of ") + name);
        isDiskDamaged = true;
    }
    ~DamagedDisk() override { isDiskDamaged = false; }

    static std::map<std::string, std::string> reasonsIn(const TaskBook& book) {
        std::map<std::string, std::string> reasons;
        for (const CloudFileBasePtr& task : book.all())
            if (task->error != 0)
                reasons[task->getname().toStdString()] =
                    CloudErrorDescription(task->error, ErrOpUpload, task->nodeType).toStdString();
        return reasons;
    }
    void uploadToMounted() {
        QVector<QString> unused;
        disk().h5MountUploadEx(Root, user(), {path("up/a")}, unused, MountedPds, 0, {}, {}, 0, "up", {}, {});
    }
    // Checks the reason of each failure. Then the disk is repaired, and everything goes up.
    void expectReasons(const TaskBook& book, Drive drive, const std::function<void()>& upload) {
        upload();
        EXPECT_TRUE(eventually([&] { return reasonsIn(book).size() == 3 && drive.has("a/good"); }));
        EXPECT_EQ(reasonsIn(book), (std::map<std::string, std::string>{
                                       {"damaged", reason}, {"damaged folder", reason}, {"torn", reason}}));
        isDiskDamaged = false;
        upload();
        EXPECT_TRUE(eventually([&] { return drive.tree() == localTree(path("up")) && haveAllEnded(book); }));

        // Now the disk gets damaged while files go up.
        for (int i = 0; i < 40; ++i) put(QString("up/a/damaged later/%1").arg(i), QByteArray(200000, char('0' + i)));
        service.before({}, [] { isDiskDamaged = true; });
        upload();
        EXPECT_TRUE(eventually([&] { return isDiskDamaged && haveAllEnded(book); }));
        EXPECT_FALSE(reasonsIn(book).empty());
        for (const auto& [name, told] : reasonsIn(book)) EXPECT_EQ(told, reason) << name;
    }

    const std::string reason = "The local folder or file can't be read. Has it gone, or is its disk damaged?";
};

TEST_F(DamagedDisk, IsNamedAsTheReasonAndNotMissingPermissions) {
    expectReasons(cache().book(), service.drive(), [this] { uploadAll({path("up/a")}); });
}

TEST_F(DamagedDisk, IsNamedAsTheReasonOnTheMountedDrive) {
    expectReasons(CloudMountCache::instance()->book(), service.mounted(), [this] { uploadToMounted(); });
}

TEST_F(DamagedDisk, IsNamedAsTheReasonForAFolderThatIsStillToBeMade) {
    isDiskDamaged = false;
    service.mounted();
    std::promise<void> isFound;
    service.before({"/file/create"}, [&isFound] {  // holds up the request that makes the folder "a"
        isFound.get_future().wait();
        isDiskDamaged = true;
    });
    uploadToMounted();
    isFound.set_value();
    const TaskBook& book = CloudMountCache::instance()->book();
    EXPECT_TRUE(eventually([&] { return isDiskDamaged && haveAllEnded(book); }));
    const auto reasons = reasonsIn(book);
    EXPECT_EQ(reasons.count("damaged folder"), 1u);
    for (const auto& [name, told] : reasons) EXPECT_EQ(told, reason) << name;
}

// The user requests the folder "a" again while torn/large is being uploaded. Now "torn" can't be listed any more. This
// mustn't pause the file, or the user would have to start it again.
TEST_F(DamagedDisk, PausesNothingThatIsBeingUploaded) {
    isDiskDamaged = false;
    put("up/a/torn/large", QByteArray(1 << 20, 'x'));
    service.slow(200 << 10);
    uploadAll({path("up/a")});
    ASSERT_TRUE(eventually([&] { return service.requests("/upload/") > 0; }));
    isDiskDamaged = true;
    uploadAll({path("up/a")});
    const TaskBook& book = cache().book();
    EXPECT_TRUE(eventually([&] { return reasonsIn(book).count("torn") > 0; }));
    isDiskDamaged = false;
    EXPECT_TRUE(eventually([&] { return haveAllEnded(book); }));
    EXPECT_EQ(service.read("a/torn/large").size(), 1 << 20);
}

TEST_F(DamagedDisk, IsNamedAsTheReasonInTheClassicTree) {
    MailAccount::remember(user(), Cloud::Account);
    ICloud::h5SetCurrentUserId(user());
    int account = user();
    EXPECT_EQ(ICloud::instance()->onH5MailAccIdToCloudAccId(account), 0);
    expectReasons(CloudCache::instance()->entries().book(), service.drive(), [&] {
        ICloud::instance()->h5UploadEx(Root, account, {path("up/a")}, PersonalSpace, 0, {}, {}, 0, "up");
    });
    endClassicTree();
    CloudDb::destroy();
}

// Pages have a message for missing access rights. It mustn't appear if the disk is damaged.
TEST_F(DamagedDisk, IsNoMatterOfRightsForThePages) {
    const auto isRefusalTold = [this] {
        const auto events = told();
        return std::any_of(events.begin(), events.end(),
                           [](const Told& told) { return told.event == EventTransferListError; });
    };
    EXPECT_EQ(uploadAll({path("up/a/damaged")}), result::FileUnreadable);
    EXPECT_EQ(uploadAll({path("up/a/torn")}), 0);
    EXPECT_TRUE(eventually([] { return reasonsIn(cache().book()).size() == 2; }));
    for (const CloudFileBasePtr& task : cache().book().all()) EXPECT_EQ(task->error, result::FileUnreadable);
    EXPECT_FALSE(isRefusalTold());
    EXPECT_EQ(uploadAll({path("up/a/damaged"), path("missing")}), result::NoPermission);
    EXPECT_TRUE(isRefusalTold());
}

struct RestlessFolder : FacadeTest {
    void expectWhole(Drive drive, const std::function<void()>& upload) {
        for (const char* name : {"film 5", "folder 5/file"}) put(QString("up/restless/") + name, name);
        newNames = 5;
        upload();
        EXPECT_TRUE(eventually([&] { return newNames == 0 && drive.tree() == localTree(path("up")); }));
    }
};

// Names change during the upload, as when a browser has completed "film.part" and renames it.
TEST_F(RestlessFolder, IsUploadedByTheLastNames) {
    expectWhole(service.drive(), [this] { uploadAll({path("up/restless")}); });
}

TEST_F(RestlessFolder, IsUploadedByTheLastNamesToTheMountedDriveToo) {
    expectWhole(service.mounted(), [this] {
        QVector<QString> unused;
        disk().h5MountUploadEx(Root, user(), {path("up/restless")}, unused, MountedPds, 0, {}, {}, 0, "up", {}, {});
    });
}

class SlowDisk : public FacadeTest {
protected:
    ~SlowDisk() override { whenDiskIsAsked = nullptr; }
};

// The user adds a file to a folder that is being uploaded, and requests the folder again. This request checks several
// local paths. Each round delays another of these checks until the first upload has ended.
TEST_F(SlowDisk, WhatIsNewInAFolderIsUploadedAlsoWhenTheFolderHasJustEnded) {
    // thread_local, because only the request may wait: the upload's own threads check paths, too
    static thread_local int questionsLeft;
    for (int question = 1; question <= 6; ++question) {
        const QString folder = QString("slow%1").arg(question);
        put(folder + "/old", "old");
        service.delay(200, {"omplete"});
        EXPECT_EQ(uploadAll({path(folder)}), 0);
        EXPECT_TRUE(eventually([&] { return service.tree().count(folder.toStdString() + "/") > 0; }));
        put(folder + "/new", "new");
        questionsLeft = question;
        whenDiskIsAsked = [] {
            if (questionsLeft > 0 && --questionsLeft == 0) eventually([] { return haveAllEnded(cache().book()); });
        };
        EXPECT_EQ(uploadAll({path(folder)}), 0);
        whenDiskIsAsked = nullptr;
        EXPECT_TRUE(eventually([&] { return haveAllEnded(cache().book()); }));
        const FileTree tree = service.tree();
        const std::string name = folder.toStdString();
        EXPECT_EQ(tree.count(name + "/new") + tree.count(name + "(1)/new"), 1u) << question;
    }
}
