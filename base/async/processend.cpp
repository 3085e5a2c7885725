#include "base/async/processend.h"

#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <vector>

#include "base/log.h"
#include "platform/lasting.h"
#include "platform/thread.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {
struct Step {
    ProcessEnd::Stage stage;
    std::function<void()> run;
};

struct State {
    std::mutex mutex;  // guards what stands below it
    std::condition_variable begun;
    bool hasBegun = false;
    steady_clock::time_point deadline;
    std::vector<Step> steps;
    std::vector<std::function<bool()>> left;  // each says whether that work has ended after all

    std::mutex running;  // held by the thread that runs the steps
};

// Never destroyed: threads that don't listen may ask until the process is gone.
State& state() { return lasting<state>(); }

// The first step of the earliest stage that has any. A step may add further ones.
bool takeStep(Step& next) {
    std::lock_guard lock(state().mutex);
    auto& steps = state().steps;
    const auto first =
        std::min_element(steps.begin(), steps.end(), [](const Step& a, const Step& b) { return a.stage < b.stage; });
    if (first == steps.end()) return false;
    next = std::move(*first);
    steps.erase(first);
    return true;
}

bool isWorkLeft() {
    std::vector<std::function<bool()>> left;
    {
        std::lock_guard lock(state().mutex);
        left = state().left;
    }
    return std::any_of(left.begin(), left.end(), [](const auto& hasEnded) { return !hasEnded(); });
}

void leaveAtOnce(int exitCode, void*) {
    fcloseall();  // as exit() would do it in the end: without waiting for a thread that reads from one
    _exit(exitCode);
}

// What carries out commands tells the host of it, whose hooks may use what has gone by now.
void forgetLastCommands() {
    std::lock_guard lock(state().mutex);
    auto& steps = state().steps;
    const auto isCommand = [](const Step& step) { return step.stage == ProcessEnd::LastCommands; };
    steps.erase(std::remove_if(steps.begin(), steps.end(), isCommand), steps.end());
}

// The exit handler that is registered last runs next, before any static object goes.
void endBeforeStatics() {
    forgetLastCommands();
    ProcessEnd::begin();
    if (isWorkLeft()) on_exit(leaveAtOnce, nullptr);
}

// Static objects are destroyed between the exit handlers, the latest made first, so a handler comes too late
// for many that jobs still use. What belongs to the main thread goes before all of them.
struct MainThreadEnd {
    ~MainThreadEnd() { endBeforeStatics(); }
};
[[maybe_unused]] const bool endsWithMainThread = [] {
    if (!isMainThread()) return false;
    thread_local const MainThreadEnd end;
    return true;
}();
}  // namespace

void ProcessEnd::atEnd(Stage stage, std::function<void()> step) {
    {
        std::lock_guard lock(state().mutex);
        state().steps.push_back({stage, std::move(step)});
    }
    // For an exit that another thread asks for. Registering again makes the end begin before at least the
    // static objects that exist by now are destroyed. Every call after the first finds nothing left to do.
    std::atexit(endBeforeStatics);
}

void ProcessEnd::leaveRunning(std::function<bool()> hasEnded) {
    std::lock_guard lock(state().mutex);
    state().left.push_back(std::move(hasEnded));
}

bool ProcessEnd::hasBegun() {
    std::lock_guard lock(state().mutex);
    return state().hasBegun;
}

milliseconds ProcessEnd::timeLeft() {
    std::lock_guard lock(state().mutex);
    const auto left = std::chrono::duration_cast<milliseconds>(state().deadline - steady_clock::now());
    return std::max(left, milliseconds::zero());
}

bool ProcessEnd::sleep(milliseconds time) {
    std::unique_lock lock(state().mutex);
    return !state().begun.wait_for(lock, time, [] { return state().hasBegun; });
}

void ProcessEnd::begin(milliseconds workLimit) {
    {
        std::lock_guard lock(state().mutex);
        if (!state().hasBegun) state().deadline = steady_clock::now() + workLimit;
        state().hasBegun = true;
        state().begun.notify_all();
    }

    std::lock_guard oneAtATime(state().running);
    for (Step step; takeStep(step);) {
        try {
            step.run();
        } catch (const std::exception& failure) {
            CLOUD_LOG(level::error) << " a step failed: " << failure.what();
        } catch (...) {
            CLOUD_LOG(level::error) << " a step failed";
        }
    }
}
