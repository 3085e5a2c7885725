/*
 * Adapts the number of running workers to the processor load. Once a second, a timer measures the
 * load and applies four rules: for uploads, downloads, other tasks and scans. Signals for added
 * work apply a single rule without waiting for the timer. Uploads and downloads get a new pool
 * limit, while the loops of the other two are paused or released.
 */
#include "schedule/consumermanager.h"

#include <QTimerEvent>
#include <algorithm>

#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

template class Singleton<ConsumerManager>;

namespace {

constexpr int TickMs = 1000;
constexpr size_t OtherTaskLoops = 10;

// Returns how many workers may run: one, and one more for each `share` percent of the processor that is idle. Above
// heavyLoad it's only one.
int workersFor(int load, int share, int most, int heavyLoad) {
    // With a share of 5, at most 10 workers and a heavy load of 90, a load of 75 gives 25 / 5 + 1
    // = 6, 90 gives 3, and 91 gives 1. A load of 10 would give 19 and is cut to 10.
    return load > heavyLoad ? 1 : std::clamp((100 - load) / share + 1, 1, most);
}

void release(const std::vector<TaskProcessThread*>& loops, int count) {
    // The first `count` loops run and the rest are paused. A count above the number of loops
    // releases them all.
    for (size_t i = 0; i < loops.size(); i++) loops[i]->setPaused(int(i) >= count);
}

}  // namespace

ConsumerManager::ConsumerManager() {
    // Gives the first measurement a starting point.
    readProcessorTimes(m_lastTimes);
    connect(this, &ConsumerManager::sigStartTimer, this, [this] {
        // A repeated signal replaces the timer, so there's never a second one ticking.
        if (m_timerId) killTimer(m_timerId);
        m_timerId = startTimer(TickMs);
    });
    connect(this, &ConsumerManager::sigAddUpload, this, [this] {
        // Many files may be added at once, so the rule is applied at the 1st, 61st, 121st signal
        // and so on. The timer covers those in between.
        if (m_uploadSignalCount++ % 60 == 0) applyUploadRule(processorLoad());
    });
    connect(this, &ConsumerManager::sigAddDownload, this, [this] {
        if (m_downloadSignalCount++ % 60 == 0) applyDownloadRule(processorLoad());
    });
    connect(this, &ConsumerManager::sigAddCreateCloudDir, this, [this] { applyOtherTaskRule(processorLoad()); });
    connect(this, &ConsumerManager::sigAddScan, this, [this] { applyScanRule(processorLoad()); });
}

ConsumerManager::~ConsumerManager() {
    if (m_timerId) killTimer(m_timerId);
}

void ConsumerManager::timerEvent(QTimerEvent* event) {
    if (event->timerId() != m_timerId) return QObject::timerEvent(event);
    const int load = processorLoad();  // call it only once here: it measures the load since its last call
    applyUploadRule(load);
    applyDownloadRule(load);
    applyOtherTaskRule(load);
    applyScanRule(load);
}

int ConsumerManager::processorLoad() {
    const ProcessorTimes before = m_lastTimes;
    // Each call moves the starting point of the next measurement. If the times can't be read, the
    // load counts as 0, as if the processor were idle.
    return readProcessorTimes(m_lastTimes) ? ::processorLoad(before, m_lastTimes) : 0;
}

void ConsumerManager::applyUploadRule(int load) {
    const int fixed = TransferFacade::current().uploadTaskLimit();
    // A limit other than 0 from the façade takes the place of the calculation, whatever the load
    // is.
    const int count = fixed ? fixed : workersFor(load, 5, 10, 90);
    TaskQueueManager* const queues = TaskQueueManager::instance();
    if (queues->uploadPoolSize(false) != count) queues->setUploadPoolLimit(false, count);
}

void ConsumerManager::applyDownloadRule(int load) {
    const int fixed = TransferFacade::current().downloadTaskLimit();
    const int count = fixed ? fixed : workersFor(load, 10, 5, 80);
    TaskQueueManager* const queues = TaskQueueManager::instance();
    if (queues->downloadPoolSize(false) != count) queues->setDownloadPoolLimit(false, count);
}

void ConsumerManager::applyOtherTaskRule(int load) {
    const std::vector<TaskProcessThread*> loops = TransferFacade::current().otherTaskLoops();
    if (loops.size() != OtherTaskLoops) return;  // without the façade there are no loops
    const int fixed = TransferFacade::current().uploadTaskLimit();
    // One loop more than the rule gives: a load of 60 gives 5, so 6 loops run. A fixed upload
    // limit applies to these loops too.
    release(loops, 1 + (fixed ? fixed : workersFor(load, 10, 10, 90)));
}

void ConsumerManager::applyScanRule(int load) {
    release(TransferFacade::current().scanLoops(), workersFor(load, 20, 5, 90));
}
