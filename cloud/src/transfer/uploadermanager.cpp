/*
 * Uploads a local file in parts, on top of SliceCoordinator, which gives access to the queue of
 * parts. Each part is sent by a job of its own, for which it needs an upload address; missing
 * addresses are fetched in time by a callback. The stamp taken at the beginning is compared later,
 * so that parts from different states of the file don't end up in one upload. A part that fails
 * for a passing reason waits for another try, while a count of such failures, shared by all parts,
 * limits how long the run goes on without success.
 */
#include "transfer/uploadermanager.h"

#include "base/log.h"
#include "requestcode.h"
#include "transfer/fileuploadtask.h"

constexpr int failuresInARowAllowed = 3;
// When only this many waiting parts have an address left, more addresses are fetched.
constexpr int readyPartsWanted = 20;

// Returns whether sending the part again may help. onTerminated() sets such a part back to
// SliceWaiting; after another failure it leaves the state as it is.
static bool isRecoverable(int code) {
    constexpr int socketResource = 4, socketTimeout = 5;  // values of QAbstractSocket::SocketError
    return code == socketResource || code == socketTimeout || code == TransferResult::NetworkFailure ||
           code == TransferResult::ProxyFailure || code == TransferResult::TimedOut;
}

UploaderManager::UploaderManager(const QString& filePath, SliceUploadQueue& queue,
                                 std::function<bool()> isStopRequested, bool usePut, QObject* parent,
                                 SliceScheduler& scheduler)
    : SliceCoordinator(filePath, queue, scheduler, std::move(isStopRequested), parent), m_usePut(usePut) {}

int UploaderManager::begin() {
    CLOUD_LOG(level::info) << filePath() << ", fileupload start, m_sliceCount = " << queue().slices.size()
                           << ", m_finishedUploads = " << countSlices(SliceFinished);
    // A stamp that is already there stays, so a change of the file since then is still noticed. A
    // missing file doesn't fail here, but in checkFile().
    if (!m_stamp.exists()) m_stamp = fileStamp(filePath());
    return TransferResult::Success;
}

int UploaderManager::prepareDispatch() {
    if (!m_fetchUrlCallback) return TransferResult::Success;
    int ready = 0, lacking = 0;
    for (const SliceUploadInfo& part : queue().slices) {
        if (part.state != SliceFinished && part.uploadUrl.isEmpty()) ++lacking;
        if (part.state == SliceWaiting && !part.uploadUrl.isEmpty()) ++ready;
    }
    // Example: of 100 waiting parts, 40 have an address. Nothing is fetched until 20 of these have
    // left the waiting state; then ready is 20, no longer above the limit. Parts that run or have
    // failed without an address count as lacking, but finished ones don't.
    if (lacking == 0 || ready > readyPartsWanted) return TransferResult::Success;
    endDispatch();
    return resultOf(m_fetchUrlCallback(false));
}

UploaderManager::Job UploaderManager::makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) {
    // The job captures copies and not the manager itself. Its share in `running` keeps the slice
    // and the mutex alive until the job is gone, as the task works on both by reference.
    return [path = filePath(), running, usePut = m_usePut, stopTest = std::move(stopTest), begunAt = m_begunAt] {
        SliceOutcome outcome;
        SliceUploadInfo& part = running->slice;
        FileUploadTask task(path, part, &running->mutex, usePut, stopTest, [&](int, int code) { outcome.code = code; });
        task.setBegunAt(begunAt);
        task.run();
        outcome.hasAddressExpired = task.hasAddressExpired();
        outcome.partSize = part.partSize;
        outcome.doneBytes =
            outcome.code == TransferResult::Success ? part.partSize : 0;  // bytes without a confirmation may be lost
        return outcome;
    };
}

// Checks the local file after a part was read. If the stamp is unchanged, the right bytes were sent.
int UploaderManager::checkFile(const SliceOutcome&) {
    // A missing file is tested first, so that it gets its own code and not the one for a changed
    // file.
    const FileStamp now = fileStamp(filePath());
    if (!now.exists()) return TransferResult::LocalFileUnreadable;
    return now == m_stamp ? TransferResult::Success : TransferResult::LocalFileChanged;
}

// Needed if an earlier run has finished all parts: then this run hasn't checked the local file yet.
int UploaderManager::confirm() { return checkFile({}); }

void UploaderManager::settle(SliceUploadInfo& part, const SliceOutcome& outcome) {
    if (outcome.hasAddressExpired) m_hasAddressExpired = true;
    part.intervalBytes = 0;
    // One finished part ends the row of failures for the whole run, not just for itself.
    if (part.state == SliceFinished) part.errorCount = m_continueNetworkErrorCount = 0;
}

void UploaderManager::onTerminated(int partIndex, int code) {
    if (!hasFailed(code)) return;
    if (isRecoverable(code)) {
        ++m_continueNetworkErrorCount;
        changeSlices([&](QVector<SliceUploadInfo>& parts) {
            for (SliceUploadInfo& part : parts) {
                if (part.partIndex != partIndex || part.state != SliceFailed) continue;
                ++part.errorCount;
                part.state = SliceWaiting;
            }
        });
        CLOUD_LOG(level::info) << filePath() << ", retry network failed slice, partIndex = " << partIndex
                               << ", error = " << code
                               << ", continueNetworkErrorCount = " << m_continueNetworkErrorCount;
        // The count covers all parts: if parts 1, 2 and 3 fail once each and none finishes in
        // between, the third failure stops the run. As the test is for equality, a fourth failure
        // in the row, from a part that was still running, doesn't call stop() again.
        if (m_continueNetworkErrorCount == failuresInARowAllowed)
            stop(code);
        else
            pauseDispatch();
        return;
    }
    CLOUD_LOG(level::info) << filePath() << ", onTerminated, m_finishedUploads = " << countSlices(SliceFinished)
                           << ", m_errorUploads = " << countSlices(SliceFailed)
                           << ", m_sliceCount = " << queue().slices.size();
}

int UploaderManager::renewAddresses() {
    if (!m_fetchUrlCallback && !m_refreshUrlCallback) return TransferResult::UrlExpired;
    // Failures with the old addresses no longer count: after two of them and a renewal, it takes
    // three more in a row to stop the run.
    m_continueNetworkErrorCount = 0;
    return resultOf(m_fetchUrlCallback ? m_fetchUrlCallback(true) : m_refreshUrlCallback());
}

// If the run fails, parts that are being sent may finish, so that they needn't be sent again. But if the local file has
// changed or is gone, they stop at once.
void UploaderManager::stopping(int code) {
    if (code == TransferResult::LocalFileChanged || code == TransferResult::LocalFileUnreadable) abandonRunningSlices();
}

qint64 UploaderManager::lastingBytes() const {
    qint64 bytes = 0;
    // Only whole finished parts count. With parts of 5, 5 and 3 bytes, of which the first and the
    // last are finished, the result is 8, however much of the second was sent.
    for (const SliceUploadInfo& part : queue().slices)
        if (part.state == SliceFinished) bytes += part.partSize;
    return bytes;
}

void UploaderManager::logPeak(int running, int allowed) const {
    CLOUD_LOG(level::info) << filePath() << ", upload slice actual running peak, running = " << running
                           << ", allowed = " << allowed << ", totalSlices = " << queue().slices.size();
}

void UploaderManager::end(int) {
    CLOUD_LOG(level::info) << filePath() << ", fileupload end,  m_sliceCount = " << queue().slices.size()
                           << ", m_finishedUploads = " << countSlices(SliceFinished)
                           << ", m_maxRunningSlices = " << mostRunningSlices();
}
