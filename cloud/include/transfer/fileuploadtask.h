#pragma once
// Uploads one part of a file: a job for a pool thread. Works on a copy of the record.
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"
#include "transfer/sliceoutcome.h"

class CLOUD_API FileUploadTask {
public:
    // The progress is that of the current attempt and falls back to 0 when one fails.
    FileUploadTask(const QString& filePath, const SliceUploadInfo& part, bool usePut,
                   std::function<bool()> stopTest, std::function<void(qint64)> progress);

    SliceOutcome run();  // blocks until the service has confirmed the part, or it has failed

private:
    const QString filePath;
    const SliceUploadInfo part;
    const bool usePut;
    const std::function<bool()> stopTest;
    const std::function<void(qint64)> progress;
};
