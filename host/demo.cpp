#include <QCoreApplication>
#include <QDir>
#include <QJsonDocument>
#include <QProcess>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTimer>
#include <optional>

#include "db/clouddiskdb.h"
#include "host/command.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/tasklist.h"
#include "host/terminal.h"
#include "host/workplace.h"
#include "service/cloud.h"

namespace {

// Everything on the disk: the service's files, ours, and what belongs to the user of the demo. All of it goes
// with this object.
class Workshop {
public:
    Workshop() : before(QDir::currentPath()) {
        if (!folder.isValid())
            throw Failure{Failure::General, "No folder can be made in " + QDir::tempPath()};
        QDir::setCurrent(folder.path());
        for (const char* name : {"service", "home", "Restored"}) QDir().mkdir(name);
        DbBase::setDataFolder(folder.filePath("home/cloud-host"));
    }
    ~Workshop() { QDir::setCurrent(before); }
    QString path() const { return folder.path(); }
    QString keepLog() const {
        const QString kept = QDir::temp().filePath("cloud-demo.log");
        QFile::remove(kept);
        return QFile::copy("home/cloud-host/log", kept) ? "The log is kept as " + kept
                                                        : "The log can't be kept.";
    }

private:
    QTemporaryDir folder{QDir::temp().filePath("cloud-demo-XXXXXX")};
    const QString before;
};

void makeFile(const QString& path, qint64 size) {
    static QRandomGenerator random(1);
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    bool good = file.open(QIODevice::WriteOnly);
    std::vector<quint32> block(1_MiB / sizeof(quint32));
    for (qint64 left = size; good && left > 0; left -= 1_MiB) {
        random.fillRange(block.data(), qsizetype(block.size()));
        const qint64 part = qMin(left, 1_MiB);
        good = file.write(reinterpret_cast<const char*>(block.data()), part) == part;
    }
    if (!good || !file.flush())
        throw Failure{Failure::General, path + " can't be written: " + file.errorString()};
}

void makeHoliday() {
    makeFile("Holiday/Crossing the bay.mp4", 150_MiB);
    makeFile("Holiday/Mountains.mp4", 41_MiB + 12345);
    makeFile("Holiday/Packing list.txt", 1234);
    makeFile("Holiday/Empty note.txt", 0);
    makeFile("Holiday/Photos/Sunrise & sea.jpg", 3_MiB);
    makeFile("Holiday/Photos/Überfahrt.jpg", 7_MiB + 1);
    makeFile("Holiday/Drafts/Postcard.txt", 321);
    QFile::copy("Holiday/Photos/Überfahrt.jpg", "Holiday/Photos/Überfahrt (copy).jpg");
}

// ---- The service's bad days

class Trouble {
public:
    explicit Trouble(Cloud& service) : service(service) {
        service.cutAfter(BytesBetweenCuts, {{}, {}, 1, Requests::Always});
        QObject::connect(&timer, &QTimer::timeout, [this] {
            this->service.expireAddresses();
            ++expiries;
        });
        timer.start(1000);
    }
    QString report() const {
        return QStringLiteral(
                   "Meanwhile the service cut %1 connections and let all its addresses expire %2 times.")
            .arg(service.connectionsEnded())
            .arg(expiries);
    }

private:
    static constexpr qint64 BytesBetweenCuts = 30_MiB;
    Cloud& service;
    QTimer timer;  // ticks while files are transferred
    int expiries = 0;
};

// ---- The story

QProcessEnvironment ofTheUser() {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    const QString home = QDir("home").absolutePath();
    for (const char* name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) environment.insert(name, home);
    return environment;
}

// One call of this program, as its user would make it.
class Call {
public:
    explicit Call(const QStringList& words) {
        terminal::print("$ cloud-host " + words.join(' '));
        QProcessEnvironment environment = ofTheUser();
        environment.insert("CLOUD_CONFIG", QFileInfo("service.json").absoluteFilePath());
        environment.insert("CLOUD_ACCOUNT", Cloud::Account);
        environment.insert("CLOUD_PASSWORD", Cloud::Password);
        process.setProcessEnvironment(environment);
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(QCoreApplication::applicationFilePath(), words);
    }
    ~Call() { kill(); }

    // Shows what is on its way until so much of it has arrived, or the call has ended.
    void watch(tasklist::Kind kind, int percent) {
        while (!hasEnded()) {
            const QJsonObject lists = Workplace::ask({});
            if (lists.isEmpty()) continue;
            terminal::showStatus(tasklist::unfinished(lists));
            if (tasklist::percent(lists, kind) >= percent) break;
        }
        terminal::showStatus({});
    }
    void kill() {
        process.kill();
        process.waitForFinished();
    }
    void finish() {
        while (!hasEnded()) continue;
        const QString said = QString::fromUtf8(process.readAll()).remove(QRegularExpression("\\n$"));
        if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
            throw Failure{Failure::General, "That should have gone well.", said.split('\n')};
        if (!said.isEmpty()) terminal::print(said.split('\n'));
    }

private:
    bool hasEnded() {
        if (isInterrupted()) throw Failure{Failure::Interrupted, {}};
        QCoreApplication::processEvents();  // the service's trouble comes by a timer
        return process.state() == QProcess::NotRunning || process.waitForFinished(100);
    }
    QProcess process;
};

void showSyncFolder() {
    terminal::print(
        {"", "# The sync folder runs beside the host. The library hands it the login and asks how far it is."});
    QProcess folder;
    folder.setProcessEnvironment(ofTheUser());
    folder.start(QCoreApplication::applicationDirPath() + "/syncDisk.exe", QStringList());
    Call({"sync"}).finish();
    folder.kill();
    folder.waitForFinished();
}

void tellStory() {
    constexpr int All = 101;
    makeHoliday();
    terminal::print(
        {"", "# A folder goes up. Somebody pauses that from another terminal, and lets it go on."});
    {
        Call put({"put", "Holiday"});
        put.watch(tasklist::Uploads, 45);
        Call({"pause"}).finish();
        Call({"start"}).finish();
        put.watch(tasklist::Uploads, 75);
        terminal::print({"",
                         "# The program is killed in the middle. Told the same again, it goes on with what "
                         "has arrived."});
    }
    {
        Call put({"put", "Holiday"});
        put.watch(tasklist::Uploads, All);
        put.finish();
    }
    Call({"ls", "Holiday"}).finish();

    terminal::print({"", "# All of it comes back into another folder, with the same accident."});
    {
        Call get({"get", "Holiday", "Restored"});
        get.watch(tasklist::Downloads, 50);
        terminal::print("# Killed.");
    }
    {
        Call get({"get", "Holiday", "Restored"});
        get.watch(tasklist::Downloads, All);
        get.finish();
    }
    const QStringList words{"-r", "Holiday", "Restored/Holiday"};
    terminal::print({"", "$ diff " + words.join(' ')});
    if (QProcess::execute("diff", words) != 0)
        throw Failure{Failure::General, "What came back isn't what went up."};
    terminal::print("# It says nothing: every byte is the same.");
    showSyncFolder();
}

}  // namespace

void demo(const Options& options, const QStringList&) {
    catchInterruptions();
    const Workshop workshop;
    Cloud service({workshop.path() + "/service", 0, 0});
    terminal::print(
        "A cloud service runs inside this program, slowly enough to be watched. All files are in " +
        workshop.path() + " and are removed at the end.");
    service.slow(6_MiB, {"/upload/", {}, 1, Requests::Always});  // each connection
    service.slow(6_MiB, {"/download/", {}, 1, Requests::Always});
    std::optional<Trouble> trouble;
    if (options.trouble) trouble.emplace(service);
    try {
        QFile settings("service.json");
        if (!settings.open(QIODevice::WriteOnly) ||
            settings.write(QJsonDocument(service.clientSettings()).toJson()) < 0)
            throw Failure{Failure::General, "The settings can't be written."};
        settings.close();
        tellStory();
    } catch (Failure& failure) {
        if (failure.code == Failure::Interrupted)
            failure.message = "Stopped.";
        else
            failure.help << workshop.keepLog();
        throw;
    }
    if (trouble) terminal::print(trouble->report());
}
