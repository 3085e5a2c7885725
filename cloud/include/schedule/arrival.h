#pragma once
// A small download whose bytes have all arrived. Its file still has to be saved on the local disk and get its final
// name. This object keeps the task's run meanwhile.
#include <QVector>
#include <functional>
#include <memory>
#include <vector>

#include "cache/taskrun.h"
#include "transfer/fileplace.h"

// Tells the host how downloads of one drive have ended.
using TellEnds =
    std::function<void(const QVector<TaskRunPtr>& runs, const QVector<cloudcore::Ending>& endings, qint64 code)>;

struct Arrival {
    // Must be the first member, so that it is destroyed after `run`. When the classic façade is destroyed, it waits
    // until `tell` is gone. After that, the host may also destroy the task store, which the run needs.
    TellEnds tell;
    TaskRunPtr run;
    std::unique_ptr<DownloadInProgress> file;
    QString finalPath;
    FilePlace place{};  // set when the file has its final name
};
using ArrivalPtr = std::shared_ptr<Arrival>;
using Arrivals = std::vector<ArrivalPtr>;
