// Uploads and downloads a whole folder with the library, and compares that with rclone, curl and aria2c. Each runs in a
// process of its own. A ratio below 1 means that the library needs less. The service runs in this process. So its
// processor time isn't counted, but the programs that use it have to wait for its answers.
//
// The library finds the files, creates their folder and tasks, hashes them, stores its rows, and forces each download
// to the local disk. rclone finds the files, too, but uses a server of its own. curl and aria2c get a list of all
// addresses beforehand and only transfer the bytes.
//
//     bench_folder [ROUNDS] [WORD...]     with words it only measures the lines that contain all of them
#include <QCoreApplication>
#include <QDir>
#include <QJsonDocument>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QThread>
#include <iostream>
#include <list>
#include <map>
#include <random>

#include "bench/measure.h"
#include "ours.h"
#include "service/cloud.h"

namespace {
constexpr int Transfers = 10;

struct Job {
    bool isDownload;
    int files;
    qint64 size;
    const char* name;
};
const Job Jobs[] = {{false, 10000, 10 << 10, "10000 files of 10 KiB, up"},
                    {true, 10000, 10 << 10, "10000 files of 10 KiB, down"},
                    {false, 20, 2_GiB / 20, "2 GiB in 20 files, up"},
                    {true, 20, 2_GiB / 20, "2 GiB in 20 files, down"}};

void write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size() || !file.flush())
        throw std::runtime_error(path.toStdString() + " can't be written");
}

void fill(const QString& folder, const Job& job) {
    static std::mt19937_64 random(1);
    QDir().mkpath(folder);
    std::vector<quint64> block(size_t(job.size) / sizeof(quint64) + 1);
    for (int number = 1; number <= job.files; ++number) {
        for (quint64& word : block) word = random();
        write(QString("%1/%2").arg(folder).arg(number),
              QByteArray::fromRawData(reinterpret_cast<const char*>(block.data()), int(job.size)));
    }
}

// The server for rclone: HTTP for downloads, SFTP for uploads. WebDAV could do both, but rclone waits for 10 ms before
// each WebDAV request, and that would slow it down.
class RcloneServer {
public:
    RcloneServer(const QString& folder, bool isDownload) {
        QTcpServer free;
        free.listen(QHostAddress::LocalHost);
        const quint16 port = free.serverPort();
        free.close();
        QDir().mkpath(folder);
        const QString address = QString("127.0.0.1:%1").arg(port);
        const char* const serving = isDownload
                                        ? "rclone serve http -q --log-file /dev/null --copy-links --addr % %"
                                        : "rclone serve sftp -q --log-file /dev/null --copy-links --addr % % --user "
                                          "bench --pass bench";
        options = isDownload ? commandOf("--http-url % --http-no-head", {"http://" + address})
                             : commandOf(
                                   "--sftp-host 127.0.0.1 --sftp-port % --sftp-user bench --sftp-pass % "
                                   "--sftp-disable-hashcheck",
                                   {QString::number(port), ObscuredPassword});
        remote = isDownload ? ":http:files/" : ":sftp:";
        process = startContestant(commandOf(serving, {address, folder}));
        for (int tries = 0; tries < 1000; ++tries) {
            QTcpSocket socket;
            socket.connectToHost(QHostAddress::LocalHost, port);
            if (socket.waitForConnected()) return;
            QThread::msleep(20);
        }
        throw std::runtime_error("rclone's server doesn't begin");
    }
    ~RcloneServer() {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    QStringList options;  // arguments for "rclone copy"
    QString remote;

private:
    // The password "bench" in the form that rclone expects.
    static constexpr char ObscuredPassword[] = "vdnsZPVK8_WPu6xAP04zoRSiUVn5";
    pid_t process;
};

class Comparison {
public:
    Comparison(const QString& folder, const Job& job)
        : job(job),
          folder(folder),
          source(folder + "/files"),
          target(folder + "/down"),
          data(folder + "/data"),
          list(folder + "/list"),
          rcloneServer(folder + "/rclone", job.isDownload),
          service({folder + "/service"}) {
        places.push_back({"  by the classic tree", service.drive(), {"classic"}});
    }

    // Returns whether the files of a contestant are deleted before the next one runs. Thousands of small files stay
    // until the end, because file systems create files more slowly after a large deletion.
    bool isTidied() const { return job.files < 100; }

    void run(int rounds) {
        if (job.isDownload) offer();
        std::vector<std::string> names{"rclone", "curl --parallel"};
        for (const Place& place : places) names.push_back(place.name);
        if (job.isDownload && job.files < 100) names.push_back("aria2c");
        std::mt19937 random(1);
        for (int round = 0; round < rounds; ++round) {
            if (!job.isDownload) renewSource();
            // Each contestant may make the local disk slower for the next one. So each round has another order.
            std::shuffle(names.begin(), names.end(), random);
            for (const std::string& name : names) {
                const Place* const place = placeOf(name);
                if (!job.isDownload && place) renewSource();
                const QStringList command = prepare(name);
                sync();
                service.forgetRequests();
                const double before = ownProcessorSeconds();
                costs[name].push_back(measure(command));
                if (place) served[name] = {service.requests(), ownProcessorSeconds() - before};
                if (round == 0) check(name);
            }
        }
        print();
    }

private:
    // A drive at the service. The library uploads the folder to it, or downloads it from there.
    struct Place {
        const char* name;
        Drive drive;
        QStringList words;  // transferFolder()'s argument PLACE; empty for the personal disk
    };
    struct Served {
        int requests;
        double processorSeconds;
    };
    const Place* placeOf(const std::string& name) const {
        const auto isMeant = [&](const Place& place) { return place.name == name; };
        const auto place = std::find_if(places.begin(), places.end(), isMeant);
        return place == places.end() ? nullptr : &*place;
    }

    static double ownProcessorSeconds() {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return processorSeconds(usage);
    }
    QStringList names() const { return QDir(source).entryList(QDir::Files); }

    // Creates new files for an upload. The service already has the content of the old ones, so nothing would be sent.
    void renewSource() {
        if (isTidied()) {
            QDir(source).removeRecursively();
            for (Place& place : places)
                if (place.drive.has(uploadedFolder())) place.drive.remove(uploadedFolder());
        }
        source = folder + "/files" + QString::number(++sources);
        fill(source, job);
    }

    void offer() {
        fill(source, job);
        for (const QString& name : names()) {
            QFile file(source + '/' + name);
            file.open(QIODevice::ReadOnly);
            const QByteArray bytes = file.readAll();
            for (Place& place : places)
                if (!place.drive.has("files/" + name)) place.drive.put("files/" + name, bytes);
        }
        if (!QFile::link(source, folder + "/rclone/files")) throw std::runtime_error("no link can be made");
    }

    QStringList prepare(const std::string& name) {
        QDir(data).removeRecursively();
        if (isTidied()) {
            QDir(target).removeRecursively();
            QDir(received()).removeRecursively();
            service.forgetUploads();
        }
        target = folder + "/down" + QString::number(++targets);
        for (const QString& path : {target, data}) QDir().mkpath(path);
        if (const Place* const place = placeOf(name)) return ours(*place);
        return name == "rclone" ? rclone() : name == "aria2c" ? aria2c() : curl();
    }
    QStringList ours(const Place& place) {
        write(data + "/service.json", QJsonDocument(service.clientSettings()).toJson());
        return QStringList{QCoreApplication::applicationFilePath(), job.isDownload ? "get" : "put", data,
                           job.isDownload ? target : source, QString::number(Transfers)} +
               place.words;
    }
    QString received() const { return folder + "/rclone/" + QString::number(rcloneUploads); }
    QString uploadedFolder() const { return QFileInfo(source).fileName(); }
    QStringList rclone() {
        // Each upload gets a new folder. In an old one, rclone would compare the files with those of earlier uploads.
        const QString remote = rcloneServer.remote + (job.isDownload ? QString() : QString::number(++rcloneUploads));
        return commandOf("rclone copy -q --transfers %", {QString::number(Transfers)}) + rcloneServer.options +
               (job.isDownload ? QStringList{remote, target + "/files"} : QStringList{source, remote});
    }
    QStringList curl() {
        QByteArray text;
        for (const QString& name : names()) {
            const QString address =
                job.isDownload ? service.downloadAddress("files/" + name) : service.newUpload(job.size).addresses[0];
            text += "url = \"" + address.toUtf8() + "\"\n" +
                    (job.isDownload ? "output = \"" + target + "/files/" : "upload-file = \"" + source + '/').toUtf8() +
                    name.toUtf8() + "\"\n";
        }
        write(list, text);
        return commandOf("curl -sS --no-progress-meter --fail --fail-early --parallel --create-dirs -H % -K %",
                         {job.isDownload ? "Accept: */*" : "Content-Type: application/octet-stream", list});
    }
    QStringList aria2c() {
        QByteArray text;
        for (const QString& name : names())
            text += service.downloadAddress("files/" + name).toUtf8() + "\n out=files/" + name.toUtf8() + '\n';
        write(list, text);
        return commandOf("aria2c -q --no-conf --file-allocation=falloc -j % -d % -i %",
                         {QString::number(Transfers), target, list});
    }

    void check(const std::string& name) {
        // curl only sends the bytes. The service makes no files of them that could be checked.
        if (!job.isDownload && name == "curl --parallel") return;
        const FileTree wanted = localTree(source);
        const FileTree found = job.isDownload     ? localTree(target + "/files")
                               : name == "rclone" ? localTree(received())
                                                  : uploaded(placeOf(name)->drive);
        if (found != wanted) throw std::runtime_error(name + " left wrong files");
    }
    FileTree uploaded(const Drive& drive) {
        FileTree files;
        const std::string top = uploadedFolder().toStdString() + '/';
        for (const auto& [path, content] : drive.tree())
            if (path.size() > top.size() && path.compare(0, top.size(), top) == 0)
                files[path.substr(top.size())] = content;
        return files;
    }

    void print() {
        const Cost own = median(costs[places[0].name]);
        for (const Place& place : places) {
            const Cost cost = median(costs[place.name]);
            const bool isFirst = &place == &places[0];
            std::printf("%-28s %7.2f s  cpu %6.2f s %4.0f MB, %d requests, service's cpu %.2f s",
                        isFirst ? job.name : place.name, cost.seconds, cost.processorSeconds, cost.megabytes,
                        served[place.name].requests, served[place.name].processorSeconds);
            if (isFirst)
                printOthers(own);
            else
                printRatio("the disk", cost, own);
            std::printf("\n");
        }
        std::fflush(stdout);
    }
    void printOthers(const Cost& own) {
        for (const auto& [name, all] : costs)
            if (!placeOf(name)) printRatio(name, own, median(all));
        double load = 0;
        getloadavg(&load, 1);
        std::printf("   | load %.0f", load);
    }

    const Job& job;
    const QString folder;
    QString source, target;  // local folders: the files of this round, and the downloads of this contestant
    const QString data, list;
    RcloneServer rcloneServer;
    Cloud service;
    const Drive family = service.family("Home");
    std::vector<Place> places{{"ours", service.drive(), {}},
                              {"  in a family", family, {service.familyId("Home")}},
                              {"  on the mounted drive", service.mounted(), {"mount"}}};
    std::map<std::string, std::vector<Cost>> costs;
    std::map<std::string, Served> served;  // by Place::name: the service's work in the last round
    int rcloneUploads = 0, sources = 0, targets = 0;
};

struct Line {
    explicit Line(const Job& job) : comparison(makeHome(folder.path()), job) {}

    const QTemporaryDir folder{QDir::current().filePath("bench-folder-XXXXXX")};  // not in /tmp, which may be in memory
    Comparison comparison;

private:
    static QString makeHome(const QString& path) {
        for (const char* name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
            qputenv(name, path.toUtf8());
        return path;
    }
};
}  // namespace

int main(int count, char** arguments) try {
    QCoreApplication application(count, arguments);
    QStringList words = application.arguments().mid(1);
    if (words.value(0) == "put" || words.value(0) == "get") return transferFolder(words);

    const int rounds = words.value(0).toInt() > 0 ? words.takeFirst().toInt() : 3;
    endCleanlyWhenInterrupted();
    // Removing a Line deletes its files. Lines with thousands of small files stay until the end, because their deletion
    // would slow the next measurement down.
    std::list<Line> lines;
    for (const Job& job : Jobs) {
        const bool isWanted = std::all_of(words.begin(), words.end(),
                                          [&](const QString& word) { return QString(job.name).contains(word); });
        if (!isWanted) continue;
        if (!lines.empty() && lines.back().comparison.isTidied()) lines.pop_back();
        lines.emplace_back(job);
        lines.back().comparison.run(rounds);
    }
    return 0;
} catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    return 1;
}
