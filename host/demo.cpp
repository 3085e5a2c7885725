#include "host/demo.h"

#include <QDir>
#include <QDirIterator>
#include <QTemporaryDir>
#include <QTimer>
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
        SpdlogBridge::getInstance().logToFile(logFile(), level::info);
    }
    ~Workshop() {
        CloudDiskDb::destroy();
        SpdlogBridge::getInstance().logToConsole(level::warning);
        QDir::setCurrent(before);
    }
    QString path() const { return folder.path(); }
    QString logFile() const { return folder.filePath("log"); }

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

// ---- The story

void run(Host& host, const QStringList& words) {
    QString line = "\n$ cloud-host";
    for (const QString& word : words) line += word.contains(' ') ? " \"" + word + "\"" : " " + word;
    host.print(line);
    findCommand(words.first())->run(host, words.mid(1));
}

void tellStory(Host& host) {
    makeHoliday();
    run(host, {"login"});
    run(host, {"spaces"});
    run(host, {"put", "Holiday"});
    run(host, {"ls", "Holiday"});
    run(host, {"mkdir", "Holiday/Films"});
    run(host, {"mv", "Holiday/Mountains.mp4", "Holiday/Films/The mountains.mp4"});
    run(host, {"rm", "Holiday/Drafts"});
    run(host, {"ls", "Holiday"});
    QDir().mkdir("Restored");
    run(host, {"get", "Holiday", "Restored"});

    host.print("\nThe same is moved and removed in the folder that was uploaded, and both are compared:");
    QDir().mkdir("Holiday/Films");
    QFile::rename("Holiday/Mountains.mp4", "Holiday/Films/The mountains.mp4");
    QDir("Holiday/Drafts").removeRecursively();
    host.print(compare("Holiday", "Restored/Holiday"));
}

}  // namespace

void demo(Host& host, const QStringList&) {
    catchInterruptions();
    const Workshop workshop;
    Cloud service({workshop.path() + "/service", 0, 0});
    host.print("A cloud service runs inside this program, with files of its own in " + workshop.path());
    QTimer trouble;
    if (host.options.trouble) {
        service.cutAfter(30_MiB, {{}, {}, 1, Requests::Always});
        QObject::connect(&trouble, &QTimer::timeout, [&] { service.expireAddresses(); });
        trouble.start(1000);
    }
    host.useService(service.clientSettings());
    host.logIn(Cloud::Account, Cloud::Password);
    tellStory(host);
}
