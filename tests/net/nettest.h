#pragma once
// What every test of requests shares: pauses that cost nothing, a folder for local files, and a log at its
// most verbose level, in which nothing secret may stand when the test ends.
#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "net/netclient.h"
#include "tests/base/testkit.h"

class NetTest : public testing::Test {
protected:
    NetTest() { NetClient::setPausePercent(0); }

    void TearDown() override {
        const QString text = log.text();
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

private:
    const LoggedLines log{level::debug};
};

inline QByteArray someBytes(int size) {
    QByteArray bytes(size, Qt::Uninitialized);
    for (int i = 0; i < size; ++i) bytes[i] = static_cast<char>((i * 2654435761u) >> 13);
    return bytes;
}
