#pragma once
// Work in the background has time; a person in front of a page has not. While one of these lives, each request of its thread
// that may be repeated (Request::repeatable) gets three tries, a second apart, until the work is stopped. So whoever does such
// work asks once, and repeats nothing itself. A login that is renewed on the way gets them whatever number the work has chosen.
#include <atomic>
#include <chrono>
#include <functional>

#include "base/api.h"

class CLOUD_API Patience {
public:
    static constexpr int Tries = 3, PauseMs = 1000;

    // What a stop breaks off. A request that changes something is heard out, unless nobody has time for that any more: then it
    // may have been done or not, as after a kill.
    enum Ends { Harmless, Everything };

    explicit Patience(std::function<bool()> isStopped, Ends ends = Harmless, int tries = Tries);
    ~Patience();
    Patience(const Patience&) = delete;
    Patience& operator=(const Patience&) = delete;

    static const Patience* ofThread();  // the innermost; null: nobody waits in the background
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

// The end of all who work in the background for one object. They are asked to stop, and hear what has become of their requests
// for three seconds more; from then on nobody waits for an answer. What the host itself keeps, in a hook, has a limit.
class CLOUD_API WorkersEnd {
public:
    void begin(std::chrono::milliseconds limit = std::chrono::seconds(30));  // no effect when it has begun
    void forget();                                                           // the next object has workers of its own
    std::chrono::milliseconds timeLeft() const;                              // for all together
    Patience patience(int tries = Patience::Tries) const;                    // for each thread of theirs

private:
    using Clock = std::chrono::steady_clock;
    std::atomic<Clock::time_point> m_lastAnswer{Clock::time_point::max()}, m_end{Clock::time_point::max()};
};
