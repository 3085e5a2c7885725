/*
 * Lets the library and its rivals transfer the same kind of folder in turns and prints what each
 * needed. For each contestant in a round, run() has prepare() clear old traces and build a command
 * line, measures that command, and in the first round has check() compare the files. The results
 * gather in m_costs and m_served under the contestant's name. print() reads them from there, so
 * run() must come first, with at least one round. Counters give new folders their names, so that
 * large old ones can stay until the end.
 */
#include "bench/foldercomparison.h"

#include <QCoreApplication>
#include <QDir>
#include <QJsonDocument>
#include <QTcpServer>
#include <QTcpSocket>
#include <QThread>
#include <random>

namespace {
// QFile buffers what it gets, so a full disk may only show at flush(). That is why its result
// counts, too.
void write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size() || !file.flush())
        throw std::runtime_error(path.toStdString() + " can't be written");
}

// The generator is static and goes on where the last call stopped. With a new one for each call,
// every folder would have the same content, and the service would already know it.
void fill(const QString& folder, const FolderJob& job) {
    static std::mt19937_64 random(1);
    QDir().mkpath(folder);
    // One word more than the division gives, to cover the remainder. For 107374182 bytes, 13421772
    // words would be 6 bytes short; 13421773 words hold 107374184.
    std::vector<quint64> block(size_t(job.size) / sizeof(quint64) + 1);
    for (int number = 1; number <= job.files; ++number) {
        for (quint64& word : block) word = random();
        write(QString("%1/%2").arg(folder).arg(number),
              QByteArray::fromRawData(reinterpret_cast<const char*>(block.data()), int(job.size)));
    }
}

// Gives the programs that start later a temporary home, so that the user's own settings and caches
// don't affect them. The initializer of m_folder calls this, which is before m_rcloneServer starts
// the first process.
QString makeHome(const QString& path) {
    for (const char* name : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        qputenv(name, path.toUtf8());
    return path;
}

// RUSAGE_SELF counts all threads of this process, but not its children. So the contestants' time
// stays out.
double ownProcessorSeconds() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return processorSeconds(usage);
}
}  // namespace

// HTTP for downloads. For uploads SFTP on loopback, because rclone waits for 10 ms before each WebDAV request. From far
// away WebDAV is faster all the same, because it needs fewer round trips.
FolderComparison::RcloneServer::RcloneServer(const QString& host, const QString& folder, bool isDownload) {
    // Without a port number, listen() lets the system choose a free one. The socket is closed
    // again so that rclone can listen there.
    QTcpServer free;
    free.listen(QHostAddress(host));
    const quint16 port = free.serverPort();
    free.close();
    QDir().mkpath(folder);
    const QString address = QString("%1:%2").arg(host).arg(port);
    QString protocol = "http";
    QStringList login;
    if (isDownload) {
        options = commandOf("--http-url % --http-no-head", {"http://" + address});
        remote = ":http:files/";
    } else if (host != Loopback) {
        protocol = "webdav";
        options = commandOf("--webdav-url %", {"http://" + address});
        remote = ":webdav:";
    } else {
        protocol = "sftp";
        login = commandOf("--user bench --pass bench", {});
        // The last word but one is the password "bench" in the form that rclone expects.
        options = commandOf(
            "--sftp-host % --sftp-port % --sftp-user bench --sftp-pass vdnsZPVK8_WPu6xAP04zoRSiUVn5 "
            "--sftp-disable-hashcheck",
            {host, QString::number(port)});
        remote = ":sftp:";
    }
    // With --copy-links the server follows the link that offer() makes to the source folder.
    const QStringList serving =
        commandOf("rclone serve % -q --log-file /dev/null --copy-links --addr % %", {protocol, address, folder});
    m_process = startContestant(serving + login);
    // Waits until the server accepts a connection. If each try is refused at once, this gives up
    // after about 20 seconds (1000 times 20 ms).
    for (int tries = 0; tries < 1000; ++tries) {
        QTcpSocket socket;
        socket.connectToHost(host, port);
        if (socket.waitForConnected()) return;
        QThread::msleep(20);
    }
    throw std::runtime_error("rclone's server doesn't begin");
}

FolderComparison::RcloneServer::~RcloneServer() {
    kill(m_process, SIGKILL);
    waitpid(m_process, nullptr, 0);
}

// The initializers depend on the order of the members in the class: m_home, then m_folder, then
// what lies below it. m_places comes after m_service, whose drives it takes.
FolderComparison::FolderComparison(const FolderJob& job, const QString& address)
    : m_job(job),
      m_folder(makeHome(m_home.path())),
      m_source(m_folder + "/files"),
      m_target(m_folder + "/down"),
      m_data(m_folder + "/data"),
      m_list(m_folder + "/list"),
      m_rcloneServer(address, m_folder + "/rclone", job.isDownload),
      m_service({m_folder + "/service", 0, 0, address.toLatin1()}) {
    if (address != Loopback) return;
    m_places.push_back({"  in a family", m_service.family("Home"), {m_service.familyId("Home")}});
    m_places.push_back({"  on the mounted drive", m_service.mounted(), {"mount"}});
    m_places.push_back({"  by the classic tree", m_service.drive(), {"classic"}});
}

void FolderComparison::run(int rounds) {
    if (m_job.isDownload) offer();
    std::vector<std::string> names = m_job.others;
    for (const Place& place : m_places) names.push_back(place.name);
    std::mt19937 random(1);
    for (int round = 0; round < rounds; ++round) {
        // Each place gets another new folder below, while curl and rclone send the one that is
        // there. With four places, a round of uploads creates five folders.
        if (!m_job.isDownload) renewSource();
        // Each contestant may make the local disk slower for the next one. So each round has another order.
        std::shuffle(names.begin(), names.end(), random);
        for (const std::string& name : names) {
            const Place* const place = placeOf(name);
            if (!m_job.isDownload && place) renewSource();
            const QStringList command = prepare(name);
            // Writes out what the preparation left in memory. Otherwise the disk would still be
            // busy with it during the measurement.
            sync();
            m_service.forgetRequests();
            // Taken right before and after the measurement, so that neither prepare() nor check()
            // counts as the service's work.
            const double before = ownProcessorSeconds();
            m_costs[name].push_back(measure(command));
            if (place) m_served[name] = {m_service.requests(), ownProcessorSeconds() - before};
            if (round == 0) check(name);
        }
    }
}

// Returns null for the other programs. The pointer stays valid, because m_places doesn't grow
// after the constructor.
const FolderComparison::Place* FolderComparison::placeOf(const std::string& name) const {
    const auto isMeant = [&](const Place& place) { return place.name == name; };
    const auto place = std::find_if(m_places.begin(), m_places.end(), isMeant);
    return place == m_places.end() ? nullptr : &*place;
}

QStringList FolderComparison::names() const { return QDir(m_source).entryList(QDir::Files); }

// Creates new files for an upload. The service already has the content of the old ones, so nothing would be sent.
void FolderComparison::renewSource() {
    // This needs the old m_source, from which uploadedFolder() takes its name, so it must happen
    // before the new name is set. On the first call there is nothing to remove yet.
    if (isTidied()) {
        QDir(m_source).removeRecursively();
        for (Place& place : m_places)
            if (place.drive.has(uploadedFolder())) place.drive.remove(uploadedFolder());
    }
    m_source = m_folder + "/files" + QString::number(++m_sources);
    fill(m_source, m_job);
}

void FolderComparison::offer() {
    fill(m_source, m_job);
    for (const QString& name : names()) {
        QFile file(m_source + '/' + name);
        file.open(QIODevice::ReadOnly);
        const QByteArray bytes = file.readAll();
        for (Place& place : m_places)
            if (!place.drive.has("files/" + name)) place.drive.put("files/" + name, bytes);
    }
    // The server shows the folder "rclone", so the link offers it the same files under "files/"
    // without a copy.
    if (!QFile::link(m_source, m_folder + "/rclone/files")) throw std::runtime_error("no link can be made");
}

QStringList FolderComparison::prepare(const std::string& name) {
    // The library starts with an empty data folder each time, so no task of an earlier run is left
    // in it.
    QDir(m_data).removeRecursively();
    if (isTidied()) {
        QDir(m_target).removeRecursively();
        // rclone() raises m_rcloneUploads only later, so this is still the folder of its last
        // upload. For downloads the number stays 0, and the link "rclone/files" isn't touched.
        QDir(received()).removeRecursively();
        m_service.forgetUploads();
    }
    m_target = m_folder + "/down" + QString::number(++m_targets);
    for (const QString& path : {m_target, m_data}) QDir().mkpath(path);
    if (const Place* const place = placeOf(name)) return ours(*place);
    return name == "rclone" ? rclone() : name == "aria2c" ? aria2c() : curl();
}

// Starts this same program again. Its main() sees "put" or "get" as the first word and hands all
// words to transferFolder(), which expects them in this order.
QStringList FolderComparison::ours(const Place& place) {
    write(m_data + "/service.json", QJsonDocument(m_service.clientSettings()).toJson());
    return QStringList{QCoreApplication::applicationFilePath(), m_job.isDownload ? "get" : "put", m_data,
                       m_job.isDownload ? m_target : m_source, QString::number(m_job.ownTransfers)} +
           place.words;
}

QString FolderComparison::received() const { return m_folder + "/rclone/" + QString::number(m_rcloneUploads); }
QString FolderComparison::uploadedFolder() const { return QFileInfo(m_source).fileName(); }

// An upload's number is also its folder's name below "rclone", where received() finds the files
// for check().
QStringList FolderComparison::rclone() {
    // Each upload gets a new folder. In an old one, rclone would compare the files with those of earlier uploads.
    const QString remote = m_rcloneServer.remote + (m_job.isDownload ? QString() : QString::number(++m_rcloneUploads));
    return commandOf("rclone copy -q --transfers %", {QString::number(m_job.otherTransfers)}) + m_rcloneServer.options +
           (m_job.isDownload ? QStringList{remote, m_target + "/files"} : QStringList{m_source, remote});
}

// Writes a config file for curl, in which each address is followed by its local file. For uploads,
// the service is asked for the addresses here, so that isn't part of the measured time.
QStringList FolderComparison::curl() {
    QByteArray text;
    for (const QString& name : names()) {
        const QString address = m_job.isDownload ? m_service.downloadAddress("files/" + name)
                                                 : m_service.newUpload(m_job.size).addresses[0];
        text +=
            "url = \"" + address.toUtf8() + "\"\n" +
            (m_job.isDownload ? "output = \"" + m_target + "/files/" : "upload-file = \"" + m_source + '/').toUtf8() +
            name.toUtf8() + "\"\n";
    }
    write(m_list, text);
    return commandOf("curl -sS --no-progress-meter --fail --fail-early --parallel --create-dirs -H % -K %",
                     {m_job.isDownload ? "Accept: */*" : "Content-Type: application/octet-stream", m_list});
}

// In aria2c's list, an indented line holds options for the address above it. So the space before
// "out" is needed.
QStringList FolderComparison::aria2c() {
    QByteArray text;
    for (const QString& name : names())
        text += m_service.downloadAddress("files/" + name).toUtf8() + "\n out=files/" + name.toUtf8() + '\n';
    write(m_list, text);
    return commandOf("aria2c -q --no-conf --file-allocation=falloc -j % -d % -i %",
                     {QString::number(m_job.otherTransfers), m_target, m_list});
}

void FolderComparison::check(const std::string& name) {
    // curl only sends the bytes. The service makes no files of them that could be checked.
    if (!m_job.isDownload && name == "curl --parallel") return;
    const FileTree wanted = localTree(m_source);
    // In the last case only the library's places are left, because curl has returned above and
    // aria2c can't upload. So placeOf() isn't null there.
    const FileTree found = m_job.isDownload   ? localTree(m_target + "/files")
                           : name == "rclone" ? localTree(received())
                                              : uploaded(placeOf(name)->drive);
    if (found != wanted) throw std::runtime_error(name + " left wrong files");
}

// Cuts off the top folder, so that "files3/7" becomes "7" and can be compared with the local tree.
// The slash in `top` keeps "files30/7" out when "files3" is meant.
FileTree FolderComparison::uploaded(const Drive& drive) const {
    FileTree files;
    const std::string top = uploadedFolder().toStdString() + '/';
    for (const auto& [path, content] : drive.tree())
        if (path.size() > top.size() && path.compare(0, top.size(), top) == 0) files[path.substr(top.size())] = content;
    return files;
}

void FolderComparison::print() const {
    const Cost own = ownCost();
    for (const Place& place : m_places) {
        const Cost cost = median(m_costs.at(place.name));
        const Served& work = m_served.at(place.name);
        // The first place is the personal disk. Its line bears the job's name and is compared with
        // the other programs; the lines of the other places are compared with it.
        const bool isFirst = &place == &m_places[0];
        std::printf("%-28s %7.2f s  cpu %6.2f s %4.0f MB, %d requests, service's cpu %.2f s",
                    isFirst ? m_job.name : place.name, cost.seconds, cost.processorSeconds, cost.megabytes,
                    work.requests, work.processorSeconds);
        if (isFirst)
            printOthers(own);
        else
            printRatio("the disk", cost, own);
        std::printf("\n");
    }
    // Shows the lines before the next job begins, even if the output goes to a file or pipe and is
    // buffered.
    std::fflush(stdout);
}

void FolderComparison::printOthers(const Cost& own) const {
    for (const std::string& name : m_job.others) printRatio(name, own, median(m_costs.at(name)));
    // The average of the last minute, which includes the contestants themselves. It stays 0 if the
    // system can't tell it.
    double load = 0;
    getloadavg(&load, 1);
    std::printf("   | load %.0f", load);
}
