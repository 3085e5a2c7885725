/*
 * Decides whether a download to a hard disk may start, and makes the calling thread wait until it
 * may. waitDownloadCapacity() reads the counts of running downloads, has them judged together with
 * the writer's pressure and the disk's load, and takes a place only if the counts are still the
 * same. For files that aren't tiny, the limit climbs from 1 to at most 3 while the disk copes, and
 * drops to 1 when it doesn't. This ramp is kept per disk number and shared by the threads under a
 * mutex, while the counts have a lock of their own.
 */
#include "transfer/downloadadmission.h"

#include <QDateTime>
#include <QMap>
#include <QMutex>

#include "base/async/guarded.h"
#include "base/files/disks.h"
#include "base/limits.h"
#include "base/log.h"
#include "platform/lasting.h"
#include "transfer/downloadqueues.h"
#include "transfer/singlethreadfiletaskprocessor.h"

namespace {

using Reason = DownloadHddLimitReason;
using FilePtr = QSharedPointer<CloudFileBase>;

constexpr int HighPressure = 80, CriticalPressure = 100;
// Protection starts at 90 percent and ends below 71. Values in between leave it as it is, so a
// load that swings around one threshold doesn't switch it on and off.
constexpr int BusyDisk = 90, CalmDisk = 71;
constexpr qint64 CriticalWriteMs = 1500;
constexpr qint64 LongestProtectionMs = 30000;
constexpr std::chrono::milliseconds LongestWait{500};  // the disk is checked again after this time at the latest

qint64 nowMs() { return QDateTime::currentMSecsSinceEpoch(); }
bool isLimited(const FilePtr& task) { return task && task->size > limits::LargestSmallFile; }
// A null task, or one that isn't a CloudFile, fails the cast and so isn't urgent.
bool isToOpen(const FilePtr& task) {
    const auto file = task.dynamicCast<CloudFile>();
    return file && file->openMode != 0;
}
// Never 0, so the limits that are derived from it with qMin() are at least 1, too.
unsigned baseLimit() { return qMax(1u, DownloadQueues::current().globalLimit()); }

// Ends protection and lets the limit climb from 1 again. The busy span isn't cleared here; the
// callers do that themselves.
void restartRamp(DownloadHddDiskState& state, qint64 now) {
    state.protectionActive = false;
    state.protectionStartMs = 0;
    state.rampStartMs = now;
}

// Returns true if the disk has been busy for so long that the limit of downloads has to be 1.
bool isProtected(DownloadHddDiskState& state, qint64 now, int busy, int diskNumber, qint64& busyHighMs) {
    // One sample below BusyDisk ends the busy span, so protection needs high samples without a
    // break.
    if (busy < BusyDisk) {
        state.busyHighSinceMs = 0;
        if (state.protectionActive && busy < CalmDisk) restartRamp(state, now);
        return state.protectionActive;
    }
    // The span counts from the previous sample, or from the start of the ramp if there is none. If
    // that sample came at 10000 and the first high one at 10500, busyHighMs is 500 at once, and a
    // high sample at 12000 starts protection.
    if (state.busyHighSinceMs == 0) state.busyHighSinceMs = state.lastSampleMs ? state.lastSampleMs : state.rampStartMs;
    busyHighMs = qMax<qint64>(0, now - state.busyHighSinceMs);
    if (busyHighMs >= 2000 && !state.protectionActive) {
        state.protectionActive = true;
        state.protectionStartMs = now;
    }
    // Other programs may keep the disk busy without end, and the limit would stay at 1. So
    // protection ends after 30 seconds even if the disk is still busy. It can return once the
    // samples have been high for another 2000 ms.
    if (state.protectionActive && now - state.protectionStartMs >= LongestProtectionMs) {
        CLOUD_LOG_PLAIN(level::warning)
            << "adaptiveDownloadHddActiveLimit force release download hdd disk-high protection after "
               "timeout|diskNumber="
            << diskNumber << "|diskBusyPercent=" << busy << "|protectionElapsedMs=" << now - state.protectionStartMs
            << "|reason=disk-high-timeout";
        state.busyHighSinceMs = 0;
        restartRamp(state, now);
    }
    return state.protectionActive;
}

QString describe(const DownloadHddAdmission& a) {
    // A negative percentage means that there is no sample. If the queue depth is known all the
    // same, the log calls the sample warming.
    const bool hasSample = a.diskBusyPercent >= 0;
    QString text;
    const auto add = [&text](const QString& field, const auto& value) {
        text += QString("|%1=%2").arg(field).arg(value);
    };
    add("hddPressure", a.pressure);
    add("hddBacklog", a.backlog);
    add("diskBusyPercent", a.diskBusyPercent);
    add("diskNumber", a.diskNumber);
    add("diskQueueDepth", a.diskQueueDepth);
    add("diskSampleValid", hasSample);
    add("diskSampleWarming", !hasSample && a.diskQueueDepth >= 0);
    add("diskControlEvaluated", a.diskControlEvaluated);
    add("diskControlValid", a.diskControlValid);
    add("diskBusyHighMs", a.diskBusyHighMs);
    add("diskSustainedHigh", a.diskSustainedHigh);
    add("writerCritical", a.writerCritical);
    add("fallbackPressure", a.fallbackPressure);
    add("hddActiveWriteMs", a.activeWriteMs);
    add("hddTarget", a.targetHdd);
    add("hddBaseLimit", a.baseLimit);
    add("hddAdaptiveExpanded", a.adaptiveExpanded);
    add("hddSmallPolicy", a.smallPolicy);
    add("hddRampElapsedMs", a.rampElapsedMs);
    add("hddLimitReason", downloadHddLimitReasonName(a.limitReason));
    add("hddActive", a.active);
    add("hddLimit", a.limit);
    add("hddThrottleAll", a.throttleAll);
    return text;
}

}  // namespace

const char* downloadHddLimitReasonName(DownloadHddLimitReason reason) {
    switch (reason) {
        case Reason::Second: return "second";
        case Reason::Third: return "third";
        case Reason::DiskHigh: return "disk-high";
        case Reason::WriterCritical: return "writer-critical";
        case Reason::FallbackPressure: return "fallback-pressure";
        // Probe shares the last return with values outside the enum. Without a default case,
        // compilers can warn when a new reason isn't handled.
        case Reason::Probe: break;
    }
    return "probe";
}

// Forgets the ramp, protection and the busy span, but not that this disk has given a sample at
// some time. adaptDownloadHddLimit() needs that to notice when samples stop or come back.
void resetDownloadHddDiskState(DownloadHddDiskState& state, qint64 now, bool hasSample) {
    const bool hadSample = state.hadDiskSample || hasSample;
    state = {};
    state.hadDiskSample = hadSample;
    state.lastHadDiskSample = hasSample;
    state.rampStartMs = state.lastEvaluationMs = now;
}

DownloadHddActiveLimit adaptiveDownloadHddActiveLimit(int pressure, qint64 activeWriteMs, qint64 evaluationStart,
                                                      int diskBusyPercent, int diskNumber, unsigned baseLimit) {
    static QBasicMutex mutex;  // guards `states`
    // The map is never deleted, so threads that still run while static objects are destroyed can
    // go on using it.
    static auto& states = *new QMap<int, DownloadHddDiskState>;
    const qint64 now = nowMs();
    QMutexLocker lock(&mutex);
    // Negative disk numbers share the entry -1, so disks that can't be told apart are judged as
    // one. The lock is held during the whole call, because the state is read and changed in
    // several steps.
    return adaptDownloadHddLimit(states[qMax(diskNumber, -1)], now, pressure, activeWriteMs, evaluationStart,
                                 diskBusyPercent, diskNumber, baseLimit);
}

// Checks in this order: outdated state, critical writer, busy disk, pressure without a sample, and
// last the ramp. The first trouble found gives the limit 1. A ramp that began at 10000 gives 1 at
// first, 2 from 12000 and 3 from 15000, but not more than baseLimit.
DownloadHddActiveLimit adaptDownloadHddLimit(DownloadHddDiskState& state, qint64 now, int pressure,
                                             qint64 activeWriteMs, qint64 evaluationStart, int diskBusyPercent,
                                             int diskNumber, unsigned baseLimit) {
    DownloadHddActiveLimit result;
    const bool hasSample = diskBusyPercent >= 0;
    // Returns a copy of `result`, so the other fields have to be set before the call.
    const auto limitTo = [&result](unsigned limit, Reason reason) {
        result.limit = limit;
        result.reason = reason;
        result.expanded = limit >= 2;
        return result;
    };

    const qint64 last = state.lastEvaluationMs;
    // The gap since the last evaluation ends at evaluationStart, not at now, so that a slow disk
    // query doesn't look like a pause. With last = 10000, evaluationStart = 10400 and now = 13000,
    // the gap is 400 and the state is kept. A waiting download evaluates about every 500 ms, which
    // keeps the ramp alive. The last test catches a clock that was set back.
    const bool isOld = last <= 0 || evaluationStart - last > 2000 || now - evaluationStart > 5000 || now < last;
    if (isOld || (state.hadDiskSample && hasSample != state.lastHadDiskSample))
        resetDownloadHddDiskState(state, now, hasSample);
    state.lastEvaluationMs = now;
    state.lastHadDiskSample = hasSample;
    state.hadDiskSample = state.hadDiskSample || hasSample;
    result.diskSampleValid = hasSample;

    if (pressure >= CriticalPressure || activeWriteMs >= CriticalWriteMs) {
        state.writerCriticalActive = true;
        state.rampStartMs = 0;
        result.writerCritical = true;
        return limitTo(1, Reason::WriterCritical);
    }
    // The first evaluation after a critical phase begins a new ramp. No samples were noted during
    // that phase, so the old lastSampleMs would make the busy span far too long.
    if (state.writerCriticalActive) {
        state.writerCriticalActive = false;
        state.busyHighSinceMs = state.lastSampleMs = 0;
        restartRamp(state, now);
    }
    if (hasSample) {
        result.diskHighProtection = isProtected(state, now, diskBusyPercent, diskNumber, result.diskBusyHighMs);
        // Set only after isProtected(), which needs the time of the previous sample.
        state.lastSampleMs = now;
        if (result.diskHighProtection) return limitTo(1, Reason::DiskHigh);
    } else {
        // Without a sample the disk's load is unknown, so protection ends and the writer's
        // pressure decides instead. While that is high, each evaluation moves the start of the
        // ramp, and the limit begins to climb only after the pressure has dropped.
        state.busyHighSinceMs = state.lastSampleMs = state.protectionStartMs = 0;
        state.protectionActive = false;
        if (pressure >= HighPressure) {
            state.rampStartMs = now;
            result.fallbackPressure = true;
            return limitTo(1, Reason::FallbackPressure);
        }
    }
    if (state.rampStartMs <= 0) state.rampStartMs = now;
    result.rampElapsedMs = qMax<qint64>(0, now - state.rampStartMs);
    if (result.rampElapsedMs >= 5000) return limitTo(qMin(baseLimit, 3u), Reason::Third);
    if (result.rampElapsedMs >= 2000) return limitTo(qMin(baseLimit, 2u), Reason::Second);
    return limitTo(1, Reason::Probe);
}

// A null task or an empty path counts as not on a hard disk, and so isn't held back here.
bool isDownloadTargetOnHdd(const FilePtr& task) {
    if (!task) return false;
    // Asks for the folder, not for the file: the folder usually exists already, which makes the answer faster.
    const QString path = task->getlocalPath();
    return !path.isEmpty() && !IsPathOnSSD(path.left(path.lastIndexOf('/')).toStdString(), nullptr, nullptr);
}

void sampleDownloadDiskBusy(const FilePtr& task, DownloadHddAdmission& decision) {
    const QString path = task ? task->getlocalPath() : QString();
    if (!path.isEmpty())
        decision.diskBusyPercent =
            GetPathDiskBusyPercent(path.toStdString(), &decision.diskNumber, &decision.diskQueueDepth);
}

// Here, "large" files are those above limits::LargestSmallFile. A large file may always start if no other large file is
// being downloaded, and a small one if no other small one is. Otherwise small files could wait for large ones, or the
// reverse.
DownloadHddAdmission evaluateDownloadHddAdmission(const FilePtr& task, unsigned activeLimited, unsigned activeTotal) {
    DownloadHddAdmission result;
    // Taken before the disk is queried, so that adaptDownloadHddLimit() can tell how long the
    // queries took.
    const qint64 start = nowMs();
    result.targetHdd = isDownloadTargetOnHdd(task);
    // From here on `task` isn't null, because isDownloadTargetOnHdd() returns false for null.
    if (!result.targetHdd) return result;
    result.pressure = SingleThreadFileTaskProcessor::hddWritePressurePercent();
    result.backlog = SingleThreadFileTaskProcessor::hddWriteBacklogPercent();
    result.activeWriteMs = SingleThreadFileTaskProcessor::hddWriteActiveBatchElapsedMs();
    const unsigned base = baseLimit(), ofItsSize = isLimited(task) ? activeLimited : activeTotal - activeLimited;

    // Tiny files get a fixed limit and don't touch the ramp. All running downloads count towards
    // it. With 4 running and a limit of 4, the file waits, unless none of the 4 is in its own size
    // class.
    if (task->size < limits::SmallestSlicedDownload) {
        const bool isStrained = result.pressure >= 50 || result.backlog >= 50 || result.activeWriteMs >= 250;
        result.smallPolicy = true;
        result.limit = qMin(base, isStrained ? 4u : 5u);
        result.baseLimit = result.limit < base;
        result.active = activeTotal;
        result.defer = result.active >= result.limit && ofItsSize > 0;
        return result;
    }

    sampleDownloadDiskBusy(task, result);
    result.diskControlEvaluated = true;
    const DownloadHddActiveLimit adaptive = adaptiveDownloadHddActiveLimit(
        result.pressure, result.activeWriteMs, start, result.diskBusyPercent, result.diskNumber, base);
    result.adaptiveExpanded = adaptive.expanded;
    result.diskControlValid = adaptive.diskSampleValid;
    result.diskSustainedHigh = adaptive.diskHighProtection;
    result.writerCritical = adaptive.writerCritical;
    result.fallbackPressure = adaptive.fallbackPressure;
    result.rampElapsedMs = adaptive.rampElapsedMs;
    result.diskBusyHighMs = adaptive.diskBusyHighMs;
    result.limitReason = adaptive.reason;

    result.baseLimit = adaptive.limit < base;
    result.throttleAll = adaptive.diskHighProtection || adaptive.writerCritical || adaptive.fallbackPressure;
    // If the disk isn't overloaded and takes as many downloads as the general limit allows, this one may start: the
    // queue already keeps to that limit.
    if (!result.throttleAll && !result.baseLimit) return result;
    result.limit = adaptive.limit;
    // An overloaded disk counts every running download, otherwise only the large ones count. With
    // one large and three small ones running and a limit of 2, another large file waits only if
    // the disk is overloaded.
    result.active = result.throttleAll ? activeTotal : activeLimited;
    result.defer = result.active >= result.limit && ofItsSize > 0;
    return result;
}

namespace {

// Counts the running downloads to hard disks. `limited` counts those above limits::LargestSmallFile.
struct Active {
    unsigned limited = 0, total = 0;
    bool operator==(const Active& other) const { return limited == other.limited && total == other.total; }
};
Guarded<Active>& active() { return lasting<active>(); }

// Counts one more running download until the returned object is released. Returns null if the counts have changed since
// the caller read them.
std::shared_ptr<void> takeRoom(const Active& counted, bool isLimited) {
    {
        // Comparing and counting happen under one lock. If two threads have decided on the same
        // counts, the second finds them changed and has to decide again.
        const auto all = active().hold();
        if (!(all.value == counted)) return {};
        all->total++;
        all->limited += isLimited;
    }
    const auto giveBack = [isLimited](void*) {
        {
            const auto all = active().hold();
            all->total--;
            all->limited -= isLimited;
        }
        // Rung after the lock is released, because a thread that wakes up reads the counts under
        // the same lock.
        DownloadQueues::current().bell().ring();
    };
    // The lock must be free here: if there is no memory for the pointer, giveBack() is called at once and takes the
    // lock.
    return {&active(), giveBack};
}

}  // namespace

// Blocks until the download may start. The caller has to keep the returned object while the
// download runs, since its release gives the place back. Null means that isUseless() became true
// first.
std::shared_ptr<void> waitDownloadCapacity(const FilePtr& task, const std::function<bool()>& isUseless) {
    for (bool isFirst = true; !isUseless(); isFirst = false) {
        const Active counted = active().get();
        DownloadHddAdmission decision = evaluateDownloadHddAdmission(task, counted.limited, counted.total);
        // Counts nothing, but mustn't be null, which would tell the caller to give up.
        if (!decision.targetHdd) return std::make_shared<char>();
        // A file that the user wants to open begins at once. Otherwise other downloads could overtake it again and again:
        // a thread that has just ended one often takes the free room before a waiting thread wakes up.
        if (!decision.defer || isToOpen(task)) {
            if (!isFirst && decision.diskControlEvaluated && decision.adaptiveExpanded)
                CLOUD_LOG_PLAIN(level::info)
                    << "TaskProcessThread::downHandle release download by hdd ramp" << describe(decision);
            if (std::shared_ptr<void> room = takeRoom(counted, isLimited(task))) return room;
            // The counts have changed since they were read, so the decision is made again at once,
            // without waiting.
            continue;
        }
        // Only for the log: tiny files are judged without a disk sample, and this doesn't alter
        // the decision.
        if (!decision.diskControlEvaluated) sampleDownloadDiskBusy(task, decision);
        if (isFirst)
            CLOUD_LOG_PLAIN(level::info) << "TaskProcessThread::downHandle wait download global capacity|limit="
                                         << baseLimit() << "|limitedRunning=" << counted.limited
                                         << "|totalRunning=" << counted.total << describe(decision);
        // Compares with the counts that the decision was based on, so a download that ended before
        // the wait began is noticed, too.
        const auto hasMoved = [&] { return isUseless() || !(active().get() == counted); };
        // Pressure and the ramp change without a ring of the bell, hence the time limit.
        DownloadQueues::current().bell().await(hasMoved, LongestWait);
    }
    return {};
}
