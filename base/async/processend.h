#pragma once
// Ends all background work in a fixed order when the process ends.
//
// Background work may run as long as the process. But it must not keep the process alive, and it must not be cut off in
// the middle of a write. The end begins when the host calls begin(), or else when the process exits:
// - First, sleep() and hasBegun() tell all background work that the process is ending.
// - Then the steps run that were registered by atEnd(), stage by stage.
//
// An endless job looks like this:
//     while (ProcessEnd::sleep(std::chrono::seconds(5))) doOneRound();
//
// All background work together has a time limit. Only the last writes may take longer. If some work still runs after
// that, the process exits without destroying its static objects, because the work may be using them. The exit code is
// kept, and C streams are flushed. But the remaining exit handlers and destructors don't run.
//
// Any thread may call these functions at any time. No step is called twice. A step must not call begin(), which would
// wait for this step. The objects that a step uses must live as long as the process, or the step must hold weak
// pointers to them.
#include <chrono>
#include <functional>

#include "base/api.h"

class CLOUD_API ProcessEnd {
public:
    enum Stage {
        LastCommands = -1,  // carry out what the user has just asked for; skipped unless the host calls begin()
        StopWork,           // accept no new work; these steps return at once
        AwaitWork,          // wait for running work, but no longer than timeLeft()
        FinishWrites,       // write everything that was accepted for writing
        TidyUp,             // end what the last writes needed
    };
    static void atEnd(Stage stage, std::function<void()> step);
    // A step calls this when it gives up waiting for some work. When the process exits, hasEnded() tells whether this
    // work has ended. If not, static objects aren't destroyed, because the work may still use them.
    static void leaveRunning(std::function<bool()> hasEnded);

    static bool hasBegun();
    // Sleeps and returns true. As soon as the process is ending, it wakes up and returns false.
    static bool sleep(std::chrono::milliseconds time);

    // Begins the end and runs all steps. Returns when the background work has ended or its time is over. A host calls
    // this to choose the moment; otherwise it happens when the process exits. Background work can't be started again
    // afterwards.
    static void begin(std::chrono::milliseconds workLimit = std::chrono::seconds(5));

    // Returns what is left of begin()'s time limit, which all running work shares.
    static std::chrono::milliseconds timeLeft();
};
