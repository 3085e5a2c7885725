#pragma once
// The classic file tree in memory: accounts, their folders, files and transfer lists, each a shared record with
// the id of its row in CloudDb.
//
// A node is read from the table when somebody first asks for it and stays until it is removed, so that all who ask
// get the same record. Whoever changes a node does so through here: then record, table and lists agree. Any thread
// may call any member and read any record; none throws. One lock guards the memory. It is never held while the
// store is asked; lists of children change under the store's own lock, together with the rows.
//
// The root has the id -2 and no row. Below it lie the accounts (type 100), and below each its drive (-1), its
// spaces (107, 108, 111) and a folder of transfer lists (103).
//
// Numbers that say how it went are 0 for done and 1 for refused; null, -1 or an empty list: there is none.
#include <functional>
#include <memory>

#include "base/records/cloudfile.h"
#include "base/records/requests.h"
#include "base/records/spaces.h"
#include "base/tree.h"
#include "cache/treeentries.h"
#include "core/singleton.h"
#include "db/clouddb.h"

class CLOUD_API CloudCache : public Tree, public Singleton<CloudCache> {
    friend class Singleton<CloudCache>;
    friend class TreeEntries;

public:
    using NodePtr = QSharedPointer<CloudFileBase>;

    // ---- lookups ----
    // Without keep a node that isn't in memory is given as a record of the caller's own.
    NodePtr at(int id, bool keep = true) const;
    QList<NodePtr> at(const QVector<int>& ids) const;  // in one go; those in memory come first
    bool isCache(int id) const;
    // A node that has a row. Where a record of it is in memory already, that one stays.
    bool addCache(NodePtr node);
    bool addCache(const QList<NodePtr>& nodes);
    // By sid, or with that field by MD5; among a folder's children, or with anyDepth all that lies below it. A
    // parent of -1 means any.
    NodePtr atBySid(const QString& text, int parentId, bool keep, int field, bool anyDepth) const;
    NodePtr findFB(int parentId, int field, const QVariant& value, bool anyDepth) const;  // asks the table only
    QSharedPointer<CloudFile> getCloudFileById(int id) const;
    QSharedPointer<CloudFolder> getCloudFolderById(int id) const;
    QSharedPointer<CloudFile> getCloudFileBySid(const QString& sid, int parentId) const;
    QSharedPointer<CloudFolder> getCloudFolderBySid(QString sid) const;  // never a transfer list's copy of it
    // The child that stands for the same at the service, in the same revision.
    NodePtr childLike(const CloudFileBase& node, int parentId) const;
    int childFolder(int parentId, const QString& name) const;  // asks the table only, however many there are

    // ---- the folders that an account has by nature, for any node of it ----
    QSharedPointer<CloudAccount> getAccountFolder(int id) const;
    QSharedPointer<CloudGroup> getRootGroupFolder(int id) const;
    QSharedPointer<CloudFamily> getRootFamilyFolder(int id) const;
    // The nearest one among the node itself and those above it.
    QSharedPointer<CloudFolder> getRootPhotoFolder(int id) const;
    QSharedPointer<CloudGroup> getGroupFolder(int id) const;  // a family counts, too
    QSharedPointer<CloudFamily> getFamilyFolder(int id) const;
    QSharedPointer<CloudPhoto> getPhotoFolder(int id) const;
    QSharedPointer<CloudFolder> getTransferListFolder(int id, const QString& name) const;
    QSharedPointer<CloudFolder> getUploadListFolder(int id) const;
    QSharedPointer<CloudFolder> getDownloadListFolder(int id) const;
    QSharedPointer<CloudFolder> getFinishListFolder(int id) const;
    QSharedPointer<CloudFolder> getVirtualListFolder(int id) const;
    int getUploadList(int id) const;
    int getDownloadList(int id) const;
    int getFinishList(int id) const;

    // ---- as a tree ----
    int childNumber(int id) const override;
    int childAt(int id, int row) const override;
    int parent(int id) const override;
    int index(int id) const override;
    QString name(int id) const override;
    int type(int id) const override;  // of folders; NoType for a file
    QVector<int> childrenOf(int id) const override;
    int fileNumber(int id) const { return childNumber(id); }
    int fileAt(int id, int row) const { return childAt(id, row); }
    int fileIndex(int id) const { return index(id); }
    QString getIdPath(int id) const;             // at the service: the nearest path that is known, then server ids
    void sortChildren(QVector<int>& ids) const;  // folders first, the newest first
    QList<int> activeAccountsId() const;
    QString accountDataPath(const QString& accountName) const;

    // ---- changing nodes ----
    // save: the table follows, at once (immediate) or with the next refreshModifyCache() (defer).
    int modify(int id, CloudDb::Field field, const QVariant& value, bool save, bool immediate, bool defer);
    // Takes over what a listing tells of a node, in a transaction of its own if asked.
    int modify(int id, NodePtr node, bool transaction);
    void refreshModifyCache();            // writes what is due
    void setStatus(int id, int status);   // in memory only
    void setSeqNo(const QString& seqNo);  // of all nodes that are read from now on

    // Stores a new node, which gets its id. With checkName it takes the place of its namesake, unless that is
    // another file of the service: the namesake's record then has the node's values.
    int add(NodePtr node, bool link, bool checkName);
    int add(const QVector<NodePtr>& nodes);
    int add(int parentId, const QVector<NodePtr>& nodes);
    bool move(const QVector<int>& ids, int newParentId);

    // ---- removing nodes; recursive: with all that lies below them ----
    // From memory and from the parent's list; the rows stay.
    int remove(NodePtr node, bool recursive);
    int remove(int id, bool recursive) { return remove(at(id), recursive); }
    int remove(const QVector<int>& ids, bool recursive);
    bool deleteCache(int id);
    bool deleteCache(NodePtr node) { return node && deleteCache(node->id); }
    void deleteNote(const QVector<int>& ids, bool recursive) { forget(ids, recursive); }
    void deleteNote(int id, bool recursive);  // for good; the rows go with the next refreshModifyCache()
    void deleteDB(int id, bool descendants, bool transaction, bool self);  // rows and nodes at once
    void clearAll();                                                       // the memory; refreshAccount() begins anew

    // ---- lists of children ----
    // Reads a folder's lists anew, into the record that others hold.
    void relist(int id);
    int clearChildren(int id);
    int setChildren(int id, const QVector<int>& children);
    int getChildren(int id, QVector<int>& children) const;
    int addChildren(int id, int child);
    int clearFolderChildren(int id);
    int setFolderChildren(int id, const QVector<int>& children);
    int getFolderChildren(int id, QVector<int>& children) const;

    // ---- accounts ----
    // Gives every account of this machine its folders; 0 when there was a new one.
    int refreshAccount(QVector<int>& newAccounts);

    // ---- transfer lists, for any node of the account ----
    // What is under way in them, as tasks. New entries wait until somebody calls them: entries().book().queueWhenReady().
    TreeEntries& entries() { return *m_entries; }
    // Each for the node that its realDownloadId names, all or none. Where something is on its way to that local path
    // already, the new entry gets only the id of that one, which goes on if it was held. So it is with uploads of one
    // file into one folder. What else belongs to the same step is written in their transaction.
    int addDownloadList(NodePtr entry);
    int addDownloadList(const QVector<NodePtr>& entries, Era era = {}, const std::function<void()>& writeRest = {});
    NodePtr downloadOf(int folderId, const QString& localPath) const;  // what is to bring a folder to that path
    int delDownloadList(int id);
    int delDownloadList(const QVector<int>& ids);
    QVector<int> downloadList(int id) const { return entriesOf(getDownloadListFolder(id)); }
    int downloadNumber(int id) const;
    QVector<int> getDownloadListIdsCache(int id) const;  // the entries of that node
    // A new entry for a local path that goes up into the folder; nothing is stored yet. With a failure it comes as failed, and
    // as a file whatever there is: lists don't tell of folders how they are.
    NodePtr makeUploadNode(int folderId, QString localPath, QString localRoot, qint64 failure = 0);
    int addUploadNode(const QVector<NodePtr>& nodes, Era era = {}, const std::function<void()>& writeRest = {});
    int delUploadList(int id);
    int delUploadList(QVector<int> ids);
    QVector<int> uploadList(int id) const { return entriesOf(getUploadListFolder(id)); }
    // Stopped uploads of which the service may still keep parts. No page sees them.
    bool setAside(const QVector<int>& ids);
    QVector<int> setAsideOf(int id) const;
    int openScanNumber(int id) const;       // what requests still have to look into (db/openscans.h)
    int addFinishList(int id, int status);  // 9 or 4
    int delFinishList(int id);
    int delFinishList(const QVector<int>& ids);
    QVector<int> finishList(int id) const { return entriesOf(getFinishListFolder(id)); }
    QList<NodePtr> downloadsAt(const QString& localPath) const;  // what has come there, by whichever account

    // ---- listings ----
    // A part of a folder as the service lists it, from a position on that counts from 1: what is known takes over what
    // it tells, the rest is added. listed gets their ids. False: it couldn't be stored, so nothing has come in.
    bool mergeList(int folderId, int position, const QList<NodePtr>& nodes, QSet<int>& listed);
    // The same for a page; what was on it before and isn't listed any more goes.
    void saveList(int folderId, const H5fileListParam& page, QList<NodePtr>& nodes, bool checkName);
    // From a family's root to its folder for files (2) or photos (3).
    int familyContentIdReplace(int& id, int contentType);

protected:
    CloudCache();
    virtual ~CloudCache();

private:
    enum class Place { First, Last };
    NodePtr read(int id) const;
    NodePtr newerThanRow(int id) const;  // null if the row says it all
    void complete(CloudFileBase& node) const;
    bool isBelow(const CloudFileBase& node, int parentId, bool anyDepth) const;
    using Test = std::function<bool(const CloudFileBase&)>;
    NodePtr findText(const QString& text, int field, int parentId, bool anyDepth, bool keep, const Test& fits) const;
    void write(const NodePtr& node, const QVector<int>& fields);
    QVector<int> merge(const NodePtr& known, const CloudFileBase& listed);
    bool settle(const NodePtr& node, bool checkName);
    void link(const QList<NodePtr>& nodes, int parentId, Place place);
    void unlink(const QSet<int>& ids);
    void relink(const QList<NodePtr>& nodes, int newParentId);  // the caller writes their rows
    QHash<int, int> parentsOf(const QVector<int>& ids) const;
    void drop(const QVector<int>& ids);
    void undo(const QVector<NodePtr>& added);
    int makeFolder(int parentId, int type, const QString& name);
    void forget(const QVector<int>& ids, bool withDescendants);
    void setUpAccount(int account);
    QVector<int> entriesOf(const QSharedPointer<CloudFolder>& list) const;
    NodePtr entryLike(const CloudFileBase& entry) const;
    void renew(CloudFileBase& known, const CloudFileBase& asked);
    int addEntries(const CloudFolder& list, Direction direction, const QVector<NodePtr>& entries, Era era,
                   const std::function<void()>& writeRest);
    void forgetDownload(const CloudFileBase& entry);
    NodePtr listedBefore(const CloudFileBase& node, int folderId, bool anyDepth) const;
    bool merge(int folderId, int position, const QList<NodePtr>& nodes, bool anyDepth, bool checkName,
               QSet<int>& listed);

    struct State;
    const std::unique_ptr<State> m_state;
    const std::unique_ptr<TreeEntries> m_entries;
};
