#pragma once
// Tells whose tasks a façade has loaded, and keeps logins and logouts from exchanging them while a thread works on
// them. Each façade has one object of this class. But no thread holds a session of the classic façade: there, the
// object only makes a login wait for an earlier logout.
//
// A session lasts from the login of an account until its tasks are removed. A thread that adds or changes tasks holds
// the session meanwhile:
//
//     const Sessions::Held session = sessions.hold();  // may be null
//
// A login or a logout is a Change. Only one takes place at a time. Before it exchanges the tasks, it waits until no
// thread holds the session and no task has a run. If that takes too long, a logout gives up, but a login exchanges them
// anyway. A newer login makes older logins and logouts give up; a newer logout does that only with older logins.
//
//     const Sessions::Turn turn = sessions.turn(Sessions::Logout);  // at once: the order of these calls counts
//     Sessions::Change change(sessions, turn, LongestLogout);
//     if (!change.awaitRest()) return false;  // the account stays
//     change.end();                           // from here on, requests of this session are refused
//
// A change doesn't wait for threads that are in a hook. There the host may wait for the change, or make it itself.
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>

#include "cache/taskbook.h"

struct DiskSession {
    const QString account;
    const int userId;
    mutable std::atomic<bool> isOver{false};  // true: its tasks are being removed, or are gone
};

class Sessions {
public:
    using Books = std::vector<TaskBook*>;
    using Held = std::shared_ptr<const DiskSession>;  // while a thread keeps one, logins and logouts wait

    explicit Sessions(std::function<Books()> books) : m_books(std::move(books)) {}

    // Return the session. Null: no account is logged in, or a login or logout takes too long. hold() waits until a
    // login or logout has ended. holdForClick() is for commands on loaded tasks: it waits only while these are being
    // removed or loaded. A thread that already holds the session doesn't wait, except in a hook.
    Held hold();
    Held holdForClick();
    bool isHeldByMe() const;
    bool isAboutToEnd() const;  // true: a login or logout waits for this session, so don't wait for the service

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
        // Waits until earlier logins and logouts have ended. awaitRest() gives up when `limit` has passed since this
        // call, or when isUnwanted() returns true.
        Change(Sessions& sessions, const Turn& turn, std::chrono::milliseconds limit,
               std::function<bool()> isUnwanted = {});
        ~Change();  // opens the gate Loading, which awaitRest() shuts
        Change(const Change&) = delete;
        Change& operator=(const Change&) = delete;

        bool isWanted() const;  // false: this login or logout has to give up, for example because of a newer login
        Held stay() const;      // holds the present session; null if there is none
        // Revokes all runs, lets no new ones begin, and waits until they have ended and no thread holds the session.
        // Returns false if that takes too long, or if isWanted() is false. While it waits for the runs, it calls calm()
        // again and again. For example, calm() can empty the queues, because threads may put keys back when they let go
        // of tasks.
        bool awaitRest(const std::function<void()>& calm = {});
        void end();  // ends the session; to be called before its tasks are removed
        Held begin(const QString& account, int userId);

    private:
        using Clock = std::chrono::steady_clock;
        bool isLate() const;
        template <class Look>
        bool await(const Look& look) const;

        Sessions& m_s;
        const Turn m_turn;
        const Clock::time_point m_end;
        const std::function<bool()> m_isUnwanted;
        bool m_isNext = false, m_areShut = false;
    };

private:
    struct Holder {
        Qt::HANDLE thread;
        std::shared_ptr<const DiskSession> session;
    };
    Held holdWhen(const std::function<bool()>& isFree);
    // The caller of these three holds `m_mutex`.
    bool isHeld() const;
    const Holder* own() const;  // this thread's entry; null in a hook, as logins and logouts don't wait for hooks
    Held holdThis(const std::shared_ptr<const DiskSession>& session);

    const std::function<Books()> m_books;
    mutable std::mutex m_mutex;  // guards everything below
    std::condition_variable m_changed;
    std::shared_ptr<const DiskSession> m_session;
    std::list<Holder> m_holders;
    // m_isExchanging: all threads have let go of the session, and a login or logout exchanges the tasks now. Meanwhile
    // holdForClick() waits, too.
    bool m_isChanging = false, m_isExchanging = false;
    quint64 m_turns = 0, m_lastLogin = 0, m_lastLogout = 0;
};

Sessions& diskSessions();  // of the façade for the disk and the mounted drive
