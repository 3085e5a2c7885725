#include "base/async/processend.h"

#include <unistd.h>

#include <QMetaType>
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
    pid_t process;  // A child made by fork() has the steps, but not the threads that they wait for.
};

struct State {
    std::mutex mutex;  // guards the members from here to `left`
    std::condition_variable begun;
    bool hasBegun = false;
    steady_clock::time_point deadline;
    std::vector<Step> steps;
    std::vector<std::function<bool()>> left;  // from leaveRunning(): each tells whether its work has ended

    std::mutex running;  // held by the thread that runs the steps
};

// Never destroyed: threads that are left running may call ProcessEnd until the process is gone.
State& state() { return lasting<state>(); }

// Takes the first step of the earliest stage off the list. Returns false if there is none left. A step may register
// others, so the list is searched again for each step.
bool takeStep(Step& next) {
    std::lock_guard lock(state().mutex);
    auto& steps = state().steps;
    const auto isInherited = [own = ::getpid()](const Step& step) { return step.process != own; };
    steps.erase(std::remove_if(steps.begin(), steps.end(), isInherited), steps.end());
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
    fcloseall();  // flushes the C streams like exit(), without waiting for a thread that reads from a stream
    _exit(exitCode);
}

// The steps of LastCommands call hooks of the host. When the process exits, the objects that these hooks use may be
// destroyed already. So the steps are dropped.
void forgetLastCommands() {
    std::lock_guard lock(state().mutex);
    auto& steps = state().steps;
    const auto isCommand = [](const Step& step) { return step.stage == ProcessEnd::LastCommands; };
    steps.erase(std::remove_if(steps.begin(), steps.end(), isCommand), steps.end());
}

// Ends the background work when the process exits. If some of it still runs, leaveAtOnce() ends the process before
// another static object is destroyed: exit handlers destroy these objects, and the newest handler runs first. Only
// on_exit() tells a handler the exit code.
void endBeforeStatics() {
    forgetLastCommands();
    ProcessEnd::begin();
    if (isWorkLeft()) on_exit(leaveAtOnce, nullptr);
}

// Qt creates its table for converting values when it first looks into it. That must happen before atEnd() registers the
// exit handler. Otherwise the table is destroyed before the handler runs, while other threads still use it. It happens
// here and not in atEnd(), because a destructor of the host may call atEnd() when the table is gone.
[[maybe_unused]] const bool hasMadeTable =
    (QMetaType::hasRegisteredConverterFunction(QMetaType::Int, QMetaType::QString), true);

// Ends the background work when the main thread ends the process, while all static objects still exist. The destructor
// can do this because thread-local objects of the main thread are destroyed before the static ones. An exit handler
// could be too late: static objects that are newer than the handler are destroyed before it runs.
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
        state().steps.push_back({stage, std::move(step), ::getpid()});
    }
    // MainThreadEnd works only if the main thread ends the process. If another thread calls exit(), this exit handler
    // ends the background work. It is registered again for each step, so that it runs before the static objects that
    // exist now are destroyed. Its later calls find nothing left to do.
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
