// The process is killed during transfers by the classic API. The next start has to go on with what is left.
#include <QDirIterator>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "disk/clouddiskmanager.h"
#include "disk/cloudmanager.h"
#include "disktest.h"
#include "transfer/downloadinprogress.h"

namespace {

class KilledTest : public DiskTest {
protected:
    KilledTest() {
        MailAccount::remember(User, Cloud::Account);
        begin();
    }
    ~KilledTest() override {
        CloudCache::destroy();
        CloudDb::destroy();
    }
    static CloudManager& manager() { return *CloudManager::instance(); }
    static CloudCache& tree() { return *CloudCache::instance(); }

    // Saves the databases and partial files. restart() brings them back, so that later changes are lost.
    void kill() {
        const auto step = CloudDb::instance()->hold();
        m_left.clear();
        for (const QString& path : files()) m_left[path] = readFile(path);
    }
    void restart() {
        CloudCache::destroy();
        cache().clearAll();
        CloudDb::destroy();
        CloudDiskDb::destroy();
        for (const QString& path : files()) QFile::remove(path);
        for (auto file = m_left.begin(); file != m_left.end(); ++file) writeFile(file.key(), *file);
        cache().refreshAccount(User, Cloud::Account);
        begin();
        tree().entries().load(account);
    }

    QSharedPointer<CloudFile> download(const QString& sid, qint64 size, const QByteArray& content) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setsid(sid);
        file->setname("a.bin");
        file->size = size;
        file->setMD5(QCryptographicHash::hash(content, QCryptographicHash::Md5).toHex().toUpper());
        file->setlocalPath(partialDownloadPath(dir.filePath("down"), *file));
        file->status = STATUS_DOWN_WAIT;
        return file;
    }

    int account = -1, drive = -1;

private:
    void begin() {
        QVector<int> added;
        tree().refreshAccount(added);
        drive = account = tree().find(tree().rootId(), Cloud::Account, false);
        manager().replaceID(drive);
    }
    QStringList files() const {
        QStringList paths;
        for (const char* folder : {"data", "down"})
            for (QDirIterator file(dir.filePath(folder), QDir::Files, QDirIterator::Subdirectories); file.hasNext();)
                if (const QString path = file.next(); !path.endsWith("-shm")) paths << path;
        return paths;
    }

    QMap<QString, QByteArray> m_left;
};

TEST_F(KilledTest, AnUploadArrivesOnceWhateverRequestWasTheLast) {
    enum { Address = 1, Bytes = 2 };
    const struct {
        const char* name;
        bool isKnown;  // the service has the content already
        int request;
        bool isServed;
        const char* arrivesAs = nullptr;  // null: its own name
    } cases[] = {{"asked.bin", false, Address, false},
                 {"told.bin", false, Address, true},
                 {"made.bin", true, Address, true},
                 {"taken.bin", true, Address, true, "taken(1).bin"},
                 {"cut.bin", false, Bytes, false},
                 {"whole.bin", false, Bytes, true},
                 {"late.bin", false, Bytes, true, "late(1).bin"}};
    FileTree expected;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const QByteArray content = noise(100'000, quint32(expected.size()) + 1);
        const QString path = put(each.name, content);
        if (each.isKnown) service.family("Home").put("known.bin", content);
        if (each.arrivesAs) {
            service.put(each.name, "other");
            expected[each.name] = service.tree()[each.name];
        }
        const int id = [&] {
            const auto entry = tree().makeUploadNode(drive, path, dir.path());
            EXPECT_EQ(tree().addUploadNode({entry}), 0);
            return entry->id.loadAcquire();
        }();
        const TaskBook::Keys key = TreeEntries::keys({id});
        service.before({"/", {}, each.request}, [&] {
            kill();
            tree().entries().book().pause(key);
        });
        if (each.isServed) service.loseAnswer({"/", {}, each.request});
        service.fail(503, {"/", {}, each.request + each.isServed, Requests::Always});
        manager().uploadEx(id);
        service.clearFaults();

        restart();
        EXPECT_EQ(manager().uploadEx(id), 0);
        EXPECT_EQ(tree().finishList(account).value(0), id);
        expected[each.arrivesAs ? each.arrivesAs : each.name] = localContent(path);
        EXPECT_EQ(service.tree(), expected);
    }
}

// The line is cut twice, and doesn't work again at once. Then the process is killed. After each interruption, the upload
// has to go on with the first byte that the service lacks.
TEST_F(KilledTest, AnUploadGoesOnFromWhatHadArrived) {
    constexpr qint64 Step = 2_MiB, Size = 12 * Step;
    constexpr int Cuts = 2;
    const QByteArray content = noise(Size);
    const QString path = put("film.mp4", content);
    const auto goesOn = [&](const char* stateRequest, const std::function<qint64()>& upload,
                            const std::function<QSharedPointer<CloudFile>()>& task,
                            const std::function<void()>& pause) {
        SCOPED_TRACE(stateRequest);
        service.forgetRequests();
        service.stallAfter(Step, {"/upload/", "POST", 1, Cuts + 1});
        // The service has to notice a cut before it tells how much has arrived.
        service.before({stateRequest, {}, 1, Requests::Always}, [this] {
            EXPECT_TRUE(eventually([this] { return service.requests("/upload/") >= service.connectionsEnded(); }));
        });
        std::thread line([&, file = task()] {
            const auto awaitStall = [&](int number) {
                EXPECT_TRUE(eventually(
                    [&] { return service.connectionsEnded() == number && file->currentSize > (number - 1) * Step; }));
            };
            for (int cut = 1; cut <= Cuts; ++cut) {
                awaitStall(cut);
                service.loseAnswer({stateRequest, {}, 1, 5});
                service.dropConnections();
            }
            awaitStall(Cuts + 1);
            kill();
            pause();
        });
        upload();
        line.join();
        service.dropConnections();  // the service would wait for the killed process
        EXPECT_TRUE(eventually([&] { return service.requests("/upload/") == Cuts + 1; }));
        service.clearFaults();
        restart();
        EXPECT_EQ(upload(), 0);
        const QList<Cloud::Seen> requests = service.seen("/upload/");
        EXPECT_EQ(requests.size(), Cuts + 2);
        for (int i = 0; i < requests.size(); ++i)
            EXPECT_EQ(requests[i].headers["range"], QString("bytes=%1-%2").arg(i * Step).arg(Size - 1).toLatin1());
    };

    const auto entry = tree().makeUploadNode(drive, path, dir.path());
    ASSERT_EQ(tree().addUploadNode({entry}), 0);
    const int id = entry->id;
    goesOn(
        "IUploadAndDownload", [&] { return manager().uploadEx(id); }, [&] { return tree().getCloudFileById(id); },
        [&] { tree().entries().book().pause(TreeEntries::keys({id})); });
    EXPECT_TRUE(service.read("film.mp4") == content);
    service.drive().remove("film.mp4");  // otherwise the service would have the content already

    for (const int space : {FamilySpace, GroupSpace}) {
        Drive there = space == FamilySpace ? service.family("Home") : service.group("Hikers");
        const auto made = addUpload(path);
        made->businessType = space;
        made->setbusinessRootSid(space == FamilySpace ? service.familyId("Home") : service.groupId("Hikers"));
        made->setpsid(space == FamilySpace ? QString(Root) : made->getbusinessRootSid());
        cache().rows().now({{made, {CloudDiskDb::businessType, CloudDiskDb::businessRootSid, CloudDiskDb::psid}}});
        const QString lsid = made->getlsid();
        goesOn(
            "getSyncUploadTaskInfo", [&] { return CloudDiskManager::instance()->uploadEx(lsid, {}); },
            [&] { return cache().getCloudFileByLsid(lsid); }, [&] { cache().book().pause({lsid}); });
        EXPECT_TRUE(there.read("film.mp4") == content);
        there.remove("film.mp4");
    }
}

TEST_F(KilledTest, ADownloadGoesOnFromWhatHadArrived) {
    constexpr qint64 Size = 8'000'000;
    const QByteArray content = noise(Size);
    const auto goesOn = [&](const std::function<qint64()>& fetch,
                            const std::function<QSharedPointer<CloudFile>()>& task,
                            const std::function<void()>& pause) {
        service.slow(Size / 4);
        std::thread killer([&, file = task()] {
            EXPECT_TRUE(eventually([&] { return file->currentSize > Size / 4; }));
            kill();
            pause();
        });
        fetch();
        killer.join();
        service.clearFaults();
        restart();
        EXPECT_EQ(fetch(), 0);
        EXPECT_GT(task()->transferStartSize, 0) << "it began anew";
        EXPECT_TRUE(readFile(dir.filePath("down/a.bin")) == content);
        EXPECT_TRUE(QFile::remove(dir.filePath("down/a.bin")));
    };
    QDir(dir.path()).mkdir("down");

    service.put("a.bin", content);
    const auto entry = download(service.drive().id("a.bin"), Size, content);
    entry->pid = entry->realDownloadId = drive;
    entry->setdownRootDir(dir.filePath("down"));
    ASSERT_EQ(tree().addDownloadList(entry), 0);
    const int id = entry->id;
    goesOn([&] { return manager().download(id, {}); }, [&] { return tree().getCloudFileById(id); },
           [&] { tree().entries().book().pause(TreeEntries::keys({id})); });

    service.group("Hikers").put("a.bin", content);
    const auto made = download(service.group("Hikers").id("a.bin"), Size, content);
    const QString lsid = newTaskLsid();
    made->setlsid(lsid);
    made->businessType = GroupSpace;
    made->setbusinessRootSid(service.groupId("Hikers"));
    made->accountId = User;
    made->operType = OperDownload;
    ASSERT_EQ(cache().add(made, true, true), 0);
    goesOn([&] { return CloudDiskManager::instance()->download(lsid, {}); },
           [&] { return cache().getCloudFileByLsid(lsid); }, [&] { cache().book().pause({lsid}); });
}

}  // namespace
