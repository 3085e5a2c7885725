#pragma once
// Tells the host how downloads of the mounted drive have ended: a single one, or many small ones together.
#include "cache/taskrun.h"

void tellMountedDownloads(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
