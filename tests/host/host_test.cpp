#include <future>

#include "hosttest.h"

TEST_F(HostTest, ShowsTheAccountItsSpacesAndTheDisk) {
    Cloud service;
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.diskSizeMib = 1 << 20; });
    service.put("film", 2_MiB);
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());

    const Outcome login = run({"login"}, config, Cloud::Password);
    EXPECT_EQ(login.code, 0) << login.problems.toStdString();
    QProcess unheard;
    unheard.setStandardOutputFile("/dev/full");
    start(unheard, {"login"}, config);
    EXPECT_EQ(finish(unheard).code, Failure::General);
    EXPECT_TRUE(login.output.contains(Cloud::Account));
    const Outcome spaces = run({"spaces"}, config, Cloud::Password);
    EXPECT_EQ(spaces.code, 0) << spaces.problems.toStdString();
    EXPECT_TRUE(spaces.output.contains("Personal disk")) << spaces.output.toStdString();
    EXPECT_TRUE(spaces.output.endsWith("1024.0 GB of 1024.0 GB free\n")) << spaces.output.toStdString();
}

TEST_F(HostTest, ControlCEndsTheQuestionForThePassword) {
    Cloud service;
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
    QProcess terminal;
    terminal.setProcessEnvironment(environment(config, {}));
    terminal.setProcessChannelMode(QProcess::MergedChannels);
    terminal.start("script", {"-qec", "\"$CLOUD_HOST\" login", "/dev/null"});
    QByteArray said;
    while (!said.contains("Password") && terminal.waitForReadyRead(120000)) said += terminal.readAll();
    terminal.write("secret\x03");
    ASSERT_TRUE(terminal.waitForFinished(120000)) << said.toStdString();
    EXPECT_EQ(terminal.exitCode(), Failure::Interrupted);
    EXPECT_FALSE(terminal.readAll().contains("secret"));
}

TEST_F(HostTest, EachFailureHasItsMessageAndExitCode) {
    QString config;
    {
        Cloud service;
        config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
        const Outcome refused = run({"login"}, config, "a wrong guess");
        EXPECT_EQ(refused.code, Failure::LoginRefused);
        EXPECT_TRUE(refused.problems.contains("wrong password"));
        service.errorPage({"/user/login"});
        const Outcome gateway = run({"login"}, config);
        EXPECT_EQ(gateway.code, Failure::ServiceUnreachable) << gateway.problems.toStdString();
    }
    const struct {
        QStringList arguments;
        QString config;
        int code;
        QString message;
    } cases[] = {
        {{"login"}, config, Failure::ServiceUnreachable, "can't be reached"},
        {{"login"}, write("cut.json", "{\"loginUrl\": \"https"), Failure::BadSettings, "damaged"},
        {{"login"}, write("typo.json", "{\"loginURL\": \"https://a\"}"), Failure::BadSettings, "loginURL"},
        {{"login"}, home.filePath("missing.json"), Failure::BadSettings, "--config"},
        {{"ls"}, {}, Failure::BadSettings, "No service is known. Start one in another terminal: ./run service\n"},
        {{"ls", "--fly"}, config, Failure::BadUsage, "./run host --help"},
        {{"fly"}, config, Failure::BadUsage, "no command \"fly\""},
        {{"login", "now"}, config, Failure::BadUsage, "Usage: ./run host login"},
    };
    for (const auto& expected : cases) {
        const Outcome outcome = run(expected.arguments, expected.config, Cloud::Password);
        EXPECT_EQ(outcome.code, expected.code) << outcome.problems.toStdString();
        EXPECT_TRUE(outcome.problems.contains(expected.message)) << outcome.problems.toStdString();
    }
}

TEST_F(HostAtWork, TheServiceGetsTheLogAndSignsPagesIn) {
    EXPECT_EQ(run({"sendlog"}, config).code, 0);
    ASSERT_EQ(service.logsSent().size(), 1);
    EXPECT_TRUE(service.logsSent()[0].bytes.startsWith("PK")) << "an archive";

    const Outcome page = run({"web", "recycle"}, config);
    EXPECT_TRUE(page.output.contains("encryptMsg=")) << page.problems.toStdString();
    EXPECT_TRUE(page.output.trimmed().endsWith("%2Frecyclebin")) << page.output.toStdString();
    EXPECT_EQ(run({"web", "elsewhere"}, config).code, Failure::BadUsage);
}

TEST_F(HostAtWork, TheUserLearnsSoonThatTheServiceIsSilent) {
    std::promise<void> mayAnswer;
    service.before({"/user/login"}, [&] { mayAnswer.get_future().wait(); });
    QProcess process;
    process.setReadChannel(QProcess::StandardError);
    start(process, {"ls"}, config);
    EXPECT_TRUE(process.waitForReadyRead(15000));
    EXPECT_EQ(process.readAll().toStdString(), "Waiting for the service to answer.\n");
    mayAnswer.set_value();
    EXPECT_EQ(finish(process).code, 0);
}

TEST_F(HostAtWork, WhatOneServiceShallGetNeverGoesToAnother) {
    Cloud::Options options;
    options.address = "127.0.0.2";
    const Cloud other(options);  // its user has the same number
    const QString otherConfig = write("other.json", QJsonDocument(other.clientSettings()).toJson());
    QProcess one, two;  // the first commands for both services begin at the same moment
    start(one, {"tasks"}, config);
    start(two, {"tasks"}, otherConfig);
    finish(one);
    finish(two);
    EXPECT_EQ(QDir(path("cloud-host")).entryList({"127.0.0.?"}).size(), 1) << "one of them uses the common folder";
    write("film", QByteArray(20'000'000, 'x'));
    QProcess killed;
    stallAfter(5'000'000, killed, {"put", "film"});
    killed.kill();
    finish(killed);
    EXPECT_EQ(run({"start"}, otherConfig).output.toStdString(), "There are no transfers.\n");
    EXPECT_EQ(run({"start"}, config).code, 0);
    EXPECT_EQ(service.tree().count("film"), 1u);
}
