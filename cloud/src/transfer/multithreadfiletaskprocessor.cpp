/*
 * Spreads file tasks over a fixed set of workers. The path of the download's file picks the
 * worker, so tasks for the same path meet at the same one. getInstance() shares one set in the
 * whole process, and the end of the process stops it.
 */
#include "transfer/multithreadfiletaskprocessor.h"

#include <numeric>

#include "base/async/processend.h"
#include "transfer/filedownloader.h"

constexpr int processWriters = 5;
constexpr int fewestWriters = 2, mostWriters = 10;
constexpr int buffersInAll = 512;

MultiThreadFileTaskProcessor::MultiThreadFileTaskProcessor(int writers) {
    const int count = qBound(fewestWriters, writers, mostWriters);
    // The workers divide the buffers, rounded down: five get 102 each, ten get 51.
    for (int i = 0; i < count; ++i)
        m_workers.push_back(std::make_shared<SingleThreadFileTaskProcessor>(unsigned(buffersInAll / count)));
}

std::shared_ptr<MultiThreadFileTaskProcessor> MultiThreadFileTaskProcessor::getInstance() {
    // Never destroyed, because downloads may still be ending when the process exits.
    static const auto* const instance = [] {
        auto* made = new auto(std::make_shared<MultiThreadFileTaskProcessor>(processWriters));
        ProcessEnd::atEnd(ProcessEnd::FinishWrites, [writers = *made] { writers->stop(); });
        return made;
    }();
    return *instance;
}

// Adds up the path's UTF-8 bytes. With five workers, a sum of 1003 gives index 3, each time this
// path comes.
SingleThreadFileTaskProcessor& MultiThreadFileTaskProcessor::workerOf(const FileDownloader& downloader) const {
    const QByteArray path = downloader.getFilePath().toUtf8();
    const unsigned sum = std::accumulate(path.begin(), path.end(), 0u);
    return *m_workers[sum % m_workers.size()];
}

void MultiThreadFileTaskProcessor::push(QRunnable* task, FileDownloader* downloader) {
    workerOf(*downloader).push(task);
}

void MultiThreadFileTaskProcessor::stop() {
    for (const auto& worker : m_workers) worker->stop();
}
