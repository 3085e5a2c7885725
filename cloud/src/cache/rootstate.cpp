/*
 * Derives a top folder's state from counts, in a fixed order of tests: an ended state stays, a
 * scan that is due keeps the current state, and only then do the counts decide. whenAllHasEnded()
 * is reached only when nothing is left to do.
 */
#include "rootstate.h"

using task::State;

namespace rootstate {

namespace {

// Returns whether all files are known. A scan that was broken off may have missed some, unless the service's own count
// says that everything has arrived.
bool isComplete(const Facts& f) {
    if (f.scanFinished == SCAN_COMPLETE) return true;
    const bool isCounted = f.expectedFiles > 0 && f.expectedBytes > 0;
    return f.direction == Direction::Down && f.scanFinished == SCAN_INCOMPLETE && isCounted && !f.error &&
           !f.failedFiles && !f.failedFolders && f.finishedFiles >= f.expectedFiles && f.bytes >= f.expectedBytes;
}

Verdict whenAllHasEnded(const Facts& f, State state) {
    Verdict verdict{state};
    if (isComplete(f) && (f.failedFiles || f.failedFolders)) {
        verdict.state = State::Held;
        // If 3 of 3 files failed, this is EveryFile. If only folders failed, failedFiles is 0 and
        // it is SomeFiles.
        verdict.failure = f.failedFiles && f.failedFiles == f.files ? Failure::EveryFile : Failure::SomeFiles;
    } else if (isComplete(f) && f.direction == Direction::Down && !f.files && f.expectedBytes > 0) {
        verdict.state = State::Held;
        verdict.foundNothing = true;
    } else if (isComplete(f) && f.isMade) {
        verdict.state = State::Finished;
    } else if (f.isPausedFolder && !f.isBusy) {
        verdict.state = State::Held;
    }
    return verdict;
}

}  // namespace

Verdict judge(const Facts& f) {
    if (task::isOver(f.state)) return {f.state};
    const bool hasLetGo = f.state == State::Pausing && !f.isBusy && (f.rest == f.paused || !f.running);
    const State state = hasLetGo ? State::Held : f.state;
    if (f.isScanDue) return {state};
    if (!f.rest) return whenAllHasEnded(f, state);
    // This must come after the test for an empty rest, as 0 == 0 would hold a folder in which
    // everything has ended.
    if (f.rest == f.paused) return {State::Held};
    if (!f.error) return {f.running ? State::Running : State::Waiting};
    Verdict verdict{state};
    verdict.isUnclear = true;
    return verdict;
}

}  // namespace rootstate
