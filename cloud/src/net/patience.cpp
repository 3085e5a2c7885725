#include "net/patience.h"

#include <algorithm>

static thread_local const Patience* innermost = nullptr;

Patience::Patience(std::function<bool()> isStopped, Ends ends, int tries)
    : m_isStopped(std::move(isStopped)), m_ends(ends), m_tries(tries), m_outer(innermost) {
    innermost = this;
}
Patience::~Patience() { innermost = m_outer; }

const Patience* Patience::ofThread() { return innermost; }

void WorkersEnd::begin(std::chrono::milliseconds limit) {
    constexpr std::chrono::seconds TimeForAnswers{3};
    Clock::time_point notYet = Clock::time_point::max();
    const Clock::time_point now = Clock::now();
    if (m_end.compare_exchange_strong(notYet, now + limit)) m_lastAnswer = now + TimeForAnswers;
}
void WorkersEnd::forget() { m_lastAnswer = m_end = Clock::time_point::max(); }

std::chrono::milliseconds WorkersEnd::timeLeft() const {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(m_end.load() - Clock::now());
    return std::max(std::chrono::milliseconds(0), left);
}

Patience WorkersEnd::patience(int tries) const {
    return Patience([this] { return Clock::now() > m_lastAnswer.load(); }, Patience::Everything, tries);
}
