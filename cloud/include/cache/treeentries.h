#pragma once
// The transfer tasks of the classic tree: the entries of its accounts' transfer lists.
//
// Each entry is a node of the tree (cache/cloudcache.h) and a task in the book, with one record for both. The task's
// key is the node's id as a text. A finished transfer leaves the book.
//
// CloudCache adds and removes entries. Commands, such as a pause, go to book(). A worker gets a task's run from
// TaskRun::take(entries, TreeEntries::key(id)).
#include <QQueue>

#include "base/async/producequeue.h"
#include "cache/commonends.h"
#include "cache/taskstore.h"

class CloudCache;

class CLOUD_API TreeEntries : public TaskStore {
public:
    explicit TreeEntries(CloudCache& tree);
    ~TreeEntries() override;

    static QString key(int id) { return QString::number(id); }
    static TaskBook::Keys keys(const QVector<int>& ids);

    // Returns the queue with the ids of tasks that are ready. An id may come twice or too late; then the worker that
    // takes it gets no run. Large files can't use all workers, so that small files needn't wait for them. The queues
    // are never destroyed, but the constructor and the destructor of TreeEntries empty them.
    static QSharedPointer<ProduceQueue> queueOf(cloudcore::Direction direction);

    // Loads an account's lists into the book, unless they are there already; `account` may be any node of the account.
    // Tasks that waited or ran when the process ended go on.
    //
    // The first call marks the lists in the database as those of ICloud. Otherwise ICloudDisk would import them, like
    // lists of an older version (clouddiskcache_restore.cpp). False: there are no lists, or they can't be marked.
    bool load(int account);

    // Ends a task's run, as TaskRun::end() does. If the transfer has finished, its entry moves to the list of finished
    // ones; an entry of the safe box is deleted instead.
    cloudcore::Ending end(const TaskRunPtr& run, qint64 code);
    QVector<cloudcore::Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code) override;

    bool isDeleted(int id) const override;
    QVector<CloudFileBasePtr> downloadsOf(const QString& sid) const override;

private:
    friend class CloudCache;
    using Nodes = QVector<CloudFileBasePtr>;
    struct List {
        int id;
        int account;
        cloudcore::Direction direction;
        void take(CloudFileBase& entry) const;
    };
    void clear();
    bool loadPart();  // false: there was nothing left to load
    // Moves finished transfers to the list of finished ones and returns them. Deletes those of the safe box.
    Nodes leave(const Nodes& finished);

    int addRow(const CloudFileBasePtr& entry) override;
    bool storeRow(const CloudFileBase& entry, const QVector<int>& fields) override;
    bool removeRow(const QString& key) override;
    bool removeRow(int id) override;
    void queue(const TaskQueues::Ready& ready) override;

    CloudCache& m_tree;
    CommonEnds m_ends;
    // Guarded by treeStore().hold():
    QSet<int> m_loaded;  // accounts whose lists are in the book or in m_unread
    // What still has to be loaded: a list, and the ids of some of its entries. Without ids, the whole list.
    QQueue<QPair<List, QVector<int>>> m_unread;
};
