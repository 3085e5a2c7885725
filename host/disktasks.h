#pragma once
// The transfers of the disk (personal disk, families, groups, safe box) and of the mounted drive. ICloudDisk commands
// both.
#include "host/taskkeeper.h"

// The tasks of the disk. The task of a top folder also shows the state of the files in it.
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
    Task above(const Task& task) const override;
    void scanLater(const Task& folder) const override;
    bool isAtWork(const Task& task) const override;
};

// The tasks of the mounted drive. A folder's task tells nothing about the files in the folder, so their tasks have to
// be looked at, too.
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
    bool hasScanEnded(const Task& task) const override {
        return task->nodeType != NodeFolder || task->scanFinished != SCAN_DUE;
    }
    qint64 sizeOf(const Task& task) const override;
    Task above(const Task& task) const override;
    void scanLater(const Task& folder) const override;
    bool isAtWork(const Task& task) const override;
};

namespace disktasks {
// Carries out "pause", "start" or "stop" for all tasks of the disk and of the mounted drive. Unlike order(), this also
// applies to files for which a request is still making tasks.
void orderAll(const QString& verb);
bool isObeying();  // true while a command of orderAll() is still being carried out in the background
}  // namespace disktasks
