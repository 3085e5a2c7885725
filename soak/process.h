#pragma once
// The player's process as the judge sees it: it can be asked, killed and started again.
#include <QJsonObject>
#include <QProcess>
#include <memory>

class Process {
public:
    explicit Process(const QString& folder) : m_folder(folder) {}
    ~Process() { kill(); }

    void start();
    void kill();
    void end();                               // in good order
    void mustRun(const QString& what) const;  // or it has crashed before this was done
    bool isRunning() const { return m_process != nullptr; }
    qint64 id() const { return m_process ? m_process->processId() : 0; }

    // A call that takes longer than a patient person would wait is a failure.
    QJsonObject ask(const QJsonObject& command);
    void send(const QJsonObject& command);  // without waiting for the answer: kill it then
    // As on a disk that is full: no file grows beyond so many bytes, -1 for any.
    void limitFiles(qint64 bytes);
    QString stacks() const;  // of all threads; empty without a debugger

private:
    QString lastWords() const;

    const QString m_folder;
    std::unique_ptr<QProcess> m_process;
};
