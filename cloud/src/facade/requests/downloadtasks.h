#pragma once
// Makes download tasks, and chooses the local names of their files and folders.
#include <optional>

#include "base/files/freelocalname.h"
#include "base/records/requests.h"
#include "base/results.h"
#include "cache/sameness.h"
#include "cache/taskstore.h"

namespace download {

enum Code { Admitted = 0, Refused = 1, ListFull = result::ListFull };

// Returns a record with what a page's request tells of a file or folder. Null: the request names neither.
CloudFileBasePtr recordOf(const CloudH5DownloadRequest& request);

// Like recordOf(), but the record is a new download task. It isn't in the task book yet.
CloudFileBasePtr nodeOf(const CloudH5DownloadRequest& request, int accountId, int pid);

// Sets the folder to which a new task downloads its file.
void sendTo(const QString& folder, CloudFileBase& file);

// Lets the download replace the user's file that has its name now, unless somebody changes that file meanwhile. Called
// for files that the user has chosen. Other downloads replace only their own earlier copy, if nobody has changed it. No
// download replaces the unchanged download of another file (isOfAnother() in disk/downloadrun.cpp).
void allowReplacing(const QString& folder, CloudFile& file);

// Sets the local path of a download task and adds the task to its book. If an unfinished task downloads the same file
// to the same place already, `node` is set to that task instead. The caller writes the rows, for many tasks at once,
// and then queues the tasks.
Code admit(TaskStore& store, CloudFileBasePtr& node, Era era, bool& isNew);

// Returns the unfinished task that downloads this file to the same place, or null. That task then brings the file's
// current content, and opens the file if `asked` says so.
CloudFileBasePtr askAgain(TaskStore& store, const CloudFile& asked);

// Returns the unfinished task that downloads this folder to `dir`, or null.
CloudFileBasePtr folderOnItsWay(const TaskBook& book, CloudFolder& asked, const QString& dir);

// For a file that has a task and was listed again: if it has changed at the service, the task downloads it once more.
// This may read the whole local copy, to see whether somebody has edited it. Returns false if isStopped() has ended the
// reading. Then the file has to be listed again.
bool renew(TaskStore& store, const CloudFileBasePtr& known, const CloudFileBase& listed,
           const std::function<bool()>& isStopped = {});

// Writes the rows of new tasks, and returns the tasks that have got one. The others are removed. Call this before the
// files are downloaded: after a crash, nobody would know to which task a partial file belongs.
QVector<CloudFileBasePtr> store(TaskStore& store, const QVector<CloudFileBasePtr>& admitted);

// The local names that one request gives to files and folders. Each name belongs to only one file or folder.
struct Owners {
    QHash<QString, QString> contents{};  // local name -> the file or folder that gets it
    NamesInFolders names{};              // names in local folders, so that each folder is read only once
    same::FolderNames folders{};
    // By path: the top folders of unfinished downloads, of the disk and of the mounted drive.
    std::optional<QHash<QString, CloudFileBasePtr>> toCome{};
};
// Returns `folder`, or another path of the same local folder (through a symbolic link) if an unfinished task already
// downloads `asked` to that path.
QString knownFolder(const TaskBook& book, CloudFileBase& asked, const QString& folder, same::FolderNames& names);
// Returns the local names of those files among `nodes` that are being downloaded to `target` already.
Owners ownersUnderWay(const TaskBook& book, const QVector<CloudFileBasePtr>& nodes, const QString& target);

// Both set a file's local name. It gets a number if a local folder or another file in `owners` has the name. A local
// file of this name is no reason for a number, because the download may replace it. After chooseFileName(), a download
// without a number may also replace the user's own file (allowReplacing()).
void chooseNameInFolder(CloudFileBase& file, const QString& target, Owners& owners);
void chooseFileName(CloudFileBase& file, const QString& target, Owners& owners);

// Sets the local path of a folder that the user has chosen, under a name that isn't taken.
void chooseFolderName(const QSharedPointer<CloudFolder>& folder, const QString& target, Owners& owners);

// A local copy of a file that the user wants to open, from an earlier download. The user may have changed it since.
struct Copy {
    QString path;           // empty: there is no copy
    bool isCurrent = true;  // false: the service has a newer content
};
// Looks for a copy that one of the downloads in `tasks` has brought to this folder. If there is none, or only an older
// one, `asked` gets the local name for a new download, which may replace an older copy that nobody has changed.
Copy findCopy(const QString& folder, CloudFile& asked, const QVector<CloudFileBasePtr>& tasks);

// Asks the service how much a folder holds, and notes that in its record. Returns the size, or 0 if it isn't known.
// Sets isOutOfReach to true if the service can't be reached or the login fails. Then don't ask for more folders: each
// request could take until its time-out.
qint64 askTotals(CloudFolder& folder, const QString& account, bool* isOutOfReach = nullptr);

}  // namespace download
