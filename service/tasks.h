#pragma once
// Batch tasks: jobs in which the service changes many files for a client, for example deletes them. The client's first
// request starts the task, and later ones ask for the result. The service does the work at once, but a test can let it
// say for a while that the task is running. Thread-safe.
#include <QHash>
#include <QString>
#include <QStringList>
#include <QVector>
#include <functional>
#include <mutex>
#include <optional>

#include "service/refusal.h"
#include "service/secrets.h"

namespace cloudservice {

struct TaskResult {
    QString id;  // of the file or folder
    std::optional<Refusal> refusal;
};

struct Task {
    QString id, account;
    int type = 0;
    QVector<TaskResult> results;
    int runningAnswers = 0;  // how many more times clients are told that the task is running

    int failures() const {
        int count = 0;
        for (const TaskResult& result : results) count += result.refusal ? 1 : 0;
        return count;
    }
};

class Tasks {
public:
    void keepRunning(int answers) {
        std::lock_guard lock(m_mutex);
        m_running = answers;
    }

    // Calls `work` for each id, and stores the results as a new batch task.
    Task run(const QString& account, const QStringList& ids, const std::function<void(const QString&)>& work,
             int type = 0) {
        Task task;
        task.id = randomHex(32);
        task.account = account;
        task.type = type;
        for (const QString& id : ids) {
            TaskResult result{id, {}};
            try {
                work(id);
            } catch (const Refusal& refusal) {
                result.refusal = refusal;
            }
            task.results += result;
        }
        std::lock_guard lock(m_mutex);
        task.runningAnswers = m_running;
        return m_tasks[task.id] = task;
    }

    // Returns the task, so that a request for its state can be answered. If runningAnswers isn't 0, the answer must say
    // that the task is running.
    Task ask(const QString& account, const QString& id) {
        std::lock_guard lock(m_mutex);
        const auto task = m_tasks.find(id);
        if (task == m_tasks.end() || task->account != account)
            throw Refusal{Problem::NotFound, "there is no task " + id};
        const Task answer = *task;
        if (task->runningAnswers > 0) --task->runningAnswers;
        return answer;
    }

private:
    std::mutex m_mutex;  // guards all below
    int m_running = 0;
    QHash<QString, Task> m_tasks;
};

}  // namespace cloudservice
