#include "host/demo.h"

#include <QDir>
#include <QDirIterator>
#include <QTemporaryDir>
#include <QTimer>
#include <optional>
#include <random>

#include "base/log.h"
#include "db/clouddiskdb.h"
#include "host/command.h"
#include "host/interruption.h"
#include "host/terminal.h"
#include "service/cloud.h"

namespace {

// Everything on the disk: the service's files, ours, the library's databases and log. All of it goes with
// this object.
class Workshop {
public:
    Workshop() : before(QDir::currentPath()) {
        if (!folder.isValid())
            throw Failure{Failure::General, "No folder can be made in " + QDir::tempPath()};
        QDir::setCurrent(folder.path());
        QDir().mkdir("service");
        DbBase::setDataFolder(folder.filePath("data"));
        SpdlogBridge::getInstance().logToFile(folder.filePath("log"), level::info);
    }
    ~Workshop() {
        CloudDiskDb::destroy();
        SpdlogBridge::getInstance().logToConsole(level::warning);
        QDir::setCurrent(before);
    }
    QString path() const { return folder.path(); }
    QString keepLog() const {
        const QString kept = QDir::temp().filePath("cloud-demo.log");
        SpdlogBridge::getInstance().flush();
        QFile::remove(kept);
        return QFile::copy(folder.filePath("log"), kept) ? "The log is kept as " + kept
                                                         : "The log can't be kept.";
    }

private:
    QTemporaryDir folder{QDir::temp().filePath("cloud-demo-XXXXXX")};
    const QString before;
};

void makeFile(const QString& path, qint64 size) {
    static std::mt19937_64 random(1);
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    bool good = file.open(QIODevice::WriteOnly);
    std::vector<quint64> block(1_MiB / sizeof(quint64));
    for (qint64 left = size; good && left > 0; left -= 1_MiB) {
        for (quint64& word : block) word = random();
        const qint64 part = qMin(left, 1_MiB);
        good = file.write(reinterpret_cast<const char*>(block.data()), part) == part;
    }
    if (!good || !file.flush())
        throw Failure{Failure::General, path + " can't be written: " + file.errorString()};
}

void makeHoliday() {
    makeFile("Holiday/Crossing the bay.mp4", 200_MiB);
    makeFile("Holiday/Mountains.mp4", 41_MiB + 12345);
    makeFile("Holiday/Packing list.txt", 1234);
    makeFile("Holiday/Empty note.txt", 0);
    makeFile("Holiday/Photos/Sunrise & sea.jpg", 3_MiB);
    makeFile("Holiday/Photos/Überfahrt.jpg", 7_MiB + 1);
    makeFile("Holiday/Drafts/Postcard.txt", 321);
    QFile::copy("Holiday/Photos/Überfahrt.jpg", "Holiday/Photos/Überfahrt (copy).jpg");
}

// ---- Comparing

QStringList namesBelow(const QString& folder) {
    QStringList names;
    QDirIterator entries(folder, QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot,
                         QDirIterator::Subdirectories);
    while (entries.hasNext()) {
        const QString path = entries.next();
        names << path.mid(folder.size() + 1) + (entries.fileInfo().isDir() ? "/" : "");
    }
    names.sort();
    return names;
}

bool haveSameBytes(const QString& first, const QString& second) {
    QFile one(first), other(second);
    if (!one.open(QIODevice::ReadOnly) || !other.open(QIODevice::ReadOnly) || one.size() != other.size())
        return false;
    while (!one.atEnd()) {
        const QByteArray bytes = one.read(1_MiB);
        if (bytes.isEmpty() || bytes != other.read(1_MiB)) return false;
    }
    return true;
}

QString compare(const QString& first, const QString& second) {
    const QStringList names = namesBelow(first);
    if (names != namesBelow(second))
        throw Failure{Failure::General,
                      QStringLiteral("%1 and %2 don't hold the same files.").arg(first, second)};
    int files = 0;
    qint64 bytes = 0;
    for (const QString& name : names) {
        if (name.endsWith('/')) continue;
        if (!haveSameBytes(first + "/" + name, second + "/" + name))
            throw Failure{Failure::General, name + " came back with other bytes."};
        ++files;
        bytes += QFileInfo(first + "/" + name).size();
    }
    return QStringLiteral("%1 files and %2 folders, %3: every byte is the same.")
        .arg(files)
        .arg(names.size() - files)
        .arg(sizeText(bytes));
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

void run(Host& host, const QStringList& words) {
    QString line = "$ cloud-host";
    for (const QString& word : words) line += word.contains(' ') ? " \"" + word + "\"" : " " + word;
    host.print(line);
    const bool namesSpace = words.first() == "--space";
    host.space = namesSpace ? words[1] : host.options.space;
    const QStringList command = words.mid(namesSpace ? 2 : 0);
    findCommand(command.first())->run(host, command.mid(1));
}

void runRefused(Host& host, const QStringList& words) {
    try {
        run(host, words);
    } catch (const Failure& failure) {
        if (failure.concernsAll()) throw;
        return Terminal::instance().warn(failure.message);
    }
    throw Failure{Failure::General, "The service should have refused that."};
}

void tellStory(Host& host) {
    host.print("\n# An account logs in; the service tells its spaces and how full its disk is.");
    run(host, {"login"});
    run(host, {"spaces"});

    host.print("\n# A folder goes up. Large files travel in parts, several at a time.");
    makeHoliday();
    run(host, {"put", "Holiday"});
    run(host, {"ls", "Holiday"});

    host.print("\n# In the cloud files can be moved, renamed and thrown away.");
    run(host, {"mkdir", "Holiday/Films"});
    run(host, {"mv", "Holiday/Mountains.mp4", "Holiday/Films/The mountains.mp4"});
    run(host, {"rm", "Holiday/Drafts"});
    run(host, {"ls", "Holiday"});

    host.print(
        "\n# What the service refuses comes back as a result, and as a notification to the program that uses "
        "the library.");
    runRefused(host, {"mkdir", "Holiday/What now?"});

    host.print("\n# All of it comes back into another folder.");
    QDir().mkdir("Restored");
    run(host, {"get", "Holiday", "Restored"});

    host.print("\n# The same is moved and removed in the first folder, and the two are compared.");
    QDir().mkdir("Holiday/Films");
    QFile::rename("Holiday/Mountains.mp4", "Holiday/Films/The mountains.mp4");
    QDir("Holiday/Drafts").removeRecursively();
    host.print(compare("Holiday", "Restored/Holiday"));

    host.print("\n# A family shares files. What is in the own disk needn't travel to get there.");
    run(host, {"cp", "Holiday/Photos", "family:Miller:/"});
    run(host, {"--space", "family:Miller", "put", "Holiday/Packing list.txt"});
    run(host, {"--space", "family:Miller", "ls"});
    QDir().mkdir("Shared");
    run(host, {"--space", "family:Miller", "get", "Photos", "Shared"});
    host.print(compare("Holiday/Photos", "Shared/Photos"));
}

}  // namespace

void demo(Host& host, const QStringList&) {
    catchInterruptions();
    const Workshop workshop;
    Cloud service({workshop.path() + "/service", 0, 0});
    host.print("A cloud service runs inside this program. It and the demo's files are in " + workshop.path() +
               ", which is removed at the end.");
    std::optional<Trouble> trouble;
    if (host.options.trouble) trouble.emplace(service);
    try {
        host.useService(service.clientSettings());
        service.family("Miller");
        host.logIn(Cloud::Account, Cloud::Password);
        tellStory(host);
    } catch (Failure& failure) {
        const bool isStopped = failure.code == Failure::Interrupted;
        failure.message = isStopped ? "Stopped." : failure.message + "\n" + workshop.keepLog();
        throw;
    }
    if (trouble) host.print(trouble->report());
}
