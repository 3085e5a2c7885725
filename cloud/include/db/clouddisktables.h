#pragma once
// The tables of CloudDiskDb. Constants, made on first use and never destroyed.
#include "base/records/sliceinfo.h"
#include "db/tasktable.h"

const TaskTable& downUpTasks();
const TaskTable& mountTasks();
const TaskTable& deletedTasks();  // each row a copy, with an id of its own
const Table<SliceDownloadInfo>& downloadSlices();
const Table<SliceUploadInfo>& uploadSlices();
