#include "transfer/paralleldirscanner.h"

#include <algorithm>
#include <thread>

#include "base/files/uploadable.h"
#include "base/log.h"

namespace {

constexpr int FilesInOneJob = 500;

using Options = std::shared_ptr<const ScanOptions>;  // all jobs of a scan share one copy

bool mustStop(const ScanOptions& options, const CXFileInfo& entry) { return options.stop && options.stop(entry); }

void visitFiles(const QStringList& paths, const ScanOptions& options) {
    if (options.visitFiles) return options.visitFiles(paths);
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

// Lists a folder, and queues jobs for what is in it. On old disks a name may contain bytes that aren't valid text. Then
// the jobs get a path with U+FFFD instead of these bytes, which doesn't lead to the file (see isIllegible()).
void walk(const QString& folder, const Options& options) {
    std::vector<DirectoryEntry> entries;
    if (!listUploadable(folder, entries, options->links)) {
        CLOUD_LOG(level::warning) << " folder can't be listed, path = " << folder;
        if (options->unreadable) options->unreadable(folder);
        return;
    }
    QStringList files;
    const auto handOver = [&] {
        if (files.empty()) return;
        options->pool->enqueue([paths = std::move(files), options] { visitFiles(paths, *options); });
        files.clear();
    };
    QString here = QDir::cleanPath(folder);
    // The paths are put together by hand: QDir would take a name that begins with a colon for a Qt resource.
    if (!here.endsWith('/')) here += '/';
    for (const DirectoryEntry& entry : entries) {
        if (!(options->filters & (entry.isFolder ? QDir::Dirs : QDir::Files))) continue;
        const QString path = here + entry.name;
        if (mustStop(*options, CXFileInfo(path))) break;
        if (entry.isFolder) {
            options->pool->enqueue([path, options] { visitFolder(path, options); });
            continue;
        }
        files.push_back(path);
        if (files.size() == FilesInOneJob) handOver();
    }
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
