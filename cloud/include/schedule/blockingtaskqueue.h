#pragma once
// A queue of task keys. Takers wait for a key, writers for room when there is a bound.
//
// A key may stand in it more than once. Who puts keys may say to which group each belongs; takeNowOf() gives
// those of one group, and those of none, before all others. Any thread may call any member; a stopped queue
// gives every taker an empty key, now and ever after.
#include <QMutex>
#include <QStringList>
#include <QWaitCondition>

#include "base/api.h"
#include "schedule/keyedline.h"

class CLOUD_API BlockingTaskQueue {
public:
    explicit BlockingTaskQueue(int maxSize = -1);  // below 1: no bound
    Q_DISABLE_COPY(BlockingTaskQueue)

    void put(const QStringList& keys);
    void putOne(const QString& key);
    void putNew(const QStringList& keys, const QStringList& groups = {});  // those that aren't there yet
    void putFront(const QStringList& keys, const QString& group = {});     // in their order, before what is there
    QString take();
    QString takeNow();                        // without waiting; empty when there is none
    QString takeNowOf(const QString& group);  // the same; without a group, whichever is first
    bool contains(const QString& key) const;
    bool containsOf(const QString& group) const;  // a key of this group
    bool isEmpty() const;
    int size() const;
    bool remove(const QStringList& keys);  // every occurrence
    bool clear();
    QStringList items() const;
    void stop();  // for the end of the process

private:
    void waitForRoom();
    QString taken(QString key);

    mutable QMutex m_mutex;  // guards everything below
    KeyedLine<QString> m_items;
    QWaitCondition m_notFull;
    QWaitCondition m_notEmpty;
    const int m_maxSize;
    bool m_stopped = false;
};
