#include "pagenews.h"

#include <QMap>
#include <QMutex>
#include <chrono>

#include "core/timermanager.h"
#include "messages.h"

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

struct PageNews::State : std::enable_shared_from_this<PageNews::State> {
    explicit State(const QAtomicInt& pageUser) : pageUser(pageUser) {}

    const QAtomicInt& pageUser;
    QMutex mutex;  // guards everything below
    Pace counts{std::chrono::milliseconds(200)}, listings{std::chrono::seconds(3)};
    QMap<int, QStringList> folders;                         // by user
    QMap<QPair<int, QString>, Clock::time_point> changing;  // when it got its last timer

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

    // Delivers such news now or when its pause is over, together with what comes until then.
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

void PageNews::listingChanges(int userId, const QString& folderSid) {
    constexpr std::chrono::milliseconds Moment{2000}, Together{200};
    QMutexLocker lock(&m_state->mutex);
    Clock::time_point& last = m_state->changing[{userId, folderSid}];
    const auto now = Clock::now();
    if (now < last + Together) return;  // that one's news is late enough for this, too: thousands of files may come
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
