/*
 * Keeps two indexes in step, tasks by lsid and the same tasks by folder and name, so that finding
 * a name needs no walk through the batch.
 */
#include "transferbatch.h"

void TransferBatch::add(const Tasks& tasks) {
    for (const CloudFileBasePtr& task : tasks) {
        Entry& entry = m_entries[task->getlsid()];
        // Looking up a new lsid has just made an empty entry, so a set task means a repeat.
        if (entry.task) continue;
        entry = {task, targetOf(task->getpsid(), task->getname())};
        m_byTarget.insert(entry.target, task);
    }
}

void TransferBatch::forget(const Tasks& tasks) {
    for (const CloudFileBasePtr& task : tasks) {
        const Entry entry = m_entries.take(task->getlsid());
        // Uses the key stored when the task was added, because its folder or name may have changed
        // since.
        if (entry.task) m_byTarget.remove(entry.target, entry.task);
    }
}

void TransferBatch::clear() {
    m_entries.clear();
    m_byTarget.clear();
}

TransferBatch::Tasks TransferBatch::named(const QString& folderSid, const QString& name) const {
    return m_byTarget.values(targetOf(folderSid, name)).toVector();
}
