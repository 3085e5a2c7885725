#include "bulkcommands.h"

#include <QHash>
#include <atomic>
#include <mutex>

#include "base/async/threadpool.h"
#include "core/timermanager.h"

static constexpr std::chrono::milliseconds QuietTime(150);
static thread_local bool isInLane = false;
static thread_local bool isRepeating = false;

struct BulkCommands::State {
    State(std::function<void(int, int)> run, Hold hold) : run(std::move(run)), hold(std::move(hold)) {}

    // Removes the click from the waiting ones. Returns false if it no longer counts: a newer click has replaced it, it
    // was cancelled, carryOutWaiting() has carried it out, or end() was called.
    bool take(int type, quint64 number) {
        std::lock_guard<std::mutex> lock(mutex);
        return !isOver && waiting.value(type).number == number && waiting.remove(type);
    }
    void enqueue(std::function<void()> job) {
        ++unfinished;
        lane.enqueue([this, job = std::move(job)] {
            isInLane = true;
            {
                const auto held = hold();
                job();
            }
            isInLane = false;
            --unfinished;
        });
    }

    const std::function<void(int, int)> run;
    const Hold hold;
    struct Click {
        quint64 number = 0;
        int operation = 0;
    };
    std::mutex mutex;           // guards the members up to isOver
    quint64 clicks = 0;         // the number of the last click
    QHash<int, Click> waiting;  // for each list, the click that hasn't taken effect yet
    QHash<int, quint64> jobs;   // for each list, the number of its latest job from inTurn()
    bool isOver = false;
    std::atomic<int> unfinished{0};  // jobs in the lane
    ThreadPool lane{0, 1, 1000, "transferAllThread"};
};

BulkCommands::BulkCommands(std::function<void(int, int)> run, Hold hold)
    : m_state(std::make_shared<State>(std::move(run), std::move(hold))) {}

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
    quint64 click;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        click = ++m_state->clicks;
        m_state->waiting[type] = {click, operation};
    }
    const std::weak_ptr<State> weak = m_state;
    TimerManager::instance()->addTask(QuietTime, [weak, type, operation, click] {
        const auto state = weak.lock();
        if (!state) return;
        state->enqueue([weak, type, operation, click] {
            const auto state = weak.lock();
            if (state && state->take(type, click)) state->run(type, operation);
        });
    });
}

void BulkCommands::cancel(int type) {
    std::lock_guard<std::mutex> lock(m_state->mutex);
    m_state->waiting.remove(type);
}

void BulkCommands::carryOutWaiting(std::chrono::milliseconds limit) {
    if (isInLane) return;
    QHash<int, State::Click> due;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        due.swap(m_state->waiting);
    }
    const std::weak_ptr<State> weak = m_state;
    for (auto click = due.cbegin(); click != due.cend(); ++click)
        m_state->enqueue([weak, type = click.key(), operation = click->operation] {
            if (const auto state = weak.lock()) state->run(type, operation);
        });
    m_state->lane.waitForIdle(limit);
}

void BulkCommands::overrule(const std::function<void()>& command) {
    const bool isLaneBusy = m_state->unfinished > 0;
    command();
    // The command may call a hook in which the host gives another command. If this happens during a repetition, the
    // other command isn't repeated. Otherwise the repetitions might never end.
    if (!isLaneBusy || isRepeating) return;
    m_state->enqueue([command] {
        isRepeating = true;
        command();
        isRepeating = false;
    });
}

void BulkCommands::inTurn(int type, std::function<void()> job) {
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
            std::lock_guard<std::mutex> lock(state->mutex);
            if (state->isOver || state->jobs[type] != number) return;
        }
        job();
    });
}
