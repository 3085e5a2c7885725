#pragma once
// The states of a transfer task. docs/tasks.md tells how a task comes from one to the next.
//
// Uploads and downloads have separate numbers, so that a status also tells the direction. The numbers stand in the
// task table, and hosts use them: never change one. Pages get other numbers (facade/transferlists.h).
#include <QtGlobal>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

enum {
    STATUS_NONE = 0,  // in rows of older versions: waiting, or a stopped download of the mounted drive
    STATUS_UP_RUN = 1,
    STATUS_UP_PAUSE = 2,  // a file is paused if its error is 0, else it has failed
    STATUS_UP_WAIT = 3,
    STATUS_UP_FINISH = 4,
    STATUS_UP_STOP = 5,
    STATUS_DOWN_RUN = 6,
    STATUS_DOWN_PAUSE = 7,  // a file is paused if its error is 0, else it has failed
    STATUS_DOWN_WAIT = 8,
    STATUS_DOWN_FINISH = 9,
    STATUS_DOWN_STOP = 10,
    STATUS_UP_PAUSING = 15,  // paused as soon as its worker has let go
    STATUS_DOWN_PAUSING = 16,
    STATUS_UP_COMMIT = 17,  // all bytes are sent, but the service hasn't been told yet
};

// How far a task is (the record's status2). The status tells whether it waits, runs or is paused at this stage.
enum TaskStage {
    STAGE_NONE = 0,
    STAGE_BEGUN = 1,    // work has begun, or a failure was recorded
    STAGE_DATA = 2,     // an upload's bytes are being sent
    STAGE_PLACING = 3,  // a download's bytes are being received, or it is checked and moved to its place
    STAGE_DONE = 4,
    STAGE_RAPID = 5,   // the service had the content already
    STAGE_PARTLY = 6,  // of a folder: something in it has failed, or the folder was stopped in the middle
    STAGE_FAILED = 7,  // of a folder: no file in it has arrived, or the local folder couldn't be made
    STAGE_HASHING = 8,
};

// How far the scan of a folder task is (the record's scanFinished). The numbers stand in the task table.
enum {
    SCAN_DUE = 0,  // it hasn't begun or hasn't ended
    SCAN_COMPLETE = 1,
    SCAN_INCOMPLETE = 2,  // it has failed or was broken off
};

namespace cloudcore {
enum class Direction { Up, Down };
}

// A task whose row names no direction counts as an upload.
inline cloudcore::Direction directionOf(const CloudFileBase& task) {
    return task.operType == OperDownload ? cloudcore::Direction::Down : cloudcore::Direction::Up;
}

namespace task {

// The state that a status stands for. Uploads and downloads have the same states.
enum class State { Waiting, Running, Sent, Pausing, Held, Finished, Stopped };

CLOUD_API State state(int status);
CLOUD_API int status(State state, cloudcore::Direction direction);  // for a download, Sent counts as Running

inline bool isOver(State state) { return state == State::Finished || state == State::Stopped; }
inline bool isOver(int status) { return isOver(state(status)); }
// Also true for a task that has failed or is still pausing.
inline bool isPaused(int status) { return state(status) == State::Held || state(status) == State::Pausing; }

// Returns whether a file with this stage has been transferred. Its task isn't always finished:
//  - If the user clears a finished file from the list, it may become stopped, but keeps this stage.
//  - An upload that is requested again keeps this stage until its run has checked whether the file has changed.
inline bool hasArrived(int stage) { return stage == STAGE_DONE || stage == STAGE_RAPID; }

}  // namespace task
