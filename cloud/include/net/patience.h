#pragma once
// Gives requests in the background more tries than requests for which a user waits.
//
// While a Patience object lives, each repeatable request (Request::repeatable) of its thread gets up to three tries, at
// least a second apart. So background work needs no loop around its requests. The constructor can set another number of
// tries. If the work is stopped, a request is only sent again if the service has refused its login token. A login that
// is renewed for a request gets up to three tries, whatever number the constructor has set.
#include <atomic>
#include <chrono>
#include <functional>

#include "base/api.h"

class CLOUD_API Patience {
public:
    static constexpr int Tries = 3, PauseMs = 1000;

    // Which requests are broken off when the work is stopped:
    // - Harmless: only repeatable requests that change nothing at the service.
    // - Everything: all requests, because there is no time left to wait for answers. Then nobody knows whether the
    //   service has carried out a change.
    enum Ends { Harmless, Everything };

    explicit Patience(std::function<bool()> isStopped, Ends ends = Harmless, int tries = Tries);
    ~Patience();
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

    static const Patience* ofThread();  // this thread's innermost Patience, or null
    int tries() const { return m_tries; }
    bool isOver() const { return m_isStopped() || (m_outer && m_outer->isOver()); }
    bool breaksOff(bool isHarmless) const {
        return ((isHarmless || m_ends == Everything) && m_isStopped()) || (m_outer && m_outer->breaksOff(isHarmless));
    }

private:
    const std::function<bool()> m_isStopped;
    const Ends m_ends;
    const int m_tries;
    const Patience* const m_outer;
};

// Limits how long the background threads of an object go on when that object is destroyed. After begin(), their
// requests may wait for answers for three more seconds; then all requests are broken off. The owner should wait for the
// threads only as long as timeLeft() says: one of them may be in a hook of the host that never returns.
class CLOUD_API WorkersEnd {
public:
    void begin(std::chrono::milliseconds limit = std::chrono::seconds(30));  // the first call starts the time limit
    void forget();  // undoes begin(), so that new threads can work
    std::chrono::milliseconds timeLeft() const;
    Patience patience(int tries = Patience::Tries) const;  // each thread keeps one while it works

private:
    using Clock = std::chrono::steady_clock;
    std::atomic<Clock::time_point> m_lastAnswer{Clock::time_point::max()}, m_end{Clock::time_point::max()};
};
