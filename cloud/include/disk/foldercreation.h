#pragma once
// Makes the folder of an upload at the service, so that a lost answer can't make a second one.
#include <functional>

#include "base/records/cloudfolder.h"
#include "cache/taskstore.h"
#include "net/pds/cloudnetpdsbase.h"

// What has a name in a folder.
struct NameOwner {
    bool exists = false;
    QString folderId;  // empty for a file
};
using NameLookup = std::function<qint64(const QString& folder, const QString& name, NameOwner& owner)>;

// What several may make under one name is made one after the other, so that each sees what is there: folders that uploads
// bring to one place, or the post of an upload in a group. The wait ends without it when the stop test says so.
class NameInWork {
public:
    NameInWork(const QString& name, const std::function<bool()>& isStopped);
    ~NameInWork();
    Q_DISABLE_COPY(NameInWork)
    bool isMine() const { return m_isMine; }

private:
    const QString m_name;
    bool m_isMine = false;
};

// Below a folder of the same upload, and when it's repaired, it gets its own name. At the top it gets one that was
// free. On the thread that has the task's run, if anybody has it. 0: the task has the new id, and what waits for it was
// called.
qint64 createFolder(TaskStore& store, const QSharedPointer<CloudFolder>& folder,
                    const QSharedPointer<CloudNetPDSBase>& client, const NameLookup& lookUp, bool isRepaired);
