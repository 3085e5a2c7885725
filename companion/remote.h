#pragma once
// How a test tells a companion what to do, and asks what it was told: over the port that its host uses.
#include <QProcess>

#include "companion/companion.h"

namespace companion {

class Remote {
public:
    explicit Remote(quint16 port) : port(port) {}
    // The one that has published its port, as soon as it's there.
    static Remote published(const Link& link);

    void meet(const Manner& manner) const { ask("manner", manner.toJson()); }
    void answer(const QByteArray& word, const QJsonValue& var) const;
    void refuse(const QByteArray& word, const QString& errorCode, const QString& summary) const;
    void say(const QByteArray& word, const QByteArray& answer) const { meet({word, Manner::Says, answer}); }
    void fallSilent(const QByteArray& word = {}) const { meet({word, Manner::IsSilent}); }

    // What the host answers; null when it closes the connection or takes longer than that.
    QByteArray push(const QByteArray& word, const QByteArray& body, int patienceMs = 60000) const;
    QByteArray push(const QByteArray& word, const QJsonObject& body) const;

    // The objects behind a word since the last forget(), when there are so many. Fewer: the companion has
    // ended.
    QVector<QJsonObject> waitFor(const QByteArray& word, int count = 1) const;
    int timesTold(const QByteArray& word) const { return waitFor(word, 0).size(); }
    // Also its manners.
    void forget() const { ask("forget", {}); }

    qint64 process() const;  // 0: none is there
    void tellHostPort(quint16 host) const { ask("host", {{"port", host}}); }

protected:
    static constexpr int LongestMs = 120000;  // the machine may be busy
    Remote() = default;
    QJsonObject ask(const QByteArray& word, const QJsonObject& wish, int patienceMs = LongestMs) const;
    quint16 port = 0;
};

// A program of its own, such as "syncDisk.exe", from the folder of the running one. It ends with this object.
class Program : public Remote {
public:
    // With manners that it has from its first breath.
    explicit Program(const QString& name, const QVector<Manner>& manners = {},
                     QProcessEnvironment environment = QProcessEnvironment::systemEnvironment());
    ~Program();
    void kill();  // what it shares with its host stays behind

private:
    QProcess program;
};

}  // namespace companion
