#include <QJsonDocument>
#include <thread>

#include "base/mapped.h"
#include "base/results.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "disk/taskfacts.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mounttest.h"
#include "tests/platform/fulldisk.h"
#include "transfer/downloadinprogress.h"

namespace {

constexpr qint64 Part = 5_MiB;

class MountTransfers : public MountTest {
protected:
    // Adds a download of a file or folder of the drive into a local folder.
    template <class Node>
    QSharedPointer<Node> want(const QString& sid, const QString& name, const QString& folder) {
        const auto task = QSharedPointer<Node>::create();
        const bool isFile = task->nodeType == NodeFile;
        task->setsid(sid);
        task->setname(name);
        task->setlocalPath(isFile ? partialDownloadPath(folder, *task) : folder + '/' + name);
        task->accountId = User;
        task->businessType = MountedPds;
        task->operType = OperDownload;
        task->status = STATUS_DOWN_WAIT;
        EXPECT_EQ(cache().add(task, false), 0);
        return task;
    }
    QSharedPointer<CloudFile> want(const QString& path) {
        return want<CloudFile>(service.mounted().id(path), QFileInfo(path).fileName(), dir.filePath("down"));
    }

    void sendAll(const QString& path, const CloudFileBasePtr& above = {}) {
        const auto task = addUpload(path, above);
        const auto folder = task.dynamicCast<CloudFolder>();
        ASSERT_EQ(folder ? disk().UploadcreateDir(folder) : disk().uploadEx(task->id), 0) << path.toStdString();
        if (!folder) return;
        for (const QString& name : QDir(path).entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
            sendAll(path + '/' + name, task);
    }
    // Returns how many uploads have begun.
    static int begin(const TaskBook::Tasks& tasks) {
        const auto takeRun = [](const CloudFileBasePtr& task) { return TaskRun::take(cache(), task->getlsid()); };
        return disk().beginUploads(mapped<QVector<TaskRunPtr>>(tasks, takeRun)).size();
    }
    static void fetch(const CloudFileBasePtr& task) { EXPECT_EQ(disk().download(task->id, {}), 0); }
    void fetchAll(const QString& sid, const QString& name, const QString& to) {
        const auto folder = want<CloudFolder>(sid, name, to);
        CloudMountPDSManager::Files nodes;
        ASSERT_EQ(disk().refreshDirInfo(folder->id, nodes), 0);
        for (const CloudFileBasePtr& node : nodes) {
            if (node->nodeType != NodeFile)
                fetchAll(node->getsid(), node->getname(), folder->getlocalPath());
            else
                fetch(want<CloudFile>(node->getsid(), node->getname(), folder->getlocalPath()));
        }
    }

    // Calls `transfer`, and pauses the task as soon as `bytes` have arrived. Returns the transfer's code.
    qint64 pauseAt(qint64 bytes, const CloudFileBasePtr& task, const std::function<qint64()>& transfer) {
        std::thread person([&] {
            EXPECT_TRUE(eventually([&] { return task->currentSize >= bytes; }));
            cache().book().pause({task->getlsid()});
        });
        const qint64 code = transfer();
        person.join();
        return code;
    }
    CloudFileBasePtr restart(const CloudFileBasePtr& task) {
        cache().refreshAccount(User, Cloud::Account);
        const CloudFileBasePtr again = cache().at(task->getlsid());
        EXPECT_TRUE(again);
        return again;
    }
    int sentParts() const {
        int count = 0;
        for (const Cloud::Seen& request : service.seen()) count += request.method == "PUT" && request.status == 200;
        return count;
    }
};

TEST_F(MountTransfers, AFolderIsUploadedAndComesBackThroughCutConnections) {
    put("up/a.txt", "text");
    put("up/empty", {});
    put("up/in/one.bin", noise(Part - 1));
    put("up/in/parts.bin", noise(4 * Part + 7, 2));
    put("up/in/deep/copy.txt", "text");  // needs no bytes: the service has this content from a.txt
    service.cutAfter(3_MiB, {{}, {}, 1, 2});
    sendAll(dir.filePath("up"));
    EXPECT_EQ(localTree(dir.filePath("up")).size(), service.mounted().tree().size() - 1);
    service.clearFaults();
    service.cutAfter(3_MiB, {{}, {}, 1, 2});
    fetchAll(service.mounted().id("up"), "up", dir.filePath("down"));
    EXPECT_EQ(localTree(dir.filePath("down/up")), localTree(dir.filePath("up")));
}

TEST_F(MountTransfers, AFileArrivesOnceWhateverRequestWasTheLastBeforeAKill) {
    const int requestsOfEach = 3;  // from the file's creation to its completion
    const auto files = [this] {
        const QDir data(dir.filePath("data"));
        return mapped<QStringList>(data.entryList({"*.db", "*-wal"}, QDir::Files),
                                   [&](const QString& name) { return data.filePath(name); });
    };
    FileTree expected;
    const auto check = [&](int together, int request) {
        for (const bool isServed : {false, true}) {
            const QString name = QString("%1%2of%3.bin").arg(isServed ? "heard" : "asked").arg(request).arg(together);
            SCOPED_TRACE(name.toStdString());
            TaskBook::Tasks tasks;
            for (int i = 0; i < together; i++) {
                const QString path = put(QString::number(i) + name, noise(30'000, quint32(expected.size()) + 1));
                tasks << addUpload(path);
                expected[QFileInfo(path).fileName().toStdString()] = localContent(path);
            }
            QMap<QString, QByteArray> left;  // the database's files as a kill would leave them
            service.before({"/", {}, request}, [&] {
                const auto step = CloudDiskDb::instance()->hold();
                for (const QString& file : files()) left[file] = readFile(file);
                cache().book().pause(lsidsOf(tasks));
            });
            if (isServed) service.loseAnswer({"/", {}, request});
            service.fail(503, {"/", {}, request + isServed, Requests::Always});
            if (together > 1) begin(tasks);
            for (const auto& task : tasks) disk().uploadEx(task->id);
            service.clearFaults();
            ASSERT_FALSE(left.isEmpty());

            cache().refreshAccount(-1, {});
            CloudDiskDb::destroy();
            for (const QString& file : files()) QFile::remove(file);
            for (auto file = left.begin(); file != left.end(); ++file) writeFile(file.key(), *file);
            cache().refreshAccount(User, Cloud::Account);
            const auto isOpen = [](const auto& task) { return !task::isOver(cache().at(task->getlsid())->status); };
            const TaskBook::Tasks open = filtered(tasks, isOpen);
            if (together > 1) begin(open);
            for (const auto& task : open) EXPECT_EQ(disk().uploadEx(task->id), 0);
            EXPECT_EQ(service.mounted().tree(), expected);
        }
    };
    for (const int together : {1, 2})
        for (int request = 1; request <= together * requestsOfEach; ++request) check(together, request);
}

// On a slow line, a worker that has taken several tiny files gives back those whose turn comes late. The service hasn't
// been asked to create these yet, so their next upload needn't search for them there.
TEST_F(MountTransfers, AFileWhoseTurnComesLateIsntSearchedFor) {
    constexpr auto TooLong = std::chrono::milliseconds(1100);  // beginUploads() begins no further file after a second
    TaskBook::Tasks tasks;
    for (const char* name : {"a", "b", "c"}) tasks << addUpload(put(QString("up/") + name, name));
    service.before({"/file/create"}, [&] { std::this_thread::sleep_for(TooLong); });
    EXPECT_LT(begin(tasks), tasks.size());
    service.forgetRequests();
    for (const auto& task : tasks) EXPECT_EQ(disk().uploadEx(task->id), 0);
    EXPECT_EQ(service.requests("/file/list"), 0);
    EXPECT_EQ(service.mounted().tree(), localTree(dir.filePath("up")));
}

// A killed process may have requested these files or not. One search of their folder tells for all of them.
TEST_F(MountTransfers, FilesOfAKilledProcessAreSearchedForTogether) {
    TaskBook::Tasks tasks;
    for (const char* name : {"a", "b", "c"}) {
        tasks << addUpload(put(name, name));
        keepAnnounced(cache(), {{tasks.last()->getlsid(), {"digest", fileStamp(dir.filePath(name)), {}}}});
        tasks.last()->askedAt = 1;  // long ago, so a second search isn't needed
    }
    service.forgetRequests();
    EXPECT_EQ(begin(tasks), tasks.size());
    EXPECT_EQ(service.requests("/file/list"), 1);
}

// The user stops a film while the service completes it, and the answer gets lost. After a restart they request the film
// again. The service must not get a second copy. But if they have edited the film since, it must get the new version.
TEST_F(MountTransfers, AFileThatCameAfterItsStopComesOnceAfterARestart) {
    for (const bool isEdited : {false, true}) {
        SCOPED_TRACE(isEdited);
        const QString name = isEdited ? "edited" : "film", path = dir.filePath("later/" + name);
        const QByteArray film = noise(1_MiB, 1 + isEdited);
        const CloudFileBasePtr stopped = addUpload(put("before/" + name, film));
        service.before({"omplete"}, [&] { cache().book().stop({stopped->getlsid()}); });
        service.loseAnswer({"omplete", {}, 1, Requests::Always});
        disk().uploadEx(stopped->id);
        service.clearFaults();
        const size_t sent = service.mounted().tree().size();
        ASSERT_EQ(service.mounted().read(name), film);
        // This process remembers the upload by its local path. With another path, the upload is as unknown as after a
        // restart.
        ASSERT_TRUE(QDir(dir.path()).rename("before", "later"));
        keepFacts(cache(), stopped, {{CloudDiskDb::localPath, path}});
        cache().refreshAccount(User, Cloud::Account);
        if (isEdited) put("later/" + name, "new version");
        ASSERT_EQ(disk().uploadEx(addUpload(path)->id), 0);
        EXPECT_EQ(service.mounted().tree().size(), sent + isEdited);
        EXPECT_EQ(service.mounted().read(name), film);
        cache().refreshAccount(User, Cloud::Account);
        EXPECT_FALSE(cache().at(stopped->getlsid()));
        QDir(dir.filePath("later")).removeRecursively();
    }
}

TEST_F(MountTransfers, WhatWasPausedGoesOnWhereItStood) {
    for (const bool isRestarted : {false, true}) {
        SCOPED_TRACE(isRestarted);
        const QString name = isRestarted ? "restarted.bin" : "paused.bin";
        const QByteArray content = noise(7 * Part, isRestarted);
        CloudFileBasePtr up = addUpload(put(name, content));
        service.slow(8_MiB);
        EXPECT_EQ(pauseAt(2 * Part, up, [&] { return disk().uploadEx(up->id); }), 0);
        EXPECT_EQ(up->status, STATUS_UP_PAUSE);
        const int confirmed = int(up->currentSize / Part);
        EXPECT_GE(confirmed, 1);
        service.clearFaults();
        service.forgetRequests();
        if (isRestarted) up = restart(up);
        startAgain(up);
        ASSERT_EQ(disk().uploadEx(up->id), 0);
        EXPECT_EQ(up->status, STATUS_UP_FINISH);
        EXPECT_EQ(sentParts(), 7 - confirmed);
        EXPECT_TRUE(service.mounted().read(name) == content);

        CloudFileBasePtr down = want(name);
        service.slow(20_MiB);
        EXPECT_EQ(pauseAt(2 * Part, down, [&] { return disk().download(down->id, {}); }), 0);
        EXPECT_EQ(down->status, STATUS_DOWN_PAUSE);
        service.clearFaults();
        if (isRestarted) {  // as if the row hadn't got the progress yet
            cache().modify(down->getlsid(), CloudDiskDb::currentSize, 0, true, true);
            down = restart(down);
        }
        startAgain(down);
        ASSERT_EQ(disk().download(down->id, {}), 0);
        EXPECT_GE(down.staticCast<CloudFile>()->transferStartSize, 2 * Part);
        EXPECT_TRUE(readFile(dir.filePath("down/" + name)) == content);
    }
}

// If a file's creation is requested twice, the mounted drive's service makes a second file. So after a lost answer the
// library must first look for the file.
TEST_F(MountTransfers, LostAnswersMakeNoSecondFile) {
    service.mounted().put("there.txt", "known");
    struct Case {
        const char* name;
        const char* path;
        QByteArray content;
        int lost;
    };
    for (const Case& c : {Case{"created", "/file/create", "known", 1},
                          {"created late", "/file/create", "known", Requests::Always},
                          {"completed", "/file/complete", "new", 1},
                          {"completed late", "/file/complete", "newer", Requests::Always}}) {
        for (const bool isRestarted : {false, true}) {
            const QString name = QString(c.name) + (isRestarted ? ", restarted" : "");
            SCOPED_TRACE(name.toStdString());
            CloudFileBasePtr task = addUpload(put(name, c.content + (c.path[6] == 'r' ? "" : name.toUtf8())));
            service.loseAnswer({c.path, {}, 1, c.lost});
            if (c.lost == Requests::Always) service.fail(503, {"/file/list", {}, 1, Requests::Always});
            const qint64 code = disk().uploadEx(task->id);
            EXPECT_EQ(code == 0, c.lost == 1) << code;
            service.clearFaults();
            if (code != 0) {
                EXPECT_EQ(task->status, STATUS_UP_PAUSE);
                if (isRestarted) task = restart(task);
                startAgain(task);
                EXPECT_EQ(disk().uploadEx(task->id), 0);
            }
            EXPECT_EQ(task->status, STATUS_UP_FINISH);
            EXPECT_EQ(task->getsid(), service.mounted().id(name));
        }
    }
    EXPECT_EQ(service.mounted().tree().size(), 9u);
}

// The service completes an upload only now, because a killed process had still asked for that. Meanwhile it takes no
// bytes for this upload. So the library asks whether the file is complete.
TEST_F(MountTransfers, AnUploadThatIsCompletedLateIsntSentAgain) {
    for (const qint64 size : {qint64(100), Part}) {
        SCOPED_TRACE(size);
        const QString name = QString::number(size);
        CloudFileBasePtr task = addUpload(put(name, noise(size)));
        service.loseAnswer({{}, "PUT", 1, Requests::Always});
        EXPECT_NE(disk().uploadEx(task->id), 0);
        service.clearFaults();
        task = restart(task);
        startAgain(task);
        service.fail(404, {{}, "PUT", 1, Requests::Always});
        EXPECT_EQ(disk().uploadEx(task->id), 0);
        service.clearFaults();
        EXPECT_EQ(task->status, STATUS_UP_FINISH);
        EXPECT_TRUE(service.mounted().read(name) == noise(size));
    }
    EXPECT_EQ(service.mounted().tree().size(), 2u);
}

// The last request of a killed process may complete an upload just when the next process goes on with it. The file's folder
// isn't on the personal disk, so that one mustn't be asked whether somebody has moved the folder.
TEST_F(MountTransfers, AnUploadThatIsCompletedMeanwhileAsksOnlyItsOwnDrive) {
    CloudDiskCache::instance()->refreshAccount(User, Cloud::Account);  // so that the personal disk could be asked
    const CloudFileBasePtr folder = addUpload(QFileInfo(put("up/film", "text")).path());
    ASSERT_EQ(disk().UploadcreateDir(folder.dynamicCast<CloudFolder>()), 0);
    CloudFileBasePtr film = addUpload(dir.filePath("up/film"), folder);
    service.loseAnswer({{}, "PUT", 1, Requests::Always});
    EXPECT_NE(disk().uploadEx(film->id), 0);
    service.clearFaults();
    film = restart(film);
    startAgain(film);
    service.before({"/file/getDownloadUrl"}, [&] {
        const auto file = film.staticCast<CloudFile>();
        CloudNetUploadPDSResponse begun;
        begun.m_strFileId = file->getsid();
        begun.m_strUploadId = file->gettaskId();
        begun.m_strContentHash = file->getHASH();
        EXPECT_EQ(CloudMountPDSNet(Cloud::Account).uploadComplete(begun, MountedPds), 0);
    });
    service.forgetRequests();
    EXPECT_EQ(disk().uploadEx(film->id), 0);
    EXPECT_EQ(service.requests("/file/getDownloadUrl"), 1);
    EXPECT_EQ(service.requests("/file/checkExists"), 0);
    EXPECT_EQ(service.mounted().read("up/film"), "text");
    CloudDiskCache::instance()->refreshAccount(-1, {});
}

// A copied or unpacked file may have a change time before its creation. The service refuses such times. So the creation
// time must be sent as the change time, too.
TEST_F(MountTransfers, AFileChangedBeforeItWasMadeSaysItWasMadeThen) {
    const auto task = addUpload(put("old", "text"));
    QFile file(task->getlocalPath());
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    ASSERT_TRUE(file.setFileTime(QDateTime(QDate(2001, 2, 3), {}), QFileDevice::FileModificationTime));
    file.close();
    EXPECT_EQ(disk().uploadEx(task->id), 0);
    const QJsonObject body = QJsonDocument::fromJson(service.seen("/file/create").last().body).object();
    EXPECT_FALSE(body["localCreatedAt"].toString().isEmpty());
    EXPECT_EQ(body["localUpdatedAt"], body["localCreatedAt"]);
}

TEST_F(MountTransfers, AFileThatIsSaidToExistIsSentAllTheSame) {
    const auto task = addUpload(put("a.txt", "text"));
    CloudNetUploadPDSResponse begun;
    const auto client = CloudNetFactory::mountCreate(Cloud::Account, 0, {});
    ASSERT_EQ(client->getUploadFilePDSUrl(upload(task->getlocalPath()), begun), 0);
    const QJsonObject part{{"partNumber", 1}, {"uploadUrl", begun.m_strUploadUrl}};
    QJsonObject data{{"fileId", begun.m_strFileId}, {"exist", true}, {"partInfos", QJsonArray{part}}};
    const auto send = [&] {
        const QJsonObject answer{{"code", "0000"}, {"data", data}};
        service.replaceAnswer(200, QJsonDocument(answer).toJson(), {"/file/create", {}, 1, Requests::Always});
        startAgain(task);
        return disk().uploadEx(task->id);
    };
    EXPECT_EQ(send(), 1) << "nobody knows where to";
    data["uploadId"] = begun.m_strUploadId;
    EXPECT_EQ(send(), 0);
    EXPECT_EQ(service.mounted().read("a.txt"), "text");
}

// The service may have a file with the same name that belongs to another task, or has an older content. The upload must
// not take it for its own.
TEST_F(MountTransfers, AnUploadTakesNoOtherFileOfItsNameForItsOwn) {
    service.mounted().put("there.txt", "known");
    const auto one = addUpload(put("a.txt", "known")), two = addUpload(dir.filePath("a.txt"));
    EXPECT_EQ(disk().uploadEx(one->id), 0);
    service.fail(503, {"/file/create", {}, 1, 1});
    EXPECT_EQ(disk().uploadEx(two->id), 0);
    EXPECT_NE(one->getsid(), two->getsid());

    const auto changed = addUpload(put("b.txt", "known"));
    service.loseAnswer({"/file/create", {}, 1, Requests::Always});
    service.fail(503, {"/file/list", {}, 1, Requests::Always});
    EXPECT_NE(disk().uploadEx(changed->id), 0);
    service.clearFaults();
    writeFile(dir.filePath("b.txt"), "changed");
    startAgain(changed);
    EXPECT_EQ(disk().uploadEx(changed->id), 0);
    EXPECT_EQ(service.mounted().read("b(1).txt"), "changed");
    EXPECT_EQ(service.mounted().tree().size(), 5u);
}

TEST_F(MountTransfers, WhatWentWhileTheDiskWasFullDoesntGoAgain) {
    for (int i = 0; i < 20; i++) {
        const auto task = addUpload(put(QString("%1.txt").arg(i), QByteArray::number(i)));
        {
            const FullDisk full;
            EXPECT_EQ(disk().uploadEx(task->id), 0);
            for (int logins = i % 3; logins > 0; logins--) EXPECT_EQ(restart(task)->status, STATUS_UP_FINISH);
        }
        const auto known = restart(task);
        EXPECT_EQ(known->status, STATUS_UP_FINISH);
        EXPECT_EQ(known->getsid(), service.mounted().id(QString("%1.txt").arg(i)));
    }
}

TEST_F(MountTransfers, AFileThatChangesOnItsWayIsSentAgain) {
    const auto task = addUpload(put("a.bin", noise(6 * Part)));
    service.slow(8_MiB);
    EXPECT_EQ(pauseAt(Part, task, [&] { return disk().uploadEx(task->id); }), 0);
    service.clearFaults();
    const QByteArray other = noise(6 * Part + 3, 2);
    writeFile(dir.filePath("a.bin"), other);
    startAgain(task);
    EXPECT_EQ(disk().uploadEx(task->id), 0);
    EXPECT_TRUE(service.mounted().read("a.bin") == other);
    EXPECT_EQ(service.mounted().tree().size(), 1u);
}

// Before the service is told that a file is complete, nothing has arrived. So a file that is saved meanwhile is sent anew,
// and the service gets no second one. If that happens all the time, the upload ends.
TEST_F(MountTransfers, AFileThatIsSavedBeforeItHasArrivedIsSentAnew) {
    FileTree expected;
    int saved = 0;
    for (const Requests& request : {Requests{"/file/create"}, Requests{{}, "PUT"}}) {
        for (const bool isBegunTogether : {false, true}) {
            for (const bool hasEnd : {true, false}) {
                const QString name = QString::number(++saved) + ".txt";
                SCOPED_TRACE(name.toStdString());
                const auto task = addUpload(put(name, "first"));
                Requests requests = request;
                requests.count = hasEnd ? 1 : Requests::Always;
                service.before(requests,
                               [&] { writeFile(dir.filePath(name), "saved " + QByteArray::number(++saved)); });
                if (isBegunTogether) begin({task});
                EXPECT_EQ(disk().uploadEx(task->id), hasEnd ? 0 : int(result::FileChanged));
                EXPECT_EQ(task->status, hasEnd ? STATUS_UP_FINISH : STATUS_UP_PAUSE);
                service.clearFaults();
                if (hasEnd) expected[name.toStdString()] = localContent(dir.filePath(name));
                EXPECT_EQ(service.mounted().tree(), expected);
            }
        }
    }
}

// Tiny files begin together. If one of them is still being written, the others don't wait for it: it follows alone, and
// then has its own tries.
TEST_F(MountTransfers, AFileThatIsBeingWrittenFollowsThoseItBeganWith) {
    constexpr int Files = 30, TriesOfOne = 3;
    cloudcore::Turns& line = MountTaskQueueManager::instance()->uploads;
    const cloudcore::Turns::Places usual = line.places();
    line.setPlaces({0, 1});  // a single worker, which takes the first files together
    TaskBook::Tasks tasks;
    for (int i = 0; i < Files; i++) tasks << addUpload(put(QString::number(i), "text " + QByteArray::number(i)));
    int saved = 0;
    service.before({"/file/create", {}, 1, TriesOfOne},
                   [&] { writeFile(dir.filePath("0"), "saved " + QByteArray::number(++saved)); });
    cache().book().start(lsidsOf(tasks));
    line.open();
    const auto isFinished = [](const auto& task) { return task->status == STATUS_UP_FINISH; };
    EXPECT_TRUE(eventually([&] { return std::all_of(tasks.begin(), tasks.end(), isFinished); }));
    line.close();
    EXPECT_TRUE(line.waitForIdle(std::chrono::minutes(1)));
    line.setPlaces(usual);
    EXPECT_EQ(service.mounted().tree().size(), size_t(Files));
    EXPECT_EQ(service.mounted().read("0"), readFile(dir.filePath("0")));
}

// The local file changes when the service has just stored the old content. So the upload must end with an error.
TEST_F(MountTransfers, AFileThatIsSavedWhileTheServiceTakesItIsNoSuccess) {
    service.mounted().put("known", "known");
    for (const char* content : {"new", "known"}) {
        const auto task = addUpload(put(QString("saved ") + content, content));
        service.after({*content == 'k' ? "/file/create" : "/file/complete"},
                      [&] { writeFile(task->getlocalPath(), "longer"); });
        EXPECT_EQ(disk().uploadEx(task->id), result::FileChanged);
        EXPECT_EQ(task->status, STATUS_UP_PAUSE);
    }
}

// Lists begin with the latest change. So the changed file moves to the first page, and others to later ones. Each must
// still be listed once.
TEST_F(MountTransfers, AFileThatChangesWhileItsFolderIsListedIsListedOnce) {
    constexpr int All = 250;
    for (int i = 0; i < All; i++) service.mounted().put(QString("a/%1").arg(i), "x");
    // Wait for the next second, so that the changed file comes first: lists give times in whole seconds.
    const qint64 second = QDateTime::currentSecsSinceEpoch();
    ASSERT_TRUE(eventually([&] { return QDateTime::currentSecsSinceEpoch() > second; }));
    const auto folder = want<CloudFolder>(service.mounted().id("a"), "a", dir.filePath("down"));
    service.before({"/file/list", {}, 2}, [&] { service.mounted().put("a/0", "changed"); });
    CloudMountPDSManager::Files nodes;
    EXPECT_EQ(disk().refreshDirInfo(folder->id, nodes), 0);
    QSet<QString> names;
    for (const CloudFileBasePtr& node : qAsConst(nodes)) names.insert(node->getname());
    EXPECT_EQ(nodes.size(), All);
    EXPECT_EQ(names.size(), All);
}

// The drive already has a folder "up", so the upload's folder is called "up(1)". If the answer to its creation gets
// lost, the library must find it, instead of making another one.
TEST_F(MountTransfers, AFolderIsMadeOnceThoughAnswersGetLost) {
    const auto make = [](const auto& task) { return disk().UploadcreateDir(task.template dynamicCast<CloudFolder>()); };
    service.mounted().put("up/theirs", "text");
    for (int i = 0; i < 100; i++) service.mounted().makeFolder(QString::number(i));
    QDir(dir.path()).mkpath("up/in");
    CloudFileBasePtr top = addUpload(dir.filePath("up"));
    service.loseAnswer({"/file/create", {}, 1, Requests::Always});
    service.before({"/file/create"}, [&] { service.fail(503, {"/file/list", {}, 1, Requests::Always}); });
    EXPECT_NE(make(top), 0);
    service.clearFaults();
    top = restart(top);
    EXPECT_EQ(make(top), 0);
    EXPECT_EQ(top->getsid(), service.mounted().id("up(1)"));
    service.loseAnswer({"/file/create", {}, 1, 2});
    const auto in = addUpload(dir.filePath("up/in"), top);
    EXPECT_EQ(make(in), 0);
    EXPECT_EQ(in->getsid(), service.mounted().id("up(1)/in"));
    EXPECT_EQ(service.mounted().tree().size(), 104u);
}

TEST_F(MountTransfers, NobodysFolderComesIntoTheNextOnesDrive) {
    QDir(dir.path()).mkpath("former");
    const auto folder = addUpload(dir.filePath("former"));
    folder->accountId = User + 1;
    EXPECT_NE(disk().UploadcreateDir(folder.dynamicCast<CloudFolder>()), 0);
    EXPECT_TRUE(service.mounted().tree().empty());
}

TEST_F(MountTransfers, AFolderThatWasDeletedIsMadeAgainForTheNextStart) {
    TaskMountProcessThread folders(TaskMountProcessThread::Folders), uploads(TaskMountProcessThread::Uploads);
    put("up/a.txt", "text");
    put("up/b.txt", "text");
    const auto folder = addUpload(dir.filePath("up"));
    startAgain(folder);
    folders.nonUpDownHandle();
    ASSERT_EQ(folder->status, STATUS_UP_FINISH);
    const CloudFileBasePtr files[] = {addUpload(dir.filePath("up/a.txt"), folder),
                                      addUpload(dir.filePath("up/b.txt"), folder)};
    service.mounted().remove("up");
    service.forgetRequests();
    for (const auto& file : files) {
        EXPECT_EQ(disk().uploadEx(file->id), task::ParentMissing);
        EXPECT_EQ(file->error, task::ParentMissing);
    }
    EXPECT_EQ(service.requests("/file/create"), 2) << "the answer was clear";
    folders.nonUpDownHandle();
    for (const auto& file : files) {
        startAgain(file);
        ASSERT_TRUE(uploads.canRunTask(file));
        EXPECT_EQ(disk().uploadEx(file->id), 0);
    }
    EXPECT_EQ(service.mounted().tree().size(), 3u);
    EXPECT_EQ(service.mounted().read("up/b.txt"), "text");
}

TEST_F(MountTransfers, AFileFollowsWhateverBecomesOfItsFolder) {
    TaskMountProcessThread folders(TaskMountProcessThread::Folders), uploads(TaskMountProcessThread::Uploads);
    MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    put("up/a.txt", "text");
    put("up/b.txt", "other");
    const auto folder = addUpload(dir.filePath("up")), first = addUpload(dir.filePath("up/a.txt"), folder);
    const auto begin = [](const TaskBook::Keys& keys) { cache().book().start(keys); };
    const auto upload = [&] {
        while (!queues.isUploadQueueEmpty()) uploads.upHandle();
    };
    const auto makeFolders = [&] {
        while (!queues.isNonUpDownQueueEmpty()) folders.nonUpDownHandle();
    };
    begin({first->getlsid()});
    upload();
    EXPECT_EQ(first->status, STATUS_UP_WAIT);
    service.fail(503, {"/file/create", {}, 1, Requests::Always});
    begin({folder->getlsid()});
    makeFolders();
    upload();
    EXPECT_EQ(first->status, STATUS_UP_PAUSE) << "it would wait for ever";
    EXPECT_EQ(first->error, folder->error);
    service.clearFaults();
    begin({first->getlsid(), folder->getlsid()});
    upload();
    makeFolders();
    upload();
    EXPECT_EQ(service.mounted().read("up/a.txt"), "text");

    const auto second = addUpload(dir.filePath("up/b.txt"), folder);
    service.mounted().remove("up");
    begin({second->getlsid()});
    upload();
    makeFolders();
    upload();
    EXPECT_EQ(service.mounted().read("up/b.txt"), "other");
}

TEST_F(MountTransfers, AFileFindsItsFolderByItsRowAlone) {
    TaskMountProcessThread folders(TaskMountProcessThread::Folders);
    put("up/a.txt", "text");
    const auto folder = addUpload(dir.filePath("up"));
    const auto makeBelow = [this](int row) {
        return cache().makeUploadNode(row, {}, dir.filePath("up/a.txt"), {}, MountedPds, "batch", {}, {}, {}, true);
    };
    const auto file = makeBelow(folder->id);
    folders.createCloudDir(folder);
    qint64 code;
    EXPECT_EQ(cache().book().wayOf(file->getlsid(), code), TaskBook::Way::Open);
    EXPECT_EQ(disk().uploadEx(file->id), 0);
    EXPECT_EQ(service.mounted().read("up/a.txt"), "text");
    for (const int other : {-1, 0, int(file->id)}) EXPECT_EQ(makeBelow(other)->getplsid(), "");
}

TEST_F(MountTransfers, AHostMakesAFolderByItsCallAlone) {
    TaskMountProcessThread loop(TaskMountProcessThread::Folders);
    const auto queue = [&](const CloudFileBasePtr& folder) {
        MountTaskQueueManager::instance()->pushNonUpDownTask(folder->id);
        loop.nonUpDownHandle();
        return 0;
    };
    const auto make = [&](const CloudFileBasePtr& folder) {
        return folder->operType == OperUpload ? loop.createCloudDir(folder) : loop.createLocalDir(folder);
    };
    const auto makeRunning = [&](const CloudFileBasePtr& folder) {
        const bool isUpload = folder->operType == OperUpload;
        cache().modify(folder->id, CloudDiskDb::status, isUpload ? STATUS_UP_RUN : STATUS_DOWN_RUN, true, true);
        return make(folder);
    };
    const std::pair<QString, std::function<int(const CloudFileBasePtr&)>> calls[] = {
        {"queued", queue}, {"direct", make}, {"running", makeRunning}};
    QDir(dir.path()).mkpath("down");
    for (const auto& [name, call] : calls) {
        SCOPED_TRACE(name.toStdString());
        QDir(dir.path()).mkpath(name);
        const auto up = addUpload(dir.filePath(name));
        EXPECT_EQ(call(up), 0);
        EXPECT_EQ(up->status, STATUS_UP_FINISH);
        EXPECT_EQ(up->getsid(), service.mounted().id(name));
        const auto down = want<CloudFolder>(up->getsid(), name, dir.filePath("down"));
        EXPECT_EQ(call(down), 0);
        EXPECT_EQ(down->status, STATUS_DOWN_FINISH);
        EXPECT_TRUE(QDir(dir.filePath("down/" + name)).exists());
        for (const CloudFileBasePtr& made : {up, CloudFileBasePtr(down)}) EXPECT_EQ(make(made), 0) << "it is there";
    }
}

// A folder that is started again must not be queued twice. Otherwise a host that logs in again and again would queue
// folders faster than they are made.
TEST_F(MountTransfers, AFolderStandsInLineOnceHoweverOftenItIsStarted) {
    MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    QDir(dir.path()).mkpath("up");
    const auto folder = addUpload(dir.filePath("up"));
    for (int i = 0; i < 3; i++) cache().book().start({folder->getlsid()});
    EXPECT_EQ(queues.takeFolderNow(), folder->id);
    EXPECT_TRUE(queues.isNonUpDownQueueEmpty());
}

// A host requests uploads while the gate for uploads is shut. When it opens, they must be queued, also the folder: no
// list shows it, so the user couldn't start it.
TEST_F(MountTransfers, WhatAHostRequestsWhileAllIsStoppedGoesOnAfterwards) {
    MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    QDir(dir.path()).mkpath("up");
    const int folder = addUpload(dir.filePath("up"))->id, file = addUpload(put("a", "text"))->id,
              running = addUpload(put("b", "text"))->id;
    for (const bool isOfLogin : {false, true}) {
        SCOPED_TRACE(isOfLogin);
        if (isOfLogin) cache().refreshAccount(User, Cloud::Account);
        queues.setUploadStopped(true);
        queues.pushNonUpDownTask(folder);
        TaskMountProcessThread(TaskMountProcessThread::Folders).nonUpDownHandle();
        cache().modify(running, CloudDiskDb::status, STATUS_UP_RUN, true, true);  // a host may write this state
        for (const int id : {file, running}) {
            EXPECT_EQ(disk().uploadEx(id), 0);
            EXPECT_EQ(cache().at(id)->status, STATUS_UP_WAIT);
        }
        queues.setUploadStopped(false);
        EXPECT_EQ(queues.takeFolderNow(), folder);
        for (const int id : {file, running}) EXPECT_TRUE(queues.containsTask(id));
        queues.clearUploadQueue();
    }
}

// If the service refuses a folder, the files in it fail, too. Their error must not blame their own names. That also
// goes for files that are added later.
TEST_F(MountTransfers, AFileBelowARefusedFolderDoesntBlameItsOwnName) {
    TaskMountProcessThread loop(TaskMountProcessThread::Folders);
    put("up/in/a", "text");
    put("up/in/b", "text");
    for (const auto& [code, below] : {std::pair(9470, task::ParentNameForbidden),
                                      {task::NameInvalid, task::ParentNameInvalid},
                                      {1809011800, task::TooDeep}}) {
        SCOPED_TRACE(code);
        const auto top = addUpload(dir.filePath("up")), in = addUpload(dir.filePath("up/in"), top),
                   file = addUpload(dir.filePath("up/in/a"), in);
        service.refuse(QString::number(code), {"/file/create", {}, 1, Requests::Always});
        loop.createCloudDir(top);
        service.clearFaults();
        const auto late = addUpload(dir.filePath("up/in/b"), in);
        EXPECT_EQ(top->error, code);
        EXPECT_EQ(in->error, code);
        EXPECT_EQ(file->error, below);
        EXPECT_EQ(late->error, below);
    }
}

// A host may add the folder's task after the file's. Here it never does, so the file fails after two minutes.
TEST_F(MountTransfers, AFileWaitsForTheTaskOfItsFolder) {
    constexpr int Looks = 121;  // the library looks for the folder's task once a second
    TaskMountProcessThread uploads(TaskMountProcessThread::Uploads), repairs(TaskMountProcessThread::FolderRepairs);
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setlsid("folder");
    const auto file = addUpload(put("up/a", "text"), folder);
    startAgain(file);
    uploads.upHandle();
    for (int i = 1; i < Looks; i++) repairs.blockRepairHandle();
    EXPECT_TRUE(MountTaskQueueManager::instance()->blockRepairRequests().isEmpty());
    repairs.blockRepairHandle();
    EXPECT_EQ(MountTaskQueueManager::instance()->blockRepairRequests().size(), 1);
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    repairs.blockRepairHandle();
    EXPECT_EQ(file->error, task::Failed) << "nobody knows where the folder belongs";
}

TEST_F(MountTransfers, AFileThatHadBegunInADeletedFolderFindsTheNewOne) {
    TaskMountProcessThread folders(TaskMountProcessThread::Folders), uploads(TaskMountProcessThread::Uploads);
    put("up/a.txt", "text");
    const auto folder = addUpload(dir.filePath("up"));
    startAgain(folder);
    folders.nonUpDownHandle();
    const auto file = addUpload(dir.filePath("up/a.txt"), folder);
    service.before({"/file/complete"}, [&] { service.mounted().remove("up"); });
    EXPECT_EQ(disk().uploadEx(file->id), task::ParentMissing);
    folders.nonUpDownHandle();
    startAgain(file);
    ASSERT_TRUE(uploads.canRunTask(file));
    EXPECT_EQ(disk().uploadEx(file->id), 0);
    EXPECT_EQ(service.mounted().read("up/a.txt"), "text");
}

// For a paused task a host gets 0. But the library's own loops must get an error: with 0 they would finish the task.
TEST_F(MountTransfers, ALoopIsToldThatItsTaskIsPaused) {
    service.mounted().put("there", "text");
    for (const CloudFileBasePtr& task : {addUpload(put("new", "text")), CloudFileBasePtr(want("there"))}) {
        const TaskRunPtr run = TaskRun::take(cache(), task->getlsid());
        cache().book().pause({task->getlsid()});
        const bool isUpload = task->operType == OperUpload;
        EXPECT_EQ(isUpload ? disk().uploadEx(task->id) : disk().download(task->id, {}), task::StopRequested);
    }
}

TEST_F(MountTransfers, ADeletedTaskSaysSo) {
    const auto task = addUpload(put("a.bin", noise(12 * Part)));  // more than connections buffer
    service.slow(8_MiB);
    std::thread person([&] {
        EXPECT_TRUE(eventually([&] { return task->currentSize > 0; }));
        cache().addDelRecord({task->id});
        cache().book().stop({task->getlsid()});
    });
    EXPECT_EQ(disk().uploadEx(task->id), task::UploadStopped);
    person.join();
    EXPECT_EQ(disk().deleteUploadTask(task->id, true, false), 0);
    EXPECT_TRUE(cache().at(task->id)) << "the caller deletes it";
    EXPECT_EQ(disk().deleteUploadTask(task->id, true, true), 0);
    EXPECT_FALSE(cache().at(task->id));
}

TEST_F(MountTransfers, AnEarlierVersionIsDownloadedBesideTheNewest) {
    service.mounted().put("a.txt", "old text");
    service.mounted().put("a.txt", "new");
    CloudContentReqBase request;
    request.account = Cloud::Account;
    request.contentID = service.mounted().id("a.txt");
    QString versions;
    ASSERT_EQ(disk().h5GetFileVerInfo(request, versions), 0);
    request.revisionID = QJsonDocument::fromJson(versions.toUtf8())["data"]["items"][0]["revisionId"].toString();

    CloudFileBasePtr newest = want("a.txt");
    const auto earlier = QSharedPointer<CloudFile>::create(*newest.staticCast<CloudFile>());
    earlier->id = -1;
    earlier->setlsid({});
    earlier->setname("old.txt");
    earlier->setrevisionId(request.revisionID);
    ASSERT_EQ(cache().add(earlier, false), 0);
    EXPECT_EQ(disk().download(restart(earlier)->id, {}), 0);
    newest = cache().at(newest->getlsid());
    EXPECT_EQ(disk().download(newest->id, {}), 0);
    EXPECT_EQ(readFile(dir.filePath("down/old.txt")), "old text");
    EXPECT_EQ(readFile(dir.filePath("down/a.txt")), "new");

    EXPECT_EQ(disk().h5MgtFileVer(request), 0);
    EXPECT_EQ(service.mounted().read("a.txt"), "old text");
}

TEST_F(MountTransfers, ALongPathIsNoTrouble) {
    const QString folder = dir.filePath("down/" + QString(200, 'f') + '/' + QString(200, 'f')), name(200, 'n');
    service.mounted().put(name, "text");
    fetch(want<CloudFile>(service.mounted().id(name), name, folder));
    EXPECT_EQ(readFile(folder + '/' + name), "text");
}

// On the mounted drive, even a large download is checked for damage before it replaces a local file.
TEST_F(MountTransfers, ADamagedFileNeverTakesAnothersPlace) {
    const QByteArray content = noise(101_MiB), own = "the person's own";
    service.mounted().put("big", content);
    for (const bool isPaused : {false, true}) {
        SCOPED_TRACE(isPaused);
        put("down/big", own);
        const auto task = want("big");
        same::noteTarget(*task, fileStamp(dir.filePath("down/big")));
        service.damage({{}, {}, 1, isPaused ? 1 : Requests::Always});
        if (isPaused) {  // the download is paused after it has got the damaged byte
            service.slow(200_MiB);
            EXPECT_EQ(pauseAt(60_MiB, task, [&] { return disk().download(task->id, {}); }), 0);
        } else {
            EXPECT_NE(disk().download(task->id, {}), 0);
        }
        EXPECT_EQ(readFile(dir.filePath("down/big")), own);
        service.clearFaults();
        startAgain(task);
        fetch(task);
        EXPECT_TRUE(readFile(dir.filePath("down/big")) == content);
    }
}

}  // namespace
