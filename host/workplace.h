#pragma once
// Lets only one process at a time transfer files for a user of this computer. If that process crashes, another one can
// begin.
//
// Commands in other terminals, such as "tasks" or "pause", are sent to the transferring process over a socket in the
// user's data folder. A command for another account of the cloud is refused.
#include <QElapsedTimer>
#include <QJsonObject>
#include <QLocalServer>
#include <QStringList>
#include <functional>

#include "host/failure.h"

QString ownFolder(const QString& path);  // makes the folder, which only this user may read, and returns its path

class Workplace {
public:
    struct Taken : Failure {};  // another process is already transferring for this user
    Workplace();                // from now on only this process transfers, until it ends; throws Taken

    using Answer = std::function<QJsonObject(const QStringList& words)>;
    // Answers the commands of other processes until the time is over, wake() is called or a signal comes.
    void serve(int milliseconds, const Answer& answer);
    void wake();  // any thread may call this

    // Call this after the last transfer. If another terminal is showing the transfers, this answers it once more, so
    // that it can show how they have ended.
    void answerWatcher(const Answer& answer);

    // Sends a command to the process that transfers files, and returns its answer. If that process works for another
    // account, or was halted with Ctrl+Z, the answer only has a "problem". If there is no such process, or if it is too
    // busy to begin in time, the command isn't carried out, and the answer is empty.
    static QJsonObject ask(const QString& account, const QStringList& words);

    static constexpr int LookEveryMs = 500;  // how often a terminal that only watches asks for the lists

private:
    void listen();
    void answerOne(int patienceMs, const Answer& answer);

    const QString m_account;
    QLocalServer m_server;
    const int m_bell;
    QElapsedTimer m_sinceQuestion;
};
