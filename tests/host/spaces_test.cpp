// Transfers and other commands in each space of an account.
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <signal.h>
#include <sys/inotify.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <QDeadlineTimer>
#include <future>

#include "account/accountnetconfig.h"
#include "base/db/dbbase.h"
#include "cache/taskstatus.h"
#include "hosttest.h"
#include "tests/base/testkit.h"

struct HostSpaces : HostAtWork, testing::WithParamInterface<const char*> {
    Drive shared(const Members& members = {{Cloud::Account, Member::Owner}}) {
        if (space == "mount") return service.mounted();
        if (space == "safe") return service.safeBox();
        if (space == "classic" || space == "personal") return service.drive();
        return space.startsWith("family") ? service.family("Miller", members) : service.group("Miller", members);
    }
    QStringList call(const QStringList& arguments) const { return QStringList{"--space", space} + arguments; }
    void inSpace(const QStringList& arguments, int code = 0, const QString& said = {}) {
        const Outcome outcome = run(call(arguments), config);
        EXPECT_EQ(outcome.code, code) << arguments.join(' ').toStdString() << '\n' << outcome.problems.toStdString();
        EXPECT_TRUE((outcome.output + outcome.problems).contains(said)) << outcome.output.toStdString();
    }
    FileTree asItIsHere(const QString& folder) const {
        FileTree tree;
        const std::string name = folder.toStdString() + '/';
        tree[name];
        for (const auto& [below, what] : localTree(path(folder))) tree[name + below] = what;
        return tree;
    }
    void killAfter(qint64 bytes, const QStringList& arguments) {
        QProcess process;
        stallAfter(bytes, process, call(arguments));
        // On the mounted drive a kill loses the progress of the last second. So there the program gets SIGTERM, and can
        // store it.
        space == "mount" ? process.terminate() : process.kill();
        finish(process);
        service.clearFaults();
        service.forgetRequests();
    }
    // Calls `step` whenever a client asks for the address of a file's bytes.
    void beforeEachAddress(const std::function<void()>& step) {
        for (const char* asked :
             {"/file/create", "/file/batchCreate", "DownloadUrl", "UploadURL", "DownLoadURL", "IUpload"})
            service.before({asked, {}, 1, Requests::Always}, step);
    }

    const QString space = GetParam();
};

TEST_P(HostSpaces, FilesComeAndGo) {
    Drive drive = shared();
    write("tree/a.txt", "first");
    write("tree/below/b.bin", noise(3 << 20, 1));
    write("tree/empty", "");
    service.cutAfter(1_MiB, {"/upload/"});
    inSpace({"put", "tree"});
    EXPECT_EQ(service.connectionsEnded(), 1);
    const FileTree whole = asItIsHere("tree");
    EXPECT_EQ(drive.tree(), whole);
    inSpace({"put", "tree"});
    EXPECT_EQ(drive.tree(), whole) << "what has its name and its bytes there is the same";
    write("tree/a.txt", "second");
    inSpace({"put", "tree/a.txt", "/tree"}, 0, "a.txt as a(1).txt");
    EXPECT_EQ(drive.read("tree/a(1).txt"), "second");

    inSpace({"mkdir", "new/deep"});
    inSpace({"mv", "tree/below", "new/deep/moved"});
    inSpace({"rm", "tree/empty"});
    inSpace({"ls", "tree"}, 0, "a.txt");
    QDir(home.path()).mkdir("back");
    inSpace({"get", "/", "back"});
    EXPECT_EQ(localTree(path("back")), drive.tree());
    EXPECT_EQ(drive.read("new/deep/moved/b.bin"), noise(3 << 20, 1));

    inSpace({"cp", "tree/a.txt", "new"});
    EXPECT_EQ(drive.read("new/a.txt"), "first");
    service.put("own/c.txt", "own");
    EXPECT_EQ(run({"cp", "own", space + ":/new"}, config).code, 0);
    EXPECT_EQ(drive.read("new/own/c.txt"), "own");
    inSpace({"cp", "tree/a.txt", "personal:/own"});
    EXPECT_EQ(service.read("own/a.txt"), "first");

    shared({{Cloud::Account, Member::Reader}});
    inSpace({"rm", "tree/a.txt"}, Failure::General);
    EXPECT_TRUE(drive.has("tree/a.txt"));
}

struct HostDaily : HostSpaces {};
TEST_P(HostDaily, TheListDoesntGrowWithEachUploadOfAFolder) {
    shared();
    write("tree/a", "1");
    write("tree/below/b", "2");
    write("other", "3");
    inSpace({"put", "tree", "other", "/"});
    const QString list = run({"tasks"}, config).output;
    inSpace({"put", "tree"});
    const QString now = run({"tasks"}, config).output;
    EXPECT_EQ(now.count('\n'), list.count('\n')) << now.toStdString();
    EXPECT_TRUE(now.contains("other")) << now.toStdString();
}

struct HostDamaged : HostSpaces {};
TEST_P(HostDamaged, AFileWithAWrongByteHasNotArrived) {
    Drive drive = shared();
    drive.put("film", noise(3_MiB, 1));
    drive.put("note", "text");
    drive.put("tree/note", "other");
    QDir(home.path()).mkdir("back");
    service.damage({{}, {}, 1, Requests::Always});
    const QStringList get{"get", "film", "note", "tree", "back"};
    inSpace(get, Failure::General, "note");
    EXPECT_FALSE(QFile::exists(path("back/film")) || QFile::exists(path("back/note")));
    const QString list = run({"tasks"}, config).output;
    EXPECT_FALSE(list.contains("100 %")) << list.toStdString();
    service.clearFaults();
    inSpace(get);
    EXPECT_EQ(localTree(path("back")), drive.tree());
}

struct HostOwnFiles : HostSpaces {};
TEST_P(HostOwnFiles, OnlyAnUntouchedCopyIsReplaced) {
    Drive drive = shared();
    const QStringList files{"came", "edited", "equal", "own", "tree/came"};
    for (const QString& name : files) drive.put(name, "old");
    QDir(home.path()).mkdir("back");
    inSpace({"get", "came", "edited", "tree", "back"});
    for (const QString& name : files) drive.put(name, "newer");
    write("back/edited", "edit");
    write("back/equal", "newer");
    write("back/own", "own");

    // A login deletes the finished tasks of the safe box. Then the library doesn't know any more that "came" is an old
    // download, and doesn't replace it.
    const bool isForgotten = space == "safe";
    const auto replaced = [&](const QString& line) {
        return isForgotten ? "downloaded " + line.section(',', 0, 0) + " as " + line.section(',', 0, 0) + " (1)," +
                                 line.section(',', 1)
                           : "replaced   " + line;
    };
    const Outcome outcome = run(call({"get", "came", "edited", "equal", "own", "back"}), config);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    QStringList lines = outcome.output.trimmed().split('\n');
    lines.sort();
    QStringList expected{replaced("came, 5 bytes"), "downloaded edited as edited (1), 5 bytes",
                         "downloaded own as own (1), 5 bytes", "unchanged  equal, 5 bytes"};
    expected.sort();
    EXPECT_EQ(lines.join('\n').toStdString(), expected.join('\n').toStdString());
    inSpace({"get", "tree/came", "back/tree"}, 0, replaced("came, 5 bytes"));

    const FileTree tree = localTree(path("back"));
    EXPECT_EQ(tree.size(), isForgotten ? 10u : 8u);
    for (const auto& [name, content] : {std::pair{"edited", "edit"}, {"own", "own"}}) {
        QFile file(path("back/") + name);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly) && file.readAll() == content) << name;
    }
    inSpace({"clear"});
    inSpace({"get", "came", "edited", "equal", "own", "back"}, 0, "unchanged  own as own (1)");
    EXPECT_EQ(localTree(path("back")), tree) << "no second copy";
}

TEST_P(HostOwnFiles, SeveralFilesGoOnBesideThemAfterAKill) {
    Drive drive = shared();
    drive.put("film", noise(20_MiB, 1));
    drive.put("note", "text");
    write("back/film", "own");
    QFile note(write("back/note", "mine"));
    FileTree expected = localTree(path("back"));
    for (const char* name : {"film", "note"}) expected[std::string(name) + " (1)"] = drive.tree()[name];
    killAfter(5_MiB, {"get", "film", "note", "back"});
    // "note" gets a new date, so the library waits up to two seconds before it compares this file. Meanwhile the
    // earlier download of "film" may end. Then "get" must not download it once more.
    const QDateTime now = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch());
    ASSERT_TRUE(note.open(QFile::Append) && note.setFileTime(now, QFile::FileModificationTime));
    note.close();
    inSpace({"get", "film", "note", "back"}, 0, "downloaded film as film (1)");
    EXPECT_EQ(localTree(path("back")), expected);
}

INSTANTIATE_TEST_SUITE_P(Every, HostOwnFiles,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

INSTANTIATE_TEST_SUITE_P(Every, HostDaily, testing::Values("personal", "family:Miller", "mount", "classic"));
INSTANTIATE_TEST_SUITE_P(Every, HostDamaged,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

// The user stops the upload when the service has just stored the film.
struct HostStoppedLate : HostSpaces {};
TEST_P(HostStoppedLate, TheFileIsReportedAsUploaded) {
    Drive drive = shared();
    write("film", noise(1_MiB, 1));
    std::atomic<bool> isStored{false}, isStopped{false};
    const bool isOfClassicApi = space.contains(":") || space == "classic";
    service.after({isOfClassicApi ? "/upload/" : "omplete", {}, 1}, [&] {
        isStored = true;
        eventually([&] { return bool(isStopped); });
    });
    QProcess put, stop;
    start(put, call({"put", "film"}), config);
    ASSERT_TRUE(eventually([&] { return bool(isStored); }));
    start(stop, {"stop"}, config);
    const QDir notes(path("cloud-host"));
    EXPECT_TRUE(eventually([&] { return !notes.entryList({"stopped-*"}).isEmpty(); }));  // written before the stop
    isStopped = !isOfClassicApi;
    EXPECT_EQ(finish(stop).code, 0);
    // By the classic API, the answer comes only when the service has stored the whole film, which can take long.
    EXPECT_FALSE(isOfClassicApi && put.waitForFinished(1000));
    isStopped = true;
    const Outcome outcome = finish(put);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.output.contains("uploaded   film")) << outcome.output.toStdString();
    EXPECT_TRUE(drive.has("film"));
    inSpace({"tasks"});
}

// After the film's last byte, the service is silent. If the user stops the film then, "put" mustn't wait for a minute,
// because no other "put" can begin meanwhile.
TEST_F(HostAtWork, AStoppedUploadDoesntWaitLongForASilentService) {
    const Drive family = service.family("Miller");
    const QStringList call{"--space", "family:Miller", "put", "film"};
    write("film", noise(1_MiB, 1));
    std::atomic<bool> isStored{false}, hasEnded{false};
    service.after({"/upload/"}, [&] {
        isStored = true;
        // If "put" still waited for this answer, it would report the film as uploaded.
        for (const QDeadlineTimer answer(45000); !hasEnded && !answer.hasExpired();) QThread::msleep(10);
    });
    QProcess put;
    start(put, call, config);
    ASSERT_TRUE(eventually([&] { return bool(isStored); }));
    do  // the user types the command again, because "put" hasn't ended
        EXPECT_EQ(run({"stop"}, config).code, 0);
    while (!put.waitForFinished(3000));
    hasEnded = true;
    EXPECT_EQ(put.exitCode(), Failure::General);
    const QString output = put.readAllStandardOutput();
    EXPECT_TRUE(output.contains("stopped    film")) << output.toStdString();
    EXPECT_EQ(run(call, config).code, 0);
    EXPECT_EQ(family.tree().size(), 1u);
}

struct HostKilled : HostSpaces {};

// After the kill, new files are added to the folder. The next command names the folder by another path, through a
// symbolic link, and must still continue the transfer.
TEST_P(HostKilled, ATransferGoesOn) {
    constexpr qint64 size = 60_MiB, most = 40_MiB;
    Drive drive = shared();
    const QByteArray film = noise(size, 1);
    write("tree/film", film);
    write("tree/below/before", "1");
    ASSERT_TRUE(QFile::link(home.path(), path("disk")));
    killAfter(most, {"put", "tree"});
    write("tree/below/since", "2");
    inSpace({"put", "disk/tree"}, 0, "uploaded");
    qint64 sent = 0;
    for (const Cloud::Seen& part : service.seen("/upload/")) sent += part.headers["content-length"].toLongLong();
    EXPECT_GT(sent, 0);
    EXPECT_LT(sent, size * 2 / 3);  // slices that were complete at the kill aren't sent again
    EXPECT_EQ(drive.tree(), asItIsHere("tree"));

    QDir(home.path()).mkdir("back");
    killAfter(most, {"get", "tree", "back"});
    drive.put("tree/below/later", "3");
    drive.put("tree/new/later", "4");
    inSpace({"get", "tree", "disk/back"}, 0, "downloaded");
    EXPECT_EQ(localTree(path("back")), drive.tree());
}

TEST_P(HostKilled, AFileByItselfGoesOnAfterAPause) {
    Drive drive = shared();
    const QByteArray film = noise(20_MiB, 1);
    write("film", film);
    killAfter(5_MiB, {"put", "film"});
    inSpace({"pause"}, 0, "paused");
    inSpace({"tasks"}, Failure::General, "1 transfer is paused; \"./run host start\" goes on with it.");
    inSpace({"put", "film"}, 0, "uploaded");
    EXPECT_EQ(drive.tree().size(), 1u);

    QDir(home.path()).mkdir("back");
    killAfter(5_MiB, {"get", "film", "back"});
    inSpace({"pause"}, 0, "paused");
    inSpace({"get", "film", "back"}, 0, "downloaded");
    EXPECT_EQ(localTree(path("back")), drive.tree());
}

// The upload fails at once, because its file is gone. The user must be told so.
TEST_P(HostKilled, AFileThatIsGoneSinceIsNamed) {
    shared();
    write("film", noise(20_MiB, 1));
    killAfter(5_MiB, {"put", "film"});
    QFile::remove(path("film"));
    const Outcome outcome = run({"tasks"}, config);
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_TRUE(outcome.problems.contains("film: It isn't here any more and hasn't been uploaded."))
        << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.output.contains(" failed ")) << outcome.output.toStdString();
}

TEST_P(HostKilled, AnUploadWhoseTargetWasDeletedHasToBePutAgain) {
    Drive drive = shared();
    write("film", noise(20_MiB, 1));
    const QStringList put{"put", "film", "/other"};
    inSpace({"mkdir", "other"});
    killAfter(5_MiB, put);
    inSpace({"rm", "other"});
    inSpace({"start"}, Failure::General, "\"put\" again");
    inSpace({"mkdir", "other"});
    inSpace(put);
    EXPECT_TRUE(drive.has("other/film"));
    inSpace({"clear"});
    inSpace({"tasks"});
}

// Another terminal pauses the download. "get" must wait until it goes on, and not fail because of earlier uploads.
TEST_P(HostKilled, AFileThatAnotherTerminalPausesIsWaitedFor) {
    Drive drive = shared();
    drive.put("film", noise(20_MiB, 1));
    drive.put("below/note", "text");
    write("gone", noise(20_MiB, 2));
    write("back/film", noise(20_MiB, 3));
    killAfter(5_MiB, {"put", "gone", "back/film", "/below"});
    QFile::remove(path("gone"));
    service.slow(1_MiB);
    QProcess process;
    start(process, call({"get", "film", "back"}), config);
    const QDeadlineTimer limit(120000);
    while (service.requests("/download/") == 0 && !limit.hasExpired()) QThread::msleep(2);
    const QString download = "film (1)";  // its name here, because the user has another film in the folder
    inSpace({"pause", download}, 0, "paused");
    EXPECT_FALSE(process.waitForFinished(2000));
    service.clearFaults();
    inSpace({"start", download});
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.output.contains("downloaded film")) << outcome.output.toStdString();
}

// The upload of the film is stopped. So "put" must fail: otherwise the user could remove the folder and lose the film.
TEST_P(HostKilled, AFolderThatSomethingWasStoppedInHasNotArrived) {
    shared();
    write("tree/film", noise(20_MiB, 1));
    write("tree/note", "text");
    service.slow(100 << 10);
    QProcess process;
    start(process, call({"put", "tree"}), config);
    const QDeadlineTimer limit(120000);
    while (!run({"tasks"}, config).output.contains("uploading") && !limit.hasExpired()) QThread::msleep(20);
    inSpace({"stop"});
    service.clearFaults();
    service.dropConnections();
    EXPECT_EQ(finish(process).code, Failure::General);
    inSpace({"tasks"}, Failure::General, path("tree"));
}

TEST_P(HostKilled, ADownloadThatWasStoppedIsMissingUntilItIsRequestedAgain) {
    shared().put("film", noise(20_MiB, 1));
    write("back/film", "the user's own, so that the download gets a number");
    killAfter(5_MiB, {"get", "film", "back"});
    inSpace({"stop"}, 0, "stopped     film");
    inSpace({"tasks"}, Failure::General, path("back/film"));
    inSpace({"get", "film", "back"});
    inSpace({"tasks"});
}

// The program is killed after a download has got its final name, but before the database knows that. The next start
// downloads the file again, but must not replace what the user has edited.
TEST_P(HostKilled, AFileThatIsDownloadedTwiceReplacesNoEdit) {
    Drive drive = shared();
    for (const QString folder : {"edited", "same"}) {
        drive.put("film", "old");
        QDir(home.path()).mkdir(folder);
        inSpace({"get", "film", folder});
        drive.put("film", noise(1_MiB, 1));
        const FileTree arrived = drive.tree();
        QFile index(path("cloud-host/clouddb.db-shm"));
        service.before({"/download/", {}, 1, 1}, [&] {  // takes SQLite's lock, so that no row can be written any more
            struct flock writing {};
            writing.l_type = F_WRLCK;
            writing.l_start = 120;
            writing.l_len = 1;
            EXPECT_TRUE(index.open(QIODevice::ReadWrite) && fcntl(index.handle(), F_SETLKW, &writing) == 0);
        });
        QProcess process;
        start(process, call({"get", "film", folder}), config);
        const QDeadlineTimer limit(120000);
        while (localTree(path(folder)) != arrived && !limit.hasExpired()) QThread::msleep(2);
        process.kill();
        finish(process);
        index.close();
        service.clearFaults();

        FileTree expected = arrived;
        if (folder == "edited") {
            QThread::msleep(1000);  // the database has the time of the request in seconds, and the edit must be later
            write(folder + "/film", "edit");
            expected = localTree(path(folder));
            expected["film (1)"] = arrived.at("film");
        }
        inSpace({"tasks"}, 0, "downloaded");
        EXPECT_EQ(localTree(path(folder)), expected) << folder.toStdString();
    }
}

struct HostKilledEarly : HostSpaces {
    // Kills the program as soon as it opens the file or folder `opened`, or something in that folder.
    void killAtOpening(const QString& opened, const QStringList& arguments) {
        const int opens = inotify_init1(IN_CLOEXEC);
        ASSERT_NE(inotify_add_watch(opens, path(opened).toUtf8(), IN_OPEN), -1);
        QProcess process;
        start(process, call(arguments), config);
        pollfd sign{opens, POLLIN, 0};
        EXPECT_EQ(poll(&sign, 1, 120000), 1);
        process.kill();
        finish(process);
        close(opens);
    }
    // "tasks" may only succeed if all has arrived. Otherwise its advice must help.
    void expectAll(const QStringList& arguments, const std::function<bool()>& haveAllArrived) {
        const Outcome left = run({"tasks"}, config);
        EXPECT_EQ(left.code == 0, haveAllArrived()) << left.output.toStdString() << left.problems.toStdString();
        EXPECT_FALSE(left.output.contains("\nstopped ")) << left.output.toStdString();
        if (left.output.contains("interrupted")) inSpace(arguments);
        inSpace({"tasks"});
        EXPECT_TRUE(haveAllArrived());
    }
};

// While the program counts the files of a folder, the library has no tasks for them yet.
TEST_P(HostKilledEarly, WhatWasStillCountedIsNotForgotten) {
    Drive drive = shared();
    for (int i = 0; i < 100; ++i) write(QString("tree/%1/%1").arg(i), QByteArray::number(i));
    const QStringList put{"put", "tree"};
    const auto isThere = [&] { return drive.tree() == asItIsHere("tree"); };
    killAtOpening("tree", put);
    expectAll(put, isThere);
}

// The library knows the folder, but hasn't looked for new files in it yet.
TEST_P(HostKilledEarly, WhatWasAddedToAnInterruptedFolderIsNotForgotten) {
    Drive drive = shared();
    write("tree/film", noise(20_MiB));
    const QStringList put{"put", "tree"};
    killAfter(5_MiB, put);
    for (int i = 0; i < 100; ++i) write(QString("tree/%1/%1").arg(i), QByteArray::number(i));
    killAtOpening("tree", put);
    expectAll(put, [&] { return drive.tree() == asItIsHere("tree"); });
}

// Before a download, the program compares the file with the user's own one of that name, which can take long.
TEST_P(HostKilledEarly, WhatWasStillComparedIsNotForgotten) {
    Drive drive = shared();
    drive.put("film", noise(20_MiB, 1));
    drive.put("note", "text");
    write("back/film", noise(20_MiB, 2));
    write("back/note", "text");
    const QStringList get{"get", "film", "note", "back"};
    killAtOpening("back/film", get);
    expectAll(get, [&] { return QFile::exists(path("back/film (1)")); });
    EXPECT_EQ(QDir(path("back")).entryList(QDir::Files), QStringList({"film", "film (1)", "note"}));
}

// An earlier upload of the folder still goes on. The request that is interrupted is for another folder of the cloud.
TEST_P(HostKilledEarly, AnInterruptedRequestStopsNoEarlierOne) {
    Drive drive = shared();
    inSpace({"mkdir", "other"});
    write("tree/film", noise(20_MiB));
    for (int i = 0; i < 100; ++i) write(QString("tree/%1/%1").arg(i), QByteArray::number(i));
    killAfter(5_MiB, {"put", "tree"});
    const QStringList put{"put", "tree", "/other"};
    killAtOpening("tree", put);
    expectAll(put, [&] { return drive.has("tree/film") && drive.has("other/tree/film"); });
}
INSTANTIATE_TEST_SUITE_P(Every, HostKilledEarly,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

// The folder contains a file whose name the service refuses.
struct HostRefused : HostSpaces {
    void SetUp() override {
        write("tree/good", "1");
        write("tree/below/bad: 2", "2");
        inSpace({"put", "tree"}, Failure::General, "bad: 2");
    }
    void rename(const QString& from, const QString& to) { EXPECT_TRUE(QFile::rename(path(from), path(to))); }

    Drive drive = shared();
};

// As long as the local folder has the only copy of a file, "tasks" must fail, so that "cloud-host tasks && rm -r tree"
// is safe.
TEST_P(HostRefused, WhatWasStoppedIsMissingUntilItIsClearedOrPutAgain) {
    write("other", "3");
    inSpace({"stop"}, 0, "stopped");
    inSpace({"put", "other"});
    inSpace({"tasks"}, Failure::General, path("tree"));
    rename("tree/below/bad: 2", "tree/below/2");
    inSpace({"put", "tree"});
    inSpace({"tasks"});

    write("bad: 4", "4");
    inSpace({"put", "bad: 4"}, Failure::General);
    inSpace({"stop"});
    inSpace({"tasks"}, Failure::General, "stopped     bad: 4");
    inSpace({"clear", "bad: 4"});
    inSpace({"tasks"});
}

TEST_P(HostRefused, AFileWithANewNameGoesIntoTheSameFolder) {
    rename("tree/below/bad: 2", "tree/2");
    inSpace({"put", "tree"});
    inSpace({"tasks"});
    EXPECT_EQ(drive.tree(), asItIsHere("tree"));
}

// A failed file that doesn't exist any more can never arrive. "put" names it, so that the user can look for it, and
// takes it off the list.
TEST_P(HostRefused, WhatIsGoneIsNamedAndThenNoLongerMissed) {
    rename("tree/below/bad: 2", "elsewhere");
    const QString problems = run(call({"tasks"}), config).problems;
    EXPECT_EQ(problems.contains("\"put\" a folder again"), space != "classic") << problems.toStdString();
    EXPECT_FALSE(problems.contains("Rename")) << problems.toStdString();
    inSpace({"put", "tree"}, 0, "left out   tree/below/bad: 2: It isn't here any more.\n");
    inSpace({"tasks"});
    EXPECT_EQ(drive.tree(), asItIsHere("tree"));

    write("bad: 4", "4");
    write("other", "other");
    inSpace({"put", "bad: 4"}, Failure::General);
    rename("bad: 4", "4");
    inSpace({"put", "other"});
    inSpace({"tasks"}, Failure::General, "bad: 4");  // a "put" of another file must not take it off the list
    inSpace({"put", "4"}, 0, "left out   bad: 4: ");
    inSpace({"tasks"});
}

// The other failed file keeps the task of "tree" unfinished, so the next "put" goes on with it.
TEST_P(HostRefused, AFolderThatIsGoneIsNamedOnlyOnce) {
    write("tree/bad: 3/in", "3");
    inSpace({"put", "tree"}, Failure::General, "bad: 3");
    QDir(path("tree/bad: 3")).removeRecursively();
    inSpace({"put", "tree"}, Failure::General, "bad: 2");
    const Outcome outcome = run(call({"put", "tree"}), config);
    EXPECT_FALSE(outcome.problems.contains("bad: 3")) << outcome.problems.toStdString();
}

TEST_P(HostRefused, OnlyTenFailedFilesArePrinted) {
    for (int i = 10; i < 24; ++i) write(QString("tree/bad: %1").arg(i), "text");
    inSpace({"put", "tree"}, Failure::General, "and 5 more in tree, which \"tasks\" names");
}

TEST_P(HostRefused, OnlyANewNameHelpsAFolder) {
    write("tree/bad: 3/in/fine", "4");
    const Outcome outcome = run(call({"put", "tree"}), config);
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_TRUE(outcome.problems.contains("bad: 3") && !outcome.problems.contains("fine"))
        << outcome.problems.toStdString();
    const QString problems = run(call({"tasks"}), config).problems;
    EXPECT_TRUE(problems.contains("Rename") && !problems.contains("start")) << problems.toStdString();
    rename("tree/bad: 3", "tree/3");
    rename("tree/below/bad: 2", "tree/below/2");
    inSpace({"put", "tree"});
    EXPECT_EQ(drive.tree(), asItIsHere("tree"));
}

// The user replaces the folder by another one with the same name. "put" must succeed when the new folder has arrived,
// although a file of the former one has failed.
TEST_P(HostRefused, AnotherFolderOfItsNameHasToArriveItself) {
    rename("tree", "former");
    write("tree/other: 3", "3");
    inSpace({"put", "tree"}, Failure::General, "other: 3");
    rename("tree/other: 3", "tree/3");
    inSpace({"put", "tree"});
}

TEST_P(HostRefused, APictureOfTheNextMemoryCardIsUploadedThoughTheFormerOneFailed) {
    write("card/1.jpg", "of the first card");
    for (const char* request : {"reate", "UploadURL", "IUploadAndDownload"})
        service.refuse("01000001", {request, {}, 1, Requests::Always});
    inSpace({"put", "card/1.jpg"}, Failure::General);
    service.clearFaults();
    rename("card", "former");
    write("card/1.jpg", "the second card's");
    inSpace({"put", "card/1.jpg"});
    EXPECT_EQ(drive.read("1.jpg"), "the second card's");
}

// Files that were deleted in the cloud are sent again only in the classic tree. In the other spaces the second "put"
// has to name them. Otherwise the user could remove the local folder and lose them.
TEST_P(HostRefused, WhatWasDeletedInTheCloudSinceItArrivedIsNamed) {
    for (const char* name : {"tree/deleted", "tree/folder/file", "tree/gone", "tree/again"}) write(name, name);
    write("tree/good", "edited");  // the new version gets a number in its name in some spaces
    for (int i = 0; i < 200; ++i) write(QString("tree/many/%1").arg(i), QByteArray::number(i));
    inSpace({"put", "tree"}, Failure::General);
    for (const char* name : {"tree/deleted", "tree/folder", "tree/gone", "tree/again", "tree/many/7"})
        drive.trash(name);
    for (int i = 0; i < 200; ++i) QFile::setPermissions(path(QString("tree/many/%1").arg(i)), QFile::ReadOwner);
    QFile::remove(path("tree/gone"));
    inSpace({"put", "tree/again", "/tree"});
    rename("tree/below/bad: 2", "tree/below/2");
    const Outcome outcome = run(call({"put", "tree"}), config);
    QStringList missing;
    for (const QString& line : outcome.problems.split('\n').filter(QRegularExpression("^missing ")))
        missing << line.section(' ', -1);
    missing.sort();
    if (space == "classic") {
        EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
        for (const char* name : {"tree/deleted", "tree/folder/file"}) EXPECT_EQ(drive.read(name), name);
    } else {
        EXPECT_EQ(outcome.code, Failure::General);
        EXPECT_EQ(missing, QStringList({path("tree/deleted"), path("tree/folder"), path("tree/many/7")}))
            << outcome.problems.toStdString();
    }
}

INSTANTIATE_TEST_SUITE_P(Every, HostRefused,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

// Hides from this thread, and from the programs that it starts, when files were created. Some disks don't tell it.
static void hideCreationTimes() {
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, __NR_statx, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter{std::size(rules), rules};
    EXPECT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    EXPECT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

// "put" leaves out what was deleted. But if the disk of a folder isn't mounted, its files are still missing.
struct HostGone : HostSpaces {
    void expectToldApart(bool isCreationKnown) {
        // In the classic tree no task knows the top folder. So if a folder was made again, it may be another card's.
        const bool isTopKnown = space != "classic";
        QDir().mkdir(path("bare"));
        const qint64 made = QDateTime::currentSecsSinceEpoch();
        while (QDateTime::currentSecsSinceEpoch() == made) QThread::msleep(10);  // tasks note their start in seconds
        for (const char* name : {"file/bad: 1", "folder/bad: 2", "only/folder/bad: 3", "disk/bad: 4"})
            write(QString("tree/") + name, name);
        if (isTopKnown) write("tree/again/bad: 5", "5");
        write("tree/file/good", "good");
        inSpace({"put", "tree"}, Failure::General, "bad: ");
        QFile::remove(path("tree/file/bad: 1"));
        for (const char* folder : {"folder", "only/folder", "again"}) QDir(path("tree/") + folder).removeRecursively();
        write("tree/again/new", "new");
        // Without its disk, only the folder is left in which it was mounted. A program may have written to that one since.
        const QString disk = path("tree/disk");
        QDir().rename(disk, path("disk"));
        QDir().rename(path("bare"), disk);
        if (isCreationKnown && isTopKnown) write("tree/disk/by mistake", "");
        inSpace({"start"}, Failure::General);  // the uploads fail once more, and later than the files were deleted
        const Outcome outcome = run(call({"put", "tree"}), config);
        EXPECT_EQ(outcome.code, Failure::General);
        QStringList leftOut;
        for (const QString& line : outcome.problems.split('\n').filter("left out"))
            leftOut << line.section(": It", 0, 0).section("tree/", 1);
        leftOut.sort();
        EXPECT_EQ(leftOut,
                  QStringList({"again/bad: 5", "file/bad: 1", "folder", "only/folder"}).mid(isTopKnown ? 0 : 1));
        inSpace({"tasks"}, Failure::General, "bad: 4");

        QDir(disk).removeRecursively();
        QDir().rename(path("disk"), disk);
        QFile::remove(disk + "/bad: 4");
        inSpace({"put", "tree"});
        inSpace({"tasks"});
    }
};
TEST_P(HostGone, WhatWasDeletedIsNotTakenForWhatIsOnAMissingDisk) {
    shared();
    expectToldApart(true);
}
TEST_P(HostGone, ADiskNeedNotTellWhenFoldersWereMade) {
    shared();
    std::thread([this] {
        hideCreationTimes();
        expectToldApart(false);
    }).join();
}
// Some programs delete their whole folder and write all files again.
TEST_P(HostGone, AFolderThatWasMadeAgainMayHaveFilesOfTheSameNames) {
    shared();
    write("tree/folder/film", noise(20_MiB));
    killAfter(5_MiB, {"put", "tree"});
    QDir(path("tree/folder")).removeRecursively();
    write("tree/folder/film", "made again");
    const Outcome outcome = run(call({"put", "tree"}), config);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_FALSE(outcome.problems.contains("left out")) << outcome.problems.toStdString();
    const bool comesBeside = !space.contains(":") && space != "classic";
    EXPECT_EQ(outcome.output.contains("uploaded   tree/folder as folder(1)\n"), comesBeside)
        << outcome.output.toStdString();
    if (space != "classic") inSpace({"tasks"});  // there, the first film may be on another card
}
INSTANTIATE_TEST_SUITE_P(Every, HostGone,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

// A memory card with a film that has arrived in part and a file that the service refuses. The cards of one camera all
// have the same path.
struct HostCards : HostSpaces {
    void SetUp() override {
        write("card/bad: 1", "1");
        write("card/deep/below/2", "2");
        inSpace({"put", "card"}, Failure::General, "bad: 1");
        write("card/deep/film", noise(20_MiB));
        killAfter(5_MiB, {"put", "card"});
    }
    void rename(const QString& from, const QString& to) { EXPECT_TRUE(QFile::rename(path(from), path(to))); }
    // Replaces what same::noteFolder() has stored in the tasks of folders (top) and files (file). Empty texts stand for
    // cards whose ids the system doesn't know. If `top` is "unchanged", folders keep what they have.
    void noteFolders(const QString& top, const QString& file) const {
        DbBase::setDataFolder(path("cloud-host"));
        DbBase store("clouddb", AccountNetConfig::instance()->values().databasePassword, "..");
        for (const QString table : {"DownUpTasks", "MountDownUpTasks", "CloudFile"}) {
            QMap<int, QString> stamps;
            SqlQuery rows(store.db());
            ASSERT_TRUE(rows.run("SELECT id, localStamp FROM " + table + " WHERE localStamp <> ''"));
            while (rows.next()) stamps[rows.intValue(0)] = rows.stringValue(1);
            for (auto row = stamps.cbegin(); row != stamps.cend(); ++row) {
                const QString stamp = row->contains(' ') ? row->section(' ', 0, 3) + file : top;
                if (stamp == "unchanged") continue;
                ASSERT_TRUE(store.run("UPDATE " + table + " SET localStamp=? WHERE id=?", stamp, row.key()));
            }
        }
    }
    // The first card is back.
    void expectThatTheFilmStillArrives() {
        QDir(path("card")).removeRecursively();
        rename("first", "card");
        inSpace({"put", "card"}, Failure::General, "bad: 1");
        const FileTree tree = drive.tree();
        const auto isFilm = [film = asItIsHere("card")["card/deep/film"]](const auto& entry) {
            return entry.second == film;
        };
        EXPECT_TRUE(std::any_of(tree.begin(), tree.end(), isFilm));
    }

    Drive drive = shared();
};

TEST_P(HostCards, WhatTheNextCardLacksStaysInTheList) {
    rename("card", "first");
    write("card/deep/3", "3");
    inSpace({"put", "card"});
    inSpace({"tasks"}, Failure::General, "failed");
    expectThatTheFilmStillArrives();
}

// Without an id, the next card counts as the first one. So "put" misses the film and fails. But in the classic tree,
// "put" only waits for the files that are here.
TEST_P(HostCards, WhatIsMissingStaysInTheListIfTheCardsHaveNoIds) {
    noteFolders({}, {});
    rename("card", "first");
    for (const char* name : {"card/deep/3", "card/4"}) {
        write(name, name);
        if (space == "classic")
            inSpace({"put", "card"});
        else
            inSpace({"put", "card"}, Failure::General, "may be on another memory card");
        inSpace({"tasks"}, Failure::General, "film");
    }
    expectThatTheFilmStillArrives();
}

TEST_P(HostCards, WhatWasDeletedOnTheSameCardIsNoLongerMissed) {
    rename("card/bad: 1", "card/1");
    QDir(path("card/deep")).removeRecursively();
    const Outcome outcome = run(call({"put", "card"}), config);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_TRUE(outcome.problems.contains("left out   card/deep: It isn't here any more.\n"));
    EXPECT_TRUE(outcome.output.startsWith("uploaded   card, ")) << outcome.output.toStdString();
    inSpace({"tasks"});
}

// The task has no stamp if the file vanished while the folder was being scanned. If an older version of the file had
// arrived, the task still has that stage.
TEST_P(HostCards, WhatWasDeletedIsNoLongerMissedWhateverItsTaskKnows) {
    DbBase::setDataFolder(path("cloud-host"));
    DbBase store("clouddb", AccountNetConfig::instance()->values().databasePassword, "..");
    for (const QString table : {"DownUpTasks", "MountDownUpTasks"})
        ASSERT_TRUE(store.run("UPDATE " + table + " SET localStamp='', status2=? WHERE error<>0", int(STAGE_DONE)));
    rename("card/bad: 1", "card/1");
    inSpace({"put", "card"});
}

TEST_P(HostCards, WhatWasOnACardInsideTheFolderStaysInTheList) {
    noteFolders("unchanged", " card:7F36-734E");
    QDir(path("card/deep")).removeRecursively();
    run(call({"put", "card"}), config);
    EXPECT_TRUE(run({"tasks"}, config).output.contains("film"));
}

INSTANTIATE_TEST_SUITE_P(Every, HostCards,
                         testing::Values("personal", "safe", "family:Miller", "group:Miller", "mount", "classic"));

struct HostMoves : HostSpaces {};

// The service goes on with a copy or move even if it can't answer a question about it. If the program ended with an
// error, the user would repeat the command and have everything twice.
TEST_P(HostMoves, QuestionsThatFailAreAskedAgain) {
    Drive drive = shared();
    drive.put("deep/a/file", "text");
    drive.put("deep/b", "text");
    service.keepTasksRunning(1);
    for (const QStringList& arguments :
         {QStringList{"mv", "deep/a", "/"}, {"cp", "deep/b", "/"}, {"cp", "a", "deep"}}) {
        for (const char* question : {"/task/get", "/queryBatchOprTaskDetail"}) service.fail(502, {question, {}, 1, 2});
        inSpace(arguments);
    }
    FileTree expected = drive.tree();
    EXPECT_EQ(expected.size(), 7u);
    for (const char* name : {"a/", "a/file", "b", "deep/", "deep/a/", "deep/a/file", "deep/b"})
        EXPECT_EQ(expected.count(name), 1u) << name;
    inSpace({"mv", "a", "deep"}, Failure::General, "/deep/a is there already");
    for (const char* question : {"/task/get", "/queryBatchOprTaskDetail"})
        service.fail(502, {question, {}, 1, Requests::Always});
    inSpace({"mv", "b", "a"}, Failure::General, "may do it all the same");
    for (const char* beginning : {"/file/batchCopy", "/createBatchOprTask"}) service.loseAnswer({beginning});
    inSpace({"cp", "deep/b", "a"}, Failure::ServiceUnreachable, "may do it all the same");
    // If the answer to "mkdir" is lost, the command fails only in families and groups. In the other spaces the request
    // is sent again, which can't make a second folder.
    if (!space.contains(':')) return;
    for (const char* beginning : {"createCloudDoc", "createCatalog"}) service.loseAnswer({beginning});
    inSpace({"mkdir", "new"}, Failure::ServiceUnreachable, "may do it all the same");
}

INSTANTIATE_TEST_SUITE_P(Every, HostMoves,
                         testing::Values("personal", "family:Miller", "group:Miller", "mount", "classic"));
INSTANTIATE_TEST_SUITE_P(Every, HostSpaces, testing::Values("family:Miller", "group:Miller"));
INSTANTIATE_TEST_SUITE_P(Every, HostStoppedLate,
                         testing::Values("personal", "safe", "family:Miller", "mount", "classic"));
INSTANTIATE_TEST_SUITE_P(Every, HostKilled, testing::Values("family:Miller", "group:Miller", "mount", "classic"));

// The classic tree has no tasks for folders. Until a folder is scanned, no list shows that something is missing. So
// "tasks" must also wait for scans.
TEST_F(HostAtWork, WhatIsStillToBeFoundIsWaitedFor) {
    write("tree/in/deep", "deep");
    write("tree/top", "top");
    QProcess killed;
    service.before({"ICatalog"}, [&] { ::kill(pid_t(killed.processId()), SIGKILL); });
    start(killed, {"--space", "classic", "put", "tree"}, config);
    EXPECT_EQ(finish(killed).code, -SIGKILL);
    EXPECT_FALSE(service.drive().has("tree/top"));
    EXPECT_EQ(run({"tasks"}, config).code, 0);
    EXPECT_EQ(service.read("tree/in/deep"), "deep");
    EXPECT_EQ(service.read("tree/top"), "top");

    // A folder that the service refuses stays in the list as failed. "tasks" fails until "start" has tried again.
    write("other/in/deep", "other");
    service.refuse("200000650", {"ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(run({"--space", "classic", "put", "other"}, config).code, 0);
    EXPECT_NE(run({"tasks"}, config).code, 0);
    service.clearFaults();
    EXPECT_EQ(run({"start"}, config).code, 0);
    EXPECT_EQ(run({"tasks"}, config).code, 0);
    EXPECT_EQ(service.read("other/in/deep"), "other");
}

// While "get" requests a download, the library finds files for an upload of an earlier process. "get" must not take
// them for its own.
TEST_F(HostAtWork, WhatIsFoundMeanwhileBelongsToNoOtherRequest) {
    write("tree/in/deep", "deep");
    service.mounted().put("a/film", "text");
    QDir(home.path()).mkdir("back");
    QProcess killed;
    service.before({"ICatalog"}, [&] { ::kill(pid_t(killed.processId()), SIGKILL); });
    start(killed, {"--space", "classic", "put", "tree"}, config);
    EXPECT_EQ(finish(killed).code, -SIGKILL);
    service.clearFaults();
    const QDeadlineTimer limit(20000);
    std::atomic<bool> isAsked{false};
    service.before({"ICatalog"}, [&] {
        while (!isAsked && !limit.hasExpired()) QThread::msleep(2);
    });
    service.before({"/file/list", {}, 2, 1}, [&] {
        isAsked = true;
        while (service.tree().count("tree/in/deep") == 0 && !limit.hasExpired()) QThread::msleep(2);
    });
    const Outcome outcome = run({"--space", "mount", "get", "a", "back"}, config);
    EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
    EXPECT_FALSE(limit.hasExpired());
}

// In the classic tree only files have tasks. The program must still report a whole folder in one line.
TEST_F(HostAtWork, AFolderOfTheClassicTreeIsToldInOneLine) {
    for (int i = 0; i < 4; ++i) write(QString("tree/%1/%1").arg(i), QByteArray::number(i));
    QDir(home.path()).mkdir("back");
    const QStringList put{"--space", "classic", "put", "tree"}, get{"--space", "classic", "get", "tree", "back"};
    for (const QStringList& arguments : {put, put, get}) {  // the second time nothing is sent
        const Outcome outcome = run(arguments, config);
        EXPECT_EQ(outcome.code, 0) << outcome.problems.toStdString();
        EXPECT_EQ(outcome.output, QString(arguments == get ? "downloaded" : "uploaded  ") + " tree, 4 bytes\n");
    }
    write("taken/tree", "a file");
    service.drive().makeFolder("empty");
    const Outcome others = run({"--space", "classic", "get", "empty", "tree", "taken"}, config);
    EXPECT_EQ(others.output, "downloaded empty, 0 bytes\ndownloaded tree (1), 4 bytes\n");
    write("tree/bad: 5", "5");
    const Outcome outcome = run(put, config);
    EXPECT_NE(outcome.code, 0);
    EXPECT_FALSE(outcome.output.contains("uploaded")) << outcome.output.toStdString();
}

// Two downloads go into the same local folder, each by the path of another symbolic link. The last command names the
// folder itself and must find both.
TEST_F(HostAtWork, WhatFailsInTheClassicTreeIsNoSuccessWhicheverNameItsFolderHas) {
    QDir(home.path()).mkdir("back");
    const QStringList names{"a", "b"}, get{"--space", "classic", "get"};
    for (const QString& name : names) {
        service.put(name, noise(8_MiB, 1));
        QFile::link(path("back"), path("to " + name));
        service.slow(1_MiB);
        const int before = QDir(path("back")).entryList(QDir::Files).size();
        QProcess process;
        start(process, get + QStringList{name, "to " + name}, config);
        const QDeadlineTimer limit(120000);
        while (QDir(path("back")).entryList(QDir::Files).size() == before && !limit.hasExpired()) QThread::msleep(2);
        process.kill();
        process.waitForFinished();
    }
    service.clearFaults();
    service.drive().setAudit("b", 3);
    const Outcome outcome = run(get + names + QStringList("back"), config);
    EXPECT_EQ(readFile(path("back/a")), service.read("a"));
    EXPECT_NE(outcome.code, 0) << outcome.output.toStdString();
}

TEST_F(HostAtWork, AFolderOfTheClassicTreeThatSomethingWasStoppedInHasNotBeenDownloaded) {
    service.put("tree/film", noise(20_MiB, 1));
    service.put("tree/note", "text");
    QDir(home.path()).mkdir("back");
    service.slow(1_MiB);
    QProcess process;
    start(process, {"--space", "classic", "get", "tree", "back"}, config);
    const QDeadlineTimer limit(120000);
    while (!QFile::exists(path("back/tree/note")) && !limit.hasExpired()) QThread::msleep(2);
    EXPECT_EQ(run({"stop", "film"}, config).code, 0);
    const Outcome outcome = finish(process);
    EXPECT_EQ(outcome.code, Failure::General);
    EXPECT_FALSE(outcome.output.contains("downloaded")) << outcome.output.toStdString();
}

// "tasks" must fail, although the library's lists lack stopped files and what the scan hadn't found before the kill.
TEST_F(HostAtWork, WhatIsStoppedAfterAKillIsMissing) {
    const struct {
        const char *space, *making;  // making: the request that makes the folder in the cloud
    } cases[] = {{"personal", "/file/create"}, {"mount", "/file/create"}, {"classic", "ICatalog"}};
    for (const auto& [space, making] : cases) {
        SCOPED_TRACE(space);
        write("tree/in/deep", "deep");
        QProcess killed;
        service.before({making}, [&, process = &killed] { ::kill(pid_t(process->processId()), SIGKILL); });
        start(killed, {"--space", space, "put", "tree"}, config);
        EXPECT_EQ(finish(killed).code, -SIGKILL);
        EXPECT_TRUE(run({"stop"}, config).output.contains("stopped"));
        EXPECT_EQ(run({"tasks"}, config).code, Failure::General);
        EXPECT_EQ(run({"clear"}, config).code, 0);
        EXPECT_EQ(run({"tasks"}, config).code, 0);
    }
}

TEST_F(HostTest, ASpaceThatIsNotThereIsNamed) {
    Cloud service;
    service.family("Miller");
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
    EXPECT_TRUE(run({"--space", "family:Smith", "ls"}, config).problems.contains("no family \"Smith\". Yours: Miller"));
    EXPECT_EQ(run({"--space", "family", "ls"}, config).code, Failure::BadUsage);
}

// If the program took half of a list for the whole, a download of everything would lack files without a word.
TEST_F(HostAtWork, AListThatLacksAPageIsNoSuccess) {
    const struct {
        Drive drive;
        const char *space, *list, *answer;
        int first;
    } cases[] = {
        {service.family("Miller"), "family:Miller", "queryContentList",
         R"({"result":{"resultCode":"0"},"totalCount":1})", 2},
        {service.group("Miller"), "group:Miller", "queryGroupContentList",
         R"({"result":{"resultCode":"0"},"getGroupContentResult":{"nodeCount":1}})", 2},
        {service.drive(), "classic", "ICatalog",
         R"(<result resultCode="0"><getDiskResult><nodeCount>1</nodeCount></getDiskResult></result>)", 1},
    };
    for (auto [drive, space, list, answer, first] : cases) {
        for (int i = 0; i < 201; ++i) drive.put(QString::number(1000 + i), "text");
        service.clearFaults();
        service.replaceAnswer(200, answer, {list, {}, first});
        const Outcome outcome = run({"--space", space, "ls"}, config);
        EXPECT_EQ(outcome.code, Failure::General) << space;
        EXPECT_TRUE(outcome.problems.contains("no usable answer")) << outcome.problems.toStdString();

        // If files are deleted between two pages, others move to the page before. The program must still list each file
        // once.
        service.before({list, {}, first + 1}, [&drive = drive] { drive.remove("1100"), drive.remove("1000"); });
        const QString all = run({"--space", space, "ls"}, config).output;
        for (int i = 1; i < 201; ++i)
            EXPECT_EQ(all.count(QString::number(1000 + i)), i == 100 ? 0 : 1) << space << " " << i;
        // If another file comes for each one that goes, the number of files stays the same.
        drive.put("1201", "text"), drive.put("1202", "text");
        service.before({list, {}, first + 1}, [&drive = drive] { drive.remove("1001"), drive.put("1203", "text"); });
        const QString exchanged = run({"--space", space, "ls"}, config).output;
        for (int i = 2; i < 204; ++i)
            EXPECT_EQ(exchanged.count(QString::number(1000 + i)), i == 100 ? 0 : 1) << space << " " << i;
    }
}

TEST_F(HostAtWork, WhatKeepsItsNameStaysWhereItIsWhenItIsToHaveAnother) {
    for (Drive drive : {service.mounted(), service.safeBox()}) drive.put("folder/file", "text");
    for (const char* space : {"mount", "safe"}) {
        const Outcome outcome = run({"--space", space, "mv", "folder/file", "/other"}, config);
        EXPECT_TRUE(outcome.problems.contains("keeps its name")) << outcome.problems.toStdString();
    }
    for (Drive drive : {service.mounted(), service.safeBox()}) EXPECT_EQ(drive.read("folder/file"), "text");
}

// "spaces" shows a word for each space. If the user types this word, exactly that space must open.
TEST_F(HostAtWork, TheSpacesAreShownWithTheWordsForThem) {
    QVector<Drive> drives;
    for (const char* name : {"Home", "Miller's & Co", "", "Tab\there", "a:/b"}) drives << service.family(name);
    drives << service.group("Friends") << service.shared("Friends");  // the second one is both a family and a group
    for (int i = 0; i < drives.size(); ++i) drives[i].put("file " + QString::number(i), "text");
    const Outcome spaces = run({"spaces"}, config);
    EXPECT_EQ(spaces.code, 0) << spaces.problems.toStdString();
    EXPECT_TRUE(spaces.output.contains(" family:Home\n")) << spaces.output.toStdString();
    QStringList found;
    for (const QString& line : spaces.output.split('\n').filter(QRegularExpression("^(Family|Group)"))) {
        QProcess shell;
        shell.setProcessEnvironment(environment(config, Cloud::Password));
        shell.start("sh", {"-c", "\"$CLOUD_HOST\" --space " + line.mid(26) + " ls"});
        found << finish(shell).output.section(' ', -1).trimmed();
    }
    found.sort();
    EXPECT_EQ(found, QStringList({"0", "1", "2", "3", "4", "5", "6", "6"})) << spaces.output.toStdString();
}

TEST_F(HostTest, TheSafeBoxWantsItsPassword) {
    Cloud service;
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
    write("tree/a.txt", "first");
    write("tree/b.bin", noise(6 << 20, 1));
    const auto inSafe = [&](const QStringList& arguments) {
        return run(QStringList{"--space", "safe"} + arguments, config).code;
    };
    safePassword = "wrong";
    EXPECT_EQ(inSafe({"ls"}), Failure::LoginRefused);
    safePassword = AccountDetails::SafeBoxPassword;
    ASSERT_EQ(inSafe({"put", "tree"}), 0);
    EXPECT_EQ(service.safeBox().read("tree/b.bin"), noise(6 << 20, 1));
    EXPECT_TRUE(service.tree().empty()) << "nothing of it is on the disk itself";

    EXPECT_EQ(inSafe({"mkdir", "deep"}), 0);
    EXPECT_EQ(inSafe({"mv", "tree/a.txt", "deep"}), 0);
    EXPECT_EQ(inSafe({"rm", "tree/b.bin"}), 0);
    QDir(home.path()).mkdir("back");
    EXPECT_EQ(inSafe({"get", "/", "back"}), 0);
    EXPECT_EQ(localTree(path("back")), service.safeBox().tree());
    EXPECT_EQ(service.safeBox().read("deep/a.txt"), "first");
    EXPECT_EQ(inSafe({"cp", "deep/a.txt", "personal:/"}), Failure::General);
    expectNoSecretsLeft(service);
}

struct HostWithoutFiles : HostSpaces {
    static void limitFiles(const QProcess& process, rlim_t most) {
        rlimit limit{};
        prlimit(pid_t(process.processId()), RLIMIT_NOFILE, nullptr, &limit);
        limit.rlim_cur = most;
        prlimit(pid_t(process.processId()), RLIMIT_NOFILE, &limit, nullptr);
    }
    static rlim_t filesOf(const QProcess& process) {
        return QDir(QString("/proc/%1/fd").arg(process.processId())).entryList(QDir::System | QDir::Files).size();
    }
    // Returns whether all threads have started. If the process ran out of open files before that, Qt would end it.
    bool hasAllThreads(const QProcess& process) {
        const int classicWorkers = std::string(GetParam()) == "classic" ? 15 : 0, pacing = 1;
        const QDir threads(QString("/proc/%1/task").arg(process.processId()));
        QByteArrayList names;
        for (const QString& id : threads.entryList(QDir::Dirs | QDir::NoDotAndDotDot))
            names << readFile(threads.filePath(id + "/comm")).trimmed();
        return names.contains("presence") && names.contains("links") &&
               names.count("QThread") >= classicWorkers + pacing;
    }
    // Runs a transfer. While it waits for its first address, the process loses the right to open more files. Later
    // "start" must finish the transfer.
    void transfer(const QStringList& arguments) {
        std::promise<void> limited;
        const std::shared_future<void> isLimited = limited.get_future().share();
        std::atomic<bool> hasBegun{false};
        beforeEachAddress([&] {
            hasBegun = true;
            isLimited.wait();
        });
        QProcess process;
        start(process, call(arguments), config);
        EXPECT_TRUE(eventually([&] { return hasBegun && hasAllThreads(process); }));
        limitFiles(process, filesOf(process));
        limited.set_value();
        const QString problems = finish(process).problems;
        EXPECT_TRUE(problems.contains("too many files")) << problems.toStdString();
        service.clearFaults();
        inSpace({"start"});
    }
};

TEST_P(HostWithoutFiles, TransfersGoOnWhenThereAreSomeAgain) {
    Drive drive = shared();
    QStringList up{"put"}, down{"get"};
    for (int i = 0; i < 20; ++i) {
        down << QString::number(i);
        up << "here/" + down.last();
        write(up.last(), noise(i % 10 ? 300'000 : 10_MiB, quint32(i)));  // large ones have parts
    }
    const FileTree all = localTree(path("here"));
    transfer(up << "/");
    EXPECT_EQ(drive.tree(), all);
    QDir(home.path()).mkdir("back");
    transfer(down << "back");
    EXPECT_EQ(localTree(path("back")), all);
}
INSTANTIATE_TEST_SUITE_P(Every, HostWithoutFiles, testing::Values("personal", "group:Miller", "mount", "classic"));

struct HostCutOff : HostSpaces {
    // Starts a transfer, during which the service vanishes. Returns when the user was told.
    void loseService(QProcess& process, const QStringList& arguments, const std::function<void()>& vanish) {
        beforeEachAddress(vanish);
        start(process, call(arguments), config);
        awaitOutage(process);
    }
    const Requests all{"/", {}, 1, Requests::Always};
};

TEST_P(HostCutOff, ATransferGoesOnWhenTheServiceIsBack) {
    Drive drive = shared();
    for (const char* name : {"1", "2", "below/3", "below/deep/4", "below/deep/down/5"})
        write(QString("tree/") + name, name);
    const FileTree whole = asItIsHere("tree");
    QProcess put;
    loseService(put, {"put", "tree"}, [this] { service.cutAfter(0, all); });
    service.clearFaults();
    // A gateway may answer before the service does. The program looks whether the service is back by listing a folder.
    std::atomic<int> looks{0};
    service.errorPage(all);
    service.before({"/file/list", {}, 1, Requests::Always}, [&] { ++looks; });
    EXPECT_TRUE(eventually([&] { return looks > 3; }));
    service.clearFaults();
    const Outcome outcome = finish(put);
    EXPECT_EQ(outcome.code, 0) << outcome.output.toStdString();
    EXPECT_EQ(drive.tree(), whole);

    QDir(home.path()).mkdir("back");
    QProcess get;
    loseService(get, {"get", "tree", "back"}, [this] { service.errorPage(all); });
    EXPECT_EQ(kill(pid_t(get.processId()), SIGINT), 0);
    EXPECT_EQ(finish(get).code, Failure::Interrupted);
    service.clearFaults();
    inSpace({"tasks"}, 0);
    EXPECT_EQ(localTree(path("back")), whole);
}
INSTANTIATE_TEST_SUITE_P(Every, HostCutOff, testing::Values("personal", "group:Miller", "mount", "classic"));
