/*
 * Two sides meet at one mutex and one condition variable: the threads listed in m_holders, and the
 * one Change that has set m_isChanging. A Held removes its entry when it is destroyed, which wakes
 * a waiting Change. After each short wait, a Change compares its turn number with the latest ones
 * to see whether it still counts. It goes through its constructor, awaitRest(), end() and, for a
 * login, begin(); its destructor then lets the others go on.
 */
#include "session.h"

#include <QThread>
#include <algorithm>

#include "base/async/processend.h"
#include "base/host/hooks.h"

using std::chrono::milliseconds;

static constexpr std::chrono::seconds LongestWait{30};  // hold() waits no longer than this for a login or logout
static constexpr milliseconds LookAgain{50};            // a login or logout looks this often whether it has to give up

// ---- holding a session ----

const Sessions::Holder* Sessions::own() const {
    const Qt::HANDLE self = QThread::currentThreadId();
    const auto holder = std::find_if(m_holders.begin(), m_holders.end(),
                                     [self](const Holder& holder) { return holder.thread == self; });
    return holder == m_holders.end() || isInHook(self) ? nullptr : &*holder;
}

// Each call adds an entry, so a thread that holds twice has to let go twice. The deleter locks
// m_mutex, so a Held mustn't be destroyed by a thread that has this mutex locked.
Sessions::Held Sessions::holdThis(const std::shared_ptr<const DiskSession>& session) {
    if (!session) return {};
    const auto holder = m_holders.insert(m_holders.end(), {QThread::currentThreadId(), session});
    return {session.get(), [this, holder](const DiskSession*) {
                std::shared_ptr<const DiskSession> last;  // destroyed after the mutex is released
                {
                    std::lock_guard<std::mutex> lock(m_mutex);
                    last = std::move(holder->session);
                    m_holders.erase(holder);
                }
                m_changed.notify_all();
            }};
}

Sessions::Held Sessions::hold() {
    return holdWhen([this] { return !m_isChanging; });
}
Sessions::Held Sessions::holdForClick() {
    return holdWhen([this] { return !m_isChanging || (m_session && !m_isExchanging); });
}

Sessions::Held Sessions::holdWhen(const std::function<bool()>& isFree) {
    std::unique_lock<std::mutex> lock(m_mutex);
    // This comes before the wait, because a change would be waiting for this very thread. The
    // thread gets the session it already has, even if m_session is another one by now.
    if (const Holder* const mine = own()) return holdThis(mine->session);
    return m_changed.wait_for(lock, LongestWait, isFree) ? holdThis(m_session) : nullptr;
}

bool Sessions::isHeld() const {
    return std::any_of(m_holders.begin(), m_holders.end(), [this](const Holder& holder) {
        return holder.session == m_session && !isInHook(holder.thread);
    });
}
bool Sessions::isHeldByMe() const {
    std::lock_guard<std::mutex> lock(m_mutex);
    return own();
}
// The first book can speak for all, because awaitRest() shuts this gate in each of them.
bool Sessions::isAboutToEnd() const { return m_books().front()->isShut(Gate::Loading); }

// ---- logins and logouts ----

Sessions::Turn Sessions::turn(Kind kind) {
    std::unique_lock<std::mutex> lock(m_mutex);
    const quint64 number = ++m_turns;
    (kind == Login ? m_lastLogin : m_lastLogout) = number;
    lock.unlock();
    m_changed.notify_all();
    return {kind, number};
}

bool Sessions::isOutdated(const Turn& turn) const {
    std::lock_guard<std::mutex> lock(m_mutex);
    // After login 1 and logout 2, the login is outdated (1 < 2), but the logout isn't. A login 3
    // would outdate the logout; a logout 3 wouldn't.
    return turn.number < m_lastLogin || (turn.kind == Login && turn.number < m_lastLogout);
}
bool Sessions::hasLoggedOutSince(const Turn& turn) const {
    std::lock_guard<std::mutex> lock(m_mutex);
    return turn.number < m_lastLogout;
}

Sessions::Change::Change(Sessions& sessions, const Turn& turn, milliseconds limit, std::function<bool()> isUnwanted)
    : m_s(sessions), m_turn(turn), m_end(Clock::now() + limit), m_isUnwanted(std::move(isUnwanted)) {
    // The wait is cut into slices, since a newer turn or the end of the process doesn't fulfil its
    // condition. Past the limit, a logout leaves with m_isNext false, so isWanted() stays false; a
    // login waits on.
    do {
        std::unique_lock<std::mutex> lock(m_s.m_mutex);
        m_isNext = m_s.m_changed.wait_for(lock, LookAgain, [this] { return !m_s.m_isChanging; });
        if (m_isNext) m_s.m_isChanging = true;
    } while (!m_isNext && !m_s.isOutdated(m_turn) && !ProcessEnd::hasBegun() && (m_turn.kind == Login || !isLate()));
}

Sessions::Change::~Change() {
    if (!m_isNext) return;
    // The gates open before m_isChanging falls. Otherwise the next Change could shut them first,
    // and this one would open them again.
    if (m_areShut)
        for (TaskBook* const book : m_s.m_books()) book->open(Gate::Loading);
    {
        std::lock_guard<std::mutex> lock(m_s.m_mutex);
        m_s.m_isChanging = m_s.m_isExchanging = false;
    }
    m_s.m_changed.notify_all();
}

bool Sessions::Change::isLate() const { return Clock::now() >= m_end; }

bool Sessions::Change::isWanted() const {
    return m_isNext && !m_s.isOutdated(m_turn) && !(m_isUnwanted && m_isUnwanted());
}

// Here hold() would wait for this very change. The result has to be let go before awaitRest(),
// which waits for this entry, too.
Sessions::Held Sessions::Change::stay() const {
    std::lock_guard<std::mutex> lock(m_s.m_mutex);
    return m_s.holdThis(m_s.m_session);
}

template <class Look>
bool Sessions::Change::await(const Look& look) const {
    while (isWanted() && !isLate() && !ProcessEnd::hasBegun())
        if (look()) return true;
    return false;
}

bool Sessions::Change::awaitRest(const std::function<void()>& calm) {
    if (!isWanted()) return false;
    const Books books = m_s.m_books();
    m_areShut = true;
    for (TaskBook* const book : books) book->shut(Gate::Loading);
    const auto isUnheld = [&] {
        std::unique_lock<std::mutex> lock(m_s.m_mutex);
        return m_s.m_changed.wait_for(lock, LookAgain, [&] { return !m_s.isHeld(); });
    };
    const auto isIdle = [&](milliseconds limit) {
        if (calm) calm();
        return std::all_of(books.begin(), books.end(), [limit](const TaskBook* book) {
            return book->awaitRuns(Direction::Up, limit) && book->awaitRuns(Direction::Down, limit);
        });
    };
    const auto begin = [&] {  // false if a thread holds the session again; then the wait goes on
        std::lock_guard<std::mutex> lock(m_s.m_mutex);
        return m_s.m_isExchanging = !m_s.isHeld();
    };
    // The second isIdle() runs calm() again after the runs have ended, and asks all books anew
    // without waiting. isWanted() is repeated because a newer turn may have come during the last
    // look.
    if (await([&] { return isUnheld() && isIdle(LookAgain) && isIdle(milliseconds(0)) && begin(); }) && isWanted())
        return true;
    // Calls calm() once more, because it hasn't run at all if a thread has held the session all the time. It isn't
    // needed if a newer login or logout replaces this one.
    if (calm && !m_s.isOutdated(m_turn)) calm();
    return false;
}

void Sessions::Change::end() {
    std::lock_guard<std::mutex> lock(m_s.m_mutex);
    // Threads may still have this session, in a hook or after a login's time-out. Their entries
    // keep the object alive, and isOver tells them.
    if (m_s.m_session) m_s.m_session->isOver = true;
    m_s.m_session.reset();
}

Sessions::Held Sessions::Change::begin(const QString& account, int userId) {
    end();
    std::lock_guard<std::mutex> lock(m_s.m_mutex);
    m_s.m_session.reset(new DiskSession{account, userId});
    return m_s.holdThis(m_s.m_session);
}
