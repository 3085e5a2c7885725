#pragma once
// "Start all" and "pause all", as a person clicks them.
//
// Of several clicks for one list only the last counts, once none has come for 150 ms. Whatever concerns all
// tasks runs in one lane, one job after the other, so that the last click also ends last. Any thread may call
// any member; jobs run without a lock, and none after the object has gone.
#include <chrono>
#include <functional>
#include <memory>

class BulkCommands {
public:
    enum Operation { PauseAll = 4, StartAll = 5 };

    using Hold = std::function<std::shared_ptr<const void>()>;  // whatever each job in the lane has to hold
    BulkCommands(std::function<void(int type, int operation)> run, Hold hold);
    ~BulkCommands();                            // waits for the job that runs
    bool end(std::chrono::milliseconds limit);  // takes nothing on any more; false: a job still runs
    BulkCommands(const BulkCommands&) = delete;
    BulkCommands& operator=(const BulkCommands&) = delete;

    void request(int type, int operation);
    enum class Waiting { All, Starts };
    void cancel(int type, Waiting what);  // which hasn't begun yet
    // Does at once what still waits for its turn: the tasks that it means are about to go, or others to come, which it doesn't
    // mean. Returns when all is done, or time is up; a job doesn't wait for itself. Somebody else may log in meanwhile: whoever
    // has a request asks afterwards whose it is.
    void settle(std::chrono::milliseconds limit = std::chrono::seconds(2));

    // A command for single tasks: at once, and again after what the lane is busy with then, so that it has the last word.
    void overrule(const std::function<void()>& command);

    // A job in the lane; at once when the caller is one. A newer one of the same type takes the place of one
    // that still waits.
    void inTurn(int type, std::function<void()> job);

private:
    void markAsOver();
    struct State;
    const std::shared_ptr<State> m_state;
};
