#pragma once
// One process at a time transfers for a user. Others ask it, over a socket in the user's data folder, to show
// what it does, to pause or to go on; but two people may share a user, and whoever means another account is refused. One
// that was killed keeps nobody out.
#include <QElapsedTimer>
#include <QJsonObject>
#include <QLocalServer>
#include <QStringList>
#include <functional>

#include "host/failure.h"

QString ownFolder(const QString& path);  // made, and nobody else's to look into; gives the path

class Workplace {
public:
    struct Taken : Failure {};  // by another one that works here
    Workplace();                // of the account that is logged in, for the rest of the process; throws Taken

    // Answers others, for that long or until it is woken or a signal comes.
    using Answer = std::function<QJsonObject(const QStringList& words)>;
    void serve(int milliseconds, const Answer& answer);
    void wake();  // any thread

    // At the end of the work: who has looked on until now hears how it ended.
    void part(const Answer& answer);

    // An empty answer: nobody works here, or nobody has found time: then what was asked for won't happen later either. One to
    // another account has a "problem" only.
    static QJsonObject ask(const QString& account, const QStringList& words);

    static constexpr int LookEveryMs = 500;  // of one who looks on

private:
    void listen();
    void answerOne(int patienceMs, const Answer& answer);

    const QString account;
    QLocalServer server;
    const int bell;
    QElapsedTimer sinceQuestion;
};
