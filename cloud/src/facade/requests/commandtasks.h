#pragma once
// What the person's commands have in common: which tasks are meant, who may command them, and how their keys
// leave the queues.
//
// The host names tasks by the ids of their rows or by their lsids, and a task that is named twice counts
// once. Lists are long: each function goes through one once, and none logs a line for each task.
#include <QElapsedTimer>

#include "base/log.h"
#include "cache/taskkeys.h"
#include "schedule/transferopguard.h"

namespace commands {

using Keys = TaskBook::Keys;
using Tasks = TaskBook::Tasks;

enum class By { Ids, Lsids };  // how the host has named the tasks; some steps depend on it

Tasks tasksOf(const QVector<int>& ids);  // unknown ones are left out, here and below
Tasks tasksOf(const Keys& lsids);
QVector<int> numbersIn(const Keys& texts);  // of the mounted drive's tasks
QVector<int> rowsOf(const Tasks& tasks);    // the ids of those that have one

Tasks withAllBelow(const Tasks& named);
Tasks withAllBelow(const Tasks& named, const TaskBook& book);  // of the other drive

// After a login: as a start, but what a person holds stays held.
void goOn(const Tasks& tasks);
// A request may bring the session of its account.
void openSafeBox(const QString& account, int businessType, const QString& sessionId);
void goOnInSafeBox(const QString& account);  // with what had failed because it was closed, of the classic tree as well

// Of what a request has asked for, those without a row are no tasks: the disk is full, or since the era in which it began all
// has been stopped, or the account has left. The host is told of each. Gives the request's code.
int dropLost(const Tasks& asked, Era era);

// The tasks that no other start or pause is busy with. The first busy one is waited for; once that has taken
// too long, the others are tried only once, or a long list would keep the host for hours.
Tasks enter(TransferOpBatchGuard& guard, const Tasks& tasks, const char* member, const char* whatIsSkipped);

// Their keys leave queues, pools and parking.
void takeOffQueues(const Tasks& tasks);
// The same for those that nobody works on. Before the book's step: a start that comes right after it then
// finds its new key still there.
void takeWaitingOffQueues(const Tasks& tasks);

// A command's lines, under the name that the host called.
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
