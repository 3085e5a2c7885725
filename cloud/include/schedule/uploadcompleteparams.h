#pragma once
// An upload whose bytes have arrived and whose end the service isn't told yet. It carries the task's run, so that
// one that is dropped ends like any other. Never changed after it was made.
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
