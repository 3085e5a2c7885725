#pragma once
// The tables of CloudDiskDb and CloudDiskPDSDb. Constants, made on first use and never destroyed.
#include "base/records/changeskininfo.h"
#include "base/records/historyvideolist.h"
#include "base/records/sliceinfo.h"
#include "db/tasktable.h"

const TaskTable& downUpTasks();
const TaskTable& mountTasks();
const TaskTable& deletedTasks();  // each row a copy, with an id of its own
const Table<SliceDownloadInfo>& downloadSlices();
const Table<SliceUploadInfo>& uploadSlices();
const Table<ChangeSkinInfo>& skins();
const Table<HistoryVideoList>& playHistory();  // in both stores

const TaskTable& pdsTasks();  // of CloudDiskPDSDb, with the name of downUpTasks()
