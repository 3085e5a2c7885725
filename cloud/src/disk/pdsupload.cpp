/*
 * Sends the content of an upload whose address or part list is already known. send() has it sent
 * in parts by UploaderManager or in a single request, and then judges the result. The task's
 * record counts the bytes: during a transfer in parts it includes those on their way, and at the
 * end only what is confirmed.
 */
#include "disk/pdsupload.h"

#include "base/log.h"
#include "cache/taskcodes.h"
#include "cache/taskstore.h"
#include "transfer/quicksend.h"
#include "transfer/taskresult.h"
#include "transfer/transferprogress.h"
#include "transfer/uploadermanager.h"

PdsUpload::PdsUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                     const QSharedPointer<CloudNetPDSBase>& net, const Params& params)
    : UploadRun(run, file), m_client(net), m_params(params), m_space(store().spaceOf(*file)) {}

bool PdsUpload::saysForgotten(qint64 code) const { return task::isForgottenUpload(code); }

qint64 PdsUpload::send() {
    constexpr qint64 NoSuchAddress = 404;  // the HTTP status
    qint64 code = m_isSliced ? sendParts() : sendAlone();
    // A 404 may also mean that the upload is complete already, so ask before sending the bytes
    // again.
    if (code == NoSuchAddress) code = ask([this] { return askWhyGone(); });
    const bool mayPass = taskResult(code) == result::UrlExpired || task::isUnreachable(taskResult(code));
    // An attempt that got further doesn't use up the tries. If it started at 10 MB and lost the
    // connection at 30 MB, they are reset; if it is still at 10 MB, they aren't.
    if (mayPass && m_file->currentSize > m_file->transferStartSize) resetTries();
    return code;
}

qint64 PdsUpload::sendParts() {
    UploaderManager manager(
        m_path, m_parts, [this] { return isStopped(); }, true, nullptr, scheduler());
    manager.setFileStamp(m_stamp);
    manager.setBegunAt(m_sendingSince);
    manager.setFetchUrlCallback([this](bool allExpired) { return ask([&] { return fetchAddresses(allExpired); }); });
    // The row gets only confirmed bytes; the record also shows those on their way.
    manager.setCheckpointCallback([this](qint64 bytes) {
        // The copy carries the lower, confirmed count to the database without making the shown
        // progress jump back.
        const auto confirmed = QSharedPointer<CloudFile>::create(*m_file);
        confirmed->currentSize = qMin(bytes, m_stamp.size);
        store().rows().now({{confirmed, {CloudDiskDb::currentSize}}});
    });
    const auto confirmedBytes = [this] {
        qint64 sum = 0;
        for (const SliceUploadInfo& part : qAsConst(m_parts.slices))
            if (part.state == SliceFinished) sum += part.partSize;
        return sum;
    };
    TransferProgressState progress;
    manager.setSpeedCallback([&] {
        if (isStopped()) return manager.stop(task::StopRequested);
        const qint64 before = m_file->currentSize;
        reach(sumSliceBytes(m_parts.slices, m_stamp.size));
        // The sum can shrink when a part has to start again, and that mustn't give a negative
        // speed.
        m_file->speed = progress.addSample(bytesPerSecond(qMax<qint64>(m_file->currentSize - before, 0)));
    });
    CLOUD_LOG(level::warning) << " Thread pool slice upload start. sid =" << m_file->getsid()
                              << " ,localpath =" << m_path << " ,uploadTaskID =" << m_file->gettaskId()
                              << " ,filesize =" << m_stamp.size << " ,partInfo queue size  =" << m_parts.slices.size();
    const qint64 code = manager.start();
    CLOUD_LOG(level::warning) << " Thread pool slice upload end. sid =" << m_file->getsid() << " ,localpath =" << m_path
                              << " ,uploadTaskID =" << m_file->gettaskId() << ", err =" << code;
    // With two finished parts of 5 MB and a third half sent, this leaves 10 MB. So send() doesn't
    // take half a part for progress.
    reach(confirmedBytes());
    if (code == result::UrlExpired && manager.hasAddressExpired()) excuseExpiry();
    return code;
}

qint64 PdsUpload::sendAlone() {
    const QString cdnAddress = m_file->currentSize == 0 ? m_response.m_strCdnUploadUrl : QString();
    const QString url = m_file->gettransferUrl();
    // Bytes that were sent ahead count only if they went to this address and came from the same
    // state of the file.
    const bool isAhead = m_run->ahead.url == url && m_run->ahead.sent == m_stamp;
    // If the quick way isn't open or fails, FileUploader sends the file below.
    const bool isSent = isAhead || (cdnAddress.isEmpty() && m_stamp.size <= largestQuickSend &&
                                    quickSend(url, m_path, m_stamp.size, [this] { return !isStopped(); }));
    qint64 code = task::Ok;
    if (isSent) {
        // The file may have changed while it was being read, and then the bytes sent don't belong
        // to the stamp.
        if (fileStamp(m_path) != m_stamp) code = result::FileChanged;
    } else {
        CLOUD_LOG(level::info) << (cdnAddress.isEmpty() ? ", get cdnUploadUrl is empty, use common uploadUrl to upload."
                                                        : ", get cdnUploadUrl success, use cdn to upload.");
        FileUploader uploader(url, cdnAddress, m_path, m_stamp.size, [this] { return isStopped(); });
        code = sendWhole(uploader, FileUploader::PUT, {}, 0);
    }
    // A single request can't be continued in the middle, so a failure leaves nothing to count.
    reach(code == task::Ok ? m_stamp.size : 0);
    return code;
}
