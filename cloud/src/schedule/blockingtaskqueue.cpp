#include "schedule/blockingtaskqueue.h"

#include <QMutexLocker>
#include <QSet>

BlockingTaskQueue::BlockingTaskQueue(int maxSize) : m_maxSize(maxSize) {}

void BlockingTaskQueue::waitForRoom() {
    while (m_maxSize > 0 && int(m_items.size()) >= m_maxSize && !m_stopped) m_notFull.wait(&m_mutex);
}

QString BlockingTaskQueue::takeFront() {
    const QString key = m_items.front();
    m_items.pop_front();
    if (--m_counts[key] <= 0) m_counts.remove(key);
    m_notFull.wakeAll();
    return key;
}

void BlockingTaskQueue::put(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (const QString& key : keys) {
        m_items.push_back(key);
        m_counts[key]++;
    }
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putOne(const QString& key) { put({key}); }

void BlockingTaskQueue::putNew(const QStringList& keys) {
    QMutexLocker lock(&m_mutex);
    if (keys.isEmpty()) return;
    waitForRoom();
    for (const QString& key : keys) {
        int& count = m_counts[key];
        if (count > 0) continue;
        count = 1;
        m_items.push_back(key);
    }
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putFront(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    m_items.insert(m_items.begin(), keys.begin(), keys.end());
    for (const QString& key : keys) m_counts[key]++;
    m_notEmpty.wakeAll();
}

QString BlockingTaskQueue::take() {
    QMutexLocker lock(&m_mutex);
    while (m_items.empty() && !m_stopped) m_notEmpty.wait(&m_mutex);
    return m_stopped ? QString() : takeFront();
}

QString BlockingTaskQueue::takeNow() {
    QMutexLocker lock(&m_mutex);
    return m_stopped || m_items.empty() ? QString() : takeFront();
}

bool BlockingTaskQueue::contains(const QString& key) const {
    QMutexLocker lock(&m_mutex);
    return m_counts.contains(key);
}
bool BlockingTaskQueue::isEmpty() const {
    QMutexLocker lock(&m_mutex);
    return m_items.empty();
}
int BlockingTaskQueue::size() const {
    QMutexLocker lock(&m_mutex);
    return int(m_items.size());
}

bool BlockingTaskQueue::remove(const QStringList& keys) {
    QMutexLocker lock(&m_mutex);
    QSet<QString> here;  // one walk, and none when nothing is here
    for (const QString& key : keys)
        if (m_counts.remove(key)) here.insert(key);
    if (!here.isEmpty()) m_items.remove_if([&here](const QString& key) { return here.contains(key); });
    m_notFull.wakeAll();
    return true;
}

bool BlockingTaskQueue::clear() {
    QMutexLocker lock(&m_mutex);
    m_items.clear();
    m_counts.clear();
    m_notFull.wakeAll();
    return true;
}

QStringList BlockingTaskQueue::items() const {
    QMutexLocker lock(&m_mutex);
    QStringList all;
    all.reserve(int(m_items.size()));
    for (const QString& key : m_items) all.append(key);
    return all;
}

void BlockingTaskQueue::stop() {
    QMutexLocker lock(&m_mutex);
    m_stopped = true;
    m_notEmpty.wakeAll();
    m_notFull.wakeAll();
}
