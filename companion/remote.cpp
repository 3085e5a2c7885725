/*
 * Lets a test control a companion. Remote sends "test." messages to the companion's port and reads
 * the JSON that comes back. Program starts a companion as a child process, hands it its first
 * manners through the environment and learns its port from the first line that it prints.
 */
#include "companion/remote.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <stdexcept>

namespace companion {
// How long process() waits for an answer. The published port may be that of a companion that has ended. If another
// program listens there now, it may never answer.
constexpr int PatienceWithStrangersMs = 5000;

static QByteArray asText(const QJsonObject& object) { return QJsonDocument(object).toJson(QJsonDocument::Compact); }

Remote Remote::published(const Link& link) {
    const SharedText text(link.ownPort);
    const QDeadlineTimer deadline(LongestMs);
    while (!deadline.hasExpired()) {
        QString port;
        text.read(port);
        const Remote found(port.toUShort());
        // process() is 0 if nobody answers properly, so an old or empty port leads to another try.
        // One try can last PatienceWithStrangersMs, so the loop may end that much after the
        // deadline.
        if (found.process()) return found;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    throw std::runtime_error("no companion has published its port");
}

QJsonObject Remote::ask(const QByteArray& word, const QJsonObject& wish, int patienceMs) const {
    const auto answer = wire::ask(m_port, "test." + word + "\r\n" + asText(wish), patienceMs);
    // No answer and an answer that isn't a JSON object both give an empty object. Callers then see
    // 0, an empty text or an empty list.
    return QJsonDocument::fromJson(answer.value_or(QByteArray())).object();
}

void Remote::answer(const QByteArray& word, const QJsonValue& var) const {
    say(word, asText({{"code", "S_OK"}, {"var", var}}));
}

void Remote::refuse(const QByteArray& word, const QString& errorCode, const QString& summary) const {
    say(word, asText({{"code", "S_FAIL"}, {"errorCode", errorCode}, {"summary", summary}}));
}

QByteArray Remote::push(const QByteArray& word, const QByteArray& body, int patienceMs) const {
    // `patienceMs` limits how long the companion waits for the host. The wait for the companion
    // itself has the default limit of ask().
    return ask("push", {{"word", QString(word)}, {"body", QString::fromUtf8(body)}, {"patienceMs", patienceMs}})
        .value("answer")
        .toString()
        .toUtf8();
}

QByteArray Remote::push(const QByteArray& word, const QJsonObject& body) const { return push(word, asText(body)); }

QVector<QJsonObject> Remote::waitFor(const QByteArray& word, int count) const {
    QVector<QJsonObject> objects;
    const QJsonArray bodies = ask("wait", {{"word", QString(word)}, {"count", count}}).value("bodies").toArray();
    for (const QJsonValue& body : bodies) objects.append(QJsonDocument::fromJson(body.toString().toUtf8()).object());
    return objects;
}

qint64 Remote::process() const { return qint64(ask("who", {}, PatienceWithStrangersMs).value("process").toDouble()); }

Program::Program(const QString& name, const QVector<Manner>& manners, QProcessEnvironment environment) {
    QJsonArray list;
    for (const Manner& manner : manners) list.append(manner.toJson());
    environment.insert(MannersVariable, QJsonDocument(list).toJson(QJsonDocument::Compact));
    m_program.setProcessEnvironment(environment);
    m_program.start(QFileInfo("/proc/self/exe").canonicalPath() + '/' + name, QStringList());
    while (!m_program.canReadLine() && m_program.waitForReadyRead(LongestMs)) continue;
    // If the program ended or printed nothing in time, the line is empty and the port becomes 0.
    m_port = m_program.readLine().trimmed().toUShort();
    if (m_port == 0) throw std::runtime_error(name.toStdString() + " doesn't begin");
}

Program::~Program() {
    m_program.terminate();
    // SIGTERM lets the companion end by itself. One that doesn't react in time is killed.
    if (!m_program.waitForFinished(LongestMs)) kill();
}

void Program::kill() {
    m_program.kill();
    m_program.waitForFinished(-1);
}

}  // namespace companion
