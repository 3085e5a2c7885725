#include "pagenews.h"

#include <QMap>
#include <QMutex>
#include <chrono>

#include "core/timermanager.h"
#include "messages.h"

namespace {

using Clock = std::chrono::steady_clock;

// Limits how often one kind of news is sent: after each message there is a pause.
struct Pace {
    const std::chrono::milliseconds pause;
    Clock::time_point next = Clock::time_point::min();
    bool isPending = false;

    // Returns 0 if the news may be sent now, else how long it has to wait. Negative: a message is waiting already, and
    // will cover this news, too.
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

struct PageNews::State : std::enable_shared_from_this<PageNews::State> {
    explicit State(const QAtomicInt& pageUser) : pageUser(pageUser) {}

    const QAtomicInt& pageUser;
    QMutex mutex;  // guards everything below
    Pace counts{std::chrono::milliseconds(200)}, listings{std::chrono::seconds(3)};
    QMap<int, QStringList> folders;                         // whose listing has changed, by user
    QMap<QPair<int, QString>, Clock::time_point> changing;  // when listingWillChange() last set a timer for a folder

    void deliverCounts() { pages::sendMessage(pageUser, pages::CountsChanged); }
    void deliverListings() {
        QMap<int, QStringList> due;
        {
            QMutexLocker lock(&mutex);
            due.swap(folders);
        }
        for (auto user = due.cbegin(); user != due.cend(); ++user)
            pages::sendListingsChanged(pageUser, user.key(), -1, user.value());
    }

    void listingChanged(int userId, const QString& folderSid) {
        {
            QMutexLocker lock(&mutex);
            QStringList& changed = folders[userId];
            if (!changed.contains(folderSid)) changed.append(folderSid);
        }
        tell(&State::listings, &State::deliverListings);
    }

    void listingHasChanged(int userId, const QString& folderSid, Clock::time_point since) {
        {
            QMutexLocker lock(&mutex);
            const auto last = changing.find({userId, folderSid});
            if (last != changing.end() && *last == since) changing.erase(last);
        }
        listingChanged(userId, folderSid);
    }

    // Calls deliver() now. If the last message is too recent, a timer does it later, once for all news of this kind.
    void tell(Pace State::*kind, void (State::*deliver)()) {
        QMutexLocker lock(&mutex);
        const auto wait = (this->*kind).ask();
        lock.unlock();
        if (wait.count() == 0) (this->*deliver)();
        if (wait.count() <= 0) return;
        TimerManager::instance()->addTask(wait, [weak = weak_from_this(), kind, deliver] {
            const auto state = weak.lock();
            if (!state) return;
            QMutexLocker lock(&state->mutex);
            if (!(state.get()->*kind).takePending()) return;
            lock.unlock();
            (state.get()->*deliver)();
        });
    }
};

PageNews::PageNews(const QAtomicInt& pageUser) : m_state(std::make_shared<State>(pageUser)) {}
PageNews::~PageNews() { forget(); }

void PageNews::countsChanged() { m_state->tell(&State::counts, &State::deliverCounts); }

void PageNews::listingChanged(int userId, const QString& folderSid) { m_state->listingChanged(userId, folderSid); }

void PageNews::listingWillChange(int userId, const QString& folderSid) {
    constexpr std::chrono::milliseconds Moment{2000}, Together{200};
    QMutexLocker lock(&m_state->mutex);
    Clock::time_point& last = m_state->changing[{userId, folderSid}];
    const auto now = Clock::now();
    // A timer that was just started also covers this change. Otherwise thousands of new files would need as many
    // timers.
    if (now < last + Together) return;
    last = now;
    lock.unlock();
    const std::weak_ptr<State> weak = m_state;
    TimerManager::instance()->addTask(Moment + Together, [weak, userId, folderSid, now] {
        if (const auto state = weak.lock()) state->listingHasChanged(userId, folderSid, now);
    });
}

void PageNews::forget() {
    QMutexLocker lock(&m_state->mutex);
    m_state->counts.isPending = m_state->listings.isPending = false;
    m_state->folders.clear();
    m_state->changing.clear();
}
