#pragma once
// A task table's way to follow the records.
//
// No write carries a value: it reads the record when it runs, under the database's lock. So an old value never
// lands after a newer one, and a write that runs twice does the same twice. Any thread may call any member.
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
        QVector<int> fields;  // CloudDiskDb::Field
    };

    // When the host calls CloudDiskDb::excTask. One deferred write for many; a field that is due already isn't
    // queued again.
    void later(const QVector<Due>& due);
    bool now(const QVector<Due>& due);  // on this thread; later, what is refused and all behind it: false
    // What has been noted of these tasks is written when it returns, unless it is refused, as in now(); what a flush has
    // written meanwhile isn't written again. Tasks of several threads share a transaction: those that come while one is
    // being written are all in the next one. Not within a transaction, which could take that back.
    void nowNoted(const QVector<CloudFileBasePtr>& tasks);
    // The two halves of later(): the task book notes in a step what is due, which calls nothing, and has it queued
    // when the step has ended.
    void note(const QVector<Due>& due);
    void deliver();
    // What a restart can do without, of a task that has its end soon: written with whatever is due of it next, or with
    // the next flush.
    void withNext(const Due& row);

    // A task's first row. Later: it has an id only when the write has run. Whoever has got a row by then is left out.
    void addLater(const QVector<CloudFileBasePtr>& tasks);
    bool addNow(const CloudFileBasePtr& task);
    // In one transaction; gives the tasks that have their rows now, none of them where it found no room.
    QVector<CloudFileBasePtr> addNow(const QVector<CloudFileBasePtr>& tasks);
    // For what a person has asked for: as soon as he hears that it is accepted, not even a loss of power takes it back.
    QVector<CloudFileBasePtr> addForGood(const QVector<CloudFileBasePtr>& tasks);
    void removeLater(const QVector<QString>& lsids);  // and not before whoever works on a task has let go
    // Later, what is refused and all behind it: false, which whoever goes on with the same list hands back.
    bool removeNow(const QVector<int>& ids, bool areGone = true);
    bool flush();  // runs what is due or queued and returns when it is done; false: something couldn't be written
    bool isBehind() const { return m_isBehind; }  // that was so the last time

private:
    class Write;
    void add(const CloudFileBasePtr& task, const QVector<int>& fields);  // under the lock
    void takeNoted(Write& write);
    void forget(const Write& write);
    QVector<Due> takeNoted(const QVector<CloudFileBasePtr>& tasks);

    bool store(const Due& row);
    bool store(const QVector<Due>& rows);
    bool storeAll(const QVector<Due>& rows);
    bool hasRow(const CloudFileBasePtr& task, int id, int writtenStatus);

    TaskStore& m_store;
    QMutex m_mutex;  // a leaf, taken also within the book's steps
    QVector<Due> m_noted;
    QHash<const CloudFileBase*, int> m_places;  // in that list
    QHash<const CloudFileBase*, Due> m_withNext;
    int m_writes = 0;               // queued for it
    QVector<const Write*> m_begun;  // have taken their rows; those that found no room run again
    std::atomic<bool> m_isBehind{false};
    struct Noted {
        QVector<CloudFileBasePtr> tasks;
        bool& areStored;
    };
    Together<Noted> m_together;  // what several threads want written now
};
