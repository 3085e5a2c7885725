#pragma once
// What every test of requests shares: pauses that cost nothing, a folder for local files, and a log at its
// most verbose level, in which nothing secret may stand when the test ends.
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "base/log.h"
#include "net/netclient.h"

class NetTest : public testing::Test {
protected:
    NetTest() {
        EXPECT_TRUE(SpdlogBridge::getInstance().logToFile(dir.filePath("log"), level::debug));
        NetClient::setPausePercent(0);
    }

    void TearDown() override {
        SpdlogBridge::getInstance().flush();
        SpdlogBridge::getInstance().logToConsole(level::warning);
        QFile log(dir.filePath("log"));
        EXPECT_TRUE(log.open(QIODevice::ReadOnly));
        const QString text = QString::fromUtf8(log.readAll());
        EXPECT_FALSE(text.isEmpty());
        for (const QString& secret : secrets()) {
            EXPECT_FALSE(text.contains(secret))
                << secret.toStdString()
                << " in the log: " << text.mid(qMax(0, text.indexOf(secret) - 200), 300).toStdString();
        }
    }
    virtual QStringList secrets() const = 0;

    QString makeFile(const QString& name, const QByteArray& bytes) {
        QFile file(dir.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
        return file.fileName();
    }

    QTemporaryDir dir;
};

inline QByteArray someBytes(int size) {
    QByteArray bytes(size, Qt::Uninitialized);
    for (int i = 0; i < size; ++i) bytes[i] = static_cast<char>((i * 2654435761u) >> 13);
    return bytes;
}
