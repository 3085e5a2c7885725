#pragma once
// The uploads, or the downloads, that requests and logins have added since their list was last empty. So unlike other
// batches, this one can hold the transfers of many requests.
//
// The list shows the progress of all these transfers, including finished ones. An upload that is requested again is
// found here. If the user stops a transfer, it is taken out, except on the mounted drive. There may be thousands of
// tasks, so only forEach() goes through all. The owner guards the object by a lock.
#include <QHash>
#include <QString>
#include <QVector>

#include "base/records/cloudfilebase.h"

class TransferBatch {
public:
    using Tasks = QVector<CloudFileBasePtr>;

    void add(const Tasks& tasks);  // leaves out tasks that are in the batch already
    void forget(const Tasks& tasks);
    void clear();
    // Returns the tasks that had this folder and this name when they were added.
    Tasks named(const QString& folderSid, const QString& name) const;

    template <class Visit>
    void forEach(Visit visit) const {
        for (const Entry& entry : m_entries) visit(*entry.task);
    }

private:
    struct Entry {
        CloudFileBasePtr task;
        QString target;
    };
    static QString targetOf(const QString& folderSid, const QString& name) { return folderSid + '/' + name; }

    QHash<QString, Entry> m_entries;  // by lsid
    QMultiHash<QString, CloudFileBasePtr> m_byTarget;
};
