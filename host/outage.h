#pragma once
// Finds transfers that have failed because the service couldn't be reached, and starts them again when it answers.
#include <QElapsedTimer>
#include <QMap>
#include <QSet>
#include <atomic>
#include <memory>

#include "host/taskkeeper.h"

class Outage {
public:
    using Task = TaskKeeper::Task;
    using Tasks = QVector<Task>;

    // Returns what has failed in this transfer for lack of a connection and may still arrive: the transfer itself, or
    // files and folders in it.
    Tasks cutOff(const Task& task) const;
    // Returns whether this transfer, which has failed, is going to be started again.
    bool holds(const Task& task);
    // Call this again and again during the transfers. It tells the user when the service can't be reached. When the
    // service answers, it starts the transfers that cutOff() returns. It asks the service in the background. isAsking:
    // the caller itself is waiting for an answer of the service.
    void watch(const QMap<QString, Task>& transfers, bool isAsking);
    // True after the user was told that the service can't be reached, until it answers again. Any thread may ask.
    bool isKnown() const { return m_isAway; }
    // Call this when a request of your own has failed. If it returns true, send the request again as soon as
    // isAwaited() returns false. With mayMissLists, isAwaited() returns false as soon as the
    // service answers anything, even if listings still fail.
    bool allowsRetry(bool mayMissLists);
    bool isAwaited() const { return (m_isDoubtful || isKnown()) && !isTooLong(); }

private:
    enum Answer { None, Asked, Away, There };
    Answer ask(bool mayMissLists);
    bool isTooLong() const;

    struct Tries {
        int count = 0;    // since bytes have arrived or the service was away
        qint64 size = 0;  // how much had arrived at most
    };
    QMap<QString, Tries> m_tries;  // by lsid: how often a task was started; the empty lsid is for allowsRetry()
    QSet<QString> m_held;          // lsids for which holds() has returned true; watch() empties it each second
    QElapsedTimer m_sinceLook, m_sinceProgress, m_sinceAway;
    std::atomic<bool> m_isAway{false};
    bool m_isDoubtful = false;    // true after allowsRetry(), until the service answers
    bool m_mayMissLists = false;  // of the latest call of allowsRetry()
    qint64 m_progress = -1;       // of all transfers together, in bytes
    std::shared_ptr<std::atomic<Answer>> m_answer = std::make_shared<std::atomic<Answer>>(None);
};
