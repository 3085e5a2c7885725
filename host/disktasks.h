#pragma once
// Transfers that the disk's façade commands: its own, with those of families and groups, and the mounted
// drive's.
#include "host/taskkeeper.h"

// A folder's task knows how things are below it.
class DiskTasks : public TaskKeeper {
public:
    Kind kind() const override { return Disk; }
    void load() override;
    void goOn() override;
    QVector<Task> askedFor() const override;
    bool has(const Task&) const override { return true; }
    QVector<Task> downloadsOf(const QString& id) const override;
    void order(const QString& verb, const QVector<Task>& tasks) override;
    QVector<Task> reasonsOf(const Task& task) const override;
};

// A plain list, in which a folder and what lies in it are tasks side by side.
class MountedTasks : public TaskKeeper {
public:
    Kind kind() const override { return Mounted; }
    void load() override;
    void goOn() override;
    QVector<Task> askedFor() const override;
    bool has(const Task& task) const override;
    QVector<Task> downloadsOf(const QString& id) const override;
    void order(const QString& verb, const QVector<Task>& tasks) override;
    QVector<Task> partsOf(const Task& task) const override;
    bool isRead(const Task& task) const override {
        return task->nodeType != NodeFolder || task->scanFinished != SCAN_DUE;
    }
    qint64 sizeOf(const Task& task) const override;
};

namespace disktasks {
// Of both. Also to what a request hasn't found yet.
void orderAll(const QString& verb);
bool isObeying();  // it is done in the background
}  // namespace disktasks
