/*
 * Checks that settings survive restarts, damaged files, full disks, other processes and concurrent
 * threads. The settings live in a singleton for the whole process, so the fixture destroys and
 * reopens it to play a restart; what is read after that comes from the file and not from memory.
 * Failures are caused on purpose, with LoggedLines keeping or counting the messages they produce.
 */
#include "base/settings.h"

#include <gtest/gtest.h>

#include <QDir>
#include <atomic>
#include <thread>
#include <vector>

#include "tests/base/testkit.h"
#include "tests/platform/fulldisk.h"
#include "tests/platform/wholefiles.h"

namespace {
class Settings : public testing::Test {
protected:
    // The singleton outlives a test, while the temporary folder doesn't. Without this, the next
    // test would start with the values and the path of the one before.
    void TearDown() override { SettingsSingleton::destroy(); }

    // Plays a restart of the program and notes in isOpen whether the file could be opened. The
    // returned reference is good until the next call, which destroys the object behind it.
    SettingsSingleton& reopened() {
        SettingsSingleton::destroy();
        isOpen = SettingsSingleton::instance()->open(path);
        return *SettingsSingleton::instance();
    }

    QTemporaryDir dir;
    // Initialised from dir, so it must be declared after it.
    QString path = dir.filePath("client/settings.json");
    bool isOpen = false;
};
}  // namespace

TEST_F(Settings, OutliveTheProcess) {
    EXPECT_EQ(reopened().getValue("UploadTaskThreads", false, 3).toInt(), 3);
    EXPECT_TRUE(SettingsSingleton::instance()->setValue("UploadTaskThreads", 5, false));
    EXPECT_TRUE(SettingsSingleton::instance()->setValue("cloudDir", QString("/home/ä/\"x\"")));

    EXPECT_EQ(reopened().getValue("UploadTaskThreads", false, 3).toInt(), 5);
    EXPECT_EQ(SettingsSingleton::instance()->getValue("cloudDir").toString(), "/home/ä/\"x\"");
    // The last argument is the default value, also if it is a bool. With three arguments, the second has no effect.
    EXPECT_EQ(SettingsSingleton::instance()->getValue("UPLOADSLICESIZE", 5242880).toLongLong(), 5242880);
    EXPECT_TRUE(SettingsSingleton::instance()->getValue("NotSupportsSliceUpload", true).toBool());
}

TEST_F(Settings, ADamagedFileIsKeptUnderAnotherName) {
    reopened();
    // A text cut off in the middle, an empty file, and valid JSON that is not an object. Opening
    // must succeed each time, with no values and one message.
    for (const char* damaged : {"{\"cloudDir\": \"/ho", "", "[1, 2]"}) {
        LoggedLines log;
        writeFile(path, damaged);
        EXPECT_FALSE(reopened().getValue("cloudDir").isValid());
        EXPECT_TRUE(isOpen);
        // The next change must work as usual after the damaged content was set aside.
        EXPECT_TRUE(SettingsSingleton::instance()->setValue("bDormancy", "1"));
        EXPECT_EQ(log.with("settings are damaged").size(), 1);
    }
    const QDir folder = QFileInfo(path).dir();
    QStringList kept;
    for (const QString& name : folder.entryList({"settings.json.damaged-*"}, QDir::Files)) {
        kept << readFile(folder.filePath(name));
    }
    // The order of the file names need not be that of the rounds, so the contents are sorted: the
    // empty one, then the bracket, then the brace.
    kept.sort();
    EXPECT_EQ(kept, QStringList({"", "[1, 2]", "{\"cloudDir\": \"/ho"}));
}

TEST_F(Settings, AFileThatCannotBeUsedIsLeftAlone) {
    ASSERT_TRUE(QDir().mkpath(path));  // a folder has the file's name
    LoggedLines quiet(level::critical);
    reopened();
    EXPECT_FALSE(isOpen);
    // Without a usable file, a change still succeeds and can be read back from memory.
    EXPECT_TRUE(SettingsSingleton::instance()->setValue("a", 1));
    EXPECT_EQ(SettingsSingleton::instance()->getValue("a").toInt(), 1);
    EXPECT_TRUE(QFileInfo(path).isDir());

    LoggedLines log;
    path = "/dev/null/settings.json";  // its folder can't be made
    reopened();
    EXPECT_FALSE(isOpen);
    EXPECT_EQ(log.all().size(), 1);
}

TEST_F(Settings, AFullDiskLeavesWhatWasStored) {
    EXPECT_TRUE(reopened().setValue("cloudDir", "/home"));
    {
        const LoggedLines quiet(level::critical);
        const FullDisk full;
        // The value alone is as long as FullDisk::room, so it can't be stored. The block then ends
        // the full disk before the file is read again.
        EXPECT_FALSE(SettingsSingleton::instance()->setValue("long", QString(FullDisk::room, 'x')));
    }
    EXPECT_EQ(reopened().getValue("cloudDir").toString(), "/home");
}

TEST_F(Settings, AChangeKeepsWhatAnotherProcessHasWritten) {
    reopened().setValue("own", 1);
    // Plays another process that writes the file while this one has it open and doesn't know of
    // the key other.
    writeFile(path, R"({"own": 1, "other": 2})");
    {
        const LoggedLines quiet(level::critical);
        const FullDisk full;
        // This write fails, but the change must not be lost: the next successful one has to store
        // it too. That one must also take over other from the file instead of overwriting it with
        // what this process remembers.
        SettingsSingleton::instance()->setValue("long", QString(FullDisk::room, 'x'));
    }
    EXPECT_TRUE(SettingsSingleton::instance()->setValue("own", 3));
    const SettingsSingleton& stored = reopened();
    EXPECT_EQ(stored.getValue("own").toInt(), 3);
    EXPECT_EQ(stored.getValue("other").toInt(), 2);
    EXPECT_EQ(stored.getValue("long").toString().size(), FullDisk::room) << "the disk was full before";
}

TEST_F(Settings, ManyThreadsLoseNoChange) {
    reopened();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([thread] {
            for (int i = 0; i < 25; ++i) {
                // Each thread writes its own keys, such as 2-7, so a missing one means that a
                // concurrent write replaced it.
                SettingsSingleton::instance()->setValue(QString("%1-%2").arg(thread).arg(i), i);
                EXPECT_EQ(SettingsSingleton::instance()->getValue(QString("%1-%2").arg(thread).arg(i)).toInt(), i);
            }
        });
    for (std::thread& thread : threads) thread.join();
    reopened();
    for (int thread = 0; thread < 4; ++thread)
        for (int i = 0; i < 25; ++i)
            EXPECT_EQ(SettingsSingleton::instance()->getValue(QString("%1-%2").arg(thread).arg(i), -1).toInt(), i);
}
