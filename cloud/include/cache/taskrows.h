#pragma once
// The task table's way to follow the records.
//
// No write carries a value: it reads the record when it runs, under the database's lock. So an old value never
// lands after a newer one, and a write that runs twice does the same twice.
#include <QVector>

#include "base/records/cloudfilebase.h"
#include "db/clouddiskdb.h"

class TaskRows {
public:
    struct Due {
        CloudFileBasePtr task;
        QVector<int> fields;  // CloudDiskDb::Field
    };

    // When the host calls CloudDiskDb::excTask. One deferred write for all; a field that is due already isn't
    // queued again.
    void later(const QVector<Due>& due);
    void now(const QVector<Due>& due);  // on this thread
    // A task's first row. Later: it has an id only when the write has run.
    void addLater(const QVector<CloudFileBasePtr>& tasks);
    bool addNow(const CloudFileBasePtr& task);
    void removeLater(const QVector<QString>& lsids);
    void removeNow(const QVector<int>& ids);
    void flush();  // runs what is queued and returns when it is done
};
