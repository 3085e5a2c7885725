/*
 * Runs the test's own executable a second time with "--player" and talks to it through pipes, one
 * JSON object a line in each direction. start() must come before send(), ask() and mustRun(),
 * which use the process without a check. When the player crashes, hangs or ends badly, a Failure
 * is thrown that carries the tail of its error output or tells where its stacks were saved.
 */
#include "process.h"

#include <sys/resource.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QJsonDocument>
#include <QStandardPaths>

#include "failure.h"
#include "slowdown.h"

static constexpr int LongestAnswerMs = 60'000 * Slowdown;

void Process::start() {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // A data race that the thread sanitizer finds ends the player, like any other fault.
    environment.insert("TSAN_OPTIONS", "halt_on_error=1 " + environment.value("TSAN_OPTIONS"));
    m_process = std::make_unique<QProcess>();
    m_process->setProcessEnvironment(environment);
    // Appends, so what an earlier run wrote survives a restart.
    m_process->setStandardErrorFile(m_folder + "/problems", QProcess::Append);
    m_process->start(QCoreApplication::applicationFilePath(), {"--player", m_folder});
    if (!m_process->waitForStarted()) throw Failure{"the player can't be started: " + m_process->errorString()};
}

void Process::kill() {
    if (!m_process) return;
    m_process->kill();
    // Waits without limit, so the old player is gone before start() can run another in the same
    // folder.
    m_process->waitForFinished(-1);
    m_process.reset();
}

void Process::end() {
    if (!m_process) return;
    m_process->closeWriteChannel();
    const bool hasEnded = m_process->waitForFinished(LongestAnswerMs);
    if (!hasEnded) throw Failure{"the player doesn't end\n" + stacks()};
    if (m_process->exitStatus() != QProcess::NormalExit || m_process->exitCode() != 0)
        throw Failure{QString("the player ended with code %1\n").arg(m_process->exitCode()) + lastWords()};
    m_process.reset();
}

void Process::mustRun(const QString& what) const {
    m_process->waitForFinished(0);  // updates state() if the process has ended
    if (m_process->state() != QProcess::Running)
        throw Failure{"the player has crashed at \"" + what + "\"\n" + lastWords()};
}

void Process::send(const QJsonObject& command) {
    // The compact form has no line breaks, and the player takes each line for a whole command.
    m_process->write(QJsonDocument(command).toJson(QJsonDocument::Compact) + '\n');
    m_process->waitForBytesWritten();
}

QJsonObject Process::ask(const QJsonObject& command) {
    send(command);
    QElapsedTimer clock;
    clock.start();
    while (!m_process->canReadLine()) {
        // Waits in short slices to notice a crash early. New data may be only part of a line, so
        // the loop checks again.
        if (m_process->waitForReadyRead(100)) continue;
        mustRun(command["do"].toString());
        if (clock.elapsed() > LongestAnswerMs)
            throw Failure{"no answer to \"" + command["do"].toString() + "\"\n" + stacks()};
    }
    return QJsonDocument::fromJson(m_process->readLine()).object();
}

void Process::limitFiles(qint64 bytes) {
    rlimit limit{};
    prlimit(pid_t(id()), RLIMIT_FSIZE, nullptr, &limit);
    // Changes only the soft limit. The hard one stays as it was, so that -1 can go back to it.
    limit.rlim_cur = bytes < 0 ? limit.rlim_max : rlim_t(bytes);
    prlimit(pid_t(id()), RLIMIT_FSIZE, &limit, nullptr);
}

QString Process::stacks() const {
    const QString debugger = QStandardPaths::findExecutable("gdb");
    if (debugger.isEmpty() || !m_process) return {};
    QProcess gdb;
    gdb.start(debugger, {"-p", QString::number(id()), "-batch", "-ex", "thread apply all bt"});
    gdb.waitForFinished(60'000);
    QFile file(m_folder + "/stacks");
    if (file.open(QFile::WriteOnly)) file.write(gdb.readAllStandardOutput());
    return "the stacks of its threads are in " + file.fileName();
}

QString Process::lastWords() const {
    QFile file(m_folder + "/problems");
    if (!file.open(QFile::ReadOnly)) return {};
    // Of 25,000 bytes it skips 5,000; a file of 5,000 is read from its start.
    file.seek(qMax<qint64>(0, file.size() - 20'000));
    return QString::fromUtf8(file.readAll());
}
