// Compares the library's task database, CloudDiskDb, with direct use of SQLite. Both do the same work with the same
// rows, each in a database file of its own. Prints how many times longer CloudDiskDb takes.
//
//     bench_db [ROUNDS]       each round measures both; the median round is printed
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#define SQLITE_HAS_CODEC
#include <sqlcipher/sqlite3.h>

#include "account/accountnetconfig.h"
#include "base/async/asynctaskqueue.h"
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
// Numbers of rows in the table. With two of them one sees which work gets slower in a larger table.
const std::vector<int> sizes{10'000, 100'000};
constexpr int pageSize = 20;

// Measures elapsed time, not processor time, so work on other threads counts as long as `work`
// waits for it.
double secondsOf(const std::function<void()>& work) {
    QElapsedTimer timer;
    timer.start();
    work();
    return timer.nsecsElapsed() / 1e9;
}

void check(bool good, const char* what) {
    if (good) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// Every second task is a child of the folder "root". All tasks wait (status 3), but every thousandth has one of
// `statuses`.
CloudFileBasePtr makeTask(int i) {
    // Task 2000 gets 15, for example, and task 4000 gets 1 again. The query for the first page
    // accepts all four values, so no child drops out of its count.
    static const int statuses[] = {1, 3, 15, 2};
    const bool isChild = i % 2 == 0;
    auto task = QSharedPointer<CloudFile>::create();
    const QString number = QString::number(i);
    // Multiplying by an odd number modulo 2^64 never maps two numbers to the same result. So each
    // task has an lsid of its own, but neighbouring tasks get values that lie far apart.
    task->setlsid(QString("%1").arg(quint64(i) * 0x9E3779B97F4A7C15u, 32, 16, QChar('0')));
    task->setplsid(isChild ? "root" : "");
    task->setsourceLsid(isChild ? "root" : "");
    task->setname("photo " + number + ".jpg");
    task->setlocalPath("/home/somebody/Pictures/2023/holiday/photo " + number + ".jpg");
    task->setserverParentPath("/Pictures/2023/holiday");
    task->setserverFilePath("/Pictures/2023/holiday/photo " + number + ".jpg");
    task->setseqNo("20231114221320");
    task->setpsid("FsQ1x0aVbN2m" + QString::number(i % 100));
    task->accountId = 1;
    task->operType = OperUpload;
    task->status = i % 1000 == 0 ? statuses[i / 1000 % 4] : 3;
    task->size = 3'000'000 + i;
    // One second apart, so that sorting by start time gives a definite order.
    task->settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000 + i));
    return task;
}

// Used both to read the rows and to insert them, so that the values are bound in the order in
// which they were read.
const char* const insertedColumns =
    "accountId,pid,lsid,plsid,sid,psid,name,seqNo,nodeType,operType,h5CatalogType,netCatalogType,"
    "businessType,status,"
    "status2,size,taskStartTime,businessRootSid,serverParentPath,error,localPath,transferUrl,upSrvFilePath,"
    "serverFilePath,sourceId,sourceLsid,thumbnailUrl,sessionId,notifyFlag,dynamicId";

// One value of a row, for the part that uses SQLite directly.
struct Value {
    bool isText;
    qint64 number;
    std::string text;
};
using Row = std::vector<Value>;

// A connection to a database file that CloudDiskDb has created before. Without SQLITE_OPEN_CREATE,
// a missing file ends the program instead of becoming an empty database. SQLITE_OPEN_NOMUTEX means
// that two threads must not use the connection at the same time.
class Bare {
public:
    explicit Bare(const QString& path) {
        const QByteArray key = AccountNetConfig::instance()->values().databasePassword.toUtf8();
        check(sqlite3_open_v2(path.toUtf8(), &m_handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr) ==
                  SQLITE_OK,
              "opening the bare file");
        // Must come before the first statement that reads the file, because its pages are
        // encrypted.
        sqlite3_key(m_handle, key.constData(), key.size());
        // These settings belong to the connection, so each new one needs them again. The negative
        // cache size counts KiB and gives 16 MiB. The checkpoint limit counts pages and the
        // journal limit bytes.
        run("PRAGMA cache_size=-16384");
        run("PRAGMA wal_autocheckpoint=2048");
        run("PRAGMA journal_size_limit=2097152");
        run("PRAGMA synchronous=NORMAL");
    }
    ~Bare() { sqlite3_close(m_handle); }

    void run(const char* statement) {
        check(sqlite3_exec(m_handle, statement, nullptr, nullptr, nullptr) == SQLITE_OK, statement);
    }
    // The caller must finalize the statement, since sqlite3_close() doesn't close a connection
    // that still has one.
    sqlite3_stmt* prepare(const std::string& text) {
        sqlite3_stmt* statement = nullptr;
        check(sqlite3_prepare_v2(m_handle, text.c_str(), -1, &statement, nullptr) == SQLITE_OK,
              sqlite3_errmsg(m_handle));
        return statement;
    }

    std::vector<Row> readRows(const std::string& statement) {
        std::vector<Row> rows;
        sqlite3_stmt* select = prepare(statement);
        while (sqlite3_step(select) == SQLITE_ROW) {
            Row& row = rows.emplace_back(sqlite3_column_count(select));
            for (int i = 0; i < int(row.size()); ++i) {
                // Everything except text is read as an integer, so NULL becomes 0. Text is copied,
                // because SQLite's pointer is only valid until the next step.
                row[i].isText = sqlite3_column_type(select, i) == SQLITE_TEXT;
                if (row[i].isText)
                    row[i].text.assign(reinterpret_cast<const char*>(sqlite3_column_text(select, i)),
                                       sqlite3_column_bytes(select, i));
                else
                    row[i].number = sqlite3_column_int64(select, i);
            }
        }
        sqlite3_finalize(select);
        return rows;
    }

    // Needs at least one row, because the first one determines the number of placeholders.
    void insert(const std::vector<Row>& rows) {
        std::string marks = "?";
        for (std::size_t i = 1; i < rows[0].size(); ++i) marks += ",?";
        sqlite3_stmt* insert =
            prepare("INSERT OR IGNORE INTO DownUpTasks (" + std::string(insertedColumns) + ") VALUES (" + marks + ")");
        for (std::size_t i = 0; i < rows.size(); ++i) {
            // Commits after every 200 rows, so 10'000 rows take 50 transactions. The COMMIT after
            // the loop ends the last one.
            if (i % 200 == 0) run(i == 0 ? "BEGIN" : "COMMIT; BEGIN");
            int place = 0;
            for (const Value& value : rows[i]) {
                ++place;
                // SQLITE_STATIC makes SQLite use the text in place. This works because `rows`
                // stays unchanged until the statement is finalized.
                if (value.isText)
                    sqlite3_bind_text(insert, place, value.text.data(), int(value.text.size()), SQLITE_STATIC);
                else
                    sqlite3_bind_int64(insert, place, value.number);
            }
            check(sqlite3_step(insert) == SQLITE_DONE, "a bare insert");
            // A statement must be reset before new values can be bound to it.
            sqlite3_reset(insert);
        }
        run("COMMIT");
        sqlite3_finalize(insert);
    }

    // Opens no transaction, so SQLite commits each update separately.
    void change(const std::vector<std::string>& lsids, int status) {
        sqlite3_stmt* update = prepare("UPDATE DownUpTasks SET status=? WHERE lsid=?");
        for (const std::string& lsid : lsids) {
            sqlite3_bind_int(update, 1, status);
            sqlite3_bind_text(update, 2, lsid.data(), int(lsid.size()), SQLITE_STATIC);
            check(sqlite3_step(update) == SQLITE_DONE, "a bare change");
            sqlite3_reset(update);
        }
        sqlite3_finalize(update);
    }

private:
    sqlite3* m_handle = nullptr;
};

CloudDiskDb& store() { return *Singleton<CloudDiskDb>::instance(); }

// The folder must be set between the two other steps: after the old store is gone, and before
// store() opens the new one.
void openIn(const QString& folder) {
    Singleton<CloudDiskDb>::destroy();
    DbBase::setDataFolder(folder);
    store();
}

// How many seconds the same work takes with CloudDiskDb (`store`) and with SQLite directly (`bare`).
struct Pair {
    int rows;
    double store, bare;
    // Above 1 if CloudDiskDb is slower.
    double ratio() const { return store / bare; }
};
using Round = std::vector<std::pair<QString, Pair>>;

// The order of the steps matters. The inserts fill both files for the later steps, and the changes
// come last, because they set tasks to status 2 and would alter the order of the page. New folders
// make each round start with empty tables.
Round measure(const std::vector<CloudFileBasePtr>& tasks) {
    const int count = int(tasks.size());
    QTemporaryDir bareFolder, storeFolder;
    openIn(bareFolder.path());  // creates the file and its tables
    // Must be the second call, because store() refers to the folder opened last. It also closes
    // the store in the other folder, which leaves that file to `bare`.
    openIn(storeFolder.path());
    Bare bare(bareFolder.filePath("clouddb.db"));
    Round round;

    Pair insert{count, 0, 0};
    // The queue does the writes later. Without the wait, the time would cover little more than
    // filling the queue.
    insert.store = secondsOf([&] {
        for (const CloudFileBasePtr& task : tasks) store().addTask([task] { store().add(task); });
        store().excTask();
        check(AsyncTaskQueue::instance()->waitUntilDone(std::chrono::minutes(5)), "the deferred writes");
    });
    // Takes the rows from the finished file, so that both databases hold the same values. This
    // isn't part of either time.
    std::vector<Row> rows = Bare(storeFolder.filePath("clouddb.db"))
                                .readRows("SELECT " + std::string(insertedColumns) + " FROM DownUpTasks");
    check(int(rows.size()) == count, "a task is missing");
    insert.bare = secondsOf([&] { bare.insert(rows); });
    round.push_back({"inserts, deferred", insert});

    Pair read{count, 0, 0};
    const std::string select = downUpTasks().table().select().toStdString();
    read.store = secondsOf([&] { check(store().getDownUpTaskList(1, nullptr, false).size() == count, "reading"); });
    read.bare = secondsOf([&] { rows = bare.readRows(select + "WHERE accountId=1"); });
    round.push_back({"tasks read as records", read});

    // The children are the tasks with even numbers, so 10'000 tasks have 5'000. The time is
    // divided by this number, although the page has only 20 rows.
    Pair page{count / 2, 0, 0};
    int total = 0;
    page.store = secondsOf([&] { store().getTransferChildrenPageBySourceLsid(1, "root", true, pageSize, total); });
    check(total == count / 2, "a child is missing");
    page.bare = secondsOf([&] {
        // These conditions match every child that makeTask() creates. The count needs a query of
        // its own, because the LIMIT below cuts the list. The store returns both from one call.
        const std::string children =
            "WHERE accountId=1 AND sourceLsid='root' AND nodeType=3 AND operType=1 AND status IN (1,3,15,2) ";
        bare.readRows("SELECT COUNT(*) FROM DownUpTasks " + children);
        // Status 1 comes first, then 3, 15 and 2, each with the newest task first. Of 10'000
        // tasks, the page shows 8000, 4000 and 0, which have status 1, and then the waiting ones
        // from 9998 downwards.
        bare.readRows(select + children +
                      "ORDER BY CASE WHEN status=1 THEN 0 WHEN status=3 THEN 1 WHEN status=15 THEN 2 ELSE 3 END, "
                      "taskStartTime DESC, id DESC LIMIT " +
                      std::to_string(pageSize));
    });
    round.push_back({"children, their first page", page});

    Pair change{10'000, 0, 0};
    std::vector<std::string> lsids;
    // Since 7 has no common factor with either table size, no task is picked twice. With 10'000
    // tasks each one has its turn, in steps of 7. With 100'000 it is every seventh up to 69'993.
    for (int i = 0; i < change.rows; ++i) lsids.push_back(tasks[i * 7 % count]->getlsid().toStdString());
    change.store = secondsOf([&] {
        for (const std::string& lsid : lsids) store().modify(QString::fromStdString(lsid), CloudDiskDb::status, 2);
    });
    change.bare = secondsOf([&] { bare.change(lsids, 2); });
    round.push_back({QString("changes of one column in %1").arg(count), change});
    return round;
}
}  // namespace

int main(int argc, char** argv) {
    const int rounds = argc > 1 ? std::atoi(argv[1]) : 5;
    // Keeps log lines out of the printed table.
    SpdlogBridge::getInstance().logToConsole(level::off);
    std::printf("%-50s %11s %11s\n", "microseconds a row", "store", "bare   ratio");
    for (const int size : sizes) {
        std::vector<CloudFileBasePtr> tasks;
        for (int i = 0; i < size; ++i) tasks.push_back(makeTask(i));
        std::vector<Round> all;
        for (int round = 0; round < rounds; ++round) all.push_back(measure(tasks));
        for (std::size_t work = 0; work < all[0].size(); ++work) {
            // Sorts again for each kind of work, because the median round of one needn't be that
            // of another. Of five rounds the third is taken, of four also the third. Both times in
            // a printed line come from the same round.
            std::sort(all.begin(), all.end(),
                      [&](const Round& a, const Round& b) { return a[work].second.ratio() < b[work].second.ratio(); });
            const auto& [name, middle] = all[all.size() / 2][work];
            // Half a second for 10'000 rows is printed as 50.00, for example.
            std::printf("%7d %-42s %11.2f %11.2f %7.2f\n", middle.rows, qPrintable(name),
                        middle.store * 1e6 / middle.rows, middle.bare * 1e6 / middle.rows, middle.ratio());
        }
    }
    Singleton<CloudDiskDb>::destroy();
}
