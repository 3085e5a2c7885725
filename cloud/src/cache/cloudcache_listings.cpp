// The lists of children in folders' records, and what the service lists for a folder.
#include "base/log.h"
#include "base/text/convert.h"
#include "cloudcache_state.h"
#include "db/treenodes.h"

// ---- lists of children ----

void CloudCache::relist(int id) {
    // Held from reading to setting, so that no other holder of the lock changes the lists in
    // between.
    const auto step = treeStore().hold();
    const auto known = m_state->find(id).dynamicCast<CloudFolder>();
    const auto now = known ? read(id).dynamicCast<CloudFolder>() : nullptr;
    if (!now) return;
    // Only the two lists are taken over. The record's other fields stay, and so does the object
    // that other code may point to.
    known->setChildren(now->getChildren());
    known->setfolderChildren(now->getfolderChildren());
}

// Adds the nodes to the parent's lists of children, all in one pass. If the parent isn't in memory, there is nothing to
// do: its lists are read from the table later.
void CloudCache::link(const QList<NodePtr>& nodes, int parentId, Place place) {
    const auto parent = m_state->find(parentId).dynamicCast<CloudFolder>();
    if (!parent) return;
    const auto put = [place](QVector<int> children, QVector<int> ids) {
        // Holds the ids that still have to be placed. With children 1, 2, 3 and ids 3, 4,
        // Place::First gives 4, 3, 1, 2: the 3 is taken out of its old position and the last id
        // comes first. Otherwise the result is 1, 2, 3, 4, as the 3 stays where it is.
        QSet<int> coming(ids.begin(), ids.end());
        const auto isComing = [&coming](int id) { return coming.contains(id); };
        if (place == Place::First) {
            children.erase(std::remove_if(children.begin(), children.end(), isComing), children.end());
            std::reverse(ids.begin(), ids.end());
        } else {
            for (const int id : qAsConst(children)) coming.remove(id);
        }
        // remove() succeeds only the first time for an id, so this drops repeated ids and, when
        // appending, those that are in the list already. The set is captured by reference because
        // remove_if() may copy the predicate.
        const auto isThere = [&coming](int id) { return !coming.remove(id); };
        ids.erase(std::remove_if(ids.begin(), ids.end(), isThere), ids.end());
        return place == Place::First ? ids + children : children + ids;
    };
    // Folders go into both lists, since folderChildren repeats the folders among the children.
    QVector<int> ids, folders;
    for (const NodePtr& node : nodes) {
        ids << node->id;
        if (node.dynamicCast<CloudFolder>()) folders << node->id;
    }
    parent->setChildren(put(parent->getChildren(), ids));
    if (!folders.isEmpty()) parent->setfolderChildren(put(parent->getfolderChildren(), folders));
}

QHash<int, int> CloudCache::parentsOf(const QVector<int>& ids) const {
    QVector<int> unread;
    std::copy_if(ids.begin(), ids.end(), std::back_inserter(unread), [this](int id) { return !isCache(id); });
    QHash<int, int> parents = treeStore().parents(unread);
    // The record in memory wins over the row, which may still name the old parent if a move hasn't
    // been written yet.
    for (const int id : ids)
        if (const NodePtr node = m_state->find(id)) parents[id] = node->pid;
    return parents;
}

// Takes the nodes out of their parents' lists of children, in one pass through each list.
void CloudCache::unlink(const QSet<int>& ids) {
    // Relies on the records still naming the old parent, so it has to run before a move changes
    // their pid.
    const auto parents = parentsOf(QVector<int>(ids.begin(), ids.end()));
    const auto others = [&ids](QVector<int> children) {
        const auto isGone = [&ids](int id) { return ids.contains(id); };
        children.erase(std::remove_if(children.begin(), children.end(), isGone), children.end());
        return children;
    };
    // Iterating over a QHash gives its values, here the parents, and the set removes repetitions.
    // Ten nodes from one folder thus cost one pass through its lists.
    for (const int id : QSet<int>(parents.begin(), parents.end())) {
        const auto parent = m_state->find(id).dynamicCast<CloudFolder>();
        if (!parent) continue;
        parent->setChildren(others(parent->getChildren()));
        parent->setfolderChildren(others(parent->getfolderChildren()));
    }
}

int CloudCache::clearChildren(int id) { return setChildren(id, {}); }

// Replaces the list in the folder's record and returns 1 if there is no such folder. The separate
// list of subfolders isn't adjusted, so a caller that changes folders has to set both.
int CloudCache::setChildren(int id, const QVector<int>& children) {
    const auto folder = getCloudFolderById(id);
    if (folder) folder->setChildren(children);
    return folder ? 0 : 1;
}

// Leaves the caller's vector untouched when it returns 1.
int CloudCache::getChildren(int id, QVector<int>& children) const {
    const auto folder = getCloudFolderById(id);
    if (folder) children = folder->getChildren();
    return folder ? 0 : 1;
}

int CloudCache::addChildren(int id, int child) {
    // The child has to exist as well, or nothing is appended and the result is 1.
    const auto folder = at(child) ? getCloudFolderById(id) : nullptr;
    if (folder) folder->appendChildren(child);
    return folder ? 0 : 1;
}

int CloudCache::clearFolderChildren(int id) { return setFolderChildren(id, {}); }

int CloudCache::setFolderChildren(int id, const QVector<int>& children) {
    const auto folder = getCloudFolderById(id);
    if (folder) folder->setfolderChildren(children);
    return folder ? 0 : 1;
}

int CloudCache::getFolderChildren(int id, QVector<int>& children) const {
    const auto folder = getCloudFolderById(id);
    if (folder) children = folder->getfolderChildren();
    return folder ? 0 : 1;
}

// ---- listings ----

CloudCache::NodePtr CloudCache::listedBefore(const CloudFileBase& node, int folderId, bool anyDepth) const {
    const QString sid = node.getsid();
    const NodePtr child = atBySid(sid, folderId, true, CloudDb::sid, false);
    // A direct child is preferred. Deeper levels are searched only if the caller allows it and no
    // direct child has this sid.
    return child || !anyDepth ? child : atBySid(sid, folderId, true, CloudDb::sid, true);
}

bool CloudCache::mergeList(int folderId, int position, const QList<NodePtr>& nodes, QSet<int>& listed) {
    return merge(folderId, position, nodes, false, true, listed);
}

// Brings a part of a folder's listing into the table: unknown nodes are added and known ones get
// the fields that differ. The ids of both go to listed, from which saveList() learns what still
// exists. Returns false if the folder is unknown or the commit failed.
bool CloudCache::merge(int folderId, int position, const QList<NodePtr>& nodes, bool anyDepth, bool checkName,
                       QSet<int>& listed) {
    DbTransaction transaction(treeStore());
    if (!getCloudFolderById(folderId)) return false;
    QVector<NodePtr> added;
    QVector<State::Due> changed;
    for (const NodePtr& node : nodes) {
        // The table sorts a folder's children by this time. So they keep the order in which the service lists them.
        node->settaskStartTime(QDateTime::fromSecsSinceEpoch(position++, Qt::UTC));
        const NodePtr known = listedBefore(*node, folderId, anyDepth);
        if (!known) {
            node->pid = folderId;
            if (!node->getcreateTime().isValid()) node->setcreateTime(localTime());
            // A node that can't be settled is skipped without ending the merge, and it isn't
            // counted as listed.
            if (!settle(node, checkName)) continue;
            added << node;
            listed << node->id;
        } else if (known->nodeType == node->nodeType) {
            // Noted before the check for changes, because saveList() would otherwise delete nodes
            // that are listed but unchanged.
            listed << known->id;
            const QVector<int> fields = merge(known, *node);
            if (fields.isEmpty()) continue;
            write(known, fields);
            changed << State::Due{known, fields};
        } else {
            // A file and a folder can't be merged. The known node isn't counted as listed either,
            // so saveList() can delete it.
            CLOUD_LOG(level::critical) << " type error. server id = " << node->getsid() << ", local id = " << known->id
                                       << ", name = " << node->getname() << ", local name = " << known->getname();
        }
    }
    if (!transaction.commit()) {
        // Known records already have the new values in memory, so their fields are queued to be
        // written later. Added nodes have no rows and are taken back.
        for (const State::Due& change : changed) m_state->addDue(change.node, change.fields);
        undo(added);
        return false;
    }
    // The table has the new order only now, so the folder's lists in memory are read again after
    // the commit.
    relist(folderId);
    return true;
}

void CloudCache::saveList(int folderId, const H5fileListParam& page, QList<NodePtr>& nodes, bool checkName) {
    const auto step = treeStore().hold();
    const auto folder = getCloudFolderById(folderId);
    if (!folder) return;
    const bool isOfFolders = page.filterType == 1;
    QSet<int> gone;
    // page.begin() counts from 1 and mid() from 0: with begin 21 and a page size of 20 this takes
    // the children at 20 to 39. For a filterType other than 0 and 1 nothing is collected, so
    // nothing gets deleted.
    for (const NodePtr& node : at(folder->getChildren().mid(page.begin() - 1, page.pageSize)))
        if (page.filterType == 0 || (isOfFolders && node->nodeType == NodeFolder)) gone << node->id;

    QList<NodePtr> usable = nodes;
    const auto isFile = [](const NodePtr& node) { return node->nodeType == NodeFile; };
    const auto file = std::find_if(usable.begin(), usable.end(), isFile);
    if (isOfFolders && file != usable.end()) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "SaveList")
            << " input parameter is error, filterType=" << page.filterType << "| name=" << (*file)->getname()
            << " is a file";
        // Cuts the list at the first file, including any folders after it.
        usable.erase(file, usable.end());
        gone.clear();  // the rest of the page is unknown, so nothing is deleted
    }
    QSet<int> listed;
    if (!merge(folderId, page.begin(), usable, true, checkName, listed)) return;
    // What was on this page before and isn't listed now is gone at the service. If the page had 5,
    // 6 and 7 and the listing has 5 and 7, only 6 is deleted. A failed merge returns earlier, so
    // it deletes nothing.
    gone -= listed;
    forget(QVector<int>(gone.begin(), gone.end()), true);
    refreshModifyCache();
}

// Replaces a family's id by that of its root for files or photos, which is made on first use. 0
// also means that there was nothing to replace, and then id stays as it is.
int CloudCache::familyContentIdReplace(int& id, int contentType) {
    enum { Files = 2, Photos = 3 };
    if (contentType != Files && contentType != Photos) return 0;
    const auto family = getCloudFolderById(id);
    if (!family) {
        CLOUD_LOG_BAR(level::critical, "FAMILY", "CloudCache") << " folder node not found, id=" << id;
        return 1;
    }
    if (family->type != FamilyRootNode || family->getsid().isEmpty()) return 0;
    const int type = contentType == Files ? FamilyFilesNode : PhotoRootNode;
    const auto step = treeStore().hold();  // so that two threads don't make two folders
    if (const int known = find(id, type, false); known != NoNode) {
        id = known;
        return 0;
    }
    const auto root = newTreeNode(type);
    root->setname(family->getname() + (contentType == Files ? " family file root" : " family photo root"));
    // Here id is still the family's. It is replaced only after add() has succeeded, so the caller
    // keeps the old id on failure.
    root->pid = id;
    root->setbusinessRootSid(family->getsid());
    root->setserverFilePath(family->getserverFilePath());
    root->businessType = family->businessType;
    if (add(root, true, true) != 0) {
        CLOUD_LOG_BAR(level::critical, "FAMILY", "CloudCache") << " CloudCache.add return failure, id=" << id;
        return 1;
    }
    id = root->id;
    return 0;
}
