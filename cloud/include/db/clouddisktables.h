#pragma once
// The tables of CloudDiskDb and CloudDiskPDSDb. They are constants, made on first use and never destroyed.
#include "base/records/changeskininfo.h"
#include "base/records/historyvideolist.h"
#include "base/records/sliceinfo.h"
#include "db/tasktable.h"

const TaskTable& downUpTasks();
const TaskTable& mountTasks();
const TaskTable& deletedTasks();  // copies of deleted tasks; each copy has a new row id
const Table<SliceDownloadInfo>& downloadSlices();
const Table<SliceUploadInfo>& uploadSlices();
const Table<ChangeSkinInfo>& skins();
const Table<HistoryVideoList>& playHistory();  // in CloudDiskDb and in CloudDiskPDSDb

const TaskTable& pdsTasks();  // in CloudDiskPDSDb, where this table is called DownUpTasks, too
