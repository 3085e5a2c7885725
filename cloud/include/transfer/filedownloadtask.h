#pragma once
// Downloads one slice: a job for a pool thread.
//
// Works on a copy of the record. What has reached the disk is told through the progress function, which may
// be called from the disk writer's thread, the end through the outcome.
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"
#include "transfer/sliceoutcome.h"

class CLOUD_API FileDownloadTask {
public:
    FileDownloadTask(const QString& filePath, const SliceDownloadInfo& slice, std::function<bool()> stopTest,
                     std::function<void(qint64)> progress);

    // See FileDownloader::setLengthTest().
    void setLengthTest(std::function<bool(qint64 length)> test) { lengthTest = std::move(test); }

    SliceOutcome run();  // blocks until the slice is on the disk or has failed

private:
    const QString filePath;
    const SliceDownloadInfo slice;
    const std::function<bool()> stopTest;
    const std::function<void(qint64)> progress;
    std::function<bool(qint64)> lengthTest;
};
