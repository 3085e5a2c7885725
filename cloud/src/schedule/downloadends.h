#pragma once
// The end of downloads: their rows are written together, then the host hears of them.
#include "cache/taskrun.h"

QVector<Ending> endDownloads(const QVector<TaskRunPtr>& runs, qint64 code);
