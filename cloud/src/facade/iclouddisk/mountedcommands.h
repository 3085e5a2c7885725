#pragma once
// The person's commands for tasks of the mounted drive, which he names by their rows. Each says whether there was anything to
// do. A folder means all that lies in it.
#include "cache/taskbook.h"

namespace mounted {

bool start(const QVector<int>& ids);
bool pause(const QVector<int>& ids);
bool stop(const QVector<int>& ids);  // for good; in the background its rows and partial files go

}  // namespace mounted
