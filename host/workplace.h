#pragma once
// One process at a time transfers for a user. Others ask it, over a socket in the user's data folder, to show
// what it does, to pause or to go on. One that was killed keeps nobody out.
#include <QJsonObject>
#include <QLocalServer>
#include <QStringList>
#include <functional>

class Workplace {
public:
    Workplace();  // for the rest of the process; a Failure when another one works here

    // Waits that long, and answers others meanwhile.
    using Answer = std::function<QJsonObject(const QStringList& words)>;
    void serve(int milliseconds, const Answer& answer);

    // An empty answer: nobody works here.
    static QJsonObject ask(const QStringList& words);

private:
    QLocalServer server;
};
