#pragma once
// Runs one FileDownloader or FileUploader to its end. `Outcome` tells the result, and how often a result was reported.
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
    int count = 0;  // how many outcomes there were; more than one is a fault
    qint64 progress = -1;
    qint64 partSize = 0;
    bool isOnDisk = false;

    void end(int result) {
        code = result;
        ++count;
    }
};

// Runs an event loop until the transfer reports its outcome, and a little longer, to notice a second report.
template <class Exchange>
void runToOutcome(Exchange& exchange, Outcome& outcome, const std::function<void()>& start) {
    QEventLoop loop;
    QObject::connect(&exchange, &Exchange::finished, &loop, [&] {
        outcome.end(0);
        loop.quit();
    });
    QObject::connect(&exchange, &Exchange::errorOccurred, &loop, [&](int code) {
        outcome.end(code == 0 ? -777 : code);  // -777: an error was reported with the code of a success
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
    std::function<void(FileDownloader&)> before = nullptr;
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

// Downloads the remote file from an offset to its end.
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

// Makes pauses between tries short, trusts the service's certificates, and has a folder that seems to lie on the given
// kind of disk.
struct TransferKit {
    // A busy machine may stand still for a while. That must not look like a silent server.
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
