#pragma once
// Several disk writers side by side, for a host whose downloads go to several hard disks. All writes to one file go
// through the same writer, so they keep their order. Any thread may call any member.
#include <memory>
#include <vector>

#include "base/api.h"
#include "transfer/singlethreadfiletaskprocessor.h"

class FileDownloader;

class CLOUD_API MultiThreadFileTaskProcessor {
public:
    explicit MultiThreadFileTaskProcessor(int writers);  // from 2 to 10 writers

    // Returns the writers that the whole process shares. The first call creates them.
    static std::shared_ptr<MultiThreadFileTaskProcessor> getInstance();

    // Queues a job, as SingleThreadFileTaskProcessor::push() does. The path of the download's file decides which writer
    // gets it.
    void push(QRunnable* task, FileDownloader* downloader);
    void stop();

private:
    SingleThreadFileTaskProcessor& workerOf(const FileDownloader& downloader) const;
    std::vector<std::shared_ptr<SingleThreadFileTaskProcessor>> m_workers;
};
