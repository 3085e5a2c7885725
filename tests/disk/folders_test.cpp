#include "cache/sameness.h"
#include "cloud/src/disk/folderrepair.h"
#include "disk/taskfacts.h"
#include "disktest.h"
#include "schedule/taskprocessthread.h"
#include "tests/platform/memorycard.h"

namespace {

class FoldersTest : public DiskTest {
protected:
    FoldersTest() {
        put("up/in/deep/a.txt", "text");
        put("up/in/deep/b.txt", "other");
        root = addFolder("up", {});
        in = addFolder("up/in", root);
        deep = addFolder("up/in/deep", in);
    }

    CloudFileBasePtr addFolder(const QString& name, const CloudFileBasePtr& above) {
        const auto folder = addUpload(dir.filePath(name), above);
        EXPECT_EQ(make(folder), 0);
        return folder;
    }
    static int make(const CloudFileBasePtr& folder) {
        if (folder->getplsid().isEmpty()) {
            cache().book().askScan(folder->getlsid());
            cache().book().endScan(cache().book().beginScan(folder->getlsid()), 0);
        }
        return TaskProcessThread(TaskProcessThread::OtherTasks).createCloudDirThenUpload(folder);
    }
    qint64 upload(const CloudFileBasePtr& task) { return disk().uploadEx(task->getlsid(), {}); }
    // Adds a file that waits for its folder. The folder's record is missing.
    CloudFileBasePtr addOrphan(const QString& path, const CloudFileBasePtr& above, int space = 0) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlsid(newTaskLsid());
        file->setplsid("lost " + QFileInfo(path).path());
        file->setsourceLsid(above->getlsid());
        file->setlocalPath(dir.filePath(path));
        file->setname(QFileInfo(path).fileName());
        file->setseqNo("batch");
        file->accountId = User;
        file->businessType = space;
        file->operType = OperUpload;
        file->status = STATUS_UP_WAIT;
        cache().book().add(file);
        loop.excUpHandle(file);  // parks it
        EXPECT_TRUE(queues().isWaitingForDir(file->getlsid()));
        return file;
    }

    TaskProcessThread loop{TaskProcessThread::OtherTasks};
    CloudFileBasePtr root, in, deep;
};

TEST_F(FoldersTest, AreMadeOnceThoughAnswersGetLost) {
    EXPECT_EQ(service.tree(), (FileTree{{"up/", ""}, {"up/in/", ""}, {"up/in/deep/", ""}}));
    EXPECT_EQ(deep->status, STATUS_UP_FINISH);
    QDir(dir.path()).mkpath("second/below");
    // Even if the safe box is open, names have to be looked up on the personal disk.
    disk().setLatestSboxSession(service.openSafeBox());
    service.loseAnswer({"/file/create", {}, 1, 2});
    const auto second = addFolder("second", {});
    service.loseAnswer({"/file/create", {}, 1, 2});
    addFolder("second/below", second);
    const FileTree tree = service.tree();
    EXPECT_TRUE(tree.count("second/below/"));
    EXPECT_EQ(tree.size(), 5u);
}

// Another device has put a folder "theirs" into a folder that our upload has made. Our upload of another "theirs"
// mustn't use it.
TEST_F(FoldersTest, AFolderOfAnotherDeviceIsNotUsed) {
    service.put("up/in/theirs/file", "text");
    service.drive().makeOlder("up/in/theirs", 60);
    QDir(dir.path()).mkpath("up/in/theirs");
    const CloudFileBasePtr ours = addFolder("up/in/theirs", in);
    EXPECT_EQ(ours->getsid(), service.drive().id("up/in/theirs(1)"));
}

// Rows of older versions don't tell when the local folder was created. Without this time, a new folder with the same
// path would count as the old one. So the next upload from the folder stores this time.
TEST_F(FoldersTest, OneInARowOfAnOlderVersionIsKnownOnceAFileInItIsUploaded) {
    deep->setlocalStamp({});
    cache().rows().now({{deep, {CloudDiskDb::localStamp}}});
    EXPECT_EQ(upload(addUpload(dir.filePath("up/in/deep/a.txt"), deep)), 0);
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_TRUE(same::isFolderKnown(*cache().at(deep->getlsid())));
}

// Rows of older versions don't name the memory card. The next try of a file's upload stores the card's id in the tasks
// of its folders. But by then, another card may have the same path, and even the same file.
TEST_F(FoldersTest, OneOnAMemoryCardGetsTheIdOfItsOwnCardAndKeepsIt) {
    const MemoryCard reader("7F36-734E");
    const auto file = addUpload(dir.filePath("up/in/deep/a.txt"), deep).staticCast<CloudFile>();
    const auto other = addUpload(dir.filePath("up/in/deep/b.txt"), deep).staticCast<CloudFile>();
    const FileStamp first = fileStamp(file->getlocalPath()), second = fileStamp(other->getlocalPath());
    same::noteStamp(*file, first);
    const struct {
        const char *what, *card;
        bool isAsRequested, isOtherAsRequested, isNoted, isSame;
    } steps[] = {{"another card has another file of this name", "0A11-22BB", false, true, false, false},
                 {"another card has only this file", "0A11-22BB", true, false, false, false},
                 {"the system doesn't tell the id", "", true, true, false, false},
                 {"its own card", "7F36-734E", true, true, true, true},
                 {"another card has the same files", "0A11-22BB", true, true, true, false}};
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        reader.exchange(step.card);
        same::noteStamp(*other, step.isOtherAsRequested ? second : first);
        noteFolder(cache(), *file, step.isAsRequested);
        const QStringList lsids{root->getlsid(), in->getlsid(), deep->getlsid()};
        for (const QString& lsid : lsids) {
            const CloudFileBasePtr folder = cache().at(lsid);
            EXPECT_EQ(!folder->getlocalStamp().isEmpty(), step.isNoted);
            EXPECT_EQ(same::hasSameFolder(*folder), step.isSame);
            EXPECT_EQ(same::hasOtherFolder(*folder), step.isNoted && !step.isSame);
        }
        EXPECT_EQ(isOfOtherFolder(cache(), *other, first), step.isNoted && !step.isSame) << "its row names no card";
        if (!step.isSame) continue;
        cache().clearAll();
        cache().refreshAccount(User, Cloud::Account);
        for (const QString& lsid : lsids) EXPECT_TRUE(same::hasSameFolder(*cache().at(lsid))) << "the row";
    }
}

// The computer sleeps for hours between two tries to create a folder. The upload has to recognise its own folder, but
// mustn't use one that another device has created meanwhile.
TEST_F(FoldersTest, OneThatIsMadeAfterASleepIsKnown) {
    constexpr int Slept = 3 * 3600;
    for (const bool isOurs : {true, false}) {
        const QString name = isOurs ? "ours" : "theirs";
        SCOPED_TRACE(name.toStdString());
        QDir(dir.path()).mkpath(name);
        service.setClock(0);
        service.fail(503, {"/file/create"});
        service.before({"/file/create", {}, 2}, [&] {
            service.setClock(Slept);
            if (isOurs) return;
            service.drive().makeFolder(name);
            service.drive().makeOlder(name, 60);
        });
        service.loseAnswer({"/file/create", {}, 2});
        const CloudFileBasePtr folder = addFolder(name, {});
        EXPECT_EQ(folder->getsid(), service.drive().id(isOurs ? name : name + "(1)"));
        service.clearFaults();
    }
    EXPECT_EQ(service.tree().size(), 6u);
}

// The service makes the folder, but the process is killed before it knows that.
TEST_F(FoldersTest, OneThatWasMadeUnheardIsFoundAgain) {
    QDir(dir.path()).mkpath("second");
    CloudFileBasePtr folder = addUpload(dir.filePath("second"));
    hearNothingOf("/file/create");
    EXPECT_NE(make(folder), 0);
    service.clearFaults();
    service.put("second/a.txt", "text");  // although there is a file in it now, the folder belongs to the task
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    folder = cache().at(folder->getlsid());
    startAgain(folder);
    EXPECT_EQ(make(folder), 0);
    EXPECT_EQ(folder->getsid(), service.drive().id("second"));
    EXPECT_EQ(service.tree().size(), 5u);
}

// If the time of the request can't be stored, the request mustn't be sent: the next start might make a second folder.
TEST_F(FoldersTest, NoneIsMadeWhileTheDiskIsTooFullToNoteIt) {
    QDir(dir.path()).mkpath("second");
    const CloudFileBasePtr folder = addUpload(dir.filePath("second"));
    CloudDiskDb& tasks = *CloudDiskDb::instance();
    ASSERT_TRUE(tasks.run("PRAGMA query_only=1"));
    EXPECT_EQ(make(folder), task::DiskFull);
    EXPECT_EQ(service.tree().size(), 3u);
    ASSERT_TRUE(tasks.run("PRAGMA query_only=0"));
    startAgain(folder);
    EXPECT_EQ(make(folder), 0);
    EXPECT_EQ(service.tree().size(), 4u);
}

TEST_F(FoldersTest, NoneIsMadeWhileNobodyTellsWhetherItsNameIsFree) {
    QDir(dir.path()).mkpath("second");
    service.fail(503, {"/file/checkExists", {}, 1, Requests::Always});
    service.loseAnswer({"/file/create", {}, 1, Requests::Always});
    EXPECT_NE(loop.createCloudDirThenUpload(addUpload(dir.filePath("second"))), 0);
    EXPECT_EQ(service.tree().size(), 3u);
}

// The login has ended, so the service first refuses to say whether the name is taken. That mustn't count as an answer.
TEST_F(FoldersTest, AreMadeOnceThoughTheLoginEndsMeanwhile) {
    QDir(dir.path()).mkpath("second");
    service.endLogins();
    service.repeat({"/file/create", {}, 1, Requests::Always});
    addFolder("second", {});
    EXPECT_EQ(service.tree().size(), 4u);
}

// The service makes the folder, but the process ends without the answer. The next start mustn't make a second one.
TEST_F(FoldersTest, ANewUploadOfATakenNameGetsAnother) {
    service.put("up(1)", "text");
    service.fail(503, {"/file/checkExists", {}, 2, 3});  // the check whether "up(1)" is free fails three times
    hearNothingOf("/file/create");
    const QString lsid = addUpload(dir.filePath("up"))->getlsid();
    EXPECT_NE(make(cache().at(lsid)), 0);
    service.clearFaults();
    cache().clearAll();
    cache().refreshAccount(User, Cloud::Account);
    startAgain(cache().at(lsid));
    EXPECT_EQ(make(cache().at(lsid)), 0);
    EXPECT_EQ(cache().at(lsid)->getsid(), service.drive().id("up(2)"));
    EXPECT_EQ(service.tree().size(), 5u);
}

// Another folder has this name, which is too long for a number behind it. So the service names the upload's folder. If
// this vanishes, the upload still mustn't use the other folder.
TEST_F(FoldersTest, AFolderWithALongNameThatIsTakenIsNotUsed) {
    const QString name(254, 'n');
    service.drive().makeFolder(name);
    const QString path = put(name + "/a.txt", "text");
    const auto folder = addUpload(dir.filePath(name)), file = addUpload(path, folder);
    EXPECT_EQ(make(folder), 0);
    file->setpsid(folder->getsid());
    service.drive().remove(name + "(1)");
    EXPECT_EQ(upload(file), 0);
    EXPECT_TRUE(isFinished(file));
    EXPECT_EQ(service.read(name + "(1)/a.txt"), "text");
}

// The service made the file, but the process was killed before it knew that. Then the local file changed.
TEST_F(FoldersTest, AFileThatWasMadeBeforeAKillIsFoundAgain) {
    for (const auto& [name, above] :
         {std::pair{QString("up/in/deep/new.txt"), deep}, {"top.txt", CloudFileBasePtr()}}) {
        SCOPED_TRACE(name.toStdString());
        const QString lsid = addUpload(put(name, "known"), above)->getlsid();
        const QByteArray hash = QCryptographicHash::hash("known", QCryptographicHash::Sha256).toHex();
        disk().keepAnnounced({{lsid, {hash, fileStamp(dir.filePath(name))}}});
        service.put(name, "known");
        cache().clearAll();
        cache().refreshAccount(User, Cloud::Account);
        const QByteArray changed = "changed " + name.toUtf8();
        writeFile(dir.filePath(name), changed);
        const AnnouncedUpload newer{"its hash", fileStamp(dir.filePath(name))};
        EXPECT_EQ(disk().keepAnnounced({{lsid, newer}}), QStringList(lsid));
        CloudDiskPDSManager::Files files{cache().at(lsid)}, succeeded, failed;
        // The batch leaves out this file, because an earlier request may have created it. So the batch is empty, and
        // fails.
        EXPECT_NE(disk().uploadBatchCreateFiles(files, succeeded, failed), 0);
        EXPECT_EQ(upload(cache().at(lsid)), 0);
        EXPECT_TRUE(isFinished(cache().at(lsid)));
        EXPECT_EQ(service.read(name), changed);
    }
    EXPECT_EQ(service.tree().size(), 5u);
}

// Another device has put a file of this name into the new folder. Our file has changed while it waited.
TEST_F(FoldersTest, AFileOfAnotherDeviceKeepsItsContent) {
    const auto task = addUpload(put("up/in/deep/new.txt", "ours"), deep);
    service.put("up/in/deep/new.txt", "theirs");
    writeFile(task->getlocalPath(), "changed");
    EXPECT_EQ(upload(task), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("up/in/deep/new.txt"), "theirs");
    EXPECT_EQ(service.read("up/in/deep/new(1).txt"), "changed");
}

// The process ended before it requested a folder. So the one that has this name at the service isn't the upload's.
TEST_F(FoldersTest, ATakenNameIsNobodysClaimAfterARestart) {
    const QString lsid = addUpload(dir.filePath("up"))->getlsid();
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(make(cache().at(lsid)), 0);
    EXPECT_NE(cache().at(lsid)->getsid(), service.drive().id("up"));
    EXPECT_EQ(service.tree().size(), 4u);
}

TEST_F(FoldersTest, AFileThatHasGotItsNameMeanwhileIsNoFolder) {
    QDir(dir.path()).mkpath("second");
    const auto folder = addUpload(dir.filePath("second"));
    service.fail(503, {"/file/create", {}, 1, Requests::Always});
    EXPECT_NE(make(folder), 0);
    service.clearFaults();
    service.put("second", "text");
    startAgain(folder);
    EXPECT_EQ(make(folder), 0);
    EXPECT_EQ(folder->getsid(), service.drive().id("second(1)"));
}

// Two uploads may both find the name free before one of them creates its folder. Each still has to get a folder of its
// own.
TEST_F(FoldersTest, TwoOfOneNameStayTwo) {
    const struct {
        const char *name, *second;
        bool areAtOnce;
    } cases[] = {{"old", "two/", false}, {"new", "two/", true}, {"asked for twice", "one/", false}};
    for (const auto& [name, second, areAtOnce] : cases) {
        SCOPED_TRACE(name);
        for (const char* place : {"one/", "two/"}) QDir(dir.path()).mkpath(QString(place) + name);
        const auto one = addUpload(dir.filePath(QString("one/") + name)),
                   two = addUpload(dir.filePath(QString(second) + name));
        if (areAtOnce) {
            service.slow(2000, {"/file/create", {}, 1, Requests::Always});
            std::thread other([&] { EXPECT_EQ(make(one), 0); });
            EXPECT_EQ(make(two), 0);
            other.join();
        } else {
            service.fail(503, {"/file/create", {}, 1, Requests::Always});
            EXPECT_NE(make(one), 0);
            service.clearFaults();
            EXPECT_EQ(make(two), 0);
            startAgain(one);
            EXPECT_EQ(make(one), 0);
        }
        EXPECT_NE(one->getsid(), two->getsid());
    }
    EXPECT_EQ(service.tree().size(), 9u);
}

TEST_F(FoldersTest, VanishedFoldersAreMadeAgainForTheirFiles) {
    const auto a = addUpload(dir.filePath("up/in/deep/a.txt"), deep),
               b = addUpload(dir.filePath("up/in/deep/b.txt"), deep);
    service.drive().remove("up/in");
    std::thread other([&] { EXPECT_EQ(upload(b), 0); });
    EXPECT_EQ(upload(a), 0);
    other.join();
    EXPECT_TRUE(isFinished(a) && isFinished(b));
    EXPECT_EQ(service.tree().size(), 5u);  // three folders, two files
    EXPECT_EQ(service.read("up/in/deep/a.txt"), "text");
    EXPECT_EQ(service.read("up/in/deep/b.txt"), "other");
    EXPECT_EQ(deep->status, STATUS_UP_FINISH);
    EXPECT_EQ(deep->getsid(), service.drive().id("up/in/deep"));
}

// The folder can't be made again at once. So the file waits until the loop for folders has made it or given up.
TEST_F(FoldersTest, FilesWaitForAFolderThatCannotBeMadeAtOnce) {
    for (const bool isMadeInTheEnd : {true, false}) {
        SCOPED_TRACE(isMadeInTheEnd);
        const auto file = addUpload(dir.filePath(isMadeInTheEnd ? "up/in/deep/a.txt" : "up/in/deep/b.txt"), deep);
        service.drive().remove("up/in/deep");
        service.fail(503, {"/file/create", {}, 2, Requests::Always});
        loop.excUpHandle(file);
        EXPECT_EQ(file->status, STATUS_UP_WAIT);
        EXPECT_TRUE(queues().isUploading(file->getlsid()));
        ASSERT_TRUE(queues().containsNonUpDownTask(deep->getlsid()));
        if (isMadeInTheEnd) service.clearFaults();
        while (!queues().isNonUpDownQueueEmpty()) loop.nonUpDownHandle();
        if (!isMadeInTheEnd) {
            EXPECT_EQ(deep->status, STATUS_UP_PAUSE);
            EXPECT_EQ(file->status, STATUS_UP_PAUSE);
            EXPECT_EQ(file->error, deep->error);
            EXPECT_NE(file->error, 0);
            continue;
        }
        loop.excUpHandle(file);
        EXPECT_TRUE(isFinished(file));
        EXPECT_EQ(service.read("up/in/deep/a.txt"), "text");
    }
}

// The folder vanishes at the service while its worker still has the run. Then it has to be made again.
TEST_F(FoldersTest, AFolderThatVanishesBeforeItsWorkerIsDoneIsMadeAgain) {
    QDir(dir.path()).mkpath("up/in/new");
    const auto folder = addUpload(dir.filePath("up/in/new"), in);
    const TaskRunPtr run = TaskRun::take(folder->getlsid());
    ASSERT_TRUE(run && run->begin());
    ASSERT_EQ(disk().UploadcreateDir(folder.staticCast<CloudFolder>(), false), 0);
    service.drive().remove("up/in/new");
    cache().book().folderIsGone(folder->getlsid(), folder->getsid());
    EXPECT_EQ(run->end(0), Ending::Released);
    while (!queues().isNonUpDownQueueEmpty()) loop.nonUpDownHandle();
    EXPECT_EQ(folder->status, STATUS_UP_FINISH);
    EXPECT_TRUE(service.tree().count("up/in/new/"));
}

TEST_F(FoldersTest, AVanishedFolderIsMadeAgainThoughTheTaskThatNoticedItIsPaused) {
    put("up/in/deep/er/c.txt", "text");
    const auto finder = addUpload(dir.filePath("up/in/deep/er"), deep);
    const TaskRunPtr run = TaskRun::take(finder->getlsid());
    ASSERT_TRUE(run);
    cache().modify(finder->getlsid(), CloudDiskDb::status, STATUS_UP_PAUSE, false, false);
    service.drive().remove("up/in/deep");
    while (!queues().isNonUpDownQueueEmpty()) queues().takeNonUpDownTask();
    EXPECT_EQ(disk().recreateUploadFolderForMissingParent(finder.dynamicCast<CloudFolder>()), task::StopRequested);
    while (!queues().isNonUpDownQueueEmpty()) loop.nonUpDownHandle();
    EXPECT_TRUE(service.tree().count("up/in/deep/"));
}

// A task of the former account may still run when the next account's tasks are loaded. It mustn't create its folder in
// the next user's drive.
TEST_F(FoldersTest, NobodysFolderComesIntoTheNextOnesDrive) {
    QDir(dir.path()).mkpath("former");
    const auto folder = addUpload(dir.filePath("former"));
    folder->accountId = User + 1;
    EXPECT_NE(disk().UploadcreateDir(folder.staticCast<CloudFolder>(), false), 0);
    EXPECT_FALSE(service.tree().count("former/"));
}

// The upload's target folder has vanished at the service. The task fails without further tries, but keeps the folder's
// id: the user may restore the folder.
TEST_F(FoldersTest, AVanishedTargetIsKeptForALaterStart) {
    service.drive().makeFolder("target");
    const auto file = addUpload(put("a.txt", "text")), folder = addUpload(dir.filePath("up"));
    const QString target = service.drive().id("target");
    service.drive().remove("target");
    for (const CloudFileBasePtr& task : {file, folder}) {
        SCOPED_TRACE(task->getname().toStdString());
        task->setpsid(target);
        service.forgetRequests();
        EXPECT_EQ(task == file ? upload(task) : make(task), task::ParentNotRepaired);
        EXPECT_EQ(task->getpsid(), target);
        EXPECT_EQ(task->error, task::ParentNotRepaired);
        EXPECT_EQ(service.requests("/file/create"), 1);
        EXPECT_LE(service.requests("/file/checkExists"), 1);
    }
}

TEST_F(FoldersTest, OneThatIsDeletedDuringARepairEndsIt) {
    deep->setpsid("gone");  // as if another thread had made "in" again, with a new id
    const auto folder = deep.staticCast<CloudFolder>();
    const auto deleteParent = [&] {
        cache().deleteCache(in->getlsid());
        return false;
    };
    EXPECT_EQ(FolderRepair::makeWithParents(folder, deleteParent), task::ParentNotRepaired);
}

// The repair must not use a folder with nearly the same name.
TEST_F(FoldersTest, AFolderWhoseRecordIsMissingIsRepairedForItsFiles) {
    const char* const folders[] = {"up/new/er", "up/new/er ", "UP/new/er", "up/new/ER"};
    QDir(dir.path()).mkpath("UP");
    const CloudFileBasePtr other = addFolder("UP", {});
    for (const QString folder : folders) {
        SCOPED_TRACE(folder.toStdString());
        const QString path = folder + "/c.txt";
        put(path, folder.toUtf8());
        const CloudFileBasePtr file = addOrphan(path, folder.startsWith("UP") ? other : root);
        TaskProcessThread(TaskProcessThread::FolderRepairs).runBlockRepairPass();
        EXPECT_FALSE(queues().isWaitingForDir(file->getlsid()));
        EXPECT_EQ(upload(file), 0);
        EXPECT_TRUE(isFinished(file));
        EXPECT_EQ(service.read(path), folder.toUtf8());
    }
}

// The task of the folder "deep" is deleted. The repair takes the folder's id from the table of deleted tasks, but only
// if the deleted task was for the same place at the service.
TEST_F(FoldersTest, ARepairTakesTheFormerFolderIfItIsRemembered) {
    service.drive().makeOlder("up/in/deep", 60);
    cache().deleteCacheByPath(in);  // hides "in" from a host's search by path; the repair must still find it
    const auto former = QSharedPointer<CloudFolder>::create();
    former->setsid(deep->getsid());
    former->setlocalPath(deep->getlocalPath());
    former->nodeType = NodeFolder;
    former->operType = OperUpload;
    former->accountId = User;
    for (const bool isInPlace : {false, true}) {
        SCOPED_TRACE(isInPlace);
        cache().deleteDB(cache().book().byPath(User, deep->getlocalPath(), "batch")->getlsid());
        former->setpsid(isInPlace ? in->getsid() : "elsewhere");
        EXPECT_NE(CloudDiskDb::instance()->addDelHistory(former, false), -1);
        const CloudFileBasePtr file = addOrphan("up/in/deep/a.txt", root);
        TaskProcessThread(TaskProcessThread::FolderRepairs).runBlockRepairPass();
        EXPECT_FALSE(queues().isWaitingForDir(file->getlsid()));
        EXPECT_EQ(file->getpsid() == deep->getsid(), isInPlace);
        const auto folder = cache().at(file->getplsid());
        ASSERT_TRUE(folder);
        EXPECT_EQ(folder->status, STATUS_UP_FINISH);
    }
}

// If uploads wait for a folder that has no task, the library makes the task again. In a family, requests need a
// folder's path as well as its id, so it has to find both.
TEST_F(FoldersTest, ARepairTakesTheFormerFolderOfAFamily) {
    put("home/in/a.txt", "text");
    const auto make = [&](const QString& path, const QString& sid, const QString& above) {
        const auto folder = QSharedPointer<CloudFolder>::create();
        folder->setlsid(newTaskLsid());
        folder->setsid(sid);
        folder->setpsid(above);
        folder->setserverFilePath("top/" + sid);
        folder->setlocalPath(dir.filePath(path));
        folder->setseqNo("batch");
        folder->nodeType = NodeFolder;
        folder->operType = OperUpload;
        folder->accountId = User;
        folder->businessType = FamilySpace;
        return folder;
    };
    const auto home = make("home", "home", "top");
    EXPECT_EQ(cache().add(home, true, true), 0);
    EXPECT_NE(CloudDiskDb::instance()->addDelHistory(make("home/in", "in", "home"), false), -1);
    const CloudFileBasePtr file = addOrphan("home/in/a.txt", home, FamilySpace);
    TaskProcessThread(TaskProcessThread::FolderRepairs).runBlockRepairPass();
    EXPECT_EQ(file->getpsid(), "in");
    EXPECT_EQ(file->getserverParentPath(), "top/in");
}

TEST(LocalPaths, KnowTheirParents) {
    TaskProcessThread loop(TaskProcessThread::OtherTasks);
    const std::pair<const char*, const char*> cases[] = {{"C:\\up\\a\\\\", "C:/up"},
                                                         {"/a/b//c", "/a/b"},
                                                         {"\\\\host\\share\\dir", "//host/share"},
                                                         {"/", ""},
                                                         {"C:/a", "C:"}};
    for (const auto& [path, parent] : cases) EXPECT_EQ(loop.parentLocalPath(path), parent) << path;
}

}  // namespace
