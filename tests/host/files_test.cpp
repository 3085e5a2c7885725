// Transfers of files and folders by cloud-host, with the service that is included.
#include <signal.h>

#include <QDeadlineTimer>
#include <QThread>
#include <fstream>
#include <future>

#include "hosttest.h"
#include "tests/base/testkit.h"

namespace {

struct HostFiles : HostAtWork {
    Outcome host(const QStringList& arguments) { return run(arguments, config); }
    void succeed(const QStringList& arguments, const QString& said = {}) {
        const Outcome outcome = host(arguments);
        EXPECT_EQ(outcome.code, 0) << arguments.join(' ').toStdString() << '\n' << outcome.problems.toStdString();
        EXPECT_TRUE(outcome.output.contains(said)) << outcome.output.toStdString();
    }
    Outcome interruptAfter(qint64 bytes, const QStringList& arguments) {
        QProcess process;
        stallAfter(bytes, process, arguments);
        EXPECT_EQ(kill(pid_t(process.processId()), SIGINT), 0);
        return finish(process);
    }

    // The service vanishes at the given request, and comes back when the user was told.
    void succeedAcrossOutage(const QStringList& arguments, const Requests& at) {
        service.before(at, [this] { service.cutAfter(0, {"/", {}, 1, Requests::Always}); });
        QProcess process;
        start(process, arguments, config);
        awaitOutage(process);
        service.clearFaults();
        const Outcome outcome = finish(process);
        EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    }

    // Begins this "put" over a slow line, and waits until the list shows its upload.
    bool beginSlowly(QProcess& process, const QStringList& put) {
        service.slow(100 << 10);
        start(process, put, config);
        return awaitInList("uploading");
    }

    // Waits until the command "tasks" in another terminal prints `said`.
    bool awaitInList(const QString& said) {
        for (int tries = 0; tries < 1200; ++tries) {
            if (host({"tasks"}).output.contains(said)) return true;
            QThread::msleep(50);
        }
        ADD_FAILURE() << said.toStdString() << " isn't in:\n" << host({"tasks"}).output.toStdString();
        return false;
    }
};

}  // namespace

TEST_F(HostFiles, AFolderIsUploadedAndComesBack) {
    // So many files that the service lists their folder in more than one page.
    for (int i = 0; i < 120; ++i) write(QString("tree/many/%1").arg(i), noise(i * 50, quint32(i)));
    write("tree/Überfahrt & 照片/film.mp4", noise(12 << 20, 7));
    write("tree/empty", {});
    QDir().mkpath(path("tree/nothing in it"));
    QDir().mkpath(path("back"));
    const FileTree tree = localTree(path("tree"));

    succeed({"put", "tree"});
    succeed({"get", "tree", "back"});
    EXPECT_EQ(localTree(path("back/tree")), tree);
    EXPECT_EQ(service.tree().size(), tree.size() + 1);

    // Files that exist in the cloud or on this machine aren't replaced: a new one gets a number.
    write("tree/many/3", "changed");
    succeed({"put", "tree/many/3", "/tree/many"});
    EXPECT_EQ(service.tree().size(), tree.size() + 2);
    succeed({"get", "tree/many", "back/tree"});
    EXPECT_EQ(localTree(path("back/tree/many (1)")).size(), 121u);

    succeed({"tasks"}, "uploaded");
    succeed({"clear"}, "no transfers");
}

TEST_F(HostFiles, AnInterruptedUploadGoesOn) {
    // The file has more parts than the service gives addresses for at once. All parts differ, so a mix-up is noticed.
    constexpr qint64 size = 520_MiB;
    QFile film(write("film", {}));
    ASSERT_TRUE(film.open(QIODevice::WriteOnly) && film.resize(size));
    for (qint64 at = 0; at < size; at += 1_MiB) {
        film.seek(at);
        film.write(QByteArray::number(at));
    }
    film.close();

    const Outcome interrupted = interruptAfter(300_MiB, {"put", "film"});
    EXPECT_EQ(interrupted.code, Failure::Interrupted);
    EXPECT_EQ(interrupted.problems.toStdString(), "Interrupted. \"./run host tasks\" goes on from here.\n");
    service.clearFaults();
    succeed({"clear"}, "film");  // "clear" keeps unfinished transfers in the list
    service.forgetRequests();
    succeed({"put", "film"}, "uploaded");
    EXPECT_LT(service.requests("/upload/"), 90);
    EXPECT_EQ(service.tree()["film"], localTree(home.path())["film"]);
}

TEST_F(HostFiles, AFolderThatIsPutAgainBringsWhatHasArrivedSince) {
    QDir(home.path()).mkdir("a");
    write("a/film", noise(40_MiB, 1));
    EXPECT_EQ(interruptAfter(10_MiB, {"put", "a"}).code, Failure::Interrupted);
    service.clearFaults();
    write("a/new", "new");
    succeed({"put", "a"}, "uploaded");
    const FileTree here = localTree(path("a"));
    EXPECT_EQ(service.tree().size(), 3u);
    for (const char* name : {"film", "new"}) EXPECT_EQ(service.tree()[std::string("a/") + name], here.at(name)) << name;
}

// The user saves the file again within the same second and with the same length. The parts that were uploaded before
// must not become parts of the new file.
TEST_F(HostFiles, AnUploadGoesOnOnlyWithTheSameFile) {
    const QString film = write("film", noise(60_MiB));
    const qint64 before = QFileInfo(film).lastModified().toMSecsSinceEpoch();
    EXPECT_EQ(interruptAfter(40_MiB, {"put", "film"}).code, Failure::Interrupted);
    service.clearFaults();
    QFile file(film);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite | QIODevice::Unbuffered) && file.write("changed") == 7);
    const qint64 other = before / 1000 * 1000 + (before + 500) % 1000;
    ASSERT_TRUE(file.setFileTime(QDateTime::fromMSecsSinceEpoch(other), QFileDevice::FileModificationTime));
    file.close();
    succeed({"put", "film"});
    EXPECT_EQ(service.tree()["film"], localTree(home.path())["film"]);
}

TEST_F(HostFiles, AnInterruptedDownloadGoesOnAndKeepsTheOldFile) {
    service.put("film", "the old one");
    QDir(home.path()).mkdir("here");
    succeed({"get", "film", "here"}, "downloaded");
    service.put("film", 200_MiB);
    EXPECT_EQ(interruptAfter(100_MiB, {"get", "film", "here"}).code, Failure::Interrupted);
    EXPECT_EQ(localTree(path("here"))["film"].substr(0, 3), "11 ");

    service.clearFaults();
    succeed({"get", "film", "here"}, "replaced");
    EXPECT_EQ(localTree(path("here")), service.tree());
}

TEST_F(HostFiles, NohupKeepsATransferFromEndingWithTheTerminal) {
    service.put("film", 20_MiB);
    QDir().mkpath(path("here"));
    const auto before = signal(SIGHUP, SIG_IGN);  // nohup does the same before it starts a program
    QProcess process;
    stallAfter(10_MiB, process, {"get", "film", "here"});
    signal(SIGHUP, before);
    EXPECT_EQ(kill(pid_t(process.processId()), SIGHUP), 0);
    service.clearFaults();
    service.dropConnections();
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_EQ(localTree(path("here")), service.tree());
}

TEST_F(HostFiles, ABusyServiceIsAskedAgain) {
    write("tree/film", noise(6 << 20, 7));
    QDir().mkpath(path("here"));
    for (const QStringList& arguments : {QStringList{"put", "tree"}, QStringList{"get", "tree", "here"}}) {
        service.fail(503, {});
        succeed(arguments);
    }
    EXPECT_EQ(localTree(path("here")), service.tree());
}

TEST_F(HostFiles, AnotherFileOfThatNameLeavesNothingOfAnInterruptedDownload) {
    service.put("film", 80_MiB, 1);
    QDir().mkpath(path("here"));
    EXPECT_EQ(interruptAfter(40_MiB, {"get", "film", "here"}).code, Failure::Interrupted);
    service.clearFaults();
    service.drive().remove("film");
    service.put("film", 80_MiB, 2);
    succeed({"get", "film", "here"});
    succeed({"stop"});  // stops the first download, whose file is gone in the cloud
    EXPECT_EQ(localTree(path("here")), service.tree());
}

// The file is so large that the library doesn't read it again at the end to check it. So it must notice earlier that
// the file has changed at the service.
TEST_F(HostFiles, BytesOfTwoVersionsNeverMakeAFile) {
    service.put("film", 120_MiB, 1);
    QDir().mkpath(path("here"));
    QProcess process;
    stallAfter(60_MiB, process, {"get", "film", "here"});
    service.put("film", 120_MiB, 2);
    service.expireAddresses();
    service.clearFaults();
    service.dropConnections();
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_EQ(localTree(path("here")), service.tree());
}

TEST_F(HostFiles, NamesFromTheServiceStayInTheirFolder) {
    service.put("tree/a", QByteArray("out"));
    service.drive().misname("tree/a", "../escaped");
    service.put("tree/n", QByteArray("first"));
    service.drive().misname("tree/n", "notes/1");
    service.put("tree/notes／1", QByteArray("second"));  // on this machine both files would have this name
    service.put("tree/z", QByteArray("last"));
    QDir().mkpath(path("here"));
    succeed({"get", "tree", "here"});
    const FileTree here = localTree(path("here"));
    EXPECT_EQ(here.size(), 5u) << "the folder and four files in it";
    EXPECT_EQ(here.count("tree/z") + here.count("tree/notes／1") + here.count("tree/notes／1 (1)"), 3u);
}

TEST_F(HostFiles, AFileWhoseNameNobodyCanReadIsNotPassedOver) {
    service.family("Home");
    write("tree/a", "1");
    const std::string readable = QFile::encodeName(path("tree/z")).toStdString(), unreadable = readable + '\xFF';
    std::ofstream(unreadable) << "2";
    for (const char* space : {"personal", "family:Home", "mount", "classic"}) {
        SCOPED_TRACE(space);
        for (int i = 0; i < 2; ++i) {
            const Outcome outcome = host({"--space", space, "put", "tree"});
            EXPECT_EQ(outcome.code, Failure::General);
            EXPECT_TRUE(outcome.problems.contains(QRegularExpression("z.+: The name isn't valid")))
                << outcome.problems.toStdString();
        }
        succeed({"--space", space, "ls", "tree"}, "a");
        const QString alone = host({"--space", space, "put", QFile::decodeName(unreadable.c_str())}).problems;
        EXPECT_TRUE(alone.contains("The name isn't valid")) << alone.toStdString();
        std::rename(unreadable.c_str(), readable.c_str());  // not by QFile: the old name isn't UTF-8
        succeed({"--space", space, "put", "tree"}, "uploaded");
        succeed({"--space", space, "ls", "tree"}, "z");
        std::rename(readable.c_str(), unreadable.c_str());
        succeed({"clear"}, "no transfers");
    }
    std::remove(unreadable.c_str());
}

TEST_F(HostFiles, AnotherTerminalPausesAndStarts) {
    write("film", noise(60_MiB));
    QProcess process;
    ASSERT_TRUE(beginSlowly(process, {"put", "film"}));
    EXPECT_EQ(host({"put", "service.json"}).code, Failure::General) << "one process at a time";
    EXPECT_EQ(host({"pause", "another"}).code, Failure::General);
    succeed({"pause", "film"}, "film");
    ASSERT_TRUE(awaitInList("paused"));
    succeed({"clear"}, "film");  // "clear" keeps unfinished transfers in the list
    for (const char* verb : {"tasks", "start", "stop"}) {
        const Outcome refused = host({"--account", "13900005678", verb});
        EXPECT_EQ(refused.code, Failure::General) << verb;
        EXPECT_TRUE(refused.output.isEmpty() && refused.problems.contains("another account")) << verb;
    }
    EXPECT_EQ(process.state(), QProcess::Running);
    EXPECT_TRUE(service.tree().empty());
    service.clearFaults();
    succeed({"start"}, "film");
    EXPECT_EQ(finish(process).code, 0);
    EXPECT_EQ(service.tree()["film"], localTree(home.path())["film"]);
}

TEST_F(HostFiles, ControlCAfterAPauseNamesTheCommandThatGoesOn) {
    write("film", noise(20_MiB));
    QProcess process;
    ASSERT_TRUE(beginSlowly(process, {"put", "film"}));
    succeed({"pause"});
    kill(pid_t(process.processId()), SIGINT);
    EXPECT_EQ(finish(process).problems.toStdString(), "Interrupted. \"./run host start\" goes on from here.\n");
    service.clearFaults();
    succeed({"start"}, "uploaded");
}

TEST_F(HostFiles, TheUserLearnsThatTooFewFilesMayBeOpen) {
    write("note", "text");
    QProcess shell;
    shell.setProcessEnvironment(environment(config, Cloud::Password));
    shell.setWorkingDirectory(home.path());
    shell.setReadChannel(QProcess::StandardError);
    shell.start("sh", {"-c", "ulimit -n 40; exec \"$CLOUD_HOST\" --space classic put note"});
    QByteArray said;
    while (!said.contains("ulimit -n") && shell.waitForReadyRead(120000)) said += shell.readAll();
    EXPECT_TRUE(said.contains("ulimit -n")) << said.toStdString();
    shell.kill();
    shell.waitForFinished();
}

// Some daemons start programs like this. No file or connection may get such a number, as messages would land in it.
TEST_F(HostFiles, ClosedStandardDescriptorsStayUnused) {
    write("film", noise(1_MiB));
    service.slow(1000, {"/upload/"});
    QProcess shell;
    shell.setProcessEnvironment(environment(config, Cloud::Password));
    shell.setWorkingDirectory(home.path());
    shell.start("sh", {"-c", "exec \"$CLOUD_HOST\" put film <&- >&- 2>&-"});
    EXPECT_TRUE(eventually([this] { return service.requests("/file/create") > 0; }));
    for (const char* number : {"0", "1", "2"})
        EXPECT_EQ(QFile::symLinkTarget(QString("/proc/%1/fd/%2").arg(shell.processId()).arg(number)), "/dev/null");
    shell.kill();
    shell.waitForFinished();
}

// "tasks" may only succeed if all files have arrived, so that "cloud-host tasks && rm -r source" is safe.
TEST_F(HostFiles, WhatHasNotArrivedIsNoSuccess) {
    write("2", noise(60_MiB, 2));
    write("1", noise(60_MiB, 1));
    QProcess process;
    ASSERT_TRUE(
        beginSlowly(process, {"put", "2", "1", "/"}));  // file "2" gets the task number 1, and file "1" the number 2
    EXPECT_EQ(host({"tasks"}).code, Failure::General) << "they are on their way";
    const QString left = host({"stop", "1"}).output;
    EXPECT_TRUE(left.contains("%  ") && left.contains(" 1  (")) << left.toStdString();
    EXPECT_TRUE(left.contains("stopped     2  (")) << left.toStdString();
    service.clearFaults();
    service.dropConnections();
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, Failure::General) << "one was stopped";
    EXPECT_EQ(service.tree().size(), 1u);
    EXPECT_EQ(service.tree()["1"], localTree(home.path())["1"]);
    EXPECT_EQ(host({"tasks"}).code, Failure::General);
    succeed({"clear"});
    succeed({"tasks"});

    service.refuse("01000001", {"/file/create", {}, 1, Requests::Always});
    for (const QStringList& arguments : {QStringList{"put", "2"}, QStringList{"start"}, QStringList{"tasks"}})
        EXPECT_EQ(host(arguments).code, Failure::General) << arguments[0].toStdString();
    service.clearFaults();
    succeed({"start", "all"}, "uploaded");
    succeed({"tasks"});
}

TEST_F(HostFiles, WhatHasFailedOnTheMountedDriveStartsAgainOrIsCleared) {
    write("a", "text");
    service.refuse("01000001", {"/file/create", {}, 1, Requests::Always});
    for (const QStringList& arguments : {QStringList{"--space", "mount", "put", "a"}, QStringList{"start"}})
        EXPECT_EQ(host(arguments).code, Failure::General) << arguments[0].toStdString();
    service.clearFaults();
    succeed({"start"}, "uploaded");
    EXPECT_EQ(service.mounted().read("a"), "text");
    service.refuse("01000001", {"/file/create", {}, 1, Requests::Always});
    write("b", "text");
    EXPECT_EQ(host({"--space", "mount", "put", "b"}).code, Failure::General);
    succeed({"clear"});
    succeed({"tasks"}, "no transfers");

    QDir().mkpath(path("here"));
    service.before({"/download/"}, [&] { service.mounted().remove("a"); });
    EXPECT_EQ(host({"--space", "mount", "get", "a", "here"}).code, Failure::General);
    EXPECT_EQ(localTree(path("here")).size(), 1u) << "what has come of it";
    succeed({"clear"});
    EXPECT_TRUE(localTree(path("here")).empty());

    service.clearFaults();
    service.refuse("01000001", {"reate", {}, 2, Requests::Always});  // the first request makes the folder
    for (int i = 0; i < 30; ++i) write(QString("gone/%1").arg(i), "text");
    EXPECT_EQ(host({"--space", "mount", "put", "gone"}).code, Failure::General);
    service.clearFaults();
    QDir(path("gone")).removeRecursively();
    const QStringList other{"--space", "mount", "put", "a"};
    const QString problems = host(other).problems;
    EXPECT_TRUE(problems.contains("gone: 1: It isn't here any more")) << problems.toStdString();
    EXPECT_EQ(host(other).problems.toStdString(), "") << "the user knows that already";
}

TEST_F(HostFiles, WhoHasGivenADiskUpLearnsHowToUseItsFolder) {
    service.put("a", "text");
    QDir().mkpath(path("disk"));
    write("cloud-host/settings.json", "{\"DownloadDisks\": [\"" + path("disk").toUtf8() + "\"]}");
    const Outcome outcome = host({"get", "a", "disk"});
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_TRUE(outcome.problems.contains("put a file into it")) << outcome.problems.toStdString();
    write("disk/mine", "text");
    succeed({"get", "a", "disk"}, "downloaded");
    EXPECT_EQ(localTree(path("disk")).size(), 2u);
}

// Only the database knows which transfers are unfinished. If it is damaged, "tasks" must fail.
TEST_F(HostFiles, ADamagedListIsNoSuccess) {
    write("film", noise(20_MiB));
    EXPECT_EQ(interruptAfter(5_MiB, {"put", "film"}).code, Failure::Interrupted);
    service.clearFaults();
    const auto damage = [this](int from) {  // with a damaged first page (from 0) nothing in the database can be read
        QFile list(path("cloud-host/clouddb.db"));
        EXPECT_TRUE(list.open(QIODevice::ReadWrite) && list.seek(from) && list.write(noise(9000)) == 9000);
    };
    damage(9000);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(host({"tasks"}).code, Failure::General);
    succeed({"put", "film"}, "uploaded");
    succeed({"clear"});
    succeed({"tasks"});
    damage(0);
    const QString before = write("cloud-host/clouddb.db.damaged-1", {});
    for (const char* verb : {"tasks", "pause", "start", "stop", "clear"})
        EXPECT_EQ(host({verb}).code, Failure::General) << verb;
    EXPECT_TRUE(QFile::exists(before)) << "\"clear\" can't be sure of a list that nobody can read";
}

// The file is gone, so its transfer fails at once. "start" must fail, too, even if it never saw the transfer run.
TEST_F(HostFiles, AStartThatBringsNothingIsNoSuccess) {
    for (const char* space : {"personal", "mount", "classic"}) {
        SCOPED_TRACE(space);
        write("tree/film", noise(20_MiB));
        EXPECT_EQ(interruptAfter(5_MiB, {"--space", space, "put", "tree"}).code, Failure::Interrupted);
        service.clearFaults();
        QFile::remove(path("tree/film"));
        for (int i = 0; i < 3; ++i) EXPECT_EQ(host({"start"}).code, Failure::General);
        host({"stop"});
    }
}

// The service refuses the names " " and "a:b".
TEST_F(HostFiles, WhatCanGoArrivesAndTheRestStaysInTheListUntilItIsCleared) {
    write("tree/ ", "text");
    write("tree/good", "text");
    write("whole/good", "text");
    write("refused/a:b", "text");
    for (const QString space : {"personal", "mount", "classic"}) {
        SCOPED_TRACE(space.toStdString());
        const QString target = "/" + space;
        EXPECT_TRUE(host({"--space", space, "put", "refused"}).problems.contains("Rename these files"));
        succeed({"--space", space, "mkdir", target});
        const Outcome outcome = host({"--space", space, "put", "whole", "tree", target});
        EXPECT_EQ(outcome.code, Failure::General);
        EXPECT_EQ(outcome.problems.contains("get it twice"), space != "classic")
            << "the same command would upload \"whole\" once more: " << outcome.problems.toStdString();
        succeed({"--space", space, "ls", target + "/tree"}, "good");
        const Outcome left = host({"tasks"});
        EXPECT_EQ(left.code, Failure::General);
        EXPECT_TRUE(left.output.contains("failed")) << left.output.toStdString();
        succeed({"clear"});
        succeed({"tasks"}, "no transfers");
    }
}

// The folder is also in the library's list of finished tasks. But "tasks" must not show it as uploaded.
TEST_F(HostFiles, ManyRefusedNamesAreAllInTheList) {
    constexpr int Names = 12;  // "put" itself prints only the first ten failed files of a folder
    write("tree/good", "text");
    for (int i = 0; i < Names; ++i) write(QString("tree/bad: %1").arg(i), "text");
    const Outcome outcome = host({"put", "tree"});
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_FALSE(outcome.problems.contains("notice: ")) << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.problems.endsWith("Rename these files, then run the same command again.\n"));
    const Outcome tasks = host({"tasks"});
    EXPECT_TRUE(tasks.problems.contains("Rename") && !tasks.problems.contains("start")) << tasks.problems.toStdString();
    const QString list = tasks.output;
    EXPECT_EQ(list.count("tree: bad: "), Names) << list.toStdString();
    EXPECT_FALSE(list.contains("uploaded ")) << list.toStdString();
}

// Nobody knows whether the files are still in the cloud, so the user must not get the impression that they can remove
// the local ones.
TEST_F(HostFiles, AFolderThatIsPutAgainHasNotArrivedWhenTheCloudCannotBeLookedInto) {
    write("tree/good", "text");
    write("tree/ ", "text");
    EXPECT_EQ(host({"put", "tree"}).code, Failure::General);
    QFile::remove(path("tree/ "));
    service.fail(503, {"/file/list", {}, 1, Requests::Always});  // only listings fail, so the command soon gives up
    const Outcome outcome = host({"put", "tree"});
    EXPECT_NE(outcome.code, 0);
    EXPECT_TRUE(outcome.problems.contains("isn't sure")) << outcome.problems.toStdString();
}

// On a line that is cut now and then, answers get lost. If the command failed then, the user would type it again and
// get a second copy.
TEST_F(HostFiles, AFolderThatIsPutAgainHasArrivedAlthoughAnAnswerGetsLost) {
    write("tree/good", "text");
    write("tree/ ", "text");
    EXPECT_EQ(host({"put", "tree"}).code, Failure::General);
    QFile::remove(path("tree/ "));
    service.loseAnswer({"/file/list"});
    succeed({"put", "tree"});
}
TEST_F(HostFiles, AFolderThatIsPutAgainHasArrivedAlthoughTheServiceVanishesInTheEnd) {
    write("tree/good", "text");
    write("tree/ ", "text");
    EXPECT_EQ(host({"put", "tree"}).code, Failure::General);
    QFile::remove(path("tree/ "));
    succeedAcrossOutage({"put", "tree"}, {"/file/list"});
}
TEST_F(HostFiles, AFolderIsDownloadedAlthoughOnlyListingsFailForAWhile) {
    write("tree/file", "text");
    succeed({"put", "tree"});
    for (const QString space : {"personal", "classic"}) {
        QDir().mkpath(path(space));
        // The first listing works: it finds the folder.
        for (const char* listing : {"/file/list", "/ICatalog"}) service.fail(503, {listing, {}, 2, Requests::Always});
        QProcess get;
        start(get, {"--space", space, "get", "tree", space}, config);
        awaitOutage(get);
        service.clearFaults();
        EXPECT_EQ(finish(get).code, 0);
        EXPECT_EQ(localTree(path(space + "/tree")), localTree(path("tree")));
    }
}
TEST_F(HostFiles, TheClassicTreeFindsAllFilesAlthoughTheServiceVanishesMeanwhile) {
    write("tree/one/file", "text");
    write("tree/two/file", "text");
    // "/ICatalog" is in the path of all requests about folders.
    succeedAcrossOutage({"--space", "classic", "put", "tree"}, {"/ICatalog", {}, 2});
    EXPECT_TRUE(service.drive().has("tree/one/file") && service.drive().has("tree/two/file"));
}

// When the service is back, the command must not request the whole folder again: that would also upload the stopped
// file.
TEST_F(HostFiles, TheClassicTreeUploadsNothingThatWasStoppedWhileTheServiceWasAway) {
    write("tree/first", "text");
    write("tree/below/second", "text");
    service.before({"/ICatalog"}, [this] { service.cutAfter(0, {"/", {}, 1, Requests::Always}); });
    QProcess put;
    start(put, {"--space", "classic", "put", "tree"}, config);
    awaitOutage(put);
    EXPECT_EQ(host({"stop", "first"}).code, 0);
    service.clearFaults();
    EXPECT_NE(finish(put).code, 0);
    EXPECT_FALSE(service.drive().has("tree/first"));
    EXPECT_TRUE(service.drive().has("tree/below/second"));
}

// When a file has arrived, the service is asked for its name in the cloud, and may have fallen silent by then.
TEST_F(HostFiles, OtherTerminalsAndCtrlCAreHeardWhileTheServiceIsSilent) {
    std::promise<void> isAsked, mayAnswer;
    service.before({"/file/checkExists"}, [&] {
        isAsked.set_value();
        mayAnswer.get_future().wait();
    });
    QProcess put;
    start(put, {"put", write("note", "text")}, config);
    isAsked.get_future().wait();
    succeed({"tasks"}, "note");
    const QDeadlineTimer fewSeconds(10000);
    EXPECT_EQ(kill(pid_t(put.processId()), SIGINT), 0);
    const Outcome outcome = finish(put);
    EXPECT_FALSE(fewSeconds.hasExpired());
    mayAnswer.set_value();
    EXPECT_EQ(outcome.code, Failure::Interrupted);
    EXPECT_TRUE(outcome.output.contains("uploaded   note")) << outcome.output.toStdString();
}

TEST_F(HostFiles, EachUploadIsReportedAlthoughTheLoginEnds) {
    service.before({"/file/checkExists"}, [this] {
        EXPECT_TRUE(eventually([this] { return service.drive().has("one") && service.drive().has("two"); }));
        service.refuse("01000001", {"/user/login", {}, 1, Requests::Always});
        service.endLogins();
    });
    const QString said = host({"put", write("one", "1"), write("two", "2"), "/"}).output;
    EXPECT_TRUE(said.contains("uploaded   one") && said.contains("uploaded   two")) << said.toStdString();
}

// Because of new permissions, the second "put" looks at all files again, and is killed meanwhile. The next one must
// still name the file that was deleted in the cloud.
TEST_F(HostFiles, WhatWasTouchedHereAndDeletedInTheCloudIsNamedAlsoAfterAKill) {
    for (int i = 0; i < 200; ++i) write(QString("tree/%1").arg(i), QByteArray::number(i));
    write("tree/ ", "text");
    EXPECT_EQ(host({"put", "tree"}).code, Failure::General);
    QFile::remove(path("tree/ "));
    for (int i = 0; i < 200; ++i) QFile::setPermissions(path(QString("tree/%1").arg(i)), QFile::ReadOwner);
    service.drive().trash("tree/7");
    QProcess process;
    service.before({"/file/checkExists"}, [&] { kill(pid_t(process.processId()), SIGKILL); });
    start(process, {"put", "tree"}, config);
    EXPECT_EQ(finish(process).code, -SIGKILL);
    const Outcome outcome = host({"put", "tree"});
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_TRUE(outcome.problems.contains("missing    " + path("tree/7"))) << outcome.problems.toStdString();
}

// Other files have these names, so the service stores the new ones as "name(1)". The process is killed while a slow
// service creates them. The next process doesn't find them at first, and mustn't create them again.
TEST_F(HostFiles, SmallFilesThatASlowServiceCreatesAfterAKillComeOnce) {
    QStringList put{"put"};
    for (const QString name : {"a", "b", "c"}) {
        service.put(name, "other");
        service.drive("13900005678").put(name, name.toUtf8());  // so the service needs no bytes
        put << write(name, name.toUtf8());
    }
    QProcess process;
    std::promise<void> isSearched, isCreated;
    service.after({"/file/batchCreate"}, [&] { isCreated.set_value(); });
    service.before({"/file/batchCreate"}, [&] {
        kill(pid_t(process.processId()), SIGKILL);
        isSearched.get_future().wait_for(std::chrono::minutes(1));
        QThread::msleep(500);
    });
    start(process, put << "/", config);
    EXPECT_EQ(finish(process).code, -SIGKILL);
    QThread::msleep(4000);  // for younger requests, the next process would wait in any case
    service.after({"/file/list"}, [&] { isSearched.set_value(); });
    succeed({"tasks"});
    isCreated.get_future().wait_for(std::chrono::minutes(1));
    EXPECT_EQ(service.tree().size(), 6u);
}

// To look for deleted files in a large folder takes minutes. Other terminals must not wait so long.
TEST_F(HostFiles, AnotherTerminalIsAnsweredWhileTheCloudIsLookedInto) {
    for (int i = 0; i < 60; ++i) write(QString("tree/%1/file").arg(i), "text");
    write("tree/ ", "text");
    EXPECT_EQ(host({"put", "tree"}).code, Failure::General);
    QFile::remove(path("tree/ "));
    std::future<int> tasks;
    std::atomic<int> listingsAfter{0};
    service.before({"/file/list", {}, 1, Requests::Always}, [&] {
        if (!tasks.valid()) tasks = std::async(std::launch::async, [&] { return host({"tasks"}).code; });
        listingsAfter += tasks.wait_for(std::chrono::milliseconds(300)) == std::future_status::ready;
    });
    succeed({"put", "tree"});
    EXPECT_EQ(tasks.get(), 0);
    EXPECT_GT(listingsAfter, 0);
}

// On the mounted drive, the library returns from a request for a folder only when all folders in it are listed. This
// may take long, and Ctrl+C must work meanwhile.
TEST_F(HostFiles, ControlCWorksWhileTheServiceIsAskedForAFolder) {
    for (int i = 0; i < 3; ++i) service.mounted().put(QString("a/%1/file").arg(i), QByteArray::number(i));
    QDir().mkpath(path("back"));
    std::promise<void> isAsked, isOver;
    service.before({"/file/list", {}, 4, 1}, [&] {
        isAsked.set_value();
        isOver.get_future().wait();
    });
    QProcess process;
    start(process, {"--space", "mount", "get", "a", "back"}, config);
    isAsked.get_future().wait();
    EXPECT_EQ(kill(pid_t(process.processId()), SIGINT), 0);
    EXPECT_EQ(finish(process).code, Failure::Interrupted);
    isOver.set_value();
    succeed({"tasks"});
    EXPECT_EQ(localTree(path("back")), service.mounted().tree());
}

// Ctrl+C comes before the library has made a task. So "tasks" can't go on with the upload, and says what can.
TEST_F(HostFiles, WhatControlCHasKeptFromBeginningHasToBePutAgain) {
    service.group("Miller");
    write("film", "text");
    QProcess process;
    std::promise<void> isOver;
    service.before({"/publishLocalDynamic"}, [&] {
        EXPECT_EQ(kill(pid_t(process.processId()), SIGINT), 0);
        isOver.get_future().wait();
    });
    const QStringList put{"--space", "group:Miller", "put", "film"};
    start(process, put, config);
    EXPECT_EQ(finish(process).code, Failure::Interrupted);
    isOver.set_value();
    const Outcome left = host({"tasks"});
    EXPECT_TRUE(left.output.contains("interrupted film")) << left.output.toStdString();
    EXPECT_TRUE(left.problems.contains("\"put\"") && !left.problems.contains("start")) << left.problems.toStdString();
    succeed(put);
    succeed({"tasks"});
}

// In the classic tree the library stores a request only after it has counted the files. In about half of these tries
// Ctrl+C comes before that.
TEST_F(HostFiles, WhatControlCEndsEarlyInTheClassicTreeStaysInTheList) {
    const QString socket = path("cloud-host/host.socket");
    for (int i = 0; i < 8; ++i) {
        const QString name = QString("tree%1").arg(i);
        for (int file = 0; file < 30; ++file) write(QString("%1/%2").arg(name).arg(file), name.toUtf8());
        QFile::remove(socket);  // an interrupted process leaves it
        QProcess process;
        start(process, {"--space", "classic", "put", name}, config);
        while (!QFile::exists(socket) && !process.waitForFinished(1)) continue;
        kill(pid_t(process.processId()), SIGINT);
        if (finish(process).code != Failure::Interrupted) continue;  // the program didn't catch signals yet
        EXPECT_TRUE(host({"tasks"}).code != 0 || service.drive().has(name + "/29")) << i;
        succeed({"clear"});
    }
}

TEST_F(HostFiles, NamesAreToldInOneLineAndEmptyOnesRefused) {
    service.put("tree/a", QByteArray("1"));
    service.drive().misname("tree/a", "a\nuploaded   b");
    EXPECT_EQ(host({"ls", "tree"}).output.count('\n'), 1);
    EXPECT_EQ(host({"get", "", "."}).code, Failure::BadUsage);
    QDir().mkpath(path("tree"));
    write("tree/film", "a film");
    write("film", "another film");
    succeed({"put", "tree/film"}, "film, ");
    succeed({"put", "film"}, "film as film(1), ");
}

// If "put *" missed the file with the invisible mark, users who then remove the local files would lose it.
TEST_F(HostFiles, AFileWhoseNameBeginsWithAnInvisibleMarkIsUploadedBesideTheOneWithout) {
    const QString marked = QString(QChar(0xFEFF)) + "list.txt";
    write("list.txt", "without");
    std::ofstream(home.path().toStdString() + "/\xEF\xBB\xBFlist.txt") << "with";
    succeed({"put", "list.txt", marked, "/"});
    EXPECT_EQ(service.drive().read("list.txt"), "without");
    EXPECT_EQ(service.drive().read(marked), "with");
}

size_t entriesIn(const QString& folder) {
    QDirIterator all(folder, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
    size_t count = 0;
    for (; all.hasNext(); all.next()) ++count;
    return count;
}

// The environment variable MANY_FILES sets the number of files, such as 20000 for a realistic folder.
TEST_F(HostFiles, AFolderArrivesThoughTheProgramIsKilledAgainAndAgain) {
    const int files = qMax(1200, qEnvironmentVariableIntValue("MANY_FILES")), folders = files / 67;
    for (int i = 0; i < files; ++i) {
        const int folder = i % folders;
        const int size = i % 4000 == 7 ? 20 << 20 : i % 50 == 0 ? 0 : i * 7919 % 9000;
        write(QString("tree/%1/%2/%3").arg(folder % 10).arg(folder).arg(i), noise(size, quint32(i)));
    }
    for (int i = 0; i < 20; ++i) QDir().mkpath(path(QString("tree/%1/empty/%2").arg(i % 7).arg(i)));
    QDir().mkpath(path("back"));
    FileTree tree;
    tree["tree/"];
    for (const auto& [name, what] : localTree(path("tree"))) tree["tree/" + name] = what;

    const auto killAgainAndAgain = [&](const QStringList& arguments, const std::function<size_t()>& arrived) {
        for (int kills = 1; kills <= 5; ++kills) {
            QProcess process;
            start(process, arguments, config);
            // Kills the program for the last time when half of the files have arrived. If all had arrived, the command
            // would make a second copy of the folder.
            while (arrived() < tree.size() * size_t(kills) / 10 && process.state() == QProcess::Running)
                process.waitForFinished(5);
            EXPECT_EQ(process.state(), QProcess::Running);
            process.kill();
            process.waitForFinished();
        }
        succeed(arguments, "loaded");
    };
    killAgainAndAgain({"put", "tree"}, [&] { return service.tree().size(); });
    EXPECT_EQ(service.tree(), tree);
    killAgainAndAgain({"get", "tree", "back"}, [&] { return entriesIn(path("back")); });
    EXPECT_EQ(localTree(path("back")), tree);
    const QString list = host({"tasks"}).output;
    EXPECT_EQ(list.count('\n'), 2) << list.toStdString();
    EXPECT_TRUE(list.contains("uploaded") && list.contains("downloaded")) << list.toStdString();
}

TEST_F(HostFiles, FilesAreMovedRenamedAndThrownAway) {
    service.put("a/one", QByteArray("1"));
    service.put("b/two", QByteArray("2"));
    service.put("c/d/two", QByteArray("another"));
    service.keepTasksRunning(1);
    succeed({"mkdir", "c/d"});
    succeed({"mv", "a/one", "c"});
    service.fail(502, {"/task"});  // a question about the move fails; the file must still get its new name
    succeed({"mv", "b/two", "/c/d/second"});
    EXPECT_EQ(service.read("c/d/second"), "2");
    succeed({"mv", "b", "renamed"});
    succeed({"rm", "a"});
    succeed({"ls", "c"}, "one");
    const struct {
        QStringList arguments;
        QString message;
    } refused[] = {
        {{"mv", "c/one", "c/d/second"}, "there already"},
        {{"mv", "c", "c/d"}, "c"},
        {{"rm", "a"}, "no /a"},
        {{"mkdir", "c/one"}, "file"},
        {{"get", "c", "nowhere"}, "nowhere"},
        {{"get", "c", "service.json"}, "service.json isn't a folder.\n"},
        {{"mv", "c/one", "nowhere/one"}, "no /nowhere\n"},
        {{"put", "service.json", "nowhere"}, "./run host mkdir /nowhere\n"},
    };
    for (const auto& expected : refused) {
        const Outcome outcome = host(expected.arguments);
        EXPECT_EQ(outcome.code, Failure::General) << expected.arguments.join(' ').toStdString();
        EXPECT_TRUE(outcome.problems.contains(expected.message)) << outcome.problems.toStdString();
    }
    QStringList left;
    for (const auto& [name, facts] : service.tree()) left << QString::fromStdString(name);
    EXPECT_EQ(left, QStringList({"c/", "c/d/", "c/d/second", "c/d/two", "c/one", "renamed/"}));
}

// For "cloud-host put * && rm -r *" the last folder could be taken for the target. Then it wouldn't be uploaded, and
// "rm" would delete it.
TEST_F(HostFiles, ALastNameThatCouldBeOneMoreIsRefusedWithTheCommandsForEither) {
    const QString here = path("2026");
    for (const QString& folder : {QString("2025"), QString("2026"), QString("the film"), QString("there"), here})
        service.put(folder + "/file", QByteArray("text"));
    for (const char* name : {"2025/new", "2026/new", "the film", "here/new", "-h"}) write(name, "text");
    const struct {
        QStringList arguments, commands;
    } cases[] = {
        {{"put", "2025", "2026"}, {"put 2025 2026 /", "put 2025 /2026"}},
        {{"put", "2025/", "2026/"}, {"put 2025/ 2026/ /", "put 2025/ /2026"}},
        {{"put", "--", "-h", "the film"}, {"put -- -h 'the film' /", "put -- -h '/the film'"}},
        {{"put", "2025", here}, {"put 2025 " + here + " /", "put 2025 personal:" + here}},
        {{"put", "./2025", "./2026"}, {"put ./2025 ./2026 /"}},
        {{"put", "2025", "here"}, {"put 2025 here /"}},
        {{"--space", "mount", "put", "2025", "2026"}, {"--space mount put 2025 2026 /"}},
        {{"get", "2025", "2026"}, {"get 2025 2026 .", "get 2025 ./2026"}},
        {{"get", "2025", here}, {"get 2025 " + here + " .", "get 2025 " + here + "/."}},
        {{"get", "2025", "there"}, {"get 2025 there ."}},
        {{"put", "-h"}, {}},
    };
    const FileTree there = service.tree(), local = localTree(here);
    QStringList all;
    for (const auto& expected : cases) {
        const Outcome outcome = host(expected.arguments);
        EXPECT_NE(outcome.code, 0) << expected.arguments.join(' ').toStdString();
        QStringList commands;
        for (const QString& line : outcome.problems.split('\n').filter(": ./run host "))
            commands << line.section(": ./run host ", 1);
        EXPECT_EQ(commands.join('\n').toStdString(), expected.commands.join('\n').toStdString());
        all += commands;
    }
    EXPECT_EQ(service.tree(), there);
    EXPECT_EQ(localTree(here), local);
    for (const QString& command : qAsConst(all)) {
        QProcess shell;
        shell.setProcessEnvironment(environment(config, Cloud::Password));
        shell.setWorkingDirectory(home.path());
        shell.start("sh", {"-c", "\"$CLOUD_HOST\" " + command});
        const Outcome outcome = finish(shell);
        EXPECT_EQ(outcome.code, 0) << command.toStdString() << '\n' << outcome.problems.toStdString();
    }
}

TEST_F(HostTest, TheDemoWithstandsTroubleAndLeavesNothing) {
    const Outcome outcome = run({"demo", "--trouble"}, {});
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.output.contains("every byte is the same")) << outcome.output.toStdString();
    EXPECT_EQ(localTree(home.path()).size(), 1u) << "the folder for temporary files";
}

TEST_F(HostFiles, ANumberedFileIsReportedByTheNameThatItGets) {
    for (const char* space : {"personal", "classic", "mount"}) {
        const QString name = QString("of ") + space;
        write(name, "first");
        succeed({"--space", space, "put", name});
        write(name, "another");
        succeed({"--space", space, "put", name}, name + " as " + name + "(1)");
    }
}

TEST_F(HostFiles, AnOldVersionComesBack) {
    service.put("folder/a.txt", QByteArray("the first words"));
    service.put("folder/a.txt", QByteArray("others"));
    EXPECT_EQ(host({"versions", "/folder/a.txt"}).output.count('\n'), 2);
    succeed({"restore", "folder/a.txt", "1"});
    EXPECT_EQ(service.read("folder/a.txt"), "the first words");
    const QString refusal = host({"restore", "folder/a.txt", "17"}).problems;
    EXPECT_TRUE(refusal.contains("no version 17")) << refusal.toStdString();
    service.loseAnswer({"IContent"});
    const QString unsure = host({"restore", "folder/a.txt", "1"}).problems;
    EXPECT_TRUE(unsure.contains("may do it all the same")) << unsure.toStdString();
    EXPECT_NE(host({"versions", "folder"}).code, 0);
}
