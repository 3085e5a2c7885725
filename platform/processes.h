#pragma once
// Finds, starts and ends other processes of this user, such as the companions that run beside the host. Any thread may
// call these functions.
//
// A process is found by the file name of its executable. Processes of other users are left out. So are those with
// another configuration folder (XDG_CONFIG_HOME), which belong to another installation or a test, unless they are just
// starting. The system reuses the ids of processes, so an entry also has the time when its process was started.
#include <QString>
#include <QStringList>

struct ProcessEntry {
    qint64 id = 0;        // 0: no process
    QString executable;   // file name without its folder
    quint64 started = 0;  // when it started, in clock ticks since the machine did

    explicit operator bool() const { return id != 0; }
};

ProcessEntry findProcess(const QString& executable, Qt::CaseSensitivity sensitivity = Qt::CaseInsensitive);

// Starts a program and returns its process id, or 0 after a failure. The program inherits no open files, and goes on
// when this process ends. The caller doesn't have to wait for it.
qint64 startProcess(const QString& program, const QStringList& arguments);

// runProgram() runs a program without a shell, waits for its end and returns its exit code. `output` receives all that
// it writes, also its error messages, in UTF-8. The program is killed if it takes too long or writes more than 16 MiB
// of output. Then the result is NotFinished, as after a crash or if the program can't be started. No file that the
// program writes can grow beyond `largestFile` bytes.
struct ProgramLimits {
    int milliseconds;
    qint64 largestFile;
};
constexpr int NotFinished = -1;
int runProgram(const QString& program, const QStringList& arguments, const QString& folder, const ProgramLimits& limits,
               QByteArray& output);

// Kills the process. Returns true if it is being killed or has already ended. If another process has got its id
// meanwhile, that one isn't touched.
bool endProcess(const ProcessEntry& process);
bool awaitProcessEnd(const ProcessEntry& process, int ms);

struct ProcessMemory {
    qint64 workingSet = 0;  // bytes in memory
    qint64 pageUsage = 0;   // bytes of private data, in memory or swapped out
};
bool readProcessMemory(qint64 id, ProcessMemory& memory);  // id 0: this process

// Returns the documents folder of the user who is logged in at the machine's screen. This works only for root: for
// other users the result is empty.
QString consoleUserDocumentsFolder();
QString documentsFolderOf(const QString& home);
