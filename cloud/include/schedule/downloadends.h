#pragma once
// Tells the host how downloads of the disk have ended. This may block, since a hook of the host may wait for other
// downloads.
#include "cache/taskrun.h"

void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
