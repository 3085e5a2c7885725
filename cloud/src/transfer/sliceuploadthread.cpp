#include "transfer/sliceuploadthread.h"

#include "base/log.h"
#include "net/pds/cloudnetpdsbase.h"
#include "slicethreads.h"
#include "transfer/transferresult.h"

namespace {
// After this many failures at the CDN's address, a part is sent to the common one. When it has failed there just as
// often, this failure and each further one count against the whole transfer.
constexpr int failuresAllowed = 3;
}  // namespace

SliceUploadThread::SliceUploadThread(const QString& localPath, const CloudNetUploadFilePDSRequest& request,
                                     QSharedPointer<CloudNetPDSBase> net, SliceUploadQueue* queue)
    : m_localPath(localPath), m_request(request), m_net(std::move(net)), m_queue(queue) {}

void SliceUploadThread::run() {
    int index = 0;
    while (!isProcessEnding() && (index = m_queue->getSliceUploadInfo()) >= 0) sendPart(index);
    CLOUD_LOG(level::critical) << " m_sliceQueue.getSliceUploadInfo() return =" << index << " exit";
}

// Sends a part until the service has it, the transfer is stopped, or too many requests have failed.
void SliceUploadThread::sendPart(int index) {
    const auto isOver = [this] { return m_queue->isOver() || isProcessEnding(); };
    const auto progress = [&](qint64 done, qint64, qint64 speed) -> int {
        QMutexLocker lock(&m_queue->mutex);
        m_queue->slices[index].sendBytes = done;
        m_queue->slices[index].intervalBytes = speed;
        lock.unlock();
        return isOver() ? TransferResult::StopRequested : 0;
    };
    while (true) {
        QMutexLocker lock(&m_queue->mutex);
        SliceUploadInfo sent = m_queue->slices.at(index);
        lock.unlock();
        const qint64 code = m_net->multipartUpload(m_localPath, m_request, sent, progress, false);
        const bool isSent = code == TransferResult::Success;
        const bool isLast = isSent || isOver();
        lock.relock();
        SliceUploadInfo& part = m_queue->slices[index];
        if (isSent) {
            part.etag = sent.etag;
            part.sendBytes = part.partSize;
        } else if (!isLast) {
            noteFailure(part, code);
        }
        if (isLast) part.state = isSent ? SliceFinished : SliceFailed;
        lock.unlock();
        m_queue->saveSliceUploadInfo(index);
        if (isLast) return;
    }
}

void SliceUploadThread::noteFailure(SliceUploadInfo& part, qint64 code) {
    CLOUD_LOG(level::critical) << " m_netbase->multipartUpload() reutrn Failed: errorNumber =" << code
                               << " ,partIndex =" << part.partIndex << " ,sendBytes =" << part.sendBytes;
    if (part.useCdn && !part.cdnUploadUrl.isEmpty()) {
        part.useCdn = ++part.cdnFailCount < failuresAllowed;
        if (!part.useCdn)
            CLOUD_LOG(level::critical) << m_request.fileName << ", taskId: " << part.taskId << ", slice["
                                       << part.partIndex
                                       << "] use cdn to upload fail 3 times, will use common uploadUrl to reupload.";
    } else if (++part.errorCount >= failuresAllowed) {
        m_queue->failureCodes.append(code);
    }
    part.intervalBytes = 0;
}
