#pragma once
// Decides which local files and folders can't be uploaded, and how many are too many.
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

// Returns the sid of the folder that a page means. Pages have several names for the highest folder of a group, but the
// service knows it by the group's id.
QString targetOf(const QString& psid, int businessType, const QString& businessRootSid);

// Values from a page's request. setOrigin() copies them to a task, but isOfficeFile only to that of a file.
struct Origin {
    int h5CatalogType = 0;
    QString sessionId;
    int isOfficeFile = 0;
};
void setOrigin(CloudFileBase& task, const Origin& origin);

// ---- limits ----

// Adds the number of files at and below this path to `count`. Stops and returns true as soon as `count` is above
// `limit`. `name` is for the log.
bool countFiles(const char* name, const QString& path, int& count, int limit, Links links);

// Returns NoCode if the files fit into the upload list, which has `active` files already. Otherwise tells the pages and
// returns
//  - TooManyFiles if the new files alone are too many (the classic façade counts each path by itself),
//  - TooManyTasks if they are too many together with the active ones.
int refuseAboveLimit(const QVector<QString>& paths, int active, pages::Dialect dialect, Links links);

// ---- what can't be uploaded ----

// Returns why this file or folder can't be uploaded, or NoCode. For example, a file can't be opened if its name isn't
// valid UTF-8.
Code whyUnreadable(const QString& path);
Code whyUnlisted(const QString& folder);  // why it couldn't be listed completely
// Returns whether a file or folder has vanished since it was listed. It may have been renamed, so the caller lists its
// folder again.
bool hasGone(const QString& path);
constexpr int MostLooks = 20, PauseBetweenLooksMs = 100;
// Calls look(), which lists the folder. Calls it again if it returns false, or if the folder has changed during the
// call. As files may come and go all the time, there are at most MostLooks calls. isLast marks the last of these.
void lookUntilStill(const QString& folder, const std::function<bool(bool isLast)>& look);
void fail(TaskStore& tasks, const CloudFileBasePtr& task, Code code);
// If the task's file or folder can't be uploaded, marks the task as failed and returns the reason. `codeForLongName` is
// the code for a name that is too long; NoCode allows any length.
Code refuse(TaskStore& tasks, const CloudFileBasePtr& task, Code codeForLongName);

}  // namespace upload
