// Accounts and their transfer lists.
#include "account/mailaccount.h"
#include "base/files/cxfileinfo.h"
#include "base/text/convert.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "cache/taskstatus.h"
#include "cloudcache_state.h"
#include "db/openscans.h"
#include "db/treenodes.h"

// Set on each new drive by makeFolder(), and filled in by setUpAccount() when a stored drive has
// an empty sid.
const QString driveRootSid = QStringLiteral("00019700101000000001");  // the service's id for every drive's root

// Returns a text that two entries have in common if they are for the same transfer.
static QString keyTextOf(const CloudFileBase& entry) {
    // An upload is matched by its path, because makeUploadNode() sets no sid on it. Any other
    // entry is matched by sid. entryLike() picks the index by the same condition, so the two have
    // to change together.
    return entry.operType == OperUpload ? entry.getlocalPath() : entry.getsid();
}

// ---- accounts ----

int CloudCache::makeFolder(int parentId, int type, const QString& name) {
    const NodePtr folder = newTreeNode(type);
    folder->pid = parentId;
    folder->setname(name);
    if (type == DriveNode) folder->setsid(driveRootSid);
    add(folder, true, true);
    return folder->id;
}

// Creates the account's fixed folders that don't exist yet. An old account may lack some, as older versions made fewer.
void CloudCache::setUpAccount(int account) {
    const NodePtr drive = at(find(account, DriveNode, false));
    if (!drive)
        makeFolder(account, DriveNode, QObject::tr("all directories"));
    else if (drive->getsid().isEmpty())
        modify(drive->id, CloudDb::sid, driveRootSid, true, true, true);

    int lists = find(account, TransferListNode, false);
    if (lists == NoNode) lists = makeFolder(account, TransferListNode, "transfer list");
    // Each list is looked up by name, so a repeated call adds only what is missing: an account
    // that has four of these five lists gets one new folder.
    for (const char* name : {uploadListName, downloadListName, finishListName, virtualListName, stoppedListName})
        if (find(lists, name, false) == NoNode) makeFolder(lists, TransferListNode, name);
}

// Returns 0 only if at least one new account was stored, and 1 if there was nothing new or the
// commit failed. Known accounts pass through setUpAccount() too, which completes their folders.
int CloudCache::refreshAccount(QVector<int>& newAccounts) {
    DbTransaction transaction(treeStore());  // no other thread can make the same folders meanwhile
    QVector<int> added;
    for (const MailAccount& account : MailAccount::all()) {
        int id = find(treeRoot, account.account, false);
        if (id == NoNode) added << (id = makeFolder(treeRoot, AccountNode, account.account));
        setUpAccount(id);
    }
    if (!transaction.commit()) {
        m_state->clear();  // forgets all nodes, because the new folders have no rows
        return 1;
    }
    // Done after the commit, so that the caller never gets ids of accounts whose rows weren't
    // stored.
    newAccounts += added;
    return added.isEmpty() ? 1 : 0;
}

// ---- transfer lists ----

QVector<int> CloudCache::entriesOf(const QSharedPointer<CloudFolder>& list) const {
    return list ? list->getChildren() : QVector<int>();
}
int CloudCache::downloadNumber(int id) const {
    const auto list = getDownloadListFolder(id);
    // -1 means that there is no list, as opposed to 0 for an empty one.
    return list ? list->childrenSize() : -1;
}

// Asks for one account's list of finished transfers at a time. The result is therefore sorted by
// id within an account, but not across accounts.
QList<CloudCache::NodePtr> CloudCache::transfersAt(const QString& localPath) const {
    QVector<int> ids;
    SqlQuery rows(treeStore().db());
    for (const int account : childrenOf(treeRoot)) {
        // "localPath<>''" lets SQLite use the index over localPath, which lacks rows without a path. "+pid" keeps it
        // from using the index over pid instead, in which it would read all finished transfers.
        rows.run("SELECT id FROM CloudFile WHERE localPath=? AND localPath<>'' AND +pid=? ORDER BY id", localPath,
                 getFinishList(account));
        while (rows.next()) ids << rows.intValue(0);
    }
    return at(ids);
}

int CloudCache::openScanNumber(int id) const { return openscans::count(accountId(id)); }
QString CloudCache::latestOpenRequest(int id) const { return openscans::latestRequest(accountId(id)); }

bool CloudCache::setAside(const QVector<int>& ids) {
    // The first id decides which account's list is used, so all ids should belong to one account.
    // With no ids the result is false.
    const auto list = ids.isEmpty() ? nullptr : getTransferListFolder(ids.first(), stoppedListName);
    return list && move(ids, list->id);
}
QVector<int> CloudCache::setAsideOf(int id) const { return entriesOf(getTransferListFolder(id, stoppedListName)); }

int CloudCache::delUploadList(int id) {
    if (!at(id)) return 1;
    deleteNote(id, false);
    return 0;
}
// Returns 0 even for unknown ids, unlike the overload for a single id, which returns 1 for them.
int CloudCache::delUploadList(QVector<int> ids) {
    forget(ids, false);
    return 0;
}

// These two ignore ids that aren't in a list of finished transfers: the user may have clicked on an outdated page.
int CloudCache::delFinishList(int id) { return delFinishList(QVector<int>{id}); }
int CloudCache::delFinishList(const QVector<int>& ids) {
    // Kept across the parts, so each parent is examined once however many of its entries are
    // deleted.
    QHash<int, bool> isFinishList;
    inParts(ids, [&](const QVector<int>& part) {
        const auto step = treeStore().hold();
        const auto parents = parentsOf(part);
        QVector<int> finished;
        // The key is the entry and the value is its parent. If entries 7 and 8 have the parents 40
        // and 41, and only 40 is a list of finished transfers, only 7 is deleted.
        for (auto id = parents.cbegin(); id != parents.cend(); ++id) {
            if (!isFinishList.contains(*id)) {
                const NodePtr list = at(*id);
                isFinishList[*id] = list && isNewestFirst(*list);
            }
            if (isFinishList[*id]) finished << id.key();
        }
        forget(finished, false);
    });
    return 0;
}

int CloudCache::delDownloadList(const QVector<int>& ids) {
    inParts(ids, [this](const QVector<int>& part) {
        const auto step = treeStore().hold();
        // The records have to be fetched before forget(), because forgotten ids can't be looked up
        // afterwards and forgetDownload() still needs each entry's realDownloadId.
        const QList<NodePtr> entries = at(part);
        forget(part, false);
        // A downloaded node that isn't in memory needs no change: its list of transfers is read from the table later.
        for (const NodePtr& entry : entries)
            if (isCache(entry->realDownloadId)) forgetDownload(*entry);
    });
    return 0;
}

int CloudCache::delDownloadList(int id) {
    const NodePtr entry = at(id);
    if (!entry) return 1;
    const auto step = treeStore().hold();
    deleteNote(id, false);
    forgetDownload(*entry);
    // The entry is deleted in either case. 1 only tells that the downloaded node itself wasn't
    // found. The shared pointer keeps the entry's record usable after deleteNote().
    return at(entry->realDownloadId) ? 0 : 1;
}

void CloudCache::forgetDownload(const CloudFileBase& entry) {
    const NodePtr source = at(entry.realDownloadId);
    if (!source) return;
    QVector<int> entries = source->getdownloadIds();
    // removeAll() returns how many ids it removed, so the source's list is set again only if the
    // entry was in it.
    if (entries.removeAll(entry.id)) source->setdownloadIds(entries);
}

QVector<int> CloudCache::getDownloadListIdsCache(int id) const {
    const NodePtr node = at(id);
    return node ? node->getdownloadIds() : QVector<int>();
}

int CloudCache::addDownloadList(NodePtr entry) { return addDownloadList(QVector<NodePtr>{entry}); }

// Adds downloads and notes each one at the node it downloads. If any entry is null or has no
// realDownloadId, nothing is added. The first entry's pid determines the list for all of them. A
// result of 1 doesn't prove that nothing was added, since a source may be missing after its entry
// was stored.
int CloudCache::addDownloadList(const QVector<NodePtr>& entries, Era era, const std::function<void()>& writeRest) {
    const auto hasSource = [](const NodePtr& entry) { return entry && entry->realDownloadId != NoNode; };
    if (entries.isEmpty() || !std::all_of(entries.begin(), entries.end(), hasSource)) return 1;
    const auto step = treeStore().hold();
    const auto list = getDownloadListFolder(entries.first()->pid);
    if (!list || addEntries(*list, Direction::Down, entries, era, writeRest) != 0) return 1;
    int result = 0;
    for (const NodePtr& entry : entries) {
        const NodePtr source = at(entry->realDownloadId);
        if (!source)
            result = 1;
        else if (const QVector<int> known = source->getdownloadIds(); !known.contains(entry->id))
            source->setdownloadIds(known + QVector<int>{entry->id});
    }
    return result;
}

int CloudCache::addUploadNode(const QVector<NodePtr>& nodes, Era era, const std::function<void()>& writeRest) {
    if (nodes.isEmpty() || nodes.contains({})) return 1;
    // makeUploadNode() stores the target folder in realDownloadId, and that folder leads to the
    // upload list. The first node decides for all.
    const auto list = getUploadListFolder(nodes.first()->realDownloadId);
    return list ? addEntries(*list, Direction::Up, nodes, era, writeRest) : 1;
}

// Holds the store's lock all the time, so that two threads that request the same get one entry.
int CloudCache::addEntries(const CloudFolder& list, Direction direction, const QVector<NodePtr>& entries, Era era,
                           const std::function<void()>& writeRest) {
    const auto step = treeStore().hold();
    // An era with the number 0 is not checked. Otherwise it has to be the current one for this
    // direction, or nothing is added.
    const bool isOver = era.number && !(m_entries->book().era(direction) == era);  // era ended, for example by a logout
    if (isOver || !m_entries->load(list.id)) return 1;
    const TreeEntries::List place{list.id, accountId(list.id), direction};
    QVector<NodePtr> fresh;
    QVector<QPair<NodePtr, NodePtr>> repeated;  // each with the known entry for the same transfer
    // Finds duplicates within this call, which entryLike() can't see because they aren't added
    // yet. If two new uploads have the same path and same::isAskedFor() agrees, the first goes to
    // fresh and the second to repeated, and the second gets the first one's id at the end.
    QMultiHash<QString, NodePtr> here;
    for (const NodePtr& entry : entries) {
        place.take(*entry);
        const QString text = keyTextOf(*entry);
        NodePtr known = entryLike(*entry);
        for (auto each = here.constFind(text); !known && each != here.cend() && each.key() == text; ++each)
            if (same::isAskedFor(**each, *entry)) known = *each;
        if (known) {
            repeated << qMakePair(entry, known);
        } else {
            here.insert(text, entry);
            fresh << entry;
        }
    }

    // The entries, the list's children and the rows of writeRest() share one transaction, so they
    // are stored together or not at all.
    DbTransaction transaction(treeStore());
    const QVector<NodePtr> added = m_entries->addFlat(fresh, era);
    QVector<int> children = list.getChildren();
    for (const NodePtr& entry : added) children << m_state->keep(entry)->id;
    setChildren(list.id, children);
    // addFlat() may take fewer entries than it was given. Those it took are still committed, but
    // writeRest() is skipped and the result is 1.
    const bool areAllIn = added.size() == fresh.size();
    if (areAllIn && writeRest) writeRest();
    if (!transaction.commit()) {
        // The task book and the records in memory were changed before the commit, so both have to
        // be taken back when the rows are missing.
        TaskBook::Keys lost;
        for (const NodePtr& entry : added) lost << entry->getlsid();
        m_entries->book().remove(lost);
        undo(added);
        return 1;
    }

    TaskBook::Keys toGoOn;
    for (const auto& [entry, known] : qAsConst(repeated)) {
        const auto file = direction == Direction::Down ? known.dynamicCast<CloudFile>() : nullptr;
        if (file) file->askAgain();
        const auto asked = entry.dynamicCast<CloudFile>();
        // A repeated request with openMode 0 leaves the known download's mode as it is. Only
        // another value replaces it.
        if (file && asked && asked->openMode != 0) file->openMode = asked->openMode.loadAcquire();
        // Gives the caller's record the id of the entry that stands for it, which
        // addDownloadList() uses afterwards.
        entry->id = known->id;
        if (direction == Direction::Down) renew(*known, *entry);
        toGoOn << TreeEntries::key(known->id);
    }
    // Comes after renew(), which changes nothing once a task has a run.
    m_entries->book().start(toGoOn);
    return areAllIn ? 0 : 1;
}

// Updates a download whose file was requested again: it will bring the file's present content, so it needs the present
// MD5, size and so on. If the download has a run already, the run notices a change at the service by itself.
void CloudCache::renew(CloudFileBase& known, const CloudFileBase& asked) {
    const auto file = dynamic_cast<CloudFile*>(&known);
    const auto now = dynamic_cast<const CloudFile*>(&asked);
    if (!file || !now || m_entries->book().hasRun(known.getlsid())) return;
    file->setDownloadUrl({});
    const QPair<CloudDb::Field, QVariant> values[] = {{CloudDb::MD5, now->getMD5()},
                                                      {CloudDb::size, now->size.loadAcquire()},
                                                      {CloudDb::updateTime, now->getupdateTime()},
                                                      {CloudDb::serverFilePath, now->getserverFilePath()}};
    for (const auto& [field, value] : values) modify(known.id, field, value, true, true, true);
}

// The index only suggests ids, and their records may have changed since. So each candidate is
// taken from the task book and compared in full before it counts as the same transfer.
CloudCache::NodePtr CloudCache::entryLike(const CloudFileBase& entry) const {
    const int field = entry.operType == OperUpload ? CloudDb::localPath : CloudDb::sid;
    for (const int id : m_state->candidates(keyTextOf(entry), field))
        if (const NodePtr known = m_entries->book().at(id); known && same::isAskedFor(*known, entry)) return known;
    return {};
}

CloudCache::NodePtr CloudCache::downloadOf(int folderId, const QString& localPath) const {
    const auto folder = getCloudFolderById(folderId);
    if (!folder) return {};
    // A copy serves as a sample request for entryLike(), so the stored folder stays unchanged and
    // no download is added. As the operType isn't OperUpload, the search goes by the folder's sid.
    CloudFolder asked(*folder);
    asked.operType = OperDownload;
    asked.accountId = accountId(folderId);
    asked.setlocalPath(localPath);
    return entryLike(asked);
}

// Builds the record for an upload into the folder but doesn't store it, which is up to
// addUploadNode(). A nonzero failure gives a paused entry that carries the error, even if nothing
// can be found at the path. Without a failure, a path that is neither file nor folder gives null.
CloudCache::NodePtr CloudCache::makeUploadNode(int folderId, QString localPath, QString localRoot, qint64 failure) {
    const auto folder = getCloudFolderById(folderId);
    if (!folder) return {};
    // familyContentIdReplace() makes such a root without a sid of its own, so the family's sid,
    // kept as businessRootSid, serves as the parent.
    const bool isFamilyRoot = folder->getsid().isEmpty() && folder->type == FamilyFilesNode;
    const QString sid = isFamilyRoot ? folder->getbusinessRootSid() : folder->getsid();
    const CXFileInfo info(localPath);
    if (sid.isEmpty() || (!failure && info.fileName().trimmed().isEmpty())) return {};

    NodePtr node;
    // With a failure the entry is made as a file whatever is at the path.
    if (failure || info.isFile()) {
        const auto file = QSharedPointer<CloudFile>::create();
        // Size and stamp come from the same reading, so they describe the same state of the file.
        // A negative size is stored as 0.
        const FileStamp now = fileStamp(localPath);
        file->size = std::max<qint64>(now.size, 0);
        same::noteStamp(*file, now);
        file->setuploadPsid(sid);
        node = file;
    } else if (info.isDir()) {
        node = QSharedPointer<CloudFolder>::create();
    } else {
        return {};
    }
    node->setpsid(sid);
    node->setbusinessRootSid(folder->getbusinessRootSid());
    node->businessType = folder->businessType.loadAcquire();
    node->setserverFilePath(folder->getserverFilePath());
    node->setseqNo(folder->getseqNo());
    node->realDownloadId = folderId;
    node->setdownRootDir(localRoot);
    node->setname(info.fileName());
    node->setlocalPath(localPath);
    same::noteFolder(*node);
    node->settaskStartTime(localTime());
    node->status = failure ? STATUS_UP_PAUSE : STATUS_UP_WAIT;
    node->error = failure;
    return node;
}

// Adds a copy of the transfer to the account's list of finished transfers and leaves the original
// where it is. Any status other than the two finished ones is refused with 1.
int CloudCache::addFinishList(int id, int status) {
    const NodePtr node = at(id);
    const auto list = node ? getFinishListFolder(id) : nullptr;
    if (!list || (status != STATUS_DOWN_FINISH && status != STATUS_UP_FINISH)) return 1;
    const auto file = node.dynamicCast<CloudFile>();
    NodePtr entry;
    if (file) {
        entry = QSharedPointer<CloudFile>::create(*file);
    } else {
        const auto folder = QSharedPointer<CloudFolder>::create(*node.staticCast<CloudFolder>());
        // The copied children belong to the original folder, so the copy must not list them. A
        // file's copy keeps its realDownloadId, while a folder's is reset.
        folder->clearChildren();
        folder->setfolderChildren({});
        folder->realDownloadId = NoNode;
        entry = folder;
    }
    entry->setdownloadIds({});
    entry->status = status;
    entry->settaskStartTime(localTime());
    entry->pid = list->id;
    // Without this the copy would still carry the id of the original node.
    entry->id = NoNode;
    return add(entry, true, file != nullptr);
}
