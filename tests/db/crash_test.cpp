// Several processes write to one database. If one is killed, exactly its committed transactions must be there.
#include <QProcess>
#include <QThread>
#include <array>
#include <csignal>
#include <cstdio>

#include "stores.h"
#include "tests/base/dice.h"
#include "tests/platform/peer.h"

namespace {
const char* const folderVariable = "CRASH_TEST_FOLDER";
const char* const lastWriteVariable = "CRASH_TEST_LAST_WRITE";
constexpr int tasksInAGroup = 40;
constexpr int kills = 12;
constexpr int tasksOfEach = 20;
}  // namespace

// Not a test, but the work of the process that is killed. It writes rising numbers into two groups of tasks: by
// deferred writes into one, directly into the other. It prints each number that is surely stored. With
// CRASH_TEST_LAST_WRITE=n it kills itself at its nth deferred write.
TEST(CrashWriter, DISABLED_WritesUntilItIsKilled) {
    DbBase::setDataFolder(qEnvironmentVariable(folderVariable));
    CloudDiskDb& db = *Singleton<CloudDiskDb>::instance();
    QVector<int> direct;
    QVector<QString> deferred;
    int number = 0, written = 0;
    const int lastWrite = qEnvironmentVariableIntValue(lastWriteVariable);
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
            db.addTask([&, lsid, number] {
                if (++written == lastWrite) std::raise(SIGKILL);
                db.modify(lsid, CloudDiskDb::pid, number);
            });
        db.excTask();
        db.modifyPidByPlsid(direct, number);
        if (!AsyncTaskQueue::instance()->waitUntilDone(std::chrono::seconds(30))) break;
        std::printf("%d\n", number);
        std::fflush(stdout);
    }
}

// The work of another process: it ends without waiting for its write.
TEST(CrashWriter, DISABLED_QueuesAndEnds) {
    DbBase::setDataFolder(qEnvironmentVariable(folderVariable));
    CloudDiskDb* db = Singleton<CloudDiskDb>::instance();
    auto task = QSharedPointer<CloudFile>::create();
    task->accountId = 1;
    db->addTask([db, task] { db->add(task); });
}

// The work of several processes, which create the database files at the same time.
TEST(CrashWriter, DISABLED_JoinsInWhenTold) {
    DbBase::setDataFolder(qEnvironmentVariable(folderVariable));
    std::printf("ready\n");
    std::fflush(stdout);
    std::getchar();
    for (int i = 0; i < tasksOfEach; ++i) {
        auto task = QSharedPointer<CloudFile>::create();
        task->accountId = 1;
        task->pid = 1;
        EXPECT_GT(Singleton<CloudDb>::instance()->add(task, false), 0);
        EXPECT_GT(Singleton<CloudDiskDb>::instance()->add(task), 0);
    }
}

class Crash : public Stores {
protected:
    void start(QProcess& process, const QString& what, int lastWrite = 0) {
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        startPeer(process, "CrashWriter.DISABLED_" + what,
                  {{folderVariable, DbBase::dataFolder()}, {lastWriteVariable, QString::number(lastWrite)}});
    }
};

TEST_F(Crash, AProcessThatEndsWritesWhatItHasQueued) {
    QProcess writer;
    start(writer, "QueuesAndEnds");
    ASSERT_TRUE(writer.waitForFinished(30'000));
    EXPECT_EQ(writer.exitCode(), 0);
    EXPECT_EQ(db().getDownUpTaskCount(1), 1);
}

TEST_F(Crash, ProcessesThatMakeTheFilesTogetherAllWriteIntoThem) {
    constexpr int processes = 4;
    for (int round = 1; round <= 5; ++round) {
        DbBase::setDataFolder(dir.filePath(QString::number(round)));
        std::array<QProcess, processes> writers;
        for (QProcess& writer : writers) start(writer, "JoinsInWhenTold");
        for (QProcess& writer : writers)
            while (!writer.readAll().contains("ready")) ASSERT_TRUE(writer.waitForReadyRead(30'000));
        for (QProcess& writer : writers) {
            writer.write("\n");
            ASSERT_TRUE(writer.waitForBytesWritten(30'000));
        }
        for (QProcess& writer : writers) {
            ASSERT_TRUE(writer.waitForFinished(60'000));
            EXPECT_EQ(writer.exitCode(), 0);
        }
        const std::string all = std::to_string(processes * tasksOfEach);
        EXPECT_EQ(answer("SELECT COUNT(*), (SELECT COUNT(*) FROM DownUpTasks) FROM CloudFile"), all + "," + all);
    }
}

TEST_F(Crash, AKilledWriterLosesNothingThatWasWritten) {
    for (int i = 0; i < 2 * tasksInAGroup; ++i) {
        auto made = task(QString::number(i));
        made->pid = 0;
        made->settaskStartTime(QDateTime::fromSecsSinceEpoch(i % 2));
        db().add(made);
    }
    close();

    Dice dice;
    int reached = 0;
    for (int kill = 0; kill < kills; ++kill) {
        // Every second process kills itself inside a batch. The others are killed at a random moment.
        const bool endsItself = kill % 2 == 0;
        const int anywhereInABatch = 3 * tasksInAGroup + int(dice() % tasksInAGroup);
        QProcess writer;
        start(writer, "WritesUntilItIsKilled", endsItself ? anywhereInABatch : 0);
        // Waits until the process has reported a higher number than the process before.
        QByteArray reports;
        while (!reports.contains('\n') || reports.split('\n').at(reports.count('\n') - 1).toInt() <= reached) {
            ASSERT_TRUE(writer.waitForReadyRead(30'000));
            reports += writer.readAll();
        }
        if (!endsItself) {
            QThread::usleep(dice() % 30'000);
            writer.kill();
        }
        ASSERT_TRUE(writer.waitForFinished(30'000));
        EXPECT_TRUE(wasKilled(writer));
        reports += writer.readAll();
        reached = reports.split('\n').at(reports.count('\n') - 1).toInt();

        EXPECT_EQ(answer("PRAGMA integrity_check"), "ok");
        const QString ofGroup = "SELECT pid, COUNT(*) FROM DownUpTasks WHERE taskStartTime=%1 AND pid<>%2 GROUP BY pid";
        const auto whole = [](int number) { return std::to_string(number) + "," + std::to_string(tasksInAGroup); };
        const std::string direct = answer(ofGroup.arg(1).arg(-1));
        EXPECT_TRUE(direct == whole(reached) || direct == whole(reached + 1)) << direct << " after " << reached;
        // A slow machine splits a batch into several transactions. So a part of the next batch may be there.
        const std::string deferred = answer(ofGroup.arg(0).arg(reached));
        const std::string next = std::to_string(reached + 1) + ',';
        EXPECT_TRUE(deferred.empty() || (deferred.rfind(next, 0) == 0 && deferred.find(';') == std::string::npos))
            << deferred << " after " << reached;
    }
}
