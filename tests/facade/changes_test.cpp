// Functions that move, copy, delete, restore or rename files at the service. The code that they return has to match
// what has happened to the files, also if only a part of the request was possible.
#include <QJsonArray>
#include <QJsonDocument>

#include "base/host/events.h"
#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "disk/clouddiskmanager.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/cloudmanager.h"
#include "mount/cloudmountpdsmanager.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"

namespace {

const QString Nobody = "13900009999", Neighbour = "13900005678";
const QString Top = "00019700101000000001";  // the root of the personal disk and of several other spaces
const QString Unknown = "00000000000000000000000000000000";

// What a request does with files in the folder "from", or in the recycle bin.
enum Change { Move, Copy, Trash, Delete, Restore, Nothing };

enum { OtherGroup = 101, OtherFamily, FamilyMusic };  // more spaces, with numbers that only this test uses

struct Place {
    int space;
    QString cloudId, folderId, folderPath;  // folderPath consists of ids
    int kind = 0;                           // the requests' srcCatalogType or dstCatalogType
};

struct Wish {
    QString account;
    QStringList ids;
    Place from, to;
    QString session;
    bool areFolders;

    template <class Request>
    void nameIn(Request& request) const {
        QStringList paths;
        for (const QString& id : ids) paths += id.isEmpty() ? id : from.folderPath + '/' + id;
        (areFolders ? request.directoryIds : request.fileIds) = ids;
        (areFolders ? request.directoryPaths : request.filePaths) = paths;
    }
};

struct Row {
    std::string name;
    int from, to;
    Change change;
    std::function<qint64(const Wish&)> ask;  // sends the request and asks for its result
    bool takesFolders = true;
};

template <class Manager>
qint64 endOf(qint64 begun, const QString& task, const Wish& wish, int space) {
    if (begun != 0) return begun;
    H5QueryBatchsDetailParam request;
    request.account = wish.account;
    request.businessType = space;
    request.taskID = task;
    AsyncTaskInfo info;
    return Manager::instance()->h5QueryTaskAsync(request, info);
}
qint64 pdsEndOf(qint64 begun, const QString& task, const Wish& wish) {
    if (begun != 0) return begun;
    OutAsyncTaskPDSParam answer;
    const qint64 code = CloudDiskPDSManager::instance()->h5QueryTaskAsync(
        {wish.session.isEmpty() ? PersonalPds : SafeBoxSpace, wish.account, task, wish.session}, answer);
    return code != 0 ? code : answer.taskResult - OutAsyncTaskPDSParam::Succeeded;
}
qint64 mountEndOf(qint64 begun, const QString& task, const Wish& wish) {
    if (begun != 0) return begun;
    InAsyncTaskPDSParam request;
    request.userId = wish.account;
    request.taskId = task;
    OutAsyncTaskPDSParam answer;
    const qint64 code = CloudMountPDSManager::instance()->h5MountFileGetTask(request, answer);
    return code != 0 ? code : answer.taskResult - 1;
}

template <class Manager, class Begin>
qint64 seenThrough(const Wish& wish, int space, Begin begin) {
    QString task;
    const qint64 code = begin(task);
    return endOf<Manager>(code, task, wish, space);
}

H5TransferContentsParam copying(const Wish& wish) {
    H5TransferContentsParam request;
    request.account = wish.account;
    request.srcBusinessType = wish.from.space;
    request.dstBusinessType = wish.to.space;
    request.cloudID = wish.from.cloudId;
    request.destCloudID = wish.to.cloudId;
    request.srcCatalogType = wish.from.kind;
    request.dstCatalogType = wish.to.kind;
    wish.nameIn(request);
    request.dstDirId = wish.to.folderId;
    request.toDirectoryPath = wish.to.folderPath;
    return request;
}
template <class Manager>
qint64 transfer(const Wish& wish) {
    return seenThrough<Manager>(
        wish, wish.from.space == PersonalSpace ? wish.to.space : wish.from.space,
        [&](QString& task) { return Manager::instance()->h5TransferContentsAsync(copying(wish), task); });
}
template <class Manager>
qint64 copyNow(const Wish& wish) {
    H5TransferContentsParam request = copying(wish);
    if (wish.to.space == PersonalSpace) request.toDirectoryPath.clear();
    return Manager::instance()->h5CopyContents(request);
}
// The result that an event has told the page, or -1.
qint64 told = -1;
template <class Ask>
qint64 asTold(Ask ask) {
    HostHooks hooks;
    hooks.execNotify = [](NotifyType, int event, void* payload) {
        if (event == EventOperationDone) told = static_cast<H5ResponseCommon*>(payload)->result;
    };
    installHostHooks(hooks);
    told = -1;
    const qint64 code = ask();
    installHostHooks({});
    EXPECT_EQ(told, code);
    return code;
}
template <class Request>
Request inItsPlace(const Wish& wish) {
    Request request;
    request.account = wish.account;
    request.businessType = wish.from.space;
    request.cloudID = wish.from.cloudId;
    return request;
}
H5MoveContentsParam moving(const Wish& wish) {
    auto request = inItsPlace<H5MoveContentsParam>(wish);
    request.dstBusinessType = wish.to.space;
    request.srcCatalogType = wish.from.kind;
    request.dstCatalogType = wish.to.kind;
    wish.nameIn(request);
    request.dstDirId = wish.to.folderId;
    request.toDirectoryPath = wish.to.folderPath;
    request.sessionId = wish.session;
    return request;
}
template <class Manager>
qint64 move(const Wish& wish) {
    return seenThrough<Manager>(wish, wish.from.space, [&](QString& task) {
        return Manager::instance()->h5MoveContentsAsync(moving(wish), task);
    });
}
template <class Manager>
qint64 moveNow(const Wish& wish) {
    return asTold([&] { return Manager::instance()->h5MoveContent(moving(wish)); });
}
H5DeleteContentsParam deleting(const Wish& wish) {
    auto request = inItsPlace<H5DeleteContentsParam>(wish);
    request.h5CatalogType = wish.from.kind;
    wish.nameIn(request);
    return request;
}
template <class Manager>
qint64 trash(const Wish& wish) {
    return seenThrough<Manager>(wish, wish.from.space, [&](QString& task) {
        return Manager::instance()->h5DeleteContentsAsync(deleting(wish), task);
    });
}
template <class Manager>
qint64 trashNow(const Wish& wish) {
    return asTold([&] { return Manager::instance()->h5DeleteContent(deleting(wish)); });
}
qint64 restore(const Wish& wish) {
    auto request = inItsPlace<H5RestoreContentsParam>(wish);
    (wish.areFolders ? request.directoryIds : request.fileIds) = wish.ids;
    return seenThrough<CloudDiskManager>(wish, wish.from.space, [&](QString& task) {
        return CloudDiskManager::instance()->h5RestoreContentsAsync(request, task);
    });
}

template <class Manager>
QVector<Row> rowsOf(const std::string& name) {
    return {
        {name + "own", PersonalSpace, PersonalSpace, Copy, transfer<Manager>},
        {name + "to family", PersonalSpace, FamilySpace, Copy, transfer<Manager>},
        {name + "from family", FamilySpace, PersonalSpace, Copy, transfer<Manager>},
        {name + "from group", GroupSpace, PersonalSpace, Copy, transfer<Manager>},
        {name + "family", FamilySpace, FamilySpace, Copy, transfer<Manager>},
        {name + "group", GroupSpace, GroupSpace, Copy, transfer<Manager>},
        {name + "to another family", FamilySpace, OtherFamily, Copy, transfer<Manager>},
        {name + "to another group", GroupSpace, OtherGroup, Copy, transfer<Manager>},
        {name + "family to group", FamilySpace, GroupSpace, Nothing, transfer<Manager>},
        {name + "to the top of a family's albums", PersonalSpace, FamilyAlbumSpace, Nothing, transfer<Manager>},
        {name + "into the safe box", PersonalSpace, SafeBoxSpace, Nothing, transfer<Manager>},
        {name + "family to safe box", FamilySpace, SafeBoxSpace, Nothing, transfer<Manager>},
        {name + "group to safe box", GroupSpace, SafeBoxSpace, Nothing, transfer<Manager>},
        {name + "to family, now", PersonalSpace, FamilySpace, Copy, copyNow<Manager>},
        {name + "to group, now", PersonalSpace, GroupSpace, Copy, copyNow<Manager>},
        {name + "from family, now", FamilySpace, PersonalSpace, Copy, copyNow<Manager>},
        {name + "from group, now", GroupSpace, PersonalSpace, Copy, copyNow<Manager>},
        {name + "family, now", FamilySpace, FamilySpace, Copy, copyNow<Manager>},
        {name + "to another family, now", FamilySpace, OtherFamily, Copy, copyNow<Manager>},
        {name + "to album, now", PersonalSpace, FamilyAlbumSpace, Copy, copyNow<Manager>},
        {name + "from album, now", FamilyAlbumSpace, PersonalSpace, Copy, copyNow<Manager>},
        {name + "albums, now", FamilyAlbumSpace, FamilyAlbumSpace, Copy, copyNow<Manager>, false},
        {name + "from album", FamilyAlbumSpace, PersonalSpace, Copy, transfer<Manager>},
        {name + "own", PersonalSpace, PersonalSpace, Move, move<Manager>},
        {name + "from family", FamilySpace, PersonalSpace, Move, move<Manager>},
        {name + "from group", GroupSpace, PersonalSpace, Move, move<Manager>},
        {name + "albums", FamilyAlbumSpace, FamilyAlbumSpace, Move, move<Manager>},
        {name + "family", FamilySpace, FamilySpace, Move, move<Manager>},
        {name + "group", GroupSpace, GroupSpace, Move, move<Manager>},
        {name + "group, now", GroupSpace, GroupSpace, Move, moveNow<Manager>},
        {name + "move into the safe box", PersonalSpace, SafeBoxSpace, Nothing, move<Manager>},
        {name + "move to the family's top", PersonalSpace, FamilySpace, Nothing, move<Manager>},
        {name + "move family to group", FamilySpace, GroupSpace, Nothing, move<Manager>},
        {name + "move group to family", GroupSpace, FamilySpace, Nothing, move<Manager>},
        {name + "own", PersonalSpace, PersonalSpace, Trash, trash<Manager>},
        {name + "family", FamilySpace, FamilySpace, Trash, trash<Manager>},
        {name + "group", GroupSpace, GroupSpace, Trash, trash<Manager>},
        {name + "family, now", FamilySpace, FamilySpace, Trash, trashNow<Manager>},
        {name + "group, now", GroupSpace, GroupSpace, Trash, trashNow<Manager>},
        {name + "album", FamilyAlbumSpace, FamilyAlbumSpace, Trash, trash<Manager>},
        {name + "album, now", FamilyAlbumSpace, FamilyAlbumSpace, Trash, trashNow<Manager>},
        {name + "music, now", FamilyMusic, FamilyMusic, Trash, trashNow<Manager>, false},
    };
}

batchTrashData batch(const Wish& wish, bool isMove = false) {
    QJsonObject body{{"fileIds", QJsonArray::fromStringList(wish.ids)}};
    if (isMove) body["toParentFileId"] = wish.to.folderId;
    const int space = wish.session.isEmpty() ? PersonalSpace : SafeBoxSpace;
    const QJsonObject options{{"businessType", space}, {"sessionId", wish.session}};
    return {wish.account, QJsonDocument(body).toJson(), QJsonDocument(options).toJson(), wish.session, space};
}
template <qint64 (PdsDisk::*Work)(const batchTrashData&, QString&)>
qint64 onDisk(const Wish& wish) {
    QString task;
    const qint64 code = (CloudDiskPDSManager::instance()->*Work)(batch(wish), task);
    return pdsEndOf(code, task, wish);
}
qint64 pdsMove(const Wish& wish) {
    H5MoveContentsParam request = moving(wish);
    if (request.dstDirId == Top) request.dstDirId = "/";
    QString task;
    const qint64 code = CloudDiskPDSManager::instance()->h5MoveContentsAsync(request, task);
    return pdsEndOf(code, task, wish);
}
qint64 pdsCopy(const Wish& wish) {
    const auto pdsSpace = [](int space) { return space + PersonalPds; };
    H5TransferContentsPDSParam request;
    request.userId = wish.account;
    request.srcBusinessType = pdsSpace(wish.from.space);
    request.dstBusinessType = pdsSpace(wish.to.space);
    request.toParentFileId = wish.to.folderId == Top ? QString("/") : wish.to.folderId;
    request.fileIds = wish.ids;
    QString task;
    const qint64 code = CloudDiskPDSManager::instance()->h5TransferContentsAsync(request, task);
    return pdsEndOf(code, task, wish);
}
template <qint64 (CloudMountPDSManager::*Work)(const batchTrashData&, QString&)>
qint64 mounted(const Wish& wish) {
    QString task;
    const qint64 code = (CloudMountPDSManager::instance()->*Work)(batch(wish), task);
    return mountEndOf(code, task, wish);
}
qint64 mountedMove(const Wish& wish) {
    QString task;
    OutAsyncTaskPDSParam answer;
    const qint64 code = CloudMountPDSManager::instance()->h5MountMoveContentsAsync(batch(wish, true), task, answer);
    return mountEndOf(code, task, wish);
}

qint64 mountedCopy(const Wish& wish) {
    H5TransferContentsPDSParam request;
    request.userId = wish.account;
    request.srcBusinessType = request.dstBusinessType = MountedPds;
    request.toParentFileId = wish.to.folderId;
    request.fileIds = wish.ids;
    QString task;
    const qint64 code = CloudMountPDSManager::instance()->h5TransferContentsAsync(request, task);
    return mountEndOf(code, task, wish);
}

class ChangesTest : public ServiceTest {
protected:
    ChangesTest() {
        service.addAccount(Neighbour, Cloud::Password);
        service.drive(Neighbour).put("theirs", "theirs");
        service.family("Home"), service.group("Hikers"), service.mounted();
        box = service.openSafeBox();
    }

    Drive drive(int space) {
        switch (space) {
            case FamilySpace: return service.family("Home");
            case OtherFamily: return service.family("Cousins");
            case FamilyAlbumSpace: return service.familyPart("Home", "albums");
            case FamilyMusic: return service.familyPart("Home", "music");
            case GroupSpace: return service.group("Hikers");
            case OtherGroup: return service.group("Singers");
            case SafeBoxSpace: return service.safeBox();
            case MountedPds: return service.mounted();
            default: return service.drive();
        }
    }
    Place place(int space, const QString& folder) {
        const QString id = drive(space).id(folder);
        const auto family = [&](const char* name) -> Place {
            return {FamilySpace, service.familyId(name), id, "00019700101000000202/00019700101000000212/" + id};
        };
        const auto group = [&](const char* name) -> Place {
            const QString group = service.groupId(name);
            return {GroupSpace, group, id, "00019700101000000001/00019700101000000216/" + group + '/' + id};
        };
        switch (space) {
            case FamilySpace: return family("Home");
            case OtherFamily: return family("Cousins");
            case FamilyAlbumSpace:
                return {space, service.familyId("Home"), id, "00019700101000000001/00019700101000000085/" + id, 112};
            case FamilyMusic:
                return {FamilySpace, service.familyId("Home"), id, "00019700101000000202/00019700101000000214/" + id,
                        1};
            case GroupSpace: return group("Hikers");
            case OtherGroup: return group("Singers");
            default: return {space, {}, id, "00019700101000000001/" + id};
        }
    }
    std::map<int, FileTree> trees() {
        std::map<int, FileTree> trees;
        for (const int space : Spaces) trees[space] = drive(space).tree();
        trees[-1] = service.drive(Neighbour).tree();
        return trees;
    }

    static constexpr int Spaces[] = {PersonalSpace, GroupSpace,  FamilySpace,      SafeBoxSpace, MountedPds,
                                     OtherGroup,    OtherFamily, FamilyAlbumSpace, FamilyMusic};
    QString box;
};

TEST_F(ChangesTest, TheCodeSaysWhatBecameOfTheFiles) {
    QVector<Row> rows = rowsOf<CloudDiskManager>("disk: ") + rowsOf<CloudManager>("tree: ");
    rows += QVector<Row>{
        {"disk: to group", PersonalSpace, GroupSpace, Copy, transfer<CloudDiskManager>},
        {"disk: own", PersonalSpace, PersonalSpace, Restore, restore},
        {"disk: family", FamilySpace, FamilySpace, Restore, restore},
        {"disk: group", GroupSpace, GroupSpace, Restore, restore},
        {"disk: album", FamilyAlbumSpace, FamilyAlbumSpace, Restore, restore},
        {"disk: music, now", FamilyMusic, FamilyMusic, Copy, copyNow<CloudDiskManager>, false},
        {"disk: to album", PersonalSpace, FamilyAlbumSpace, Copy, transfer<CloudDiskManager>},
        {"pds", PersonalSpace, PersonalSpace, Trash, onDisk<&PdsDisk::h5DeleteContentsAsync>},
        {"pds: safe box", SafeBoxSpace, SafeBoxSpace, Trash, onDisk<&PdsDisk::h5DeleteContentsAsync>},
        {"pds", PersonalSpace, PersonalSpace, Restore, onDisk<&PdsDisk::h5RestoreContentsAsync>},
        {"pds", PersonalSpace, PersonalSpace, Delete, onDisk<&PdsDisk::h5BatchDelete>},
        {"pds", PersonalSpace, PersonalSpace, Move, pdsMove},
        {"pds: safe box", SafeBoxSpace, SafeBoxSpace, Move, pdsMove},
        {"pds", PersonalSpace, PersonalSpace, Copy, pdsCopy},
        {"pds: to family", PersonalSpace, FamilySpace, Copy, pdsCopy},
        {"pds: to group", PersonalSpace, GroupSpace, Copy, pdsCopy},
        {"pds: from family", FamilySpace, PersonalSpace, Copy, pdsCopy},
        {"pds: from group", GroupSpace, PersonalSpace, Copy, pdsCopy},
        {"pds: into the safe box", PersonalSpace, SafeBoxSpace, Nothing, pdsCopy},
        {"pds: to the family's top", PersonalSpace, FamilySpace, Nothing, pdsCopy},
        {"pds: move into the safe box", PersonalSpace, SafeBoxSpace, Nothing, pdsMove},
        {"pds: move to the family's top", PersonalSpace, FamilySpace, Nothing, pdsMove},
        {"pds: delete in the safe box", SafeBoxSpace, SafeBoxSpace, Delete, onDisk<&PdsDisk::h5BatchDelete>},
        {"tree: to the group's top", PersonalSpace, GroupSpace, Nothing, transfer<CloudManager>},
        {"mount", MountedPds, MountedPds, Trash, mounted<&CloudMountPDSManager::h5MountBatchTrash>},
        {"mount", MountedPds, MountedPds, Restore, mounted<&CloudMountPDSManager::h5MountBatchRestore>},
        {"mount", MountedPds, MountedPds, Delete, mounted<&CloudMountPDSManager::h5MountBatchDelete>},
        {"mount", MountedPds, MountedPds, Move, mountedMove},
        {"mount", MountedPds, MountedPds, Copy, mountedCopy},
    };
    enum Case { Good, OneIsRefused, AnswerIsLost, AllIsRefused, NamesNothing, Theirs, NoAccount, NoTarget, Cases };
    for (const Row& row : qAsConst(rows)) {
        // Runs all cases with files, then the first two with folders.
        for (int test = 0; test <= Cases + OneIsRefused; ++test) {
            const int kind = test % Cases;
            const bool areFolders = test >= Cases;
            SCOPED_TRACE(row.name + ", change " + std::to_string(row.change) + ", case " + std::to_string(kind) +
                         (areFolders ? ", folders" : ""));
            Drive from = drive(row.from), to = drive(row.to);
            for (const int space : Spaces)
                for (const char* folder : {"a", "b", "from", "to"}) drive(space).remove(folder);
            for (const char* path : {"from/a", "from/b"}) from.put(areFolders ? QString(path) + "/in" : path, path);
            to.makeFolder("to");
            Wish wish{Cloud::Account,      {from.id("from/a"), from.id("from/b")},     place(row.from, "from"),
                      place(row.to, "to"), row.from == SafeBoxSpace ? box : QString(), areFolders};
            if (row.change == Nothing) wish.to.folderId = wish.to.folderPath = Top;

            const bool isOffered = row.change != Nothing && (row.takesFolders || !areFolders);
            const int changed = !isOffered || kind > AnswerIsLost ? 0 : kind == OneIsRefused ? 1 : 2;
            auto wanted = trees();
            for (int i = 0; i < 2; ++i) {
                const std::string old = i == 0 ? "from/a" : "from/b", made = i == 0 ? "to/a" : "to/b";
                for (const auto& [path, content] : FileTree(wanted[row.from])) {
                    if (path.compare(0, old.size(), old) != 0) continue;
                    const bool isDone = i < changed;
                    if (isDone && (row.change == Move || row.change == Copy))
                        wanted[row.to][made + path.substr(old.size())] = content;
                    const bool hasGone = row.change == Restore ? !isDone : isDone && row.change != Copy;
                    if (hasGone) wanted[row.from].erase(path);
                }
                if (row.change == Restore) from.trash(QString::fromStdString(old));
            }
            switch (kind) {
                case AnswerIsLost: service.loseAnswer({"/"}); break;
                case OneIsRefused: wish.ids[1] = Unknown; break;
                case AllIsRefused: service.refuse("1234", {"/", {}, 1, Requests::Always}); break;
                case NamesNothing: wish.ids = QStringList{QString()}; break;
                case Theirs: wish.ids = QStringList{service.drive(Neighbour).id("theirs")}; break;
                case NoAccount: wish.account = Nobody; break;
                case NoTarget:
                    if (row.change != Move && row.change != Copy) continue;
                    wish.to.folderId = Unknown;
                    wish.to.folderPath = wish.to.folderPath.section('/', 0, -2) + '/' + Unknown;
            }
            service.forgetRequests();
            const qint64 code = row.ask(wish);
            service.clearFaults();
            EXPECT_TRUE(kind != NamesNothing || service.requests("BatchOprTask") == 0) << "who knows what it'd do";
            EXPECT_EQ(code == 0, changed == 2 && kind != AnswerIsLost) << code;
            EXPECT_EQ(trees(), wanted);
        }
    }
}

// The service copies photos from album to album, but leaves out whole albums.
TEST_F(ChangesTest, WhatACopyLeavesOutIsNoSuccess) {
    Drive albums = drive(FamilyAlbumSpace);
    albums.put("from/a", "a"), albums.put("from/more/b", "b"), albums.makeFolder("to");
    const Place from = place(FamilyAlbumSpace, "from"), to = place(FamilyAlbumSpace, "to");
    H5TransferContentsParam request;
    request.account = Cloud::Account;
    request.srcBusinessType = request.dstBusinessType = FamilyAlbumSpace;
    request.cloudID = request.destCloudID = from.cloudId;
    request.fileIds = QStringList{albums.id("from/a")};
    request.toDirectoryPath = to.folderPath;
    EXPECT_EQ(CloudDiskManager::instance()->h5CopyContents(request), 0);
    request.directoryIds = QStringList{albums.id("from/more")};
    EXPECT_NE(CloudDiskManager::instance()->h5CopyContents(request), 0);
    EXPECT_FALSE(albums.has("to/more"));
}

TEST_F(ChangesTest, OnlyWhatARequestNamesGetsTheNewName) {
    struct Way {
        const char* name;
        qint64 (*ask)(H5RenameParam&);
    } const ways[] = {
        {"disk",
         [](H5RenameParam& request) {
             QString problem;
             return CloudDiskManager::instance()->h5RenameContent(request, problem);
         }},
        {"tree", [](H5RenameParam& request) { return CloudManager::instance()->h5RenameContent(request); }}};
    for (const Way& way : ways)
        for (const int space : {FamilySpace, GroupSpace, PersonalSpace})
            for (const bool isFolder : {false, true}) {
                SCOPED_TRACE(std::string(way.name) + ", space " + std::to_string(space) + (isFolder ? ", folder" : ""));
                Drive there = drive(space);
                there.remove("from");
                for (const char* path : {"from/a", "from/b"}) there.put(isFolder ? QString(path) + "/in" : path, path);
                const auto ask = [&](const QString& account, const QString& id, const QString& name) {
                    const Place folder = place(space, "from");
                    H5RenameParam request{account, space, folder.cloudId, id, name, 0, isFolder, folder.folderPath};
                    return way.ask(request);
                };
                const QString id = there.id("from/a");
                const auto before = trees();
                EXPECT_NE(ask(Cloud::Account, id, "b"), 0) << "another has it";
                EXPECT_NE(ask(Cloud::Account, id, ""), 0);
                EXPECT_NE(ask(Cloud::Account, "", "c"), 0);
                EXPECT_NE(ask(Cloud::Account, Unknown, "c"), 0);
                EXPECT_NE(ask(Cloud::Account, service.drive(Neighbour).id("theirs"), "c"), 0);
                EXPECT_NE(ask(Nobody, id, "c"), 0);
                EXPECT_EQ(trees(), before);
                // This request doesn't rename files of the personal disk: pages use another one for them.
                const bool isOffered = space != PersonalSpace;
                EXPECT_EQ(ask(Cloud::Account, id, "c") == 0, isOffered);
                EXPECT_EQ(there.id("from/c") == id, isOffered);
            }
}

TEST_F(ChangesTest, AnEarlierVersionComesBackWhereItWas) {
    const auto onDisk = [](const CloudContentReqBase& file) -> PdsDisk& {
        if (file.businessType == MountedPds) return *CloudMountPDSManager::instance();
        return *CloudDiskPDSManager::instance();
    };
    const auto pdsRevision = [&](const CloudContentReqBase& file) {
        QString answer;
        EXPECT_EQ(onDisk(file).h5GetFileVerInfo(file, answer), 0);
        return QJsonDocument::fromJson(answer.toUtf8())["data"]["items"].toArray().last()["revisionId"].toString();
    };
    const auto pdsRestore = [&](const CloudContentReqBase& file) { return onDisk(file).h5MgtFileVer(file); };
    const auto firstRevision = [](const CloudContentReqBase&) { return QString("1"); };
    struct Way {
        std::string name;
        int space;
        std::function<QString(const CloudContentReqBase&)> first;
        std::function<qint64(const CloudContentReqBase&)> ask;
    } const ways[] = {
        {"pds", PersonalSpace, pdsRevision, pdsRestore},
        {"pds: safe box", SafeBoxSpace, pdsRevision, pdsRestore},
        {"mount", MountedPds, pdsRevision, pdsRestore},
        {"disk", PersonalSpace, firstRevision,
         [](const auto& file) { return CloudDiskManager::instance()->h5MgtFileVer(file, file.revisionID); }},
        {"tree", PersonalSpace, firstRevision,
         [](const auto& file) { return CloudManager::instance()->h5MgtFileVer(file, file.revisionID); }},
    };
    service.drive(Neighbour).put("theirs", "edited");
    for (const Way& way : ways) {
        SCOPED_TRACE(way.name);
        Drive there = drive(way.space);
        there.remove("a");
        for (const char* bytes : {"first", "second"}) there.put("a", bytes);
        CloudContentReqBase file;
        file.account = Cloud::Account;
        file.businessType = way.space;
        if (way.space == SafeBoxSpace) file.sessionId = box;
        file.contentID = there.id("a");
        const QString first = way.first(file);
        const auto before = trees();
        const auto ask = [&](const QString& account, const QString& id, const QString& revision) {
            CloudContentReqBase request = file;
            request.account = account;
            request.contentID = id;
            request.revisionID = revision;
            return way.ask(request);
        };
        EXPECT_NE(ask(Cloud::Account, file.contentID, ""), 0);
        EXPECT_NE(ask(Cloud::Account, file.contentID, "77"), 0);
        EXPECT_NE(ask(Cloud::Account, "", first), 0);
        EXPECT_NE(ask(Cloud::Account, service.drive(Neighbour).id("theirs"), first), 0);
        EXPECT_NE(ask(Nobody, file.contentID, first), 0);
        EXPECT_EQ(trees(), before);
        EXPECT_EQ(ask(Cloud::Account, file.contentID, first), 0);
        EXPECT_EQ(there.read("a"), "first");
    }
}

TEST_F(ChangesTest, OnlyTheRecycleBinOfTheChosenSpaceIsEmptied) {
    struct Way {
        int space;
        qint64 (*clear)(const Wish&);
        qint64 (*restore)(const Wish&);
    } const ways[] = {{PersonalSpace, onDisk<&PdsDisk::h5RecyclebinClear>, onDisk<&PdsDisk::h5RestoreContentsAsync>},
                      {MountedPds, mounted<&CloudMountPDSManager::h5MountRecyclebinClear>,
                       mounted<&CloudMountPDSManager::h5MountBatchRestore>}};
    for (const Way& way : ways) {
        SCOPED_TRACE(way.space);
        QMap<int, Wish> files;
        for (const int space : {PersonalSpace, MountedPds}) {
            drive(space).put("a", "a");
            files[space] = {Cloud::Account, {drive(space).id("a")}, {}, {}, {}, false};
            drive(space).trash("a");
        }
        Wish nobody = files[way.space];
        nobody.account = Nobody;
        EXPECT_NE(way.clear(nobody), 0);
        service.refuse("1234", {"/recyclebin/clear"});
        EXPECT_NE(way.clear(files[way.space]), 0);
        EXPECT_EQ(way.restore(files[way.space]), 0) << "still there";
        drive(way.space).trash("a");
        EXPECT_EQ(way.clear(files[way.space]), 0);
        for (const Way& other : ways)
            EXPECT_EQ(other.restore(files[other.space]) == 0, other.space != way.space) << other.space;
        for (const int space : {PersonalSpace, MountedPds}) drive(space).remove("a");
    }
}

}  // namespace
