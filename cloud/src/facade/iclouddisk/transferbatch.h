#pragma once
// The transfers of one direction that belong together: those that have been asked for since the list was last empty.
//
// The list's sums follow them to their end, and an upload that is asked for once more is found here. There may be
// thousands, so nothing here but forEach() goes through all. Whoever has a batch guards it.
#include <QHash>
#include <QString>
#include <QVector>

#include "base/records/cloudfilebase.h"

class TransferBatch {
public:
    using Tasks = QVector<CloudFileBasePtr>;

    void add(const Tasks& tasks);  // each lsid once
    void forget(const Tasks& tasks);
    void clear();
    Tasks named(const QString& folderSid, const QString& name) const;  // as they were when they were added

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
