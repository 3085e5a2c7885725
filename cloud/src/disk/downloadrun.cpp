#include "disk/downloadrun.h"

#include <QElapsedTimer>
#include <QFileInfo>
#include <QTimer>
#include <algorithm>
#include <utility>

#include "base/files/cxfileinfo.h"
#include "base/files/disks.h"
#include "base/refused.h"
#include "base/settings.h"
#include "base/text/errorcodemanagement.h"
#include "cache/cloudcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskstore.h"
#include "disk/taskfacts.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "platform/freefiles.h"
#include "schedule/downloadplace.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/downloadermanager.h"
#include "transfer/filedownloader.h"
#include "transfer/outcomeloop.h"
#include "transfer/quickfetch.h"
#include "transfer/sliceplan.h"
#include "transfer/targetfolder.h"
#include "transfer/taskresult.h"

constexpr int MostTries = 3;
constexpr int MostWaits = 60;      // waits of a second, while another download or program has the file
constexpr int LongestPath = 4095;  // bytes; the system opens no file with a longer path
constexpr qint64 AddressSeconds = 86400;
constexpr int LongestWaitForDiskMs = 180000;

static qint64 sliceSize() {
    constexpr qint64 least = 1 << 20, most = 68 << 20;
    const qint64 wanted =
        SettingsSingleton::instance()->getValue("DOWNLOADSLICESIZE", defaultDownloadSliceSize).toLongLong();
    return wanted < least ? defaultDownloadSliceSize : qMin(wanted, most);
}

DownloadRun::DownloadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, DownloadOrigin& origin,
                         const TellEnds& tellEnds)
    : m_run(run),
      m_file(file),
      m_origin(origin),
      m_tellEnds(tellEnds),
      m_lsid(file->getlsid()),
      m_folder(QFileInfo(file->getlocalPath()).absolutePath()),
      m_partialPath(partialDownloadPath(m_folder, *file)),
      m_finalPath(m_folder + '/' + safeLocalName(file->getname())) {}

qint64 DownloadRun::go() {
    const qint64 code = task::causeOf(tryAll());
    m_origin.end(*m_file, code);
    return code;
}

qint64 DownloadRun::tryAll() {
    qint64 code = task::Failed;
    // If the file was requested again, its bytes may be here already. So don't use quickFetch(), which fetches all.
    const bool isFirst = m_file->isAskedAgain == 0;
    for (int tries = 1, waits = 0; tries <= MostTries; ++tries) {
        if (isStopped()) return task::StopRequested;
        m_isSmall = isFirst && m_file->size <= largestQuickFetch && takesSmallFiles(m_folder);
        if (!m_isSmall && !hasRoom()) return task::DiskFull;
        const qint64 before = m_file->currentSize;
        code = attempt();
        const bool isFinal = code == TransferResult::NotFound ? !m_origin.hasOtherAddress() : task::isLasting(code);
        if (code == task::Ok || isFinal || !m_hasAddress) return code;
        m_origin.hasFailed(code);
        if (code == task::FileInUse && waits++ < MostWaits) {
            NetClient::pause(1000);
            tries = m_fetches = 0;
            continue;
        }
        if (code == task::NoFreeFile) NetClient::pause(1000);  // other transfers may close files meanwhile
        m_file->setDownloadUrl({});                            // this address may have caused the failure
        if (code == TransferResult::UrlExpired && m_file->currentSize > before) tries = m_fetches = 1;
        if (m_fetches >= m_origin.mostFetches()) break;
    }
    return code;
}

bool DownloadRun::hasRoom() const {
    constexpr qint64 MiB = 1 << 20;
    const qint64 missing = m_file->size - (QFile::exists(m_partialPath) ? m_file->currentSize.loadAcquire() : 0);
    return CheckClass::getDiskFreeSpace(m_folder) >= quint64(qMax<qint64>(0, missing) + MiB) / MiB;
}

qint64 DownloadRun::attempt() {
    m_file->isAskedAgain = 0;  // first, so that lookOnceMore() notices any later request for the file
    m_origin.begin();
    m_tries = 0;
    m_hasAddress = true;  // findAddress() may find one in the task's record
    if (const qint64 code = findAddress()) return code;
    if (QFile::encodeName(m_finalPath).size() > LongestPath)
        return REFUSED(task::LocalPathTooLong)
               << " can not download cause to system limit, real path is too long. path = " << m_finalPath
               << ", length = " << m_finalPath.size();
    const qint64 place = m_isSmall ? task::Ok : makeFolderOf(store(), *m_file);
    return place == task::Ok ? receive() : place;
}

// ---- the address ----

bool DownloadRun::isSliced() const { return m_source.size >= defaultDownloadSliceSize && m_origin.allowsSlices(); }

qint64 DownloadRun::findAddress() {
    QElapsedTimer timer;
    timer.start();
    m_source = {m_file->size, m_file->getcontentHash(), m_file->getcontentHashAlgorithm(), m_file->getrevisionId()};
    m_url = QString::fromStdString(m_file->getDownloadUrl());
    // The record may have an address from getBatchDownloadFileUrls(). But files that are downloaded in slices always
    // get a new one. So do files without a hash, because the new answer may tell it, and only a hash shows wrong bytes.
    const bool isKnown =
        !m_url.isEmpty() && !m_file->downloadUrlIsExpired() && !isSliced() && !m_source.contentHash.isEmpty();
    const qint64 code = isKnown ? task::Ok : askForAddress("url was got failure");
    CLOUD_LOG(level::info) << "," << m_partialPath << ",getDownloadFilePDSUrl Execution Time: " << timer.elapsed()
                           << "ms";
    if (code != task::Ok) CLOUD_LOG(level::critical) << "download err, err code = " << code;
    return code;
}

qint64 DownloadRun::askForAddress(const char* problem) {
    const Patience patience([this] { return isStopped(); });
    m_hasAddress = false;  // stays false if the request fails even after several tries: then tryAll() gives up
    qint64 code = m_origin.connect();
    if (code != task::Ok) return REFUSED(code) << " name = " << m_file->getname() << ", user login failure.";
    if (isStopped()) return task::StopRequested;
    DownloadSource found = m_source;
    found.size = m_file->size;
    m_url.clear();
    code = m_origin.find(*m_file, m_url, found);
    if (code != task::Ok)
        return REFUSED(code) << " name = " << m_file->getname() << ", sid = " << m_file->getsid() << ", " << problem
                             << ". err = " << code;
    if (m_url.isEmpty())
        return REFUSED(task::Failed) << " name = " << m_file->getname() << ", sid = " << m_file->getsid()
                                     << ", url & cdnUrl got are empty.";
    m_hasAddress = true;
    m_source = found;
    m_file->setcontentHash(m_source.contentHash);
    m_file->setcontentHashAlgorithm(m_source.contentHashAlgorithm);
    store().modify(m_lsid, CloudDiskDb::transferUrl, m_url, true, false);
    store().modify(m_lsid, CloudDiskDb::size, m_source.size, true, false);
    return code;
}

// If the file was requested again since the service was last asked, asks once more. Returns SizeMismatch if the content
// has changed.
qint64 DownloadRun::lookOnceMore() {
    if (m_file->isAskedAgain.fetchAndStoreOrdered(0) == 0) return task::Ok;
    const DownloadSource begun = m_source;
    if (const qint64 code = askForAddress("look once more failure")) return code;
    return m_source == begun ? task::Ok : TransferResult::SizeMismatch;
}

// ---- the bytes ----

// Returns whether the download of another file has brought this local file, and nobody has written to it since. Then it
// mustn't be replaced: the other file would be lost.
static bool isOfAnother(TaskStore& store, const CloudFile& file, const QString& path, const FileStamp& now) {
    const auto hasBroughtIt = [&](const CloudFileBasePtr& task) {
        const auto other = task.dynamicCast<CloudFile>();
        return other && !same::isSameNode(*other, file) && same::mayBeUnwritten(*other, now);
    };
    // Two files of a folder task may share one local file if they have the same name and content.
    if (!file.getplsid().isEmpty())
        return hasBroughtIt(store.book().byPath(file.accountId, path, file.getseqNo(), file.getplsid()));
    // Ask the databases: the other download may be in another drive's task book, or belong to another account.
    QVector<CloudFileBasePtr> others = CloudDiskDb::instance()->getDownloadsAt(path);
    if (CloudCache::isInstanceExist()) others += CloudCache::instance()->transfersAt(path).toVector();
    return std::any_of(others.begin(), others.end(), [&](const CloudFileBasePtr& task) {
        return task->status == STATUS_DOWN_FINISH && hasBroughtIt(task);
    });
}

// Returns whether an earlier download of the same file has brought this local file, and nobody has written to it since.
static bool isOwnCopy(const TaskBook::Tasks& downloads, const CloudFile& file, const QString& path,
                      const FileStamp& now) {
    return std::any_of(downloads.begin(), downloads.end(), [&](const CloudFileBasePtr& task) {
        const auto known = task.dynamicCast<CloudFile>();
        return known && known->status == STATUS_DOWN_FINISH && known->getlocalPath() == path &&
               same::isSameNode(*known, file) && same::isStampOf(*known, now);
    });
}

qint64 DownloadRun::receive() {
    if (isStopped()) return task::StopRequested;  // a stop deletes the partial file: don't create it again
    // Give the task the partial file's path: a stop looks there for the file that it deletes. The task may still have
    // the final path, for example if the process was killed right after the file had arrived.
    if (!m_file->getlocalPath().endsWith(partialDownloadPath({}, *m_file)))
        store().modify(m_lsid, CloudDiskDb::localPath, m_partialPath, true, false);
    auto file = std::make_unique<DownloadInProgress>(m_partialPath, m_file->getsid(), m_lsid, m_source);
    DownloadInProgress& download = *file;
    // A file that still has to be uploaded isn't replaced: there may be no other copy. isOnItsWayUp() is called last,
    // because the upload can be requested while mayReplace() reads the file.
    // There is one exception. In a folder that an upload hasn't scanned yet, the unchanged copy of an earlier download
    // is replaced. Otherwise, while that upload is paused, each new version would get another number.
    download.setReplaceable([run = m_run, file = m_file, wanted = m_finalPath](const QString& path,
                                                                               const FileStamp& now) {
        TaskStore& store = run->store();
        const TaskBook::Tasks downloads = store.downloadsOf(file->getsid());
        return same::mayReplace(*file, path, path == wanted, now, downloads) && !isOfAnother(store, *file, path, now) &&
               !TaskStore::isOnItsWayUp(path, !isOwnCopy(downloads, *file, path, now));
    });
    download.setStopTest([file = m_file] { return task::state(file->status) == task::State::Stopped; });
    QElapsedTimer timer;
    timer.start();
    m_isSmall = m_isSmall && m_source.size <= largestQuickFetch;  // the service may have a larger file now
    const qint64 code = m_isSmall && receiveAtOnce(download) ? task::Ok
                        : isSliced()                         ? receiveSlices(download)
                                                             : receiveStream(download);
    m_file->speed = 0;
    CLOUD_LOG(level::info) << m_partialPath << ",downloadFile Execution Time: " << timer.elapsed() << "ms";
    if (code != task::Ok) {
        saveProgress(m_file->currentSize);  // the next run continues from here
        if (task::state(m_file->status) == task::State::Stopped) download.discard();
        return taskResult(code);
    }
    qint64 placed = download.check([this] { return isStopped(); });
    if (placed == task::Ok) placed = lookOnceMore();
    if (placed == task::Ok) m_origin.hasArrived(*m_file);
    if (placed == TransferResult::SizeMismatch) download.discard();
    if (placed == task::StopRequested) saveProgress(m_file->currentSize);
    // Small downloads get their names in a queue. But if a large local file already has the name, it may have to be
    // read before it is replaced. The queue would have to wait for that, so this download gets its name here.
    const bool isPlacedSoon = m_isSmall && fileStamp(m_finalPath).size <= largestQuickFetch;
    if (placed == task::Ok && isPlacedSoon && m_tellEnds) {
        const auto arrival = std::make_shared<Arrival>(Arrival{m_tellEnds, m_run, std::move(file), m_finalPath});
        TaskQueueManager::instance()->scheduleDownloadEnd(arrival);
        return code;
    }
    FilePlace place{int(placed), {}, {}};
    if (placed == task::Ok) place = placeOne(download, m_finalPath);
    placed = place.code;
    const bool isLost = placed == TransferResult::SizeMismatch || placed == TransferResult::HashMismatch ||
                        placed == TransferResult::DiskWriteFailed;
    if (isLost) store().modify(m_lsid, CloudDiskDb::currentSize, 0, true, false);
    if (placed != task::Ok && task::state(m_file->status) == task::State::Stopped) download.discard();
    if (placed == task::Ok) keepPlace(store(), m_file, place);
    return taskResult(placed);
}

// Writes the row even if the record already has this value. TaskStore::modify() wouldn't.
void DownloadRun::saveProgress(qint64 bytes) {
    keepFacts(store(), m_file, {{CloudDiskDb::currentSize, bytes}}, RowWrite::AtOnce);
}

void DownloadRun::reach(qint64 bytes) { store().book().setCurrentSize(m_lsid, qMin(bytes, m_source.size)); }

void DownloadRun::beginTransfer(qint64 alreadyThere) {
    m_file->transferStartSize = alreadyThere;
    store().modify(m_lsid, CloudDiskDb::currentSize, alreadyThere, true, isSliced());
    // The download of a small file ends soon, and writes the row then.
    store().modify(m_lsid, CloudDiskDb::status2, STAGE_PLACING, !m_isSmall, false);
    m_origin.begins(*m_file);
}

void DownloadRun::countFetch() {
    ++m_tries;
    ++m_fetches;
}

bool DownloadRun::mayFetchAgain() const { return m_tries < MostTries && m_fetches < m_origin.mostFetches(); }

// Downloads a small file by quickFetch(). Returns false if receiveStream() has to do it.
bool DownloadRun::receiveAtOnce(DownloadInProgress& download) {
    // The last request is left to receiveStream(), which reports exact errors.
    const bool isLastFetch = m_fetches + 1 >= m_origin.mostFetches();
    if (m_file->currentSize != 0 || isLastFetch) return false;
    beginTransfer(0);
    const auto goesOn = [this](qint64 received) {
        reach(received);
        return !isStopped();
    };
    const TaskRun::Ahead ahead = std::exchange(m_run->ahead, {});
    bool isAnswered = ahead.fetched && ahead.url == m_url;
    const std::optional<QByteArray> content =
        isAnswered ? ahead.fetched : quickFetch(m_url, m_origin.headers(m_url), m_source.size, goesOn, &isAnswered);
    if (isAnswered) countFetch();
    if (!content || download.takeWhole(*content) != TransferResult::Success) return false;
    reach(m_source.size);
    return true;
}

qint64 DownloadRun::receiveSlices(DownloadInProgress& download) {
    QFile device;  // not opened: the slices open the file themselves
    SliceDownloadQueue queue(device);
    const int prepared = download.prepareSlices(queue, sliceSize());
    if (prepared != TransferResult::Success) return prepared;
    setDownloadAddresses(queue.slices, m_url, {});
    qint64 total = sumSliceBytes(queue.slices, m_source.size);
    beginTransfer(total);
    CLOUD_LOG(level::warning) << " Thread pool slice download start. sid = " << m_file->getsid()
                              << " ,localpath = " << m_finalPath << " ,filesize =" << m_source.size
                              << " ,partInfo queue size  =" << queue.slices.size();

    DownloaderManager manager(download.path(), queue, [this] { return isStopped(); });
    TransferProgressState speed;
    manager.setSpeedCallback([&] {
        if (isStopped()) {
            m_file->speed = 0;
            manager.stop(TransferResult::StopRequested);
            return;
        }
        const qint64 before = total;
        total = sumSliceBytes(queue.slices, m_source.size);
        m_file->speed = speed.addSample(bytesPerSecond(total - before));
        reach(total);
    });
    manager.setCheckpointCallback([this](qint64 bytes) { saveProgress(qMin(bytes, m_source.size)); });
    manager.setRefreshUrlCallback([this, &download](QString& newUrl, QString&) {
        download.noteNewAddress();
        return refreshAddress(newUrl);
    });
    const qint64 code = manager.start();
    reach(sumSliceBytes(queue.slices, m_source.size));
    CLOUD_LOG(level::warning) << " Thread pool slice download end. sid = " << m_file->getsid()
                              << " ,localpath = " << m_finalPath << ", err =" << code
                              << ", cloudFile->currentSize = " << m_file->currentSize;
    return code;
}

qint64 DownloadRun::refreshAddress(QString& newUrl) {
    const DownloadSource begun = m_source;
    if (const qint64 code = askForAddress("refresh download url failure")) return code;
    newUrl = m_url;
    m_file->setDownloadUrl(m_url.toStdString());
    m_file->setDownloadUrlExpiredAt(AddressSeconds);
    return m_source == begun ? task::Ok : TransferResult::SizeMismatch;
}

qint64 DownloadRun::receiveStream(DownloadInProgress& download) {
    qint64 code = task::Failed;
    // With neither a hash nor a revision, nobody knows whether the bytes of an earlier run are still valid.
    bool startsOver = m_source.contentHash.isEmpty() && m_source.revision.isEmpty();
    do {
        qint64 offset = 0;
        const qint64 known = std::exchange(startsOver, false) ? 0 : m_file->currentSize.loadAcquire();
        const int prepared = download.prepareStream(known, offset);
        if (prepared != TransferResult::Success) return prepared;
        beginTransfer(offset);
        if (m_source.size > 0 && offset == m_source.size) return task::Ok;
        code = receiveFrom(offset, download);
        if (code == task::NoFreeFile) break;  // no request was sent, so none is counted
        countFetch();
        if (code == task::Ok || code == task::StopRequested || code == TransferResult::LocalFileChanged ||
            code == task::DiskFull || code == TransferResult::UrlExpired || code == TransferResult::SizeMismatch)
            break;
        if (code == FileDownloader::RangeIgnored) QFile::resize(download.path(), 0);
        CLOUD_LOG(level::warning) << " is error, download again, err = " << code << " errTimes = " << m_tries;
    } while (mayFetchAgain());
    return code == FileDownloader::RangeIgnored ? task::Failed : code;
}

qint64 DownloadRun::receiveFrom(qint64 offset, DownloadInProgress& download) {
    if (!prepareEventLoop()) return task::NoFreeFile;
    qint64 before = offset;
    QTimer second;
    auto* const downloader =
        new FileDownloader(m_url, download.path(), offset, nullptr, [this] { return isStopped(); });
    downloader->addRef();
    downloader->setLengthTest([this](qint64 length) { return length == m_source.size; });
    downloader->setReader([&download](qint64 offset, const FileBytes& bytes) { download.read(offset, bytes); });
    OutcomeLoop loop(*downloader);
    QObject::connect(downloader, &FileDownloader::bytesRecieved, &loop,
                     [&](qlonglong bytes) { store().book().setCurrentSize(m_lsid, offset + bytes); });
    QObject::connect(&second, &QTimer::timeout, &loop, [&] {
        const qint64 now = m_file->currentSize;
        m_file->speed = qMax<qint64>(0, now - std::exchange(before, now));
        store().book().recount(m_lsid);
    });
    second.start(1000);
    QMap<QString, QString> headers = m_origin.headers(m_url);
    headers["Accept"] = "*/*";
    headers["Connection"] = "keep-alive";
    downloader->startDownload(headers);
    qint64 code = loop.wait();
    if (!downloader->waitForComplete(LongestWaitForDiskMs) && code == task::Ok) {
        code = TransferResult::TimedOut;
        CLOUD_LOG(level::warning) << "[syncdisk-download-diag] normal pds download wait complete timeout path:"
                                  << m_partialPath << " lsid:" << m_lsid << " currentSize:" << m_file->currentSize
                                  << " size:" << m_source.size;
    }
    return code;
}
