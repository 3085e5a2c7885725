#include <QDir>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QTimer>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/log.h"
#include "base/settings.h"
#include "base/text/errorcodemanagement.h"
#include "cache/cache.h"
#include "cache/folderstatscounter.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/taskfacts.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"
#include "transfer/downloadermanager.h"
#include "transfer/downloadinprogress.h"
#include "transfer/filedownloader.h"
#include "transfer/outcomeloop.h"
#include "transfer/quickfetch.h"
#include "transfer/sliceplan.h"
#include "transfer/targetfolder.h"
#include "transfer/taskresult.h"

namespace {

constexpr int MostTries = 3;
constexpr qint64 PathTooLong = 200003400;
constexpr int LongestPath = 32767;
constexpr qint64 AddressSeconds = 86400;
constexpr int LongestWaitForDiskMs = 180000;
constexpr int OwnBusinessType = 20;  // the task's

qint64 sliceSize() {
    constexpr qint64 least = 1 << 20, most = 68 << 20;
    const qint64 wanted =
        SettingsSingleton::instance()->getValue("DOWNLOADSLICESIZE", defaultDownloadSliceSize).toLongLong();
    return wanted < least ? defaultDownloadSliceSize : qMin(wanted, most);
}

// Asking again gives the same answer.
bool isFinal(qint64 code) {
    return code == task::Ok || code == task::StopRequested || code == task::DiskFull ||
           code == task::ParentMissing || ErrorCodeManagement::isNoRetryErrorCode(code);
}

}  // namespace

// One call of download(): its attempts share the task, its run and where the file is to stand.
struct CloudDiskPDSManager::DownloadRun {
    CloudDiskPDSManager& disk;
    const TaskRunPtr run;
    const QSharedPointer<CloudFile> task;
    const bool isWorkers;  // whose way doesn't end here: others may see the file through to the disk
    const QString lsid = task->getlsid();
    const QString folder = QFileInfo(task->getlocalPath()).absolutePath();
    const QString partialPath = partialDownloadPath(folder, *task);
    const QString finalPath = folder + '/' + safeLocalName(task->getname());

    // Of the present attempt:
    bool isSmall = false;  // and its folder is known to be good
    QSharedPointer<CloudNetPDSBase> net = {};
    QString url = {};
    DownloadSource source = {};

    qint64 transfer() {
        qint64 code = task::Failed;
        for (int tries = 1; tries <= MostTries; ++tries) {
            if (run->isRevoked()) return task::StopRequested;
            isSmall = task->size <= largestQuickFetch && takesSmallFiles(folder);
            if (!isSmall && !hasRoom()) return task::DiskFull;
            const qint64 before = task->currentSize;
            code = attempt();
            if (isFinal(code)) return code;
            task->setDownloadUrl({});  // it may be what was wrong
            if (code == task::FileInUse) NetClient::pause(1000);  // whoever has the partial file may be stopping
            if (code == TransferResult::UrlExpired && task->currentSize > before) tries = 1;
        }
        return code;
    }

    // What has come already has its room.
    bool hasRoom() const {
        constexpr qint64 MiB = 1 << 20;
        const qint64 missing = task->size - (QFile::exists(partialPath) ? task->currentSize.loadAcquire() : 0);
        return CheckClass::getDiskFreeSpace(folder) >= quint64(qMax<qint64>(0, missing) + MiB) / MiB;
    }

    qint64 attempt() {
        net.reset();
        const qint64 code = findAddress();
        if (code != task::Ok) return code;
        if (finalPath.size() >= LongestPath) {
            CLOUD_LOG(level::critical) << " can not download cause to system limit, real path is too long. path = "
                                       << finalPath << ", length = " << finalPath.size();
            return PathTooLong;
        }
        if (!isSmall && !CXDir::mkpath(folder)) {
            CLOUD_LOG(level::critical) << " name = " << task->getname() << ", sid = " << task->getsid()
                                       << ", create localPath failure. localPath = " << partialPath;
            return task::Failed;
        }
        return receive();
    }

    // ---- the address, and what it leads to ----

    bool isSliced() const { return source.size >= defaultDownloadSliceSize; }

    qint64 findAddress() {
        QElapsedTimer timer;
        timer.start();
        source = {task->size, task->getcontentHash(), task->getcontentHashAlgorithm(), task->getrevisionId()};
        url = QString::fromStdString(task->getDownloadUrl());
        // An address that came with many others may not say what the bytes are of. Without that nobody would notice a
        // wrong byte, and a large file couldn't tell whether a later run goes on with the same content.
        const bool isKnown = !url.isEmpty() && !task->downloadUrlIsExpired() && !isSliced() &&
                             !source.contentHash.isEmpty();
        const qint64 code = isKnown ? qint64(task::Ok) : askForAddress("url was got failure");
        CLOUD_LOG(level::info) << "," << partialPath
                               << ",getDownloadFilePDSUrl Execution Time: " << timer.elapsed() << "ms";
        if (code != task::Ok) CLOUD_LOG(level::critical) << "download err, err code = " << code;
        return code;
    }

    qint64 askForAddress(const char* problem) {
        qint64 code = task::Failed;
        if (!net) net = disk.getCloudNetEx(task, code, OwnBusinessType);
        if (!net) {
            CLOUD_LOG(level::critical) << " name = " << task->getname() << ", user login failure.";
            return code == task::Ok ? qint64(task::Failed) : code;
        }
        CloudNetDownloadRequestPDSParam request;
        request.businessType = task->businessType;
        request.fileId = task->getsid();
        request.revisionId = task->getrevisionId();
        CloudNetDownloadPDSResponse answer;
        for (int tries = 1; tries <= MostTries; ++tries) {
            if (run->isRevoked()) return task::StopRequested;
            answer = {};
            answer.m_llSize = task->size;  // unless the answer has a newer one
            code = net->getDownloadFilePDSUrl(request, answer);
            if (isFinal(code)) break;
            CLOUD_LOG(level::critical) << " name = " << task->getname() << ", sid = " << task->getsid() << ", "
                                       << problem << ". err = " << code << " continue times = " << tries;
            if (tries < MostTries && !net->renewLogin(code)) NetClient::pause(1000);
        }
        if (code != task::Ok) return code;
        url = answer.m_strDownloadUrl.isEmpty() ? answer.m_strSecondUrl : answer.m_strDownloadUrl;
        if (url.isEmpty()) {
            CLOUD_LOG(level::critical) << " name = " << task->getname() << ", sid = " << task->getsid()
                                       << ", url & cdnUrl got are empty.";
            return task::Failed;
        }
        source = {answer.m_llSize, answer.m_strContentHash, answer.m_strContentHashAlgorithm, request.revisionId};
        task->setcontentHash(source.contentHash);
        task->setcontentHashAlgorithm(source.contentHashAlgorithm);
        cache().modify(lsid, CloudDiskDb::transferUrl, url, true, false);
        cache().modify(lsid, CloudDiskDb::size, source.size, true, false);
        return code;
    }

    // ---- the bytes ----

    qint64 receive() {
        if (run->isRevoked()) return task::StopRequested;  // a stop has removed the partial file: none is to follow it
        auto file = std::make_unique<DownloadInProgress>(partialPath, task->getsid(), lsid, source);
        DownloadInProgress& download = *file;
        QElapsedTimer timer;
        timer.start();
        isSmall = isSmall && source.size <= largestQuickFetch;  // the service may have a larger one by now
        const qint64 code = isSmall && receiveAtOnce(download) ? qint64(task::Ok)
                            : isSliced()                       ? receiveSlices(download)
                                                               : receiveStream(download);
        task->speed = 0;
        CLOUD_LOG(level::info) << partialPath << ",downloadFile Execution Time: " << timer.elapsed() << "ms";
        if (code != task::Ok) {
            saveProgress(task->currentSize);  // the next run goes on from here
            if (task::state(task->status) == task::State::Stopped) download.discard();
            return taskResult(code);
        }
        qint64 placed = download.check([this] { return run->isRevoked(); });
        if (placed == task::StopRequested) saveProgress(task->currentSize);
        if (placed == task::Ok && isSmall && isWorkers) {
            const auto arrival = std::make_shared<Arrival>(Arrival{run, std::move(file), finalPath});
            TaskQueueManager::instance()->scheduleDownloadEnd(arrival);
            return code;
        }
        if (placed == task::Ok) placed = download.finish(finalPath);
        const bool isLost = placed == TransferResult::SizeMismatch || placed == TransferResult::HashMismatch ||
                            placed == TransferResult::DiskWriteFailed;
        if (isLost) cache().modify(lsid, CloudDiskDb::currentSize, 0, true, false);
        if (placed != task::Ok && task::state(task->status) == task::State::Stopped) download.discard();
        // Its row gets this together with the task's end: one that still named the partial file could never be opened.
        if (placed == task::Ok) cache().modify(lsid, CloudDiskDb::localPath, finalPath, true, false);
        return taskResult(placed);
    }

    // The record may know it already.
    void saveProgress(qint64 bytes) {
        keepFacts(cache(), task, {{CloudDiskDb::currentSize, bytes}}, RowWrite::AtOnce);
    }

    void reach(qint64 bytes) {
        cache().book().setCurrentSize(lsid, qMin(bytes, source.size));
        FolderStatsCounter::refreshFinishedSize(task);
    }

    void beginTransfer(qint64 alreadyThere) {
        task->transferStartSize = alreadyThere;
        cache().modify(lsid, CloudDiskDb::currentSize, alreadyThere, true, isSliced());
        cache().modify(lsid, CloudDiskDb::status2, STAGE_PLACING, true, false);
    }

    // What a disk takes while one looks is worth neither a stream nor its progress.
    bool receiveAtOnce(DownloadInProgress& download) {
        if (task->currentSize != 0) return false;
        beginTransfer(0);
        const auto goesOn = [this](qint64 received) {
            reach(received);
            return !run->isRevoked();
        };
        const std::optional<QByteArray> content = quickFetch(url, source.size, goesOn);
        if (!content || download.takeWhole(*content) != TransferResult::Success) return false;
        reach(source.size);
        return true;
    }

    qint64 receiveSlices(DownloadInProgress& download) {
        QFile device;  // the slices open the file for themselves
        SliceDownloadQueue queue(device);
        const int prepared = download.prepareSlices(queue, sliceSize());
        if (prepared != TransferResult::Success) return prepared;
        setDownloadAddresses(queue.slices, url, {});
        qint64 total = sumSliceBytes(queue.slices, source.size);
        beginTransfer(total);
        CLOUD_LOG(level::warning) << " Thread pool slice download start. sid = " << task->getsid()
                                  << " ,localpath = " << finalPath << " ,filesize =" << source.size
                                  << " ,partInfo queue size  =" << queue.slices.size();

        DownloaderManager manager(partialPath, queue, [this] { return run->isRevoked(); });
        TransferProgressState speed;
        manager.setSpeedCallback([&] {
            if (run->isRevoked()) {
                task->speed = 0;
                manager.stop(TransferResult::StopRequested);
                return;
            }
            const qint64 before = total;
            total = sumSliceBytes(queue.slices, source.size);
            task->speed = speed.addSample(total - before);
            reach(total);
        });
        manager.setCheckpointCallback([this](qint64 bytes) { saveProgress(qMin(bytes, source.size)); });
        manager.setRefreshUrlCallback([this](QString& newUrl, QString&) { return refreshAddress(newUrl); });
        const qint64 code = manager.start();
        reach(sumSliceBytes(queue.slices, source.size));
        CLOUD_LOG(level::warning) << " Thread pool slice download end. sid = " << task->getsid()
                                  << " ,localpath = " << finalPath << ", err =" << code
                                  << ", cloudFile->currentSize = " << task->currentSize;
        return code;
    }

    qint64 refreshAddress(QString& newUrl) {
        const DownloadSource begun = source;
        const qint64 code = askForAddress("refresh download url failure");
        if (code != task::Ok) return code;
        newUrl = url;
        task->setDownloadUrl(url.toStdString());
        task->setDownloadUrlExpiredAt(AddressSeconds);
        return source == begun ? qint64(task::Ok) : qint64(TransferResult::SizeMismatch);
    }

    qint64 receiveStream(DownloadInProgress& download) {
        qint64 code = task::Failed;
        for (int tries = 1; tries <= MostTries; ++tries) {
            qint64 offset = 0;
            // Without a hash nobody could tell whether the earlier bytes are of the same content.
            const qint64 known = source.contentHash.isEmpty() && tries == 1 ? 0 : task->currentSize.loadAcquire();
            const int prepared = download.prepareStream(known, offset);
            if (prepared != TransferResult::Success) return prepared;
            beginTransfer(offset);
            if (source.size > 0 && offset == source.size) return task::Ok;
            code = receiveFrom(offset);
            if (code == task::Ok || code == task::StopRequested || code == TransferResult::LocalFileChanged ||
                code == task::DiskFull || code == TransferResult::UrlExpired || code == TransferResult::SizeMismatch)
                break;
            CLOUD_LOG(level::warning) << " is error, download again, err = " << code << " errTimes = " << tries;
        }
        return code;
    }

    qint64 receiveFrom(qint64 offset) {
        qint64 before = offset;
        QTimer second;
        auto* const downloader =
            new FileDownloader(url, partialPath, offset, nullptr, [this] { return run->isRevoked(); });
        downloader->addRef();
        downloader->setLengthTest([this](qint64 length) { return length == source.size; });
        OutcomeLoop loop(*downloader);
        QObject::connect(downloader, &FileDownloader::bytesRecieved, &loop,
                         [&](qlonglong bytes) { cache().book().setCurrentSize(lsid, offset + bytes); });
        QObject::connect(&second, &QTimer::timeout, &loop, [&] {
            const qint64 now = task->currentSize;
            task->speed = qMax<qint64>(0, now - std::exchange(before, now));
            FolderStatsCounter::refreshFinishedSize(task);
        });
        second.start(1000);
        downloader->startDownload({{"Accept", "*/*"}, {"Connection", "keep-alive"}});
        qint64 code = loop.wait();
        if (!downloader->waitForComplete(LongestWaitForDiskMs) && code == task::Ok) {
            code = TransferResult::TimedOut;
            CLOUD_LOG(level::warning) << "[syncdisk-download-diag] normal pds download wait complete timeout path:"
                                      << partialPath << " lsid:" << lsid << " currentSize:" << task->currentSize
                                      << " size:" << source.size;
        }
        return code;
    }
};

qint64 CloudDiskPDSManager::download(QString lsid, std::function<void(unsigned int, unsigned int)>) {
    const auto task = cache().getCloudFileByLsid(lsid);
    if (!task) {
        CLOUD_LOG(level::critical) << " lsid = " << lsid << ", CloudFile struct was got failure.";
        return task::Failed;
    }
    const TaskRunPtr run = TaskRun::take(lsid);
    const bool isOurs = run.use_count() == 1;  // a worker that calls has it already, and ends it
    if (!run || !run->begin()) {
        CLOUD_LOG(level::critical) << " name = " << task->getname()
                                   << ", status is not STATUS_DOWN_WAIT, err = " << task->status;
        return run ? task::StopRequested : task::Failed;
    }
    CLOUD_LOG(level::info) << "start, lsid = " << lsid << ", fileId = " << task->getsid()
                           << ", name = " << task->getname();
    cache().modify(lsid, CloudDiskDb::status2, STAGE_BEGUN, true, false);
    TransferFacade::current().h5PushTransferCount();
    const qint64 code = DownloadRun{*this, run, task, !isOurs}.transfer();
    if (code != task::Ok && code != task::StopRequested)
        CLOUD_LOG(level::critical) << " name = " << task->getname() << ", sid = " << task->getsid()
                                   << ", lsid = " << lsid << ", file was downloaded failure. err = " << code
                                   << ", status = " << task->status << ", status2 = " << task->status2;
    if (isOurs) run->end(code, STAGE_BEGUN);
    CLOUD_LOG(level::info) << "end, lsid = " << lsid << ", fileId = " << task->getsid()
                           << ", name = " << task->getname();
    return code;
}
