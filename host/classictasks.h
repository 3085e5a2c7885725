#pragma once
// The transfers of the classic façade, ICloud. Each file has a task there. A folder has one only if it is empty or has
// failed.
#include <QJsonObject>

#include "cache/sameness.h"
#include "host/taskkeeper.h"

struct H5ResponseGeneral;

class ClassicTasks : public TaskKeeper {
public:
    Kind kind() const override { return Classic; }
    void load() override;
    void goOn() override;
    QVector<Task> askedFor() const override;  // also the tasks that have ended
    bool has(const Task& task) const override;
    QVector<Task> downloadsOf(const QString& id) const override;
    void order(const QString& verb, const QVector<Task>& tasks) override;
    bool isAtWork(const Task& task) const override;
};

namespace classictasks {
void holdBack();  // from now until goOn() no task runs
void goOn();
void orderAll(const QString& verb);
int user();  // the account's id for ICloud, which is its node in the classic tree; -1 if it has none
bool areAny();
bool isSearching();  // true while ICloud scans requested folders, so that more tasks may come
bool hasFoundAll();  // true if no scan goes on, and none waits for the next login
// Returns the key of the latest request whose folders ICloud hasn't all scanned, or an empty text if there is none. ICloud
// stores a request after it has counted the files. Later requests have greater keys.
QString latestSearch();
// Returns true if this was a folder's task, and ICloud has replaced it by tasks for the files in the folder.
bool hasGivenWay(const TaskKeeper::Task& task);
// These return the tasks of a file or folder, with those of everything in it. Downloads are searched for by the item's
// id at the service and the local target folder, because their local names may have got a number.
QVector<TaskKeeper::Task> uploadsOf(const QString& path);
QVector<TaskKeeper::Task> downloadsOf(const QString& id, const QString& folder, same::FolderNames& names);

// Returns how far all uploads, or all downloads, are together, such as "58%". As in the lists of ICloudDisk, this
// includes what has finished since the program began.
QString progress(bool ofUploads);
// Returns a page of a transfer list. ICloud sends the page as an event, so the host's hook has to pass it on to hear().
QJsonObject page(int list, int rows);
void hear(const H5ResponseGeneral& answer);
}  // namespace classictasks
