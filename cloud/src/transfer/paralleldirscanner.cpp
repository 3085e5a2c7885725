#include "transfer/paralleldirscanner.h"

#include <QDirIterator>
#include <algorithm>
#include <filesystem>
#include <thread>

#include "base/log.h"

namespace {

constexpr int FilesInOneJob = 500;

using Options = std::shared_ptr<const ScanOptions>;  // one copy for all jobs of a scan

bool mustStop(const ScanOptions& options, const CXFileInfo& entry) { return options.stop && options.stop(entry); }

void visitFiles(const std::vector<QString>& paths, const ScanOptions& options) {
    for (const QString& path : paths) {
        const CXFileInfo file(path);
        if (mustStop(options, file)) return;
        options.visit(file);
    }
}

void walk(const QString& folder, const Options& options);

void visitFolder(const QString& path, const Options& options) {
    const CXFileInfo folder(path);
    if (mustStop(*options, folder)) return;
    options->visit(folder);
    if (options->recursive && !mustStop(*options, folder)) walk(path, options);
}

// QDir keeps quiet about names that it can't decode. They are visited with what can be read of them, so that the visitor
// finds no such file and says so.
QStringList undecodableIn(const QString& folder) {
    QStringList paths;
    std::error_code problem;
    std::filesystem::directory_iterator entries(QFile::encodeName(folder).toStdString(), problem);
    for (; !problem && entries != std::filesystem::directory_iterator(); entries.increment(problem)) {
        const QByteArray name = QByteArray::fromStdString(entries->path().filename().string());
        const QString readable = QFile::decodeName(name);
        if (QFile::encodeName(readable) != name) paths << folder + '/' + readable;
    }
    return paths;
}

// Hidden entries belong to a folder like all others.
void walk(const QString& folder, const Options& options) {
    const QFileInfo info(folder);
    if (!info.isReadable() || !info.isExecutable()) {
        CLOUD_LOG(level::warning) << " folder can't be listed, path = " << folder;
        if (options->unreadable) options->unreadable(folder);
        return;
    }
    std::vector<QString> files;
    const auto handOver = [&] {
        if (files.empty()) return;
        options->pool->enqueue([paths = std::move(files), options] { visitFiles(paths, *options); });
        files.clear();
    };
    QDirIterator entries(QDir::cleanPath(folder), options->filters | QDir::Hidden);
    while (entries.hasNext()) {
        const QString path = entries.next();
        if (mustStop(*options, CXFileInfo(path))) break;
        if (entries.fileInfo().isDir()) {
            options->pool->enqueue([path, options] { visitFolder(path, options); });
            continue;
        }
        files.push_back(path);
        if (files.size() == FilesInOneJob) handOver();
    }
    for (const QString& path : undecodableIn(folder)) files.push_back(path);
    handOver();
}

}  // namespace

int ParallelDirScanner::scan(const QString& root, ScanOptions options) {
    if (options.checkRoot) {
        const CXFileInfo info(root);
        if (mustStop(options, info)) return -1;
        options.visit(info);
    }
    std::shared_ptr<ThreadPool> own;
    if (!options.pool) {
        const unsigned threads = std::clamp(std::thread::hardware_concurrency(), 1u, 10u);
        options.pool = own = std::make_shared<ThreadPool>(1, threads, 1000, "scanDir");
    }
    walk(root, std::make_shared<const ScanOptions>(std::move(options)));
    if (own) {
        own->waitForIdle();
        own->stop();
    }
    return 0;
}

int ParallelDirScanner::scan(const std::string& root, ScanOptions options) {
    options.filters = QDir::Files | QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot;
    return scan(QString::fromStdString(root), std::move(options));
}
