/*
 * A blocking queue of keys for several threads, where a key may occur more than once. m_items
 * orders the keys by a place number, and m_places finds the places of a key, so both must change
 * together under m_mutex. Producers wait on m_notFull if there's a size limit, consumers on
 * m_notEmpty, and stop() releases both.
 */
#include "schedule/blockingtaskqueue.h"

#include <QMutexLocker>

BlockingTaskQueue::BlockingTaskQueue(int maxSize) : m_maxSize(maxSize) {}

// Waits for one free place, not for room for the whole batch: with a limit of 3 and 2 keys queued,
// a put of 5 leads to 7. A limit of 0 means none.
void BlockingTaskQueue::waitForRoom() {
    while (m_maxSize > 0 && int(m_items.size()) >= m_maxSize && !m_stopped) m_notFull.wait(&m_mutex);
}

void BlockingTaskQueue::append(const QString& key) {
    m_places.insert(key, m_back);
    m_items.emplace_hint(m_items.end(), m_back++, key);
}

// The caller holds m_mutex and has made sure that the queue isn't empty.
QString BlockingTaskQueue::takeFirst() {
    const auto first = m_items.begin();
    const QString key = first->second;
    // Removes just this place: the same key may be queued at others.
    m_places.remove(key, first->first);
    m_items.erase(first);
    if (m_maxSize > 0) m_notFull.wakeAll();
    return key;
}

void BlockingTaskQueue::put(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (const QString& key : keys) append(key);
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putOne(const QString& key) { put({key}); }

void BlockingTaskQueue::putNew(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    for (const QString& key : keys)
        if (!m_places.contains(key)) append(key);
    m_notEmpty.wakeAll();
}

void BlockingTaskQueue::putFront(const QStringList& keys) {
    if (keys.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    waitForRoom();
    // Goes backwards because each key is put before the last: if m_front is 0, then a, b, c get
    // the places -3, -2, -1 and are taken in that order.
    for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
        m_places.insert(*key, --m_front);
        m_items.emplace_hint(m_items.begin(), m_front, *key);
    }
    m_notEmpty.wakeAll();
}

QString BlockingTaskQueue::take() {
    QMutexLocker lock(&m_mutex);
    while (m_items.empty() && !m_stopped) m_notEmpty.wait(&m_mutex);
    // After stop(), the result is a null string even if keys are still queued.
    return m_stopped ? QString() : takeFirst();
}

QString BlockingTaskQueue::takeNow() {
    QMutexLocker lock(&m_mutex);
    return m_stopped || m_items.empty() ? QString() : takeFirst();
}

bool BlockingTaskQueue::contains(const QString& key) const {
    QMutexLocker lock(&m_mutex);
    return m_places.contains(key);
}
bool BlockingTaskQueue::isEmpty() const { return size() == 0; }
int BlockingTaskQueue::size() const {
    QMutexLocker lock(&m_mutex);
    return int(m_items.size());
}

bool BlockingTaskQueue::remove(const QStringList& keys) {
    QMutexLocker lock(&m_mutex);
    for (const QString& key : keys) {
        // Removes every occurrence of the key. values() returns a copy, so m_places can be changed
        // afterwards.
        for (const qint64 place : m_places.values(key)) m_items.erase(place);
        m_places.remove(key);
    }
    m_notFull.wakeAll();
    return true;
}

bool BlockingTaskQueue::clear() {
    QMutexLocker lock(&m_mutex);
    m_items.clear();
    m_places.clear();
    m_notFull.wakeAll();
    return true;
}

QStringList BlockingTaskQueue::items() const {
    QMutexLocker lock(&m_mutex);
    QStringList all;
    for (const auto& [place, key] : m_items) all.append(key);
    return all;
}

void BlockingTaskQueue::stop() {
    QMutexLocker lock(&m_mutex);
    m_stopped = true;
    m_notEmpty.wakeAll();
    m_notFull.wakeAll();
}
