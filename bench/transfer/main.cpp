// Compares the library's transfers with curl and aria2c. All use the same server on loopback. Each runs in a process of
// its own, whose time and processor time are measured from start to end. A ratio below 1 means that the library needs
// less.
//
// In most lines of the output a download has ended when its bytes are in the file. In lines with "kept" the library
// also checks the hash (of files up to 100 MiB), forces the bytes to the local disk and gives the file its final name.
// For the other programs, the system's tools check the hash and force the bytes to the disk.
//
//     bench_transfer [ROUNDS] [WORD...]     with words it only measures the lines that contain all of them
#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QMap>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <map>
#include <random>

#include "bench/measure.h"
#include "loopserver.h"
#include "ours.h"

namespace {
constexpr qint64 KiB = 1024, MiB = 1024 * KiB, GiB = 1024 * MiB;

struct Job {
    bool isDownload;
    qint64 size;
    int files, connections;
    bool isSecure;
    Way way = Way::Plain;
};

QString sizeText(qint64 size) {
    return size >= GiB   ? QString::number(size / GiB) + " GiB"
           : size >= MiB ? QString::number(size / MiB) + " MiB"
                         : QString::number(size / KiB) + " KiB";
}
QString describe(const Job& job) {
    static const QMap<Way, QString> ways{{Way::Plain, ""},
                                         {Way::Kept, " kept"},
                                         {Way::KeptWithCheckpoints, " kept, checkpoints"},
                                         {Way::SlowDisk, " slow disk"}};
    return QString("%1 %2 %3 x%4 over %5")
               .arg(job.isDownload ? "download" : "upload", job.isSecure ? "tls" : "plain", sizeText(job.size))
               .arg(job.files)
               .arg(job.connections) +
           ways[job.way];
}

struct Place {
    QString program, folder, ca;
    int ports[2];  // the second one is for TLS
};

QString hashOf(qint64 size) {
    QCryptographicHash hash(QCryptographicHash::Sha256);
    for (qint64 done = 0; done < size; done += pattern().size())
        hash.addData(pattern().constData(), int(qMin<qint64>(pattern().size(), size - done)));
    return hash.result().toHex();
}

// Extends another program's command, so that it does the same after a download as the library. sha256sum checks the
// hashes, if the library does so for files of this size. sync forces the files to the local disk.
QStringList keeping(const QStringList& command, const Job& job, const Place& place, const QString& hash) {
    QFile sums(place.folder + ".sums");
    if (sums.open(QIODevice::WriteOnly))
        for (int i = 1; i <= job.files; ++i)
            sums.write((hash + "  " + place.folder + '/' + QString::number(i) + '\n').toUtf8());
    const QString check = isHashChecked(job.size) ? "sha256sum --status -c " + sums.fileName() + " && " : "";
    return QStringList{"sh", "-c",
                       "\"$@\" && " + check + "find " + place.folder + " -type f -print0 | xargs -0 -n 100 -P " +
                           QString::number(job.files == 1 ? 1 : job.connections) + " sync -d",
                       "sh"} +
           command;
}

std::map<std::string, QStringList> contestants(const Job& job, const Place& place) {
    const QString url = QString("%1://127.0.0.1:%2/%3")
                            .arg(job.isSecure ? "https" : "http")
                            .arg(place.ports[job.isSecure])
                            .arg(job.size);
    const QString hash = job.way == Way::Plain ? "-" : hashOf(job.size);
    const QString numbers = job.files == 1 ? "1" : QString("[1-%1]").arg(job.files);
    std::map<std::string, QStringList> all;
    all["ours"] = QStringList(place.program)
                  << (job.isDownload ? "get" : "put") << url << place.folder << QString::number(job.files)
                  << QString::number(job.size) << QString::number(job.connections) << place.ca
                  << QString::number(int(job.way)) << hash;
    if (!job.isDownload) {
        all["curl"] = commandOf("curl -sS --cacert % -T % %", {place.ca, place.folder + '/' + numbers, url + '/'});
        return all;
    }
    if (job.way == Way::SlowDisk) {  // compare with the shortest time in which this disk can write the file
        all["the disk alone"] = QStringList{"sleep", QString::number(double(job.size) / double(SlowDiskRate))};
        return all;
    }
    const bool isKept = job.way != Way::Plain;
    if (job.files > 1 && isKept) {
        const QStringList curl =
            commandOf("curl -sS --parallel --cacert % % -o %", {place.ca, url + '/' + numbers, place.folder + "/#1"});
        all["curl --parallel"] = curl;
        all["curl --parallel, kept"] = keeping(curl, job, place, hash);
        return all;
    }
    if (job.connections == 1)
        all["curl"] = commandOf("curl -sS --cacert % % -o %",
                                {place.ca, url + '/' + numbers, place.folder + (job.files == 1 ? "/1" : "/#1")});
    const QString connections = QString::number(job.connections);
    all["aria2c"] =
        commandOf("aria2c -q --no-conf --file-allocation=falloc --ca-certificate % -j1 -k1M -x % -s % -d % -i %",
                  {place.ca, connections, connections, place.folder, place.folder + ".list"});
    QFile list(place.folder + ".list");
    if (list.open(QIODevice::WriteOnly))
        for (int i = 1; i <= job.files; ++i)
            list.write((url + '/' + QString::number(i) + "\n out=" + QString::number(i) + "\n").toUtf8());
    if (isKept) all["aria2c"] = keeping(all["aria2c"], job, place, hash);
    return all;
}

void empty(const QString& folder) {
    QDir(folder).removeRecursively();
    QDir().mkpath(folder);
}

void fill(const Job& job, const QString& folder) {
    for (int i = 1; i <= job.files; ++i) {
        QFile file(folder + '/' + QString::number(i));
        if (!file.open(QIODevice::WriteOnly)) return;
        for (qint64 done = 0; done < job.size; done += pattern().size())
            file.write(pattern().constData(), qMin<qint64>(pattern().size(), job.size - done));
    }
}

bool isRight(const Job& job, const QString& folder) {
    for (int i = 1; i <= job.files; ++i) {
        QFile file(folder + '/' + QString::number(i));
        if (!file.open(QIODevice::ReadOnly) || file.size() != job.size) return false;
        for (qint64 done = 0; done < job.size; done += pattern().size()) {
            const QByteArray bytes = file.read(qMin<qint64>(pattern().size(), job.size - done));
            if (std::memcmp(bytes.constData(), pattern().constData(), size_t(bytes.size())) != 0) return false;
        }
    }
    return true;
}

void compare(const Job& job, const Place& place, int rounds) {
    std::map<std::string, std::vector<Cost>> costs;
    empty(place.folder);
    if (!job.isDownload) fill(job, place.folder);
    const auto named = contestants(job, place);
    std::vector<std::pair<std::string, QStringList>> all(named.begin(), named.end());
    std::mt19937 random(1);
    for (int round = 0; round < rounds; ++round) {
        // Each contestant changes the disk cache for the next one. So they run in another order in each round.
        std::shuffle(all.begin(), all.end(), random);
        for (const auto& [name, command] : all) {
            if (job.isDownload) empty(place.folder);
            costs[name].push_back(measure(command));
            if (job.isDownload && round == 0 && name != "the disk alone" && !isRight(job, place.folder)) {
                throw std::runtime_error(name + " left wrong bytes");
            }
        }
    }
    empty(place.folder);
    const Cost ours = median(costs["ours"]);
    std::printf("%-52s %8.3f s  cpu %6.3f s %4.0f MB", describe(job).toUtf8().constData(), ours.seconds,
                ours.processorSeconds, ours.megabytes);
    for (const auto& [name, list] : costs) {
        if (name != "ours") printRatio(name, ours, median(list));
    }
    std::printf("\n");
    std::fflush(stdout);
}

const std::vector<Job>& jobs() {
    static const std::vector<Job> all = [] {
        std::vector<Job> made;
        for (const bool isSecure : {false, true}) {
            for (const auto& [size, files] :
                 {std::pair{100 * KiB, 1000}, {10 * MiB, 20}, {256 * MiB, 1}, {2 * GiB, 1}}) {
                made.push_back({true, size, files, 1, isSecure});
                if (size > MiB) made.push_back({true, size, files, 4, isSecure});
                made.push_back({false, size, files, 1, isSecure});
                if (size < 100 * MiB) continue;  // a smaller file has fewer than `Sliced` slices
                made.push_back({false, size, files, Sliced, isSecure});
            }
        }
        made.push_back({true, 10 * KiB, 10000, 5, false, Way::Kept});  // 5 files at a time
        made.push_back({true, 512 * MiB, 1, 4, false, Way::Kept});
        made.push_back({true, 512 * MiB, 1, 4, false, Way::KeptWithCheckpoints});
        for (const int connections : {1, 2}) made.push_back({true, GiB, 1, connections, false, Way::SlowDisk});
        return made;
    }();
    return all;
}

// Starts the server in a process of its own, so that its processor time doesn't count for any contestant.
pid_t startServer(const QString& ca, int (&ports)[2]) {
    int channel[2];
    if (pipe(channel) != 0) return -1;
    const pid_t server = fork();
    if (server == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        const LoopServer own(ca);
        const bool isTold = write(channel[1], own.ports, sizeof ports) == sizeof ports;
        if (isTold) pause();
        _exit(0);
    }
    const bool isTold = read(channel[0], ports, sizeof ports) == sizeof ports;
    close(channel[0]);
    close(channel[1]);
    return isTold ? server : -1;
}
}  // namespace

int main(int count, char** words) try {
    if (count > 1 && (words[1] == std::string("get") || words[1] == std::string("put"))) {
        QCoreApplication application(count, words);
        return contest(words + 1);
    }
    const Wanted wanted(count, words, 5);
    const QTemporaryDir folder(QDir::current().filePath("bench-transfer"));  // not in /tmp, which may be in memory
    Place place{
        QFileInfo("/proc/self/exe").canonicalFilePath(), folder.filePath("files"), folder.filePath("ca.pem"), {}};
    const pid_t server = startServer(place.ca, place.ports);
    if (server < 0) return 1;
    endCleanlyWhenInterrupted();
    for (const Job& job : jobs())
        if (wanted.has(describe(job))) compare(job, place, wanted.rounds);
    kill(server, SIGTERM);
    waitpid(server, nullptr, 0);
    return 0;
} catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    return 1;
}
