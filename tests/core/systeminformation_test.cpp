#include "core/systeminformation.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QFile>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTemporaryDir>

#include "platform/processes.h"
#include "tests/base/testkit.h"

TEST(SystemInformation, WritesOneReportIntoTheLog) {
    const LoggedLines log;
    SystemInformation::instance()->collectData();
    QStringList lines = log.all();
    // This line comes before the report if no sync folder runs. But another test may have started one.
    if (lines.value(0).contains(", cloudSynsDisk.exe pid is 0")) lines.removeFirst();
    const char* expected[] = {
        "",
        "\\] -{71}$",
        "\\] current version: .+",
        "\\] cutover status: [0-9]+$",
        "\\] product name: ",
        "\\] computer name: .+",
        "\\] cpu: ",
        "\\] graphics: ",
        "\\] memory: available: [0-9]+[.][0-9]{2} GB , total: [0-9]+[.][0-9]{2} GB$",
        "\\] system: .+  x(64|86)    \\(.+\\)$",
        "\\] display: ",
        "\\] disk: \\[/.*\\] available: [0-9]+[.][0-9]G, total: [0-9]+[.][0-9]G  ",
        "\\] app memory: working size: [1-9][0-9]* MB, page usage size: [0-9]+ MB$",
        "\\] sync memory: ",
        "\\] backup memory: ",
        "\\] -{71}",
    };
    ASSERT_EQ(lines.size(), int(std::size(expected)));
    for (int i = 0; i < lines.size(); ++i)
        EXPECT_TRUE(lines[i].contains(QRegularExpression(expected[i]))) << lines[i].toStdString();
}

TEST(SystemInformation, NamesEveryScreen) {
    if (QCoreApplication::instance()) GTEST_SKIP() << "another application object lives";
    qputenv("QT_QPA_PLATFORM", "minimal");
    int count = 0;
    const QGuiApplication application(count, nullptr);
    EXPECT_TRUE(SystemInformation::instance()->getScreenSize().startsWith("screen 1, size : "));
}

TEST(SystemInformation, FindsAProcessByNameAndItsMemory) {
    QTemporaryDir dir;
    const QString name = "Sleeper" + QString::number(getpid()) + ".exe";
    ASSERT_TRUE(QFile::copy("/bin/sleep", dir.filePath(name)));
    SystemInformation& information = *SystemInformation::instance();
    EXPECT_EQ(information.getProcessIdByName(qPrintable(name)), 0u);
    ASSERT_NE(startProcess(dir.filePath(name), {"600"}), 0);
    unsigned long id = 0;
    EXPECT_TRUE(eventually([&] { return (id = information.getProcessIdByName(qPrintable(name))) != 0; }));
    EXPECT_TRUE(information.getCurrentMemory(id).startsWith("working size: "));
    EXPECT_EQ(information.getProcessIdByName(qPrintable(name.toUpper())), 0u);
    EXPECT_TRUE(endProcess(findProcess(name)));
    EXPECT_EQ(information.getCurrentMemory(4000000000), "get fail");
}
