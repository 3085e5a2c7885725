#pragma once
// Downloads a file that has been cut into slices, several at a time, into the partial file at a path.
//
// The owner lays out the slices and gives the file its length before (see downloadinprogress.h), then calls
// start(). Success means that every byte of the file has its place in it. After any other result the slices
// tell what is there, and the next run goes on from that.
//
// A run notices when its file is deleted or replaced behind its back, and when the service has another file
// by now than the one that was begun: it then ends with a failure, whatever has arrived, and nothing of the
// other file is left that a later run could take for its own.
#include <QFile>

#include "base/api.h"
#include "transfer/slicecoordinator.h"
#include "transfer/transferprogress.h"

class RemoteLength;

class CLOUD_API DownloaderManager : public SliceCoordinator<SliceDownloadInfo> {
public:
    DownloaderManager(const QString& filePath, SliceDownloadQueue& queue, std::function<bool()> isStopRequested,
                      QObject* parent = nullptr);
    ~DownloaderManager() override;

    // Asked when an address has expired: gives new ones and 0, or a code to end with. May take its time.
    using RefreshUrl = std::function<qint64(QString& url, QString& cdnUrl)>;
    void setRefreshUrlCallback(RefreshUrl callback) { m_refreshUrlCallback = std::move(callback); }

    void onTerminated(int error);  // a slice has ended with this result: does the run go on?

private:
    int begin() override;
    int parallelLimit(int granted) override;
    Job makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) override;
    int checkFile(const SliceOutcome& outcome) override;
    void settle(SliceDownloadInfo& slice, const SliceOutcome& outcome) override;
    void sliceEnded(const SliceDownloadInfo&, int code) override { onTerminated(code); }
    int renewAddresses() override;
    void stopping(int code) override;
    int confirm() override;
    void end(int result) override;
    bool canLast() const override;
    int finishedPerCheckpoint() const override { return 3; }
    bool makeDurable() override;
    qint64 lastingBytes() const override { return sumSliceBytes(queue().slices); }
    void logPeak(int running, int allowed) const override;

    RefreshUrl m_refreshUrlCallback;
    QFile m_file;  // held open to know it again; the slices open it for themselves
    int m_mediaType = 0, m_busType = -1;
    const bool m_isOnSSD;  // fills the two above
    int m_hddConfiguredThreadCount = 2;
    int m_allowedParallel = 1;
    int m_networkErrorCount = 0;                         // since the addresses were last renewed
    const std::shared_ptr<RemoteLength> m_remoteLength;  // shared with the slices
    bool m_hasForeignBytes = false;
};
