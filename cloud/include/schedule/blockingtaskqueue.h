#pragma once
// A queue of task keys. Takers wait for a key, writers for room when there is a bound.
//
// A key may stand in it more than once. Any thread may call any member; a stopped queue gives every taker an empty key,
// now and ever after.
#include <QHash>
#include <QMutex>
#include <QStringList>
#include <QWaitCondition>
#include <map>

#include "base/api.h"

class CLOUD_API BlockingTaskQueue {
public:
    explicit BlockingTaskQueue(int maxSize = -1);  // below 1: no bound
    Q_DISABLE_COPY(BlockingTaskQueue)

    void put(const QStringList& keys);
    void putOne(const QString& key);
    void putNew(const QStringList& keys);    // those that aren't there yet
    void putFront(const QStringList& keys);  // in their order, before what is there
    QString take();
    QString takeNow();  // without waiting; empty when there is none
    bool contains(const QString& key) const;
    bool isEmpty() const;
    int size() const;
    bool remove(const QStringList& keys);  // every occurrence
    bool clear();
    QStringList items() const;
    void stop();  // for the end of the process

private:
    void waitForRoom();
    void append(const QString& key);
    QString takeFirst();

    mutable QMutex m_mutex;                // guards everything below
    std::map<qint64, QString> m_items;     // by their places: they grow at the back and fall at the front
    QMultiHash<QString, qint64> m_places;  // by key
    qint64 m_front = 0, m_back = 0;
    QWaitCondition m_notFull;
    QWaitCondition m_notEmpty;
    const int m_maxSize;
    bool m_stopped = false;
};
