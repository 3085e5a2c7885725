#pragma once
// How a record becomes a download task. Included by the façade's sources only.
#include <optional>

#include "base/files/freelocalname.h"
#include "base/records/requests.h"
#include "base/results.h"
#include "cache/sameness.h"
#include "cache/taskstore.h"

namespace download {

enum Code { Admitted = 0, Refused = 1, ListFull = result::ListFull };

// What a page's request says of a file or folder; null when it names neither.
CloudFileBasePtr recordOf(const CloudH5DownloadRequest& request);

// The same as a task to be.
CloudFileBasePtr nodeOf(const CloudH5DownloadRequest& request, int accountId, int pid);

// A new task's file is to come to this folder.
void sendTo(const QString& folder, CloudFileBase& file);

// A person has chosen just this file: it may replace what has its name there, as that is now. Without this it replaces nothing
// but its own earlier copy that nobody has written.
void mayReplaceNow(const QString& folder, CloudFile& file);

// Makes the record a task of its era: gives it its place on the disk, below its folder task or in its own target
// folder. When another unfinished task fills the same partial file, that one goes on instead and takes the record's
// place. Rows are the caller's affair, for all records of a listing at once; so are the keys of a task at the top.
Code admit(TaskStore& store, CloudFileBasePtr& node, Era era, bool& isNew);

// Somebody asks again for what is on its way: it comes as it is by now, and is opened if he wants that. Null: it isn't.
CloudFileBasePtr askAgain(TaskStore& store, const CloudFile& asked);

// The task that brings a folder there already, or null.
CloudFileBasePtr folderOnItsWay(const TaskBook& book, CloudFolder& asked, const QString& dir);

// What a folder has is listed once more. A file that has changed there since comes as it is by now. False: the caller was stopped
// while the old copy was read, and has to list it again.
bool renew(TaskStore& store, const CloudFileBasePtr& known, const CloudFileBase& listed,
           const std::function<bool()>& isStopped = {});

// Gives new tasks their rows, before their first byte: after a crash nobody would know whose a partial file is. What
// finds no room is no task any more; gives the others.
QVector<CloudFileBasePtr> store(TaskStore& store, const QVector<CloudFileBasePtr>& admitted);

// What is asked for together may come from many folders: none gets the name of another.
struct Owners {
    QHash<QString, QString> contents{};  // what each is at the service, by its name on this disk
    NamesInFolders names{};              // of what is there already
    same::FolderNames folders{};
    std::optional<QHash<QString, CloudFileBasePtr>> toCome{};  // whole folders of both drives, by their places
};
// The folder that the record is asked for in, by the path under which it is on its way there already.
QString knownFolder(const TaskBook& book, CloudFileBase& asked, const QString& folder, same::FolderNames& names);
// Those of them that are on their way to this folder already, and keep their names.
Owners ownersUnderWay(const TaskBook& book, const QVector<CloudFileBasePtr>& nodes, const QString& target);

// What a folder brings replaces nothing of a person. A file that he has chosen replaces what has its name by now, unless that
// is a folder.
void chooseNameInFolder(CloudFileBase& file, const QString& target, Owners& owners);
void chooseFileName(CloudFileBase& file, const QString& target, Owners& owners);

// The place of a chosen folder, under a name that nothing has yet.
void chooseFolderName(const QSharedPointer<CloudFolder>& folder, const QString& target, Owners& owners);

// What earlier downloads have left of a file in this folder, for a person who opens it.
struct Copy {
    QString path;           // as it is asked for, or as he has written it since; empty: there is none
    bool isCurrent = true;  // false: by now the service has something newer
};
// Of all that the tasks tell. When nothing fits, or something newer has to come beside it, the record gets the name for that:
// it replaces nothing but an old copy of the same file that nobody has written.
Copy findCopy(const QString& folder, CloudFile& asked, const QVector<CloudFileBasePtr>& tasks);

// What the service says a folder holds: its size, 0 when that isn't known. isOutOfReach: nobody has answered, and whoever asks
// for the next folder waits as long.
qint64 askTotals(CloudFolder& folder, const QString& account, bool* isOutOfReach = nullptr);

}  // namespace download
