#pragma once
// With these classes a test tells a companion what to do, and asks which messages the host has sent to it. Tests use
// the same port of the companion as the host.
#include <QProcess>

#include "companion/companion.h"

namespace companion {

class Remote {
public:
    explicit Remote(quint16 port) : m_port(port) {}
    // Waits until a companion has published its port for this link, and returns this companion.
    static Remote published(const Link& link);

    void meet(const Manner& manner) const { ask("manner", manner.toJson()); }
    void answer(const QByteArray& word, const QJsonValue& var) const;
    void refuse(const QByteArray& word, const QString& errorCode, const QString& summary) const;
    void say(const QByteArray& word, const QByteArray& answer) const { meet({word, Manner::Says, answer}); }
    void fallSilent(const QByteArray& word = {}) const { meet({word, Manner::IsSilent}); }

    // Lets the companion send a message to the host. Returns the host's answer, or null if none comes in patienceMs.
    QByteArray push(const QByteArray& word, const QByteArray& body, int patienceMs = 60000) const;
    QByteArray push(const QByteArray& word, const QJsonObject& body) const;

    // Waits until the host has sent `count` messages with this word since the last forget(). Returns the objects that
    // followed the word. There are fewer if the companion ends before, and none if the wait takes too long.
    QVector<QJsonObject> waitFor(const QByteArray& word, int count = 1) const;
    int timesTold(const QByteArray& word) const { return waitFor(word, 0).size(); }
    // Makes the companion forget the host's messages, and how a test has told it to answer them.
    void forget() const { ask("forget", {}); }

    qint64 process() const;  // the companion's process id; 0 if no companion answers
    void tellHostPort(quint16 host) const { ask("host", {{"port", host}}); }

protected:
    static constexpr int LongestMs = 120000;  // longest wait for a companion; the machine may be busy
    Remote() = default;
    QJsonObject ask(const QByteArray& word, const QJsonObject& wish, int patienceMs = LongestMs) const;
    quint16 m_port = 0;
};

// Starts a companion as a program, such as "syncDisk.exe", from the folder of the running program. The destructor ends
// it.
class Program : public Remote {
public:
    // `manners` tell the companion how to answer from its start on.
    explicit Program(const QString& name, const QVector<Manner>& manners = {},
                     QProcessEnvironment environment = QProcessEnvironment::systemEnvironment());
    ~Program();
    void kill();  // ends it at once, like a crash

private:
    QProcess m_program;
};

}  // namespace companion
