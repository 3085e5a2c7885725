#pragma once
// Tells the host how downloads of the disk have ended. This can take long: a hook of the host may even wait for other
// downloads.
#include "cache/taskrun.h"

void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
