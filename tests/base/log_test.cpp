#include "base/log.h"

#include <gtest/gtest.h>

#include <QAbstractSocket>
#include <QDateTime>
#include <QDir>
#include <QRegularExpression>
#include <QThread>
#include <QUrl>
#include <QVariant>
#include <QVector>
#include <locale>

#include "base/records/cloudfile.h"
#include "tests/base/testkit.h"

namespace {
struct Logger {
    Logger() { CLOUD_LOG(level::info) << ";"; }
    virtual ~Logger() { CLOUD_LOG(level::info) << ";"; }
    virtual const QMap<QString, QString>& method(const std::function<void()>&) const {
        static const QMap<QString, QString> map;
        CLOUD_LOG(level::info) << ";";
        return map;
    }
    template <class T>
    static T* generic(T value) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << "|value=" << value;
        return nullptr;
    }
    void inLambda() const {
        [] { CLOUD_LOG(level::info) << ";"; }();
    }
};

// Writes numbers with commas, as a user's locale may do.
struct Grouping : std::numpunct<char> {
    char do_thousands_sep() const override { return ','; }
    std::string do_grouping() const override { return "\3"; }
};
}  // namespace

TEST(Log, ALineBeginsWithFileLineAndFunction) {
    LoggedLines log;
    {
        Logger logger;
        logger.method({});
        logger.inLambda();
        Logger::generic(std::function<void()>() ? 1 : 2);
    }
    CLOUD_LOG(level::debug) << "not written";
    CLOUD_LOG_PLAIN(level::error) << "alone";

    const QStringList ends{"[CLOUD]{anonymous}::Logger::Logger;",
                           "[CLOUD]{anonymous}::Logger::method;",
                           "[CLOUD]{anonymous}::Logger::inLambda::<lambda>::operator ();",
                           "|{anonymous}::Logger::generic|CLOUD|Upload|value=2",
                           "[CLOUD]{anonymous}::Logger::~Logger;",
                           "alone"};
    const QStringList lines = log.all();
    ASSERT_EQ(lines.size(), ends.size());
    for (int i = 0; i < ends.size(); ++i)
        EXPECT_TRUE(QRegularExpression("\\[log_test\\.cpp:\\d+\\] " + QRegularExpression::escape(ends[i]) + "$")
                        .match(lines[i])
                        .hasMatch())
            << lines[i].toStdString();
}

TEST(Log, RendersEveryKindOfValue) {
    LoggedLines log;
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Grouping));
    QStringList expected;
    const auto check = [&](const auto& value, const QString& text) {
        CLOUD_LOG_PLAIN(level::info) << "<" << value << ">";
        expected << "<" + text + ">";
    };
    check("", "");
    check(static_cast<const char*>("a"), "a");
    check(static_cast<const char*>(nullptr), "");
    check(std::string("b\0c", 3), QString("b") + QChar(0) + "c");
    check(std::wstring(L"é"), "é");
    check(QString("ü"), "ü");
    check(QByteArray("d\0e", 3), QString("d") + QChar(0) + "e");
    check(QUrl("https://127.0.0.1/a%20b?c=d"), "https://127.0.0.1/a b?c=d");
    check(QDateTime(QDate(2024, 2, 3), QTime(4, 5, 6)), "Sat Feb 3 04:05:06 2024");
    check(QVariant(7), "7");
    check(QVariant(QVariantMap()), "");
    check(QDir("/x/y"), "/x/y");
    check(QStringList{"a", "b"}, "a,b");
    check(QStringList(), "");
    check(QVector<QString>{"a", "b"}, "a,b");
    check(QMap<QString, QString>{{"b", "2"}, {"a", "1"}}, "a: 1,b: 2");
    check(-1234567, "-1234567");
    check(4294967295u, "4294967295");
    check(std::numeric_limits<qint64>::min(), "-9223372036854775808");
    check(std::numeric_limits<quint64>::max(), "18446744073709551615");
    check(QAbstractSocket::RemoteHostClosedError, "1");
    check(QAtomicInt(-3), "-3");
    check(AtomicInt64(5000000000), "5000000000");
    check(1234567.0, "1.23457e+06");
    check(true, "1");
    check(QSharedPointer<CloudFileBase>(), "0");
    check(QSharedPointer<CloudFile>::create(), "1");
    check(reinterpret_cast<QThread*>(0x10), "0x10");
    check("forged\r\nline", "forged\\nline");
    std::locale::global(before);

    const QStringList lines = log.all();
    ASSERT_EQ(lines.size(), expected.size());
    for (int i = 0; i < expected.size(); ++i)
        EXPECT_EQ(lines[i].section("] ", 1).toStdString(), expected[i].toStdString());
}

TEST(Log, AFileThatCannotBeOpenedLeavesTheOldTarget) {
    LoggedLines log;
    EXPECT_FALSE(SpdlogBridge::getInstance().logToFile("/dev/null/log", level::debug));
    CLOUD_LOG(level::info) << "still here";
    EXPECT_EQ(log.with("still here").size(), 1);
    EXPECT_EQ(log.with("can't open the log file").size(), 1);
}

TEST(Log, AFullDiskIsNoNewsForTheHostsErrors) {
    testing::internal::CaptureStderr();
    EXPECT_TRUE(SpdlogBridge::getInstance().logToFile("/dev/full", level::info));
    CLOUD_LOG(level::critical) << "lost";
    SpdlogBridge::getInstance().flush();
    SpdlogBridge::getInstance().logToConsole(level::warning);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(Log, AFileDoesNotFillTheDisk) {
    QTemporaryDir dir;
    const QString path = dir.filePath("log");
    for (int day = 0; day < 4; ++day) {
        ASSERT_TRUE(SpdlogBridge::getInstance().logToFile(path, level::info));
        CLOUD_LOG(level::info) << "day " << day;
        SpdlogBridge::getInstance().logToConsole(level::warning);
        ASSERT_TRUE(QFile::resize(path, 32 << 20));
    }
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::Files), QStringList({"log", "log.1"}));
    QFile before(path + ".1");
    ASSERT_TRUE(before.open(QIODevice::ReadOnly));
    EXPECT_TRUE(before.readLine().endsWith("day 2\n"));
}
