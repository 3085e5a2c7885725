#pragma once
// What the task book consists of: an entry for each task, a family for each folder, and the tables to find them.
// Included by the sources of the book and of the runs only; the book's mutex guards all of it.
#include <array>
#include <condition_variable>
#include <mutex>
#include <numeric>

#include "cache/folderstatscounter.h"
#include "cache/taskbook.h"

// How one task counts in its root, and all of a root's together.
struct Counted {
    // By FolderStatsCounter::Kind, but what was stopped stands apart from what is finished.
    static constexpr int Stopped = FolderStatsCounter::Uploading + 1, Parts = Stopped + 1;
    int part = FolderStatsCounter::Waiting;
    bool isStray = false;  // an upload that waits with an error: somebody has written one of the two
    qint64 size = 0, done = 0;
    bool operator==(const Counted& o) const {
        return part == o.part && isStray == o.isStray && size == o.size && done == o.done;
    }
};
struct Tally {
    std::array<int, Counted::Parts> files{}, folders{};
    std::array<qint64, Counted::Parts> sizes{}, bytes{};  // of the files, and what has been transferred of them
    int strays = 0;

    void add(const Counted& task, bool isFolder, int sign) {
        const auto part = size_t(task.part);
        (isFolder ? folders : files)[part] += sign;
        sizes[part] += sign * task.size;
        bytes[part] += sign * task.done;
        strays += task.isStray ? sign : 0;
    }
    int of(int part) const { return files[size_t(part)] + folders[size_t(part)]; }
    template <class Numbers>
    static qint64 sum(const Numbers& numbers) {
        return std::accumulate(numbers.begin(), numbers.end(), qint64(0));
    }
    bool operator==(const Tally& o) const {
        return files == o.files && folders == o.folders && sizes == o.sizes && bytes == o.bytes && strays == o.strays;
    }
};

struct TaskBook::Entry {
    CloudFileBasePtr record;
    CloudFolder* folder = nullptr;  // the same, null for a file
    QString lsid, pathKey;
    int id = -1;
    Direction direction = Direction::Up;
    bool isMade = false;  // a folder that is there: at the service, or on the disk
    bool isHeldByPerson = false;
    bool isCalled = false;  // somebody wants it: its key has been put on a queue
    bool isAtTop = true;    // it names no folder above it
    Counted counted;

    Family* own = nullptr;     // of a folder: what lies below it
    Family* parent = nullptr;  // null at the top
    Family* root = nullptr;    // of the folder task that it was made for
    Entry *previous = nullptr, *next = nullptr;  // in its parent's list
    quint64 calledIn = 0;  // the step that queued it last

    bool isFolder() const { return folder; }
    bool isRoot() const { return folder && isAtTop; }
    task::State state() const { return task::state(record->status); }
    bool isOver() const { return task::isOver(state()); }
    bool hasFailed() const { return state() == task::State::Held && record->error != 0; }
    bool isScanned() const { return !isRoot() || record->scanFinished == 1; }
};

// What belongs to a folder, whether or not the book has the folder itself: children may come before it.
struct TaskBook::Family {
    QString lsid;
    Entry* folder = nullptr;
    Entry *first = nullptr, *last = nullptr;  // directly below, in order of their coming
    int members = 0;                          // entries that point here; without any it goes
    Tally tally;                              // of all who name it as their root
    bool isShown = true;  // the folder's record follows the tally; not yet while its tasks are being loaded
};

struct TaskBook::Core {
    struct Way {
        quint64 era = 1;
        bool isCleared = false;
    };
    Way& way(Direction direction) { return ways[int(direction)]; }

    explicit Core(TaskRows& taskRows) : rows(taskRows) {}
    ~Core() { clear(); }

    std::mutex mutex;
    std::condition_variable runEnded;
    TaskRows& rows;
    std::map<QString, std::unique_ptr<Entry>> entries;  // in order
    QHash<QString, Entry*> byLsid;                      // the same, found at once
    QHash<int, Entry*> byId;
    QHash<QString, Entry*> byPath;
    QHash<QString, Family*> families;
    std::map<QString, Entry*> roots;  // folders at the top
    QHash<QString, TaskRun*> runs;    // they outlive the entries
    QHash<QString, TaskScanPtr> scans;
    QHash<QString, Qt::HANDLE> scanThreads;
    QSet<QString> askedScans;
    Way ways[2];
    bool uploadsArePaused = false;
    bool isLoading = false;
    quint64 steps = 0;

    Entry* find(const QString& lsid) const { return byLsid.value(lsid); }
    static Entry* parentOf(const Entry& e) { return e.parent ? e.parent->folder : nullptr; }
    static Entry* rootOf(const Entry& e) { return e.root ? e.root->folder : nullptr; }

    // ---- coming and going ----
    enum class Show { Now, Later };  // a folder's counters, in its record
    Entry& insert(const CloudFileBasePtr& task, Show show = Show::Now);
    void erase(Entry& e);
    void clear();
    void indexAgain(Entry& e);  // its path, parent or root may have changed
    void setId(Entry& e, int id);

    // ---- counting ----
    static Counted measure(const Entry& e);
    bool count(Entry& e);  // compares with the record; true when something had changed
    static void show(const Family& root);

    // ---- walks ----
    QVector<Entry*> below(const Entry& folder) const;  // breadth first
    // The folder above that a person holds, or that couldn't be made.
    Entry* blocker(const Entry& e) const;

    bool isBusy(const QString& lsid) const { return runs.contains(lsid) || scans.contains(lsid); }
    bool isOpen(const Entry& e) { return !isLoading && !way(e.direction).isCleared; }
    // Is anything left to do for the task itself? A root's status is a summary of what lies below, so it isn't
    // asked.
    bool waits(const Entry& e) const {
        if (!e.isRoot()) return e.state() == task::State::Waiting;
        return e.isCalled && !e.isHeldByPerson && !e.isOver() && (!e.isMade || !e.isScanned());
    }

    static QString pathKey(int accountId, const QString& path, const QString& seqNo) {
        return QString::number(accountId) + ':' + path + ':' + seqNo;
    }
    static QString pathKey(const CloudFileBase& task) {
        return pathKey(task.accountId, task.getlocalPath(), task.getseqNo());
    }

private:
    Family* join(const QString& lsid);
    void leave(Family*& family);
    void link(Entry& e);
    void unlink(Entry& e);
    bool isBelowItself(const Entry& folder, const Family& parent) const;
};
