#pragma once
// Several disk writers side by side, for a host whose downloads go to several hard disks. All writes of a
// file go through the same one, in their order. Any thread may call anything.
#include <memory>
#include <vector>

#include "base/api.h"
#include "transfer/singlethreadfiletaskprocessor.h"

class FileDownloader;

class CLOUD_API MultiThreadFileTaskProcessor {
public:
    explicit MultiThreadFileTaskProcessor(int writers);  // 2 to 10

    // The process's own, made by the first call.
    static std::shared_ptr<MultiThreadFileTaskProcessor> getInstance();

    // As the single writer's; the download decides which of them it is.
    void push(QRunnable* task, FileDownloader* downloader);
    void stop();

private:
    SingleThreadFileTaskProcessor& workerOf(const FileDownloader& downloader) const;
    std::vector<std::shared_ptr<SingleThreadFileTaskProcessor>> workers;
};
