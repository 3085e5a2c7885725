#pragma once
// Writes the rows of a task table when the tasks' records have changed.
//
// A write reads the record's values only when it runs. So a write that has waited doesn't store an old value, and a
// write may run twice. Any thread may call any member.
#include <QHash>
#include <QMutex>
#include <QVector>
#include <atomic>

#include "base/api.h"
#include "base/async/together.h"
#include "base/records/cloudfilebase.h"
#include "db/clouddiskdb.h"

class TaskStore;

class CLOUD_API TaskRows {
public:
    explicit TaskRows(TaskStore& store) : m_store(store) {}

    struct Due {
        CloudFileBasePtr task;
        QVector<int> fields;  // what to write, as numbers of CloudDiskDb::Field
    };

    // Writes these rows with the deferred writes (CloudDiskDb::addTask()).
    void later(const QVector<Due>& due);
    // Writes these rows before it returns. If the database refuses a part, this part and the rest are written later,
    // and the result is false.
    bool now(const QVector<Due>& due);
    // Like now(), but writes what note() has stored for these tasks. Calls from several threads share transactions. If
    // the caller has a transaction open and it fails, the caller has to write the rows again.
    void nowNoted(const QVector<CloudFileBasePtr>& tasks);
    // The two halves of later(). During a step, the task book calls note(), which only remembers what to write. After
    // the step, it calls deliver(), which queues the writes.
    void note(const QVector<Due>& due);
    void deliver();
    // For facts that can wait: they are written with the task's next write, or by the next flush().
    void withNextWrite(const Due& row);

    // Adds the rows of new tasks with the deferred writes, which also set the tasks' ids. Leaves out tasks for which
    // another call has added a row before that.
    void addLater(const QVector<CloudFileBasePtr>& tasks);
    bool addNow(const CloudFileBasePtr& task);
    // Adds the rows in one transaction. Returns the tasks that have rows now, so none if the transaction fails.
    QVector<CloudFileBasePtr> addNow(const QVector<CloudFileBasePtr>& tasks);
    // Like addNow(), but for tasks that the user has requested: also writes the rows through to the local disk, so that
    // a power failure doesn't undo the request.
    QVector<CloudFileBasePtr> addForGood(const QVector<CloudFileBasePtr>& tasks);
    void removeLater(const QVector<QString>& lsids);  // with the deferred writes; a row stays while its task has a run
    // Removes the rows before it returns. If the database refuses a part, this part and the rest are removed later, and
    // the result is false. Pass it to the next call as areGone: after a refusal, the next rows are removed later.
    bool removeNow(const QVector<int>& ids, bool areGone = true);
    bool flush();                                 // writes everything that is due; false: something couldn't be written
    bool isBehind() const { return m_isBehind; }  // the last flush() returned false

private:
    class Write;
    void add(const CloudFileBasePtr& task, const QVector<int>& fields);  // the caller holds m_mutex
    void takeNoted(Write& write);
    void forget(const Write& write);
    QVector<Due> takeNoted(const QVector<CloudFileBasePtr>& tasks);

    bool store(const Due& row);
    bool store(const QVector<Due>& rows);
    bool storeAll(const QVector<Due>& rows);
    bool setRowId(const CloudFileBasePtr& task, int id, int writtenStatus);

    TaskStore& m_store;
    QMutex m_mutex;  // lock order: first the book's mutex, then this one
    QVector<Due> m_noted;
    QHash<const CloudFileBase*, int> m_places;  // each task's index in m_noted
    QHash<const CloudFileBase*, Due> m_withNext;
    int m_writes = 0;               // deferred writes that are queued and haven't begun
    QVector<const Write*> m_begun;  // deferred writes that have begun; they run again if their transaction fails
    std::atomic<bool> m_isBehind{false};
    struct Noted {
        QVector<CloudFileBasePtr> tasks;
        bool& areStored;
    };
    cloudcore::Together<Noted> m_together;  // for nowNoted()
};
