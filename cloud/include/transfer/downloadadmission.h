#pragma once
// Decides whether another download to a hard disk may start now. Any thread may call these functions.
//
// At first, one file of at least limits::SmallestSlicedDownload may be downloaded. If the disk keeps up, a second and a
// third one may join it; if it is overloaded, only one may run. Smaller files can usually begin until four or five
// downloads run. The downloads to all hard disks are counted together. The user's own limit (transfer/downloadqueues.h)
// may be lower.
//
// Downloads to solid-state disks never wait here. Network disks and unknown disks are treated as hard disks.
#include <QSharedPointer>
#include <functional>
#include <memory>

#include "base/records/cloudfile.h"

enum class DownloadHddLimitReason : int {
    Probe = 0,
    Second = 1,
    Third = 2,
    DiskHigh = 3,
    WriterCritical = 4,
    FallbackPressure = 5,
};

struct DownloadHddActiveLimit {
    unsigned limit = 1;
    bool expanded = false;
    bool diskSampleValid = false;
    bool diskHighProtection = false;
    bool writerCritical = false;
    bool fallbackPressure = false;
    qint64 rampElapsedMs = 0;
    qint64 diskBusyHighMs = 0;
    DownloadHddLimitReason reason = DownloadHddLimitReason::Probe;
};

// The recent history of one physical disk.
struct DownloadHddDiskState {
    qint64 rampStartMs = 0;
    qint64 lastEvaluationMs = 0;
    qint64 lastSampleMs = 0;
    qint64 busyHighSinceMs = 0;
    qint64 protectionStartMs = 0;
    bool protectionActive = false;
    bool writerCriticalActive = false;
    bool hadDiskSample = false;
    bool lastHadDiskSample = false;
};

struct DownloadHddAdmission {
    bool defer = false;
    bool throttleAll = false;
    bool targetHdd = false;
    bool baseLimit = false;
    bool adaptiveExpanded = false;
    bool smallPolicy = false;
    bool diskControlEvaluated = false;
    bool diskControlValid = false;
    bool diskSustainedHigh = false;
    bool writerCritical = false;
    bool fallbackPressure = false;
    unsigned active = 0;
    unsigned limit = 0;
    int pressure = 0;
    int backlog = 0;
    int diskBusyPercent = -1;
    int diskNumber = -1;
    int diskQueueDepth = -1;
    qint64 activeWriteMs = 0;
    qint64 rampElapsedMs = 0;
    qint64 diskBusyHighMs = 0;
    DownloadHddLimitReason limitReason = DownloadHddLimitReason::Probe;
};

// Decides whether the download may start now, without waiting. If it may not, the result's `defer` is true.
// activeTotal: how many downloads to hard disks are running
// activeLimited: how many of them are larger than limits::LargestFreeFile
DownloadHddAdmission evaluateDownloadHddAdmission(const QSharedPointer<CloudFileBase>& task, unsigned activeLimited,
                                                  unsigned activeTotal);
DownloadHddActiveLimit adaptiveDownloadHddActiveLimit(int pressure, qint64 activeWriteMs, qint64 evaluationStart,
                                                      int diskBusyPercent, int diskNumber, unsigned baseLimit);
// Like adaptiveDownloadHddActiveLimit(), but the caller provides the disk's history and the time.
DownloadHddActiveLimit adaptDownloadHddLimit(DownloadHddDiskState& state, qint64 now, int pressure,
                                             qint64 activeWriteMs, qint64 evaluationStart, int diskBusyPercent,
                                             int diskNumber, unsigned baseLimit);
// Waits until the download may start. A download to a hard disk counts as running until the caller releases the
// returned object. Returns null if isUseless() becomes true first.
std::shared_ptr<void> waitDownloadCapacity(const QSharedPointer<CloudFileBase>& task,
                                           const std::function<bool()>& isUseless);
bool isDownloadTargetOnHdd(const QSharedPointer<CloudFileBase>& task);
void sampleDownloadDiskBusy(const QSharedPointer<CloudFileBase>& task, DownloadHddAdmission& decision);
const char* downloadHddLimitReasonName(DownloadHddLimitReason reason);
void resetDownloadHddDiskState(DownloadHddDiskState& state, qint64 now, bool hasSample);
