#pragma once
// A CloudDiskDb in a folder of its own, which can be closed and opened again.
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "account/accountnetconfig.h"
#include "base/async/asynctaskqueue.h"
#include "db/clouddiskdb.h"

class DiskDbTest : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(dir.isValid());
        DbBase::setDataFolder(dir.path());
    }
    void TearDown() override {
        close();
        DbBase::setDataFolder({});
    }
    static CloudDiskDb& db() { return *Singleton<CloudDiskDb>::instance(); }
    static void close() { Singleton<CloudDiskDb>::destroy(); }
    static bool waitForWrites() { return AsyncTaskQueue::instance()->waitUntilDone(std::chrono::seconds(30)); }

    // A second store for a database file, by default for that of db().
    struct File : DbBase {
        File(const QString& name = "clouddb", const QString& folder = "..")
            : DbBase(name, AccountNetConfig::instance()->values().databasePassword, folder) {}
    };
    // Opens the file with a connection of its own, as another process would. Stores with the same path share a
    // connection, so this store gets another path, through a link.
    std::unique_ptr<File> openElsewhere() const {
        const QString sameFolder = dir.filePath("link");
        EXPECT_TRUE(QFile::link(dir.path(), sameFolder));
        DbBase::setDataFolder(sameFolder);
        auto file = std::make_unique<File>();
        DbBase::setDataFolder(dir.path());
        return file;
    }
    // Returns the result of a statement, with "," between values and ";" between rows.
    static std::string answer(const QString& statement, const DbBase& file = File()) {
        SqlQuery rows(file.db());
        if (!rows.run(statement)) return "failed";
        QStringList lines;
        while (rows.next()) {
            QStringList values;
            for (int i = 0; i < rows.columnCount(); ++i)
                values << (rows.value(i).isNull() ? "NULL" : rows.stringValue(i));
            lines << values.join(',');
        }
        return lines.join(';').toStdString();
    }

    template <class Kind = CloudFile>
    static QSharedPointer<Kind> task(const QString& lsid, int accountId = 1) {
        auto task = QSharedPointer<Kind>::create();
        task->setlsid(lsid);
        task->setname(lsid + ".txt");
        task->accountId = accountId;
        task->operType = OperUpload;
        task->settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000));
        return task;
    }

    QTemporaryDir dir;
};
