#pragma once
// The host hears how downloads of the disk's have ended. It may take its time, and wait for other downloads meanwhile.
#include "cache/taskrun.h"

void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
