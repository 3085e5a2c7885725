#pragma once
// The classic tree in memory: accounts, their folders, files and transfer lists. Each node is a shared record with the
// id of its row in CloudDb.
//
// A node is read from the table at its first use. Normally it stays in memory until it is removed, so that all callers
// get the same record. They may read a record, but change it only through this class, which also updates the table and
// the lists of children. Any thread may call any member. No member throws.
//
// The root of the tree has the id -2 and no row. Its children are the accounts (type 100). Each account has a node for
// its drive (type -1) and one that contains its transfer lists (103). A host can add nodes for the account's groups
// (107) and families (108).
//
// An int that tells the result of a change is 0 for success and 1 for a failure. A look-up that finds nothing returns
// null, -1 or an empty list.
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
    // keep: if the node has to be read from the table, its record stays in memory. With false, only the caller gets it.
    NodePtr at(int id, bool keep = true) const;
    QList<NodePtr> at(const QVector<int>& ids) const;  // those that are in memory come first
    bool isCache(int id) const;
    // Keeps the record in memory, unless the node has another one there already. The node must have a row.
    bool addCache(NodePtr node);
    bool addCache(const QList<NodePtr>& nodes);
    // Returns a node that has `text` as its sid, or as its MD5 if `field` is CloudDb::MD5. Searches the children of the
    // parent, with anyDepth everything below it. If parentId is -1, searches the whole tree, except the folders in
    // transfer lists.
    NodePtr atBySid(const QString& text, int parentId, bool keep, int field, bool anyDepth) const;
    // Searches in the same way for any field, but only in the table: it misses changes that aren't written yet.
    NodePtr findFB(int parentId, int field, const QVariant& value, bool anyDepth) const;
    QSharedPointer<CloudFile> getCloudFileById(int id) const;
    QSharedPointer<CloudFolder> getCloudFolderById(int id) const;
    QSharedPointer<CloudFile> getCloudFileBySid(const QString& sid, int parentId) const;
    QSharedPointer<CloudFolder> getCloudFolderBySid(QString sid) const;  // never one in a transfer list
    // Returns the child that stands for the same file or folder of the service, and for the same revision.
    NodePtr childLike(const CloudFileBase& node, int parentId) const;
    int childFolder(int parentId, const QString& name) const;  // fast, as the table has an index for folders' names

    // ---- the fixed folders of an account; `id` is any node of this account ----
    QSharedPointer<CloudAccount> getAccountFolder(int id) const;
    QSharedPointer<CloudGroup> getRootGroupFolder(int id) const;
    QSharedPointer<CloudFamily> getRootFamilyFolder(int id) const;
    // These four return the nearest folder of their kind: the node itself or one above it.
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

    // ---- parents and children ----
    int childNumber(int id) const override;
    int childAt(int id, int row) const override;
    int parent(int id) const override;
    int index(int id) const override;
    QString name(int id) const override;
    int type(int id) const override;  // of a folder; NoType for a file
    QVector<int> childrenOf(int id) const override;
    int fileNumber(int id) const { return childNumber(id); }
    int fileAt(int id, int row) const { return childAt(id, row); }
    int fileIndex(int id) const { return index(id); }
    // Returns the node's path at the service. It begins with the path of the nearest node that has one. Below that,
    // each node is named by its sid.
    QString getIdPath(int id) const;
    // Sorts folders before files, the newest first. Folders made by the service come first if their records tell that.
    void sortChildren(QVector<int>& ids) const;
    QList<int> activeAccountsId() const;
    QString accountDataPath(const QString& accountName) const;

    // ---- changing nodes ----
    // Changes one field of the record. With `save` it is also written into the row: at once (immediate), or at the
    // latest by the next refreshModifyCache() (defer).
    int modify(int id, CloudDb::Field field, const QVariant& value, bool save, bool immediate, bool defer);
    // Updates a node from a record that the service has listed. `transaction` has no effect.
    int modify(int id, NodePtr node, bool transaction);
    void refreshModifyCache();            // writes changes that were deferred or couldn't be written
    void setStatus(int id, int status);   // in memory only
    void setSeqNo(const QString& seqNo);  // the batch number of all nodes that are read from now on

    // Stores a new node and gives it its id. link: also adds it to its parent's list of children.
    // checkName: if the parent already has a node with this type and name, and with the same sid or none, no node is
    // added. The old node takes over the new values, and `node` gets its id.
    int add(NodePtr node, bool link, bool checkName);
    int add(const QVector<NodePtr>& nodes);
    int add(int parentId, const QVector<NodePtr>& nodes);
    bool move(const QVector<int>& ids, int newParentId);

    // ---- removing nodes; recursive: also everything below them ----
    // remove() takes nodes out of memory and out of their parents' lists, deleteCache() only out of memory. The rows
    // stay.
    int remove(NodePtr node, bool recursive);
    int remove(int id, bool recursive) { return remove(at(id), recursive); }
    int remove(const QVector<int>& ids, bool recursive);
    bool deleteCache(int id);
    bool deleteCache(NodePtr node) { return node && deleteCache(node->id); }
    // Delete nodes for good. The next refreshModifyCache() deletes their rows.
    void deleteNote(const QVector<int>& ids, bool recursive) { forget(ids, recursive); }
    void deleteNote(int id, bool recursive);
    // Deletes the node (self), what lies below it (descendants), or both, with their rows. `transaction` has no effect.
    void deleteDB(int id, bool descendants, bool transaction, bool self);
    void clearAll();  // forgets all nodes and tasks; the rows stay

    // ---- lists of children ----
    // Reads a folder's lists of children from the table again, if the folder is in memory.
    void relist(int id);
    int clearChildren(int id);
    int setChildren(int id, const QVector<int>& children);
    int getChildren(int id, QVector<int>& children) const;
    int addChildren(int id, int child);
    int clearFolderChildren(int id);
    int setFolderChildren(int id, const QVector<int>& children);
    int getFolderChildren(int id, QVector<int>& children) const;

    // ---- accounts ----
    // Creates the fixed folders that accounts of this machine still lack. Returns 0 if there was a new account, else 1.
    int refreshAccount(QVector<int>& newAccounts);

    // ---- transfer lists; `id` is any node of the account ----
    // The tasks of the upload and download lists. The functions below add tasks, but don't queue them. The caller does
    // that by entries().book().queueWhenReady().
    TreeEntries& entries() { return *m_entries; }
    // Adds downloads. An entry's realDownloadId is the id of the node to download. If an unfinished task for the same
    // download exists, no other is added: the entry gets the id of this task, which goes on if it was paused or has
    // failed. writeRest: writes other rows in the same transaction.
    int addDownloadList(NodePtr entry);
    int addDownloadList(const QVector<NodePtr>& entries, cloudcore::Era era = {},
                        const std::function<void()>& writeRest = {});
    // Returns the download task of the folder itself, or null. A folder has one only if it is empty or has failed, for
    // example because it couldn't be listed. Other folders are made together with their files.
    NodePtr downloadOf(int folderId, const QString& localPath) const;
    int delDownloadList(int id);  // also returns 1 if the node to download is gone
    int delDownloadList(const QVector<int>& ids);
    QVector<int> downloadList(int id) const { return entriesOf(getDownloadListFolder(id)); }
    int downloadNumber(int id) const;
    QVector<int> getDownloadListIdsCache(int id) const;  // ids of this node's transfers
    // Makes a record for the upload of a local file or folder into this folder, but doesn't store it.
    // failure: the upload has failed already, with this code. Then even a folder gets a file's record, because the
    // upload list would show a failed folder as waiting.
    NodePtr makeUploadNode(int folderId, QString localPath, QString localRoot, qint64 failure = 0);
    // Adds uploads in the same way as addDownloadList() adds downloads. Their realDownloadId is the target folder.
    int addUploadNode(const QVector<NodePtr>& nodes, cloudcore::Era era = {},
                      const std::function<void()>& writeRest = {});
    int delUploadList(int id);
    int delUploadList(QVector<int> ids);
    QVector<int> uploadList(int id) const { return entriesOf(getUploadListFolder(id)); }
    // Moves stopped uploads into a list that no page shows. The service may still have parts of them. ICloud asks it to
    // delete these parts, and then removes the uploads from the list.
    bool setAside(const QVector<int>& ids);
    QVector<int> setAsideOf(int id) const;
    int openScanNumber(int id) const;  // files and folders for which some transfers still have to be added
    // Returns the key of the latest request for which transfers still have to be added, or an empty text if there is
    // none. Later requests have greater keys.
    QString latestOpenRequest(int id) const;
    int addFinishList(int id, int status);  // adds a copy of the node; status: STATUS_DOWN_FINISH or STATUS_UP_FINISH
    int delFinishList(int id);
    int delFinishList(const QVector<int>& ids);
    QVector<int> finishList(int id) const { return entriesOf(getFinishListFolder(id)); }
    QList<NodePtr> transfersAt(const QString& localPath) const;  // finished transfers with this path, of all accounts

    // ---- listings ----
    // Takes in a part of a folder's list at the service: updates known nodes and adds new ones. `position` is the place
    // of the first one in the whole list, counted from 1. Adds the ids of these nodes to `listed`. Returns false if
    // this fails, for example because the local disk is full. Then no node was added.
    bool mergeList(int folderId, int position, const QList<NodePtr>& nodes, QSet<int>& listed);
    // Takes in a whole page of such a list, and deletes nodes that are no longer on it. checkName: see add().
    void saveList(int folderId, const H5fileListParam& page, QList<NodePtr>& nodes, bool checkName);
    // If `id` is a family's root, replaces it by the id of the family's folder for files (contentType 2) or photos (3).
    // That folder is created if it is missing.
    int familyContentIdReplace(int& id, int contentType);

protected:
    CloudCache();
    virtual ~CloudCache();

private:
    enum class Place { First, Last };
    NodePtr read(int id) const;
    NodePtr newerThanRow(int id) const;  // a record that may be newer than its row, or null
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
    int addEntries(const CloudFolder& list, cloudcore::Direction direction, const QVector<NodePtr>& entries,
                   cloudcore::Era era, const std::function<void()>& writeRest);
    void forgetDownload(const CloudFileBase& entry);
    NodePtr listedBefore(const CloudFileBase& node, int folderId, bool anyDepth) const;
    bool merge(int folderId, int position, const QList<NodePtr>& nodes, bool anyDepth, bool checkName,
               QSet<int>& listed);

    struct State;
    const std::unique_ptr<State> m_state;
    const std::unique_ptr<TreeEntries> m_entries;
};
extern template class Singleton<CloudCache>;
