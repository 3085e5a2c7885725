#pragma once
// Other processes of this user: the companions that run beside the host. Any thread may call these.
//
// A process is known by the file name of its executable. Processes of other users are never found, nor those
// with another configuration folder (XDG_CONFIG_HOME): they aren't ours to talk to or to end. Ids are reused by
// the system, so an entry also carries when it was started.
#include <QString>
#include <QStringList>

struct ProcessEntry {
    qint64 id = 0;        // 0: no process
    QString executable;   // file name without its folder
    quint64 started = 0;  // clock ticks since the machine started

    explicit operator bool() const { return id != 0; }
};

ProcessEntry findProcess(const QString& executable, Qt::CaseSensitivity sensitivity = Qt::CaseInsensitive);

// Starts a program on its own: it outlives this process, holds none of its files and needs no waiting for. Gives its
// id, 0 on failure.
qint64 startProcess(const QString& program, const QStringList& arguments);

// Runs a program to its end, without a shell, and gives its exit code; output receives what it wrote, errors
// too, in UTF-8. NotFinished when it can't be started, crashes, takes longer than it may or writes more than
// a few megabytes of output; it has then been ended. No file that it makes grows beyond largestFile bytes.
struct ProgramLimits {
    int milliseconds;
    qint64 largestFile;
};
constexpr int NotFinished = -1;
int runProgram(const QString& program, const QStringList& arguments, const QString& folder, const ProgramLimits& limits,
               QByteArray& output);

// Ends exactly this process, at once and by force. True when it is gone or about to go.
bool endProcess(const ProcessEntry& process);
// Returns when exactly this process has ended; false when it still runs after the time.
bool awaitProcessEnd(const ProcessEntry& process, int ms);

struct ProcessMemory {
    qint64 workingSet = 0;  // bytes in memory
    qint64 pageUsage = 0;   // bytes of private data, in memory or swapped out
};
bool readProcessMemory(qint64 id, ProcessMemory& memory);  // id 0: this process

// The documents folder of whoever sits at the machine's screen. Only a privileged process may know; empty
// else.
QString consoleUserDocumentsFolder();
QString documentsFolderOf(const QString& home);
