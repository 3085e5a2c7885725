#pragma once
// Which local files and folders can't go up, and why, and how many are too much. It holds for what a person has chosen and for
// what a folder's scan finds. Included by the façade's sources only.
#include <QVector>
#include <functional>

#include "../pages/messages.h"
#include "base/files/uploadable.h"
#include "base/records/cloudfilebase.h"
#include "base/results.h"
#include "cache/taskstore.h"

namespace upload {

enum Code {
    NoCode = 0,
    TooManyTasks = result::TooManyTasks,
    TooManyFiles = result::TooManyFiles,
    NameInvalid = result::NameInvalid,
    PathTooLong = result::UploadPathTooLong,
    FileNameTooLong = result::FileNameTooLong,
    FolderNameTooLong = result::FolderNameTooLong,
    Unreadable = result::NoPermission,
    Damaged = result::FileUnreadable,
};

// The folder that a page means: it names the top of a group in several ways, the service by the group's id.
QString targetOf(const QString& psid, int businessType, const QString& businessRootSid);

// How the page came to the folder; each task keeps it.
struct Origin {
    int h5CatalogType = 0;
    QString sessionId;
    int isOfficeFile = 0;
};
void setOrigin(CloudFileBase& task, const Origin& origin);

// ---- how many there are ----

// Adds the files at and below a path, and ends as soon as there are too many; true: there are. Links count where the road
// follows them. The name is for the log.
bool countFiles(const char* name, const QString& path, int& count, int limit, Links links);

// NoCode if they fit into the list beside those that are on their way. Else the pages are told: there is one code for what
// is too much by itself, and another for a list that is too full. The classic façade's take "itself" for each path.
int refuseAboveLimit(const QVector<QString>& paths, int active, pages::Dialect dialect, Links links);

// ---- what can't go ----

// Why nothing at this path can go up, or NoCode. A file whose name isn't UTF-8 is seen, but can't be reached.
Code whyUnreadable(const QString& path);
Code whyUnlisted(const QString& folder);  // which can't be read to its end
// Since a listing has shown it. It may have another name now, which that listing didn't show: its folder is looked through again,
// but not for ever, as things may come and go in it all the time.
bool hasGone(const QString& path);
constexpr int MostLooks = 20, PauseBetweenLooksMs = 100;
// Lists the folder until nothing changes meanwhile. look() says whether all that it has read is still there.
void lookUntilStill(const QString& folder, const std::function<bool(bool isLast)>& look);
void fail(TaskStore& tasks, const CloudFileBasePtr& task, Code code);
// Fails a task that can never go up; it stays in the list with its code. A name that is too long gets the code given
// here, NoCode for one that may be of any length.
Code refuse(TaskStore& tasks, const CloudFileBasePtr& task, Code codeForLongName);

}  // namespace upload
