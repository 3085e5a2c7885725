#include "cache/treeentries.h"

#include <QFileInfo>

#include "base/limits.h"
#include "base/mapped.h"
#include "base/text/convert.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cloudcache_state.h"
#include "db/clouddisktables.h"
#include "db/treenodes.h"
#include "net/businesstype.h"
#include "platform/lasting.h"

namespace {
constexpr int EntriesAtOnce = 250;  // others may use the store before the next ones are loaded

// The same column in the table of the tree, or NoSelector.
int treeField(int taskField) {
    if (taskField == CloudDiskDb::thumbnailUrl) return NoSelector;  // a column of that name keeps another address
    return treeNodes().selectorOf(downUpTasks().table().columnOf(taskField));
}

// The local folder that was asked for with this file in it: there are no tasks for folders. Empty: the file was asked for.
QString askedFolderOf(const CloudCache& tree, const CloudFileBase& file) {
    QString path = QFileInfo(file.getlocalPath()).path(), folder;
    const int chosen = file.getdownRootDir().size();
    if (file.operType == OperDownload) return path.size() > chosen ? path.left(path.indexOf('/', chosen + 1)) : folder;
    // An upload has made folders of the same names.
    CloudFileBasePtr above = tree.at(file.realDownloadId);
    while (above && path.size() > 1 && above->getname() == QFileInfo(path).fileName()) {
        folder = path;
        path = QFileInfo(path).path();
        above = tree.at(above->pid);
    }
    return folder;
}

// The first task that came for a file in this folder, since the last login.
Guarded<QHash<QString, int>>& firstOnes() { return lasting<firstOnes>(); }

Turns::Kind kindOf(int id) {
    if (!CloudCache::isInstanceExist()) return {};  // it ends, and nothing may make a new one meanwhile
    CloudCache& tree = *CloudCache::instance();
    const CloudFileBasePtr task = tree.entries().book().at(TreeEntries::key(id));
    if (!task) return {};
    const auto file = task.dynamicCast<CloudFile>();
    const QString folder = askedFolderOf(tree, *task);
    qint64 number = Turns::NoFolder;
    if (!folder.isEmpty()) {
        const auto known = firstOnes().hold();
        if (!known->contains(folder)) known->insert(folder, id);
        number = known->value(folder);
    }
    return {task->size > limits::LargestFreeFile, number, false, file && file->openMode != 0};
}

void emptyQueues() {
    for (const Direction direction : {Direction::Up, Direction::Down}) TreeEntries::queueOf(direction)->removeAll();
    firstOnes()->clear();
}
}  // namespace

TreeEntries::TreeEntries(CloudCache& tree) : TaskStore(TaskBook::Shape::Flat), tree(tree) { emptyQueues(); }

TreeEntries::~TreeEntries() {
    emptyQueues();
    if (Singleton<CloudDiskDb>::isInstanceExist()) rows().flush();  // writes that found no room know this object
}

TaskBook::Keys TreeEntries::keys(const QVector<int>& ids) { return mapped<TaskBook::Keys>(ids, key); }

// Never destroyed: workers may still take from them while the process ends.
QSharedPointer<ProduceQueue> TreeEntries::queueOf(Direction direction) {
    using Queue = QSharedPointer<ProduceQueue>;
    static const auto* const uploads = new Queue(Queue::create(Turns::Places{8, 2}, kindOf));
    static const auto* const downloads = new Queue(Queue::create(Turns::Places{4, 1}, kindOf));
    return direction == Direction::Up ? *uploads : *downloads;
}

void TreeEntries::queue(const TaskQueues::Ready& ready) {
    const auto pass = [](Direction direction, const QStringList& keys) {
        const auto ids = mapped<QList<int>>(keys, [](const QString& key) { return key.toInt(); });
        if (!ids.isEmpty()) queueOf(direction)->append(ids);
    };
    pass(Direction::Up, ready.uploadFolders + ready.uploads);
    pass(Direction::Down, ready.downloadFolders + ready.downloads);
}

// ---- coming and going ----

void TreeEntries::List::take(CloudFileBase& entry) const {
    entry.pid = id;
    entry.accountId = account;
    entry.operType = direction == Direction::Up ? OperUpload : OperDownload;
    if (entry.status == STATUS_NONE) entry.status = task::status(task::State::Waiting, direction);
}

bool TreeEntries::load(int node) {
    tree.getUploadListFolder(node);  // long lists are read bit by bit, as others wait for the store
    {
        const auto step = treeStore().hold();  // the disk's façade asks under it whose the lists are
        const int account = tree.accountId(node);
        const auto up = tree.getUploadListFolder(account), down = tree.getDownloadListFolder(account);
        if (!up || !down) return false;
        if (!loaded.contains(account)) {
            // After the first time nothing is written: a full disk doesn't keep them from going on.
            const bool isNoted = treeStore().fetchField(up->pid, CloudDb::flags) == 1;
            if (!isNoted && !treeStore().modify(up->pid, CloudDb::flags, 1)) return false;
            loaded << account;
            unread.enqueue({{up->id, account, Direction::Up}, {}});
            unread.enqueue({{down->id, account, Direction::Down}, {}});
            if (const auto stopped = tree.getTransferListFolder(account, stoppedListName))
                unread.enqueue({{stopped->id, account, Direction::Up}, {}});
        }
    }
    // Whoever comes meanwhile helps: he may hold the store.
    while (loadPart()) {
    }
    return true;
}

bool TreeEntries::loadPart() {
    const auto step = treeStore().hold();
    if (unread.isEmpty()) return false;
    const auto [list, ids] = unread.dequeue();
    if (ids.isEmpty()) {       // the whole list
        tree.relist(list.id);  // what the disk's façade has taken over before is gone from the table
        const QVector<int> all = tree.entriesOf(tree.getCloudFolderById(list.id));
        book().expect(all.size());
        for (int first = 0; first < all.size(); first += EntriesAtOnce)
            unread.enqueue({list, all.mid(first, EntriesAtOnce)});
        return true;
    }
    TaskBook::Keys toStart;
    Nodes tasks, finished;
    for (const CloudFileBasePtr& entry : tree.at(ids)) {
        if (entry->pid != list.id) continue;  // it has left since
        list.take(*entry);
        entry->setlsid(key(entry->id));
        const task::State state = task::state(entry->status);
        // The process may have ended after the transfer and before it was listed so.
        if (state == task::State::Finished) {
            finished << entry;
            continue;
        }
        tasks << entry;
        if (state != task::State::Held && state != task::State::Stopped) toStart << entry->getlsid();
    }
    for (const CloudFileBasePtr& entry : leave(finished)) tree.write(entry, {CloudDb::pid});
    book().load(tasks);
    book().start(toStart);
    return true;
}

void TreeEntries::clear() {
    const bool areWritten = rows().flush();  // without the lock, for which another thread's write may be waiting
    std::shared_ptr<void> entries;           // go when others have the lock again
    const auto step = treeStore().hold();
    if (!areWritten)  // on a full disk they know more than their rows, from which the next login reads
        for (const CloudFileBasePtr& entry : book().all()) tree.m_state->addDue(entry, {});
    entries = book().clear();
    emptyQueues();
    loaded.clear();
    unread.clear();
}

// ---- ends ----

Ending TreeEntries::end(const TaskRunPtr& run, qint64 code) {
    if (code != task::Ok) return run->end(code);  // its row alone changes
    return m_ends.end(treeStore(), run, code, [this](const std::vector<CommonEnds::End*>& all) {
        QVector<TaskRunPtr> runs;
        for (const CommonEnds::End* each : all) runs << each->run;
        const QVector<Ending> endings = endAll(runs, task::Ok);
        for (size_t i = 0; i < all.size(); i++) all[i]->ending = endings[int(i)];
    });
}

QVector<Ending> TreeEntries::endAll(const QVector<TaskRunPtr>& runs, qint64 code) {
    // What a full disk takes back is due before anybody reads a list again, which would have it as it was.
    const auto step = treeStore().hold();
    DbTransaction transaction(treeStore());  // no kill leaves a finished entry among the others
    const QVector<Ending> endings = TaskRun::endAll(runs, code);
    Nodes finished;
    for (int i = 0; i < runs.size(); i++)
        if (endings[i] == Ending::Finished) finished << runs[i]->task();
    const QDateTime now = localTime();
    for (const CloudFileBasePtr& entry : leave(finished)) {
        entry->settaskStartTime(now);
        tree.write(entry, {});  // also what had found no room before: the next record is read from the row
    }
    if (!transaction.commit())  // it took back what was still to be written
        for (const TaskRunPtr& run : runs) tree.m_state->addDue(run->task(), {});
    return endings;
}

TreeEntries::Nodes TreeEntries::leave(const Nodes& finished) {
    Nodes kept;
    QMap<int, QVector<int>> ids;  // by the list that they go to
    for (const CloudFileBasePtr& entry : finished) {
        tree.forgetDownload(*entry);
        if (entry->businessType == SafeBoxSpace) {
            tree.deleteNote(entry->id, false);
            continue;
        }
        kept << entry;
        ids[tree.getFinishList(entry->accountId)] << entry->id;
    }
    for (auto list = ids.cbegin(); list != ids.cend(); ++list) {
        book().remove(keys(*list));
        tree.relink(tree.at(*list), list.key());
    }
    return kept;
}

// ---- the table ----

int TreeEntries::addRow(const CloudFileBasePtr& entry) {
    const int id = treeStore().add(entry, false);
    if (id != Tree::NoNode) entry->setlsid(key(id));
    return id;
}

bool TreeEntries::storeRow(const CloudFileBase& entry, const QVector<int>& fields) {
    QVector<int> columns;
    for (const int field : fields)
        if (const int column = treeField(field); column != NoSelector) columns << column;
    return columns.isEmpty() || treeStore().store(entry, columns);
}

bool TreeEntries::removeRow(const QString& key) { return removeRow(key.toInt()); }
bool TreeEntries::removeRow(int id) { return treeStore().del(id); }
bool TreeEntries::isDeleted(int id) const { return tree.m_state->isForgotten(id); }

// Of those that came before the last start only the table tells.
QVector<CloudFileBasePtr> TreeEntries::downloadsOf(const QString& sid) const {
    return tree.at(treeStore().fetchId(sid, Tree::NoNode, CloudDb::sid)).toVector();
}
