// Measures how evenly a list of transfers went, and writes that to the log at its end. This helps to choose the size
// and number of slices. Works only if the setting DEBUGSPEEDSTATISTICS is 1.
#include <QDateTime>
#include <numeric>

#include "base/log.h"
#include "base/settings.h"
#include "facade/iclouddiskbase.h"

namespace {

constexpr double MiB = 1024 * 1024;
constexpr qint64 NearlyNothing = 10240;  // bytes; a list with no more than this left counts as finished

// A copy of the finished list, so that write() can work after the lock is released and the members
// are cleared. firstBytes and lastBytes are the bytes already transferred at the two times, which
// are in milliseconds.
struct Series {
    QVector<double> speeds;  // MiB/s
    qint64 beginTime, firstBytes, endTime, lastBytes;
};

double varianceFrom(const QVector<double>& values, double middle) {
    const auto add = [middle](double sum, double value) { return sum + (value - middle) * (value - middle); };
    return std::accumulate(values.begin(), values.end(), 0.0, add) / values.size();
}

void write(const Series& series, bool isUpload) {
    if (series.endTime == series.beginTime) return;
    const double mean = std::accumulate(series.speeds.begin(), series.speeds.end(), 0.0) / series.speeds.size();
    // Also skips a list with a single sample: its variance is 0, and its endTime is still 0.
    if (varianceFrom(series.speeds, mean) == 0) return;
    // Bytes per millisecond divided by 1024: 10,485,760 bytes in 2000 ms give 5.12.
    const double average =
        double(series.lastBytes - series.firstBytes) / double(series.endTime - series.beginTime) / 1024.0;
    CLOUD_LOG_PLAIN(level::info) << "s_beginTimestamp: " << series.beginTime << "; f_pos: " << series.firstBytes;
    CLOUD_LOG_PLAIN(level::info) << "s_endTimestamp: " << series.endTime << "; l_pos: " << series.lastBytes;
    const QString direction = isUpload ? "UPLOAD" : "DOWNLOAD";
    const SettingsSingleton& settings = *SettingsSingleton::instance();
    const int threads = settings.getValue(direction + "SLICETHREAD").toInt();
    // The variance logged here is around the average by time, not around the mean of the samples;
    // "diff" shows how far these two are apart. A thread setting of 0 is shown as 3.
    CLOUD_LOG_BAR(level::info, "CLOUD", isUpload ? "Upload" : "Down")
        << "array size: " << series.speeds.size() << (isUpload ? "; average speed: " : "; array average speed: ")
        << average << "MB/s, Variance: " << varianceFrom(series.speeds, average)
        << "; diff: " << QString::number(std::abs(average - mean)) << "; mean: " << mean << " Config: " << direction
        << " SLICE SIZE: " << settings.getValue(direction + "SLICESIZE").toLongLong() / qint64(MiB) << "M; "
        << direction << " SLICE THREAD: " << (threads ? threads : 3);
}

}  // namespace

// Takes no lock itself: the caller must hold m_addDownloadLock.
void ICloudDiskBase::restartSpeedStatistic() {
    m_uploadSamples.clear();
    s_beginTimestamp = f_pos = s_endTimestamp = l_pos = 0;
    m_uploadSampleRestart = true;
}

void ICloudDiskBase::noteSpeed(bool isUpload, qint64 speed, qint64 remaining, qint64 total) {
    if (total <= 0 || SettingsSingleton::instance()->getValue("DEBUGSPEEDSTATISTICS", false, {}).toInt() != 1) return;
    const qint64 now = QDateTime::currentMSecsSinceEpoch();
    QMutexLocker lock(&m_addDownloadLock);
    if (m_uploadSampleRestart && remaining != total) {
        // Drops samples taken while nothing had been transferred yet. It also sets
        // m_uploadSampleRestart again, so the flag must be cleared after this call.
        restartSpeedStatistic();
        m_uploadSampleRestart = false;
        s_beginTimestamp = now;
        f_pos = total - remaining;
    } else if (remaining > 0) {
        // A sample with nothing remaining adds its speed but doesn't move the end.
        s_endTimestamp = now;
        l_pos = total - remaining;
    }
    m_uploadSamples.append(double(speed) / MiB);
    if (remaining > NearlyNothing) return;
    const Series series{m_uploadSamples, s_beginTimestamp, f_pos, s_endTimestamp, l_pos};
    restartSpeedStatistic();
    // Logging needs only the copy, so other transfers needn't wait for it.
    lock.unlock();
    write(series, isUpload);
}
