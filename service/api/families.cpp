// Requests for families: their members, folders, photo albums and music, and copies between families and personal
// disks.
#include "service/api/endpoints.h"
#include "service/api/shared.h"

namespace cloudservice {
namespace {

// A family has three separate file trees, called parts. A request names a part by its catalogType or operationType.
struct Part {
    // The two kinds of numbers don't overlap, so partOf() can take either without being told which
    // it is.
    int catalogType, operationType;
    // Goes to spaces.shared() together with the family's id, and so keeps the three trees of a
    // family apart.
    const char* name;
    // Goes to folderAt() and pathOf(), which turn the paths of requests into folder ids and back.
    const char* fixedCatalog;
};
constexpr Part Folders{3, 1002, "", "00019700101000000202/00019700101000000212"};
constexpr Part Music{2, 1001, "music", "00019700101000000202/00019700101000000214"};
constexpr Part Albums{1, 1000, "albums", "00019700101000000001/00019700101000000085"};
// These are copies, so a Part from partOf() has another address than Folders, Music or Albums.
// Compare parts by their numbers, not by address. The array lives as long as the program, so
// references to its elements stay valid.
constexpr Part AllParts[] = {Folders, Music, Albums};

// Finds a part by either of its numbers: 2 and 1001 both give Music. A number that belongs to no
// part is refused, so callers needn't check it.
const Part& partOf(int number) {
    for (const Part& part : AllParts)
        if (part.catalogType == number || part.operationType == number) return part;
    throw Refusal{Problem::BadRequest, "a family has no part " + QString::number(number)};
}

void requireFamilyCall(const JsonCall& call) {
    refuseIf(call.request.site != "family", "families are asked for at their own address");
}

// A part of a family. place() has checked that the account has the necessary role there.
struct Place {
    // The family as it was when place() looked it up, with its members.
    Community family;
    const Part& part;
    // Refers to the backend's space and not to something that Place owns. Callers may therefore
    // keep the reference after a temporary Place is gone, as createAlbum() does.
    Space& space;

    QString folder(const QString& path) const { return folderAt(space, path, part.fixedCatalog); }
};

// The braces evaluate from left to right, so get() checks the account's role before shared() is
// asked for the family's space. Keep this order if the return value is ever built in another way.
Place place(const JsonCall& call, const QString& familyId, const Part& part, Member::Role role) {
    return {call.backend.spaces.communities.get(familyId, call.account.name, role), part,
            call.backend.spaces.shared(familyId, part.name)};
}
// For requests that name the family in cloudID. Copies have other members for that and use the
// overload above.
Place place(const JsonCall& call, const Part& part, Member::Role role) {
    return place(call, call.text("cloudID"), part, role);
}
// For requests that name their part by cloudType and catalogType. The only cloudType accepted is
// 1, the one that families() reports for each family.
Place listedPlace(const JsonCall& call, Member::Role role) {
    refuseIf(call.number("cloudType") != 1, "cloudType must be 1");
    return place(call, partOf(int(call.number("catalogType"))), role);
}

// For requests that span families or don't say which one they mean. Communities of another kind
// are left out.
QVector<Community> familiesOf(const JsonCall& call) {
    return call.backend.spaces.communities.of(call.account.name, Community::Kind::Family);
}

// ---- families and members

QJsonValue families(JsonCall& call) {
    QJsonArray list;
    for (const Community& family : familiesOf(call)) {
        // The filter is optional. A cloudID that isn't among the account's families gives an empty
        // list, not a refusal.
        if (call.body.contains("cloudID") && family.id != call.text("cloudID")) continue;
        // Relies on the owner being the first member, and on the list not being empty.
        const Member& owner = family.members.first();
        // Both times are the family's creation, so a change to a family doesn't show in
        // lastUpdateTime.
        list += QJsonObject{{"cloudID", family.id},
                            {"cloudName", family.name},
                            {"nickname", owner.nickname},
                            {"cloudType", 1},
                            {"createTime", family.created.toString(CompactTime)},
                            {"lastUpdateTime", family.created.toString(CompactTime)},
                            {"commonAccountInfo", QJsonObject{{"account", owner.account}, {"accountType", "1"}}},
                            {"extInfo", QJsonObject{{"upgradeResult", 1}}}};
    }
    return QJsonObject{{"totalCount", list.size()}, {"familyCloudList", list}};
}

// Lists the members of one family. The createTime of each member is the family's, not the time at
// which the member joined.
QJsonValue members(JsonCall& call) {
    const Community family = call.backend.spaces.communities.get(call.text("cloudID"), call.account.name);
    refuseIf(call.number("returnType") != 2, "returnType must be 2");
    QJsonArray list;
    for (const Member& member : family.members)
        list += QJsonObject{{"nickname", member.nickname},
                            {"relation", int(member.role)},
                            {"isDefaultHeadPicture", true},
                            {"createTime", family.created.toString(CompactTime)},
                            {"commonAccountInfo", QJsonObject{{"account", member.account}, {"accountType", "1"}}}};
    // The count is a string here, whereas families() and feed() send a number.
    return QJsonObject{{"totalCount", QString::number(list.size())}, {"cloudMemberList", list}};
}

// Returns what happened in all families of the account. The request doesn't name a family.
QJsonValue feed(JsonCall& call) {
    // The entries are grouped by family and not merged by time. If an activity's account isn't a
    // member of the family, its nickName is empty.
    QJsonArray list;
    for (const Community& family : familiesOf(call))
        for (const Activity& activity : call.backend.spaces.communities.feed(family.id))
            list += QJsonObject{
                {"dynamicID", activity.id},
                {"dynamicType", activity.type},
                {"msgTitle", activity.title},
                {"nickName", family.member(activity.account) ? family.member(activity.account)->nickname : ""},
                {"cloudID", family.id},
                {"createTime", activity.time.toString(CompactTime)},
                {"commonAccountInfo", QJsonObject{{"accountName", activity.account}, {"accountType", "1"}}}};
    return QJsonObject{{"totalCount", list.size()}, {"DynamicInfo", list}};
}

QJsonValue detail(JsonCall& call) {
    // This request spells the member cloudId, not cloudID as the others do, so place() with its
    // fixed name can't be used here.
    const Community family = call.backend.spaces.communities.get(call.text("cloudId"), call.account.name);
    const QJsonObject facts{{"cloudName", family.name}, {"belongsPlatform", family.platform}, {"hashName", "sha256"}};
    return QJsonObject{{"data", QJsonObject{{"groupDetail", facts}}}};
}

// Tells how much space all families of the account use together. The total is the size of the account's own disk. Sizes
// are in MiB.
QJsonValue diskSize(JsonCall& call) {
    // Only the first entry counts. The first() of an empty array is an undefined value without an
    // account, so it ends in the refusal below. The accountType must be a number here, although
    // the answers send it as a string.
    const QJsonObject asked = call.list("commonAccountInfoList").first().toObject();
    refuseIf(asked["account"] != call.account.name || asked["accountType"] != 1,
             "commonAccountInfoList must name the login's account");
    qint64 used = 0;
    for (const Community& family : familiesOf(call))
        for (const Part& part : AllParts) used += call.backend.spaces.shared(family.id, part.name).used();
    // The bytes are added up first and rounded up once. Two parts of 524288 bytes each give 1 MiB;
    // rounding each part by itself would give 2.
    return QJsonObject{{"serviceDiskInfo", QJsonObject{{"usedSize", (used + (1 << 20) - 1) >> 20},
                                                       {"totalSize", call.account.details.diskSizeMib}}}};
}

// ---- listings

QJsonObject describeFolder(const Node& folder) {
    return {{"catalogID", folder.id},
            {"catalogName", folder.name},
            {"createTime", folder.created.toString(CompactTime)},
            {"lastUpdateTime", folder.updated.toString(CompactTime)}};
}

// Describes a file for contents() and albumContents(). It dereferences file.content, so it needs a
// node that has content. The parent may be a whole path or a single id, since lastId() reduces it
// to the last id.
QJsonObject describeFile(const JsonCall& call, const Node& file, const QString& parent) {
    return {{"contentID", file.id},
            {"contentName", file.name},
            {"contentSize", file.size()},
            {"digest", QString(file.content->digest(Digest::Md5))},
            {"thumbnailURL", call.backend.thumbnail(file, call.request.secure)},
            {"createTime", file.created.toString(CompactTime)},
            {"parentCatalogID", lastId(parent)},
            {"lastUpdateTime", file.updated.toString(CompactTime)}};
}

// Goes through the nodes twice, so the order within the folders and within the files stays as it
// was: a.txt, B, c.txt, D becomes B, D, a.txt, c.txt if B and D are folders.
QVector<Node> foldersFirst(const QVector<Node>& nodes) {
    QVector<Node> sorted;
    for (const bool folders : {true, false})
        for (const Node& node : nodes)
            if (node.isFolder == folders) sorted += node;
    return sorted;
}

QJsonValue contents(JsonCall& call) {
    const Place here = listedPlace(call, Member::Reader);
    const QString folder = here.folder(call.body["path"].toString());
    // The path in the answer is worked out from the folder that was found, not copied from the
    // request.
    const QString path = pathOf(here.space, folder, here.part.fixedCatalog);
    // Sorted before the page is cut out, so that the folders fill the first pages. Sorting each
    // page by itself would mix folders and files across pages.
    const QVector<Node> all = foldersFirst(here.space.children(folder));
    QJsonArray folders, files;
    for (const Node& node : pageOf(all, call.body["pageInfo"].toObject())) {
        if (node.isFolder)
            folders += describeFolder(node);
        else
            files += describeFile(call, node, path);
    }
    // totalCount counts the whole folder, while the two lists together hold just the page.
    return QJsonObject{
        {"totalCount", all.size()}, {"path", path}, {"cloudCatalogList", folders}, {"cloudContentList", files}};
}

// Albums are the entries at the root of the Albums tree. contentNum counts everything in an album,
// so it can be higher than the nodeCount of albumContents(), which filters by suffix.
QJsonValue albums(JsonCall& call) {
    const Place here = place(call, Albums, Member::Reader);
    const QVector<Node> all = here.space.children(Space::Root);
    QJsonArray list;
    for (const Node& album : pageOf(all, call.body["pageInfo"].toObject()))
        list += QJsonObject{{"photoID", album.id},
                            {"photoName", album.name},
                            {"createTime", album.created.toString(CompactTime)},
                            {"lastUpdateTime", album.updated.toString(CompactTime)},
                            {"contentNum", here.space.children(album.id).size()}};
    return QJsonObject{{"totalCount", all.size()}, {"cloudPhotoList", list}};
}

// Lists the photos of an album. The request only has the album's id, so it is looked for in all families of the
// account.
QJsonValue albumContents(JsonCall& call) {
    const QString album = call.text("catalogID");
    const int first = int(call.number("startNumber")), last = int(call.number("endNumber"));
    // Both numbers are included in the range, so equal numbers ask for one photo.
    refuseIf(first < 1 || last < first, "startNumber counts from 1");
    // Photos are compared by their extension in upper case, so the request must send upper case
    // too: JPG|PNG finds a.jpg, while jpg finds nothing.
    const QStringList suffixes = call.text("contentSuffix").split('|');
    for (const Community& family : familiesOf(call)) {
        Space& space = call.backend.spaces.shared(family.id, Albums.name);
        // The first family that has the id answers the request; the families after it aren't
        // searched.
        if (!space.find(album)) continue;
        QJsonArray list;
        for (const Node& photo : space.children(album)) {
            // Filtered before the page is cut out, so startNumber and endNumber count matching
            // photos only.
            if (!suffixes.contains(photo.extension().toUpper())) continue;
            QJsonObject entry = describeFile(call, photo, album);
            // This answer spells two members differently from the other listings. take() removes
            // the old name, so that each value is sent once.
            entry["parentCatalogId"] = entry.take("parentCatalogID");
            entry["updateTime"] = entry.take("lastUpdateTime");
            list += entry;
        }
        QJsonArray page;
        // With five photos, 4 to 10 reads the indexes 3 and 4. A start behind the end gives an
        // empty page, but nodeCount still tells 5.
        for (int at = first - 1; at < qMin(last, list.size()); ++at) page += list[at];
        return QJsonObject{{"getDiskResult", QJsonObject{{"nodeCount", list.size()}, {"contentList", page}}}};
    }
    throw Refusal{Problem::NotFound, "there is no album " + album};
}

// Lists the folders at the root of a part, without paging. Files at the root are left out.
QJsonValue fixedCatalogs(JsonCall& call) {
    const Place here = place(call, partOf(int(call.number("catalogType"))), Member::Reader);
    QJsonArray list;
    for (const Node& node : here.space.children(Space::Root))
        if (node.isFolder) list += describeFolder(node);
    return QJsonObject{{"catalogInfoList", list}};
}

// ---- transfers

QJsonValue uploadAddress(JsonCall& call) {
    // Asking for an upload already needs the role of a writer, because the announced file will be
    // added to the family.
    const Place here = listedPlace(call, Member::Writer);
    const QJsonArray files = call.list("uploadContentList");
    const QJsonObject file = files.first().toObject();
    refuseIf(files.size() != 1 || !isCompactTime(file["localSaveTime"]),
             "uploadContentList needs one file with its localSaveTime");
    Upload upload;
    // The pointer stays valid after this function, because the space belongs to the backend and
    // not to the local Place.
    upload.space = &here.space;
    upload.community = here.family.id;
    upload.parentId = here.folder(call.body["path"].toString());
    // The family's place is all that is set here; the file's own facts are passed on in its JSON
    // object.
    return announceUpload(call, upload, file);
}

QJsonValue download(JsonCall& call) {
    return downloadAddress(call, listedPlace(call, Member::Reader).space.get(call.text("contentID")));
}

// ---- changes

QJsonValue createFolder(JsonCall& call) {
    const Place here = place(call, partOf(int(call.number("catalogType"))), Member::Writer);
    const QString parent = here.folder(call.body["path"].toString());
    // If the name is taken, addFolder() returns the node that has it and sets existed, so the
    // decision is made here.
    const Added added = here.space.addFolder(parent, call.text("docLibName"), Conflict::Refuse);
    constexpr int TakeWhatIsThere = 2;
    // With manualRename 2 a folder that is already there is returned as if it were new. A file
    // with that name is refused in any case, since it can't stand in for a folder.
    const bool isTaken = added.existed && (!added.node.isFolder || call.number("manualRename") != TakeWhatIsThere);
    if (isTaken) throw Refusal{Problem::NameTaken, "the folder has a " + added.node.name};
    return QJsonObject{{"catalogInfo", describeFolder(added.node)}};
}

QJsonValue createAlbum(JsonCall& call) {
    Space& space = place(call, Albums, Member::Writer).space;
    const Added added = space.addFolder(Space::Root, call.text("photoName"), Conflict::Refuse);
    // Unlike createFolder(), this has no option to take over an album that is already there.
    if (added.existed) throw Refusal{Problem::NameTaken, "there is an album " + added.node.name};
    return QJsonObject{{"photoID", added.node.id}};
}

// Returns a handler that renames a file or folder. `id` and `name` are the body's members with its id and its new name.
Api::JsonHandler rename(const Part& part, const char* id, const char* name) {
    // Captures by value: the handler runs long after this function has returned and holds its own
    // copy of the Part. For id and name only the pointers are copied, so pass string literals.
    return [=](JsonCall& call) -> QJsonValue {
        Space& space = place(call, part, Member::Writer).space;
        const QString node = lastId(call.text(id));
        space.rename(node, call.text(name));
        // The name is read back from the tree, so the answer shows what is stored. The member is
        // called updateContentInfoRes for folders and albums too.
        return QJsonObject{{"updateContentInfoRes", QJsonObject{{"contentName", space.get(node).name}}}};
    };
}

// Puts files or folders into the recycle bin. Returns the ids for which that fails, with the reason.
QVector<QPair<QString, Refusal>> remove(Space& space, const QStringList& ids) {
    refuseIf(ids.isEmpty(), "there is nothing to delete");
    QVector<QPair<QString, Refusal>> refused;
    for (const QString& id : ids) {
        // Each id is tried by itself, so a refusal doesn't stop the ids after it. What has gone
        // into the bin stays there, even if a later id is refused.
        try {
            space.trash(lastId(id));
        } catch (const Refusal& refusal) {
            // Keeps the id as the request spelled it, not the result of lastId(), because
            // deleteFolders() uses it to find its map entry again.
            refused.append({id, refusal});
        }
    }
    return refused;
}

// Reports the failures only, without their reasons. An empty list means that all files went into
// the bin.
QJsonValue deleteFiles(JsonCall& call) {
    Space& space = listedPlace(call, Member::Writer).space;
    QJsonArray refused;
    for (const auto& entry : remove(space, texts(call.list("contentIDList")))) refused += entry.first;
    return QJsonObject{{"failureContIDList", refused}};
}

QJsonValue deleteFolders(JsonCall& call) {
    Space& space = place(call, partOf(int(call.number("catalogType"))), Member::Writer).space;
    const QStringList ids = texts(call.list("catalogIDs"));
    QMap<QString, QString> results;
    // Each folder starts as a success, and the refusals then overwrite their entries. An id that
    // is sent twice shares one entry, so a refusal of either attempt shows in both results.
    for (const QString& id : ids) results[id] = "0";
    for (const auto& entry : remove(space, ids)) results[entry.first] = xmlCode(entry.second);
    QJsonArray list;
    // Goes through the ids and not through the map, because a QMap is sorted by key and the answer
    // should follow the request's order.
    for (const QString& id : ids) list += QJsonObject{{"iD", id}, {"result", results[id]}};
    return QJsonObject{{"catalogRst", list}};
}

QJsonValue deleteAlbum(JsonCall& call) {
    // There is just one album, so a refusal isn't caught here but becomes the answer to the whole
    // request.
    place(call, Albums, Member::Writer).space.trash(lastId(call.text("photoID")));
    return QJsonObject();
}

// ---- copies

QJsonArray copyAll(const Space& from, const QStringList& ids, Space& to, const QString& folder) {
    // Gives one entry for each id, in the order of the request: with rstId, the new id, if the
    // copy worked, otherwise with the reason. A refusal doesn't undo the copies before it.
    QJsonArray list;
    for (const QString& id : ids) {
        QJsonObject entry{{"srcId", id}};
        try {
            // Since C++17 the right side of an assignment is evaluated first, so a refused copy
            // leaves no empty rstId in the entry.
            entry["rstId"] = copyBetween(from, lastId(id), to, folder);
        } catch (const Refusal& refusal) {
            entry["reason"] = xmlCode(refusal);
        }
        list += entry;
    }
    return list;
}

// The common end of all copies here. The callers have resolved both spaces and the target folder,
// so a wrong role or a wrong folder is refused before anything is copied.
QJsonObject copied(const JsonCall& call, const char* catalogs, const char* contents, const Space& from, Space& to,
                   const QString& folder) {
    const QStringList folders = texts(call.body[QLatin1String(catalogs)]);
    const QStringList files = texts(call.body[QLatin1String(contents)]);
    // One of the lists may be empty, since a request may copy only folders or only files.
    refuseIf(folders.isEmpty() && files.isEmpty(), "there is nothing to copy");
    // The braces are evaluated from left to right, so the folders are copied before the files.
    return {{"catalogList", copyAll(from, folders, to, folder)}, {"contentList", copyAll(from, files, to, folder)}};
}

QJsonValue copyFromPerson(JsonCall& call) {
    refuseIf(call.number("sourceType") != 3000, "the personal disk is 3000");
    // destType may be either number of a part, because partOf() accepts both.
    const Place to = place(call, call.text("destCloudID"), partOf(int(call.number("destType"))), Member::Writer);
    return copied(call, "catalogList", "contentList", call.backend.spaces.personal(call.account.name), to.space,
                  to.folder(call.body["destPath"].toString()));
}

// A reader of the family may do this, since only the account's own disk changes.
QJsonValue copyToPerson(JsonCall& call) {
    const Place from = place(call, partOf(int(call.number("sourceType"))), Member::Reader);
    return copied(call, "catalogList", "contentList", from.space, call.backend.spaces.personal(call.account.name),
                  personalFolder(call.body["destPath"].toString()));
}

// Copies files from one family to another, or inside a family. `catalogs` and `contents` are the body's members with
// the ids of the folders and files.
QJsonObject copyBetweenFamilies(JsonCall& call, const Part& source, const Part& target, const char* catalogs,
                                const char* contents) {
    const Place from = place(call, call.text("sourceCloudID"), source, Member::Reader);
    // The account must be able to read in one family and write in the other. Both roles are
    // checked before the first copy, also if the two are the same family.
    const Place to = place(call, call.text("destCloudID"), target, Member::Writer);
    return copied(call, catalogs, contents, from.space, to.space, to.folder(call.body["destCatalogID"].toString()));
}

QJsonValue copyEntries(JsonCall& call) {
    return copyBetweenFamilies(call, Folders, Folders, "sourceCatalogIDs", "sourceContentIDs");
}
// Albums themselves can't be copied with this request: no member is named for folders, only
// contentList for the photos.
QJsonValue copyPhotos(JsonCall& call) { return copyBetweenFamilies(call, Albums, Albums, "", "contentList"); }
// The request chooses both parts, so despite the name files can go from any part of a family to
// any other.
QJsonValue copyMusic(JsonCall& call) {
    return copyBetweenFamilies(call, partOf(int(call.number("sourceType"))), partOf(int(call.number("destType"))), "",
                               "contentList");
}

// ---- batch tasks

QJsonValue startFamilyTask(JsonCall& call) {
    // Picks the source or the target from the members whose names it is given. Type 3 is the
    // account's own disk, which needs no role; any other type goes through place(). The return
    // type must be written out, because a lambda would otherwise return a copy of the Space.
    const auto space = [&](const char* kind, const char* family, const char* part, Member::Role role) -> Space& {
        if (call.text(kind) == "3") return call.backend.spaces.personal(call.account.name);
        return place(call, call.text(family), partOf(int(call.number(part))), role).space;
    };
    // A task that only reads its source needs a reader there. One that also changes the source
    // needs a writer.
    Space& from =
        space("sourceType", "sourceCloudID", "sourceCatalogType", onlyReads(call) ? Member::Reader : Member::Writer);
    // The target is a function, so the members that describe it are read only when startTask()
    // calls it. It refers to local variables and mustn't be kept beyond this call.
    return startTask(call, from, [&]() -> Target {
        Space& to = space("destType", "destCloudID", "destCatalogType", Member::Writer);
        const QString path = call.body["destPath"].toString();
        if (call.text("destType") == "3") return {to, personalFolder(path)};
        return {to, folderAt(to, path, partOf(int(call.number("destCatalogType"))).fixedCatalog)};
    });
}

// ---- accounts

QJsonValue registerAccount(JsonCall& call) {
    requireAccountBlock(call, "commonAccountInfo", "account");
    // Builds the same text as a Basic login, pc:account:token in Base64, so that
    // accounts.authorised() can check the token from the body like a header.
    const QString login = "pc:" + call.account.name + ':' + call.text("token");
    if (!call.backend.accounts.authorised("Basic " + login.toUtf8().toBase64()))
        throw Refusal{Problem::TokenInvalid, "the token isn't the account's"};
    // Must be read before the change below, which sets the flag. The first registration thus
    // answers 0, and later ones 1.
    const bool wasKnown = call.account.details.isInFamilyAlbum;
    call.backend.accounts.change(call.account.name, [](AccountDetails& details) { details.isInFamilyAlbum = true; });
    return QJsonObject{{"isExist", wasKnown ? "1" : "0"}};
}

}  // namespace

void addFamilies(Api& api) {
    // Wraps each handler with the checks that belong before it: first the address for families,
    // then the account block. The inner lambda captures by value, because it is called after
    // addFamilies() has returned and the parameters are gone.
    const auto add = [&](const char* name, const Api::JsonHandler& handler, bool hasAccountBlock = true) {
        api.spaceJson(QString("/orvAlbum/openApi/") + name, [=](JsonCall& call) {
            requireFamilyCall(call);
            if (hasAccountBlock) requireAccountBlock(call, "commonAccountInfo", "account");
            return handler(call);
        });
    };
    add("queryFamilyCloud", families);
    add("queryCloudMemberV3", members);
    add("queryDynamicInfoList", feed);
    // The last argument switches off the check for commonAccountInfo. detail() relies on the
    // lookup of the family for the login's account, and diskSize() checks commonAccountInfoList
    // itself.
    add("queryFamilyCloudDetail", detail, false);
    add("getUserInfo", diskSize, false);

    add("queryContentListV3", contents);
    add("queryCloudPhoto", albums);
    add("queryContentInfoV2", albumContents);
    add("getCatalogInfos", fixedCatalogs);

    add("getFileUploadURLV3", uploadAddress);
    add("getFileDownLoadURLV2", download);
    add("getSyncUploadTaskInfo", uploadStates);

    add("createCloudDocV2", createFolder);
    add("createCloudPhoto", createAlbum);
    // rename() runs once here and returns the handler. The three requests differ only in the part
    // and in the names of the body's members.
    add("modifyCloudDocV2", rename(Folders, "docLibraryID", "docLibName"));
    add("modifyContentInfo", rename(Folders, "contentID", "contentName"));
    add("modifyCloudPhoto", rename(Albums, "photoID", "photoName"));
    add("deleteContents", deleteFiles);
    add("deleteCloudDocV2", deleteFolders);
    add("deleteCloudPhoto", deleteAlbum);

    add("copyContentsMCSV2", copyFromPerson);
    add("copyContentsToMCS", copyToPerson);
    add("copyContentCatalog", copyEntries);
    add("copyContentsEx", copyPhotos);
    add("copyContents", copyMusic);
    add("createBatchOprTaskV2", startFamilyTask);
    add("queryBatchOprTaskDetailV3", taskDetail);
    // Added without requireFamilyCall(), because clients don't send this request to the address for families.
    api.spaceJson("/orvAlbum/openApi/register", registerAccount);
}

}  // namespace cloudservice
