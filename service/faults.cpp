/*
 * Decides which faults a request meets and how many bytes may still pass on its connection. meet()
 * goes through the rules in the order in which they were added, counts the request in those that
 * it fits, and collects the effects in a Trouble or in the request. The Trouble shares its budgets
 * with the rules, so allow() counts bytes across requests.
 */
#include "service/faults.h"

#include <chrono>
#include <thread>

#include "service/addresses.h"

namespace cloudservice {

// With 100 bytes and a count of 2, take(60) returns 60 and leaves 40. The next take(60) returns
// 40, refills the budget to 100 and lowers the count to 1. At 0 everything passes. A negative
// count, such as Requests::Always, isn't lowered, so it doesn't run out.
qint64 Budget::take(qint64 wanted) {
    std::lock_guard lock(m_mutex);
    if (m_count == 0) return wanted;
    if (wanted <= m_left) {
        m_left -= wanted;
        return wanted;
    }
    const qint64 allowed = m_left;
    m_left = m_bytes;
    if (m_count > 0) --m_count;
    ++m_struck;
    return allowed;
}

// Each budget is asked for what the ones before it have let through, so the result fits all of
// them. If several cut it, the last one sets the end. If none does, `end` stays as it was.
qint64 Trouble::allow(qint64 wanted, End& end) const {
    for (const auto& budget : budgets) {
        const qint64 allowed = budget->take(wanted);
        if (allowed < wanted) {
            end = budget->end;
            wanted = allowed;
        }
    }
    return wanted;
}

void Faults::add(Rule rule) {
    std::lock_guard lock(m_mutex);
    m_rules.push_back(std::move(rule));
}

// The rules go first, so that meet() can't hand out further tokens for them. The lock is released
// before the wait, because requests need it in meet(). A use count of 1 means that only m_delays
// itself is left.
void Faults::clear() {
    {
        std::lock_guard lock(m_mutex);
        m_rules.clear();
    }
    while (m_delays.use_count() > 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// The strikes belong to the budgets of the rules, so after clear() the sum starts at 0 again.
int Faults::connectionsEnded() const {
    std::lock_guard lock(m_mutex);
    int sum = 0;
    for (const Rule& rule : m_rules) sum += rule.budget ? rule.budget->strikes() : 0;
    return sum;
}

static bool fits(const Requests& wanted, const Request& request) {
    if (!wanted.method.isEmpty() && wanted.method.toLatin1() != request.method) return false;
    return wanted.path.isEmpty() ? Addresses::cover(request.path) : request.path.contains(wanted.path);
}

Trouble Faults::meet(Request& request) {
    Trouble trouble;
    std::lock_guard lock(m_mutex);
    for (Rule& rule : m_rules) {
        // The order matters: `seen` grows only for requests that fit. With first = 2 and count =
        // 1, the first fitting request makes it 1 and is skipped, the second makes it 2 and is
        // affected, and the third is stopped by the check against 2 + 1 below.
        if (!fits(rule.requests, request) || ++rule.seen < rule.requests.first) continue;
        // A Budget ends requests.count connections. Budget::take() counts them, because not every request ends one.
        if (rule.kind == Rule::Kind::Budget) {
            trouble.budgets.push_back(rule.budget);
            continue;
        }
        if (rule.requests.count != Requests::Always && rule.seen >= rule.requests.first + rule.requests.count) continue;
        switch (rule.kind) {
            // Copies the answer, because the rule may be needed for further requests. If several
            // rules of this kind apply, the last one wins, whereas steps, changes and budgets add
            // up.
            case Rule::Kind::Answer: trouble.answer = std::make_unique<Response>(rule.answer); break;
            case Rule::Kind::Refuse:
                request.refusal = rule.code;
                request.refusalText = rule.text;
                break;
            case Rule::Kind::Before: trouble.steps.push_back(rule.step); break;
            case Rule::Kind::LoseAnswer: trouble.answerLost = true; break;
            case Rule::Kind::Repeat: trouble.isRepeated = true; break;
            case Rule::Kind::Delay:
                trouble.answerLost = true;
                trouble.delayMs = rule.delayMs;
                // Copied while m_mutex is held, so clear() sees the token once it has removed the
                // rules.
                trouble.delayToken = m_delays;
                break;
            case Rule::Kind::Change: trouble.changes.push_back(rule.change); break;
            case Rule::Kind::IgnoreRange: request.ignoreRange = true; break;
            case Rule::Kind::Slow: trouble.bytesPerSecond = rule.bytesPerSecond; break;
            case Rule::Kind::Budget: break;
        }
    }
    return trouble;
}

}  // namespace cloudservice
