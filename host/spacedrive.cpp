/*
 * Lists and changes the files of one family or group through the library's classic client. The
 * constructor finds the space by its key in all() and asks for its root listing, so that m_top has
 * its root path before other methods build requests from it. Moves, and copies between two shared
 * spaces, go through runTask(), which starts a task at the service and asks about it until it
 * ends. The other changes are requests that nothing here waits for afterwards.
 */
#include "host/spacedrive.h"

#include "host/failure.h"
#include "host/login.h"
#include "host/terminal.h"

namespace {
constexpr int PageSize = 100;
// Type of the music folder that the library adds to a family's listing. The service doesn't list such a folder, so
// list() removes it.
constexpr int FamilyMusic = 113;
enum ServiceTask { CopyTask = 1, MoveTask = 3 };
}  // namespace

QSharedPointer<CloudNetBase> SpaceDrive::client() const { return classicClient(businessType); }

// Returns whether the user can name a space by this name alone. No other space may have it as its name or id, and it
// must be possible to type it: placeIn() would split a name with ":/".
static bool isNameEnough(const QString& name, const QVector<RemoteDrive::Item>& all) {
    const auto isControl = [](QChar letter) { return letter.category() == QChar::Other_Control; };
    if (name.isEmpty() || name.contains(":/") || std::any_of(name.begin(), name.end(), isControl)) return false;
    const auto answersToIt = [&](const RemoteDrive::Item& space) {
        return space->getname() == name || space->getsid() == name;
    };
    // The space itself is one of those counted, so 1 means that no other answers to the name. With
    // two families called "Home" the count is 2, and both get their ids as keys.
    return std::count_if(all.begin(), all.end(), answersToIt) == 1;
}

// Collects the spaces page by page and then chooses a key for each. The choice needs the complete
// list, because a space on the last page can have the same name as one on the first.
QMap<QString, RemoteDrive::Item> SpaceDrive::all(int businessType) {
    const auto net = classicClient(businessType);
    CloudNetBase::FileList found;
    // Relies on queryList() adding to `found`. With 250 spaces the size goes 100, 200, 250 and the
    // loop ends. It also ends when a page adds nothing, so a total that is too high can't keep it
    // running. `before` starts at -1 to let the first page through.
    for (int page = 1, total = 1, before = -1; found.size() < total && found.size() != before; ++page) {
        before = found.size();
        require(net->queryList(found, total, {}, page, PageSize), "The account's spaces");
    }
    QMap<QString, Item> all;
    for (const Item& space : qAsConst(found))
        all[isNameEnough(space->getname(), found) ? space->getname() : space->getsid()] = space;
    return all;
}

SpaceDrive::SpaceDrive(int businessType, const QString& name) : RemoteDrive(businessType) {
    const QMap<QString, Item> spaces = all(businessType);
    m_top = spaces.value(name);
    // A name that several spaces share is no key in all(), so value() gives null although the name
    // exists. That gets a message of its own, because "There is no family" would be wrong.
    const auto isCalledSo = [&](const Item& space) { return space->getname() == name; };
    if (!m_top && std::any_of(spaces.begin(), spaces.end(), isCalledSo))
        throw Failure{Failure::General,
                      name + " doesn't say which one; " + quotedCommand("spaces") + " shows what does."};
    if (!m_top)
        throw Failure{Failure::General,
                      QStringLiteral("There is no %1 \"%2\". %3")
                          .arg(businessType == FamilySpace ? "family" : "group", name,
                               spaces.isEmpty() ? "You are in none." : "Yours: " + spaces.keys().join(", "))};
    // List the root folder once, because only the answer to this tells a family's root path.
    CloudContentReqBase request;
    request.cloudID = m_top->getsid();
    request.path = m_top->getserverFilePath();
    CloudNetBase::FileList first;
    int total = 0;
    QString path;
    require(client()->queryContentList(request, first, total, &path), name);
    // m_top is what root() returns, so the new path reaches list(), makeFolder() and the others
    // through it. An empty answer keeps the path from all().
    if (!path.isEmpty()) m_top->setserverFilePath(path);
}

// ---- Listing

QVector<RemoteDrive::Item> SpaceDrive::list(const Item& folder) const {
    const auto net = client();
    CloudContentReqBase request;
    request.cloudID = m_top->getsid();
    request.catalogID = folder->getsid();
    request.path = folder->getserverFilePath();
    // One request serves all pages; only its range changes. listInPages() sets the range and
    // checks the entries and the total for changes between pages.
    return listInPages(folder, PageSize, [&](const CloudRange& range, int& total) {
        request.range = range;
        request.startNumber = range.begin();
        request.endNumber = range.end();
        CloudNetBase::FileList page;
        require(net->queryContentList(request, page, total, nullptr), folder->getname());
        const auto isMusic = [](const Item& item) { return item->type == FamilyMusic; };
        page.erase(std::remove_if(page.begin(), page.end(), isMusic), page.end());
        return page;
    });
}

// ---- Changing

opCloudContentReq SpaceDrive::about(const Item& item) const {
    // Describes an item where it is now: its parent's path, and its id in the list for folders or
    // the one for files. The target is this space until a caller changes it, as runTask() does for
    // copies from another space.
    opCloudContentReq request;
    request.cloudID = request.destCloudID = m_top->getsid();
    request.path = item->getserverParentPath();
    (isFolder(item) ? request.catalogList : request.contentList) << item->getsid();
    return request;
}

RemoteDrive::Item SpaceDrive::makeFolder(const Item& parent, const QString& name) const {
    // Looks first, so that repeating the call gives the same folder and not a second one.
    // makeFolders() uses the result as the next parent, so a new folder must come back with its id
    // and server path.
    if (const Item there = child(parent, name)) {
        if (isFolder(there)) return there;
        throw Failure{Failure::General, "There is a file " + name + " already."};
    }
    opCloudContentReq request;
    request.cloudID = m_top->getsid();
    request.parentCatalogID = parent->getsid();
    request.path = parent->getserverFilePath();
    request.newCatalogName = name;
    auto folder = QSharedPointer<CloudFolder>::create();
    requireChange(client()->createCatalog(request, folder), name);
    return folder;
}

void SpaceDrive::moveInto(const Item& item, const Item& folder) const { runTask(MoveTask, *this, item, folder); }

// Runs on the target's object, while `from` is the source; for a move both are this space. Copying
// from group A to group B gives cloudID A and destCloudID B. One businessType is written for both
// sides, so callers must not mix a family with a group.
void SpaceDrive::runTask(int type, const SpaceDrive& from, const Item& item, const Item& folder) const {
    opCloudContentReq request = from.about(item);
    request.taskType = type;
    request.sourceType = request.destType = businessType;
    request.destCloudID = m_top->getsid();
    request.destPath = folder->getserverFilePath();
    QString taskId;
    const auto net = client();
    requireChange(net->createAsyncTaks(request, taskId), item->getname());
    const auto ask = [&](qint64& result) {
        AsyncTaskInfo task;
        result = net->queryAsyncTask(taskId, task, {});
        // An answer below 100 is Running, which sets waitForEnd()'s count of failures back to 0. A
        // failed question is Unknown, and the fifth in a row ends the waiting.
        if (task.progress < 100) return result == net::Success ? Progress::Running : Progress::Unknown;
        // The service may report success although the item wasn't moved or copied.
        if (result == net::Success && task.failNum > 0)
            throw Failure{Failure::General, "The service couldn't do that with " + item->getname() + "."};
        return Progress::Ended;
    };
    waitForEnd(ask, item->getname());
}

// The request's parentCatalogID takes the id of the item itself. The path comes from `parent`, not
// from the item: move() renames after moveInto(), when the item still holds the path of its old
// folder.
void SpaceDrive::rename(const Item& item, const Item& parent, const QString& name) const {
    opCloudContentReq request;
    request.cloudID = m_top->getsid();
    request.path = parent->getserverFilePath();
    request.parentCatalogID = item->getsid();
    request.newCatalogName = name;
    request.isDir = isFolder(item);
    QString problem;
    requireChange(client()->modifyContent(request, problem, nullptr), name);
}

void SpaceDrive::throwAway(const Item& item) const {
    opCloudContentRes result;
    requireChange(client()->deleteContent(about(item), result), item->getname());
}

// ---- Between spaces

void SpaceDrive::copyFromDrive(const Item& item, const Item& folder) const {
    // The item belongs to the personal disk, but about() fills in this space's id, which makes
    // this space the target.
    opCloudContentReq request = about(item);
    request.destPath = folder->getserverFilePath();
    opCloudContentRes result;
    requireChange(client()->getContentFromPerson(request, result), item->getname());
}

void SpaceDrive::copyToDrive(const Item& item, const Item& folder) const {
    opCloudContentReq request = about(item);
    const QString id = folder->getsid();
    // Here destPath takes the folder's id, whereas copyFromDrive() gives a path. The id "/" is
    // replaced by a fixed one.
    request.destPath = id == "/" ? QStringLiteral("00019700101000000001") : id;
    opCloudContentRes result;
    requireChange(client()->copyToPerson(request, result), item->getname());
}

void SpaceDrive::copyFrom(const SpaceDrive& other, const Item& item, const Item& folder) const {
    // Checked before runTask(), which could name only one of the two types.
    if (businessType != other.businessType)
        throw Failure{Failure::General, "The service doesn't copy between a family and a group."};
    runTask(CopyTask, other, item, folder);
}
