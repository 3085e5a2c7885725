#pragma once
// The states of a transfer task, and how they are grouped.
//
// Uploads and downloads use separate numbers, so that status alone tells direction and state. The numbers stand
// in the task table and go to the host's pages: never change one.
#include <QtGlobal>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

enum TaskStatus {
    STATUS_NONE = 0,  // of old rows; counts as waiting
    STATUS_UP_RUN = 1,
    STATUS_UP_PAUSE = 2,  // held: by a person when error is 0, else failed
    STATUS_UP_WAIT = 3,
    STATUS_UP_FINISH = 4,
    STATUS_UP_STOP = 5,
    STATUS_DOWN_RUN = 6,
    STATUS_DOWN_PAUSE = 7,  // as 2
    STATUS_DOWN_WAIT = 8,
    STATUS_DOWN_FINISH = 9,
    STATUS_DOWN_STOP = 10,
    STATUS_UP_PAUSING = 15,  // held as soon as its transfer has let go
    STATUS_DOWN_PAUSING = 16,
    STATUS_UP_COMMIT = 17,  // all bytes are sent, the service hasn't been told yet
};

// A sub-state, read together with the status.
enum TaskStage {
    STAGE_NONE = 0,
    STAGE_BEGUN = 1,    // or: a failure was recorded
    STAGE_DATA = 2,     // an upload's bytes are on their way
    STAGE_PLACING = 3,  // a download is checked and moved into its place
    STAGE_DONE = 4,
    STAGE_RAPID = 5,   // the service had the content already
    STAGE_PARTLY = 6,  // of a folder: some children failed
    STAGE_FAILED = 7,  // of a folder: every child failed, or the local folder couldn't be made
    STAGE_HASHING = 8,
};

enum class Direction { Up, Down };

// A task whose row names no direction counts as an upload.
inline Direction directionOf(const CloudFileBase& task) {
    return task.operType == OperDownload ? Direction::Down : Direction::Up;
}

namespace task {

// What a status means, whichever the direction.
enum class State { Waiting, Running, Sent, Pausing, Held, Finished, Stopped };

CLOUD_API State state(int status);
CLOUD_API int status(State state, Direction direction);  // a download that was sent is running

inline bool isOver(State state) { return state == State::Finished || state == State::Stopped; }
inline bool isOver(int status) { return isOver(state(status)); }
inline bool isPaused(int status) { return state(status) == State::Held || state(status) == State::Pausing; }

// What a stage says: it is where it was to go. A file that a person has cleared from the list keeps it and counts as
// stopped. One that is to go up again keeps it until its run has seen whether there is anything new to send.
inline bool hasArrived(int stage) { return stage == STAGE_DONE || stage == STAGE_RAPID; }

}  // namespace task
