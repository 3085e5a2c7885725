#pragma once
// The transfer tasks of one drive: their book, their rows, and what differs between drives.
//
// Runs, gates, eras and ends are the same in all; whoever works on a task asks its run whose it is (TaskRun::store). Its
// book has one of three shapes:
//  - Tree, the disk's (CloudDiskCache): lists show folders, with what lies below them, and files that were asked for alone.
//  - Files, the mounted drive's (CloudMountCache): the same trees, but lists show each file, and a folder only when it has
//    failed itself. So a person's pause means files: folders are made and looked into all the same. The root of a task
//    follows from the folders above it, which its row names.
//  - Flat, the classic tree's transfers: each task by itself, without folders. Rows are written within the call that changes
//    the task, except for what a worker begins and learns.
// Where lists show files a pause holds at once, and a file whose bytes have been sent is still running: there is no 15, 16
// and 17.
//
// Whoever keeps one of the last two
//  - adds tasks by addFlat(), many in one call: one by one their rows cost twenty times as much;
//  - removes a task with its slices, whose rows go by its key;
//  - never uses an id twice: the table needs AUTOINCREMENT;
//  - loads with Gate::Loading shut, then starts whatever is neither held nor over. That includes what was running when
//    the process ended, or it "runs" for ever;
//  - writes what the end of a transfer decides (its time, its new list) after TaskRun::end() has said Finished, all
//    in one transaction of the CloudDiskDb: begin, end, facts, commit. Written before, a stopped upload would stand
//    among the finished ones.
//
// All tables of tasks lie in the file of the CloudDiskDb and share its lock, transactions and deferred writes. A store
// outlives its runs and its deferred writes, which would otherwise call what is gone: whoever destroys it shuts its gates and
// awaits its runs before. The destructor of the class that has the table flushes its rows.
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

    int accountId() const { return m_account->id; }  // whose tasks these are
    QString accountName() const { return m_account->name; }
    // Whose login a task's requests take: nobody's once another account's tasks have been loaded, as its own may outlast
    // that. What isn't a task yet is of the account that is here.
    QString accountOf(const CloudFileBase& task) const;

    CloudFileBasePtr at(const QString& key) const { return m_book.at(key); }  // null when unknown, as everywhere here
    CloudFileBasePtr at(int id) const { return m_book.at(id); }
    QString lsidById(int id) const { return m_book.lsidById(id); }
    QSharedPointer<CloudFile> getCloudFileById(int id) const;
    QSharedPointer<CloudFolder> getCloudFolderById(int id) const;
    int downloadNumber() const { return m_book.openDownloads(); }
    // write: the row follows, now (immediate) or with the deferred writes. 1: no such task or column.
    // What the record says already isn't written: if somebody has set it without a write, use rows().now().
    int modify(const QString& key, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate);
    enum class Put { Changed, Same, Refused };
    Put put(CloudFileBase& task, CloudDiskDb::Field field, const QVariant& value);  // in the record alone
    void removeAll(const TaskBook::Keys& lsids);  // with their rows; what they leave on the disk is the caller's affair
    // Tasks that were removed while they went up: somebody may still hold the record.
    void addDelRecord(const QVector<int>& ids);
    QSet<int> getDelRecord() const { return m_deleted.get(); }
    virtual bool isDeleted(int id) const { return m_deleted->contains(id); }  // without a copy of the set
    void forgetDeleted(int id) { m_deleted->remove(id); }                     // a new task has got the number
    // Where a task's requests go (net/businesstype.h). Pages write a type of their own into the record.
    virtual int spaceOf(const CloudFileBase& task) const { return task.businessType; }
    // Those whose files have got their places, or can't, in one step.
    QVector<Ending> endDownloads(const QVector<TaskRunPtr>& runs, qint64 code);
    // What lies in one folder is to go up. What is known of it goes on; what isn't there any more is stopped when something
    // else has its name. Whoever asks for them adds their rows.
    struct UploadFacts {  // all of them have the same
        QString plsid, psid;
        int businessType = 0;
        QString seqNo, serverParentPath, businessRootSid, upSrvFilePath, sourceLsid;
        int notifyFlag = 0;
        QString dynamicId;
    };
    struct Uploads {
        TaskBook::Tasks all;   // for each path its own task or null
        TaskBook::Tasks made;  // the new ones among them
    };
    Uploads makeUploads(const QStringList& localPaths, const UploadFacts& facts, Era era);
    // Also those that have ended, as long as a list keeps them.
    virtual QVector<CloudFileBasePtr> downloadsOf(const QString& sid) const { return m_book.downloadsOf(sid); }

protected:
    explicit TaskStore(TaskBook::Shape shape) : m_rows(*this), m_book(*this, shape) {}
    TaskStore(const TaskStore&) = delete;
    virtual ~TaskStore() = default;

    void setAccount(int id, const QString& name) { m_account.set({id, name}); }
    // Of an account that leaves: what found no room in the table is known to its records alone, which wait for its next login.
    void keepUnwritten();
    bool findUnwritten(int accountId, TaskBook::Tasks& tasks);

    // Rows first, in one transaction, then the book; a task that it refuses loses its row. Gives those that came in.
    // Whoever makes them calls them. addRow() may take the key (the lsid) from the new row's id.
    QVector<CloudFileBasePtr> addFlat(const QVector<CloudFileBasePtr>& tasks, Era era = {});

    // ---- the table; each is one statement, called with or without a transaction ----
    virtual int addRow(const CloudFileBasePtr& task) = 0;                                   // the new row's id, or -1
    virtual bool storeRow(const CloudFileBase& task, const QVector<int>& fields) = 0;       // CloudDiskDb::Field
    using Values = QVector<QPair<int, QVariant>>;                                           // by CloudDiskDb::Field
    virtual bool storeAlike(const QVector<CloudFileBasePtr>& tasks, const Values& values);  // the same for all
    virtual bool removeRow(const QString& key) = 0;
    virtual bool removeRow(int id) = 0;

    virtual QVector<Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code);  // with what its lists need
    virtual void queue(const TaskQueues::Ready& ready) = 0;  // the keys of what is ready; called without a lock

    TaskRows m_rows;
    TaskBook m_book;

private:
    friend class TaskBook;
    friend class TaskRows;

    Guarded<QSet<int>> m_deleted;

    struct Account {
        int id = 0;
        QString name;
    };
    Guarded<Account> m_account;
    Guarded<QHash<int, TaskBook::Tasks>> m_unwritten;  // by account
};

qint64 clampToLimit(qint64 value, qint64 limit);  // 0 to limit; without an upper end when limit is 0
