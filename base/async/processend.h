#pragma once
// The end of the process, for everything that works in the background.
//
// Background work may run for the life of the process, yet it must neither keep the process alive nor be cut
// off in the middle of a write. So the end has an order: whoever sleeps or asks learns of it first, then the
// steps run, stage by stage. It begins when the host calls begin(), or else when the process exits.
//
// An endless job looks like this:
//     while (ProcessEnd::sleep(std::chrono::seconds(5))) releaseIdlePools();
//
// Work that doesn't listen gets a limit. When it still runs after that, the process exits without destroying
// its static objects, which the work may be using: with its exit code and with everything written that went
// to C streams, but without the exit handlers and destructors that would have come next.
//
// Any thread may call any of these at any time. A step is called once, without a lock; what it uses must live
// as long as the process, or be held weakly.
#include <chrono>
#include <functional>

#include "base/api.h"

class CLOUD_API ProcessEnd {
public:
    enum Stage {
        LastCommands = -1,  // what a person has just asked for is done; left out unless the host calls begin()
        StopWork,           // take on nothing new; returns at once
        AwaitWork,          // wait for what still runs, no longer than timeLeft()
        FinishWrites,       // what was accepted for writing is written
        TidyUp,             // nothing is written any more
    };
    static void atEnd(Stage stage, std::function<void()> step);
    // For a step that gives up waiting. The answer is asked for once more when the process exits.
    static void leaveRunning(std::function<bool()> hasEnded);

    static bool hasBegun();
    // Sleeps that long and gives true; false, at once, when the process is ending.
    static bool sleep(std::chrono::milliseconds time);

    // Runs the steps; returns when background work has ended or had its time. For a host that wants the end
    // to happen at a place of its choice; there is no way back.
    static void begin(std::chrono::milliseconds workLimit = std::chrono::seconds(5));

    // What remains of the limit, which all running work shares.
    static std::chrono::milliseconds timeLeft();
};
