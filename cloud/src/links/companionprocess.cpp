#include "companionprocess.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QLockFile>
#include <QStandardPaths>
#include <mutex>

#include "platform/privacy.h"

namespace {
constexpr int LongestTurnMs = 15000, EndLimitMs = 5000;

// Before a host starts or ends a companion, it waits for a lock file, but at most LongestTurnMs. Threads of one host
// first wait for this mutex, because it wakes the next thread sooner than the lock file does.
std::mutex ownTurn;

class Turn {
public:
    explicit Turn(const QString& executable) : m_lock(folder() + executable + ".lock") {
        m_lock.tryLock(LongestTurnMs);
    }

private:
    static QString folder() {
        const QString path = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/sorvelbrinta/";
        makePrivateFolder(path);
        return path;
    }
    const std::lock_guard<std::mutex> m_own{ownTurn};
    QLockFile m_lock;
};

bool endCompletely(const ProcessEntry& process) { return endProcess(process) && awaitProcessEnd(process, EndLimitMs); }
}  // namespace

bool CompanionProcess::startUnlessRunning() const {
    return start([](const ProcessEntry&) { return false; });
}

bool CompanionProcess::restart() const {
    return start([](const ProcessEntry&) { return true; });
}

bool CompanionProcess::startInPlaceOf(const ProcessEntry& silent) const {
    return start([&](const ProcessEntry& found) { return found.id == silent.id && found.started == silent.started; });
}

bool CompanionProcess::stop() const {
    const Turn turn(m_executable);
    const ProcessEntry found = running();
    return found && endCompletely(found);
}

// Starts the process unless one runs. A running one is replaced if hasToGo() says so. It must have ended before the new
// one starts, because two of them would work on the same files. If the program's file is missing, the old process
// stays.
bool CompanionProcess::start(const std::function<bool(const ProcessEntry&)>& hasToGo) const {
    const Turn turn(m_executable);
    const ProcessEntry found = running();
    if (found && !hasToGo(found)) return true;
    const QString program = QCoreApplication::applicationDirPath() + '/' + m_executable;
    if (!QFileInfo(program).isExecutable() || (found && !endCompletely(found))) return false;
    const QString documents = consoleUserDocumentsFolder();
    return startProcess(program, documents.isEmpty() ? QStringList() : QStringList(documents)) != 0;
}
