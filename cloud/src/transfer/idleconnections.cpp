#include "idleconnections.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "core/timermanager.h"

#include "platform/lasting.h"

namespace idleconnections {
namespace {
using Clock = std::chrono::steady_clock;

// An unused connection is kept for this time, or up to twice as long. Most servers keep it longer, so it usually still
// works.
std::atomic<std::chrono::milliseconds> keepTime{std::chrono::seconds(10)};
constexpr std::chrono::minutes pauseAfterRefusal{1};
std::atomic<Clock::time_point> nextOpening{Clock::time_point()};

struct Kept {
    std::unique_ptr<Connection> connection;
    Clock::time_point since;
};

struct Store {
    // Guards the members below. It is released before a connection is closed.
    std::mutex mutex;
    std::vector<Kept> kept;  // the one that has been unused for longest comes first
    bool sweepIsDue = false;
};

// Never destroyed, because transfers may still be ending when the process exits.
Store& store() { return lasting<store>(); }

void sweepLater();

void sweep() {
    std::vector<Kept> old;
    bool isEmpty;
    {
        std::lock_guard lock(store().mutex);
        auto& kept = store().kept;
        const auto limit = Clock::now() - keepTime.load();
        const auto firstFresh =
            std::find_if(kept.begin(), kept.end(), [&](const Kept& one) { return one.since > limit; });
        old.assign(std::make_move_iterator(kept.begin()), std::make_move_iterator(firstFresh));
        kept.erase(kept.begin(), firstFresh);
        isEmpty = kept.empty();
        store().sweepIsDue = !isEmpty;
    }
    if (!isEmpty) sweepLater();
}

void sweepLater() { TimerManager::instance()->addTask(keepTime, sweep); }
}  // namespace

std::unique_ptr<Connection> take(const Origin& origin) {
    const QString key = origin.key();
    for (;;) {
        std::unique_ptr<Connection> found;
        {
            std::lock_guard lock(store().mutex);
            auto& kept = store().kept;
            const auto last =
                std::find_if(kept.rbegin(), kept.rend(), [&](const Kept& one) { return one.connection->key() == key; });
            if (last == kept.rend()) return nullptr;
            found = std::move(last->connection);
            kept.erase(std::next(last).base());
        }
        // Otherwise the server has probably closed it, or the network has changed. So the next one is tried.
        if (found->isIdle() && !found->isLeftBehind()) return found;
    }
}

void give(std::unique_ptr<Connection> connection) {
    if (!connection->isIdle()) return;
    std::unique_ptr<Connection> displaced;
    bool startSweeping;
    {
        std::lock_guard lock(store().mutex);
        auto& kept = store().kept;
        if (kept.size() >= MaxKept) {
            displaced = std::move(kept.front().connection);
            kept.erase(kept.begin());
        }
        kept.push_back({std::move(connection), Clock::now()});
        startSweeping = !store().sweepIsDue;
        store().sweepIsDue = true;
    }
    if (startSweeping) sweepLater();
}

std::unique_ptr<Connection> openAnother(const Connection& open, const Origin& origin) {
    const bool isOfServer = open.key() == origin.key() && origin.proxy.type() == QNetworkProxy::NoProxy;
    if (!isOfServer || Clock::now() < nextOpening.load()) return nullptr;
    const int socket = tcpstream::openAnother(open.socket());
    return socket < 0 ? nullptr : std::make_unique<Connection>(socket, origin);
}

void noteRefusal() { nextOpening = Clock::now() + pauseAfterRefusal; }

int count() {
    std::lock_guard lock(store().mutex);
    return int(store().kept.size());
}

void closeAll() {
    nextOpening = Clock::time_point();
    std::vector<Kept> all;
    std::lock_guard lock(store().mutex);
    all.swap(store().kept);
}

void setKeepTime(std::chrono::milliseconds time) {
    keepTime = time;
    sweepLater();
}

}  // namespace idleconnections
