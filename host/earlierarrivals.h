#pragma once
// What had arrived of a folder before it was put once more isn't sent again, and somebody may have deleted it in the cloud
// since. Who removes his folder after "put" would lose it.
#include "host/remotedrive.h"

class EarlierArrivals {
public:
    using Task = TaskKeeper::Task;

    // An upload that is about to go on: what has been touched here since it arrived waits again then.
    void note(const Task& folder);
    void add(const Task& folder);  // the same once it goes on, maybe as another record
    bool isEmpty() const { return files.isEmpty(); }
    // The paths here of what isn't there any more. A folder that is gone stands for all in it. One listing a folder, and one of
    // that into which they were put; a Failure when one can't be had. There may be thousands: "between" is called between them.
    QStringList findDeleted(const RemoteDrive& drive, const RemoteDrive::Item& target,
                            const std::function<void()>& between) const;

private:
    QSet<QString> arrived;  // lsids
    QVector<Task> files;
    QMap<QString, Task> folders;  // by lsid
};
