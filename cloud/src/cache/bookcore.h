#pragma once
// What the task book consists of: an entry for each task, a family for each folder, and the tables to find them.
// Included by the sources of the book and of the runs only; the book's mutex guards all of it.
#include <array>
#include <condition_variable>
#include <list>
#include <numeric>
#include <set>

#include "base/async/fairmutex.h"
#include "cache/folderstatscounter.h"
#include "cache/pagerank.h"
#include "cache/taskstore.h"

// How one task counts in its root, and all of a root's together.
struct Counted {
    // By FolderStatsCounter::Kind, but what was stopped stands apart from what is finished.
    static constexpr int Stopped = FolderStatsCounter::Uploading + 1, Parts = Stopped + 1;
    int part = FolderStatsCounter::Waiting;
    bool isStray = false;  // an upload that waits with an error: somebody has written one of the two
    bool isPausing = false;
    bool isLimited = false;       // it counts against the limit of uploads
    bool isOpenDownload = false;  // it counts against that of downloads
    bool isListed = false;        // among what has been finished
    bool isMadeFolder = false;    // at the service
    int place = Hidden;           // in pages
    qint64 size = 0, done = 0;
    bool operator==(const Counted& o) const {
        return part == o.part && isStray == o.isStray && isPausing == o.isPausing && isLimited == o.isLimited &&
               isOpenDownload == o.isOpenDownload && isListed == o.isListed && isMadeFolder == o.isMadeFolder &&
               place == o.place && size == o.size && done == o.done;
    }

    // The places of a page: for each rank those without an error, then those that a failed folder hides.
    static constexpr int Hidden = 2 * pages::Ranks, Places = Hidden + 1;
    static int placeOf(int rank, bool hasError) { return rank == pages::Hidden ? Hidden : 2 * rank + hasError; }
};
struct Tally {
    std::array<int, Counted::Parts> files{}, folders{};
    std::array<qint64, Counted::Parts> sizes{}, bytes{};  // of the files, and what has been transferred of them
    int strays = 0, pausing = 0, limited = 0, listed = 0, madeFolders = 0;

    void add(const Counted& task, bool isFolder, int sign) {
        const auto part = size_t(task.part);
        (isFolder ? folders : files)[part] += sign;
        sizes[part] += sign * task.size;
        bytes[part] += sign * task.done;
        strays += task.isStray ? sign : 0;
        pausing += task.isPausing ? sign : 0;
        limited += task.isLimited ? sign : 0;
        listed += task.isListed ? sign : 0;
        madeFolders += task.isMadeFolder ? sign : 0;
    }
    int of(int part) const { return files[size_t(part)] + folders[size_t(part)]; }
    int unfinished() const {
        return int(sum(files) + sum(folders)) - of(FolderStatsCounter::Finished) - of(Counted::Stopped);
    }
    template <class Numbers>
    static qint64 sum(const Numbers& numbers) {
        return std::accumulate(numbers.begin(), numbers.end(), qint64(0));
    }
    bool operator==(const Tally& o) const {
        return files == o.files && folders == o.folders && sizes == o.sizes && bytes == o.bytes && strays == o.strays &&
               pausing == o.pausing && limited == o.limited && listed == o.listed && madeFolders == o.madeFolders;
    }
};

// How many tasks stand at each place of a page.
using Places = std::array<int, Counted::Places>;

// What a command wants of a task; a weaker one doesn't take the place of a stronger.
enum class Pending : quint8 { None, GoOn, Click, Stop };

struct TaskBook::Entry {
    CloudFileBasePtr record;
    CloudFolder* folder = nullptr;  // the same, null for a file
    QString lsid;
    uint pathKey = 0;
    uint contentKey = 0;
    uint startTime = 0;  // in seconds
    int id = -1;
    Direction direction = Direction::Up;
    bool isMade = false;  // a folder that is there: at the service, or on the disk
    bool isHeldByPerson = false;
    bool isCalled = false;   // somebody wants it: its key has been put on a queue
    bool isAsleep = false;   // at the top: it has been loaded, and nobody has started it or anything below it
    bool isAtTop = true;     // no folder is above it
    bool isLeftOut = false;  // stopped by itself: its folder is smaller without it
    bool isParked = false;
    bool isHiddenByPath = false;
    QString parkedBelow;
    Counted counted;
    pages::Standing standing;  // at the top

    Family* own = nullptr;                       // of a folder: what lies below it; not in a flat book
    Family* parent = nullptr;                    // null at the top
    Family* root = nullptr;                      // of the folder task that it was made for
    Entry *previous = nullptr, *next = nullptr;  // in its parent's list
    Stretch* stretch = nullptr;                  // of that list
    quint64 calledIn = 0;                        // the step that queued it last
    quint64 commandedIn = 0;                     // that of the last command that means it
    Pending pending = Pending::None;             // that command is about to come to it
    bool isStartedBelow = false;                 // something in it has been started since that began

    bool isFolder() const { return folder; }
    bool isRoot() const { return own && isAtTop; }
    task::State state() const { return task::state(record->status); }
    bool isOver() const { return task::isOver(state()); }
    bool hasFailed() const { return state() == task::State::Held && record->error != 0; }
    bool isScanned() const { return !isRoot() || record->scanFinished == 1; }
};

// Neighbours in a folder's list. Pages pass a stretch at a time until they find whom they look for.
struct TaskBook::Stretch {
    static constexpr int MostEntries = 256;
    Entry* first = nullptr;
    int size = 0;
    Places places{};
};

// What belongs to a folder, whether or not the book has the folder itself: children may come before it.
struct TaskBook::Family {
    QString lsid;
    Entry* folder = nullptr;
    Entry *first = nullptr, *last = nullptr;                  // directly below, in order of their coming
    std::list<Stretch> stretches;                             // of the same list
    Places places{};                                          // of all in it
    Family *firstFolder = nullptr, *lastFolder = nullptr;     // the folders in it, in the same order
    Family *previousFolder = nullptr, *nextFolder = nullptr;  // this one's neighbours among those of its parent
    int members = 0;                                          // entries that point here; without any it goes
    Tally tally;                                              // of all who name it as their root
    struct NewestFirst {
        bool operator()(const Entry* a, const Entry* b) const {
            return a->startTime != b->startTime ? a->startTime > b->startTime : a < b;
        }
    };
    std::set<const Entry*, NewestFirst> finished;  // of the same
    bool isShown = true;  // the folder's record follows the tally; not yet while its tasks are being loaded
};

struct TaskBook::Core {
    struct Side {
        quint64 era = 1, click = 1;
        bool isAllPaused = false;  // by that click
        bool isCleared = false;
    };
    Side& way(Direction direction) { return ways[int(direction)]; }
    Era eraOf(Direction direction) { return {way(direction).era, way(direction).click}; }

    Core(TaskStore& tasks, Shape shape) : store(tasks), shape(shape) {}
    ~Core() { qDeleteAll(families); }

    FairMutex mutex;
    std::condition_variable_any runEnded;
    TaskStore& store;
    const Shape shape;
    bool hasFolders() const { return shape != Shape::Flat; }
    bool listsFiles() const { return shape != Shape::Tree; }
    // A person sees, holds and starts files only: their folders are made and looked into all the same.
    bool hidesFolders() const { return shape == Shape::Files; }
    bool isHidden(const Entry& e) const { return e.folder && hidesFolders(); }
    bool isHeldWhole(const Entry& folder) const { return folder.isHeldByPerson && !hidesFolders(); }
    std::map<QString, std::unique_ptr<Entry>> entries;  // in order
    QHash<QString, Entry*> byLsid;                      // the same, found at once
    QHash<int, Entry*> byId;
    QMultiHash<uint, Entry*> byPath;  // these two hold hashes: the records have the texts
    QHash<QString, Family*> families;
    QMultiHash<uint, Entry*> byContent;  // downloads by their ids at the service, uploads by their paths
    struct ById {
        bool operator()(const Entry* a, const Entry* b) const {
            return a->id != b->id ? a->id < b->id : a->lsid < b->lsid;
        }
    };
    std::set<Entry*, ById> tops[2];  // of each direction; all tasks where lists show files
    struct Parked {                  // uploads that wait for one folder
        static constexpr int MostLooks = 10;
        QSet<Entry*> tasks;
        int looksForPath = 0;  // in a shared space its id alone isn't enough
        QVector<Entry*> inOrder() const;
    };
    QHash<QString, Parked> parked;  // by the folder's key
    struct Lists {                  // of an account, as pages show them
        std::set<Entry*, ById> shown[2];
        TopSums sums[2];  // of those
        std::set<const Entry*, Family::NewestFirst> ended;
        std::set<Entry*, ById> running[2];  // of those that are shown
    };
    QHash<int, Lists> lists;
    std::map<QString, Entry*> roots;  // folders at the top
    int openDownloads = 0;
    QHash<QString, TaskRun*> runs;  // they outlive the entries
    QHash<QString, TaskScanPtr> scans;
    QHash<QString, Qt::HANDLE> scanThreads;
    QHash<Qt::HANDLE, int> waitingThreads;  // in awaitRuns(), and how often
    QSet<QString> askedScans;
    Side ways[2];
    bool uploadsArePaused = false;
    bool isLoading = false;
    quint64 steps = 0, exchanges = 0;  // the last counts how often all entries have become others
    QSet<QString> commanded;           // folders with so much in them that a command is still at it
    int longCommands = 0;              // that are at their lists and have let others in
    int waitingClears = 0;             // for the end of those
    std::condition_variable_any commandEnded;

    Entry* find(const QString& lsid) const { return byLsid.value(lsid); }
    Tasks recordsOf(Direction direction) const;  // in the lists
    Entry* onItsWay(const CloudFileBase& asked) const;
    const Entry* newest(int accountId, const QString& localPath, const QString& seqNo, const QString& parent) const;
    static Entry* parentOf(const Entry& e) { return e.parent ? e.parent->folder : nullptr; }
    static Entry* rootOf(const Entry& e) { return e.root ? e.root->folder : nullptr; }
    static Entry& topOf(Entry& e) { return rootOf(e) ? *rootOf(e) : e; }
    static void noteCall(Entry& e) {  // from now on it also goes on when a gate has opened again
        e.isCalled = true;
        topOf(e).isAsleep = false;
    }
    static bool isTopOver(const Entry& e) { return rootOf(e) ? rootOf(e)->isOver() : e.isAtTop && e.isOver(); }

    // ---- coming and going ----
    enum class Show { Now, Later };  // a folder's counters, in its record
    Entry& insert(const CloudFileBasePtr& task, Show show = Show::Now);
    void growInTurn();
    void erase(Entry& e);
    void swapTasks(Core& other);
    void indexAgain(Entry& e);  // its path, parent or root may have changed
    QString parentKey(const CloudFileBase& task) const { return hasFolders() ? task.getplsid() : QString(); }
    QString rootKey(const CloudFileBase& task) const;
    void setId(Entry& e, int id);

    // ---- counting ----
    Counted measure(const Entry& e) const;
    bool count(Entry& e);  // compares with the record; true when something had changed
    template <class Change>
    void change(const QString& lsid, Change change) {  // a step that makes nothing due
        std::lock_guard lock(mutex);
        Entry* const e = find(lsid);
        if (!e) return;
        change(*e);
        count(*e);
    }
    void show(const Family& root);
    bool list(Entry& e);       // at the top: the same for its lists
    void reopen(Entry& root);  // something has come into it that isn't done

    // ---- walks, breadth first ----
    static QVector<const Family*> familiesFrom(const Entry& folder);  // its own, and those of all folders below it
    static QVector<Entry*> below(const Entry& folder);
    static bool isStopped(const Entry* folder);  // or one above it; null: no
    // The folder above that a person holds, or that couldn't be made.
    Entry* blocker(const Entry& e) const;
    // Where folders are hidden their files are held one by one, and a held folder means what is still to be found in it.
    bool comesHeld(const Entry& e) const;
    static bool isNeeded(const Entry& e);
    // With what an upload fails whose folder has failed with the code. Where each file is listed it doesn't blame its own name.
    qint64 errorBelow(const Entry& e, qint64 code) const {
        return hidesFolders() && !e.folder ? task::ofFileBelow(code) : code;
    }

    void park(Entry& e);
    void unpark(Entry& e);

    bool isBusy(const QString& lsid) const { return runs.contains(lsid) || scans.contains(lsid); }
    bool isOpen(const Entry& e) { return !isLoading && !way(e.direction).isCleared; }
    // Is anything left to do for the task itself? A root's status is a summary of what lies below, so it isn't
    // asked.
    bool waits(const Entry& e) const {
        if (!e.isRoot()) return e.state() == task::State::Waiting;
        return e.isCalled && !isHeldWhole(e) && !e.isOver() && (!e.isMade || !e.isScanned());
    }

    static uint keyOf(const QString& first, const QString& second) { return qHash(second, qHash(first)); }
    static uint startTimeOf(const CloudFileBase& task) { return task.gettaskStartTime().toTime_t(); }

private:
    Family* join(const QString& lsid);
    void leave(Family*& family);
    void link(Entry& e);
    void unlink(Entry& e);
    void linkBelow(const Entry& folder);  // it has come after them, or goes before
    static void append(Entry& e, Family& parent);
    static void takeOut(Entry& e, Family& parent);
    void sumUp(const Entry& e, int sign);  // adds what it counts as, or takes it away
    void sumUpList(Entry& e, int sign);
    static void showIn(CloudFolder& folder, const Family& root);
    bool isBelowItself(const Entry& folder, const Family& parent) const;
};
