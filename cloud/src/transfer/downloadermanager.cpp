/*
 * Downloads one file in slices into a partial file that must exist already. It supplies
 * SliceCoordinator with the steps that are special to downloads: opening the file, choosing how
 * many slices may run, building their jobs, judging their outcomes and correcting the recorded
 * progress at the end. begin() has to come first, because it opens m_file and plans the remote
 * length, on which the later checks rely. The jobs share m_remoteLength with this object, so all
 * slices are held to the same length of the remote file.
 */
#include "transfer/downloadermanager.h"

#include "base/files/disks.h"
#include "base/refused.h"
#include "base/settings.h"
#include "platform/fileattributes.h"
#include "platform/filetruth.h"
#include "platform/privacy.h"
#include "platform/systemerror.h"
#include "remotelength.h"
#include "requestcode.h"
#include "transfer/filedownloadtask.h"
#include "transfer/singlethreadfiletaskprocessor.h"
#include "transfer/sliceplan.h"

constexpr int networkFailuresAllowed = 3;
constexpr int mostHddSlices = 2;

static int configuredHddSlices() {
    const int count = SettingsSingleton::instance()->getValue("DOWNLOADHDDSLICETHREAD", false, mostHddSlices).toInt();
    // A value out of range isn't moved to the nearest bound: 0, 7 and text that is no number all
    // give 2.
    return count < 1 || count > mostHddSlices ? mostHddSlices : count;
}

DownloaderManager::DownloaderManager(const QString& filePath, SliceDownloadQueue& queue,
                                     std::function<bool()> isStopRequested, QObject* parent)
    : SliceCoordinator(filePath, queue, SliceScheduler::download(), std::move(isStopRequested), parent),
      m_file(filePath),
      m_isOnSSD(IsPathOnSSD(filePath.toStdString(), &m_mediaType, &m_busType)),
      m_remoteLength(std::make_shared<RemoteLength>()) {
    // On an SSD this setting isn't read, because parallelLimit() then follows the scheduler alone.
    if (!m_isOnSSD) m_hddConfiguredThreadCount = configuredHddSlices();
}

DownloaderManager::~DownloaderManager() = default;

int DownloaderManager::begin() {
    CLOUD_LOG(level::info) << filePath() << ", filedownload start, m_sliceCount = " << queue().slices.size()
                           << ", m_finishedDownloads = " << countSlices(SliceFinished) << ", isOnSSD = " << m_isOnSSD
                           << ", mediaType = " << m_mediaType << ", busType = " << m_busType
                           << ", hddConfiguredThreadCount = " << m_hddConfiguredThreadCount;
    // The partial file was created together with the slices. If it is missing, a stop may have deleted it. We mustn't
    // create it again, because nobody would delete the new one.
    if (!openDirectly(m_file, QIODevice::ReadWrite | QIODevice::Unbuffered | QIODevice::ExistingOnly))
        return REFUSED(TransferResult::Failed)
               << filePath() << ", can't open the file to download: " << systemErrorText(lastSystemError());
    changeSlices([this](QVector<SliceDownloadInfo>& slices) { trustFileLength(slices, m_file.size()); });
    // rangeEnd is the last byte of the slice, not the one after it. If the last slice ends at 999,
    // the file has 1000 bytes.
    const qint64 length = queue().slices.isEmpty() ? 0 : queue().slices.last().rangeEnd + 1;
    m_remoteLength->plan(length, lastingBytes() > 0);
    return TransferResult::Success;
}

// Returns how many slices may run at a time. On a hard disk several slices make its heads move back and forth. So there
// are few, and only one while writes are slow. The writer's backlog is only logged: it is also high when the network is
// faster than the disk.
int DownloaderManager::parallelLimit(int granted) {
    const int backlog = SingleThreadFileTaskProcessor::hddWriteBacklogPercent();
    const int pressure = SingleThreadFileTaskProcessor::hddWritePressurePercent();
    const qint64 writingMs = SingleThreadFileTaskProcessor::hddWriteActiveBatchElapsedMs();
    // At least 1, even if the scheduler grants nothing.
    int target = qMax(1, granted);
    const char* reason = "scheduler";
    if (!m_isOnSSD) {
        reason = target <= m_hddConfiguredThreadCount ? "hdd-scheduler" : "hdd-config";
        target = qMin(target, m_hddConfiguredThreadCount);
        if (pressure >= 35) {
            target = 1;
            reason = "hdd-pressure-shrink";
        } else if (pressure > 5 && m_allowedParallel < target) {
            // At a pressure from 6 to 34 the number may fall but not rise. If 1 slice was allowed
            // so far and 2 are granted, it stays at 1 until the pressure is 5 or less. This keeps
            // the number from jumping up right after it was cut.
            target = m_allowedParallel;
            reason = "hdd-pressure-hold";
        }
    }
    if (target != m_allowedParallel)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] adjust normal download slice thread by hdd pressure path:"
                               << filePath() << " from:" << m_allowedParallel << " to:" << target
                               << " schedulerParallel:" << granted
                               << " hddConfiguredThreadCount:" << m_hddConfiguredThreadCount
                               << " hddBacklogPercent:" << backlog << " hddPressurePercent:" << pressure
                               << " hddActiveWriteMs:" << writingMs << " isOnSSD:" << m_isOnSSD
                               << " source:dispatch reason:" << reason;
    // Remembered because the next call compares with it and may hold the number at this value.
    m_allowedParallel = target;
    return target;
}

void DownloaderManager::logPeak(int running, int allowed) const {
    CLOUD_LOG(level::info) << "[syncdisk-download-diag] download slice actual running peak path:" << filePath()
                           << " running:" << running << " allowed:" << allowed
                           << " totalSlices:" << queue().slices.size();
}

// The job captures copies and shared pointers but not `this`, so it doesn't depend on the life of
// the manager. `running` keeps the slice and its mutex alive until the job is gone.
DownloaderManager::Job DownloaderManager::makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) {
    return [path = filePath(), running, stopTest = std::move(stopTest), remoteLength = m_remoteLength] {
        SliceOutcome outcome;
        // A reference, not a copy: the task's progress shows in the shared slice while it runs,
        // and running->mutex is handed over to guard it.
        SliceDownloadInfo& slice = running->slice;
        // `task` is declared after `outcome` and so destroyed before it, which keeps the reference
        // in the callback valid.
        FileDownloadTask task(path, slice, &running->mutex, stopTest, [&](int code) { outcome.code = code; });
        task.setLengthTest([remoteLength](qint64 length) { return remoteLength->accepts(length); });
        task.run();
        outcome.doneBytes = slice.writeBytes;
        outcome.partSize = slice.partSize;
        outcome.remoteSize = task.responseTotalSize();
        return outcome;
    };
}

// Judges the file, not the slice. A slice that failed can still get Success here, because its own
// code already tells of the failure.
int DownloaderManager::checkFile(const SliceOutcome& outcome) {
    if (!isInPlace(m_file)) return TransferResult::Failed;
    if (!m_remoteLength->accepts(outcome.remoteSize)) {
        // Makes end() drop the progress of all slices, since nobody can tell which bytes came from
        // the other version.
        m_hasForeignBytes = true;
        return TransferResult::SizeMismatch;
    }
    // Catches a slice that reports success with too few bytes, such as 3000 of 4000.
    const bool isComplete = outcome.code != TransferResult::Success || outcome.doneBytes == outcome.partSize;
    return isComplete ? TransferResult::Success : TransferResult::Failed;
}

// The server may have sent a part of another size than planned. A finished slice that begins at
// 4000 and got 500 bytes now ends at 4499. For the last slice this also changes the file size that
// confirm() expects.
void DownloaderManager::settle(SliceDownloadInfo& slice, const SliceOutcome& outcome) {
    if (slice.state != SliceFinished) return;
    slice.partSize = outcome.partSize;
    slice.rangeEnd = slice.rangeBegin + outcome.partSize - 1;
}

void DownloaderManager::onTerminated(int code) {
    if (!hasFailed(code)) return;
    CLOUD_LOG(level::info) << filePath()
                           << ",filedownload onTerminated, m_finishedDownloads = " << countSlices(SliceFinished)
                           << ", m_errorDownloads = " << countSlices(SliceFailed)
                           << ", m_sliceCount = " << queue().slices.size();
    switch (code) {
        case TransferResult::NetworkFailure:
            // The failures of all slices are counted together, and successes in between don't
            // reset the count. The comparison is ==, so further failures of slices that are still
            // ending don't call stop() again.
            if (++m_networkErrorCount == networkFailuresAllowed) stop(code);
            break;
        // Every other slice would fail with these two codes, too.
        case TransferResult::DiskWriteFailed:
        case TransferResult::NotFound: stop(code); break;
    }
}

// Asks the callback for new addresses and gives them to the slices. If there is no callback, the
// run can't go on with expired ones.
int DownloaderManager::renewAddresses() {
    if (!m_refreshUrlCallback) return TransferResult::UrlExpired;
    QString url, cdnUrl;
    const qint64 code = m_refreshUrlCallback(url, cdnUrl);
    if (code != TransferResult::Success) return resultOf(code);
    // Without any new address the slices and the failure count stay as they are.
    if (url.isEmpty() && cdnUrl.isEmpty()) return 1;
    // The earlier failures belong to the old addresses, so the new ones get the full number of
    // tries.
    m_networkErrorCount = 0;
    changeSlices([&](QVector<SliceDownloadInfo>& slices) {
        trustFileLength(slices, m_file.size());
        setDownloadAddresses(slices, url, cdnUrl);
    });
    return TransferResult::Success;
}

void DownloaderManager::stopping(int) { abandonRunningSlices(); }  // their bytes so far are kept

int DownloaderManager::confirm() {
    if (queue().slices.isEmpty()) return TransferResult::Success;
    const qint64 size = queue().slices.last().rangeEnd + 1;
    // A file that is too short lacks bytes, and a replaced one isn't ours, so neither can be
    // mended here.
    if (!isInPlace(m_file) || m_file.size() < size) return TransferResult::Failed;
    // A longer file is cut: if 8000 bytes were planned and settle() shortened the last slice so
    // that it ends at 7499, the file gets 7500.
    return m_file.size() == size || setSparseLength(m_file, size) ? TransferResult::Success
                                                                  : TransferResult::DiskWriteFailed;
}

bool DownloaderManager::makeDurable() { return writeThrough(m_file); }

bool DownloaderManager::canBeResumed() const { return !m_remoteLength->isShorter(); }

// Corrects the slices' progress after the run. No byte counts as done if the partial file was deleted or replaced, or
// if bytes of another version of the remote file may be in it.
void DownloaderManager::end(int result) {
    const bool isProgress = isInPlace(m_file) && !m_hasForeignBytes;
    // With a length of 0, no byte counts as done and the next run begins anew. After a success the
    // progress is kept even if the download couldn't be resumed.
    const qint64 length = isProgress && (canBeResumed() || result == TransferResult::Success) ? m_file.size() : 0;
    changeSlices([&](QVector<SliceDownloadInfo>& slices) { trustFileLength(slices, length); });
    CLOUD_LOG(level::info) << filePath() << ", filedownload end, m_sliceCount = " << queue().slices.size()
                           << ", m_finishedDownloads = " << countSlices(SliceFinished)
                           << ", m_maxRunningSlices = " << mostRunningSlices();
}
