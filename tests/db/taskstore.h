#pragma once
// A CloudDiskDb in a folder of its own, which can be closed and opened again.
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "account/accountnetconfig.h"
#include "db/clouddiskdb.h"

class TaskStore : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(dir.isValid());
        DbBase::setDataFolder(dir.path());
    }
    void TearDown() override {
        Singleton<CloudDiskDb>::destroy();
        DbBase::setDataFolder({});
    }
    static CloudDiskDb& db() { return *Singleton<CloudDiskDb>::instance(); }
    static void reopen() { Singleton<CloudDiskDb>::destroy(); }

    // The file as any other program would open it.
    struct File : DbBase {
        File() : DbBase("clouddb", AccountNetConfig::instance()->values().databasePassword, "..") {}
        // Everything that the statement yields: columns parted by ",", rows by ";".
        template <class... Values>
        QString answer(const QString& statement, const Values&... values) {
            SqlQuery rows(db());
            if (!rows.run(statement, values...)) return "failed";
            QStringList lines;
            while (rows.next()) lines << rows.stringValue(0);
            return lines.join(';');
        }
    };

    template <class Kind>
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
