#pragma once
// A download whose bytes have all arrived, but aren't safe on the disk yet. It carries the task's run, so that one
// that is dropped ends like any other.
#include <QVector>
#include <functional>
#include <memory>
#include <vector>

#include "cache/taskrun.h"
#include "transfer/fileplace.h"

// Tells the host how downloads of one drive have ended.
using TellEnds = std::function<void(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code)>;

struct Arrival {
    TellEnds tell;  // goes after the run: whoever has made it may wait for that, and destroy the run's store
    TaskRunPtr run;
    std::unique_ptr<DownloadInProgress> file;
    QString finalPath;
    FilePlace place{};  // where it stands, in the end
};
using ArrivalPtr = std::shared_ptr<Arrival>;
using Arrivals = std::vector<ArrivalPtr>;
