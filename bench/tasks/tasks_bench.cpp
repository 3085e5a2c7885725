// Measures how long the library works on transfer tasks, with 10,000 and with 100,000 of them in one folder. Each line
// also shows a simple operation of the same kind, such as a look-up in a hash with as many entries. The library is too
// slow if more tasks slow it down much more than the simple operation.
//
// A second table compares the task stores of the disk, the classic tree and the mounted drive. It also shows the
// longest time that another thread had to wait meanwhile, for example for a lock.
//
//     bench_tasks [ROUNDS] [SIZE]    prints the median round of each line; "over" marks a time above its limit.
//                                    With SIZE it only prints the second table, for this many tasks
#include <malloc.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QHash>
#include <QTemporaryDir>
#include <QThread>
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <map>
#include <thread>

#include "account/mailaccount.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "cache/cloudfoldercache.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "facade/icloudfolder.h"
#include "mount/cloudmountcache.h"
#include "schedule/taskqueuemanager.h"
#include "wiring/connectrooms.h"

namespace {

const std::vector<int> Sizes{10'000, 100'000};
constexpr int PageSize = 20, Account = 1;

// These four shorten the calls to the shared objects. Each call asks instance() anew and keeps no
// pointer, because begin() and end() destroy some of the singletons between two measurements.
CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
TaskBook& book() { return cache().book(); }
TaskQueueManager& queues() { return *TaskQueueManager::instance(); }
ICloudDisk& disk() { return *ICloudDisk::instance(); }

// Ends the whole program at the first failure, in every build. So a figure is printed only if the
// calls that it rests on gave the expected result, and a quick wrong answer can't pass for a fast
// one.
void check(bool good, const char* what) {
    if (good) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// Returns the processor time, which other programs hardly change.
double microsecondsOf(const std::function<void()>& work) {
    // std::clock() adds up the processor time of all threads of this process. Work that `work`
    // hands to another thread counts as far as it is done before `work` returns. Sleeping and
    // waiting for a disk or a lock don't count.
    const std::clock_t start = std::clock();
    work();
    return double(std::clock() - start) * 1e6 / CLOCKS_PER_SEC;
}

// Spreads the numbers over 64 bits, so that the ids of neighbours don't look alike. The factor is
// odd, so different numbers give different ids. The 16 hexadecimal digits are filled up with zeros
// to 32: number 0 ends in 9e3779b97f4a7c15, and number -1, which Waiting uses, gives only zeros.
QString lsidOf(int i) { return QString("%1").arg(quint64(i + 1) * 0x9E3779B97F4A7C15u, 32, 16, QChar('0')); }
QString nameOf(int i) { return "photo " + QString::number(i) + ".jpg"; }
// Ids of the top folders. They are new in each round, so that no thread of an earlier round finds the new tasks.
QString UpRoot, DownRoot;

// Sets what files and folders have in common. A task begins as waiting, in the direction that
// operType gives. The look-ups by local path pass the same seqNo string again, so a change here
// must be made there too.
void fill(CloudFileBase& task, const QString& lsid, int operType) {
    task.setlsid(lsid);
    task.accountId = Account;
    task.operType = operType;
    task.businessType = 6;
    task.status = operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
    task.setseqNo("20231114221320");
    task.settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC));
}

// The one string serves as id, as name and as last part of the local path. makeFile() builds the
// paths of its files from the same string, so they lie inside this folder. The scan is marked as
// complete, since the files are added by the benchmark itself.
CloudFileBasePtr makeRoot(const QString& lsid, int operType) {
    auto root = QSharedPointer<CloudFolder>::create();
    fill(*root, lsid, operType);
    root->setname(lsid);
    root->setlocalPath("/home/somebody/" + lsid);
    root->setsid("FsQ1x0aVbN2m" + lsid);
    root->scanFinished = SCAN_COMPLETE;
    root->status2 = STAGE_DONE;
    return root;
}

// Everything about a file follows from its number and its folder, so that the look-ups can build
// the same path, name or ids again without keeping the record. With an empty `root` the file is in
// no folder and its path has two slashes, as in "/home/somebody//photo 5.jpg". Only a download
// gets an id of its own at the service.
CloudFileBasePtr makeFile(int i, const QString& root, int operType) {
    auto file = QSharedPointer<CloudFile>::create();
    fill(*file, lsidOf(i), operType);
    file->nodeType = NodeFile;
    file->setplsid(root);
    file->setsourceLsid(root);
    file->setname(nameOf(i));
    file->setlocalPath("/home/somebody/" + root + "/" + nameOf(i));
    file->setserverParentPath("/Pictures/2023/holiday");
    file->setpsid("FsQ1x0aVbN2m" + root);
    if (operType == OperDownload) file->setsid("FsQ1x0aVbN2m" + QString::number(i));
    file->size = 3'000'000 + i;
    return file;
}

// ---- the first table of results: tasks of the disk ----

struct Line {
    const char* name;
    double limit;  // microseconds; 0: no limit
    double ours, plain;
    // The plain work can be too short for the clock and then measures 0. The lower bound of 0.001
    // microseconds avoids a division by zero.
    double ratio() const { return ours / std::max(plain, 0.001); }
};
using Lines = std::vector<Line>;

// Measures the first table of results. The tasks are a folder that is uploaded and one that is downloaded, each with
// `count` files.
class Folders {
public:
    // The counter is static, so it goes on through all rounds and both sizes: first "uploads1" and
    // "downloads1", then "uploads2" and "downloads2". The plain hash gets the ids of the uploads,
    // with the number of the file as value.
    explicit Folders(int count) : m_count(count) {
        static int round = 0;
        UpRoot = "uploads" + QString::number(++round);
        DownRoot = "downloads" + QString::number(round);
        for (int i = 0; i < count; i++) m_plain.insert(lsidOf(i), i);
    }

    // The order matters, as each step works on the state that the earlier ones left. store()
    // writes the rows that restore() loads, lookUps() needs uploads that still wait, everything()
    // stops them, and chosen() comes last because it adds m_count more tasks. Each round adds the
    // same lines in the same order, on which main() relies when it compares rounds by index.
    Lines measure() {
        store();
        restore();
        listings();
        sums();
        changes();
        lookUps();
        next();
        everything();
        chosen();
        return m_lines;
    }

private:
    static constexpr int Repeats = 1000;

    void add(const char* name, double limit, double ours, double plain) {
        m_lines.push_back({name, limit, ours, plain});
    }
    // Calls `work` `repeats` times, each time with the number of another file. Returns the microseconds of an average
    // call.
    template <class Work>
    double each(Work work, int repeats = Repeats) const {
        // The step of 7919 has no common factor with 10,000 or 100,000, so up to m_count calls
        // reach different files, scattered over the folder. With 10,000 files the numbers are 0,
        // 7919, 5838, 3757 and so on. Two calls of each() with equal `repeats` visit the same
        // files, which changes() uses to undo its work.
        return microsecondsOf([&] {
                   for (int i = 0; i < repeats; i++) work(int(qint64(i) * 7919 % m_count));
               }) /
               repeats;
    }
    // The sum is checked so that the compiler can't leave out look-ups whose result nobody reads.
    // The time includes making the key, as it does in the measured calls that also begin with
    // lsidOf().
    double plainLookUp() const {
        qint64 sum = 0;
        const double time = each([&](int i) { sum += m_plain.value(lsidOf(i)); });
        check(sum > 0, "plain look-ups");
        return time;
    }
    // Takes an entry out and puts the same one back, so the hash has the same content and size
    // after each call and later figures stay comparable.
    double plainChange() {
        return each([&](int i) {
            const QString key = lsidOf(i);
            const int value = m_plain.take(key);
            m_plain.insert(key, value);
        });
    }
    void plainPass() {
        for (int& value : m_plain) value++;
    }

    void store() {
        CloudDiskDb& db = *CloudDiskDb::instance();
        db.addTask([this, &db] {
            for (const int operType : {int(OperUpload), int(OperDownload)}) {
                const QString root = operType == OperUpload ? UpRoot : DownRoot;
                db.add(makeRoot(root, operType));
                // Uploads have the numbers 0 to m_count - 1 and downloads m_count to 2 * m_count -
                // 1. The other methods count on this: `m_count + i` is a download wherever it
                // appears.
                const int first = operType == OperUpload ? 0 : m_count;
                for (int i = 0; i < m_count; i++) db.add(makeFile(first + i, root, operType));
            }
        });
        // restore() reads these rows from the database, so they must have been written before it
        // begins.
        check(db.writeQueued(), "storing the tasks");
    }

    void restore() {
        const double read = microsecondsOf(
            [] { check(!CloudDiskDb::instance()->getDownUpTaskList(Account, nullptr, false).isEmpty(), "reading"); });
        // The growth of the allocated bytes during the load, divided by the number of tasks, gives
        // the memory of a task. The reading before must come after the plain read above, whose
        // list is freed by then.
        const size_t before = mallinfo2().uordblks;
        const double ours = microsecondsOf([] { cache().refreshAccount(Account, "somebody"); });
        const double bytes = double(mallinfo2().uordblks - before) / (2 * m_count);
        // The 2 are the two folders themselves. They are left out of the divisors below, where
        // they hardly matter among 20,000 tasks or more.
        check(book().all().size() == 2 * m_count + 2, "a task is missing");
        // Both times are for all tasks and are divided here. With 10,000 files in each folder, a
        // load of 400,000 microseconds gives 400,000 / 20,000 = 20, which is just within the
        // limit.
        add("restore at start, a task | its row read", 20, ours / (2 * m_count), read / (2 * m_count));
        add("bytes a task, not microseconds | its record", 1700, bytes, plainBytes());
    }
    // The records stay in the vector until the second reading, since memory that was freed before
    // wouldn't be seen. The vector's own pointers are part of the figure.
    double plainBytes() const {
        const size_t before = mallinfo2().uordblks;
        std::vector<CloudFileBasePtr> records;
        for (int i = 0; i < 1000; i++) records.push_back(makeFile(i, UpRoot, OperUpload));
        return double(mallinfo2().uordblks - before) / 1000;
    }

    // An empty page would be quick and prove nothing, so it counts as a failure. The callers must
    // choose a list that has tasks at that time, for instance finished ones for type 3.
    static void showPage(int type, const QString& folder, int start) {
        QJsonValue page;
        check(disk().h5transferListNew(Account, type, folder, start, PageSize, page, 0, {}, 0) == 0, "a page");
        check(!page["records"].toArray().isEmpty(), "an empty page");
    }
    static void countAll(int) {
        QJsonValue counts;
        disk().onH5GetTransferCountEx(Account, 0, counts, 0, {});
    }
    void listings() {
        // A page shows PageSize tasks, so it is compared with 20 times the time of one look-up.
        const double plain = PageSize * plainLookUp();
        add("first page of a folder | look-ups of its tasks", 5000, each([](int) { showPage(1, UpRoot, 1); }, 20),
            plain);
        add("its last page", 5000, each([this](int) { showPage(2, DownRoot, m_count - PageSize); }, 20), plain);
        // One file in this state is enough to measure the page while a pause is under way. The
        // status is set back below, so that the other pages are measured with waiting files only.
        book().setStatus({lsidOf(5)}, STATUS_UP_PAUSING);
        add("first page, while a file is pausing", 5000, each([](int) { showPage(1, UpRoot, 1); }, 20), plain);
        book().setStatus({lsidOf(5)}, STATUS_UP_WAIT);
        add("the list's own page, with totals and buttons", 5000, each([](int) { showPage(1, {}, 1); }, 20), plain);
        add("counts of all lists", 5000, each(countAll, 20), plain);
    }

    void sums() {
        const double plain = plainLookUp();
        add("files that count for the limit of uploads | a look-up", 20,
            each([this](int) { check(cache().activeUploadFileCountForLimit(Account) <= m_count, "uploads"); }, 20),
            plain);
        // More than m_count means that the folder of the downloads is counted along with its
        // files.
        add("open downloads", 20, each([this](int) { check(cache().downloadNumber() > m_count, "downloads"); }, 20),
            plain);
    }

    void changes() {
        const double plain = plainChange();
        add("a change of status | out of a hash and in again", 20,
            each([](int i) { book().setStatus({lsidOf(i)}, STATUS_UP_RUN); }), plain);
        // Not measured: sets the same 1000 files back to waiting, so that the runs below can be
        // taken.
        each([](int i) { book().setStatus({lsidOf(i)}, STATUS_UP_WAIT); });
        add("a tick of progress | a look-up", 2, each([](int i) { book().setCurrentSize(lsidOf(i), 1000 + i); }),
            plainLookUp());
        // A run is taken, begun and given back within one call, so no file stays in hand and the
        // next call finds the same state.
        add("a run, taken and given back", 20, each([](int i) {
                const TaskRunPtr run = TaskRun::take(lsidOf(i));
                check(run && run->begin(), "a run");
                run->giveBack();
            }),
            plain);
        // Writes only the row, without the task in memory, to show what the database alone costs.
        // The line after it ends the runs of the same 100 files, so these uploads are finished for
        // the rest of the round.
        const auto store = [](int i) {
            CloudDiskDb::instance()->modify(lsidOf(i), CloudDiskDb::status, STATUS_UP_FINISH);
        };
        const double row = each(store, 100);
        add("a file that has finished, with its row | one row written", 0,
            each([](int i) { TaskRun::take(lsidOf(i))->end(0); }, 100), row);
    }

    void lookUps() {
        book().start({UpRoot});
        // The bound is lower than m_count because changes() has already finished 100 of the
        // uploads. It only makes sure that the look-ups below meet a long queue.
        check(queues().uploadQueueSize() >= m_count / 2, "the queue");
        const double plain = plainLookUp();
        add("is it uploading? | a look-up", 20, each([](int i) { queues().isUploading(lsidOf(i)); }), plain);
        const auto isSame = [this](int i) {
            const int number = m_count + i;
            check(bool(cache().getDownTaskInCache(DownRoot, nameOf(number), "FsQ1x0aVbN2m" + QString::number(number))),
                  "same file");
        };
        add("the same file at the service", 20, each(isSame), plain);
        // A second record with the ids of a file that is in the book. The answer must still be no,
        // as the downloads are only waiting.
        const auto wanted = makeFile(m_count + 1, {}, OperDownload);
        add("is that file being downloaded?", 20, each([&](int) { check(!cache().isInDowning(wanted), "in hand"); }),
            plain);
        add("the same local file", 20, each([](int i) {
                const QString path = "/home/somebody/" + UpRoot + "/" + nameOf(i);
                check(bool(cache().getUpTaskInCache(Account, path, "20231114221320")), "same path");
            }),
            plain);
    }

    void next() {
        BlockingTaskQueue waiting;  // not the queue of TaskQueueManager, which main() has stopped
        QStringList keys;
        for (int i = 0; i < m_count; i++) keys.append(lsidOf(i));
        // All keys are queued before the clock starts. The 1000 calls take one key each, so even
        // the smaller size leaves most of the queue filled. File 0 is among the first and has
        // finished already, hence the condition that a run was got.
        waiting.put(keys);
        add("the next upload | out of a hash and in again", 20, each([&waiting](int) {
                if (const TaskRunPtr run = TaskRun::take(waiting.takeNow())) run->giveBack();
            }),
            plainChange());
        add("the folder whose files go first", 20, each([](int) { queues().oldestQueuedUploadRoot(); }, 3),
            plainLookUp());
    }

    void everything() {
        const auto pass = [this] { return microsecondsOf([this] { plainPass(); }); };
        // mid(0, 1) passes only the first of the two, the folder of the uploads. Pause, start and
        // stop each begin with the state that the one before has left, so they can't change
        // places.
        const QVector<QString> both{UpRoot, DownRoot};
        add("pause of everything | a pass through a hash", 3e5,
            microsecondsOf([&] { disk().pause(both.mid(0, 1), 1, false); }), pass());
        // File 1 stands for the whole folder. It isn't among the 100 files that changes() has
        // finished, so it must follow each of the three operations.
        check(cache().at(lsidOf(1))->status == STATUS_UP_PAUSE, "pause");
        add("start of everything", 3e5, microsecondsOf([&] { disk().start(both.mid(0, 1), 1, false); }), pass());
        check(cache().at(lsidOf(1))->status == STATUS_UP_WAIT, "start");
        add("stop of everything", 3e5, microsecondsOf([&] { disk().stop(both.mid(0, 1), 1, false); }), pass());
        check(cache().at(lsidOf(1))->status == STATUS_UP_STOP, "stop");
        add("writing the rows that this has made due", 0,
            microsecondsOf([] { check(cache().rows().flush(), "writing"); }), pass());
        // The downloads have been waiting until now. They are finished here, outside the measured
        // time, so that the page below has something to show.
        for (int i = 0; i < m_count; i++) book().setStatus({lsidOf(m_count + i)}, STATUS_DOWN_FINISH);
        add("a page of finished files", 5000, each([](int) { showPage(3, DownRoot, 1); }, 5), PageSize * plainLookUp());
    }

    // Adds m_count files that are in no folder, half of them finished. Then measures the lists that show them.
    void chosen() {
        for (int i = 0; i < m_count; i++) {
            // The numbers go on after those of the uploads and downloads, so the ids are new to
            // the cache. Files with an even number are finished, the others wait. The status is
            // set before addCache(), so the store takes the file in with its final status.
            const auto file = makeFile(2 * m_count + i, {}, OperUpload);
            file->status = i % 2 ? STATUS_UP_WAIT : STATUS_UP_FINISH;
            cache().addCache(file);
        }
        const auto pass = [this] { return microsecondsOf([this] { plainPass(); }); };
        add("the list's own page, with as many single files | a pass", 0, each([](int) { showPage(1, {}, 1); }, 5),
            pass());
        add("that of the finished ones", 0, each([](int) { showPage(3, {}, 1); }, 5), pass());
        add("counts of all lists", 0, each(countAll, 5), pass());
    }

    const int m_count;
    QHash<QString, int> m_plain;
    Lines m_lines;
};

// ---- the second table of results: the stores of the three drives ----

// While the main thread works, another thread reads tasks, locks databases and writes rows. end() returns the longest
// time that it needed for one of these steps, in milliseconds. Other programs can make it longer.
class Waiting {
public:
    // Must be called exactly once, as destroying a std::thread that wasn't joined ends the
    // program. m_longest is no atomic: only the thread writes it, and it is read here after
    // join(), when the thread is over.
    double end() {
        m_isOver = true;
        m_thread.join();
        return m_longest;
    }

private:
    void ask() {
        // The task that write() writes. It is in no store, so the measured tasks stay as they are.
        const CloudFileBasePtr other = makeFile(-1, {}, OperUpload);
        // The first three steps ask for a task without an id, the next two take a database's lock
        // and let it go at once, and the last three write a row. Each is short by itself, so a
        // long time shows that the measured work held something up.
        const std::function<void()> steps[] = {
            [] { book().at(QString()); },
            [] { CloudMountCache::instance()->book().at(QString()); },
            [] { CloudCache::instance()->entries().book().at(QString()); },
            [] { const auto lock = CloudDiskDb::instance()->hold(); },
            [] { const auto lock = CloudDb::instance()->hold(); },
            [&] { write(cache(), other); },
            [&] { write(*CloudMountCache::instance(), other); },
            [&] { write(CloudCache::instance()->entries(), other); },
        };
        QElapsedTimer clock;
        while (!m_isOver) {
            for (const auto& step : steps) {
                // This is real time, unlike that of microsecondsOf(), because waiting for a lock
                // uses no processor time.
                clock.start();
                step();
                m_longest = std::max(m_longest, double(clock.nsecsElapsed()) / 1e6);
            }
            // Without a pause this thread would run all the time, and note() would count its
            // processor time as that of the measured work.
            QThread::usleep(500);
        }
    }
    static void write(TaskStore& store, const CloudFileBasePtr& task) {
        store.rows().note({{task, {CloudDiskDb::status}}});
        store.rows().nowNoted({task});
    }
    std::atomic<bool> m_isOver{false};
    double m_longest = 0;  // milliseconds
    // Must stay the last member. The thread starts while the object is being made and uses the two
    // members above at once, and members are initialised in the order in which they are declared.
    std::thread m_thread{[this] { ask(); }};
};

// Measures the second table of results. The disk has one folder with `count` files. The classic tree and the mounted
// drive each have `count` waiting and `count` finished files, which lie in no folder task.
class Stores {
public:
    explicit Stores(int count) : m_count(count) {}

    void measure() {
        MailAccount::remember(Account, "somebody");
        disk();
        classic();
        mounted();
        std::printf("  %-30s %22s %22s %22s\n", "microseconds, longest wait in ms", "the disk", "the classic tree",
                    "the mounted drive");
        for (const char* name : {Load, Page, Pause, Start, Stop, Clear, Add, SubFolder, LogOut}) {
            std::printf("  %-30s", name);
            for (const auto& store : m_figures) {
                // A store may lack a figure, as the mounted drive does for the start of all. Its
                // cell then stays blank and the columns keep their places.
                const auto figure = store.find(name);
                if (figure == store.end())
                    std::printf(" %22s", "");
                else
                    std::printf(" %12.2f %9.1f%s", figure->second.microseconds, figure->second.wait,
                                figure->second.wait > LongestWaitMs ? "!" : " ");
            }
            std::printf("\n");
        }
    }

private:
    static constexpr double LongestWaitMs = 100;
    // The map of figures compares these pointers, not their text. A figure is found again only if
    // the same constant is used for storing and for printing, so an equal string written elsewhere
    // won't do.
    static constexpr const char *Load = "loading, an entry", *Page = "a page", *Pause = "pause of all, an entry",
                                *Start = "start of all, an entry", *Stop = "stop of all, an entry",
                                *Clear = "clearing, an entry", *Add = "a scanned folder, an entry",
                                *SubFolder = "one of many sub-folders", *LogOut = "logout, an entry";
    struct Figure {
        double microseconds, wait;
    };
    using Figures = std::map<const char*, Figure>;

    template <class Work>
    static void note(Figures& figures, const char* name, int times, Work work) {
        // The other thread must run before the work begins and until it is over. The processor
        // time is taken first and end() is called after it, so joining the thread isn't part of
        // the figure.
        Waiting waiting;
        const double microseconds = microsecondsOf(work) / times;
        figures[name] = {microseconds, waiting.end()};
    }
    template <class Work>
    static void noteEach(Figures& figures, const char* name, int times, Work work) {
        // One Waiting covers the whole loop. The time is that of an average call, but the wait is
        // the longest during all of them.
        note(figures, name, times, [&] {
            for (int i = 0; i < times; i++) work(i);
        });
    }
    QVector<CloudFileBasePtr> files(int first, int status) const {
        QVector<CloudFileBasePtr> all;
        for (int i = first; i < first + m_count; i++) {
            all.append(makeFile(i, {}, OperUpload));
            all.last()->status = status;
        }
        return all;
    }
    static void showPage(int) {
        QJsonValue page;
        check(::disk().h5transferListNew(Account, 1, {}, 1, PageSize, page, 0, {}, 0) == 0, "a page");
    }

    // Inside this class the name disk() means this method, so the facade is reached with
    // `::disk()`. The steps build on each other: loading fills the store, clearing empties it for
    // the scanned folder, and the logout comes last.
    void disk() {
        Figures& figures = m_figures[0];
        const QVector<QString> root{"side by side"};
        CloudDiskDb::instance()->addTask([&] {
            CloudDiskDb::instance()->add(makeRoot(root[0], OperUpload));
            for (int i = 0; i < m_count; i++) CloudDiskDb::instance()->add(makeFile(i, root[0], OperUpload));
        });
        check(CloudDiskDb::instance()->writeQueued(), "storing the tasks");
        note(figures, Load, m_count, [] { cache().refreshAccount(Account, "somebody"); });
        check(book().all().size() == m_count + 1, "a task is missing");
        noteEach(figures, Page, 20, showPage);
        // Looks for the files 0 to 999, so it expects a store of at least 1000 tasks.
        noteEach(figures, SubFolder, 1000, [&](int i) {
            const QString path = "/home/somebody/" + root[0] + "/" + nameOf(i);
            check(bool(book().byPath(Account, path, "20231114221320", root[0])), "a path");
        });
        note(figures, Pause, m_count, [&] { ::disk().pause(root, 1, false); });
        note(figures, Start, m_count, [&] { ::disk().start(root, 1, false); });
        note(figures, Stop, m_count, [&] { ::disk().stop(root, 1, false); });
        // The flush is measured too, so the figure includes the work on the database and not only
        // that in memory.
        note(figures, Clear, m_count, [&] {
            ::disk().stop(root, 3, false);
            cache().rows().flush();
        });
        check(book().all().isEmpty(), "clear");
        // The records are made before the clock starts, so that only taking them into the store is
        // measured.
        const auto all = files(0, STATUS_UP_WAIT);
        note(figures, Add, m_count, [&] {
            cache().addNodetoDB(all);
            cache().rows().flush();
        });
        note(figures, LogOut, m_count, [] { cache().clearAll(); });
    }

    void classic() {
        Figures& figures = m_figures[1];
        CloudCache& tree = *CloudCache::instance();
        QVector<int> unused;
        tree.refreshAccount(unused);
        const int account = tree.find(tree.rootId(), "somebody", false), drive = tree.childAt(account, 0);
        const auto uploads = files(0, STATUS_UP_WAIT), finished = files(m_count, STATUS_UP_FINISH);
        const auto put = [&](const QVector<CloudFileBasePtr>& nodes, int list) {
            for (const CloudFileBasePtr& node : nodes) {
                node->pid = list;
                node->realDownloadId = drive;
            }
        };
        put(uploads, drive);
        put(finished, tree.getFinishList(account));
        check(tree.add(finished) == 0 && tree.addUploadNode(uploads) == 0, "entries");
        ICloud& facade = *ICloud::instance();
        // Here the logout comes first: it empties the tree in memory, so that the load below has
        // to fetch the entries again. The ids in `account` and `drive` were read before and are
        // used further on.
        note(figures, LogOut, 2 * m_count, [&] { tree.clearAll(); });
        note(figures, Load, m_count, [&] { check(tree.entries().load(account), "loading"); });
        noteEach(figures, Page, 20, [&](int) {
            QJsonValue page;
            check(facade.h5transferListEx(account, 1, 1, PageSize, page, 0, {}, 0) == 0, "a page");
        });
        note(figures, Pause, m_count, [&] { facade.pause(tree.uploadList(account)); });
        note(figures, Start, m_count, [&] { facade.start(tree.uploadList(account)); });
        note(figures, Stop, m_count, [&] { facade.stop(tree.uploadList(account)); });
        note(figures, Clear, m_count, [&] {
            facade.stop(tree.finishList(account));
            tree.refreshModifyCache();
        });
        check(tree.uploadList(account).isEmpty() && tree.finishList(account).isEmpty(), "stop and clear");

        QVector<CloudFileBasePtr> folders;
        for (int i = 0; i < m_count; i++) {
            folders.append(CloudFileBasePtr(new CloudFolder));
            folders.last()->setname(nameOf(i));
            folders.last()->pid = drive;
        }
        note(figures, Add, m_count, [&] { check(tree.add(folders) == 0, "folders"); });
        // Compares with the id that each record has after add(), so this needs the very records
        // that were passed to it.
        noteEach(figures, SubFolder, 1000,
                 [&](int i) { check(tree.childFolder(drive, nameOf(i)) == folders[i]->id, "a sub-folder"); });
    }

    void mounted() {
        Figures& figures = m_figures[2];
        CloudMountCache& drive = *CloudMountCache::instance();
        drive.refreshAccount(Account, "somebody");
        for (const int status : {int(STATUS_UP_WAIT), int(STATUS_UP_FINISH)})
            drive.addNodetoDB(files(status == STATUS_UP_WAIT ? 0 : m_count, status));
        note(figures, Load, 2 * m_count, [&] { drive.refreshAccount(Account, "somebody"); });
        check(drive.book().all().size() == 2 * m_count, "a task is missing");
        noteEach(figures, Page, 20, showPage);
        // The two slashes are what makeFile() produces for a file without a folder.
        noteEach(figures, SubFolder, 1000, [&](int i) {
            check(bool(drive.book().byPath(Account, "/home/somebody//" + nameOf(i), "20231114221320")), "a path");
        });
        // Both lists are read before anything is changed, as the steps below remove the tasks that
        // they name.
        const QVector<int> waiting = drive.uploadList(Account, true, false), finished = drive.finishList(Account);
        note(figures, Clear, m_count, [&] { ::disk().stop(finished, 3, true); });
        note(figures, Pause, m_count, [&] { ::disk().pause(waiting, 1, true); });
        // The loop ends when the last task is gone from the drive. The removal by another thread
        // is included in the figure, since its processor time counts as well, while the sleep adds
        // next to nothing.
        note(figures, Stop, m_count, [&] {
            ::disk().stop(waiting, 1, true);
            while (drive.at(waiting.last())) QThread::msleep(5);  // the drive removes the tasks in the background
        });
        const auto folder = makeRoot("scanned", OperUpload);
        drive.addNodetoDB({folder});
        const auto found = files(0, STATUS_UP_WAIT);
        for (const auto& task : found) task->setplsid(folder->getlsid());
        note(figures, Add, m_count, [&] { drive.addNodetoDB(found); });
        note(figures, LogOut, m_count, [&] { drive.clearAll(); });
    }

    const int m_count;
    Figures m_figures[3];
};

// The old database object must go before the folder changes, so that the next one is made for the
// new folder. end() leaves this object in place, so it is destroyed here or at the end of main().
void begin(const QTemporaryDir& folder) {
    CloudDiskDb::destroy();
    DbBase::setDataFolder(folder.path());
}
// Emptying the cache may queue work for the database, so writeQueued() comes after it. Then the
// facades are destroyed before the caches, and CloudDb last.
void end() {
    queues().clearUploadPools();
    cache().clearAll();
    CloudDiskDb::instance()->writeQueued();
    ICloud::destroy();
    ICloudFolder::destroy();
    CloudFolderCache::destroy();
    CloudCache::destroy();
    CloudDb::destroy();
}

Lines measure(int count) {
    // Declared first and so destroyed last: the files are deleted only after end() has finished
    // with them.
    const QTemporaryDir folder;
    begin(folder);
    const Lines lines = Folders(count).measure();
    end();
    return lines;
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    // An argument that is no number gives 0 and so one round. Without arguments there are three.
    const int rounds = argc > 1 ? std::max(std::atoi(argv[1]), 1) : 3;
    connectRooms();
    SpdlogBridge::getInstance().logToConsole(level::off);
    QTemporaryDir folder;
    DbBase::setDataFolder(folder.path());
    SettingsSingleton::instance()->open(folder.filePath("settings.json"));
    // Later steps put thousands of tasks in the queues, which running threads would take out and
    // change while they are measured.
    disk().stopAllTransferThreads();  // so that no transfer begins
    queues().setClearUp(false);
    queues().setClearDown(false);

    const auto compareStores = [](int size) {
        const QTemporaryDir place;
        begin(place);
        std::printf("%d tasks in each store\n", size);
        Stores(size).measure();
        std::fflush(stdout);
        end();
    };
    const int onlySize = argc > 2 ? std::atoi(argv[2]) : 0;
    if (onlySize > 0) compareStores(onlySize);
    std::printf("%-62s %12s %12s %9s\n", "microseconds of the processor", "ours", "plain", "ratio");
    // With SIZE the list is empty and the loop is skipped.
    for (const int size : onlySize > 0 ? std::vector<int>() : Sizes) {
        std::printf("%d tasks in one folder\n", size);
        std::vector<Lines> all;
        for (int round = 0; round < rounds; round++) all.push_back(measure(size));
        for (size_t i = 0; i < all[0].size(); i++) {
            // Sorts the rounds anew for each line and takes the middle one, so neighbouring lines
            // may come from different rounds. `plain` is from the same round as `ours`, so the
            // ratio compares two times taken under the same conditions. With an even number of
            // rounds the slower of the two middle ones is taken: of two rounds, that is index 1.
            std::sort(all.begin(), all.end(), [i](const Lines& a, const Lines& b) { return a[i].ours < b[i].ours; });
            const Line& line = all[all.size() / 2][i];
            const bool isOver = line.limit > 0 && line.ours > line.limit;
            std::printf("  %-60s %12.2f %12.2f %9.1f%s\n", line.name, line.ours, line.plain, line.ratio(),
                        isOver ? "  over" : "");
        }
        compareStores(size);
    }
    // The database object goes before the temporary folders of main() are deleted, which happens
    // when main() returns.
    CloudDiskDb::destroy();
    DbBase::setDataFolder({});
}
