#pragma once
// Runs one download or upload to its outcome, as a slice of a file does, and counts what it says.
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QTemporaryDir>
#include <QTimer>
#include <functional>

#include "base/http/trust.h"
#include "platform/disks.h"
#include "service/cloud.h"
#include "tests/base/application.h"
#include "tests/base/testkit.h"
#include "tests/platform/wholefiles.h"
#include "transfer/filedownloader.h"
#include "transfer/fileuploader.h"

struct Outcome {
    int code = -12345;
    int count = 0;  // of outcomes; more than one is a fault
    qint64 progress = -1;
    qint64 partSize = 0;
    bool isOnDisk = false;

    void end(int result) {
        code = result;
        ++count;
    }
};

// Runs the loop until the outcome, and a little on, so that a second one would be seen.
template <class Exchange>
void runToOutcome(Exchange& exchange, Outcome& outcome, const std::function<void()>& start) {
    QEventLoop loop;
    QObject::connect(&exchange, &Exchange::finished, &loop, [&] {
        outcome.end(0);
        loop.quit();
    });
    QObject::connect(&exchange, &Exchange::errorOccurred, &loop, [&](int code) {
        outcome.end(code == 0 ? -777 : code);  // 0 is never an error
        loop.quit();
    });
    QTimer::singleShot(60000, &loop, &QEventLoop::quit);
    start();
    loop.exec();
    QCoreApplication::processEvents();
}

struct DownloadPart {
    QString url, path;
    qint64 start = 0, end = -1, done = 0;
    std::function<bool()> stopTest = nullptr;
    std::function<void(FileDownloader&)> before = nullptr;  // it starts
};

inline Outcome finishDownload(FileDownloader* downloader, const std::function<void()>& start) {
    Outcome outcome;
    downloader->addRef();
    QObject::connect(downloader, &FileDownloader::bytesRecieved, [&](qint64 bytes) { outcome.progress = bytes; });
    runToOutcome(*downloader, outcome, start);
    outcome.partSize = downloader->effectivePartSize();
    outcome.isOnDisk = downloader->waitForComplete(10000);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return outcome;
}

inline Outcome download(const DownloadPart& part) {
    auto* downloader = new FileDownloader(part.url, part.path, part.start, part.end, part.done, nullptr, part.stopTest);
    if (part.before) part.before(*downloader);
    return finishDownload(downloader, [=] { downloader->startDownload(); });
}

// The whole remote file from an offset on.
inline Outcome downloadWhole(const QString& url, const QString& path, qint64 offset = 0,
                             const QMap<QString, QString>& headers = {}) {
    auto* downloader = new FileDownloader(url, path, offset, nullptr, nullptr);
    return finishDownload(downloader, [=] { downloader->startDownload(headers); });
}

inline Outcome upload(FileUploader& uploader, const std::function<void()>& start = {}) {
    Outcome outcome;
    QObject::connect(&uploader, &FileUploader::bytesWritten, [&](qint64 bytes) { outcome.progress = bytes; });
    runToOutcome(
        uploader, outcome, start ? start : [&] { uploader.startUpload(); });
    return outcome;
}

inline int openHandles() { return int(QDir("/proc/self/fd").count()); }
inline int threadCount() { return int(QDir("/proc/self/task").count()); }

// Short pauses before retries, the service's certificates trusted, a folder whose disk is of the kind that a
// test wants.
struct TransferKit {
    // A busy machine stands still for a while, which must not look like a server's silence.
    static constexpr SocketExchange::Timing patient{20000, 2, 60000};

    explicit TransferKit(DiskKind disk = DiskKind::SolidState) {
        SocketExchange::setTiming(patient);
        setExtraCaFile(cloud.caFile());
        assumeDiskKind(folder.path(), disk);
    }
    ~TransferKit() {
        assumeDiskKind(folder.path(), DiskKind::Unknown);
        setExtraCaFile({});
        SocketExchange::setTiming({});
    }
    QString path(const QString& name) const { return folder.filePath(name); }

    QTemporaryDir folder;
    Cloud cloud;
    const LoggedLines log{level::debug};
};
