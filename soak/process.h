#pragma once
// The process that plays the host (player.h). The soak test sends commands to it, kills it and starts it again.
#include <QJsonObject>
#include <QProcess>
#include <memory>

class Process {
public:
    explicit Process(const QString& folder) : m_folder(folder) {}
    ~Process() { kill(); }

    void start();
    void kill();
    void end();                               // closes its input; then it must end with exit code 0
    void mustRun(const QString& what) const;  // fails if the process has crashed; `what` was the last command
    bool isRunning() const { return m_process != nullptr; }
    qint64 id() const { return m_process ? m_process->processId() : 0; }

    // Fails if no answer comes within a minute (with a sanitizer: five minutes).
    QJsonObject ask(const QJsonObject& command);
    void send(const QJsonObject& command);  // without waiting for the answer; the caller must kill the process then
    // Lets no file grow beyond this size, as on a full disk. -1 removes the limit.
    void limitFiles(qint64 bytes);
    QString stacks() const;  // saves the stacks of all threads and tells where; empty without gdb

private:
    QString lastWords() const;

    const QString m_folder;
    std::unique_ptr<QProcess> m_process;
};
