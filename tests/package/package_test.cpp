// A host that somebody builds elsewhere, from nothing but what "cmake --install" gave him.
#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QProcess>
#include <QTemporaryDir>

#include "service/cloud.h"
#include "tests/platform/wholefiles.h"

namespace {

QByteArray run(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    EXPECT_TRUE(process.waitForFinished(900000)) << program.toStdString();
    const QByteArray output = process.readAll();
    EXPECT_TRUE(process.exitStatus() == QProcess::NormalExit && process.exitCode() == 0)
        << program.toStdString() << ": " << output.toStdString();
    return output;
}

QString sanitizerFlags() {
    const QString kind = CLOUD_SANITIZE;
    return kind.isEmpty() ? kind : "-fsanitize=" + (kind == "address" ? "address,undefined" : kind);
}

}  // namespace

TEST(Package, AHostIsBuiltFromTheInstalledFilesAlone) {
    const QTemporaryDir dir;
    const QString prefix = dir.filePath("prefix"), build = dir.filePath("build");
    run("cmake", {"--install", CLOUD_BUILD, "--prefix", prefix});
    run("cmake", {"-S", CLOUD_OUTSIDE, "-B", build, "-DCMAKE_PREFIX_PATH=" + prefix,
                  "-DCMAKE_CXX_FLAGS=-fvisibility=hidden " + sanitizerFlags()});
    run("cmake", {"--build", build, "--parallel", "4"});

    Cloud service;
    const QByteArray bytes(300000, 'b');
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    // From the second run on the service has the bytes: first under this name, then under another.
    for (const QString name : {"file.txt", "file.txt", "same.txt"}) {
        const QString path = dir.filePath(name);
        writeFile(path, bytes);
        const QByteArray listed =
            run(build + "/outside", {dir.filePath("settings"), Cloud::Account, Cloud::Password, path});
        EXPECT_TRUE(listed.contains(name.toUtf8() + '\n')) << listed.constData();
        EXPECT_EQ(listed.count('\n'), int(service.tree().size()))
            << "nobody has asked for a log: " << listed.constData();
        EXPECT_EQ(readFile(path + ".copy"), bytes);
    }
    EXPECT_EQ(service.tree().size(), 2u);
}

TEST(Package, HostsGetAllThatItsHeadersOffer) {
    if (!sanitizerFlags().isEmpty()) GTEST_SKIP() << "the library offers the same there";
    const QTemporaryDir dir;
    run("cmake", {"--install", CLOUD_BUILD, "--prefix", dir.path()});
    run(CLOUD_SCRIPTS "/check-exports", {dir.path()});
}
