#pragma once
// The host hears how files of the mounted drive have come down: one that its worker has seen through to the end, or many small
// ones together.
#include "cache/taskrun.h"

void tellMountedDownloads(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code);
