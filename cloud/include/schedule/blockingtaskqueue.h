#pragma once
// A queue of task keys. take() waits for a key. If the queue has a maximum size, the put functions wait while it is
// full.
//
// A key may be in the queue more than once. After stop() nobody waits any more, and take() returns an empty key. Any
// thread may call any member.
#include <QHash>
#include <QMutex>
#include <QStringList>
#include <QWaitCondition>
#include <map>

#include "base/api.h"

class CLOUD_API BlockingTaskQueue {
public:
    explicit BlockingTaskQueue(int maxSize = -1);  // below 1: no maximum
    Q_DISABLE_COPY(BlockingTaskQueue)

    void put(const QStringList& keys);
    void putOne(const QString& key);
    void putNew(const QStringList& keys);    // skips keys that are in the queue already
    void putFront(const QStringList& keys);  // in front of all others, in the given order
    QString take();
    QString takeNow();  // doesn't wait; empty if there is no key
    bool contains(const QString& key) const;
    bool isEmpty() const;
    int size() const;
    bool remove(const QStringList& keys);  // removes every occurrence
    bool clear();
    QStringList items() const;
    void stop();

private:
    void waitForRoom();
    void append(const QString& key);
    QString takeFirst();

    mutable QMutex m_mutex;                // guards everything below
    std::map<qint64, QString> m_items;     // place in the queue -> key; the lowest place is next
    QMultiHash<QString, qint64> m_places;  // key -> its places, as it can be queued more than once
    qint64 m_front = 0, m_back = 0;
    QWaitCondition m_notFull;
    QWaitCondition m_notEmpty;
    const int m_maxSize;
    bool m_stopped = false;
};
