#pragma once
// Whose transfers are here, and whether that still holds. Each façade has one of these, and nothing else decides it.
//
// Whoever makes or changes tasks holds the session meanwhile, and waits when it is about to change:
//
//     const Sessions::Held session = sessions.hold();  // null: nobody is here
//
// A login or a logout is a Change. There is one at a time; it waits until nobody holds the session and nothing runs, then
// takes the tasks away and brings the next ones. A newer login ends those before it, and a logout the logins before it:
//
//     const Sessions::Turn turn = sessions.turn(Sessions::Logout);  // first thing when the host calls
//     Sessions::Change change(sessions, turn, LongestLogout);
//     if (!change.awaitRest()) return false;  // he stays
//     change.end();                           // from here on whoever still has a request is refused
//
// A thread that is in a hook holds nobody up: the host may be waiting there for the change, or make it itself.
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>

#include "cache/taskbook.h"

struct Session {
    const QString account;
    const int userId;
    mutable std::atomic<bool> isOver{false};  // his tasks have gone
};

class Sessions {
public:
    using Books = std::vector<TaskBook*>;
    using Held = std::shared_ptr<const Session>;  // a change waits until it is released

    explicit Sessions(std::function<Books()> books) : m_books(std::move(books)) {}

    Held hold();                // a thread that has one gets the same again, at once
    Held holdForClick();        // the same; it means what is here, so a change that still waits for others lets it in
    bool isHeldByMe() const;    // by this thread
    bool isAboutToEnd() const;  // a change waits for its holders: none of them should wait for the service

    enum Kind { Login, Logout };
    struct Turn {
        Kind kind;
        quint64 number;
    };
    Turn turn(Kind kind);
    bool isOutdated(const Turn& turn) const;
    bool hasLoggedOutSince(const Turn& turn) const;

    class Change {
    public:
        // Waits for those before it.
        Change(Sessions& sessions, const Turn& turn, std::chrono::milliseconds limit,
               std::function<bool()> isUnwanted = {});
        ~Change();  // transfers may go on
        Change(const Change&) = delete;
        Change& operator=(const Change&) = delete;

        bool isWanted() const;  // false: a newer one has ended it
        Held stay() const;      // the session as it is; null: nobody's
        // Until nobody holds the session and nothing runs, which nothing new does any more. False: it isn't wanted, or time is
        // up. Whatever could keep them busy goes by calm(), again and again: some put it back while they let go. It also goes when
        // time is up.
        bool awaitRest(const std::function<void()>& calm = {});
        void end();  // the session: before its tasks go
        Held begin(const QString& account, int userId);

    private:
        using Clock = std::chrono::steady_clock;
        bool isLate() const;
        template <class Look>
        bool await(const Look& look) const;

        Sessions& s;
        const Turn m_turn;
        const Clock::time_point m_end;
        const std::function<bool()> m_isUnwanted;
        bool m_isNext = false, m_areShut = false;
    };

private:
    struct Holder {
        Qt::HANDLE thread;
        std::shared_ptr<const Session> session;
    };
    Held holdWhen(const std::function<bool()>& isFree);
    bool isHeld() const;        // with the lock, as the next two
    const Holder* own() const;  // what this thread has, unless it is in a hook
    Held holdThis(const std::shared_ptr<const Session>& session);

    const std::function<Books()> m_books;
    mutable std::mutex m_mutex;  // guards the rest
    std::condition_variable m_changed;
    std::shared_ptr<const Session> m_session;
    std::list<Holder> m_holders;
    bool m_isChanging = false, m_isExchanging = false;  // the latter from the end of the wait on
    quint64 m_turns = 0, m_lastLogin = 0, m_lastLogout = 0;
};

Sessions& diskSessions();  // of the façade for the disk and the mounted drive
