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

// The folder for everything that the demo writes: the files of the service and those of the user. The destructor
// removes it.
class Workshop {
public:
    Workshop() : m_before(QDir::currentPath()) {
        if (!m_folder.isValid()) throw Failure{Failure::General, "No folder can be made in " + QDir::tempPath()};
        QDir::setCurrent(m_folder.path());
        for (const char* name : {"service", "home", "Restored"}) QDir().mkdir(name);
        DbBase::setDataFolder(m_folder.filePath("home/cloud-host"));
    }
    ~Workshop() { QDir::setCurrent(m_before); }
    QString path() const { return m_folder.path(); }
    QString keepLog() const {
        const QString kept = QDir::temp().filePath("cloud-demo.log");
        QFile::remove(kept);
        return QFile::copy("home/cloud-host/log", kept) ? "The log is kept as " + kept : "The log can't be kept.";
    }

private:
    QTemporaryDir m_folder{QDir::temp().filePath("cloud-demo-XXXXXX")};
    const QString m_before;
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
    if (!good || !file.flush()) throw Failure{Failure::General, path + " can't be written: " + file.errorString()};
}

// Makes the folder that the demo uploads, each time with new content. If the service knew the content already, nothing
// would be sent.
void makeHoliday(qint64 film) {
    QDir("Holiday").removeRecursively();
    makeFile("Holiday/Crossing the bay.mp4", film);
    makeFile("Holiday/Mountains.mp4", 41_MiB + 12345);
    makeFile("Holiday/Packing list.txt", 1234);
    makeFile("Holiday/Empty note.txt", 0);
    makeFile("Holiday/Photos/Sunrise & sea.jpg", 3_MiB);
    makeFile("Holiday/Photos/Überfahrt.jpg", 7_MiB + 1);
    makeFile("Holiday/Drafts/Postcard.txt", 321);
    QFile::copy("Holiday/Photos/Überfahrt.jpg", "Holiday/Photos/Überfahrt (copy).jpg");
}

// Limits the speed of each single connection for uploads and downloads.
void setSpeed(Cloud& service, qint64 bytesPerSecond) {
    for (const char* path : {"/upload/", "/download/"}) service.slow(bytesPerSecond, {path, {}, 1, Requests::Always});
}

// Lets one connection of the next upload stall. Otherwise everything could arrive before the demo kills the program,
// for example on a busy machine. Then the same command would upload a second copy, "Holiday(1)". The library gives up a
// stalled connection only after a minute.
void holdBack(Cloud& service) {
    constexpr qint64 MoreThanTinyFiles = 64 * 1024;  // a tiny file is soon sent again on another connection
    service.stallAfter(MoreThanTinyFiles, {"/upload/"});
}

// ---- Trouble at the service, for the option --trouble

class Trouble {
public:
    explicit Trouble(Cloud& service) : m_service(service) {
        service.cutAfter(BytesBetweenCuts, {{}, {}, 1, Requests::Always});
        QObject::connect(&m_timer, &QTimer::timeout, [this] {
            const int cuts = m_service.connectionsEnded();
            // Addresses expire only after a new cut. Once a second would be too often for slow transfers.
            if (cuts == m_cutsBefore) return;
            m_cutsBefore = cuts;
            m_service.expireAddresses();
            ++m_expiries;
        });
        m_timer.start(1000);
    }
    QString report() const {
        return QStringLiteral("Meanwhile the service cut %1 connections and let all its addresses expire %2 times.")
            .arg(m_service.connectionsEnded())
            .arg(m_expiries);
    }

private:
    static constexpr qint64 BytesBetweenCuts = 30_MiB;
    Cloud& m_service;
    QTimer m_timer;  // only ticks while a Call is running, because Call::hasEnded() processes the events
    int m_cutsBefore = 0, m_expiries = 0;
};

// ---- What the demo shows

QProcessEnvironment ofTheUser() {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    const QString home = QDir("home").absolutePath();
    for (const char* name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME"}) environment.insert(name, home);
    return environment;
}

// Starts this program with a command, as its user would do it in a shell.
class Call {
public:
    explicit Call(const QStringList& words) {
        terminal::print("$ " + programName() + ' ' + words.join(' '));
        QProcessEnvironment environment = ofTheUser();
        environment.insert("CLOUD_CONFIG", QFileInfo("service.json").absoluteFilePath());
        environment.insert("CLOUD_ACCOUNT", Cloud::Account);
        environment.insert("CLOUD_PASSWORD", Cloud::Password);
        environment.insert("CLOUD_SAFE_PASSWORD", AccountDetails::SafeBoxPassword);
        m_process.setProcessEnvironment(environment);
        m_process.setProcessChannelMode(QProcess::MergedChannels);
        m_process.start(QCoreApplication::applicationFilePath(), words);
    }
    ~Call() { kill(); }

    // Shows the transfers until `percent` of their bytes have arrived, or until the program has ended.
    void watch(cloudcore::ListType kind, int percent) {
        while (!hasEnded()) {
            const QJsonObject lists = Workplace::ask(Cloud::Account, {});
            if (lists.isEmpty()) continue;
            terminal::showStatus(tasklist::unfinished(lists));
            if (tasklist::percent(lists, kind) >= percent) break;
        }
        terminal::showStatus({});
    }
    void kill() {
        m_process.kill();
        m_process.waitForFinished();
    }
    void finish() {
        while (!hasEnded()) continue;
        const QString said = QString::fromUtf8(m_process.readAll()).remove(QRegularExpression("\\n$"));
        if (m_process.exitStatus() != QProcess::NormalExit || m_process.exitCode() != 0)
            throw Failure{Failure::General, "That should have gone well.", said.split('\n')};
        if (!said.isEmpty()) terminal::print(said.split('\n'));
    }

private:
    bool hasEnded() {
        if (isInterrupted()) throw Failure{Failure::Interrupted, {}};
        QCoreApplication::processEvents();  // runs the timer of Trouble, which lets addresses expire
        return m_process.state() == QProcess::NotRunning || m_process.waitForFinished(100);
    }
    QProcess m_process;
};

void showThatNothingDiffers(const QString& folder) {
    const QStringList words{"-r", "Holiday", folder + "/Holiday"};
    terminal::print({"", "$ diff " + words.join(' ')});
    if (QProcess::execute("diff", words) != 0) throw Failure{Failure::General, "What came back isn't what went up."};
}

struct OtherSpace {
    const char* words;
    const char* folder;     // local folder for the download
    qint64 bytesPerSecond;  // limit for each connection; higher where a file gets only one connection
    const char* remark;
    const char* target = "";  // folder in the cloud that is made first and gets the upload
};
constexpr OtherSpace OtherSpaces[] = {
    {"family:Home", "FromFamily", 25_MiB,
     "# The next holiday's folder goes into a family. On the way the program is killed."},
    {"group:Hikers", "FromGroup", 25_MiB, "# Another one goes into a group."},
    {"mount", "FromMountedDrive", 8_MiB, "# One goes onto the mounted drive."},
    {"classic", "FromClassicTree", 25_MiB, "# One goes onto the personal disk by the service's older API.", "/Classic"},
    {"safe", "FromSafeBox", 8_MiB, "# And one into the safe box."},
};

void visit(const OtherSpace& space, Cloud& service) {
    makeHoliday(45_MiB);
    setSpeed(service, space.bytesPerSecond);
    const auto inSpace = [&](const QStringList& words) { return QStringList{"--space", space.words} + words; };
    terminal::print({"", space.remark});
    QStringList words{"put", "Holiday"};
    QString there = "Holiday";
    if (*space.target) {
        Call(inSpace({"mkdir", space.target})).finish();
        words << space.target;
        there.prepend(space.target + QString('/'));
    }
    holdBack(service);
    {
        Call put(inSpace(words));
        put.watch(cloudcore::UploadList, 1);
        terminal::print("# Killed.");
    }
    Call(inSpace(words)).finish();
    QDir().mkdir(space.folder);
    Call(inSpace({"get", there, space.folder})).finish();
    showThatNothingDiffers(space.folder);
}

void showSyncFolder() {
    terminal::print(
        {"", "# The sync folder runs beside the host. The library hands it the login and asks how far it is."});
    QProcess folder;
    folder.setProcessEnvironment(ofTheUser());
    folder.start(QCoreApplication::applicationDirPath() + "/syncDisk.exe", QStringList());
    folder.waitForReadyRead();  // the program prints a line when it is ready
    Call({"sync"}).finish();
    folder.terminate();
    folder.waitForFinished();
}

void tellStory(Cloud& service) {
    constexpr int All = 101;
    constexpr qint64 BytesPerSecond = 6_MiB;
    setSpeed(service, BytesPerSecond);
    makeHoliday(150_MiB);
    terminal::print({"", "# A folder is uploaded. Another terminal pauses the upload and starts it again."});
    holdBack(service);
    {
        Call put({"put", "Holiday"});
        put.watch(cloudcore::UploadList, 45);
        Call({"pause"}).finish();
        holdBack(service);
        Call({"start"}).finish();
        put.watch(cloudcore::UploadList, 75);
        terminal::print({"# Killed.", "", "# The same command goes on from there."});
    }
    {
        Call put({"put", "Holiday"});
        put.watch(cloudcore::UploadList, All);
        put.finish();
    }
    Call({"ls", "Holiday"}).finish();

    terminal::print({"", "# All of it comes back into another folder, with the same accident."});
    // Until the kill, one film comes at a byte per second. If everything had arrived by then, the same command would
    // download a second copy.
    service.slow(1, {"/download/Mountains", {}, 1, Requests::Always});
    {
        Call get({"get", "Holiday", "Restored"});
        get.watch(cloudcore::DownloadList, 50);
        terminal::print("# Killed.");
    }
    setSpeed(service, BytesPerSecond);
    {
        Call get({"get", "Holiday", "Restored"});
        get.watch(cloudcore::DownloadList, All);
        get.finish();
    }
    showThatNothingDiffers("Restored");
    terminal::print("# It says nothing: every byte is the same.");
    for (const OtherSpace& space : OtherSpaces) visit(space, service);
    showSyncFolder();
}

}  // namespace

void demo(const Options& options, const QStringList&) {
    catchInterruptions();
    const Workshop workshop;
    Cloud service({workshop.path() + "/service", 0, 0});
    terminal::print("A cloud service runs inside this program, slowly enough to be watched. All files are in " +
                    workshop.path() + " and are removed at the end.");
    service.family("Home");
    service.group("Hikers");
    std::optional<Trouble> trouble;
    if (options.trouble) trouble.emplace(service);
    try {
        QFile settings("service.json");
        if (!settings.open(QIODevice::WriteOnly) ||
            settings.write(QJsonDocument(service.clientSettings()).toJson()) < 0)
            throw Failure{Failure::General, "The settings can't be written."};
        settings.close();
        tellStory(service);
    } catch (Failure& failure) {
        if (failure.code == Failure::Interrupted)
            failure.message = "Interrupted.";
        else
            failure.help << workshop.keepLog();
        throw;
    }
    if (trouble) terminal::print(trouble->report());
}
