#pragma once
// Sets the number of workers by the processor's load, once a second, unless the user has fixed it.
//
// Lives on a QThread of its own, which the façade owns; the signals may be emitted from any thread.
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
    int processorLoad();  // percent since it was asked last
    void applyUploadRule(int load);
    void applyDownloadRule(int load);
    void applyOtherTaskRule(int load);
    void applyScanRule(int load);

    int m_timerId = 0;
    int m_uploadSignalCount = 0;
    int m_downloadSignalCount = 0;
    ProcessorTimes m_lastTimes;
};
