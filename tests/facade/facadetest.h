#pragma once
// The whole library as a host uses it: a service, an account that has logged in, and the façade with its loops. It also
// records what the host is told. Each test begins with an empty drive and without tasks.
//
//     put("a/b.txt", "text");                          // a local file
//     uploadAll({path("a")});                          // as a page would ask
//     EXPECT_TRUE(eventually([&] { return service.tree().contains("a/b.txt"); }));
#include <mutex>

#include "base/async/asynctaskqueue.h"
#include "base/async/guarded.h"
#include "base/host/hooks.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "cache/cloudfoldercache.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "facade/icloudfolder.h"
#include "mount/mounttaskqueuemanager.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"
#include "wiring/connectrooms.h"

class FacadeTest : public ServiceTest {
protected:
    struct Told {
        int event;
        QString text;
    };

    FacadeTest() {
        connectRooms();
        HostHooks& hooks = whenTold.hooks;
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            if (const auto hear = whenTold.hear.get()) hear(event, payload);
            const bool hasText = event == EventPageMessage || event == EventTransferListError || event == EventOpenFile;
            std::lock_guard<std::mutex> lock(m_mutex);
            m_told.push_back({event, hasText ? *static_cast<QString*>(payload) : QString()});
        };
        hooks.notifyUploadResult = [this](const QString&, const QString& path, qint64 code, const QString&) {
            {
                std::lock_guard<std::mutex> lock(m_mutex);
                m_results.append({path, code});
            }
            if (whenAResultComes) whenAResultComes();
        };
        hooks.notifyDownloadResult = hooks.notifyUploadResult;
        installHostHooks(hooks);
        disk().loadListData();
    }
    void TearDown() override {  // runs before the test's members are destroyed, such as a FakeDisk
        EXPECT_EQ(disk().accountLoginOut(), 0);
        ServiceTest::TearDown();
    }
    ~FacadeTest() override {
        installHostHooks({});
        // A transfer that has just ended still writes its row. After destroy() this would create a database, which the
        // next test would find.
        EXPECT_TRUE(TaskQueueManager::instance()->awaitPools(std::chrono::seconds(20)));
        MountTaskQueueManager& mounted = *MountTaskQueueManager::instance();
        for (Turns* line : {&mounted.uploads, &mounted.downloads})
            EXPECT_TRUE(eventually([line] { return line->inWork().isEmpty(); }));
        // If the database were destroyed while a loop waits for it, this loop would never end.
        EXPECT_TRUE(eventually([] { return !Loops::areAtWork(); }));
        CloudDiskDb::destroy();
    }

    // Ends the classic façade, waits for its workers, and ends the tree, which they use.
    static void endClassicTree() {
        constexpr std::chrono::minutes Limit(1);
        ICloud::destroy();
        for (const Direction direction : {Direction::Up, Direction::Down})
            EXPECT_TRUE(TreeEntries::queueOf(direction)->waitUntilIdle(Limit));
        EXPECT_TRUE(TaskQueueManager::instance()->awaitPools(Limit));
        ICloudFolder::destroy();
        CloudFolderCache::destroy();
        CloudCache::destroy();
    }

    static ICloudDisk& disk() { return *ICloudDisk::instance(); }
    static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
    static int user() { return AccountManager::instance()->getCurrentUserID(); }

    QString path(const QString& name) const { return dir.filePath(name); }

    int uploadAll(QVector<QString> paths, int notifyFlag = 1) {
        QVector<QString> results;
        return disk().h5UploadEx(Root, user(), paths, results, PersonalSpace, 0, {}, {}, 0,
                                 QString("batch%1").arg(++m_batch), {}, {}, notifyFlag, {}, {}, 0, "/");
    }
    QVector<QPair<QString, qint64>> results() const {
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_results;
    }
    std::vector<Told> told() const {
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_told;
    }
    // Called when the host is told the result of a transfer, on the same thread.
    std::function<void()> whenAResultComes;  // set before the first transfer
    struct {
        using Hear = std::function<void(int event, void* payload)>;
        void set(Hear next) {
            hear.set(std::move(next));
            installHostHooks(hooks);  // waits until no thread is in the old hook, whose variables may be gone soon
        }
        Guarded<Hear> hear;  // guarded, as news of the login may come at any time
        HostHooks hooks;
    } whenTold;
    static bool writeRows() {  // runs the deferred writes, as a host does from time to time
        CloudDiskDb::instance()->excTask();
        return AsyncTaskQueue::instance()->waitUntilDone(std::chrono::seconds(30));
    }

    // Logs in again as after an update: the table comes from an older version, which didn't have these columns.
    static void logInWithout(const QStringList& columns, const QString& table) {
        ASSERT_EQ(disk().accountLoginOut(), 0);
        ASSERT_TRUE(writeRows());
        CloudDiskDb& db = *CloudDiskDb::instance();
        QStringList names, definitions;
        SqlQuery known(db.db());
        known.run("PRAGMA table_info(" + table + ")");
        while (known.next()) {
            const QString name = known.stringValue(1);
            if (columns.contains(name)) continue;
            names << name;
            definitions << name + ' ' + (name == "id" ? "INTEGER PRIMARY KEY AUTOINCREMENT" : known.stringValue(2));
        }
        ASSERT_TRUE(db.run("ALTER TABLE " + table + " RENAME TO Newer"));
        ASSERT_TRUE(db.run("CREATE TABLE " + table + " (" + definitions.join(',') + ")"));
        ASSERT_TRUE(db.run("INSERT INTO " + table + " SELECT " + names.join(',') + " FROM Newer"));
        ASSERT_TRUE(db.run("DROP TABLE Newer"));
        CloudDiskDb::destroy();
        disk().loadListData();
    }

private:
    struct Loops : ICloudDiskBase {
        static bool areAtWork() {
            for (const auto loops : {&Loops::m_nonUpDownTaskProcess, &Loops::m_scanTaskProcess})
                for (const TaskProcessThread* loop : disk().*loops)
                    if (loop->isAtWork()) return true;
            return false;
        }
    };

    mutable std::mutex m_mutex;  // guards m_told and m_results
    std::vector<Told> m_told;
    QVector<QPair<QString, qint64>> m_results;
    int m_batch = 0;
};
