#include "schedule/blockingtaskqueue.h"

#include <QMutexLocker>

BlockingTaskQueue::BlockingTaskQueue(int maxSize) : m_maxSize(maxSize) {}

void BlockingTaskQueue::waitForRoom() {
    while (m_maxSize > 0 && m_items.size() >= m_maxSize && !m_stopped) m_notFull.wait(&m_mutex);
}

QString BlockingTaskQueue::taken(QString key) {
    if (m_maxSize > 0) m_notFull.wakeAll();
    return key;
}

void BlockingTaskQueue::put(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (const QString& key : keys) m_items.pushBack(key, key);
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putOne(const QString& key) { put({key}); }

void BlockingTaskQueue::putNew(const QStringList& keys, const QStringList& groups) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (int i = 0; i < keys.size(); i++)
        if (!m_items.contains(keys[i])) m_items.pushBack(keys[i], keys[i], groups.value(i));
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putFront(const QStringList& keys, const QString& group) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (auto key = keys.rbegin(); key != keys.rend(); ++key) m_items.pushFront(*key, *key, group);
    m_notEmpty.wakeAll();
}

QString BlockingTaskQueue::take() {
    QMutexLocker lock(&m_mutex);
    while (m_items.isEmpty() && !m_stopped) m_notEmpty.wait(&m_mutex);
    return m_stopped ? QString() : taken(m_items.takeFront());
}

QString BlockingTaskQueue::takeNow() { return takeNowOf({}); }

QString BlockingTaskQueue::takeNowOf(const QString& group) {
    QMutexLocker lock(&m_mutex);
    if (m_stopped || m_items.isEmpty()) return {};
    if (group.isEmpty()) return taken(m_items.takeFront());
    QString key;
    return m_items.takeFrontOf({group, {}}, key) ? taken(key) : QString();
}

bool BlockingTaskQueue::contains(const QString& key) const {
    QMutexLocker lock(&m_mutex);
    return m_items.contains(key);
}
bool BlockingTaskQueue::containsOf(const QString& group) const {
    QMutexLocker lock(&m_mutex);
    return m_items.sizeOf(group) != 0;
}
bool BlockingTaskQueue::isEmpty() const {
    QMutexLocker lock(&m_mutex);
    return m_items.isEmpty();
}
int BlockingTaskQueue::size() const {
    QMutexLocker lock(&m_mutex);
    return m_items.size();
}

bool BlockingTaskQueue::remove(const QStringList& keys) {
    QMutexLocker lock(&m_mutex);
    for (const QString& key : keys) m_items.takeAll(key);
    m_notFull.wakeAll();
    return true;
}

bool BlockingTaskQueue::clear() {
    QMutexLocker lock(&m_mutex);
    m_items.clear();
    m_notFull.wakeAll();
    return true;
}

QStringList BlockingTaskQueue::items() const {
    QMutexLocker lock(&m_mutex);
    QStringList all;
    all.reserve(m_items.size());
    m_items.forEach([&all](const QString& key) { all.append(key); });
    return all;
}

void BlockingTaskQueue::stop() {
    QMutexLocker lock(&m_mutex);
    m_stopped = true;
    m_notEmpty.wakeAll();
    m_notFull.wakeAll();
}
