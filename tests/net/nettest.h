#pragma once
// For all tests of requests: there are no pauses between tries, and there is a folder for local files. The log has all
// levels, and must contain no secret at the end.
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "net/netclient.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"

inline QString unused;  // for results that a test doesn't look at

class NetTest : public testing::Test {
protected:
    NetTest() { NetClient::setPausePercent(0); }

    void TearDown() override {
        const QString text = m_log.text();
        EXPECT_FALSE(text.isEmpty());
        for (const QString& secret : secrets()) {
            EXPECT_FALSE(text.contains(secret))
                << secret.toStdString()
                << " in the log: " << text.mid(qMax(0, text.indexOf(secret) - 200), 300).toStdString();
        }
    }
    virtual QStringList secrets() const = 0;

    QString put(const QString& name, const QByteArray& bytes) {
        writeFile(dir.filePath(name), bytes);
        return dir.filePath(name);
    }

    QTemporaryDir dir;

private:
    const LoggedLines m_log{level::debug};
};
