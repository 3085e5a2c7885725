#pragma once
// The user's commands for tasks of the mounted drive, which are named by the ids of their rows. A folder stands for
// everything in it. Each function returns whether there was anything to do.
#include "cache/taskbook.h"

namespace mounted {

bool start(const QVector<int>& ids);
bool pause(const QVector<int>& ids);
bool stop(const QVector<int>& ids);  // for good; rows and partial files are deleted in the background

}  // namespace mounted
