// What transfer tasks cost, with 10,000 and with 100,000 of them in one folder. Beside each figure stands a plain
// operation of its kind on as many entries, measured in the same run: what grows faster than that shows at once.
//
//     bench_tasks [ROUNDS]       each line is that of the middle round; "over" marks what exceeds its limit
#include <malloc.h>

#include <QCoreApplication>
#include <QHash>
#include <QJsonObject>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <functional>

#include "account/mailaccount.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "cache/cloudfoldercache.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "facade/icloudfolder.h"
#include "schedule/taskqueuemanager.h"
#include "wiring/connectrooms.h"

namespace {

constexpr int Sizes[] = {10'000, 100'000};
constexpr int PageSize = 20, Account = 1;

CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
TaskBook& book() { return cache().book(); }
TaskQueueManager& queues() { return *TaskQueueManager::instance(); }
ICloudDisk& disk() { return *ICloudDisk::instance(); }

void check(bool good, const char* what) {
    if (good) return;
    std::fprintf(stderr, "failed: %s\n", what);
    std::exit(1);
}

// Of the processor, so that other programs don't disturb the figures.
double microsecondsOf(const std::function<void()>& work) {
    const std::clock_t start = std::clock();
    work();
    return double(std::clock() - start) * 1e6 / CLOCKS_PER_SEC;
}

QString lsidOf(int i) { return QString("%1").arg(quint64(i + 1) * 0x9E3779B97F4A7C15u, 32, 16, QChar('0')); }
QString nameOf(int i) { return "photo " + QString::number(i) + ".jpg"; }
QString UpRoot, DownRoot;  // of this round: what an old one has put off must not meet its namesake

void fill(CloudFileBase& task, const QString& lsid, int operType) {
    task.setlsid(lsid);
    task.accountId = Account;
    task.operType = operType;
    task.businessType = 6;
    task.status = operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
    task.setseqNo("20231114221320");
    task.settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000, Qt::UTC));
}

CloudFileBasePtr makeRoot(const QString& lsid, int operType) {
    auto root = QSharedPointer<CloudFolder>::create();
    fill(*root, lsid, operType);
    root->setname(lsid);
    root->setlocalPath("/home/somebody/" + lsid);
    root->setsid("FsQ1x0aVbN2m" + lsid);
    root->scanFinished = 1;
    root->status2 = STAGE_DONE;
    return root;
}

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

// ---- lines ----

struct Line {
    const char* name;
    double limit;  // microseconds, 0: none
    double ours, plain;
    double ratio() const { return ours / std::max(plain, 0.001); }
};
using Lines = std::vector<Line>;

// A folder of each direction, with so many files in each, in the table and in the book.
class Folders {
public:
    explicit Folders(int count) : m_count(count) {
        static int round = 0;
        UpRoot = "uploads" + QString::number(++round);
        DownRoot = "downloads" + QString::number(round);
        for (int i = 0; i < count; i++) m_plain.insert(lsidOf(i), i);
    }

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
        classicLists();
        return m_lines;
    }

private:
    static constexpr int Repeats = 1000;

    void add(const char* name, double limit, double ours, double plain) {
        m_lines.push_back({name, limit, ours, plain});
    }
    // Microseconds of one of many calls, which get numbers of tasks all over the folder.
    template <class Work>
    double each(Work work, int repeats = Repeats) const {
        return microsecondsOf([&] {
                   for (int i = 0; i < repeats; i++) work(int(qint64(i) * 7919 % m_count));
               }) /
               repeats;
    }
    double plainLookUp() const {
        qint64 sum = 0;
        const double time = each([&](int i) { sum += m_plain.value(lsidOf(i)); });
        check(sum > 0, "plain look-ups");
        return time;
    }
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
                const int first = operType == OperUpload ? 0 : m_count;
                for (int i = 0; i < m_count; i++) db.add(makeFile(first + i, root, operType));
            }
        });
        check(db.writeQueued(), "storing the tasks");
    }

    void restore() {
        const double read = microsecondsOf(
            [] { check(!CloudDiskDb::instance()->getDownUpTaskList(Account, nullptr, false).isEmpty(), "reading"); });
        const size_t before = mallinfo2().uordblks;
        const double ours = microsecondsOf([] { cache().refreshAccount(Account, "somebody"); });
        const double bytes = double(mallinfo2().uordblks - before) / (2 * m_count);
        check(book().all().size() == 2 * m_count + 2, "a task is missing");
        add("restore at start, a task | its row read", 20, ours / (2 * m_count), read / (2 * m_count));
        add("bytes a task, not microseconds | its record", 1700, bytes, plainBytes());
    }
    double plainBytes() const {
        const size_t before = mallinfo2().uordblks;
        std::vector<CloudFileBasePtr> records;
        for (int i = 0; i < 1000; i++) records.push_back(makeFile(i, UpRoot, OperUpload));
        return double(mallinfo2().uordblks - before) / 1000;
    }

    static void showPage(int type, const QString& folder, int start) {
        QJsonValue page;
        check(disk().h5transferListNew(Account, type, folder, start, PageSize, page, 0, {}, 0) == 0, "a page");
        check(!page["records"].toArray().isEmpty(), "an empty page");
    }
    void listings() {
        const double plain = PageSize * plainLookUp();
        add("first page of a folder | look-ups of its tasks", 5000, each([](int) { showPage(1, UpRoot, 1); }, 20),
            plain);
        add("its last page", 5000, each([this](int) { showPage(2, DownRoot, m_count - PageSize); }, 20), plain);
        book().setStatus({lsidOf(5)}, STATUS_UP_PAUSING);
        add("first page, while a file is pausing", 5000, each([](int) { showPage(1, UpRoot, 1); }, 20), plain);
        book().setStatus({lsidOf(5)}, STATUS_UP_WAIT);
        add("the list's own page, with totals and buttons", 5000, each([](int) { showPage(1, {}, 1); }, 20), plain);
        add("counts of all lists", 5000,
            each(
                [](int) {
                    QJsonValue counts;
                    disk().onH5GetTransferCountEx(Account, 0, counts, 0, {});
                },
                20),
            plain);
    }

    void sums() {
        const double plain = plainLookUp();
        add("files that count for the limit of uploads | a look-up", 20,
            each([this](int) { check(cache().activeUploadFileCountForLimit(Account) <= m_count, "uploads"); }, 20),
            plain);
        add("open downloads", 20, each([this](int) { check(cache().downloadNumber() > m_count, "downloads"); }, 20),
            plain);
    }

    void changes() {
        const double plain = plainChange();
        add("a change of status | out of a hash and in again", 20,
            each([](int i) { book().setStatus({lsidOf(i)}, STATUS_UP_RUN); }), plain);
        each([](int i) { book().setStatus({lsidOf(i)}, STATUS_UP_WAIT); });
        add("a tick of progress | a look-up", 2, each([](int i) { book().setCurrentSize(lsidOf(i), 1000 + i); }),
            plainLookUp());
        add("a run, taken and given back", 20, each([](int i) {
                const TaskRunPtr run = TaskRun::take(lsidOf(i));
                check(run && run->begin(), "a run");
                run->giveBack();
            }),
            plain);
        const auto store = [](int i) {
            CloudDiskDb::instance()->modify(lsidOf(i), CloudDiskDb::status, STATUS_UP_FINISH);
        };
        const double row = each(store, 100);
        add("a file that has finished, with its row | one row written", 0,
            each([](int i) { TaskRun::take(lsidOf(i))->end(0); }, 100), row);
    }

    void lookUps() {
        book().start({UpRoot});
        check(queues().uploadQueueSize() >= m_count / 2, "the queue");
        const double plain = plainLookUp();
        add("is it uploading? | a look-up", 20, each([](int i) { queues().isUploading(lsidOf(i)); }), plain);
        const auto isSame = [this](int i) {
            const int number = m_count + i;
            check(bool(cache().getDownTaskInCache(DownRoot, nameOf(number), "FsQ1x0aVbN2m" + QString::number(number))),
                  "same file");
        };
        add("the same file at the service", 20, each(isSame), plain);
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
        BlockingTaskQueue waiting;  // the manager's own end with its loops
        QStringList keys;
        for (int i = 0; i < m_count; i++) keys.append(lsidOf(i));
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
        const QVector<QString> both{UpRoot, DownRoot};
        add("pause of everything | a pass through a hash", 3e5,
            microsecondsOf([&] { disk().pause(both.mid(0, 1), 1, false); }), pass());
        check(cache().at(lsidOf(1))->status == STATUS_UP_PAUSE, "pause");
        add("start of everything", 3e5, microsecondsOf([&] { disk().start(both.mid(0, 1), 1, false); }), pass());
        check(cache().at(lsidOf(1))->status == STATUS_UP_WAIT, "start");
        add("stop of everything", 3e5, microsecondsOf([&] { disk().stop(both.mid(0, 1), 1, false); }), pass());
        check(cache().at(lsidOf(1))->status == STATUS_UP_STOP, "stop");
        add("writing the rows that this has made due", 0,
            microsecondsOf([] { check(cache().rows().flush(), "writing"); }), pass());
        for (int i = 0; i < m_count; i++) book().setStatus({lsidOf(m_count + i)}, STATUS_DOWN_FINISH);
        add("a page of finished files", 5000, each([](int) { showPage(3, DownRoot, 1); }, 5), PageSize * plainLookUp());
    }

    // As many files without a folder, half of them finished.
    void chosen() {
        for (int i = 0; i < m_count; i++) {
            const auto file = makeFile(2 * m_count + i, {}, OperUpload);
            file->status = i % 2 ? STATUS_UP_WAIT : STATUS_UP_FINISH;
            cache().addCache(file);
        }
        const auto pass = [this] { return microsecondsOf([this] { plainPass(); }); };
        add("the list's own page, with as many single files | a pass", 0, each([](int) { showPage(1, {}, 1); }, 5),
            pass());
        add("that of the finished ones", 0, each([](int) { showPage(3, {}, 1); }, 5), pass());
        add("counts of all lists", 0,
            each(
                [](int) {
                    QJsonValue counts;
                    disk().onH5GetTransferCountEx(Account, 0, counts, 0, {});
                },
                5),
            pass());
    }

    // As many entries in each list of the classic tree.
    void classicLists() {
        MailAccount::remember(Account, "somebody");
        CloudCache& tree = *CloudCache::instance();
        QVector<int> unused;
        tree.refreshAccount(unused);
        const int account = tree.find(tree.rootId(), "somebody", false), drive = tree.childAt(account, 0);
        const auto makeNodes = [&](int first, int parent) {
            QVector<CloudFileBasePtr> nodes;
            for (int i = first; i < first + m_count; i++) {
                nodes.append(makeFile(i, {}, OperUpload));
                nodes.last()->pid = parent;
                nodes.last()->realDownloadId = drive;
            }
            return nodes;
        };
        const auto uploads = makeNodes(0, drive), finished = makeNodes(m_count, tree.getFinishList(account));
        for (const CloudFileBasePtr& node : finished) node->status = STATUS_UP_FINISH;
        const double plain = microsecondsOf([&] { check(tree.add(finished) == 0, "finished entries"); });
        const double ours = microsecondsOf([&] { check(tree.addUploadNode(uploads) == 0, "uploads"); });
        add("a new upload of the classic tree | a new node of it", 0, ours / m_count, plain / m_count);

        ICloud& facade = *ICloud::instance();
        const auto showPage = [&](int type, int start) {
            QJsonValue page;
            check(facade.h5transferListEx(account, type, start, PageSize, page, 0, {}, 0) == 0, "a page");
        };
        const double lookUps = PageSize * plainLookUp();
        add("its list's page | look-ups of its tasks", 5000, each([&](int) { showPage(1, 1); }, 20), lookUps);
        add("that of the finished ones, the last", 5000, each([&](int) { showPage(3, m_count - PageSize); }, 20),
            lookUps);

        const auto ofEach = [&](const std::function<void()>& work) { return microsecondsOf(work) / m_count; };
        tree.clearAll();
        const double load = ofEach([&] { check(tree.entries().load(account), "loading"); });
        add("its lists are loaded, an entry | a new node", 0, load, plain / m_count);
        add("stop of everything", 0, ofEach([&] { facade.stop(tree.uploadList(account)); }), plain / m_count);
        check(tree.uploadList(account).isEmpty(), "stop");
        add("clearing of what has finished", 0, ofEach([&] { facade.stop(tree.finishList(account)); }),
            plain / m_count);
        check(tree.finishList(account).isEmpty(), "clear");
        add("the rows that this has made due", 0, ofEach([&] { tree.refreshModifyCache(); }), plain / m_count);

        QVector<CloudFileBasePtr> folders;
        for (int i = 0; i < m_count; i++) {
            folders.append(CloudFileBasePtr(new CloudFolder));
            folders.last()->setname(nameOf(i));
            folders.last()->pid = drive;
        }
        check(tree.add(folders) == 0, "folders");
        add("one of many sub-folders by its name | a look-up", 0,
            each([&](int i) { check(tree.childFolder(drive, nameOf(i)) == folders[i]->id, "a sub-folder"); }),
            plainLookUp());
    }

    const int m_count;
    QHash<QString, int> m_plain;
    Lines m_lines;
};

Lines measure(int count) {
    QTemporaryDir folder;
    CloudDiskDb::destroy();
    DbBase::setDataFolder(folder.path());
    Lines lines = Folders(count).measure();
    queues().clearUploadPools();
    cache().clearAll();
    CloudDiskDb::instance()->writeQueued();
    ICloud::destroy();
    ICloudFolder::destroy();
    CloudFolderCache::destroy();
    CloudCache::destroy();
    CloudDb::destroy();
    return lines;
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const int rounds = argc > 1 ? std::max(std::atoi(argv[1]), 1) : 3;
    connectRooms();
    SpdlogBridge::getInstance().logToConsole(level::off);
    QTemporaryDir folder;
    DbBase::setDataFolder(folder.path());
    SettingsSingleton::instance()->open(folder.filePath("settings.json"));
    disk().stopAllTransferThreads();  // nobody works on the tasks
    queues().setClearUp(false);
    queues().setClearDown(false);

    std::printf("%-62s %12s %12s %9s\n", "microseconds of the processor", "ours", "plain", "ratio");
    for (const int size : Sizes) {
        std::printf("%d tasks in one folder\n", size);
        std::vector<Lines> all;
        for (int round = 0; round < rounds; round++) all.push_back(measure(size));
        for (size_t i = 0; i < all[0].size(); i++) {
            std::sort(all.begin(), all.end(), [i](const Lines& a, const Lines& b) { return a[i].ours < b[i].ours; });
            const Line& line = all[all.size() / 2][i];
            const bool isOver = line.limit > 0 && line.ours > line.limit;
            std::printf("  %-60s %12.2f %12.2f %9.1f%s\n", line.name, line.ours, line.plain, line.ratio(),
                        isOver ? "  over" : "");
        }
    }
    CloudDiskDb::destroy();
    DbBase::setDataFolder({});
}
