#pragma once
// What had arrived of a folder before it was put once more isn't sent again, and somebody may have deleted it in the cloud
// since. Who removes his folder after "put" would lose it.
#include "host/remotedrive.h"

class EarlierArrivals {
public:
    using Task = TaskKeeper::Task;

    void add(const Task& folder);  // an upload that goes on
    bool isEmpty() const { return files.isEmpty(); }
    // The paths here of what isn't there any more. A folder that is gone stands for all in it. One listing a folder, and one of
    // that into which they were put; a Failure when one can't be had. There may be thousands: "between" is called between them.
    QStringList findDeleted(const RemoteDrive& drive, const RemoteDrive::Item& target,
                            const std::function<void()>& between) const;

private:
    QVector<Task> files;
    QMap<QString, Task> folders;  // by lsid
};
