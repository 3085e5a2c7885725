#pragma once
// The end of downloads: their rows are written together, then the host hears of them. It may take its time, and wait
// for other downloads meanwhile.
#include "cache/taskrun.h"

QVector<Ending> endDownloads(const QVector<TaskRunPtr>& runs, qint64 code);
void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
