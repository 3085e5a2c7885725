// A process that is killed while it writes: what it had committed is there afterwards, and nothing by halves.
#include <QProcess>
#include <QRandomGenerator>
#include <QThread>
#include <cstdio>

#include "taskstore.h"

namespace {
const char* const folderVariable = "CRASH_TEST_FOLDER";
constexpr int tasksInAGroup = 40;
constexpr int kills = 12;
}  // namespace

// Not a test: what the killed process does. It raises the numbers of two groups of tasks, one through
// deferred writes and one at once, and says on standard output how far it has certainly come.
TEST(CrashWriter, DISABLED_WritesUntilItIsKilled) {
    DbBase::setDataFolder(qEnvironmentVariable(folderVariable));
    CloudDiskDb& db = *Singleton<CloudDiskDb>::instance();
    QVector<int> direct;
    QVector<QString> deferred;
    int number = 0;
    for (const auto& task : db.getDownUpTaskList(1, nullptr, false)) {
        number = std::max<int>(number, task->pid);
        if (task->gettaskStartTime().toSecsSinceEpoch() == 1)
            direct << task->id;
        else
            deferred << task->getlsid();
    }
    while (true) {
        ++number;
        for (const QString& lsid : deferred)
            db.addTask([&db, lsid, number] { db.modify(lsid, CloudDiskDb::pid, number); });
        db.excTask();
        db.modifyPidByPlsid(direct, number);
        if (!AsyncTaskQueue::instance()->waitUntilDone(std::chrono::seconds(30))) break;
        std::printf("%d\n", number);
        std::fflush(stdout);
    }
}

// Nor is this: a process that queues a write and ends without flushing.
TEST(CrashWriter, DISABLED_QueuesAndEnds) {
    DbBase::setDataFolder(qEnvironmentVariable(folderVariable));
    CloudDiskDb* db = Singleton<CloudDiskDb>::instance();
    auto task = QSharedPointer<CloudFile>::create();
    task->accountId = 1;
    db->addTask([db, task] { db->add(task); });
}

class Crash : public TaskStore {
protected:
    void start(QProcess& process, const QString& what) {
        auto environment = QProcessEnvironment::systemEnvironment();
        environment.insert(folderVariable, dir.path());
        process.setProcessEnvironment(environment);
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process.start("/proc/self/exe",
                      {"--gtest_filter=CrashWriter.DISABLED_" + what, "--gtest_also_run_disabled_tests"});
    }
};

TEST_F(Crash, AProcessThatEndsWritesWhatItHasQueued) {
    QProcess writer;
    start(writer, "QueuesAndEnds");
    ASSERT_TRUE(writer.waitForFinished(30'000));
    EXPECT_EQ(writer.exitCode(), 0);
    EXPECT_EQ(db().getDownUpTaskCount(1), 1);
}

TEST_F(Crash, AKilledWriterLeavesWholeBatches) {
    for (int i = 0; i < 2 * tasksInAGroup; ++i) {
        auto made = task(QString::number(i));
        made->pid = 0;
        made->settaskStartTime(QDateTime::fromSecsSinceEpoch(i % 2));
        db().add(made);
    }
    close();

    int reached = 0;
    for (int kill = 0; kill < kills; ++kill) {
        QProcess writer;
        start(writer, "WritesUntilItIsKilled");
        // From its first report on, any moment is as good as another.
        QByteArray reports;
        while (!reports.contains('\n') ||
               reports.split('\n').at(reports.count('\n') - 1).toInt() <= reached) {
            ASSERT_TRUE(writer.waitForReadyRead(30'000));
            reports += writer.readAll();
        }
        QThread::usleep(QRandomGenerator::global()->bounded(30'000));
        writer.kill();
        ASSERT_TRUE(writer.waitForFinished(30'000));
        reports += writer.readAll();
        reached = reports.split('\n').at(reports.count('\n') - 1).toInt();

        EXPECT_EQ(answer("PRAGMA integrity_check"), "ok");
        for (const char* group : {"0", "1"}) {
            const std::string numbers =
                answer(QString("SELECT pid, COUNT(*) FROM DownUpTasks WHERE taskStartTime=%1 GROUP BY pid")
                           .arg(group));
            const auto whole = [](int number) {
                return std::to_string(number) + "," + std::to_string(tasksInAGroup);
            };
            EXPECT_TRUE(numbers == whole(reached) || numbers == whole(reached + 1))
                << numbers << " after " << reached;
        }
    }
}
