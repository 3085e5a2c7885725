// Builds hosts outside this project, with nothing but what "cmake --install" has installed.
#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "service/cloud.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"

namespace {

// Returns what the program has printed.
QByteArray run(const QString& program, const QStringList& arguments, int exitCode = 0) {
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    EXPECT_TRUE(process.waitForFinished(900000)) << program.toStdString();
    const QByteArray output = process.readAll();
    EXPECT_TRUE(process.exitStatus() == QProcess::NormalExit && process.exitCode() == exitCode)
        << program.toStdString() << ": " << output.toStdString();
    return output;
}

QString sanitizerFlags() {
    const QString kind = CLOUD_SANITIZE;
    return kind.isEmpty() ? kind : "-fsanitize=" + (kind == "address" ? "address,undefined" : kind);
}

// Returns the folder with the program.
QString build(const QString& source, const QTemporaryDir& dir) {
    const QString prefix = dir.filePath("prefix"), build = dir.filePath("build");
    run("cmake", {"--install", CLOUD_BUILD, "--prefix", prefix});
    run("cmake", {"-S", source, "-B", build, "-DCMAKE_PREFIX_PATH=" + prefix,
                  "-DCMAKE_CXX_FLAGS=-fvisibility=hidden " + sanitizerFlags()});
    run("cmake", {"--build", build, "--parallel", "4"});
    return build;
}

void expectPageShows(const QString& page, const QString& program) {
    const QByteArray text = readFile(CLOUD_SOURCE "/docs/host/" + page);
    for (const QString name : {"main.cc", "CMakeLists.txt"})
        EXPECT_TRUE(text.contains("\n" + readFile(CLOUD_SOURCE "/tests/package/" + program + '/' + name) + "```\n"))
            << "docs/host/" << page.toStdString() << " doesn't show " << name.toStdString() << " as it is";
}

}  // namespace

TEST(Package, AHostIsBuiltFromTheInstalledFilesAlone) {
    const QTemporaryDir dir;
    const QString programs = build(CLOUD_SOURCE "/tests/package/host", dir) + "/outside-";

    Cloud service;
    const QByteArray bytes(300000, 'b');
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    // The second run finds the same file at the service. The third one finds its bytes there under another name.
    for (const QString name : {"file.txt", "file.txt", "same.txt"}) {
        const QString path = dir.filePath(name), program = programs + (name == "same.txt" ? "PkgConfig" : "cloudcore");
        writeFile(path, bytes);
        const QByteArray listed = run(program, {dir.filePath("settings"), Cloud::Account, Cloud::Password, path});
        EXPECT_TRUE(listed.contains(name.toUtf8() + '\n')) << listed.constData();
        EXPECT_EQ(listed.count('\n'), int(service.tree().size()))
            << "nobody has asked for a log: " << listed.constData();
        EXPECT_EQ(readFile(path + ".copy"), bytes);
    }
    EXPECT_EQ(service.tree().size(), 2u);
}

TEST(Package, TheProgramThatThePagesBeginWithTransfersAllOrSaysWhatIsMissing) {
    expectPageShows("first-host.md", "transfers");
    const QTemporaryDir dir;
    const QString program = build(CLOUD_SOURCE "/tests/package/transfers", dir) + "/transfers";
    qputenv("XDG_DATA_HOME", QFile::encodeName(dir.filePath("data")));  // the program keeps its transfers there
    Cloud service;
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    writeFile(dir.filePath("Notes.txt"), "text");
    writeFile(dir.filePath("Trips/empty"), "");
    for (int i = 0; i < 40; ++i) writeFile(dir.filePath(QStringLiteral("Trips/%1/in/%2").arg(i % 4).arg(i)), noise(i));
    writeFile(dir.filePath("Trips/0/large"), noise(5_MiB));
    const auto words = [&](const QString& folder, const QString& target) {
        return QStringList{dir.filePath("settings"),  Cloud::Account,       Cloud::Password,
                           dir.filePath("Notes.txt"), dir.filePath(folder), dir.filePath(target)};
    };
    const auto transfer = [&](const QString& folder, const QString& target, int exitCode = 0) {
        return run(program, words(folder, target), exitCode);
    };
    const auto expectAllIn = [&](const QString& target) {
        run("diff", {"-r", dir.filePath("Trips"), dir.filePath(target + "/Trips")});
        EXPECT_EQ(readFile(dir.filePath(target + "/Notes.txt")), "text");
    };
    transfer("Trips", "first");
    expectAllIn("first");

    // After a kill the next run finishes what was begun, and uploads nothing twice.
    writeFile(dir.filePath("Film/film"), noise(20_MiB, 1));
    service.stallAfter(5_MiB);
    QProcess killed;
    killed.start(program, words("Film", "none"));
    while (service.connectionsEnded() == 0 && !killed.waitForFinished(10)) continue;
    killed.kill();
    killed.waitForFinished();
    service.clearFaults();
    EXPECT_TRUE(transfer("Film", "none").contains("An earlier run was interrupted."));
    EXPECT_EQ(service.tree()["First host(1)/Film/film"], localTree(dir.filePath("Film"))["film"]);
    EXPECT_EQ(service.tree().count("First host(2)"), 0u);

    // The program tells why a transfer has failed. Its next run doesn't repeat this transfer.
    EXPECT_TRUE(transfer("Missing", "none", 1).contains("Missing: "));
    writeFile(dir.filePath("Refused/sub/a:b"), "text");
    writeFile(dir.filePath("Refused/good"), "text");
    EXPECT_TRUE(transfer("Refused", "none", 1).contains("/Refused/sub/a:b: The name isn't valid."));
    service.fail(403, {{}, "GET", 1, Requests::Always});
    EXPECT_TRUE(transfer("Trips", "none", 1).contains("Notes.txt: "));
    service.clearFaults();
    transfer("Trips", "second");  // must also work with files that the service has already
    expectAllIn("second");
}

TEST(Package, TheWindowOnThePagesPausesStartsAndRemovesTheTransferThatWasClicked) {
    expectPageShows("window.md", "window");
    const QTemporaryDir dir;
    const QString source = CLOUD_SOURCE "/tests/package/";
    writeFile(dir.filePath("source/CMakeLists.txt"), readFile(source + "window/CMakeLists.txt"));
    writeFile(dir.filePath("source/main.cc"), "#include \"" + QFile::encodeName(source) + "clicks.cc\"\n");
    const QString program = build(dir.filePath("source"), dir) + "/window";
    qputenv("XDG_DATA_HOME", QFile::encodeName(dir.filePath("data")));
    qputenv("QT_QPA_PLATFORM", "offscreen");
    Cloud service;
    service.stallAfter(5_MiB);  // until the pause
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    writeFile(dir.filePath("film"), noise(20_MiB));
    const QByteArray said =
        run(program, {dir.filePath("settings"), Cloud::Account, Cloud::Password, dir.filePath("film")});
    EXPECT_TRUE(said.contains("film: paused\nfilm: uploaded\n")) << said.constData();
    EXPECT_EQ(service.read("film"), noise(20_MiB));
}

// Builds the first program with the code of all pages. As FILE it takes the name of the function that it shall call.
// Returns the program.
static QString buildPages(const QTemporaryDir& dir) {
    // A page begins with functions. Its other code belongs into a function, and may use names of the code above it.
    QString functions, others;
    QStringList pieces;
    // In reverse order, because some pages use functions of later ones. Many pages use errors.md.
    QFileInfoList pages =
        QDir(CLOUD_SOURCE "/docs/host").entryInfoList({"*.md"}, QDir::Files, QDir::Name | QDir::Reversed);
    std::stable_partition(pages.begin(), pages.end(), [](const auto& page) { return page.fileName() == "errors.md"; });
    for (const QFileInfo& page : pages) {
        int line = 1, depth = 0;
        for (const QString& part : QString::fromUtf8(readFile(page.filePath())).split("```")) {
            const QString code = QString("#line %1 \"%2\"\n").arg(line + 1).arg(page.filePath()) + part.mid(4);
            line += part.count('\n');
            if (!part.startsWith("cpp\n") || part.contains("int main(")) continue;
            if (depth++ == 0)
                functions += code;
            else
                others += "{\n" + code, pieces << code;
        }
        others += QString(qMax(depth - 1, 0), '}') + '\n';
    }
    // One of these pieces is run, too.
    const QStringList removal = pieces.filter("client->deleteContent(");
    const QString place = "if (entry->getsid() != upload";
    EXPECT_TRUE(removal.size() == 1 && functions.contains(place));
    functions.replace("QThread::sleep(1)", "QThread::msleep(3)");
    functions.replace(place, "if (entry->getname() == \"Old.txt\") {\n" + removal.value(0) + "}\n" + place);
    functions +=
        "int others(ICloudDisk& disk, QSharedPointer<CloudNetPDSBase> drive, QString account, QString path, "
        "QString fileId, QString folderId, QString familyId, QString taskId, QStringList ids, "
        "CloudFileBasePtr entry, QJsonValue row, QStringList words, qint64 code) {\n" +
        others + "return code;\n}\n";

    const QByteArray share = "return share(words[2], words[5], words[6]);";
    EXPECT_TRUE(readFile(CLOUD_SOURCE "/docs/host/families.md").contains(share));
    const QByteArray calls = "printList(FinishedList);\nif (words[4] == \"share\") " + share + R"(
        if (words[4] == "replaceFile") {
            QVector<CloudFileBasePtr> top;
            listFolder(words[2], "/", top);
            return replaceFile(words[2], "/", top.value(0), words[5]) == 0 ? 0 : 1;
        }
        if (words[4] == "turns") {  // somebody else logs in between the user's click and the upload
            QString next = "13900001234";
            if (!logIn(next, words[3]).isEmpty() || upload(words[2], {words[5]}) != 1) return 1;
            const int code = upload(next, {words[6]});
            logOut(words[2]);  // leaves the other user's upload alone
            return code == 0 && awaitEnd(UploadList) ? 0 : 1;
        }
)";
    const QString first = CLOUD_SOURCE "/tests/package/transfers/";
    // The compiler leaves out functions that nobody calls. With this flag they are linked, too.
    writeFile(
        dir.filePath("source/CMakeLists.txt"),
        readFile(first + "CMakeLists.txt") + "target_compile_options(transfers PRIVATE -fkeep-static-functions)\n");
    const QByteArray next = "    if (!rows(UploadList).isEmpty()";  // below the line with loadListData()
    const QByteArray end = "    if (!awaitEnd(DownloadList))";
    writeFile(dir.filePath("source/main.cc"), readFile(first + "main.cc")
                                                  .replace(next, calls + next)
                                                  .replace(end, "keepTrying(DownloadList);\n" + end)
                                                  .replace("int main(", functions.toUtf8() + "int main("));
    return build(dir.filePath("source"), dir) + "/transfers";
}

TEST(Package, TheCodeOnThePagesCompilesAndBringsAFolderToAFamilyAndBack) {
    const QTemporaryDir dir;
    const QString program = buildPages(dir);
    qputenv("XDG_DATA_HOME", QFile::encodeName(dir.filePath("data")));
    Cloud service;
    Drive family = service.family("Home");
    family.put("Old.txt", "old");
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    writeFile(dir.filePath("Trips/sub/file"), noise(5_MiB));
    const QStringList words{dir.filePath("settings"), Cloud::Account, Cloud::Password, "share", dir.filePath("Trips")};
    run(program, words + QStringList(dir.filePath("first")));
    run("diff", {"-r", dir.filePath("Trips"), dir.filePath("first/Trips")});
    EXPECT_FALSE(family.has("Old.txt"));
    // The network drops while a folder is listed and some of its files have failed. That pauses the others.
    constexpr int Files = 250;  // are listed in three parts
    for (int i = 0; i < Files; ++i) writeFile(dir.filePath(QStringLiteral("Many/%1").arg(i)), noise(i));
    writeFile(dir.filePath("Notes.txt"), "text");
    const size_t whole = service.tree().size() + Files + 3;  // with two folders and Notes.txt
    std::atomic<int> lost{0}, lists{0};
    service.before({"ownloadUrl", {}, 1, Requests::Always}, [&] { ++lost; });
    service.loseAnswer({"ownloadUrl", {}, 1, Requests::Always});
    service.before({"/file/list", {}, 1, Requests::Always}, [&] {
        if (service.tree().size() < whole || ++lists != 3) return;
        EXPECT_TRUE(eventually([&] { return lost > 50; }));
        service.loseAnswer({"/", {}, 1, Requests::Always});
    });
    QProcess process;
    process.start(program, words.mid(0, 3) << dir.filePath("Notes.txt") << dir.filePath("Many") << dir.filePath("all"));
    process.setReadChannel(QProcess::StandardError);
    while (!process.canReadLine() && process.waitForReadyRead(120000)) continue;
    const QByteArray line = process.readLine();
    EXPECT_TRUE(line.startsWith("The next try follows")) << line.toStdString();
    service.clearFaults();
    EXPECT_TRUE(process.waitForFinished(120000));
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
    run("diff", {"-r", dir.filePath("Many"), dir.filePath("all/Many")});

    writeFile(dir.filePath("Trips/sub/a:b"), "text");
    const QByteArray said = run(program, words + QStringList("none"), 1);
    EXPECT_TRUE(said.contains("/sub/a:b: The name isn't valid.")) << said.constData();
    EXPECT_TRUE(said.contains(dir.filePath("Trips").toUtf8() + '\n')) << "printList: " << said.constData();

    // Each user's files reach only their own cloud.
    service.addAccount("13900001234", Cloud::Password);
    run(program, words.mid(0, 3) << "turns" << dir.filePath("Notes.txt") << dir.filePath("Trips/sub/file"));
    const FileTree next = service.drive("13900001234").tree();
    EXPECT_TRUE(next.size() == 1 && next.count("file") == 1) << next.size();

    // A replaced file keeps its old content as an earlier version.
    service.put("film", "old");
    const std::string old = service.tree()["film"];
    writeFile(dir.filePath("new film"), noise(20_MiB, 1));
    run(program, words.mid(0, 3) << "replaceFile" << dir.filePath("new film") << "unused");
    EXPECT_EQ(service.read("film"), noise(20_MiB, 1));
    EXPECT_EQ(service.drive().former("film"), old);
}

// The program for backups has functions that pages explain, too. `end` is the text below them on the page.
static void expectSameFunctions(const QString& program) {
    for (const auto& [page, end] : {std::pair("first-host", "int main("),
                                    {"setup", "// Set this"},
                                    {"errors", "```"},
                                    {"cloud-files", "```"},
                                    {"families", "// Uploads a local folder"}}) {
        const QString text = readFile(QString(CLOUD_SOURCE "/docs/host/%1.md").arg(page));
        const QString code = text.section("```cpp\n", 1, 1).section(end, 0, 0);
        const QString functions = code.section(QRegularExpression("#include.*\n"), -1).trimmed();
        EXPECT_TRUE(functions.contains("static") && program.contains(functions))
            << "docs/host/" << page << ".md has other functions than tests/package/backup/main.cc";
    }
}

TEST(Package, ABackupLosesAndDoublesNothingAndNamesWhatIsMissing) {
    const QTemporaryDir dir;
    const QString source = CLOUD_SOURCE "/tests/package/backup/";
    const QByteArray code = readFile(source + "main.cc");
    expectSameFunctions(code);
    writeFile(dir.filePath("source/main.cc"), QByteArray(code).replace("QThread::sleep(1)", "QThread::msleep(3)"));
    writeFile(dir.filePath("source/CMakeLists.txt"), readFile(source + "CMakeLists.txt"));
    const QString program = build(dir.filePath("source"), dir) + "/backup";
    qputenv("XDG_DATA_HOME", QFile::encodeName(dir.filePath("data")));
    Cloud service;
    writeFile(dir.filePath("settings"), QJsonDocument(service.clientSettings()).toJson());
    const QStringList backup{dir.filePath("settings"), Cloud::Account, Cloud::Password, dir.filePath("Trips")};
    const QStringList toFamily = backup + QStringList("family");
    const Drive family = service.family("Home");
    for (int i = 0; i < 40; ++i) writeFile(dir.filePath(QStringLiteral("Trips/%1/in/%2").arg(i % 4).arg(i)), noise(i));
    // Returns the copy without the files that got a date in their names, because they have changed here since.
    const auto copyIn = [&](const Drive& drive) {
        const std::string trips = dir.filePath("Trips/").toStdString();
        FileTree copy;
        for (const auto& [path, content] : drive.tree()) {
            const size_t at = path.find(trips);
            if (at != std::string::npos && path.find(" until ") == std::string::npos)
                copy[path.substr(at + trips.size())] = content;
        }
        copy.erase("");  // the folder itself
        return copy;
    };
    const auto expectAll = [&](const Drive& drive) { EXPECT_EQ(copyIn(drive), localTree(dir.filePath("Trips"))); };

    // After a kill the next run goes on. A file that was changed meanwhile doesn't come twice. Only one runs at a time.
    QProcess process;
    for (const bool isForFamily : {false, true}) {
        const QStringList& words = isForFamily ? toFamily : backup;
        writeFile(dir.filePath("Trips/film"), noise(20_MiB, isForFamily));
        service.stallAfter(5_MiB);
        process.start(program, words);
        while (service.connectionsEnded() == 0 && !process.waitForFinished(10)) continue;
        EXPECT_TRUE(run(program, words, 1).contains("Another backup is running."));
        process.kill();
        process.waitForFinished();
        service.clearFaults();
        for (int i = 0; i < 40; ++i)
            writeFile(dir.filePath(QStringLiteral("Trips/%1/in/%2").arg(i % 4).arg(i)), noise(i + 10 + isForFamily));
        run(program, words);
        expectAll(isForFamily ? family : service.drive());
    }
    run(program, backup);
    service.shared("0", {Cloud::Account});  // another family, which is now the first; it mustn't get the backup

    for (const bool isForFamily : {false, true}) {
        const QStringList& words = isForFamily ? toFamily : backup;
        const Drive drive = isForFamily ? family : service.drive();
        const QString path = dir.filePath("Trips/0/in/0");
        // A file that changes whenever it's sent keeps its name.
        writeFile(path, "changed");
        service.before({{}, {}, 1, Requests::Always}, [&] { std::ofstream(path.toStdString(), std::ios::app) << '+'; });
        EXPECT_TRUE(run(program, words, 1).contains("/0/in/0: The local file has changed meanwhile."));
        service.clearFaults();
        EXPECT_EQ(copyIn(drive).count("0/in/0"), 1u);

        // So does a file if the program is killed when the old state has just lost the name.
        std::atomic<qint64> killed{0};
        service.before({isForFamily ? "/modifyContentInfo" : "/IContent", {}, 2}, [&] {
            while (killed == 0) std::this_thread::yield();
            ::kill(pid_t(killed), SIGKILL);
        });
        process.start(program, words);
        killed = process.processId();
        process.waitForFinished(900000);
        EXPECT_EQ(process.exitStatus(), QProcess::CrashExit);
        service.clearFaults();
        run(program, words);
        expectAll(drive);

        // If one file can't get its name, the others still do. The next run tries it again.
        for (int i = 0; i < 40; i += 4) writeFile(dir.filePath(QStringLiteral("Trips/0/in/%1").arg(i)), noise(i + 90));
        service.refuse(isForFamily ? "1809012000" : "9470", {isForFamily ? "/modifyContentInfo" : "/IContent"});
        EXPECT_EQ(run(program, words, 1).count(": The name contains words that aren't allowed."), 1);
        const FileTree copy = copyIn(drive);
        const auto isBeside = [](const auto& each) { return each.first.find("(1)") != std::string::npos; };
        EXPECT_EQ(std::count_if(copy.begin(), copy.end(), isBeside), 1);
        run(program, words);
        expectAll(drive);
    }

    // It waits for the end of an outage, also before the login. It keeps the old content of changed files.
    for (const int outage : {1, 2, 3}) {
        const std::string old = localContent(dir.filePath("Trips/film"));
        writeFile(dir.filePath("Trips/film"), noise(20_MiB, outage + 1));
        for (int i = 0; i < 40; ++i)
            writeFile(dir.filePath(QStringLiteral("Trips/%1/%2").arg(outage * 10).arg(i)), noise(i + 50));
        if (outage == 1) service.fail(503, {"/file/", {}, 6, Requests::Always});
        if (outage == 2) service.fail(503, {"/upload/", {}, 1, Requests::Always});
        if (outage == 3) service.fail(503, {"/user/login", {}, 1, Requests::Always});
        process.start(program, backup);
        QByteArray said;
        while (!said.contains("The next try") && !process.waitForFinished(10)) said += process.readAllStandardError();
        EXPECT_TRUE(said.contains("The next try")) << said.constData();
        service.clearFaults();
        process.waitForFinished(900000);
        EXPECT_EQ(process.exitCode(), 0) << said.constData() << process.readAllStandardError().constData();
        run(program, toFamily);
        for (const Drive& drive : {service.drive(), family}) {
            expectAll(drive);
            const FileTree tree = drive.tree();
            EXPECT_TRUE(std::any_of(tree.begin(), tree.end(), [&](const auto& each) { return each.second == old; }));
        }
    }
    // An earlier run may have used a name with the same date.
    const QString film = "Backup of " + QSysInfo::machineHostName() + dir.filePath("Trips/film");
    for (int second = 0; second < 300; ++second)
        service.put(film + QDateTime::currentDateTime().addSecs(second).toString("' until 'yyyy-MM-dd hh-mm-ss"), "");
    writeFile(dir.filePath("Trips/film"), noise(20_MiB, 5));
    run(program, backup);
    expectAll(service.drive());

    service.forgetRequests();
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.hashAlgorithm = "sha1"; });
    service.fail(503, {"/file/list", {}, 3});  // a single failure mustn't end the backup of a folder
    run(program, backup);
    EXPECT_EQ(service.requests("/file/create"), dir.filePath("Trips/film").count('/')) << "only for the folders above";

    // If the password changes while it runs, it can't log in again.
    writeFile(dir.filePath("Trips/new film"), noise(20_MiB, 9));
    service.before({"/file/complete"}, [&] {
        service.addAccount(Cloud::Account, "another password");
        service.endLogins();
    });
    EXPECT_TRUE(run(program, backup, 1).contains("/new film: Your login is no longer valid."));
    service.addAccount(Cloud::Account, Cloud::Password);
    run(program, backup);
    expectAll(service.drive());

    // It names each file and folder that it can't send. Links don't make it fail.
    QFile::link("film", dir.filePath("Trips/link"));
    const std::string latin = dir.filePath("Trips/gr").toStdString() + "\xfcn";  // not valid as UTF-8
    std::filesystem::create_directory(latin);
    std::ofstream(latin + "/in.jpg") << "text";
    writeFile(dir.filePath("Trips/a:b/in.jpg"), "text");
    writeFile(dir.filePath("Trips/0/c:d"), "text");
    const QByteArray said = run(program, backup, 1);
    for (const char* name : {"n: ", "/a:b: ", "/0/c:d: ", "/link: "})
        EXPECT_EQ(said.count(name), 1) << name << " in " << said.constData();
    std::filesystem::remove_all(latin);  // QTemporaryDir can't
    QDir(dir.filePath("Trips/a:b")).removeRecursively();
    QFile::remove(dir.filePath("Trips/0/c:d"));
    EXPECT_TRUE(run(program, backup).contains("/link: "));

    // It leaves out its own data. A folder without files may be that of a disk that is missing.
    qputenv("XDG_DATA_HOME", QFile::encodeName(dir.filePath("Trips/data")));
    EXPECT_TRUE(run(program, backup).contains("/Trips/data/backup: left out"));
    QDir().mkpath(dir.filePath("disk"));
    run(program, QStringList(backup.mid(0, 3)) << dir.filePath("disk"), 1);
}

TEST(Package, HostsGetAllThatItsHeadersOffer) {
    if (!sanitizerFlags().isEmpty()) GTEST_SKIP() << "the library offers the same there";
    const QTemporaryDir dir;
    run("cmake", {"--install", CLOUD_BUILD, "--prefix", dir.path()});
    run(CLOUD_SOURCE "/scripts/check-exports", {dir.path()});
}
