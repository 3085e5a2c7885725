#pragma once
// Helpers for the user's commands on transfer tasks, such as start and stop. They find the tasks, keep two commands
// apart, and take keys off the queues.
//
// The host names tasks by the ids of their rows or by their lsids. A task that is named twice counts once. Lists may be
// long, so the functions don't log every task.
#include <QElapsedTimer>

#include "base/log.h"
#include "cache/taskkeys.h"
#include "schedule/transferopguard.h"

namespace commands {

using Keys = TaskBook::Keys;
using Tasks = TaskBook::Tasks;

enum class By { Ids, Lsids };  // how the host has named the tasks

// These leave out unknown ids and lsids.
Tasks tasksOf(const QVector<int>& ids);
Tasks tasksOf(const Keys& lsids);
QVector<int> numbersIn(const Keys& texts);  // the ids of the mounted drive's tasks, which hosts pass as texts
QVector<int> rowsOf(const Tasks& tasks);    // the row ids of the tasks that have a row

Tasks withAllBelow(const Tasks& named);
Tasks withAllBelow(const Tasks& named, const TaskBook& book);  // for other drives than the disk

// The next three functions are defined in facade/iclouddisk/iclouddiskbase_startpause.cpp.

// Starts tasks after a login. What the user has paused stays paused.
void goOn(const Tasks& tasks);
// Opens the safe box if a request brings a new session id for it.
void openSafeBox(const QString& account, int businessType, const QString& sessionId);
// Starts tasks again that have failed because the safe box was closed. This includes those of the classic tree.
void goOnInSafeBox(const QString& account);

// Removes a request's tasks that have got no row: the local disk is full, or the request's era has ended. Exception: if
// the local disk is full, a download's folder stays, and its scan fails. Tells the host of each removed task, if it has
// asked for that (notifyFlag). Returns the code for the request, 0 if nothing was removed.
int removeUnstored(const Tasks& asked, Era era);

// Reserves the tasks for one command until `guard` is destroyed. Returns those that no other command has reserved.
// Waits up to five seconds for a reserved task. If that was in vain, doesn't wait for any others: with a long list,
// that could take hours.
Tasks enter(TransferOpBatchGuard& guard, const Tasks& tasks, const char* member, const char* whatIsSkipped);

// Takes the tasks' keys off all queues, and unparks uploads.
void takeOffQueues(const Tasks& tasks);
// Does the same, but only for unfinished tasks that no thread works on. Call it before the tasks are paused. Afterwards
// the user may start them again, and then their new keys would be taken off.
void takeWaitingOffQueues(const Tasks& tasks);

// Writes the rows of tasks that a scan has just found, and of the folders that they lie in. Call this after a stop or a
// pause. Without these rows, the scan after a kill would take the files for new ones, and transfer them.
void storeFound(const Tasks& named);

// Logs a command under the name of the function that the host has called.
class Log {
public:
    explicit Log(const char* member) : m_member(member) {
        m_clock.start();
        line() << " begin";
    }
    ~Log() { line() << " end, elapsed=" << m_clock.elapsed() << "ms"; }
    SpdlogStream line() const { return CLOUD_LOG_LINE(level::critical).cloud(m_member); }

private:
    const char* const m_member;
    QElapsedTimer m_clock;
};

}  // namespace commands
