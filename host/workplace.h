#pragma once
// Lets only one process at a time transfer files for a user of this machine. After a crash of that process the next one
// can begin.
//
// Other processes send their commands to the working process, such as "tasks" or "pause", over a socket in the user's
// data folder. Two people may share a user of the machine, so a command for another account of the cloud is refused.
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

    // Answers other processes for this time. Returns earlier after wake(), or when a signal comes.
    using Answer = std::function<QJsonObject(const QStringList& words)>;
    void serve(int milliseconds, const Answer& answer);
    void wake();  // any thread may call this

    // Call this after the last transfer. If another terminal is showing the transfers, this answers it once more, so
    // that it can show how they have ended.
    void part(const Answer& answer);

    // Sends a command to the process that transfers files, and returns its answer. The answer is empty if there is no
    // such process, or if it has no time. Then it doesn't carry out the command later either. If it transfers files of
    // another account, the answer only has a "problem".
    static QJsonObject ask(const QString& account, const QStringList& words);

    static constexpr int LookEveryMs = 500;  // how often a terminal that only watches asks for the lists

private:
    void listen();
    void answerOne(int patienceMs, const Answer& answer);

    const QString account;
    QLocalServer server;
    const int bell;
    QElapsedTimer sinceQuestion;
};
