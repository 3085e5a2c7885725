// The task database against the SQLite library itself: the same rows and statements through CloudDiskDb and
// through a bare handle on a second file of the same making. Prints how many times longer the store takes.
//
//     bench_db [ROUNDS]       each round times both in turn; the ratio is that of the middle round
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
constexpr int tasksInAll = 100'000;
constexpr int childrenOfOne = 50'000;
constexpr int changes = 10'000;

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

// One in two tasks is a child of the folder "root", at the statuses of a running transfer.
CloudFileBasePtr makeTask(int i) {
    static const int statuses[] = {1, 3, 15, 2};
    const bool isChild = i % (tasksInAll / childrenOfOne) == 0;
    auto task = QSharedPointer<CloudFile>::create();
    const QString number = QString::number(i);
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
    task->settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000 + i));
    return task;
}

const char* const insertedColumns =
    "accountId,pid,lsid,plsid,sid,psid,name,seqNo,nodeType,operType,h5CatalogType,netCatalogType,"
    "businessType,status,"
    "status2,size,taskStartTime,businessRootSid,serverParentPath,error,localPath,transferUrl,upSrvFilePath,"
    "serverFilePath,sourceId,sourceLsid,thumbnailUrl,sessionId,notifyFlag,dynamicId";

// The values of a row as a program without records would have them: numbers and ready texts.
struct Value {
    bool isText;
    qint64 number;
    std::string text;
};
using Row = std::vector<Value>;

class Bare {
public:
    explicit Bare(const QString& path) {
        const QByteArray key = AccountNetConfig::instance()->values().databasePassword.toUtf8();
        check(sqlite3_open_v2(path.toUtf8(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr) ==
                  SQLITE_OK,
              "opening the bare file");
        sqlite3_key(handle, key.constData(), key.size());
        run("PRAGMA cache_size=-16384");
        run("PRAGMA wal_autocheckpoint=8192");
        run("PRAGMA synchronous=NORMAL");
    }
    ~Bare() { sqlite3_close(handle); }

    void run(const char* statement) {
        check(sqlite3_exec(handle, statement, nullptr, nullptr, nullptr) == SQLITE_OK, statement);
    }
    sqlite3_stmt* prepare(const std::string& text) {
        sqlite3_stmt* statement = nullptr;
        check(sqlite3_prepare_v2(handle, text.c_str(), -1, &statement, nullptr) == SQLITE_OK,
              sqlite3_errmsg(handle));
        return statement;
    }

    std::vector<Row> readRows(const std::string& statement) {
        std::vector<Row> rows;
        sqlite3_stmt* select = prepare(statement);
        while (sqlite3_step(select) == SQLITE_ROW) {
            Row& row = rows.emplace_back(sqlite3_column_count(select));
            for (int i = 0; i < int(row.size()); ++i) {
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

    void insert(const std::vector<Row>& rows) {
        std::string marks = "?";
        for (std::size_t i = 1; i < rows[0].size(); ++i) marks += ",?";
        sqlite3_stmt* insert = prepare("INSERT OR IGNORE INTO DownUpTasks (" + std::string(insertedColumns) +
                                       ") VALUES (" + marks + ")");
        for (std::size_t i = 0; i < rows.size(); ++i) {
            if (i % 200 == 0) run(i == 0 ? "BEGIN" : "COMMIT; BEGIN");
            int place = 0;
            for (const Value& value : rows[i]) {
                ++place;
                if (value.isText)
                    sqlite3_bind_text(insert, place, value.text.data(), int(value.text.size()),
                                      SQLITE_STATIC);
                else
                    sqlite3_bind_int64(insert, place, value.number);
            }
            check(sqlite3_step(insert) == SQLITE_DONE, "a bare insert");
            sqlite3_reset(insert);
        }
        run("COMMIT");
        sqlite3_finalize(insert);
    }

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
    sqlite3* handle = nullptr;
};

struct Times {
    const char* what;
    std::vector<std::pair<double, double>> rounds;  // store, bare
};

void print(Times& times) {
    std::sort(times.rounds.begin(), times.rounds.end(),
              [](const auto& a, const auto& b) { return a.first / a.second < b.first / b.second; });
    const auto& [store, bare] = times.rounds[times.rounds.size() / 2];
    std::printf("%-44s %8.1f ms %8.1f ms   %.2f\n", times.what, store * 1e3, bare * 1e3, store / bare);
}

CloudDiskDb& store() {
    return *Singleton<CloudDiskDb>::instance();
}

void openIn(const QString& folder) {
    Singleton<CloudDiskDb>::destroy();
    DbBase::setDataFolder(folder);
    store();
}
}  // namespace

int main(int argc, char** argv) {
    const int rounds = argc > 1 ? std::atoi(argv[1]) : 5;
    SpdlogBridge::getInstance().logToConsole(spdlog::level::off);

    std::vector<CloudFileBasePtr> tasks;
    std::vector<std::string> lsids;
    for (int i = 0; i < tasksInAll; ++i) tasks.push_back(makeTask(i));
    for (int i = 0; i < changes; ++i) lsids.push_back(tasks[i * 7 % tasksInAll]->getlsid().toStdString());

    Times insert{"100,000 inserts, deferred", {}}, read{"100,000 tasks read as records", {}},
        page{"first page of 50,000 children", {}}, change{"10,000 changes of one column", {}};
    for (int round = 0; round < rounds; ++round) {
        QTemporaryDir bareFolder, storeFolder;
        openIn(bareFolder.path());
        openIn(storeFolder.path());

        const double storeInsert = secondsOf([&] {
            for (const CloudFileBasePtr& task : tasks) store().addTask([task] { store().add(task); });
            store().excTask();
            check(AsyncTaskQueue::instance()->waitUntilDone(std::chrono::minutes(5)), "the deferred writes");
        });
        check(store().getDownUpTaskCount(1) == tasksInAll, "a task is missing");

        Bare bare(bareFolder.filePath("clouddb.db"));
        std::vector<Row> rows = Bare(storeFolder.filePath("clouddb.db"))
                                    .readRows("SELECT " + std::string(insertedColumns) + " FROM DownUpTasks");
        insert.rounds.push_back({storeInsert, secondsOf([&] { bare.insert(rows); })});
        rows.clear();

        const std::string select = downUpTasks().table().select().toStdString() + "WHERE accountId=1";
        std::size_t found = 0;
        read.rounds.push_back(
            {secondsOf([&] { found = store().getDownUpTaskList(1, nullptr, false).size(); }),
             secondsOf([&] { rows = bare.readRows(select); })});
        check(found == rows.size() && found == tasksInAll, "a task wasn't read");

        change.rounds.push_back({secondsOf([&] {
                                     for (const std::string& lsid : lsids)
                                         store().modify(QString::fromStdString(lsid), CloudDiskDb::status, 2);
                                 }),
                                 secondsOf([&] { bare.change(lsids, 2); })});
    }
    Singleton<CloudDiskDb>::destroy();

    std::printf("%-44s %11s %11s   ratio\n", "", "store", "bare");
    for (Times* times : {&insert, &read, &change}) print(*times);
    (void)page;
}
