#pragma once
// Decides the state of a top folder from what lies below it. Changes nothing: the caller applies the answer.
#include "cache/taskstatus.h"

namespace rootstate {

struct Facts {
    Direction direction = Direction::Up;
    task::State state = task::State::Waiting;
    qint64 error = 0;
    int scanFinished = SCAN_DUE;
    bool isScanDue = false;  // a scan has been asked for, or is under way
    bool isBusy = false;     // a thread makes the folder or scans it
    bool isMade = false;     // the folder exists: an upload's at the service, a download's on the local disk
    bool isPausedFolder = false;

    int files = 0, finishedFiles = 0, failedFiles = 0;
    int failedFolders = 0;  // folders that couldn't be made or listed
    // Files and folders together. rest: those that have neither ended nor failed. paused: also those that are pausing.
    int rest = 0, paused = 0, running = 0;

    // For a download: the folder's size and number of files, as the service tells them (0: unknown), and how many bytes
    // have arrived.
    qint64 expectedBytes = 0, bytes = 0;
    int expectedFiles = 0;
};

enum class Failure { None, SomeFiles, EveryFile };

struct Verdict {
    task::State state;  // the folder's new state
    Failure failure = Failure::None;
    bool foundNothing = false;  // the scan has found no file, but the service counts some bytes: the folder fails
    bool isUnclear = false;     // the folder has an error, but something in it still waits or runs: look again later
};

Verdict judge(const Facts& facts);

}  // namespace rootstate
