#include "base/log.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

namespace {
struct Logger {
    void method() { CLOUD_LOG(level::info) << ", ids = " << QStringList{"a", "b"} << ", ok = " << true; }
};
}  // namespace

TEST(Log, OneStatementIsOneLineWithFileAndFunction) {
    QTemporaryDir dir;
    ASSERT_TRUE(SpdlogBridge::getInstance().logToFile(dir.filePath("log"), level::info));
    Logger().method();
    CLOUD_LOG(level::debug) << "not written";
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload") << QString("|name=x\ny") << QByteArray("a\0b", 3).size();
    SpdlogBridge::getInstance().flush();
    SpdlogBridge::getInstance().logToConsole(level::warning);

    QFile file(dir.filePath("log"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QStringList lines = QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts);
    ASSERT_EQ(lines.size(), 2);
    EXPECT_TRUE(lines[0].contains("[log_test.cpp:")) << lines[0].toStdString();
    EXPECT_TRUE(lines[0].endsWith("Logger::method, ids = a,b, ok = 1")) << lines[0].toStdString();
    EXPECT_TRUE(lines[1].contains("|CLOUD|Upload|name=x\\ny3")) << lines[1].toStdString();
}
