/*
 * Carries out the library's transfers for one measurement. contest reads the words, sets the extra
 * certificate, the checkpoint store and the disk's speed before the first transfer, and then moves
 * the files as streams, ranges or slices. The functions for single files return 0 on success, and
 * contest adds up the failures, which main returns as the exit status. The pwritev below also
 * serves this process when no slow disk is played.
 */
#include "ours.h"

#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <mutex>
#include <thread>

#include "base/db/dbbase.h"
#include "base/http/trust.h"
#include "platform/disks.h"
#include "transfer/downloadermanager.h"
#include "transfer/filedownloader.h"
#include "transfer/fileplace.h"
#include "transfer/fileuploader.h"
#include "transfer/outcomeloop.h"
#include "transfer/slicecheckpoints.h"
#include "transfer/sliceplan.h"
#include "transfer/uploadermanager.h"

namespace {
// The loop exists before the start, so no outcome can come too early for it. Callers pass a new
// object and keep no pointer to it.
int run(FileDownloader* downloader) {
    downloader->addRef();
    OutcomeLoop loop(*downloader);
    downloader->startDownload();
    const int result = loop.wait();
    downloader->waitForComplete(0);
    return result;
}

int run(FileUploader& uploader) {
    OutcomeLoop loop(uploader);
    uploader.startUpload();
    return loop.wait();
}

// Accepts checkpoints but doesn't store them. So the database isn't measured.
struct NoRows : SliceCheckpoints {
    bool flush(const QVector<SliceDownloadInfo>&) override { return true; }
    bool flush(const QVector<SliceUploadInfo>&) override { return true; }
    bool fetch(const QString&, QVector<SliceDownloadInfo>&) override { return true; }
    bool add(const QVector<SliceDownloadInfo>&) override { return true; }
    bool removeDownload(const QString&) override { return true; }
};

struct LimitedDownload : DownloaderManager {
    LimitedDownload(const QString& path, SliceDownloadQueue& queue, int connections)
        : DownloaderManager(path, queue, nullptr), connections(connections) {}
    // Lowers the granted number but never raises it: 8 granted and 4 connections give 4, while 2
    // granted stay 2.
    int parallelLimit(int granted) override { return qMin(granted, connections); }
    const int connections;
};

struct File {
    QString address, path;
    qint64 size;
    DownloadSource source;
};

// The file is placed only if the check returned 0. Otherwise the check's code goes back to the
// caller.
int finish(DownloadInProgress& download, const QString& path) {
    const int code = download.check();
    return code != 0 ? code : placeOne(download, path).code;
}

// Downloads a file in slices, as the managers in cloud/src/disk/ do, and gives it its final name.
int keepSliced(const File& file, int connections) {
    DownloadInProgress download(file.path + ".part", "sid", "lsid", file.source);
    QFile device;
    SliceDownloadQueue queue(device);
    if (download.prepareSlices(queue, defaultDownloadSliceSize) != 0) return 1;
    setDownloadAddresses(queue.slices, file.address, {});
    const int result = LimitedDownload(file.path + ".part", queue, connections).start();
    return result != 0 ? result : finish(download, file.path);
}

int keepStream(const File& file) {
    DownloadInProgress download(file.path + ".part", "sid", "lsid", file.source);
    qint64 offset = 0;
    if (download.prepareStream(0, offset) != 0) return 1;
    const int result = run(new FileDownloader(file.address, file.path + ".part", offset, nullptr, nullptr));
    return result != 0 ? result : finish(download, file.path);
}

int uploadSliced(const File& file) {
    SliceUploadQueue queue;
    // The planner for downloads is asked for slices of 5 MiB, and its ranges are copied into
    // upload parts, which all get the same address.
    for (const SliceDownloadInfo& slice : planDownloadSlices(file.size, 5 << 20, "sid", "lsid")) {
        SliceUploadInfo part;
        part.partIndex = slice.partIndex;
        part.partSize = slice.partSize;
        part.rangeBegin = slice.rangeBegin;
        part.rangeEnd = slice.rangeEnd;
        part.uploadUrl = file.address;
        queue.slices.append(part);
    }
    return UploaderManager(file.path, queue, nullptr, true).start();
}

int transferPart(bool isDownload, const File& file, int index, int connections) {
    // Ends are inclusive, and each range starts right after the one before. A size of 10 over 4
    // connections gives 0-1, 2-4, 5-6 and 7-9.
    const qint64 begin = file.size * index / connections, end = file.size * (index + 1) / connections - 1;
    if (!isDownload) {
        FileUploader uploader(file.address, file.path, begin, end, nullptr);
        return run(uploader);
    }
    return connections == 1 ? run(new FileDownloader(file.address, file.path, 0, nullptr, nullptr))
                            : run(new FileDownloader(file.address, file.path, begin, end, 0, nullptr, nullptr));
}

int inThreads(int count, const std::function<int(int)>& work) {
    std::atomic<int> failures{0};
    std::vector<std::thread> threads;
    // Each thread copies i, which changes while others start. The references stay valid, because
    // all threads are joined before the return.
    for (int i = 0; i < count; ++i) threads.emplace_back([&, i] { failures += work(i); });
    for (std::thread& thread : threads) thread.join();
    return failures;
}

std::atomic<bool> isDiskSlow{false};
}  // namespace

// Replaces the system's function. If isDiskSlow is set, it plays a slow disk: a write takes longer, and another one has
// to wait until it has ended.
extern "C" ssize_t pwritev(int file, const iovec* pieces, int count, off_t offset) {
    static std::mutex disk;
    std::unique_lock lock(disk, std::defer_lock);
    // Without a slow disk the lock isn't taken, so writes can still run in parallel.
    if (isDiskSlow) lock.lock();
    const auto start = std::chrono::steady_clock::now();
    // Calls the kernel directly, because pwritev would lead back into this function.
    const ssize_t written = syscall(SYS_pwritev, file, pieces, count, offset, 0);
    // The real write counts towards the delay. If SlowDiskRate were 100 million bytes per second,
    // 1 million bytes would take 10 ms, so after a write of 2 ms it sleeps for 8 ms, still holding
    // the lock.
    if (isDiskSlow && written > 0)
        std::this_thread::sleep_until(start +
                                      std::chrono::nanoseconds(qint64(double(written) * 1e9 / double(SlowDiskRate))));
    return written;
}

// Nothing here counts the words, so they must come complete and in the order in which contestants
// in main.cpp lists them.
int contest(char** words) {
    const bool isDownload = words[0] == std::string("get");
    const QString url = words[1], folder = words[2];
    const int files = atoi(words[3]), connections = atoi(words[5]);
    const qint64 size = atoll(words[4]);
    const Way way = Way(atoi(words[7]));
    setExtraCaFile(words[6]);
    const DownloadSource source{size, words[8], "sha256", {}};
    const auto file = [&](int number) {
        const QString name = '/' + QString::number(number);
        return File{url + name, folder + name, size, source};
    };

    // Has to outlive the transfers, because the store is set to its address.
    NoRows rows;
    if (way == Way::KeptWithCheckpoints)
        DbBase::setDataFolder(folder + "/..");
    else
        SliceCheckpoints::setStore(&rows);
    isDiskSlow = way == Way::SlowDisk;
    if (isDiskSlow) assumeDiskKind(folder, DiskKind::Rotating);

    if (way == Way::Kept && files > 1) {
        std::atomic<int> next{1};
        return inThreads(connections, [&](int) {
            int failures = 0;
            // The shared counter gives each number to one thread, and a thread ends when it draws
            // a number above files.
            for (int number; (number = next++) <= files;) failures += keepStream(file(number)) != 0;
            return failures;
        });
    }
    int failures = 0;
    for (int number = 1; number <= files; ++number) {
        const File one = file(number);
        if (way == Way::Kept || way == Way::KeptWithCheckpoints) {
            failures += keepSliced(one, connections) != 0;
        } else if (connections == Sliced) {
            // This uploads whatever isDownload says, so only uploads may ask for Sliced, as jobs()
            // in main.cpp does.
            failures += uploadSliced(one) != 0;
        } else if (connections == 1) {
            failures += transferPart(isDownload, one, 0, 1) != 0;
        } else {
            // Creates or empties the file before several threads write their ranges into it. For
            // an upload this would wipe the source.
            if (isDownload) QFile(one.path).open(QIODevice::WriteOnly);
            failures += inThreads(
                connections, [&](int index) { return int(transferPart(isDownload, one, index, connections) != 0); });
        }
    }
    return failures;
}
