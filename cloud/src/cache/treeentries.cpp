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
#include "net/netclient.h"
#include "platform/lasting.h"

namespace {
constexpr int EntriesAtOnce = 250;  // loaded in one part; in between other threads can use the store

// Returns the CloudDb::Field for a field of the task table (CloudDiskDb::Field), or NoSelector if the tree has none.
int treeField(int taskField) {
    // The tree's column of this name holds another address: that of the big thumbnail.
    if (taskField == CloudDiskDb::thumbnailUrl) return NoSelector;
    return treeNodes().selectorOf(downUpTasks().table().columnOf(taskField));
}

// Returns the local folder that the user has requested and that contains this file. Empty: they have requested the file
// itself. Only the paths tell this, because the folder has no task.
QString askedFolderOf(const CloudCache& tree, const CloudFileBase& file) {
    QString path = QFileInfo(file.getlocalPath()).path(), folder;
    const int chosen = file.getdownRootDir().size();
    if (file.operType == OperDownload) return path.size() > chosen ? path.left(path.indexOf('/', chosen + 1)) : folder;
    // Upload: the requested folder and those in it have the same names here and at the service. So go up as long as the
    // names match: the last folder counts as the requested one.
    CloudFileBasePtr above = tree.at(file.realDownloadId);
    while (above && path.size() > 1 && above->getname() == QFileInfo(path).fileName()) {
        folder = path;
        path = QFileInfo(path).path();
        above = tree.at(above->pid);
    }
    return folder;
}

// A number for each requested folder, by the folder's path. Turns wants lower numbers for older requests. So the number
// is the id of the first task in the folder that was queued.
Guarded<QHash<QString, int>>& firstOnes() { return lasting<firstOnes>(); }

Turns::Kind kindOf(int id) {
    if (!CloudCache::isInstanceExist()) return {};  // the tree is being destroyed: instance() would create a new one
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
    return {task->size > limits::LargestSmallFile, number, false, file && file->openMode != 0};
}

void emptyQueues() {
    for (const Direction direction : {Direction::Up, Direction::Down}) TreeEntries::queueOf(direction)->removeAll();
    firstOnes()->clear();
}
}  // namespace

TreeEntries::TreeEntries(CloudCache& tree) : TaskStore(TaskBook::Shape::Flat), m_tree(tree) { emptyQueues(); }

TreeEntries::~TreeEntries() {
    emptyQueues();
    if (Singleton<CloudDiskDb>::isInstanceExist()) rows().flush();  // deferred writes use this object: run them now
}

TaskBook::Keys TreeEntries::keys(const QVector<int>& ids) { return mapped<TaskBook::Keys>(ids, key); }

// The queues are never destroyed, because workers may still use them while the process ends.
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

// ---- loading and clearing ----

void TreeEntries::List::take(CloudFileBase& entry) const {
    entry.pid = id;
    entry.accountId = account;
    entry.operType = direction == Direction::Up ? OperUpload : OperDownload;
    if (entry.status == STATUS_NONE) entry.status = task::status(task::State::Waiting, direction);
}

bool TreeEntries::load(int node) {
    m_tree.getUploadListFolder(node);  // reads the lists into memory first, so the lock below is held for less time
    {
        const auto step = treeStore().hold();  // keeps importOldTasks() from taking the same lists for ICloudDisk
        const int account = m_tree.accountId(node);
        const auto up = m_tree.getUploadListFolder(account), down = m_tree.getDownloadListFolder(account);
        if (!up || !down) return false;
        if (!m_loaded.contains(account)) {
            // Marks the lists as those of ICloud, so that ICloudDisk doesn't import them. This is written only once:
            // later calls have to succeed even if the local disk is full.
            const bool isNoted = treeStore().fetchField(up->pid, CloudDb::flags) == 1;
            if (!isNoted && !treeStore().modify(up->pid, CloudDb::flags, 1)) return false;
            m_loaded << account;
            NetClient::noteOwner(m_tree.name(account));
            m_unread.enqueue({{up->id, account, Direction::Up}, {}});
            m_unread.enqueue({{down->id, account, Direction::Down}, {}});
            if (const auto stopped = m_tree.getTransferListFolder(account, stoppedListName))
                m_unread.enqueue({{stopped->id, account, Direction::Up}, {}});
        }
    }
    // If another thread is already loading these lists, this one helps instead of waiting. Otherwise both could wait
    // for ever: this thread may hold the store's lock, which the other one needs for each part.
    while (loadPart()) {
    }
    return true;
}

bool TreeEntries::loadPart() {
    const auto step = treeStore().hold();
    if (m_unread.isEmpty()) return false;
    const auto [list, ids] = m_unread.dequeue();
    if (ids.isEmpty()) {         // the whole list: it is split into parts
        m_tree.relist(list.id);  // reads the list again: ICloudDisk may have imported some tasks and deleted their rows
        const QVector<int> all = m_tree.entriesOf(m_tree.getCloudFolderById(list.id));
        book().reserveMore(all.size());
        for (int first = 0; first < all.size(); first += EntriesAtOnce)
            m_unread.enqueue({list, all.mid(first, EntriesAtOnce)});
        return true;
    }
    TaskBook::Keys toStart;
    Nodes tasks, finished;
    for (const CloudFileBasePtr& entry : m_tree.at(ids)) {
        if (entry->pid != list.id) continue;  // the entry has left the list since its id was read
        list.take(*entry);
        entry->setlsid(key(entry->id));
        const task::State state = task::state(entry->status);
        // A finished transfer is still in this list if it couldn't be moved earlier. leave() moves or deletes it below.
        if (state == task::State::Finished) {
            finished << entry;
            continue;
        }
        tasks << entry;
        if (state != task::State::Held && state != task::State::Stopped) toStart << entry->getlsid();
    }
    for (const CloudFileBasePtr& entry : leave(finished)) m_tree.write(entry, {CloudDb::pid});
    book().load(tasks);
    book().start(toStart);
    return true;
}

void TreeEntries::clear() {
    // Flush before locking: flush() waits for other threads' writes, which need the lock.
    const bool areWritten = rows().flush();
    std::shared_ptr<void> entries;  // destroyed when the lock is free again, because that takes time
    const auto step = treeStore().hold();
    if (!areWritten)  // some rows lack the latest changes: note that they must be written later
        for (const CloudFileBasePtr& entry : book().all()) m_tree.m_state->addDue(entry, {});
    entries = book().clear();
    emptyQueues();
    m_loaded.clear();
    m_unread.clear();
}

// ---- ending a task's run ----

Ending TreeEntries::end(const TaskRunPtr& run, qint64 code) {
    if (code != task::Ok) return run->end(code);  // an unfinished transfer stays in its list
    return m_ends.end(treeStore(), run, code, [this](const std::vector<CommonEnds::End*>& all) {
        QVector<TaskRunPtr> runs;
        for (const CommonEnds::End* each : all) runs << each->run;
        const QVector<Ending> endings = endAll(runs, task::Ok);
        for (size_t i = 0; i < all.size(); i++) all[i]->ending = endings[int(i)];
    });
}

QVector<Ending> TreeEntries::endAll(const QVector<TaskRunPtr>& runs, qint64 code) {
    // Hold the lock until addDue() has noted what a failed transaction hasn't written. Otherwise another thread could
    // read the old lists from the table.
    const auto step = treeStore().hold();
    DbTransaction transaction(treeStore());  // if the process is killed, all of this is stored or nothing
    const QVector<Ending> endings = TaskRun::endAll(runs, code);
    Nodes finished;
    for (int i = 0; i < runs.size(); i++)
        if (endings[i] == Ending::Finished) finished << runs[i]->task();
    const QDateTime now = localTime();
    for (const CloudFileBasePtr& entry : leave(finished)) {
        entry->settaskStartTime(now);
        m_tree.write(entry, {});  // all fields, as an earlier write may have failed
    }
    if (!transaction.commit())  // all its writes are undone: note that they must be repeated
        for (const TaskRunPtr& run : runs) m_tree.m_state->addDue(run->task(), {});
    return endings;
}

TreeEntries::Nodes TreeEntries::leave(const Nodes& finished) {
    Nodes kept;
    QMap<int, QVector<int>> ids;  // ids of the finished transfers, by the list that they move to
    for (const CloudFileBasePtr& entry : finished) {
        m_tree.forgetDownload(*entry);
        if (entry->businessType == SafeBoxSpace) {
            m_tree.deleteNote(entry->id, false);
            continue;
        }
        kept << entry;
        ids[m_tree.getFinishList(entry->accountId)] << entry->id;
    }
    for (auto list = ids.cbegin(); list != ids.cend(); ++list) {
        book().remove(keys(*list));
        m_tree.relink(m_tree.at(*list), list.key());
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
bool TreeEntries::isDeleted(int id) const { return m_tree.m_state->isForgotten(id); }

// Asks the table, because finished downloads aren't in the book. The result may contain other nodes with this sid, too.
QVector<CloudFileBasePtr> TreeEntries::downloadsOf(const QString& sid) const {
    return m_tree.at(treeStore().fetchId(sid, Tree::NoNode, CloudDb::sid)).toVector();
}
