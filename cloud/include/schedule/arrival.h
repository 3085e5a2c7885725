#pragma once
// A download whose bytes have all arrived, but aren't safe on the disk yet. It carries the task's run, so that one
// that is dropped ends like any other.
#include <QVector>
#include <memory>
#include <vector>

#include "cache/taskrun.h"
#include "transfer/downloadinprogress.h"

// Tells the host how downloads of one drive have ended.
using TellEnds = void (*)(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);

struct Arrival {
    TaskRunPtr run;
    TellEnds tell;
    std::unique_ptr<DownloadInProgress> file;
    QString finalPath;
};
using ArrivalPtr = std::shared_ptr<Arrival>;
using Arrivals = std::vector<ArrivalPtr>;
