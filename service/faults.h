#pragma once
// What a test wants to go wrong. Rules are added and removed from any thread; each request collects those
// that meet it once, when its header has arrived, and keeps them to its end.
#include <QString>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "service/http/message.h"

// Which requests a fault meets, counted from the moment it is asked for.
struct Requests {
    QString path = {};    // any part of the path; empty: the addresses that carry file bytes
    QString method = {};  // empty: any
    int first = 1;        // 2: the first one that fits goes through unharmed
    int count = 1;        // how often the fault strikes; Always until the faults are cleared
    static constexpr int Always = -1;
};

namespace cloudservice {

// How a connection ends once its bytes are used up.
enum class End { Close, Reset, Stall };

// A number of file bytes that may pass, over all requests that the rule meets, before the connection that
// carries the next one ends.
class Budget {
public:
    Budget(End end, qint64 bytes, int count) : end(end), bytes(bytes), left(bytes), count(count) {}

    // How many of the wanted bytes may pass; fewer than wanted: the connection ends after them.
    qint64 take(qint64 wanted);
    int strikes() const { return struck; }

    const End end;

private:
    std::mutex mutex;  // guards left and count
    const qint64 bytes;
    qint64 left;
    int count;
    std::atomic<int> struck{0};
};

struct Rule {
    enum class Kind { Answer, Refuse, Before, LoseAnswer, Repeat, Delay, Change, IgnoreRange, Slow, Budget };
    Kind kind;
    Requests requests;
    Response answer;                        // Answer
    QString code, text;                     // Refuse
    std::function<void()> step;             // Before
    std::function<void(Response&)> change;  // Change
    int delayMs = 0;                        // Delay
    qint64 bytesPerSecond = 0;              // Slow
    std::shared_ptr<Budget> budget;         // Budget
    int seen = 0;
};

// What the rules do to one request.
struct Trouble {
    std::unique_ptr<Response> answer;          // given in place of the work
    std::vector<std::function<void()>> steps;  // taken before the work is done
    bool answerLost = false;                   // the work is done, the connection closed without a word
    bool isRepeated = false;                   // the work is done twice, the second answer given
    int delayMs = 0;                           // the work is done that long after the connection was closed
    std::shared_ptr<void> isDelayed;           // held meanwhile
    std::vector<std::function<void(Response&)>> changes;
    qint64 bytesPerSecond = 0;
    std::vector<std::shared_ptr<Budget>> budgets;

    bool isHarmless() const { return budgets.empty() && bytesPerSecond == 0; }
    // How many of the wanted bytes may pass, and how the connection ends when it's fewer.
    qint64 allow(qint64 wanted, End& end) const;
};

class Faults {
public:
    void add(Rule rule);
    void clear();  // returns when no request is delayed any more
    int connectionsEnded() const;
    // Collects what meets this request, and writes into it what its handler has to know.
    Trouble meet(Request& request);

private:
    mutable std::mutex mutex;  // guards rules
    std::vector<Rule> rules;
    const std::shared_ptr<void> delays = std::make_shared<char>();  // held by each request that is delayed
};

}  // namespace cloudservice
