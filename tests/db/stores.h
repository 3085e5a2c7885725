#pragma once
// All databases, in one temporary folder.
#include "db/classifiedquerydb.h"
#include "db/clouddb.h"
#include "db/clouddiskpdsdb.h"
#include "diskdbtest.h"

class Stores : public DiskDbTest {
protected:
    void TearDown() override {
        close();
        DiskDbTest::TearDown();
    }
    static CloudDb& tree() { return *Singleton<CloudDb>::instance(); }
    static CloudDiskPDSDb& pds() { return *Singleton<CloudDiskPDSDb>::instance(); }
    static ClassifiedQueryDb& categories() { return *Singleton<ClassifiedQueryDb>::instance(); }
    static void close() {
        Singleton<CloudDb>::destroy();
        Singleton<CloudDiskPDSDb>::destroy();
        Singleton<ClassifiedQueryDb>::destroy();
        DiskDbTest::close();
    }

    static QDateTime at(qint64 seconds) { return QDateTime::fromSecsSinceEpoch(seconds); }

    template <class Kind = CloudFile>
    static QSharedPointer<Kind> node(int type, const QString& name, int parent = 1, qint64 time = 1) {
        auto node = QSharedPointer<Kind>::create();
        node->type = type;
        node->setname(name);
        node->pid = parent;
        node->settaskStartTime(at(time));
        return node;
    }
};
