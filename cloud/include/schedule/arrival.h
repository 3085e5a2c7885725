#pragma once
// A download whose bytes have all arrived, but aren't safe on the disk yet. It carries the task's run, so that one
// that is dropped ends like any other.
#include <memory>
#include <vector>

#include "cache/taskrun.h"
#include "transfer/downloadinprogress.h"

struct Arrival {
    TaskRunPtr run;
    std::unique_ptr<DownloadInProgress> file;
    QString finalPath;
};
using ArrivalPtr = std::shared_ptr<Arrival>;
using Arrivals = std::vector<ArrivalPtr>;
