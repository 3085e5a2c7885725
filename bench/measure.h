#pragma once
// Measures the time, the processor time and the memory that a program needs from its start to its end. The programs
// that a benchmark compares are called contestants. Each runs in a process of its own.
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
extern "C" {  // the header below lacks `extern "C"` in glibc 2.36
#include <sys/pidfd.h>
}

#include <QElapsedTimer>
#include <QFile>
#include <QStringList>
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <stdexcept>
#include <vector>

struct Cost {
    double seconds, processorSeconds, megabytes;  // megabytes: the most memory used at a time, without child processes
};

inline double processorSeconds(const rusage& usage) {
    const auto inSeconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return inSeconds(usage.ru_utime) + inSeconds(usage.ru_stime);
}

inline std::atomic<pid_t> measuredProcess{0};
inline std::atomic<bool> isInterrupted{false};

inline void endContestant() {
    if (measuredProcess > 0) kill(measuredProcess, SIGKILL);
}

// If the user interrupts the benchmark, this ends the contestant that runs or begins next. Then measure() throws an
// exception, so that the benchmark ends and deletes its temporary files.
inline void endCleanlyWhenInterrupted() {
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        ::signal(signal, [](int) {
            isInterrupted = true;
            endContestant();
        });
}

// What the user wants to be measured. The arguments are: [ROUNDS] [WORD...]. A number from 100 on is a word, such as the
// number of files in a line's name.
struct Wanted {
    Wanted(int count, char** arguments, int usualRounds) : rounds(usualRounds) {
        for (int i = 1; i < count; ++i) words << QString::fromLocal8Bit(arguments[i]);
        if (const int number = words.value(0).toInt(); number > 0 && number < 100) {
            rounds = number;
            words.removeFirst();
        }
    }
    // Returns whether the line with this name contains all words.
    bool has(const QString& name) const {
        return std::all_of(words.begin(), words.end(), [&](const QString& word) { return name.contains(word); });
    }
    int rounds;
    QStringList words;
};

// Makes a command from a line as one would type it. Each "%" is replaced by the next value.
inline QStringList commandOf(const char* words, const QStringList& values) {
    QStringList command = QString(words).split(' ');
    auto value = values.begin();
    for (QString& word : command)
        if (word == "%") word = *value++;
    return command;
}

// Starts a program. Its errors are shown, its other output isn't. The system kills it when this process ends.
inline pid_t startContestant(const QStringList& command) {
    std::vector<QByteArray> bytes;
    std::vector<char*> words;
    for (const QString& word : command) bytes.push_back(word.toLocal8Bit());
    for (QByteArray& word : bytes) words.push_back(word.data());
    words.push_back(nullptr);
    const pid_t child = fork();
    if (child != 0) return child;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, STDOUT_FILENO);
    execvp(words[0], words.data());
    _exit(127);
}

// Returns how much memory the process has had at its peak, or 0 if it has ended.
inline double peakMegabytes(pid_t process) {
    QFile status(QString("/proc/%1/status").arg(process));
    if (!status.open(QIODevice::ReadOnly)) return 0;
    const QByteArray text = status.readAll();
    const int peak = text.indexOf("VmHWM:");
    return peak < 0 ? 0 : std::atof(text.constData() + peak + 6) / 1024;
}

inline Cost measure(const QStringList& command) {
    QElapsedTimer clock;
    clock.start();
    const pid_t child = startContestant(command);
    int status = 0;
    rusage usage{};
    measuredProcess = child;
    if (isInterrupted) endContestant();
    // `usage` also has a figure for the most memory used. But the contestant begins as a copy of this process, whose
    // memory may be larger. So the contestant's own figure is read again and again while it runs.
    constexpr int LookEveryMs = 10;
    double megabytes = 0;
    pollfd end{pidfd_open(child, 0), POLLIN, 0};
    while (end.fd >= 0 && poll(&end, 1, LookEveryMs) == 0)
        if (const double peak = peakMegabytes(child); peak > 0) megabytes = peak;
    close(end.fd);
    wait4(child, &status, 0, &usage);
    measuredProcess = 0;
    const double seconds = double(clock.nsecsElapsed()) / 1e9;
    if (status != 0)
        throw std::runtime_error(command.mid(0, 20).join(' ').toStdString() + ": failed with " +
                                 std::to_string(status));
    return {seconds, processorSeconds(usage), megabytes};
}

inline Cost median(std::vector<Cost> costs) {
    const auto middle = [&](double Cost::*member) {
        std::sort(costs.begin(), costs.end(), [=](const Cost& a, const Cost& b) { return a.*member < b.*member; });
        return costs[costs.size() / 2].*member;
    };
    return {middle(&Cost::seconds), middle(&Cost::processorSeconds), middle(&Cost::megabytes)};
}

inline void printRatio(const std::string& name, const Cost& own, const Cost& other) {
    std::printf("   | %s: time %.2f cpu %.2f", name.c_str(), own.seconds / other.seconds,
                own.processorSeconds / other.processorSeconds);
}
