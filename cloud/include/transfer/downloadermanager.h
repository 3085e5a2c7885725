#pragma once
// DownloaderManager downloads a file in slices, several at a time, into a partial file.
//
// The caller first prepares the slices and the partial file (see downloadinprogress.h), then calls start(). After a
// success every byte is in the file. After any other result the slices' records tell which bytes are there, and the
// next run continues from them.
//
// The run fails if the partial file is deleted or replaced meanwhile, or if the server's answers tell a wrong length
// for the remote file (see remotelength.h). The records then count no byte as done, so that a later run can't mix two
// versions.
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

    // The callback is called when the addresses have expired. It sets new ones and returns 0, or returns the code that
    // ends the run. It may take long.
    using RefreshUrl = std::function<qint64(QString& url, QString& cdnUrl)>;
    void setRefreshUrlCallback(RefreshUrl callback) { m_refreshUrlCallback = std::move(callback); }

    void onTerminated(int error);  // decides whether the run goes on after a slice has ended with this result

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
    bool canBeResumed() const override;
    int finishedPerCheckpoint() const override { return 3; }
    bool makeDurable() override;
    qint64 lastingBytes() const override { return sumSliceBytes(queue().slices); }
    void logPeak(int running, int allowed) const override;

    RefreshUrl m_refreshUrlCallback;
    // Kept open to notice if another file takes its path. The slices open the file themselves.
    QFile m_file;
    int m_mediaType = 0, m_busType = -1;
    // Declared after m_mediaType and m_busType, because its initialiser sets them.
    const bool m_isOnSSD;
    int m_hddConfiguredThreadCount = 2;
    int m_allowedParallel = 1;
    int m_networkErrorCount = 0;                         // since the addresses were renewed
    const std::shared_ptr<RemoteLength> m_remoteLength;  // also used by the running slices
    bool m_hasForeignBytes = false;
};
