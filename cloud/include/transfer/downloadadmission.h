#pragma once
// Decides whether another download to a hard disk may start now. Any thread may call these functions.
//
// Files above limits::LargestSmallFile count as large. The largest ones, from limits::SmallestSlicedDownload on, may
// begin if no other large file is being downloaded. When the disk has kept up for some seconds, one other large file
// may be running, and later two. All smaller files can usually begin until four or five downloads run. The downloads to
// all hard disks are counted together. The general limit (DownloadQueues::globalLimit()) may be lower.
//
// Downloads to solid-state disks never wait here and aren't counted, nor are those of the mounted drive and the classic
// tree. Network disks and unknown disks are treated as hard disks.
#include <QSharedPointer>
#include <functional>
#include <memory>

#include "base/records/cloudfile.h"

// Why adaptiveDownloadHddActiveLimit() allows one, two or three downloads. The general limit may lower these numbers.
enum class DownloadHddLimitReason : int {
    Probe = 0,             // one: nobody knows yet whether the disk keeps up
    Second = 1,            // two: the disk has kept up for two seconds
    Third = 2,             // three: the disk has kept up for five seconds
    DiskHigh = 3,          // one: the disk was busy for too long, and hasn't calmed down yet
    WriterCritical = 4,    // one: writes to hard disks take very long
    FallbackPressure = 5,  // one: writes are slow, and the disk's load is unknown
};

struct DownloadHddActiveLimit {
    unsigned limit = 1;
    bool expanded = false;         // the limit is above 1
    bool diskSampleValid = false;  // the disk's load is known
    // The next three only repeat what `reason` says.
    bool diskHighProtection = false;
    bool writerCritical = false;
    bool fallbackPressure = false;
    qint64 rampElapsedMs = 0;   // for how long the disk has kept up
    qint64 diskBusyHighMs = 0;  // for how long the disk has had almost no pause
    DownloadHddLimitReason reason = DownloadHddLimitReason::Probe;
};

// The recent history of one physical disk. Times are in milliseconds since 1970; 0: none.
struct DownloadHddDiskState {
    qint64 rampStartMs = 0;       // when the disk last began to keep up
    qint64 lastEvaluationMs = 0;  // when the limit was last worked out
    qint64 lastSampleMs = 0;      // when the load was last measured for the limit
    qint64 busyHighSinceMs = 0;   // since when the disk has had almost no pause
    qint64 protectionStartMs = 0;
    bool protectionActive = false;      // the disk was busy for too long, and hasn't calmed down yet
    bool writerCriticalActive = false;  // the last reason was WriterCritical
    bool hadDiskSample = false;         // the load was known at least once
    bool lastHadDiskSample = false;     // the load was known at lastEvaluationMs
};

// Whether a download may start. Most members are for the log. For a solid-state disk, all keep these values.
struct DownloadHddAdmission {
    bool defer = false;             // the download has to wait
    bool throttleAll = false;       // the disk is overloaded, so `active` counts files of all sizes
    bool targetHdd = false;         // the disk isn't known to be solid-state
    bool baseLimit = false;         // `limit` is below the general limit
    bool adaptiveExpanded = false;  // see DownloadHddActiveLimit::expanded
    bool smallPolicy = false;       // the file is smaller than limits::SmallestSlicedDownload
    // True for larger files: adaptiveDownloadHddActiveLimit() was asked. The next four members come from its result.
    bool diskControlEvaluated = false;
    bool diskControlValid = false;
    bool diskSustainedHigh = false;
    bool writerCritical = false;
    bool fallbackPressure = false;
    unsigned active = 0;       // how many running downloads count for `limit`
    unsigned limit = 0;        // 0: only the general limit applies
    int pressure = 0;          // how slow the disk writer's writes are, 0 to 100 (SingleThreadFileTaskProcessor)
    int backlog = 0;           // how full the disk writer's queue is, 0 to 100
    int diskBusyPercent = -1;  // -1: unknown, also for the next two
    int diskNumber = -1;
    int diskQueueDepth = -1;   // how many requests the disk is working on
    qint64 activeWriteMs = 0;  // for how long the disk writer's current write has been running
    qint64 rampElapsedMs = 0;  // this and the next two come from DownloadHddActiveLimit
    qint64 diskBusyHighMs = 0;
    DownloadHddLimitReason limitReason = DownloadHddLimitReason::Probe;
};

// Decides whether the download may start now, without waiting. If it may not, the result's `defer` is true.
// activeTotal: how many downloads to hard disks are running
// activeLimited: how many of them are larger than limits::LargestSmallFile
DownloadHddAdmission evaluateDownloadHddAdmission(const QSharedPointer<CloudFileBase>& task, unsigned activeLimited,
                                                  unsigned activeTotal);
// Returns how many large downloads may run now, judged by this disk. diskBusyPercent is -1 if its load is unknown.
// evaluationStart: when the caller began to measure these values, in milliseconds since 1970. If that was more than two
// seconds after the last call for this disk, or more than five seconds ago, the disk's history begins anew.
// baseLimit: the general limit, which the result never exceeds
DownloadHddActiveLimit adaptiveDownloadHddActiveLimit(int pressure, qint64 activeWriteMs, qint64 evaluationStart,
                                                      int diskBusyPercent, int diskNumber, unsigned baseLimit);
// Like adaptiveDownloadHddActiveLimit(), but the caller provides the disk's history and the time.
DownloadHddActiveLimit adaptDownloadHddLimit(DownloadHddDiskState& state, qint64 now, int pressure,
                                             qint64 activeWriteMs, qint64 evaluationStart, int diskBusyPercent,
                                             int diskNumber, unsigned baseLimit);
// Waits until the target's hard disk has room for one more download. Downloads to other disks needn't wait, nor do
// files that the user wants to open. A download to a hard disk counts as running until the caller releases the returned
// object. Returns null if isUseless() becomes true first.
std::shared_ptr<void> waitDownloadCapacity(const QSharedPointer<CloudFileBase>& task,
                                           const std::function<bool()>& isUseless);
bool isDownloadTargetOnHdd(const QSharedPointer<CloudFileBase>& task);
void sampleDownloadDiskBusy(const QSharedPointer<CloudFileBase>& task, DownloadHddAdmission& decision);
const char* downloadHddLimitReasonName(DownloadHddLimitReason reason);
void resetDownloadHddDiskState(DownloadHddDiskState& state, qint64 now, bool hasSample);
