#pragma once
// The state that a folder task at the top shows, from what lies below it. Pure: whoever asks applies the answer.
#include "cache/taskstatus.h"

namespace rootstate {

struct Facts {
    Direction direction = Direction::Up;
    task::State state = task::State::Waiting;
    qint64 error = 0;
    int scanFinished = SCAN_DUE;
    bool isScanDue = false;  // one has been asked for, or is under way
    bool isBusy = false;     // somebody makes the folder or scans it
    bool isMade = false;     // at the service, or on the disk
    bool isPausedFolder = false;

    int files = 0, finishedFiles = 0, failedFiles = 0;
    int failedFolders = 0;  // which couldn't be made; the files below one have failed, too
    // Files and folders together: what hasn't ended or failed, what of it is held or pausing, what is under way.
    int rest = 0, paused = 0, running = 0;

    qint64 expectedBytes = 0, bytes = 0;  // of a download, by the service's own count; 0: unknown
    int expectedFiles = 0;
};

enum class Failure { None, SomeFiles, EveryFile };

struct Verdict {
    task::State state;  // what the folder shows now; its error stays unless something below says otherwise
    Failure failure = Failure::None;
    bool foundNothing = false;  // the scan ended without a file, but the service counts some: it must be repeated
    bool isUnclear = false;     // a failed folder in which something still moves: to be looked at again
};

Verdict judge(const Facts& facts);

}  // namespace rootstate
