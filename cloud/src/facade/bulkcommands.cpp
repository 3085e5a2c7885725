/*
 * Collapses bursts of pause-all and start-all clicks into one run, and passes such runs and other
 * jobs of the same types through one queue. A click gets a number per type, waits out QuietTime in
 * the timer and is then queued; it is dropped at either point if a newer one has come. Timer tasks
 * and queued jobs hold State weakly, so waiting work doesn't keep it alive. Once isOver is set,
 * both kinds of waiting work give up.
 */
#include "bulkcommands.h"

#include <QHash>
#include <mutex>

#include "base/async/threadpool.h"
#include "base/log.h"
#include "core/timermanager.h"

static constexpr std::chrono::milliseconds QuietTime(150);
static thread_local bool isInLane = false;

struct BulkCommands::State {
    explicit State(std::function<void(int, int)> run) : run(std::move(run)) {}

    // With clicks at 0 ms and 100 ms, the first wakes at 150 ms, finds 2 instead of its 1 and
    // gives up; the second runs after 250 ms.
    bool isNewest(int type, quint64 click) {
        std::lock_guard<std::mutex> lock(mutex);
        return !isOver && clicks[type] == click;
    }
    void enqueue(std::function<void()> job) {
        lane.enqueue([job = std::move(job)] {
            isInLane = true;
            job();
            isInLane = false;
        });
    }

    const std::function<void(int, int)> run;
    std::mutex mutex;                  // guards the three below
    QHash<int, quint64> clicks, jobs;  // by type, how many there have been
    bool isOver = false;
    ThreadPool lane{0, 1, 1000, "transferAllThread"};
};

BulkCommands::BulkCommands(std::function<void(int, int)> run)
    : m_state(std::make_shared<State>(std::move(run))) {}

BulkCommands::~BulkCommands() {
    markAsOver();
    m_state->lane.stop();
}
bool BulkCommands::end(std::chrono::milliseconds limit) {
    markAsOver();
    return m_state->lane.stop(limit);
}
void BulkCommands::markAsOver() {
    std::lock_guard<std::mutex> lock(m_state->mutex);
    m_state->isOver = true;
}

void BulkCommands::request(int type, int operation) {
    if (operation != PauseAll && operation != StartAll) {
        CLOUD_LOG(level::info) << "refused, type = " << type << ", ope = " << operation;
        return;
    }
    quint64 click;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        click = ++m_state->clicks[type];
    }
    const std::weak_ptr<State> weak = m_state;
    TimerManager::instance()->addTask(QuietTime, [weak, type, operation, click] {
        const auto state = weak.lock();
        if (!state || !state->isNewest(type, click)) return;
        state->enqueue([weak, type, operation, click] {
            const auto state = weak.lock();
            if (state && state->isNewest(type, click)) state->run(type, operation);
        });
    });
}

// Makes the number of a waiting request outdated. A run that has already passed its last check
// goes on.
void BulkCommands::cancel(int type) {
    std::lock_guard<std::mutex> lock(m_state->mutex);
    ++m_state->clicks[type];
}

void BulkCommands::inTurn(int type, std::function<void()> job) {
    // A job from within the lane runs at once, so it is finished when its caller goes on, and no
    // later job can displace it.
    if (isInLane) return job();
    quint64 number;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        if (m_state->isOver) return;
        number = ++m_state->jobs[type];
    }
    const std::weak_ptr<State> weak = m_state;
    m_state->enqueue([weak, type, number, job = std::move(job)] {
        if (const auto state = weak.lock()) {
            // The lock ends before job() starts, because the job may call request() or cancel(),
            // which take this non-recursive mutex.
            std::lock_guard<std::mutex> lock(state->mutex);
            if (state->isOver || state->jobs[type] != number) return;
        }
        job();
    });
}
