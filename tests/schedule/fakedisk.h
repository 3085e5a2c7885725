#pragma once
// A disk manager for tests. Its transfers succeed, fail or wait as the test wants. done() lists those that succeeded.
//
//     FakeDisk disk;                        // replaces the PDS disk manager while it lives
//     disk.answer("a.txt", 4000010);        // the next transfer of a file with this name ends with this code
//     disk.block(); ... disk.unblock();        // in between, transfers wait, unless their run is revoked
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>

#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "schedule/diskmanager.h"
#include "schedule/taskqueuemanager.h"

class FakeDisk : public PdsDiskManager {
public:
    FakeDisk() { PdsDiskManager::setCurrent(this); }
    ~FakeDisk() override {  // waits until no worker uses this object any more
        unblock();
        PdsDiskManager::setCurrent(nullptr);
        for (const Direction direction : {Direction::Up, Direction::Down})
            CloudDiskCache::instance()->book().awaitRuns(direction, std::chrono::seconds(10));
    }

    static constexpr qint64 Throws = -1000;
    void answer(const QString& name, qint64 code) {
        std::lock_guard<std::mutex> lock(m_mutex);
        m_answers[name].append(code);
    }
    void reportEnds() { m_reportsEnds = true; }  // uploads are then reported to the service before they finish
    int reports() const { return m_reports; }
    void refuseInBatch(const QString& name) { m_refused = name; }  // refused in requests for many files, but not alone
    void block(const QString& names = {}) {                        // blocks only files whose names begin with `names`
        std::lock_guard<std::mutex> lock(m_mutex);
        m_isBlocked = true;
        m_blockedNames = names;
    }
    void unblock() {
        std::lock_guard<std::mutex> lock(m_mutex);
        m_isBlocked = false;
        m_changed.notify_all();
    }
    QStringList done() const {  // names of the files and folders that succeeded, the earliest first
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_done;
    }
    QStringList committed() const {  // names of the files that were reported as complete
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_committed;
    }
    int inWork() const {
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_inWork;
    }

    qint64 uploadEx(QString lsid, const Params&) override {
        const qint64 code = work(lsid);
        if (code != 0 || !m_reportsEnds) return code;
        CloudNetUploadPDSResponse response;
        TaskQueueManager::instance()->scheduleReportPdsUploadComplete(CloudDiskCache::instance()->at(lsid), {},
                                                                      response, {});
        const TaskRunPtr run = TaskRun::take(lsid);
        return run && run->isMine() && run->isRevoked() ? task::StopRequested : 0;
    }
    qint64 batchUploadComplete(Files& files) override {
        for (const auto& file : files) file->error = file->getname() == m_refused ? task::ParameterRefused : 0;
        std::lock_guard<std::mutex> lock(m_mutex);
        for (const auto& file : files)
            if (file->error == 0) m_committed.append(file->getname());
        return 0;
    }
    qint64 reportUploadComplete(QSharedPointer<CloudFileBase> file, QSharedPointer<CloudNetPDSBase>,
                                CloudNetUploadPDSResponse&, const Params&) override {
        m_reports++;
        if (whenReporting) return whenReporting();
        EXPECT_EQ(file->error, 0);  // if batchUploadComplete() has set an error, it must be cleared
        std::lock_guard<std::mutex> lock(m_mutex);
        m_committed.append(file->getname());
        return 0;
    }
    qint64 download(QString lsid, Progress) override { return work(lsid); }
    qint64 UploadcreateDir(QSharedPointer<CloudFolder> folder, bool) override {
        const qint64 code = next(folder->getname());
        if (code == 0) {
            folder->setsid("sid-" + folder->getlocalPath());
            CloudDiskCache::instance()->book().folderExists(folder->getlsid(), folder->getsid());
        }
        return code;
    }
    qint64 uploadBatchCreateFiles(Files& files, Files& succeeded, Files&) override {
        if (whenCreating) whenCreating();
        succeeded = files;
        return 0;
    }
    qint64 getBatchDownloadFileUrls(const Files& files, Files& succeeded, Files&) override {
        for (const auto& file : files)
            if (file->getname() != m_refused) succeeded.append(file);
        return 0;
    }

    std::function<void()> whenCreating;     // called when a request creates many files; set it before the first task
    std::function<qint64()> whenReporting;  // replaces the report of a single file; set it before the first task

private:
    qint64 work(const QString& lsid) {
        const TaskRunPtr run = TaskRun::take(lsid);
        if (!run || !run->begin()) return task::StopRequested;
        std::unique_lock<std::mutex> lock(m_mutex);
        m_inWork++;
        const QString name = run->task()->getname();
        while (m_isBlocked && name.startsWith(m_blockedNames) && !run->isRevoked())
            m_changed.wait_for(lock, std::chrono::milliseconds(5));
        m_inWork--;
        lock.unlock();
        return run->isRevoked() ? task::StopRequested : next(name);
    }
    qint64 next(const QString& name) {
        std::lock_guard<std::mutex> lock(m_mutex);
        QVector<qint64>& codes = m_answers[name];
        const qint64 code = codes.isEmpty() ? 0 : codes.takeFirst();
        if (code == Throws) throw std::runtime_error("no memory");
        if (code == 0) m_done.append(name);
        return code;
    }

    mutable std::mutex m_mutex;  // guards everything below
    std::condition_variable m_changed;
    std::map<QString, QVector<qint64>> m_answers;
    QStringList m_done, m_committed;
    int m_inWork = 0;
    std::atomic<bool> m_reportsEnds{false};
    std::atomic<int> m_reports{0};
    QString m_refused;  // set before the first task, so not guarded
    QString m_blockedNames;
    bool m_isBlocked = false;
};
