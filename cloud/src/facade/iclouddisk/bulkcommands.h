#pragma once
// Carries out the user's clicks on "start all" and "pause all".
//
// A click takes effect after 150 ms. If the user clicks again for the same list in this time, only the last click
// counts. The jobs run one after the other in a thread pool of one thread, the lane, so that the last click also takes
// effect last.
//
// Any thread may call any member. Jobs run without a lock. None runs after the object is destroyed.
#include <chrono>
#include <functional>
#include <memory>

class BulkCommands {
public:
    // Returns the session. Each job holds it while it runs, so that logins and logouts wait.
    using Hold = std::function<std::shared_ptr<const void>()>;
    BulkCommands(std::function<void(int type, int operation)> run, Hold hold);
    ~BulkCommands();                            // waits for the running job
    bool end(std::chrono::milliseconds limit);  // drops waiting jobs and takes no new ones; false: a job still runs
    BulkCommands(const BulkCommands&) = delete;
    BulkCommands& operator=(const BulkCommands&) = delete;

    void request(int type, int operation);
    void cancel(int type);  // drops the list's waiting click, if there is one
    // Carries out the waiting clicks now, and waits for all jobs, at most for `limit`. Does nothing within a job. Call
    // this before tasks are added or removed, because a click is for the tasks that exist when the user clicks. Another
    // user may log in meanwhile, so look up who is logged in only after this call.
    void carryOutWaiting(std::chrono::milliseconds limit = std::chrono::seconds(2));

    // Runs a command for single tasks. If there are unfinished jobs, the command runs once more after them: a "pause
    // all" or "start all" among them could undo it.
    void overrule(const std::function<void()>& command);

    // Runs the job after the earlier ones. If an earlier job from inTurn() for the same list still waits, it is
    // dropped. Called within a job, this runs the new job at once.
    void inTurn(int type, std::function<void()> job);

private:
    void markAsOver();
    struct State;
    const std::shared_ptr<State> m_state;
};
