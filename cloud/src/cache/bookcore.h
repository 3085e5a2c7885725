#pragma once
// The data of the task book: an Entry for each task, a Family for each folder, and the tables to find them. Only the
// sources of the book and of the runs include this file. The book's mutex guards all of it.
#include <array>
#include <condition_variable>
#include <list>
#include <numeric>
#include <set>

#include "base/async/fairmutex.h"
#include "cache/folderstatscounter.h"
#include "cache/pagerank.h"
#include "cache/taskstore.h"
#include "driverules.h"
#include "speedmeter.h"

// What one task adds to the sums of the book, and to the sums and pages of the folders above it.
struct Counted {
    // `part` is a FolderStatsCounter::Kind or Stopped.
    static constexpr int Stopped = FolderStatsCounter::Uploading + 1, Parts = Stopped + 1;
    int part = FolderStatsCounter::Waiting;
    // An upload that waits although it has an error: a host may have changed its record.
    bool isStray = false;
    bool isPausing = false;
    bool isLimited = false;       // it counts for the limit of uploads (base/limits.h)
    bool isOpenDownload = false;  // it counts for the limit of downloads
    bool isListed = false;        // finishedPage() shows it
    bool isMadeFolder = false;    // an upload's folder that exists at the service and isn't stopped
    int place = Hidden;           // decides where its folder's pages show it, see placeOf()
    qint64 size = 0, done = 0;
    bool operator==(const Counted& o) const {
        return part == o.part && isStray == o.isStray && isPausing == o.isPausing && isLimited == o.isLimited &&
               isOpenDownload == o.isOpenDownload && isListed == o.isListed && isMadeFolder == o.isMadeFolder &&
               place == o.place && size == o.size && done == o.done;
    }

    // Pages sort tasks by rank (cache/pagerank.h). Each rank has two places, for tasks without and with an error: the
    // page of a failed folder can leave out tasks with an error (pages::hidesFailed()).
    static constexpr int Hidden = 2 * pages::Ranks, Places = Hidden + 1;
    static int placeOf(int rank, bool hasError) { return rank == pages::Hidden ? Hidden : 2 * rank + hasError; }
};
// The sums of all tasks below a top folder.
struct Tally {
    std::array<int, Counted::Parts> files{}, folders{};
    std::array<qint64, Counted::Parts> sizes{}, bytes{};  // the files' sizes, and how much of them has been transferred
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

// How many tasks are in each place: see Counted::placeOf().
using Places = std::array<int, Counted::Places>;

// What a command will do with a task that it hasn't reached yet. The strongest stands last, and a weaker one doesn't
// replace it. Click is a start or a pause by the user, or the pause after a failed scan. GoOn is a start by the
// library.
enum class Pending : quint8 { None, GoOn, Click, Stop };

struct TaskBook::Entry {
    CloudFileBasePtr record;
    CloudFolder* folder = nullptr;  // the same record; null for a file
    QString lsid;
    uint pathKey = 0;
    uint contentKey = 0;
    uint startTime = 0;  // in seconds since 1970
    int id = -1;
    Direction direction = Direction::Up;
    bool isMade = false;          // the folder exists: an upload's at the service, a download's on the local disk
    bool isPausedFolder = false;  // a folder that was paused by the user, or by a scan that failed
    bool isWanted = false;        // it is meant to run: if it waits, it is queued when a gate opens
    // For a task at the top: neither the task nor anything in it was queued since load(). A gate that opens skips it.
    bool isAsleep = false;
    bool isAtTop = true;     // no folder is above it
    bool isLeftOut = false;  // an upload that was stopped individually: its size no longer counts in its folder
    bool isParked = false;
    bool isHiddenByPath = false;  // a host has hidden it: shownByPath() doesn't return it
    QString parkedBelow;          // if isParked: the key of the folder that it waits for
    Counted counted;
    pages::Standing standing;  // where it stands in the user's lists

    Family* own = nullptr;                       // for a folder: what lies below it; null on the classic tree
    Family* parent = nullptr;                    // what lies in the folder above; null if there is none
    Family* root = nullptr;                      // what lies below the same top folder; null for tasks at the top
    Entry *previous = nullptr, *next = nullptr;  // in its parent's list
    Stretch* stretch = nullptr;                  // the part of that list in which it stands
    quint64 queuedIn = 0;                        // the last step that queued it
    quint64 commandedIn = 0;                     // the last step whose command applies to it
    Pending pending = Pending::None;             // what that command will do when it reaches the task
    bool isStartedBelow = false;                 // the user has started something below it since that command began

    bool isFolder() const { return folder; }
    bool isRoot() const { return own && isAtTop; }
    task::State state() const { return task::state(record->status); }
    bool isOver() const { return task::isOver(state()); }
    bool hasFailed() const { return state() == task::State::Held && record->error != 0; }
    // True if the folder's contents couldn't be listed.
    bool isUnread() const { return folder && hasFailed() && record->scanFinished == SCAN_INCOMPLETE; }
    bool isScanned() const { return !isRoot() || record->scanFinished == SCAN_COMPLETE; }
};

// Neighbouring tasks in a folder's list, and how many of them are in each place. So the search for the first task of a
// page can skip them all at once.
struct TaskBook::Stretch {
    static constexpr int MostEntries = 256;
    Entry* first = nullptr;
    int size = 0;
    Places places{};
};

// What lies below a folder. The folder itself may not be in the book yet, as tasks in it can be added first.
struct TaskBook::Family {
    QString lsid;
    Entry* folder = nullptr;
    Entry *first = nullptr, *last = nullptr;                  // the tasks directly in it, in the order of link() calls
    std::list<Stretch> stretches;                             // the same list in parts, to find a page faster
    Places places{};                                          // how many tasks of this list are in each place
    Family *firstFolder = nullptr, *lastFolder = nullptr;     // the folders in the same list, in the same order
    Family *previousFolder = nullptr, *nextFolder = nullptr;  // its neighbours in the parent's list of folders
    // How many of the pointers Entry::own, parent and root lead here. When the last one goes, the family is deleted.
    int members = 0;
    Tally tally;       // of all tasks below this top folder
    SpeedMeter speed;  // of the same tasks
    struct NewestFirst {
        bool operator()(const Entry* a, const Entry* b) const {
            return a->startTime != b->startTime ? a->startTime > b->startTime : a < b;
        }
    };
    std::set<const Entry*, NewestFirst> finished;  // what finishedPage() shows below this top folder
    bool isShown = true;  // the folder's record shows the tally; on the disk, false between load() and showCounters()
};

struct TaskBook::Core {
    struct Side {
        quint64 era = 1, click = 1;
        bool isAllPaused = false;  // the last click was "pause all"
        bool isStopped = false;    // the gate StopUploads or StopDownloads is shut
    };
    Side& side(Direction direction) { return sides[int(direction)]; }
    Era eraOf(Direction direction) { return {side(direction).era, side(direction).click}; }

    Core(TaskStore& tasks, const DriveRules& rules) : store(tasks), rules(rules) {}
    ~Core() { qDeleteAll(families); }

    FairMutex mutex;
    std::condition_variable_any runEnded;
    TaskStore& store;
    const DriveRules rules;
    bool isPausedWhole(const Entry& folder) const { return folder.isPausedFolder && rules.pausesFolders; }
    std::map<QString, std::unique_ptr<Entry>> entries;  // by lsid, in order
    QHash<QString, Entry*> byLsid;                      // the same, for a fast look-up
    QHash<int, Entry*> byId;
    // The key is a hash of local path and batch number. Two different tasks can have the same hash, so compare the
    // record, too.
    QMultiHash<uint, Entry*> byPath;
    QHash<QString, Family*> families;
    // The key is a hash as well: of a download's id at the service, or of an upload's local path.
    QMultiHash<uint, Entry*> byContent;
    struct ById {
        bool operator()(const Entry* a, const Entry* b) const {
            return a->id != b->id ? a->id < b->id : a->lsid < b->lsid;
        }
    };
    std::set<Entry*, ById> tops[2];  // for each direction the tasks at the top; on the mounted drive all tasks
    struct Parked {                  // the uploads that wait for one folder
        static constexpr int MostLooks = 10;
        QSet<Entry*> tasks;
        // How many checks have found the folder's id at the service, but no path. Uploads to families and groups need
        // both, and fail after MostLooks checks.
        int looksForPath = 0;
        QVector<Entry*> inOrder() const;
    };
    QHash<QString, Parked> parked;  // by the folder's key
    struct Lists {                  // the lists that the user of an account sees
        std::set<Entry*, ById> shown[2];
        TopSums sums[2];  // of the tasks in `shown`
        std::set<const Entry*, Family::NewestFirst> ended;
        std::set<Entry*, ById> running[2];  // the running tasks in `shown`
        SpeedMeter speeds[2];               // of all the account's files, also those in folders
    };
    QHash<int, Lists> lists;
    std::map<QString, Entry*> roots;  // the top folders
    int openDownloads = 0;
    QHash<QString, TaskRun*> runs;  // a run may outlive its task's entry
    QHash<QString, TaskScanPtr> scans;
    QHash<QString, Qt::HANDLE> scanThreads;
    QHash<Qt::HANDLE, int> waitingThreads;  // threads in awaitRuns(): they don't wait for each other's runs
    QSet<QString> askedScans;               // folders whose scan was asked for but hasn't begun
    Side sides[2];
    bool uploadsArePaused = false;     // the gate PauseUploads is shut
    bool isLoading = false;            // the gate Loading is shut
    quint64 steps = 0, exchanges = 0;  // exchanges: how often all entries were replaced
    QSet<QString> commanded;           // folders in which a long command hasn't reached every task yet
    int longCommands = 0;              // commands that have released the mutex and aren't done yet
    int waitingClears = 0;             // calls of clear() that wait for the end of those commands
    std::condition_variable_any commandEnded;

    Entry* find(const QString& lsid) const { return byLsid.value(lsid); }
    Tasks recordsOf(Direction direction) const;  // of the tasks at the top; on the mounted drive, of all tasks
    Entry* onItsWay(const CloudFileBase& asked) const;
    const Entry* newest(int accountId, const QString& localPath, const QString& seqNo, const QString& parent) const;
    static Entry* parentOf(const Entry& e) { return e.parent ? e.parent->folder : nullptr; }
    static Entry* rootOf(const Entry& e) { return e.root ? e.root->folder : nullptr; }
    static Entry& topOf(Entry& e) { return rootOf(e) ? *rootOf(e) : e; }
    static void noteWanted(Entry& e) {
        e.isWanted = true;
        topOf(e).isAsleep = false;
    }
    static bool isTopOver(const Entry& e) { return rootOf(e) ? rootOf(e)->isOver() : e.isAtTop && e.isOver(); }

    // ---- adding and removing ----
    // When the book begins to write the number and size of a top folder's files into the folder's record. Later: at the
    // end of load() on the mounted drive, by showCounters() on the disk.
    enum class Show { Now, Later };
    Entry& insert(const CloudFileBasePtr& task, Show show = Show::Now);
    void growInTurn();
    void erase(Entry& e);
    void swapTasks(Core& other);
    void indexAgain(Entry& e);  // call this if the record's path, parent or root may have changed
    QString parentKey(const CloudFileBase& task) const { return rules.tasksLieInFolders ? task.getplsid() : QString(); }
    QString rootKey(const CloudFileBase& task) const;
    void setId(Entry& e, int id);

    // ---- counting ----
    Counted measure(const Entry& e) const;
    bool count(Entry& e);  // updates all sums from the record; returns whether `counted` has changed
    void measureSpeed(const Entry& e, qint64 done);  // call this before `counted` gets the new `done`
    template <class Change>
    void change(const QString& lsid, Change change) {  // a step that writes no row and queues no key
        std::lock_guard lock(mutex);
        Entry* const e = find(lsid);
        if (!e) return;
        change(*e);
        count(*e);
    }
    void show(const Family& root);
    bool list(Entry& e);       // updates the user's lists from the record; returns whether `standing` has changed
    void reopen(Entry& root);  // a finished folder waits again, as there is more to do in it

    // ---- the folders above and below ----
    static QVector<const Family*> familiesFrom(const Entry& folder);  // its own, and those of all folders below it
    static QVector<Entry*> below(const Entry& folder);                // all tasks below it, level by level
    static bool isStopped(const Entry* folder);                       // true if this folder or one above it is stopped
    // Returns the nearest folder above that keeps the task from running: it is paused, or has failed and isn't at the
    // service. Returns null if there is none.
    Entry* blocker(const Entry& e) const;
    // On the mounted drive, returns whether the task's folder is paused: then a file that is new or begins again is
    // paused at once. On the other drives returns false: there, callers look for a paused folder with blocker().
    bool beginsPaused(const Entry& e) const;
    static bool isNeeded(const Entry& e);
    // Returns the error for an upload whose folder has failed with this code. On the mounted drive, if the folder's
    // name was refused, a file in it gets another code, such as ParentNameInvalid.
    qint64 errorBelow(const Entry& e, qint64 code) const {
        return rules.filesBlameFolderName && !e.folder ? task::ofFileBelow(code) : code;
    }

    void park(Entry& e);
    void unpark(Entry& e);

    bool isBusy(const QString& lsid) const { return runs.contains(lsid) || scans.contains(lsid); }
    bool isOpen(const Entry& e) { return !isLoading && !side(e.direction).isStopped; }
    // Returns whether there is something to do for the task itself. The status of a top folder doesn't tell this: it
    // sums up what lies below.
    bool waits(const Entry& e) const {
        if (!e.isRoot()) return e.state() == task::State::Waiting;
        return e.isWanted && !isPausedWhole(e) && !e.isOver() && (!e.isMade || !e.isScanned());
    }

    static uint keyOf(const QString& first, const QString& second) { return qHash(second, qHash(first)); }
    static uint startTimeOf(const CloudFileBase& task) { return task.gettaskStartTime().toTime_t(); }

private:
    Family* join(const QString& lsid);
    void leave(Family*& family);
    void link(Entry& e);
    void unlink(Entry& e);
    // On the mounted drive, gives the tasks below a folder their new top folder. They need one if the folder is added
    // after them or removed before them.
    void linkBelow(const Entry& folder);
    static void append(Entry& e, Family& parent);
    static void takeOut(Entry& e, Family& parent);
    void sumUp(const Entry& e, int sign);  // adds e.counted to the sums (1), or takes it out of them (-1)
    void sumUpList(Entry& e, int sign);
    static void showIn(CloudFolder& folder, const Family& root);
    bool isBelowItself(const Entry& folder, const Family& parent) const;
};
