#pragma once
// Who begins next: a line of keys, and threads that work on them, as many at a time as there are places.
//
// The first in line begins. Large files have only some of the places, and while these are taken the first small one
// begins instead; so a small file waits for other small ones at most. The files of a folder go before those of the next
// one, unless none of them may begin. Single files keep their place in the line.
//
// A key is a hint: whoever gets it finds out whether there is anything to do. Who has taken small ones along and doesn't get
// to them puts them back in front. Threads come when something may begin, and end when nothing has for a minute.
//
// Any thread may call any member. Nothing foreign is called under the lock.
#include <QHash>
#include <QStringList>
#include <array>
#include <bitset>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "base/api.h"
#include "base/async/bell.h"
#include "base/async/threadpool.h"

class CLOUD_API Turns {
public:
    struct Places {
        int large, small;               // small ones also take what large ones leave free
        int gathering = large + small;  // of these, for files of which one takes others along
        int all() const { return large + small; }
    };
    static constexpr qint64 NoFolder = 0;
    struct Kind {
        bool isLarge = false;
        qint64 folder = NoFolder;  // that it goes with; lower numbers go first
        bool isGathering = false;
    };
    using KindOf = std::function<Kind(const QString& key)>;  // asked when a key comes
    using Work = std::function<void(const QString& key)>;

    // Without work of its own the line gives turns to other threads alone.
    Turns(const char* threads, Places places, KindOf kindOf, Work work = {});

    // ---- the line ----
    enum At { Back, Front };
    void put(const QStringList& keys, At at = Back);  // one that waits already keeps its place
    void remove(const QStringList& keys);
    void clear();
    bool contains(const QString& key) const;
    int size() const;
    Places waiting() const;           // how many of each size
    QStringList keys() const;         // in any order
    QStringList takeSmall(int most);  // to go along with a small one, without places of their own
    QString takeNow();                // the first, whatever its size; empty: none
    QString take();                   // waits for it; empty once the line is stopped

    // ---- who works ----
    void open();   // the work is done until this has been closed as often
    void close();  // what has begun goes on; the line stays
    Places places() const;
    void setPlaces(Places places);
    QStringList inWork() const;
    Places atWork() const;  // how many of each size
    bool waitForIdle(std::chrono::milliseconds limit) { return m_threads.waitForIdle(limit); }
    bool stop(std::chrono::milliseconds limit);  // for the end of the process; false: somebody still works

    // For threads of one's own: the next one that may begin, or nothing.
    QString begin();
    void end(const QString& key);

    Bell bell;  // rung when keys come or go, a turn has ended, or there are other places

private:
    using Lock = std::lock_guard<std::mutex>;
    using Line = std::map<qint64, QString>;  // by place
    using Sizes = std::bitset<3>;
    enum Size { Gathering, Small, Large };
    static Size sizeOf(const Kind& kind) { return kind.isLarge ? Large : kind.isGathering ? Gathering : Small; }
    using Folder = std::array<Line, 3>;  // by size
    struct Waiting {
        Kind kind;
        qint64 place;
    };
    struct Turn {
        QString key;
        Size size;
    };

    // With the lock held; null or empty: none.
    const QString* next(const Sizes& sizes) const;
    const QString* nextThatMay() const;
    QString take(const Sizes& sizes);
    QString takeTurn();
    void leave(const QString& key);
    int atWork(Size size) const;

    void callThread();  // if anything may begin
    void work();
    void ended(const QString& key);

    const KindOf m_kindOf;
    const Work m_work;
    mutable std::mutex m_mutex;  // guards all below
    std::map<qint64, Folder> m_folders;
    QHash<QString, Waiting> m_waiting;
    int m_largeWaiting = 0;
    qint64 m_front = 0, m_back = 0;
    Places m_places;
    std::vector<Turn> m_turns;
    int m_openers = 0;
    bool m_isStopped = false;
    ThreadPool m_threads;  // last: they end before the rest goes
};
