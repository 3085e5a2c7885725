#pragma once
// An upload whose bytes are all at the service, but the service still has to be told that the file is complete. The
// object keeps the task's run, which also ends if the object is dropped. Its members never change.
#include <QMap>
#include <QSharedPointer>
#include <memory>
#include <vector>

#include "base/api.h"
#include "cache/taskrun.h"
#include "net/pds/cloudnetpdsbase.h"

struct CLOUD_API UploadCompleteParams {
    QSharedPointer<CloudFileBase> task;
    QSharedPointer<CloudNetPDSBase> net;
    CloudNetUploadPDSResponse response;
    QMap<QString, QString> params;
    TaskRunPtr run;
};
using UploadCompletePtr = std::shared_ptr<UploadCompleteParams>;
using UploadCompleteBatch = std::shared_ptr<std::vector<UploadCompletePtr>>;
