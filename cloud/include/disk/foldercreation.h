#pragma once
// Creates the folder of an upload at the service. If an answer gets lost, no second folder is created.
#include <functional>

#include "base/records/cloudfolder.h"
#include "cache/taskstore.h"
#include "net/pds/cloudnetpdsbase.h"

// Tells what has a certain name in a folder at the service.
struct NameOwner {
    bool exists = false;
    QString folderId;  // empty for a file
};
using NameLookup = std::function<qint64(const QString& folder, const QString& name, NameOwner& owner)>;

// Lets only one thread at a time create something under a name, for example an upload's folder. So the next thread sees
// what this one has created. The constructor waits for the name. If the stop test ends the wait, isMine() is false.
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

// Creates the folder under its own name, or if that is taken, under a free one such as "name(1)". Returns 0 when the
// task has the new id and what waited for the folder is queued.
// isRepaired: the folder, or one above it, has vanished at the service. Then an existing folder with this name is used,
// unless it belongs to another upload.
// If a thread has the task's run, only that thread may call this.
qint64 createFolder(TaskStore& store, const QSharedPointer<CloudFolder>& folder,
                    const QSharedPointer<CloudNetPDSBase>& client, const NameLookup& lookUp, bool isRepaired);
