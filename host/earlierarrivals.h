#pragma once
// Finds files that an earlier, interrupted "put" of a folder has uploaded, and that somebody has deleted in the cloud
// since.
//
// When the user repeats the "put", these files aren't sent again. If the user then removed the local folder, the files
// would be lost. So "put" has to name them.
#include "host/remotedrive.h"

class EarlierArrivals {
public:
    using Task = TaskKeeper::Task;

    // Notes which files of the folder have arrived. Call this before the folder is requested again. The request lets
    // changed files wait again, and their tasks no longer show that they had arrived.
    void note(const Task& folder);
    // Lets findDeleted() look for the noted files. Call this after the folder was requested again, with its current
    // record: the library may have loaded the tasks again since note().
    void add(const Task& folder);
    bool isEmpty() const { return m_files.isEmpty(); }
    // Returns the local paths of the files that aren't in the cloud any more. If a whole folder was deleted, its path
    // stands for everything in it. `target` is the cloud folder of the upload.
    //
    // Lists the folders in the cloud, which may be thousands. Throws a Failure if a folder can't be listed.
    QStringList findDeleted(const RemoteDrive& drive, const RemoteDrive::Item& target) const;

private:
    QSet<QString> m_arrived;  // lsids that note() has found
    QVector<Task> m_files;
    QMap<QString, Task> m_folders;  // by lsid
};
