#pragma once
// Who begins next: a line of keys, and threads that work on them, as many at a time as there are places.
//
// First comes what somebody waits for to open it. Then files by themselves and those in folders take turns, so that no
// document waits until a whole folder is through. Folders go one after the other: the one that has begun, then the oldest.
// Large files have only some of the places. Whoever may not begin holds up nobody: the next one that may does.
//
// A key is a hint: whoever gets it finds out whether there is anything to do. Who has taken small ones along and doesn't get
// to them puts them back in front. Threads come when something may begin, and end when nothing has for a minute.
//
// Any thread may call any member. Nothing foreign is called under the lock.
#include <QHash>
#include <QStringList>
#include <array>
#include <bitset>
#include <chrono>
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
        qint64 folder = NoFolder;  // that was asked for with this file in it; older ones have lower numbers, from 1
        bool isGathering = false;
        bool isToOpen = false;
    };
    using KindOf = std::function<Kind(const QString& key)>;  // asked when a key comes
    using Work = std::function<void(const QString& key)>;

    // Without work of its own the line gives turns to other threads alone.
    Turns(const char* threads, Places places, KindOf kindOf, Work work = {});

    // ---- the line ----
    enum At { Back, Front };
    void put(const QStringList& keys, At at = Back);  // one that waits keeps its place, unless it is to be opened now
    void remove(const QStringList& keys);
    void clear();
    bool contains(const QString& key) const;
    int size() const;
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
    using Place = std::pair<qint64, qint64>;  // group and number in it
    using Line = std::map<Place, QString>;
    using Next = const Line::value_type*;                         // null: none
    enum Group : qint64 { ToOpen, Alone, BackInFront, Folders };  // from the last one on one for each folder
    using Sizes = std::bitset<3>;
    enum Size { Gathering, Small, Large };
    static Size sizeOf(const Kind& kind) { return kind.isLarge ? Large : kind.isGathering ? Gathering : Small; }
    static qint64 groupOf(const Kind& kind, At at);
    struct Waiting {
        Kind kind;
        Place place;
    };
    struct Turn {
        QString key;
        Size size;
        qint64 folder;
    };

    // With the lock held.
    Next first(const Sizes& sizes, qint64 group, qint64 lastGroup) const;
    Next firstOf(qint64 folder, const Sizes& sizes) const { return first(sizes, Folders + folder, Folders + folder); }
    Next nextInFolders(const Sizes& sizes) const;
    Next next(const Sizes& sizes) const;
    Sizes sizesThatMay() const;
    QString take(const Sizes& sizes, bool hasTurn = false);  // empty: none
    QString takeTurn();
    void goOnWith(qint64 folder);
    void leave(const QString& key);
    int atWork(Size size) const;

    void callThread();  // if anything may begin
    void work();
    void ended(const QString& key);

    const KindOf m_kindOf;
    const Work m_work;
    mutable std::mutex m_mutex;   // guards all below
    std::array<Line, 3> m_lines;  // by size
    QHash<QString, Waiting> m_waiting;
    qint64 m_front = 0, m_back = 0;
    Places m_places;
    std::vector<Turn> m_turns;     // the oldest first
    bool m_isFoldersTurn = false;  // when files by themselves may begin, too
    qint64 m_folder = NoFolder;    // whose files go before those of others
    std::chrono::steady_clock::time_point m_folderSeen;
    int m_openers = 0;
    bool m_isStopped = false;
    ThreadPool m_threads;  // last: they end before the rest goes
};
