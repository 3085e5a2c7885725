#pragma once
// The transfers of the classic tree: what stands in its accounts' upload and download lists, as tasks.
//
// Each is a node of the tree (cache/cloudcache.h) and a task here, one record for both. Its key is its id as a text.
// Finished transfers leave for another list and are nodes only. CloudCache adds and removes entries; commands go to
// the book; whoever transfers takes the run: TaskRun::take(entries, TreeEntries::key(id)).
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

    // Where the ids of what is ready go. An id may come twice or late; then nobody gets a run for it. Large files leave some
    // places to small ones. The queues live as long as the process; this object empties them when it comes and goes.
    static QSharedPointer<ProduceQueue> queueOf(Direction direction);

    // Takes over the lists of an account, by the id of any of its nodes: what was under way when the process ended goes
    // on. From then on the lists belong to the classic façade, also after a restart; the disk's leaves them alone.
    // Lists that are here already stay as they are. Whoever adds the first entry does this, too. False: it couldn't be
    // noted, so the lists weren't touched.
    bool load(int account);

    // The end of a transfer. With code 0 its entry goes to the list of finished ones, or altogether if it belongs to
    // the safe box.
    Ending end(const TaskRunPtr& run, qint64 code);
    QVector<Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code) override;

    bool isDeleted(int id) const override;
    QVector<CloudFileBasePtr> downloadsOf(const QString& sid) const override;

private:
    friend class CloudCache;
    using Nodes = QVector<CloudFileBasePtr>;
    struct List {
        int id;
        int account;
        Direction direction;
        void take(CloudFileBase& entry) const;
    };
    void clear();
    bool loadPart();                     // false: all are here
    Nodes leave(const Nodes& finished);  // gives those that a list keeps: not what belongs to the safe box

    int addRow(const CloudFileBasePtr& entry) override;
    bool storeRow(const CloudFileBase& entry, const QVector<int>& fields) override;
    bool removeRow(const QString& key) override;
    bool removeRow(int id) override;
    void queue(const TaskQueues::Ready& ready) override;

    CloudCache& tree;
    CommonEnds m_ends;
    // Guarded by the store's lock:
    QSet<int> loaded;  // accounts
    QQueue<QPair<List, QVector<int>>> unread;
};
