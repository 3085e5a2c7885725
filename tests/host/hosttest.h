#pragma once
// Runs the program cloud-host for tests. Its user has a home folder of their own, which is removed after the test.
#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QJsonDocument>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

#include "host/failure.h"
#include "service/cloud.h"
#include "tests/platform/wholefiles.h"

struct HostTest : testing::Test {
    struct Outcome {
        int code;
        QString output, problems;
    };

    QString path(const QString& name) const { return home.filePath(name); }
    QString write(const QString& name, const QByteArray& content) {
        writeFile(path(name), content);
        return path(name);
    }

    QProcessEnvironment environment(const QString& config, const QByteArray& password) const {
        QProcessEnvironment environment = ofThisUser();
        environment.insert("CLOUD_ACCOUNT", Cloud::Account);
        environment.insert("CLOUD_PASSWORD", password);
        environment.insert("CLOUD_SAFE_PASSWORD", safePassword);
        environment.insert("CLOUD_CONFIG", config);
        environment.insert("CLOUD_RUN", "./run");
        environment.insert("CLOUD_HOST", CLOUD_HOST);  // for tests that type commands into a shell
        QDir().mkdir(path("tmp"));
        environment.insert("TMPDIR", path("tmp"));
        return environment;
    }
    QProcessEnvironment ofThisUser() const {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "HOME"}) environment.insert(name, home.path());
        return environment;
    }
    void start(QProcess& process, const QStringList& arguments, const QString& config,
               const QByteArray& password = Cloud::Password) {
        process.setProcessEnvironment(environment(config, password));
        process.setWorkingDirectory(home.path());
        process.start(CLOUD_HOST, arguments);
        process.closeWriteChannel();
        EXPECT_TRUE(process.waitForStarted());
    }
    static Outcome finish(QProcess& process) {
        EXPECT_TRUE(process.waitForFinished(900000));
        const int code = process.exitCode();  // after a kill this is the signal's number, which is returned as -number
        return {process.exitStatus() == QProcess::NormalExit ? code : -code, process.readAllStandardOutput(),
                process.readAllStandardError()};
    }
    // Returns when the program tells its user that the service can't be reached.
    static void awaitOutage(QProcess& process) {
        process.setReadChannel(QProcess::StandardError);
        QByteArray said;
        while (!said.contains("can't be reached. The") && process.waitForReadyRead(120000)) said += process.readAll();
        EXPECT_TRUE(said.contains("can't be reached. The")) << said.toStdString();
    }
    Outcome run(const QStringList& arguments, const QString& config, const QByteArray& password = Cloud::Password) {
        QProcess process;
        start(process, arguments, config, password);
        return finish(process);
    }

    // No file that the program leaves, except its settings, may contain a secret of the service, such as a token, or
    // the number of an account.
    void expectNoSecretsLeft(const Cloud& service) const {
        QDirIterator files(path("cloud-host"), QDir::Files, QDirIterator::Subdirectories);
        EXPECT_TRUE(files.hasNext());
        while (files.hasNext()) {
            QFile file(files.next());
            if (file.fileName().endsWith("settings.json")) continue;
            EXPECT_TRUE(file.open(QIODevice::ReadOnly));
            const QByteArray bytes = file.readAll();
            for (const QString& secret : service.secretsHandedOut())
                EXPECT_FALSE(bytes.contains(secret.toUtf8()))
                    << secret.toStdString() << " in " << file.fileName().toStdString();
        }
    }

    QTemporaryDir home;
    QByteArray safePassword = AccountDetails::SafeBoxPassword;
};

// Like HostTest, but each test also has a service of its own, and the file `config` with the service's addresses.
struct HostAtWork : HostTest {
    ~HostAtWork() override { expectNoSecretsLeft(service); }

    // Starts a transfer that can't finish, because one of its connections stops after `bytes` bytes. Returns when that
    // connection has stopped.
    void stallAfter(qint64 bytes, QProcess& process, const QStringList& arguments) {
        service.stallAfter(bytes);
        start(process, arguments, config);
        QElapsedTimer time;
        time.start();
        while (service.connectionsEnded() == 0 && time.elapsed() < 120000) QThread::msleep(2);
        EXPECT_GT(service.connectionsEnded(), 0);
    }

    Cloud service;
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
};
