#pragma once
// Tells the host how downloads of the disk have ended. The caller holds no lock, because the host's hooks may wait for
// other downloads.
#include "cache/taskrun.h"

void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<cloudcore::Ending>& endings, qint64 code);
