// The commands "pause", "start", "stop" and "clear".
#include <QThread>

#include "cache/taskkeys.h"
#include "host/classictasks.h"
#include "host/disktasks.h"
#include "host/terminal.h"
#include "host/transfers.h"

using tasks::Task;

// Returns the tasks that the user means. A word is the number of a task, or the name of one or more tasks. Files that
// have failed in a folder can be named, too. The word "all", or no word, means every task. Words that fit no task are
// added to `unknown`.
static QVector<Task> choose(const QStringList& words, QStringList& unknown) {
    QVector<Task> all, failed;
    for (const Task& task : tasks::all()) {
        all += TaskKeeper::of(task).partsOf(task);
        failed += tasks::reasonsOf(task);
    }
    if (words.isEmpty()) return all;
    QSet<Task> chosen;
    for (const QString& word : words) {
        const auto add = [&](const QVector<Task>& tasks, auto isMeant) {
            bool isAny = false;
            for (const Task& task : tasks)
                if (isMeant(task)) isAny = true, chosen.insert(task);
            return isAny;
        };
        const auto hasNumber = [&](const Task& task) {
            return tasklist::numberText(task->id, TaskKeeper::of(task).kind()) == word;
        };
        if (add(all, hasNumber) || add(all + failed, [&](const Task& task) { return task->getname() == word; }))
            continue;
        if (word == "all") return all;
        unknown << word;
    }
    QVector<Task> found;
    for (const Task& task : all + failed)
        if (chosen.remove(task)) found << task;
    return found;
}

// Remembers for follow() which transfers the command starts, stops or clears. Otherwise:
// - If a started task failed at once, follow() might not report it.
// - A folder of the mounted drive forgets the files that are stopped in it, and would be reported as complete.
void Transfers::note(const QString& verb, const QVector<Task>& chosen) {
    if (verb == "pause")
        for (const Task& task : chosen) m_held.remove(task->getlsid());
    if (verb == "pause") return;
    QSet<Task> meant;
    for (const Task& task : chosen)
        for (const Task& part : TaskKeeper::of(task).partsOf(task))
            if (verb == "clear" ? TaskKeeper::hasFailed(part) : !task::isOver(part->status)) meant.insert(part);
    for (const Task& task : tasks::all()) {
        const QVector<Task> parts = TaskKeeper::of(task).partsOf(task) + tasks::reasonsOf(task);
        if (std::none_of(parts.begin(), parts.end(), [&](const Task& part) { return meant.contains(part); })) continue;
        if (verb == "start")
            m_watched[task->getlsid()] = task;
        else if (m_watched.contains(task->getlsid()))
            m_givenUp.insert(task->getlsid());
    }
}

// If the service is already storing a file when the user stops its upload, the file arrives all the same. So it isn't
// reported as stopped.
void Transfers::forgetArrived(const QVector<Task>& stopped) {
    const auto hasArrived = [](const Task& task) {
        return task->nodeType == NodeFile && tasks::is(task::State::Finished, task);
    };
    const QVector<Task> arrived = filtered(stopped, hasArrived);
    if (arrived.isEmpty()) return;
    for (const Task& task : arrived) m_givenUp.remove(task->getlsid());
    m_notes.forget(arrived);
    m_notes.save();
}

bool Transfers::isForAll(const QStringList& names) { return names.isEmpty() || names == QStringList("all"); }

QJsonObject Transfers::command(const QStringList& words) {
    constexpr int TimeForAnswerMs = 15000;  // the end of the process can take five more seconds
    const QString verb = words.value(0);
    const QStringList names = words.mid(1);
    if (!QStringList{"pause", "start", "stop", "clear"}.contains(verb)) {
        QJsonObject answer = this->answer();
        if (verb == "tasks") tasklist::nameFailed(answer);
        return answer;
    }
    const bool isForAll = Transfers::isForAll(names);
    QStringList unknown;
    const QVector<Task> chosen = choose(names, unknown);
    note(verb, chosen);
    if (verb == "stop" && isForAll) m_notes.addUnfound();
    if (verb == "stop") m_notes.addStopped(chosen);
    // Another "stop" for the same files doesn't prolong the wait.
    if (verb == "stop" && std::any_of(chosen.begin(), chosen.end(), TaskKeeper::isLeft))
        m_lastAnswer.setRemainingTime(TimeForAnswerMs);
    if (verb == "clear") isForAll ? m_notes.clear() : m_notes.clear(names, unknown);
    const bool isNoted = m_notes.save();
    // A pause leaves failed tasks as they are. So first start those that wait for the service.
    Tasks cutOff;
    for (const Task& task : verb == "pause" ? chosen : Tasks()) cutOff += m_outage.cutOff(task);
    tasks::order("start", cutOff);
    tasks::order(verb, chosen);
    if (isForAll) classictasks::orderAll(verb), disktasks::orderAll(verb);
    const auto isPausing = [](const Task& task) { return tasks::is(task::State::Pausing, task); };
    const auto isStopping = [&](const Task& task) { return verb == "stop" && TaskKeeper::of(task).isAtWork(task); };
    const auto isObeying = [&] {
        return disktasks::isObeying() || tasks::findUnfinished(isPausing) ||
               std::any_of(chosen.begin(), chosen.end(), isStopping);
    };
    for (int waits = 0; waits < 100 && isObeying(); ++waits) QThread::msleep(30);
    if (verb == "stop") forgetArrived(chosen);
    QJsonObject answer = this->answer();
    if (!unknown.isEmpty()) answer["problem"] = "There is no transfer " + unknown.join(", ");
    if (!isNoted)
        answer["problem"] =
            "It is done, but can't be noted: " + quotedCommand("tasks") + " may be wrong about it later.";
    return answer;
}

QJsonObject Transfers::answer() const {
    QJsonObject answer = tasklist::read(m_notes.stopped());
    // Call hasFoundAll() before tasks::all(). In the other order, a scan could add its last files and end between the
    // two calls, and these files would be overlooked.
    bool isMoreMissing = !classictasks::hasFoundAll() || m_missing.contains({}) || !m_notes.stopped().isEmpty();
    int paused = 0;
    for (const Task& task : tasks::all()) {
        const tasks::Standing standing = tasks::standingOf(task);
        if (standing.isDone()) continue;
        isMoreMissing |= standing.isMoving || standing.hasFailed;
        if (isMoreMissing) break;  // the answer can't change any more, and there may be thousands of tasks
        ++paused;
    }
    answer[HasAllArrived] = !isMoreMissing && paused == 0;
    answer[OnlyPaused] = isMoreMissing ? 0 : paused;
    return answer;
}
