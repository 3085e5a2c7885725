/*
 * Maps a key of store, account, space, root, parent folder and local path to its newest task, and
 * drops ended tasks when the map reaches its limit.
 */
#include "latestuploads.h"

static QString keyOf(const TaskStore& store, const CloudFileBase& task) {
    const QStringList key{QString::number(quintptr(&store)),
                          QString::number(task.accountId),
                          QString::number(task.businessType),
                          task.getbusinessRootSid(),
                          task.getpsid(),
                          task.getlocalPath()};
    return key.join('\n');
}

CloudFileBasePtr LatestUploads::of(const TaskStore& store, const CloudFileBase& asked) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    // Gives null if no task has this key.
    return m_all.value(keyOf(store, asked)).task;
}

CloudFileBasePtr LatestUploads::exchange(const TaskStore& store, const CloudFileBasePtr& task) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (m_all.size() >= m_limit) clean();
    Latest& latest = m_all[keyOf(store, *task)];
    latest.isOld = false;
    return std::exchange(latest.task, task);
}

// An entry goes if its task was already over at the previous cleaning and no exchange() has come
// since.
void LatestUploads::clean() {
    for (auto latest = m_all.begin(); latest != m_all.end();) {
        const bool isGone = std::exchange(latest->isOld, task::isOver(latest->task->status));
        latest = isGone ? m_all.erase(latest) : std::next(latest);
    }
    // If 50 entries remain, the next cleaning comes at 200.
    m_limit = 2 * m_all.size() + 100;
}
