#pragma once
// The faults that a test has asked for. Each is kept as a rule, which says what goes wrong with which requests. A rule
// has no effect on a request whose header has arrived before the rule was added. Thread-safe.
#include <QString>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "service/http/message.h"

// Selects the requests that a fault affects. Requests that came before the fault was added don't count.
struct Requests {
    QString path = {};    // text that the path contains; empty: all requests that transfer file bytes
    QString method = {};  // empty: any
    int first = 1;        // the first request affected; with 2 the next request works and the one after it fails
    int count = 1;        // how often the fault happens; Always: until the faults are cleared
    static constexpr int Always = -1;
};

namespace cloudservice {

// How a connection ends when its Budget is used up.
enum class End { Close, Reset, Stall };

// Lets `bytes` bytes pass, counted over all requests that the rule affects. The connection that would carry the next
// byte ends. This repeats until `count` connections have ended.
class Budget {
public:
    Budget(End end, qint64 bytes, int count) : end(end), m_bytes(bytes), m_left(bytes), m_count(count) {}

    // Returns how many of the wanted bytes may pass. If these are fewer than wanted, the connection must end after
    // them.
    qint64 take(qint64 wanted);
    int strikes() const { return m_struck; }

    const End end;

private:
    std::mutex m_mutex;  // guards m_left and m_count
    const qint64 m_bytes;
    qint64 m_left;
    int m_count;
    std::atomic<int> m_struck{0};
};

struct Rule {
    enum class Kind { Answer, Refuse, Before, LoseAnswer, Repeat, Delay, Change, IgnoreRange, Slow, Budget };
    Kind kind;
    Requests requests;
    Response answer;                        // for Kind::Answer
    QString code, text;                     // for Kind::Refuse
    std::function<void()> step;             // for Kind::Before
    std::function<void(Response&)> change;  // for Kind::Change
    int delayMs = 0;                        // for Kind::Delay
    qint64 bytesPerSecond = 0;              // for Kind::Slow
    std::shared_ptr<Budget> budget;         // for Kind::Budget
    int seen = 0;                           // how many requests have matched `requests` so far
};

// The faults that one request meets.
struct Trouble {
    std::unique_ptr<Response> answer;          // send this instead of doing the work
    std::vector<std::function<void()>> steps;  // call these before doing the work
    bool answerLost = false;                   // do the work, then close the connection without an answer
    bool isRepeated = false;                   // do the work twice and send the second answer
    int delayMs = 0;                           // close the connection, wait this long, then do the work
    std::shared_ptr<void> delayToken;          // set if the request is delayed, so that Faults::clear() waits for it
    std::vector<std::function<void(Response&)>> changes;
    qint64 bytesPerSecond = 0;
    std::vector<std::shared_ptr<Budget>> budgets;

    bool isHarmless() const { return budgets.empty() && bytesPerSecond == 0; }
    // Returns how many of the wanted bytes may pass. If these are fewer than wanted, `end` tells how the connection
    // ends.
    qint64 allow(qint64 wanted, End& end) const;
};

class Faults {
public:
    void add(Rule rule);
    void clear();  // also waits until no request is delayed any more
    int connectionsEnded() const;
    // Returns the faults for this request. Kind::Refuse and Kind::IgnoreRange are stored in the request instead: the
    // request's handler has to produce them.
    Trouble meet(Request& request);

private:
    mutable std::mutex m_mutex;  // guards m_rules
    std::vector<Rule> m_rules;
    const std::shared_ptr<void> m_delays =
        std::make_shared<char>();  // each delayed request has a copy; clear() waits until these are gone
};

}  // namespace cloudservice
