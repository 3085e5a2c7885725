#pragma once
// What remains of a folder transfer that a person has stopped: its task, with the bytes that came through and
// a result, so that the finished list can show it.
//
// Called after the book has stopped the tasks; their status is the book's.
#include "base/records/cloudfolder.h"
#include "cache/taskbook.h"

// An upload is smaller without the files that are stopped one by one.
void saveShrunkRoots(const TaskBook::Tasks& stoppedFiles);

// One write for all of them, at once.
void keepSnapshots(const TaskBook::Tasks& stoppedFolders);
