#pragma once
// A second process for a test. It is this program again, and runs one test that was written with PEER:
//
//     PEER(EventSetter) { NamedEvent(peerArgument()).set(); }
//     Peer peer("EventSetter", name);
#include <gtest/gtest.h>

#include <QMap>
#include <QProcess>
#include <csignal>

#define PEER(name) TEST(Peer, DISABLED_##name)

// Starts this program again with these tests only, which are disabled otherwise.
inline void startPeer(QProcess& process, const QString& tests, const QMap<QString, QString>& variables) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char* ofThePart : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) environment.remove(ofThePart);
    for (auto entry = variables.begin(); entry != variables.end(); ++entry)
        environment.insert(entry.key(), entry.value());
    process.setProcessEnvironment(environment);
    process.start("/proc/self/exe", {"--gtest_also_run_disabled_tests", "--gtest_filter=" + tests});
}

// False if the process has crashed or ended by itself.
inline bool wasKilled(const QProcess& process) {
    // Qt gives the signal as the exit code.
    return process.exitStatus() == QProcess::CrashExit && process.exitCode() == SIGKILL;
}

inline QString peerArgument() { return qEnvironmentVariable("PEER_ARGUMENT"); }

class Peer {
public:
    Peer(const QString& name, const QString& argument) {
        startPeer(m_process, "Peer.DISABLED_" + name, {{"PEER_ARGUMENT", argument}});
    }
    ~Peer() {
        m_process.kill();
        m_process.waitForFinished();
        EXPECT_TRUE(wasKilled(m_process) || m_process.exitCode() == 0) << "it has failed or crashed";
    }

    // Returns what the process has written, up to this text. Empty if the text doesn't come.
    QByteArray outputUpTo(const QByteArray& text) {
        QByteArray output;
        while (!output.contains(text) && m_process.waitForReadyRead(10000)) output += m_process.readAll();
        const int found = output.indexOf(text);
        return found < 0 ? QByteArray() : output.left(found + text.size());
    }
    bool waitForOutput(const QByteArray& text) { return !outputUpTo(text).isEmpty(); }
    void closeInput() { m_process.closeWriteChannel(); }
    bool succeeds() { return m_process.waitForFinished(20000) && m_process.exitCode() == 0; }

private:
    QProcess m_process;
};
