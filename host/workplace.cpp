#include "host/workplace.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QDir>
#include <QElapsedTimer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLocalSocket>

#include "account/accountmanager.h"
#include "db/clouddiskdb.h"
#include "host/terminal.h"
#include "platform/filetruth.h"

namespace {
constexpr int PatienceMs = 1000, PauseMs = 50;
constexpr int LongestEndMs = 15000;
constexpr int LongestWaitMs = 10000;    // until the other process begins to answer
constexpr int LongestAnswerMs = 30000;  // until it has answered; "stop" may wait for running transfers

QString placeFor(const char* name) { return ownFolder(DbBase::dataFolder()) + "/" + name; }

// Locks a file, so that only this process transfers for the user. The file is never closed, because the library writes
// to its databases until the very end. When the process has ended, even by a crash, the system releases the lock.
void lockPlace(const QString& account) {
    const QString path = placeFor("host.lock");
    static QFile& file = *new QFile(path);
    if (!file.open(QFile::ReadWrite)) throw Failure{Failure::BadSettings, path + " can't be written."};
    QElapsedTimer time;
    time.start();
    while (!takeForMyself(file)) {
        // If the process that has the lock doesn't answer, it is probably ending. Then wait for its end.
        const QJsonObject answer = Workplace::ask(account, {});
        if (time.elapsed() < LongestEndMs && answer.isEmpty()) continue;
        file.close();
        if (answer.contains("problem")) throw Failure{Failure::General, answer["problem"].toString()};
        throw Workplace::Taken{{Failure::General, "Another terminal is transferring files for you. " +
                                                      quotedCommand("tasks") +
                                                      " shows them; try again when that has ended."}};
    }
}

void send(QLocalSocket& socket, const QJsonObject& object) {
    socket.write(QJsonDocument(object).toJson(QJsonDocument::Compact) + '\n');
    while (socket.bytesToWrite() > 0 && socket.waitForBytesWritten(PatienceMs)) continue;
}

QJsonObject receive(QLocalSocket& socket, int patienceMs) {
    while (!socket.canReadLine() && socket.waitForReadyRead(patienceMs)) continue;
    return QJsonDocument::fromJson(socket.readLine()).object();
}

// Returns whether the process at the other end was halted with Ctrl+Z. Then it won't answer until it goes on.
bool isHalted(const QLocalSocket& socket) {
    ucred process{};
    socklen_t size = sizeof process;
    if (getsockopt(int(socket.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &process, &size) != 0) return false;
    QFile file(QStringLiteral("/proc/%1/stat").arg(process.pid));
    const QByteArray facts = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    return facts.mid(facts.lastIndexOf(')')).startsWith(") T");  // the state stands behind the program's name
}

// Returns whether the process that has sent the command still waits for the answer. If not, it has told its user that
// the command has failed, so the command must not be carried out. "until" is the latest time to begin, by a clock that
// all processes share.
bool isWaitedFor(QLocalSocket& socket, const QJsonObject& question) {
    socket.waitForReadyRead(0);  // updates the state if the other process has closed the connection
    const double now = double(QDeadlineTimer::current().deadline());
    return socket.state() == QLocalSocket::ConnectedState && now <= question["until"].toDouble(now);
}
}  // namespace

QString ownFolder(const QString& path) {
    QDir().mkpath(path);
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return path;
}

// Returns whether the user has typed a name of this account. An account can have several.
static bool isNameOf(const QString& account, const QString& typed) {
    AccountLogin::AccountData login;
    return typed == account || (AccountManager::instance()->getAccountInfo(typed, login) && login.userName == account);
}

Workplace::Workplace()
    : m_account(AccountManager::instance()->getCurrentAccount()), m_bell(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    lockPlace(m_account);
    m_server.setSocketOptions(QLocalServer::UserAccessOption);
    listen();
}

// Lets other processes connect. If that fails, their commands are refused, but the transfers go on. serve() calls this
// each time, because Qt stops listening when the process has no free file descriptor.
void Workplace::listen() {
    if (m_server.isListening()) return;
    const QString path = placeFor("host.socket");
    QLocalServer::removeServer(path);  // removes the socket of a process that was killed
    m_server.listen(path);
}

void Workplace::serve(int milliseconds, const Answer& answer) {
    listen();
    QElapsedTimer time;
    time.start();
    for (int left = milliseconds; left > 0; left = milliseconds - int(time.elapsed())) {
        pollfd signs[] = {{m_bell, POLLIN, 0}, {int(m_server.socketDescriptor()), POLLIN, 0}};
        if (poll(signs, 2, left) < 0) return;
        eventfd_t rings;
        if (signs[0].revents && eventfd_read(m_bell, &rings) == 0) return;
        if (signs[1].revents) answerOne(0, answer);
    }
}

void Workplace::wake() { eventfd_write(m_bell, 1); }

void Workplace::answerOne(int patienceMs, const Answer& answer) {
    if (!m_server.waitForNewConnection(patienceMs)) return;
    const std::unique_ptr<QLocalSocket> socket(m_server.nextPendingConnection());
    const QJsonObject question = receive(*socket, PatienceMs);
    if (!isWaitedFor(*socket, question)) return;
    if (isNameOf(m_account, question["account"].toString()))
        send(*socket, answer(question["words"].toVariant().toStringList()));
    else
        send(*socket,
             {{"problem", "Files of another account are being transferred here. Try again when that has ended."}});
    m_sinceQuestion.start();
}

void Workplace::answerWatcher(const Answer& answer) {
    constexpr int PatienceWithWatchersMs = 3 * LookEveryMs;
    if (m_sinceQuestion.isValid() && m_sinceQuestion.elapsed() < PatienceWithWatchersMs)
        answerOne(PatienceWithWatchersMs, answer);
}

QJsonObject Workplace::ask(const QString& account, const QStringList& words) {
    QLocalSocket socket;
    socket.connectToServer(placeFor("host.socket"));
    if (!socket.waitForConnected(PatienceMs)) {
        usleep(PauseMs * 1000);  // some callers ask again at once, and would keep the processor busy
        return {};
    }
    send(socket, {{"account", account},
                  {"words", QJsonArray::fromStringList(words)},
                  {"until", double(QDeadlineTimer(LongestWaitMs).deadline())}});
    const QDeadlineTimer limit(LongestWaitMs + LongestAnswerMs);
    while (!socket.canReadLine() && socket.state() == QLocalSocket::ConnectedState && !limit.hasExpired()) {
        if (isHalted(socket))
            return {{"problem",
                     "The program that transfers files for you was halted with Ctrl+Z. Type \"fg\" in its terminal."}};
        socket.waitForReadyRead(LookEveryMs);
    }
    return receive(socket, 0);
}
