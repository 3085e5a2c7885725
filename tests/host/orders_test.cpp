// Ctrl+C, and commands of other terminals, while the program transfers files.
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <QJsonArray>
#include <QJsonObject>
#include <future>

#include "hosttest.h"

namespace {

struct HostOrders : HostAtWork, testing::WithParamInterface<const char*> {
    Drive drive() {
        if (space == "mount") return service.mounted();
        if (space == "safe") return service.safeBox();
        return space.startsWith("family") ? service.family("Miller") : service.drive();
    }
    QStringList call(const QStringList& arguments) const { return QStringList{"--space", space} + arguments; }
    Outcome host(const QStringList& arguments) { return run(arguments, config); }

    static QElapsedTimer started() {
        QElapsedTimer time;
        time.start();
        return time;
    }

    const QString space = GetParam();
};

}  // namespace

struct HostInterrupted : HostOrders {
    // Runs "put", and ends it by the signal while the service answers that a file has arrived completely.
    Outcome putAndEnd(const QString& name, int signal) {
        const bool isOfParts = space != "classic" && !space.startsWith("family");
        QProcess process;
        service.after({isOfParts ? "omplete" : "/upload/"}, [&] {
            kill(pid_t(process.processId()), signal);
            QThread::msleep(300);  // so the program notices the signal before it gets the answer
        });
        start(process, call({"put", name}), config);
        return finish(process);
    }
};

// After Ctrl+C, the program must say if all files had arrived. Otherwise the user would repeat the command and have the
// files twice.
TEST_P(HostInterrupted, HearsWhatHasArrivedAndPutsTheRestAgain) {
    drive();
    for (const int signal : {SIGINT, SIGKILL}) {
        const QString name = QString::number(signal);
        for (int i = 0; i < 3; ++i) write(QString("tree/%1/%2").arg(name).arg(i), name.toUtf8() + char('a' + i));
        const Outcome first = putAndEnd("tree/" + name, signal);
        EXPECT_EQ(first.code, signal == SIGINT ? int(Failure::Interrupted) : -SIGKILL) << first.problems.toStdString();
        if (first.problems.contains("all had arrived")) continue;
        const Outcome second = host(call({"put", "tree/" + name}));
        EXPECT_EQ(second.code, 0) << second.problems.toStdString();
    }
    EXPECT_EQ(drive().tree(), localTree(path("tree")));
}
INSTANTIATE_TEST_SUITE_P(Every, HostInterrupted,
                         testing::Values("personal", "safe", "family:Miller", "mount", "classic"));

struct HostSearching : HostOrders {
    // Starts a download. The service doesn't answer a request about one of the folders until release().
    void getSlowly(const QStringList& names = {"a"}) {
        for (int i = 0; i < 3; ++i) drive().put(QString("a/%1/%1").arg(i), noise(1000, quint32(i)));
        QDir().mkpath(path("back"));
        service.before({space == "mount" ? "/file/list" : "ICatalog", {}, 3, 1}, [this] {
            isAsked.set_value();
            mayAnswer.get_future().wait();
        });
        start(process, call(QStringList("get") + names + QStringList("back")), config);
        isAsked.get_future().wait();
    }
    void release() { mayAnswer.set_value(); }

    std::promise<void> isAsked, mayAnswer;
    QProcess process;
};

TEST_P(HostSearching, APauseAlsoPausesWhatIsFoundLater) {
    getSlowly();
    const Outcome paused = host({"pause"});
    EXPECT_EQ(paused.code, 0) << paused.problems.toStdString();
    EXPECT_TRUE(paused.output.contains("looking for more")) << paused.output.toStdString();
    release();
    QString said;
    for (QElapsedTimer time = started(); said.count("paused") < 3 && time.elapsed() < 60000;)
        said = host({"tasks"}).output;
    EXPECT_EQ(said.count("paused"), 3) << said.toStdString();
    EXPECT_EQ(service.requests("/download/"), 0);
    EXPECT_EQ(host({"start"}).code, 0);
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_EQ(localTree(path("back")), drive().tree());
}

TEST_P(HostSearching, APauseAlsoPausesWhatIsRequestedAgain) {
    drive().put("a/film", noise(20_MiB));
    QDir().mkpath(path("back"));
    QProcess killed;
    stallAfter(5_MiB, killed, call({"get", "a", "back"}));
    killed.kill();
    finish(killed);
    service.clearFaults();
    const int ofKilled = service.requests("/download/");
    service.slow(1_MiB);
    getSlowly();
    // On the mounted drive, the download of the film goes on at once, with one more request. Wait until the service has
    // counted it.
    const int expected = ofKilled + (space == "mount" ? 1 : 0);
    for (QElapsedTimer time = started(); service.requests("/download/") < expected && time.elapsed() < 60000;)
        QThread::msleep(2);
    EXPECT_EQ(host({"pause"}).code, 0);
    const int before = service.requests("/download/");
    EXPECT_EQ(before, expected);
    service.clearFaults();
    release();
    QString said = "looking for more";
    for (QElapsedTimer time = started(); said.contains("looking for more") && time.elapsed() < 60000;)
        said = host({"tasks"}).output;
    EXPECT_TRUE(said.contains("paused")) << said.toStdString();
    EXPECT_EQ(service.requests("/download/"), before);
    EXPECT_EQ(host({"start"}).code, 0);
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_EQ(localTree(path("back")), drive().tree());
}

// Files that the library hasn't found before Ctrl+C are in none of its lists. "tasks" must not succeed without them.
TEST_P(HostSearching, AfterControlCNothingIsMissedUnheard) {
    drive().put("b/film", "text");
    getSlowly({"a", "b"});
    ASSERT_EQ(kill(pid_t(process.processId()), SIGINT), 0);
    EXPECT_EQ(finish(process).code, Failure::Interrupted);
    release();
    const Outcome left = host({"tasks"});
    EXPECT_EQ(left.code == 0, localTree(path("back")) == drive().tree()) << left.output.toStdString();
    EXPECT_EQ(host(call({"get", "a", "b", "back"})).code, 0);
    EXPECT_EQ(host({"tasks"}).code, 0);
}

TEST_P(HostSearching, AStopEndsIt) {
    getSlowly();
    const Outcome stopped = host({"stop"});
    EXPECT_EQ(stopped.code, 0) << stopped.problems.toStdString();
    release();
    EXPECT_EQ(finish(process).code, Failure::General);
    EXPECT_EQ(service.requests("/download/"), 0);
    const Outcome left = host({"tasks"});
    EXPECT_EQ(left.code, Failure::General);
    EXPECT_EQ(left.output.count("stopped     a  ("), 1) << left.output.toStdString();
    drive().put("other/a/film", "text");
    EXPECT_EQ(host(call({"get", "other/a", "back"})).code, 0);
    EXPECT_EQ(host({"tasks"}).code, Failure::General) << "only its namesake has come";
    EXPECT_EQ(host(call({"get", "a", "back"})).code, 0);
    EXPECT_EQ(host({"tasks"}).code, 0);
}

INSTANTIATE_TEST_SUITE_P(Every, HostSearching, testing::Values("mount", "classic"));

struct HostAsked : HostAtWork {
    // Sends a question as another terminal does. Returns the connection, on which the answer will come.
    int ask(const QJsonObject& question) const {
        const int connection = socket(AF_UNIX, SOCK_STREAM, 0);
        sockaddr_un place{AF_UNIX, {}};
        qstrncpy(place.sun_path, path("cloud-host/host.socket").toLocal8Bit(), sizeof place.sun_path);
        EXPECT_EQ(connect(connection, reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
        const QByteArray line = QJsonDocument(question).toJson(QJsonDocument::Compact) + '\n';
        EXPECT_EQ(send(connection, line.constData(), size_t(line.size()), 0), line.size());
        return connection;
    }
};

// When a terminal stops waiting for an answer, it says that the command has failed. So the command must have no effect.
TEST_F(HostAsked, ACommandWhoseSenderHasGivenUpChangesNothing) {
    write("film", noise(20_MiB));
    QProcess process;
    stallAfter(5_MiB, process, {"put", "film"});
    ASSERT_EQ(kill(pid_t(process.processId()), SIGSTOP), 0);
    const QJsonObject question{{"account", Cloud::Account}, {"words", QJsonArray{"pause"}}};
    close(ask(question));
    QJsonObject late = question;
    late["until"] = 1;  // the latest time to begin, in ms since this machine started: long over
    const int waiting = ask(late);
    ASSERT_EQ(kill(pid_t(process.processId()), SIGCONT), 0);
    const Outcome list = run({"tasks"}, config);
    close(waiting);
    ASSERT_TRUE(list.output.contains("uploading")) << list.output.toStdString();
    service.clearFaults();
    service.dropConnections();
    EXPECT_EQ(finish(process).code, 0);
}

TEST_F(HostAsked, AHaltedProgramIsReportedAtOnceAndFinishesLater) {
    write("film", noise(20_MiB));
    QProcess process;
    stallAfter(5_MiB, process, {"put", "film"});
    ASSERT_EQ(kill(pid_t(process.processId()), SIGSTOP), 0);
    for (const QStringList& command : {QStringList{"tasks"}, {"stop"}, {"clear"}, {"put", "film"}}) {
        const Outcome outcome = run(command, config);
        EXPECT_EQ(outcome.code, Failure::General);
        EXPECT_TRUE(outcome.problems.contains("\"fg\"")) << outcome.problems.toStdString();
    }
    ASSERT_EQ(kill(pid_t(process.processId()), SIGCONT), 0);
    service.clearFaults();
    service.dropConnections();
    EXPECT_EQ(finish(process).code, 0);
    EXPECT_EQ(service.tree().size(), 1u);
}

// The command often comes before the library has begun with the request.
TEST_F(HostAsked, AStopInTheFirstMomentCounts) {
    write("tree/note", "text");
    for (int round = 0; round < 5; ++round) {
        QFile::remove(path("cloud-host/host.socket"));
        QProcess process;
        start(process, {"--space", "classic", "put", "tree"}, config);
        while (!QFile::exists(path("cloud-host/host.socket")) && process.state() == QProcess::Running)
            process.waitForFinished(1);
        const int stop = ask({{"account", Cloud::Account}, {"words", QJsonArray{"stop"}}, {"until", 1e15}});
        EXPECT_EQ(finish(process).code, Failure::General);
        close(stop);
        EXPECT_FALSE(service.drive().has("tree/note"));
    }
}

// The command "pause" finds no process that transfers files, so it logs in to pause the tasks itself. During this login
// another process begins a transfer. This must be paused, too.
TEST_F(HostAsked, ATransferThatBeginsDuringTheLoginOfACommandObeysIt) {
    write("film", noise(20_MiB));
    std::promise<void> isLoggingIn, mayGoOn;
    service.before({"ogin"}, [&] {
        isLoggingIn.set_value();
        mayGoOn.get_future().wait();
    });
    QProcess order, process;
    start(order, {"pause"}, config);
    isLoggingIn.get_future().wait();
    stallAfter(5_MiB, process, {"put", "film"});
    mayGoOn.set_value();
    const Outcome paused = finish(order);
    EXPECT_EQ(paused.code, 0) << paused.problems.toStdString();
    EXPECT_TRUE(paused.output.contains("paused")) << paused.output.toStdString();
    service.clearFaults();
    EXPECT_EQ(run({"start"}, config).code, 0);
    EXPECT_EQ(finish(process).code, 0);
}

// In the classic tree, a file leaves the list of uploads when it has arrived.
TEST_F(HostAsked, TheProgressOfClassicUploadsIncludesFinishedFiles) {
    for (int i = 0; i < 3; ++i) write(QString("tree/%1").arg(i), noise(100'000, quint32(i)));
    std::promise<void> mayAnswer;
    const std::shared_future<void> answer = mayAnswer.get_future();
    service.before({"IUploadAndDownload", {}, 2, 2}, [answer] { answer.wait(); });
    QProcess process;
    start(process, {"--space", "classic", "put", "tree"}, config);
    QElapsedTimer time;
    time.start();
    while (service.requests("/upload/") == 0 && time.elapsed() < 60000) QThread::msleep(2);
    QString said;
    while (!said.contains("all uploads: 33%") && time.elapsed() < 60000) said = run({"tasks"}, config).output;
    EXPECT_TRUE(said.contains("all uploads: 33%")) << said.toStdString();
    mayAnswer.set_value();
    EXPECT_EQ(finish(process).code, 0);
}
