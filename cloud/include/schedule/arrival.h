#pragma once
// A small download whose bytes have all arrived. It waits until the file is safe on the disk under its final name. The
// object keeps the task's run, which also ends if the object is dropped.
#include <QVector>
#include <functional>
#include <memory>
#include <vector>

#include "cache/taskrun.h"
#include "transfer/fileplace.h"

// Tells the host how downloads of one drive have ended.
using TellEnds = std::function<void(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code)>;

struct Arrival {
    // Must be the first member, so that it is destroyed after `run`. When it is gone, the classic façade may destroy
    // the store that the run uses.
    TellEnds tell;
    TaskRunPtr run;
    std::unique_ptr<DownloadInProgress> file;
    QString finalPath;
    FilePlace place{};  // set when the file has its final name
};
using ArrivalPtr = std::shared_ptr<Arrival>;
using Arrivals = std::vector<ArrivalPtr>;
