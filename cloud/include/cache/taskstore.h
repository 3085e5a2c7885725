#pragma once
// The transfer tasks of one drive: their book, their rows, and what differs between drives.
//
// Runs, gates and eras work the same on all drives. Some other rules of the task book differ: see cache/driverules.h.
// The book's shape tells which drive it serves:
//  - Tree: the disk (CloudDiskCache)
//  - Files: the mounted drive (CloudMountCache)
//  - Flat: the classic tree (TreeEntries)
//
// A subclass with the shape Files or Flat
//  - adds tasks by addFlat(), many in one call: one by one, their rows take twenty times as long;
//  - leaves no rows of a task's slices behind when the task is deleted;
//  - never uses an id twice, so its table needs AUTOINCREMENT;
//  - starts every loaded task that is neither paused, failed nor over. Otherwise tasks that were running when the
//    process ended would never go on;
//  - stores the end of a transfer in one transaction of CloudDiskDb: first TaskRun::end(), then what depends on its
//    result, such as the end time. In the reverse order, a stopped upload could get into the list of finished ones.
//
// All task tables are in the file of CloudDiskDb and share its lock, transactions and deferred writes. Before a store
// is destroyed, shut its gates, wait for its runs and call rows().flush(): runs and deferred writes use the store.
#include <QSet>

#include "base/api.h"
#include "base/async/guarded.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskbook.h"
#include "cache/taskqueues.h"
#include "cache/taskrows.h"

class CLOUD_API TaskStore {
public:
    TaskBook& book() { return m_book; }
    TaskRows& rows() { return m_rows; }

    int accountId() const { return m_account->id; }  // the account that the tasks belong to
    QString accountName() const { return m_account->name; }
    // Returns the account whose login the task's requests use: accountName(), also if the task names no account.
    // Returns an empty text for a task of another account. Its run may go on for a while after the account has changed.
    QString accountOf(const CloudFileBase& task) const;

    CloudFileBasePtr at(const QString& key) const { return m_book.at(key); }  // null if unknown
    CloudFileBasePtr at(int id) const { return m_book.at(id); }
    QString lsidById(int id) const { return m_book.lsidById(id); }
    QSharedPointer<CloudFile> getCloudFileById(int id) const;
    QSharedPointer<CloudFolder> getCloudFolderById(int id) const;
    int downloadNumber() const { return m_book.openDownloads(); }
    // Changes a field of the task's record. write: also writes the row, at once (immediate) or with the deferred
    // writes. Returns 1 if the task is unknown or the field can't be changed. If the record has this value already,
    // the row isn't written, even if it still has an older value. In that case call rows().now().
    int modify(const QString& key, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate);
    enum class Put { Changed, Same, Refused };
    Put put(CloudFileBase& task, CloudDiskDb::Field field, const QVariant& value);  // changes the record, not the row
    void removeAll(const TaskBook::Keys& lsids);  // with their rows; the caller deletes partial files
    // Remembers the ids of stopped tasks, as a worker may still have their records and ask isDeleted().
    void addDelRecord(const QVector<int>& ids);
    QSet<int> getDelRecord() const { return m_deleted.get(); }
    virtual bool isDeleted(int id) const { return m_deleted->contains(id); }
    // For a new task, a stopped folder that goes on, or an upload that has arrived in spite of its stop.
    void forgetDeleted(int id) { m_deleted->remove(id); }
    // Returns the space for the task's requests (net/businesstype.h). The mounted drive always returns its own, because
    // pages write other spaces into the records.
    virtual int spaceOf(const CloudFileBase& task) const { return task.businessType; }
    // Ends several downloads in one step. Report a success (0) only when their files have their final names.
    QVector<cloudcore::Ending> endDownloads(const QVector<TaskRunPtr>& runs, qint64 code);
    struct UploadFacts {  // what all uploads of one makeUploads() have in common
        QString plsid, psid;
        int businessType = 0;
        QString seqNo, serverParentPath, businessRootSid, upSrvFilePath, sourceLsid;
        int notifyFlag = 0;
        QString dynamicId;
    };
    struct Uploads {
        TaskBook::Tasks all;   // for each path its task, or null if none could be added
        TaskBook::Tasks made;  // the new ones among them
    };
    // Returns the upload tasks for files and folders in one local folder, and makes the missing ones. Known tasks that
    // have failed wait again. If a folder has taken the place of a file, or the reverse, the old task is stopped. The
    // caller adds the rows.
    Uploads makeUploads(const QStringList& localPaths, const UploadFacts& facts, cloudcore::Era era);
    // Returns the downloads of the file or folder with this id at the service, also ended ones that a list still shows.
    // On the classic tree, the result may contain other nodes with this id.
    virtual QVector<CloudFileBasePtr> downloadsOf(const QString& sid) const { return m_book.downloadsOf(sid); }
    // Returns whether any drive still has to upload this local file. isInScans: also returns true if the file lies in a
    // folder that an upload hasn't scanned to the end, because such a file may have no task yet.
    static bool isOnItsWayUp(const QString& localPath, bool isInScans);

protected:
    explicit TaskStore(TaskBook::Shape shape);
    TaskStore(const TaskStore&) = delete;
    virtual ~TaskStore();

    void setAccount(int id, const QString& name) { m_account.set({id, name}); }
    // Call this before the account's tasks leave the book. If the last flush has failed, their records are kept in
    // memory. findUnwritten() returns them when this account logs in again, unless a flush has succeeded since.
    void keepUnwritten();
    bool findUnwritten(int accountId, TaskBook::Tasks& tasks);

    // Adds the tasks' rows in one transaction, then the tasks to the book. A task that the book refuses loses its row.
    // Returns the added tasks; the caller queues them. The rows come first: on the classic tree, their ids become the
    // tasks' keys.
    QVector<CloudFileBasePtr> addFlat(const QVector<CloudFileBasePtr>& tasks, cloudcore::Era era = {});

    // ---- the task table; a call can be part of a larger transaction ----
    virtual int addRow(const CloudFileBasePtr& task) = 0;  // returns the new row's id, or -1
    virtual bool storeRow(const CloudFileBase& task, const QVector<int>& fields) = 0;  // fields: see CloudDiskDb::Field
    using Values = QVector<QPair<int, QVariant>>;  // pairs of a CloudDiskDb::Field and its value
    virtual bool storeAlike(const QVector<CloudFileBasePtr>& tasks, const Values& values);  // the same values for all
    virtual bool removeRow(const QString& key) = 0;
    virtual bool removeRow(int id) = 0;

    // TreeEntries also updates its lists here.
    virtual QVector<cloudcore::Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code);
    virtual void queue(const TaskQueues::Ready& ready) = 0;  // queues these keys; called without the book's mutex

    TaskRows m_rows;
    TaskBook m_book;

private:
    friend class TaskBook;
    friend class TaskRows;

    cloudcore::Guarded<QSet<int>> m_deleted;

    struct Account {
        int id = 0;
        QString name;
    };
    cloudcore::Guarded<Account> m_account;
    cloudcore::Guarded<QHash<int, TaskBook::Tasks>> m_unwritten;  // what keepUnwritten() has kept for each account
};

qint64 clampToLimit(qint64 value, qint64 limit);  // between 0 and limit; limit 0: no upper limit
