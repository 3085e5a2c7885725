#pragma once
// UploaderManager uploads a local file in parts, several at a time. Each part has an address of its own.
//
// A success means that the service has confirmed every part, and that the file didn't change from the first part to the
// last. After any other result the confirmed parts stay finished in the queue. The next run sends only the other parts,
// each from its start. If the file has changed, the caller has to begin a new upload instead.
#include "base/api.h"
#include "platform/filetruth.h"
#include "transfer/slicecoordinator.h"

class CLOUD_API UploaderManager : public SliceCoordinator<SliceUploadInfo> {
public:
    // The scheduler decides how many parts are begun at a time, for all uploads that share it. On a slow line, most of
    // them then wait until others have been sent.
    UploaderManager(const QString& filePath, SliceUploadQueue& queue, std::function<bool()> isStopRequested,
                    bool usePut, QObject* parent = nullptr, SliceScheduler& scheduler = SliceScheduler::upload());

    // Sets a callback that gets addresses for the next parts and writes them into the queue. It is called when few
    // waiting parts have an address left. With force == true it first removes all old addresses, because they have
    // expired. It returns 0, or the code that ends the run. It may take long.
    void setFetchUrlCallback(std::function<qint64(bool force)> callback) { m_fetchUrlCallback = std::move(callback); }
    // For queues whose parts all have an address from the start: sets a callback that renews expired addresses.
    void setRefreshUrlCallback(std::function<qint64()> callback) { m_refreshUrlCallback = std::move(callback); }
    // Sets the stamp that the file had when its parts were planned and hashed. The run fails if the file no longer has
    // this stamp. Without this call, the stamp is read when the run starts.
    void setFileStamp(const FileStamp& stamp) { m_stamp = stamp; }
    // Tells when the upload of this file began, so that all its parts have the same place (see FileUploader).
    void setBegunAt(qint64 begunAt) { m_begunAt = begunAt; }
    // True if the address of a part was probably good at first, and has expired (see FileUploader).
    bool hasAddressExpired() const { return m_hasAddressExpired; }

    // decides whether the run goes on after a part has ended with this result
    void onTerminated(int partIndex, int error);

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
    qint64 m_begunAt = 0;
    bool m_hasAddressExpired = false;
    int m_continueNetworkErrorCount = 0;  // network failures since a part succeeded or addresses were renewed
};
