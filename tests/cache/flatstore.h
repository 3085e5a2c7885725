#pragma once
// A task store for tests, of the shape Flat or Files (cache/taskstore.h). It has no table, but keeps the status of each
// row in memory. A task's key is the number of its row.
#include <gtest/gtest.h>

#include "cache/taskstore.h"

class FlatStore : public TaskStore {
public:
    explicit FlatStore(TaskBook::Shape shape = TaskBook::Shape::Flat)
        : TaskStore(shape), hasFolders(shape != TaskBook::Shape::Flat) {}
    ~FlatStore() override { EXPECT_TRUE(rows().flush()); }
    QString add(const CloudFileBasePtr& task, Era era = {}) {
        return addFlat({task}, era).isEmpty() ? QString() : task->getlsid();
    }
    void check() {  // call it only while no task runs, because "running" is written later
        book().check();
        EXPECT_EQ(book().all().size(), m_statuses.size()) << "a task without a row, or a row without a task";
        for (const auto& task : book().all()) {
            EXPECT_TRUE(hasFolders || m_statuses.value(task->getlsid()) == task->status)
                << task->getlsid().toStdString() << " has an old row";
            EXPECT_NE(task::state(task->status), task::State::Pausing);
        }
    }

    const bool hasFolders;

private:
    int addRow(const CloudFileBasePtr& task) override {
        task->setlsid(QString::number(++m_last));
        m_statuses[task->getlsid()] = task->status;
        return m_last;
    }
    bool storeRow(const CloudFileBase& task, const QVector<int>& fields) override {
        if (fields.contains(CloudDiskDb::status) && m_statuses.contains(task.getlsid()))
            m_statuses[task.getlsid()] = task.status;
        return true;
    }
    bool removeRow(const QString& key) override { return m_statuses.remove(key); }
    bool removeRow(int id) override { return m_statuses.remove(QString::number(id)); }
    void queue(const TaskQueues::Ready& ready) override { TaskQueues::current().queue(ready); }

    QHash<QString, int> m_statuses;
    int m_last = 0;
};
