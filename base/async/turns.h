#pragma once
// Decides which file is transferred next. Turns has a waiting line of task keys, and threads that work on them. The
// number of places limits how many threads work at the same time.
//
// The order is:
// - First come files that the user wants to open and is waiting for.
// - Then single files and files in folders alternate, so that a document doesn't wait until a whole folder is done.
// - Folders follow one after the other: the one that has begun comes first, then the oldest.
// - Large files can use only some of the places. While these are taken, smaller files overtake them.
//
// A key only says that there may be work, so the thread that gets it has to check. A thread can take more small files
// along (takeSmall()). If it doesn't transfer all of them, it puts the others back in front of the line. Threads are
// started when a key may begin, and end after a minute without work.
//
// Any thread may call any member. The lock is never held during a call of KindOf or Work.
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

namespace cloudcore {

class CLOUD_API Turns {
public:
    // Each thread that works on a file needs a place. Small files can also use free places of large files.
    struct Places {
        int large, small;
        int gathering = large + small;  // the most places that files with isGathering can use
        int all() const { return large + small; }
    };
    static constexpr qint64 NoFolder = 0;
    struct Kind {
        bool isLarge = false;
        // The number of the requested folder that contains the file. Older requests have lower numbers, from 1.
        qint64 folder = NoFolder;
        bool isGathering = false;  // the thread that works on the file takes more small files along
        bool isToOpen = false;     // the user wants to open the file and is waiting for it
    };
    using KindOf = std::function<Kind(const QString& key)>;  // called when a key is added
    using Work = std::function<void(const QString& key)>;

    // Without `work`, this object starts no threads. Then the caller's own threads get the keys by take() or begin().
    Turns(const char* threads, Places places, KindOf kindOf, Work work = {});

    // ---- the line ----
    enum At { Back, Front };
    // Adds keys. A key that already waits keeps its place, unless the user now wants to open its file.
    void put(const QStringList& keys, At at = Back);
    void remove(const QStringList& keys);
    void clear();
    bool contains(const QString& key) const;
    int size() const;
    QStringList keys() const;  // in any order
    // These three take keys no matter how many files are already in work.
    QStringList takeSmall(int most);  // takes more small files, for a thread that already works on one
    QString takeNow();                // takes the first key; empty if there is none
    QString take();                   // waits until there is a key, and takes it; empty after stop()

    // ---- threads and places ----
    // The threads of this object work while open() has been called more often than close(). After the last close(),
    // work that has begun goes on, and the other keys keep waiting.
    void open();
    void close();
    Places places() const;
    void setPlaces(Places places);
    QStringList inWork() const;
    Places atWork() const;  // how many large and small files are in work
    bool waitForIdle(std::chrono::milliseconds limit) { return m_threads.waitForIdle(limit); }
    bool stop(std::chrono::milliseconds limit);  // for the end of the process; false: work still runs

    // For threads of the caller: begin() returns the next key that may begin, or an empty text. end() frees its place.
    QString begin();
    void end(const QString& key);

    Bell bell;  // rings when keys are added or removed, when work has ended, and when the places change

private:
    using Lock = std::lock_guard<std::mutex>;
    using Place = std::pair<qint64, qint64>;  // where a key waits: its group, and its order within the group
    using Line = std::map<Place, QString>;
    using Next = const Line::value_type*;                         // the next key in a line, or null
    enum Group : qint64 { ToOpen, Alone, BackInFront, Folders };  // Folders + n is the group of folder n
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

    // The caller of the functions in this block holds m_mutex.
    Next first(const Sizes& sizes, qint64 group, qint64 lastGroup) const;
    Next firstOf(qint64 folder, const Sizes& sizes) const { return first(sizes, Folders + folder, Folders + folder); }
    Next nextInFolders(const Sizes& sizes) const;
    Next next(const Sizes& sizes) const;
    Sizes sizesThatMay() const;
    // Takes the next key of these sizes, or returns an empty text. hasTurn: the key takes up a place (see m_turns).
    QString take(const Sizes& sizes, bool hasTurn = false);
    QString takeTurn();
    void goOnWith(qint64 folder);
    void leave(const QString& key);
    int atWork(Size size) const;

    void startWorker();  // starts a thread if a key may begin
    void work();
    void ended(const QString& key);

    const KindOf m_kindOf;
    const Work m_work;
    mutable std::mutex m_mutex;   // guards all below
    std::array<Line, 3> m_lines;  // one for each Size
    QHash<QString, Waiting> m_waiting;
    qint64 m_front = 0, m_back = 0;
    Places m_places;
    std::vector<Turn> m_turns;     // the keys that have a place, the oldest first
    bool m_isFoldersTurn = false;  // true: a file in a folder is next, even if single files wait
    qint64 m_folder = NoFolder;    // the current folder: its files go before those of other folders
    std::chrono::steady_clock::time_point m_folderSeen;  // when a file of the current folder last began or ended
    int m_openers = 0;
    bool m_isStopped = false;
    ThreadPool m_threads;  // must be the last member: it is destroyed first, and its threads use the others
};

}  // namespace cloudcore
