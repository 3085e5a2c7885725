#include "uploadrun.h"

#include <QTimer>

#include "base/log.h"
#include "base/text/errorcodemanagement.h"
#include "cache/clouddiskcache.h"
#include "cache/folderstatscounter.h"
#include "cache/taskcodes.h"
#include "taskfacts.h"
#include "transfer/fileuploader.h"
#include "transfer/outcomeloop.h"
#include "transfer/quicksend.h"
#include "transfer/taskresult.h"
#include "transfer/transferprogress.h"
#include "transfer/uploadermanager.h"

namespace {

constexpr int MostAttempts = 3;
constexpr int ReportIntervalMs = 250;

}  // namespace

UploadRun::UploadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                     const QSharedPointer<CloudNetPDSBase>& net, const Params& params)
    : m_run(run), m_file(file), m_lsid(file->getlsid()), m_path(file->getlocalPath()), m_client(net), m_params(params) {}

// Answers that mean no more than this when they come from anything but the creation of an upload.
bool UploadRun::saysForgotten(qint64 code) {
    constexpr qint64 UnknownFile = 2010105, BadRequest = 400;
    return code == task::ParentMissing || code == UnknownFile || code == BadRequest || code == result::NotInCloud;
}

qint64 UploadRun::go() {
    m_file->calcMd5Progress = 0;
    qint64 code = task::Ok;
    for (int tries = 1; tries <= MostAttempts; ++tries) {
        const qint64 before = m_file->currentSize;
        m_file->speed = 0;
        code = attempt();
        if (code == task::Ok || code == task::RapidUpload || isStopped()) break;
        if (m_isStale && saysForgotten(code)) continue;
        if (code == task::ParentNotRepaired || ErrorCodeManagement::isNoRetryErrorCode(code)) break;
        m_client->renewLogin(code);
        if (code == result::UrlExpired && m_file->currentSize > before) tries = 1;  // it moves: begin to count anew
    }
    m_file->speed = 0;
    if (m_isStale) forget();
    const bool isDone = code == task::Ok || code == task::RapidUpload;
    return !isDone && isStopped() ? qint64(task::StopRequested) : code;
}

qint64 UploadRun::attempt() {
    if (isStopped()) return task::StopRequested;
    if (const qint64 code = measure()) return code;
    const bool hasUpload = !m_isStale && !m_file->gettransferUrl().isEmpty() && !m_file->gettaskId().isEmpty();
    qint64 code = hasUpload ? resume() : qint64(task::ParentMissing);
    if (saysForgotten(code)) code = create();
    if (code != task::Ok || m_isAtService) return code;
    if (isStopped()) return task::StopRequested;

    setStage(STAGE_DATA);
    m_file->transferStartSize = m_file->currentSize.loadAcquire();
    m_file->settransferStartTime(QDateTime::currentDateTimeUtc());
    code = taskResult(m_isSliced ? sendParts() : sendWhole());
    m_isStale = saysForgotten(code);
    return code;
}

void UploadRun::setStage(int stage) { keepFacts(m_file, {{CloudDiskDb::status2, stage}}); }

// The finished bytes, as lists and folders show them. No row is written and nobody is told.
void UploadRun::reach(qint64 bytes) {
    m_file->currentSize = bytes;
    FolderStatsCounter::refreshFinishedSize(m_file);
}

qint64 UploadRun::sendParts() {
    UploaderManager manager(m_path, m_parts, [this] { return isStopped(); }, true);
    manager.setFileStamp(m_stamp);
    manager.setFetchUrlCallback([this](bool allExpired) { return fetchAddressesPatiently(allExpired); });
    manager.setCheckpointCallback([this](qint64 bytes) {
        if (CloudDiskDb::instance()->modify(m_lsid, CloudDiskDb::currentSize, qMin(bytes, m_stamp.size))) return;
        CLOUD_LOG(level::critical) << " upload checkpoint flush currentSize failed. name = " << m_file->getname()
                                   << ", lsid = " << m_lsid << ", checkpointSize = " << bytes;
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
        m_file->speed = progress.addSample(qMax<qint64>(m_file->currentSize - before, 0));
    });
    CLOUD_LOG(level::warning) << " Thread pool slice upload start. sid =" << m_file->getsid()
                              << " ,localpath =" << m_path << " ,uploadTaskID =" << m_file->gettaskId()
                              << " ,filesize =" << m_stamp.size
                              << " ,partInfo queue size  =" << m_parts.slices.size();
    const qint64 code = manager.start();
    CLOUD_LOG(level::warning) << " Thread pool slice upload end. sid =" << m_file->getsid()
                              << " ,localpath =" << m_path << " ,uploadTaskID =" << m_file->gettaskId()
                              << ", err =" << code;
    reach(confirmedBytes());
    return code;
}

qint64 UploadRun::sendWhole() {
    const QString cdnAddress = m_file->currentSize == 0 ? m_response.m_strCdnUploadUrl : QString();
    const bool isSent = cdnAddress.isEmpty() && m_stamp.size <= largestQuickSend &&
                        quickSend(m_file->gettransferUrl(), m_path, m_stamp.size, [this] { return !isStopped(); });
    qint64 code = isSent ? qint64(task::Ok) : sendPatiently(cdnAddress);
    if (code == task::Ok && fileStamp(m_path) != m_stamp) code = result::FileChanged;
    reach(code == task::Ok ? m_stamp.size : 0);
    return code;
}

qint64 UploadRun::sendPatiently(const QString& cdnAddress) {
    CLOUD_LOG(level::info) << (cdnAddress.isEmpty() ? ", get cdnUploadUrl is empty, use common uploadUrl to upload."
                                                    : ", get cdnUploadUrl success, use cdn to upload.");
    FileUploader uploader(m_file->gettransferUrl(), cdnAddress, m_path, m_stamp.size, [this] { return isStopped(); });
    OutcomeLoop loop(uploader);
    QElapsedTimer sinceReport;
    qint64 reported = m_file->currentSize, sent = reported;
    sinceReport.start();
    const auto report = [&] {
        const qint64 elapsed = sinceReport.elapsed();
        if (elapsed < ReportIntervalMs) return;
        reach(sent);
        m_file->speed = qMax<qint64>(sent - reported, 0) * 1000 / elapsed;
        reported = sent;
        sinceReport.restart();
    };
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, &loop, report);
    QObject::connect(&uploader, &FileUploader::bytesWritten, &loop, [&](qlonglong bytes) {
        sent = qMin<qint64>(bytes, m_stamp.size);
        report();
    });
    timer.start(ReportIntervalMs);
    uploader.startUpload();
    return loop.wait();
}
