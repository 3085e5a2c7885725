#include "pagenews.h"

#include <QMap>
#include <QMutex>
#include <chrono>

#include "core/timermanager.h"

namespace {

using Clock = std::chrono::steady_clock;

// One kind of news: at once when the last one is long enough ago, else when the rest of the pause is over.
struct Pace {
    const std::chrono::milliseconds pause;
    Clock::time_point next = Clock::time_point::min();
    bool isPending = false;

    // Zero: send it now. More: it has to wait so long. Less: one is waiting already.
    std::chrono::milliseconds ask() {
        if (isPending) return std::chrono::milliseconds(-1);
        const Clock::time_point now = Clock::now();
        if (now >= next) {
            next = now + pause;
            return {};
        }
        isPending = true;
        return std::chrono::duration_cast<std::chrono::milliseconds>(next - now) + std::chrono::milliseconds(1);
    }
    bool takePending() {
        if (!isPending) return false;
        isPending = false;
        next = Clock::now() + pause;
        return true;
    }
};

}  // namespace

struct PageNews::State {
    QMutex mutex;  // guards everything below
    Pace counts{std::chrono::milliseconds(200)}, listings{std::chrono::seconds(3)};
    QMap<int, QStringList> folders;  // by user

    void deliverListings() {
        QMap<int, QStringList> due;
        {
            QMutexLocker lock(&mutex);
            due.swap(folders);
        }
        for (auto user = due.cbegin(); user != due.cend(); ++user)
            pages::sendListingsChanged(user.key(), -1, user.value());
    }
};

PageNews::PageNews() : m_state(std::make_shared<State>()) {}
PageNews::~PageNews() { forget(); }

void PageNews::countsChanged() {
    QMutexLocker lock(&m_state->mutex);
    const auto wait = m_state->counts.ask();
    lock.unlock();
    if (wait.count() == 0) pages::sendMessage(pages::CountsChanged);
    if (wait.count() <= 0) return;
    TimerManager::instance()->addTask(wait, [weak = std::weak_ptr<State>(m_state)] {
        const auto state = weak.lock();
        if (!state) return;
        QMutexLocker lock(&state->mutex);
        if (!state->counts.takePending()) return;
        lock.unlock();
        pages::sendMessage(pages::CountsChanged);
    });
}

void PageNews::listingChanged(int userId, const QString& folderSid) {
    QMutexLocker lock(&m_state->mutex);
    QStringList& folders = m_state->folders[userId];
    if (!folders.contains(folderSid)) folders.append(folderSid);
    const auto wait = m_state->listings.ask();
    lock.unlock();
    if (wait.count() == 0) return m_state->deliverListings();
    if (wait.count() < 0) return;
    TimerManager::instance()->addTask(wait, [weak = std::weak_ptr<State>(m_state)] {
        const auto state = weak.lock();
        if (!state) return;
        QMutexLocker lock(&state->mutex);
        if (!state->listings.takePending()) return;
        lock.unlock();
        state->deliverListings();
    });
}

void PageNews::forget() {
    QMutexLocker lock(&m_state->mutex);
    m_state->counts.isPending = m_state->listings.isPending = false;
    m_state->folders.clear();
}
