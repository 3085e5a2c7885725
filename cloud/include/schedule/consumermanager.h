#pragma once
// Sets once a second how many of the disk's large files are transferred at the same time, and how many folders are made
// and scanned: the less the processor has to do, the more. The user can fix the numbers for uploads and downloads.
//
// The object lives on a QThread of its own, which the façade starts. Any thread may emit the signals.
#include <QObject>

#include "base/api.h"
#include "core/singleton.h"
#include "platform/machine.h"

class CLOUD_API ConsumerManager : public QObject, public Singleton<ConsumerManager> {
    Q_OBJECT
    friend class Singleton<ConsumerManager>;

Q_SIGNALS:
    void sigStartTimer();
    void sigAddUpload();
    void sigAddDownload();
    void sigAddCreateCloudDir();
    void sigAddScan();

protected:
    ConsumerManager();
    virtual ~ConsumerManager();
    void timerEvent(QTimerEvent* event) override;

private:
    int processorLoad();  // in percent, since the last call
    void applyUploadRule(int load);
    void applyDownloadRule(int load);
    void applyOtherTaskRule(int load);
    void applyScanRule(int load);

    int m_timerId = 0;
    int m_uploadSignalCount = 0;
    int m_downloadSignalCount = 0;
    ProcessorTimes m_lastTimes;
};
extern template class Singleton<ConsumerManager>;
