/*
 * Starts real programs and checks how they are found, measured, awaited and ended, and how a
 * program that runs to its end is held to limits of time and size. The first test follows one
 * process through its whole life, so its steps depend on their order: the entry found after the
 * start serves all later calls, up to those made when the process is gone. The others cover a
 * program that can't be started, the documents folder and runProgram().
 */
#include "platform/processes.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>
#include <thread>

#include "peer.h"
#include "wholefiles.h"

namespace {
// Asks again and again for up to ten seconds, for states that another process reaches in its own
// time. The condition is tested at least once.
template <class Condition>
bool becomesTrue(Condition condition) {
    QElapsedTimer timer;
    timer.start();
    while (!condition()) {
        if (timer.hasExpired(10000)) return false;
        std::this_thread::yield();
    }
    return true;
}
}  // namespace

TEST(Processes, ACompanionIsStartedFoundMeasuredAndEnded) {
    QTemporaryDir dir;
    const QString name = "Companion" + QString::number(getpid()) + ".exe";  // this test may run several times at once
    const QString program = dir.filePath(name);
    ASSERT_TRUE(QFile::copy("/bin/sleep", program));
    QFile own(dir.filePath("own"));
    ASSERT_TRUE(own.open(QIODevice::WriteOnly));
    // Qt opens files with the close-on-exec flag, which would hide a missing close in
    // startProcess(), so the flag is cleared here.
    ASSERT_EQ(fcntl(own.handle(), F_SETFD, 0), 0);  // new processes inherit `own`, unless startProcess() closes it
    const qint64 id = startProcess(program, {"600"});
    ASSERT_NE(id, 0);
    ProcessEntry found;
    ASSERT_TRUE(becomesTrue([&] { return bool(found = findProcess(name.toUpper())); }));
    EXPECT_EQ(found.id, id);
    // The search ignores case unless told otherwise. The name has small letters, so its upper-case
    // form must fail in an exact search.
    EXPECT_FALSE(findProcess(name.toUpper(), Qt::CaseSensitive));
    EXPECT_EQ(QFile::symLinkTarget(QString("/proc/%1/fd/1").arg(id)), "/dev/null");
    const QDir files(QString("/proc/%1/fd").arg(id));
    EXPECT_TRUE(becomesTrue([&] {  // while the program starts, it has its libraries open, too
        return files.entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot) == QStringList({"0", "1", "2"});
    }));
    ProcessMemory memory;
    ASSERT_TRUE(readProcessMemory(id, memory));
    EXPECT_GT(memory.workingSet, 0);

    // Another process had this id before. Its entry must not end the new process.
    ProcessEntry earlier = found;
    // The id alone doesn't identify a process, because the system uses ids again; the start time
    // belongs to it. endProcess() still returns true, since the process that is meant is already
    // gone.
    earlier.started -= 1;
    EXPECT_TRUE(endProcess(earlier));
    EXPECT_TRUE(findProcess(found.executable));

    // An update may replace the program file. The running process must still be found.
    ASSERT_TRUE(QFile::remove(program));
    EXPECT_TRUE(findProcess(found.executable));

    const QByteArray settings = qgetenv("XDG_CONFIG_HOME");
    // The companion inherited the earlier setting when it was started, so from here on it and this
    // process have different configuration folders.
    qputenv("XDG_CONFIG_HOME", dir.path().toUtf8());
    EXPECT_FALSE(findProcess(found.executable)) << "it belongs to another installation";
    qputenv("XDG_CONFIG_HOME", settings);

    // The companion sleeps for 600 seconds, so this short wait must run out and say so.
    EXPECT_FALSE(awaitProcessEnd(found, 10));
    EXPECT_TRUE(endProcess(found));
    EXPECT_TRUE(awaitProcessEnd(found, 60000));
    EXPECT_FALSE(findProcess(found.executable));
    // Ending a process that has ended counts as success, whereas its memory can no longer be read.
    EXPECT_TRUE(endProcess(found));
    EXPECT_FALSE(readProcessMemory(id, memory));
}

TEST(Processes, AMissingProgramIsNotStarted) { EXPECT_EQ(startProcess("/nowhere/program", {}), 0); }

TEST(Processes, TheDocumentsFolderIsWhereTheUserPutIt) {
    QTemporaryDir home;
    EXPECT_EQ(documentsFolderOf(home.path()), home.path() + "/Documents");
    ASSERT_TRUE(QDir(home.path()).mkdir(".config"));
    // The entry isn't in the first line, and its $HOME must be replaced by the folder passed in,
    // not by the HOME of the test's environment.
    writeFile(home.filePath(".config/user-dirs.dirs"),
              "# written by hand\nXDG_MUSIC_DIR=\"/music\"\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n");
    EXPECT_EQ(documentsFolderOf(home.path()), home.path() + "/Dokumente");
}

TEST(Processes, AProgramRunsToItsEndWithinItsLimits) {
    constexpr ProgramLimits Patient{60000, 1000}, Hasty{50, 1000};
    QTemporaryDir dir;
    QByteArray output;
    // After "-c" and the script, sh takes the next argument as $0. It must arrive as it is: if a
    // shell saw it on the way, "$(a; b)" would be run as commands. The output holds both streams,
    // and the result is the exit code.
    EXPECT_EQ(runProgram("sh", {"-c", "pwd; echo \"$0\" >&2; exit 3", "$(a; b)"}, dir.path(), Patient, output), 3);
    EXPECT_EQ(output, dir.path().toUtf8() + "\n$(a; b)\n");
    EXPECT_EQ(runProgram("sleep", {"100"}, dir.path(), Hasty, output), NotFinished);
    EXPECT_EQ(runProgram("no such program", {}, dir.path(), Patient, output), NotFinished);
    // This program would run and print for ever, so the limit on the output has to stop it long
    // before the patient time limit.
    EXPECT_EQ(runProgram("yes", {}, dir.path(), Patient, output), NotFinished) << "without end";
    // The size limit holds for files, too: dd wants to write 5000 bytes where 1000 are allowed, so
    // it must fail and leave no more than 1000.
    EXPECT_NE(runProgram("dd", {"if=/dev/zero", "of=large", "bs=5000", "count=1"}, dir.path(), Patient, output), 0);
    EXPECT_LE(QFileInfo(dir.filePath("large")).size(), 1000);
}
