#pragma once
// Uploads a local file that has been cut into parts, several at a time, each to an address of its own.
//
// Success means that the service has confirmed every part, and that the file was the same from the first to
// the last. Parts that were confirmed stay so after any other result; every other part is sent again from its
// start.
#include "base/api.h"
#include "platform/filetruth.h"
#include "transfer/slicecoordinator.h"

class CLOUD_API UploaderManager : public SliceCoordinator<SliceUploadInfo> {
public:
    // Connections are shared with all files of the scheduler.
    UploaderManager(const QString& filePath, SliceUploadQueue& queue, std::function<bool()> isStopRequested,
                    bool usePut, QObject* parent = nullptr, SliceScheduler& scheduler = SliceScheduler::upload());

    // Writes addresses into the queue's parts: into more of them when few parts have one left, into all when
    // they have expired (force). Gives 0 or a code to end with. May take its time.
    void setFetchUrlCallback(std::function<qint64(bool force)> callback) { m_fetchUrlCallback = std::move(callback); }
    // For queues whose parts had all their addresses from the start: renews them.
    void setRefreshUrlCallback(std::function<qint64()> callback) { m_refreshUrlCallback = std::move(callback); }
    // The file as it was when its parts were planned and hashed; else it counts from the start of the run.
    void setFileStamp(const FileStamp& stamp) { m_stamp = stamp; }

    void onTerminated(int partIndex, int error);  // a part has ended with this result: does the run go on?

private:
    int begin() override;
    int prepareDispatch() override;
    bool isReady(const SliceUploadInfo& part) const override { return !part.uploadUrl.isEmpty(); }
    Job makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) override;
    int checkFile(const SliceOutcome& outcome) override;
    void settle(SliceUploadInfo& part, const SliceOutcome& outcome) override;
    void sliceEnded(const SliceUploadInfo& part, int code) override { onTerminated(part.partIndex, code); }
    int renewAddresses() override;
    void stopping(int code) override;
    int confirm() override;
    void end(int result) override;
    bool isDue(const SliceUploadInfo& part) const override { return part.state == SliceFinished; }
    int finishedPerCheckpoint() const override { return 20; }
    qint64 lastingBytes() const override;
    void logPeak(int running, int allowed) const override;

    const bool m_usePut;
    std::function<qint64(bool)> m_fetchUrlCallback;
    std::function<qint64()> m_refreshUrlCallback;
    FileStamp m_stamp;
    int m_continueNetworkErrorCount = 0;  // since the last part that succeeded
};
