#include "core/systeminformation.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QElapsedTimer>
#include <QFile>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <thread>

#include "account/accountmanager.h"
#include "base/log.h"
#include "platform/processes.h"

TEST(SystemInformation, WritesOneReportIntoTheLog) {
    QTemporaryDir dir;
    const QString companion = dir.filePath("cloudBackupDisk.exe");
    ASSERT_TRUE(QFile::copy("/bin/sleep", companion));
    ASSERT_NE(startProcess(companion, {"600"}), 0);
    QElapsedTimer timer;
    timer.start();
    while (!findProcess("cloudBackupDisk.exe") && !timer.hasExpired(10000)) std::this_thread::yield();

    ASSERT_TRUE(SpdlogBridge::getInstance().logToFile(dir.filePath("log"), level::info));
    Singleton<SystemInformation>::instance()->collectData();
    SpdlogBridge::getInstance().flush();
    SpdlogBridge::getInstance().logToConsole(level::warning);
    endProcess(findProcess("cloudBackupDisk.exe"));

    QFile file(dir.filePath("log"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QStringList lines = QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts);
    const char* expected[] = {
        "lien = [0-9]+, cloudSynsDisk.exe pid is 0$",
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
        "\\] sync memory: $",
        "\\] backup memory: working size: [0-9]+ MB, page usage size: [0-9]+ MB$",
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
    EXPECT_TRUE(Singleton<SystemInformation>::instance()->getScreenSize().startsWith("screen 1, size : "));
}

TEST(SystemInformation, AProcessThatIsGoneHasNoMemory) {
    SystemInformation& information = *Singleton<SystemInformation>::instance();
    EXPECT_EQ(information.getCurrentMemory(4000000000), "get fail");
    EXPECT_EQ(information.getProcessIdByName("CLOUDBACKUPDISK.exe"), 0u);
    EXPECT_EQ(
        information.getProcessIdByName(qPrintable(QFile::symLinkTarget("/proc/self/exe").section('/', -1))),
        static_cast<unsigned long>(getpid()));
}
