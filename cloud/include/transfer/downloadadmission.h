#pragma once
// Whether another download may start, when its target lies on a hard disk.
//
// A hard disk that is busy gets one download at a time and, as long as it keeps up, a second and a third. Solid-state
// disks are never held back. How many may run comes through transfer/downloadqueues.h. Any thread.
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

// What is remembered of one physical disk.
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

// The two counts are the downloads that have been admitted to hard disks and still run.
DownloadHddAdmission evaluateDownloadHddAdmission(const QSharedPointer<CloudFileBase>& task, unsigned activeLimited,
                                                  unsigned activeTotal);
DownloadHddActiveLimit adaptiveDownloadHddActiveLimit(int pressure, qint64 activeWriteMs, qint64 evaluationStart,
                                                      int diskBusyPercent, int diskNumber, unsigned baseLimit);
// The same at a given time, for one disk.
DownloadHddActiveLimit adaptDownloadHddLimit(DownloadHddDiskState& state, qint64 now, int pressure,
                                             qint64 activeWriteMs, qint64 evaluationStart, int diskBusyPercent,
                                             int diskNumber, unsigned baseLimit);
// Blocks until the download may start, and gives it room as long as it keeps that. Null: it has become useless before.
std::shared_ptr<void> waitDownloadCapacity(const QSharedPointer<CloudFileBase>& task,
                                           const std::function<bool()>& isUseless);
bool isDownloadTargetOnHdd(const QSharedPointer<CloudFileBase>& task);
void sampleDownloadDiskBusy(const QSharedPointer<CloudFileBase>& task, DownloadHddAdmission& decision);
const char* downloadHddLimitReasonName(DownloadHddLimitReason reason);
void resetDownloadHddDiskState(DownloadHddDiskState& state, qint64 now, bool hasSample);
