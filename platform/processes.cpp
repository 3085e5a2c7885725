#include "platform/processes.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <pwd.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
extern "C" {  // in glibc 2.36, this header doesn't declare its functions as C
#include <sys/pidfd.h>
}

#include <QDeadlineTimer>
#include <QDir>
#include <QElapsedTimer>
#include <QProcess>
#include <QStandardPaths>
#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/systemfiles.h"

namespace {
QString processFolder(qint64 id) { return "/proc/" + QString::number(id) + '/'; }

// Returns the file name of the process's program. It is empty if the process has ended, belongs to the kernel, or may
// not be examined by this user.
QString executableOf(qint64 id) {
    QByteArray target(4096, 0);
    const ssize_t length =
        readlink(QFile::encodeName(processFolder(id) + "exe").constData(), target.data(), size_t(target.size()));
    if (length <= 0) return {};
    QString path = QFile::decodeName(target.left(int(length)));
    // The kernel adds this text if the program's file has been deleted or replaced, as by an update.
    const QLatin1String replaced(" (deleted)");
    if (path.endsWith(replaced)) path.chop(replaced.size());
    return path.section('/', -1);
}

quint64 startOf(qint64 id) {
    const QByteArray facts = readSystemFile(processFolder(id) + "stat");
    // The second value is the program's name in brackets. The name itself may have spaces and brackets, so the last
    // bracket ends it.
    const QList<QByteArray> values = facts.mid(facts.lastIndexOf(')') + 2).split(' ');
    constexpr int startTime = 19;
    return values.value(startTime).toULongLong();
}

bool isOwn(qint64 id) {
    struct stat facts {};
    return stat(QFile::encodeName(processFolder(id)).constData(), &facts) == 0 && facts.st_uid == geteuid();
}

// Returns whether the process has the same configuration folder as this one. Companions of a second installation, or of
// a test, have another one, and can't exchange messages with this process (platform/sharedfile.h). If one of them were
// taken for this host's companion, it would seem to hang and would be killed.
bool hasOwnSettings(qint64 id) {
    const QList<QByteArray> environment = readSystemFile(processFolder(id) + "environ").split('\0');
    const auto valueOf = [&](const QByteArray& name) {
        for (const QByteArray& variable : environment)
            if (variable.startsWith(name)) return QFile::decodeName(variable.mid(name.size()));
        return QString();
    };
    if (environment.size() < 2) return true;  // a process that is just starting has no environment yet: assume yes
    QString folder = valueOf("XDG_CONFIG_HOME=");
    if (folder.isEmpty()) folder = QDir::cleanPath(valueOf("HOME=")) + "/.config";
    return folder == QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
}

std::vector<qint64> ownProcessIds() {
    std::vector<qint64> ids;
    for (const QString& name : QDir("/proc").entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::NoSort)) {
        bool isNumber = false;
        const qint64 id = name.toLongLong(&isNumber);
        if (isNumber && isOwn(id)) ids.push_back(id);
    }
    std::sort(ids.begin(), ids.end());
    return ids;
}

ProcessEntry entryOf(qint64 id) {
    const QString executable = executableOf(id);
    return executable.isEmpty() ? ProcessEntry() : ProcessEntry{id, executable, startOf(id)};
}

class LimitedProcess : public QProcess {
public:
    explicit LimitedProcess(qint64 largestFile) : m_largestFile(rlim_t(largestFile)) {}

protected:
    void setupChildProcess() override {
        const rlimit limit{m_largestFile, m_largestFile};
        setrlimit(RLIMIT_FSIZE, &limit);
    }

private:
    const rlim_t m_largestFile;
};

bool readWhole(int file, void* to, size_t size) {
    ssize_t got;
    do got = read(file, to, size);
    while (got < 0 && errno == EINTR);
    return got == ssize_t(size);
}

// startProcess() calls this in a forked copy of this process. Other threads may have held locks when the copy was made,
// even that of malloc(). So this function must not call anything that needs a lock.
//
// The program runs in a second copy, so that nobody has to wait for its end. The id of that copy is written to
// `report`, and then a 0 if the program can't be run.
[[noreturn]] void becomeProgram(char* const* words, int report) {
    setsid();
    if (fork() != 0) _exit(0);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    signal(SIGPIPE, SIG_DFL);
    // The started program must not inherit this program's output: a reader of the output would have to wait until the
    // started program ends, too. Nor must it inherit files, locks and ports, which it would keep too long.
    const int nothing = open("/dev/null", O_RDWR);
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(nothing, standard);
    const bool isReady = close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC) == 0;
    pid_t id = isReady ? getpid() : 0;
    if (write(report, &id, sizeof id) == sizeof id && isReady) {
        execvp(words[0], words);
        id = 0;
        [[maybe_unused]] const ssize_t told = write(report, &id, sizeof id);
    }
    _exit(1);
}
}  // namespace

ProcessEntry findProcess(const QString& executable, Qt::CaseSensitivity sensitivity) {
    for (const qint64 id : ownProcessIds())
        if (executableOf(id).compare(executable, sensitivity) == 0 && hasOwnSettings(id)) return entryOf(id);
    return {};
}

qint64 startProcess(const QString& program, const QStringList& arguments) {
    std::vector<QByteArray> words{QFile::encodeName(program)};
    for (const QString& argument : arguments) words.push_back(argument.toLocal8Bit());
    std::vector<char*> pointers;
    for (QByteArray& word : words) pointers.push_back(word.data());
    pointers.push_back(nullptr);

    int report[2];
    if (pipe2(report, O_CLOEXEC) != 0) return 0;
    const pid_t parent = fork();
    if (parent == 0) becomeProgram(pointers.data(), report[1]);
    close(report[1]);
    pid_t id = 0, told;
    // becomeProgram() sends the program's id, and after that a 0 if the program can't be run.
    while (parent > 0 && readWhole(report[0], &told, sizeof told)) id = told;
    close(report[0]);
    while (parent > 0 && waitpid(parent, nullptr, 0) < 0 && errno == EINTR) continue;
    return id;
}

int runProgram(const QString& program, const QStringList& arguments, const QString& folder, const ProgramLimits& limits,
               QByteArray& output) {
    constexpr int MostOutput = 16 << 20;
    LimitedProcess process(limits.largestFile);
    process.setProgram(program);
    process.setArguments(arguments);
    process.setWorkingDirectory(folder);
    process.setStandardInputFile(QProcess::nullDevice());
    process.setProcessChannelMode(QProcess::MergedChannels);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LC_ALL", "C.UTF-8");
    process.setProcessEnvironment(environment);
    process.start();

    QElapsedTimer time;
    time.start();
    while (process.state() != QProcess::NotRunning) {
        const qint64 left = limits.milliseconds - time.elapsed();
        if (left <= 0 || output.size() > MostOutput) {
            process.kill();
            process.waitForFinished();
            return NotFinished;
        }
        process.waitForReadyRead(int(left));
        output += process.readAll();
    }
    output += process.readAll();
    const bool hasFinished = process.error() != QProcess::FailedToStart && process.exitStatus() == QProcess::NormalExit;
    return hasFinished ? process.exitCode() : NotFinished;
}

bool endProcess(const ProcessEntry& process) {
    // The descriptor always means the same process. So the signal can't hit another one that has just got the same id.
    const int handle = pidfd_open(pid_t(process.id), 0);
    if (handle < 0) return errno == ESRCH;
    const bool isSame = startOf(process.id) == process.started;
    const bool ended = !isSame || pidfd_send_signal(handle, SIGKILL, nullptr, 0) == 0 || errno == ESRCH;
    close(handle);
    return ended;
}

bool awaitProcessEnd(const ProcessEntry& process, int ms) {
    const int handle = pidfd_open(pid_t(process.id), 0);
    if (handle < 0) return errno == ESRCH;
    bool hasEnded = startOf(process.id) != process.started;
    for (const QDeadlineTimer deadline(ms); !hasEnded;) {
        pollfd news{handle, POLLIN, 0};
        hasEnded = poll(&news, 1, int(deadline.remainingTime())) > 0;
        if (deadline.hasExpired()) break;
    }
    close(handle);
    return hasEnded;
}

bool readProcessMemory(qint64 id, ProcessMemory& memory) {
    const QByteArray status = readSystemFile(processFolder(id ? id : getpid()) + "status");
    const qint64 resident = kilobytesIn(status, "VmRSS:");
    const qint64 privateData = kilobytesIn(status, "RssAnon:");
    const qint64 swapped = kilobytesIn(status, "VmSwap:");
    if (resident < 0 || privateData < 0 || swapped < 0) return false;
    memory = {resident * 1024, (privateData + swapped) * 1024};
    return true;
}

QString documentsFolderOf(const QString& home) {
    const QByteArray settings = readSystemFile(home + "/.config/user-dirs.dirs");
    for (const QByteArray& line : settings.split('\n')) {
        const QByteArray label = "XDG_DOCUMENTS_DIR=\"";
        if (!line.startsWith(label)) continue;
        const QString folder = QFile::decodeName(line.mid(label.size(), line.lastIndexOf('"') - label.size()));
        return folder.startsWith("$HOME") ? home + folder.mid(5) : folder;
    }
    return home + "/Documents";
}

QString consoleUserDocumentsFolder() {
    if (geteuid() != 0) return {};
    for (const QByteArray& line : readSystemFile("/run/systemd/seats/seat0").split('\n')) {
        if (!line.startsWith("ACTIVE_UID=")) continue;
        char buffer[4096];
        passwd record{};
        passwd* found = nullptr;
        if (getpwuid_r(line.mid(11).toUInt(), &record, buffer, sizeof buffer, &found) == 0 && found)
            return documentsFolderOf(QFile::decodeName(found->pw_dir));
    }
    return {};
}
