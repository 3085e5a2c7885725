// Requests for groups: their members, feeds, folders and files. Most requests name a group's root folder by the group's
// id.
#include "service/api/endpoints.h"
#include "service/api/shared.h"

namespace cloudservice {
namespace {

// A group and its space. place() has checked that the account has the necessary role in the group.
struct Place {
    // The group is a copy, while `space` refers to the shared space itself. Changes through
    // `space` therefore take effect, but changes to `group` would be lost with the Place.
    Community group;
    Space& space;

    // This is the path of the group's root folder. It is passed both to pathOf(), which writes
    // paths for answers, and to folderAt(), which reads those of requests, so the two must go on
    // using the same start.
    QString fixedCatalog() const { return "00019700101000000001/00019700101000000216/" + group.id; }
    // Returns the id of the folder that a request names. `path` is the folder's id, or a path of ids that ends with it.
    QString folder(const QString& path) const {
        const QString id = lastId(path);
        // The group's id and "0" both mean the root, which has another id within the space. Other
        // ids go through getFolder(), and the id of the folder it returns is used.
        return id == group.id || id == "0" ? QString(Space::Root) : space.getFolder(id).id;
    }
    // This is the way back from folder(): the root's inner id becomes the group's id again before
    // it goes into an answer. Other ids are the same on both sides.
    QString toId(const QString& folder) const { return folder == Space::Root ? group.id : folder; }
    // Throws a Refusal if the request's path leads to another folder than `folderId`. An empty path is allowed.
    void requirePath(const QString& path, const QString& folderId) const {
        refuseIf(!path.isEmpty() && folderAt(space, path, fixedCatalog()) != folderId,
                 "the path leads to another folder");
    }
};

Place place(const JsonCall& call, const QString& groupId, Member::Role role) {
    // The members of a braced list are evaluated from left to right, so the group is looked up for
    // this account and role before its space is fetched.
    return {call.backend.spaces.communities.get(groupId, call.account.name, role), call.backend.spaces.shared(groupId)};
}
// This form reads "groupID". Handlers whose requests spell it "groupId" must use the form above
// and pass the text themselves.
Place place(const JsonCall& call, Member::Role role) { return place(call, call.text("groupID"), role); }

QVector<Community> groupsOf(const JsonCall& call) {
    // Communities of other kinds are left out here, so they don't show up or count in the list of
    // groups.
    return call.backend.spaces.communities.of(call.account.name, Community::Kind::Group);
}

QJsonObject accountInfo(const QString& account) { return {{"accountName", account}, {"accountType", "1"}}; }

// Returns the page of a list that the request asks for. `describe` turns an entry into JSON.
template <class Entries, class Describe>
QJsonArray page(const JsonCall& call, const Entries& entries, const Describe& describe) {
    const QJsonObject asked = call.body["pageParameter"].toObject();
    const int number = asked["pageNum"].toInt(), size = asked["pageSize"].toInt();
    // A missing number reads as 0 and is refused. isReturnTotal has to be the text "1"; a JSON
    // number 1 doesn't pass.
    refuseIf(number < 1 || size < 1 || size > 200 || asked["isReturnTotal"] != "1",
             "pageParameter has no page, or wants no total");
    QJsonArray list;
    // Pages count from 1. Page 3 with a size of 50 starts at entry 100 and, with 120 entries, ends
    // after 20 of them. A page beyond the end is an empty array, not an error.
    for (int at = (number - 1) * size; at < qMin(number * size, int(entries.size())); ++at)
        list += describe(entries[at]);
    return list;
}

// ---- groups, members and what they did

QJsonValue groups(JsonCall& call) {
    const auto all = groupsOf(call);
    // totalAmount counts all of the account's groups, not those on the page.
    return QJsonObject{{"totalAmount", all.size()}, {"groupList", page(call, all, [](const Community& group) {
                                                         // The owner is taken to be the first member, so a
                                                         // group needs at least one member and must keep its
                                                         // owner at the front.
                                                         const Member& owner = group.members.first();
                                                         const QString created = group.created.toString(CompactTime);
                                                         return QJsonObject{
                                                             {"groupID", group.id},
                                                             {"groupName", group.name},
                                                             {"createUserNickName", owner.nickname},
                                                             {"createTime", created},
                                                             {"lastUpdateTime", created},
                                                             {"accountInfo", accountInfo(owner.account)},
                                                             {"extInfo", QJsonObject{{"upgradeResult", 1}}}};
                                                     })}};
}

QJsonValue members(JsonCall& call) {
    const Community group = place(call, Member::Reader).group;
    return QJsonObject{{"totalMemberCount", group.members.size()},
                       {"memberList", page(call, group.members, [&](const Member& member) {
                            // Members have no joining time of their own here, so each one shows
                            // the time when the group was created.
                            const QString joined = group.created.toString(CompactTime);
                            return QJsonObject{
                                {"nickName", member.nickname}, {"isAdmin", int(member.role == Member::Owner)},
                                {"roleID", int(member.role)},  {"createTime", joined},
                                {"lastUpdateTime", joined},    {"accountInfo", accountInfo(member.account)}};
                        })}};
}

QJsonValue detail(JsonCall& call) {
    // The group's id is spelled "groupId" in this request, so it is passed to place() explicitly.
    const Community group = place(call, call.text("groupId"), Member::Reader).group;
    call.text("accountUserId");
    const QJsonObject facts{{"groupName", group.name}, {"belongsPlatform", group.platform}, {"hashName", "sha256"}};
    return QJsonObject{{"groupDetail", facts}};
}

QJsonValue feed(JsonCall& call) {
    const Place here = place(call, Member::Reader);
    const QDateTime begin = QDateTime::fromString(call.text("beginTime"), CompactTime);
    const QDateTime end = QDateTime::fromString(call.text("endTime"), CompactTime);
    // Both times may be the same; the range then covers a single second.
    refuseIf(!begin.isValid() || end < begin, "beginTime comes before endTime");
    refuseIf(call.body["operateAccount"].toObject()["accountName"] != call.account.name,
             "operateAccount isn't the login's account");
    QVector<Activity> all;
    for (const Activity& activity : call.backend.spaces.communities.feed(here.group.id))
        if (activity.time >= begin && activity.time < end.addSecs(1)) all += activity;
    // The total is taken after the filter by time, and files are looked up only for the activities
    // on the requested page.
    return QJsonObject{{"totalCount", all.size()},
                       {"userDynamicInfoList", page(call, all, [&](const Activity& activity) {
                            QJsonArray files;
                            for (const QString& id : activity.files) {
                                // A file may have gone since the activity was noted. find() allows
                                // for that, and the entry stays with an empty name and isExist
                                // "0", so contentAmout still counts it.
                                const auto node = here.space.find(id);
                                files += QJsonObject{{"contentID", id},
                                                     {"contentName", node ? node->name : QString()},
                                                     {"isExist", node ? "1" : "0"}};
                            }
                            return QJsonObject{{"dynamicID", activity.id},
                                               {"dynamicType", activity.type},
                                               {"dynamicTitle", activity.title},
                                               {"groupID", here.group.id},
                                               {"createTime", activity.time.toString(CompactTime)},
                                               {"contentAmout", QString::number(files.size())},
                                               {"accountInfo", accountInfo(activity.account)},
                                               {"userDynamicContentInfoList", files}};
                        })}};
}

QJsonValue noteActivity(JsonCall& call) {
    const QJsonObject told = call.body["userDynamicInfo"].toObject();
    // The facts lie one level deeper than usual. This inner call has them as its body, so that
    // place(), requireAccountBlock() and the readers of members work on them unchanged.
    JsonCall inner{call.backend, call.request, call.account, told};
    requireAccountBlock(inner, "accountInfo", "accountName");
    const Place here = place(inner, Member::Writer);
    // The activity is noted under the login's account, not under a name read from the body.
    Activity activity{call.account.name, {}};
    activity.type = int(inner.number("dynamicType"));
    for (const QJsonValue& file : inner.list("userDynamicContentInfoList")) {
        // Files are looked up in the group's space before anything is noted, so an id that get()
        // refuses leaves the feed as it was.
        const Node node = here.space.get(file["contentID"].toString());
        activity.files += node.id;
        // Each file overwrites the title, so the last one gives it: after a.jpg and b.jpg it is
        // "b.jpg". Without files it stays empty.
        activity.title = node.name;
    }
    call.backend.spaces.communities.note(here.group.id, activity);
    return QJsonObject();
}

// ---- listings

QJsonValue contents(JsonCall& call) {
    const Place here = place(call, Member::Reader);
    const QString folder = here.folder(call.text("catalogID"));
    // The folder's id decides what is listed. The path is only compared with it and may be
    // missing.
    here.requirePath(call.body["path"].toString(), folder);
    const qint64 filter = call.number("filterType"), first = call.number("startNumber");
    const qint64 last = call.number("endNumber");
    // Both ends are inclusive, so 1 to 1 asks for one entry.
    refuseIf(first < 1 || last < first, "startNumber counts from 1");

    QVector<Node> nodes;
    // Two passes put all folders before all files, and within each group the order of children()
    // is kept. The range is cut from this joined list, so the order must be the same from one
    // request to the next.
    for (const bool folders : {true, false})
        for (const Node& node : here.space.children(folder))
            if (node.isFolder == folders && (folders || filter != 1)) nodes += node;
    QJsonArray catalogs, files;
    // Entries 11 to 20 become mid(10, 10). With 12 folders and 30 files that gives two folders and
    // eight files, in separate arrays. A range beyond the end gives fewer entries or none.
    for (const Node& node : nodes.mid(int(first) - 1, int(last - first + 1))) {
        QJsonObject entry{{"parentCatalogID", here.toId(folder)},
                          {"createTime", node.created.toString(CompactTime)},
                          {"updateTime", node.updated.toString(CompactTime)},
                          {"isShared", true}};
        if (node.isFolder) {
            entry["catalogID"] = node.id;
            entry["catalogName"] = node.name;
            entry["isFixedDir"] = false;
            entry["path"] = pathOf(here.space, node.id, here.fixedCatalog());
            catalogs += entry;
            // The members below need a file's content, which folders don't have.
            continue;
        }
        entry["contentID"] = node.id;
        entry["contentName"] = node.name;
        entry["contentSize"] = node.size();
        // Entries carry an MD5 digest here, whatever algorithm the account's details name for
        // other requests.
        entry["digest"] = QString(node.content->digest(Digest::Md5));
        entry["uploadTime"] = entry["createTime"];
        entry["thumbnailURL"] = call.backend.thumbnail(node, call.request.secure);
        files += entry;
    }
    // nodeCount covers the whole filtered folder, so a client can tell from it whether to ask for
    // more.
    return QJsonObject{{"getGroupContentResult",
                        QJsonObject{{"nodeCount", nodes.size()}, {"catalogList", catalogs}, {"contentList", files}}}};
}

// ---- transfers

QJsonValue uploadAddress(JsonCall& call) {
    const Place here = place(call, Member::Writer);
    Upload upload;
    // The pointer leads to the space itself, not into `here`, so it doesn't depend on how long
    // `here` lives.
    upload.space = &here.space;
    upload.community = here.group.id;
    upload.parentId = here.folder(call.text("parentCatalogID"));
    // The folder must be resolved first, as the path is checked against its id.
    here.requirePath(call.body["path"].toString(), upload.parentId);
    return announceUpload(call, upload, call.body["uploadContent"].toObject());
}

QJsonValue download(JsonCall& call) {
    // Reading is enough for a download, while the upload above needs a writer.
    return downloadAddress(call, place(call, Member::Reader).space.get(call.text("contentID")));
}

// ---- changes

QJsonValue createCatalog(JsonCall& call) {
    // This request comes without the account block that other group requests carry, so the account
    // is compared here.
    refuseIf(call.request.header("x-yun-api-version") != "v2" || call.text("account") != call.account.name,
             "it takes x-yun-api-version v2 and the login's account");
    const Place here = place(call, call.text("groupId"), Member::Writer);
    const QString parent = here.folder(call.text("parentCatalogId"));
    here.requirePath(call.body["path"].toString(), parent);
    const Added added = here.space.addFolder(parent, call.text("newCatalogName"), Conflict::Refuse);
    // With Conflict::Refuse a name in use is reported through `existed`, not by an exception, so
    // it has to be tested before the node is used as a new folder.
    if (added.existed) throw Refusal{Problem::NameTaken, "the folder has a " + added.node.name};
    return QJsonObject{{"catalogId", added.node.id},
                       {"catalogName", added.node.name},
                       {"path", pathOf(here.space, added.node.id, here.fixedCatalog())}};
}

// Makes the handler for folders or for files, which differ only in the names of their members. The
// handler keeps the two pointers and not the texts, so the arguments must outlive it, as string
// literals do.
Api::JsonHandler rename(const char* id, const char* name) {
    return [=](JsonCall& call) -> QJsonValue {
        Space& space = place(call, Member::Writer).space;
        const QString node = lastId(call.text(id));
        try {
            space.rename(node, call.text(name));
        } catch (const Refusal& refusal) {
            // Only a taken name gets the special code; other refusals go on unchanged with their
            // own problem.
            if (refusal.problem != Problem::NameTaken) throw;
            throw Refusal{Problem::Other, refusal.message, "1909011500"};
        }
        // The name is read back from the space, so the answer has what is stored. The member is
        // called catalogName for files too.
        return QJsonObject{{"catalogName", space.get(node).name}};
    };
}

// Calls `work` for each id in the body's member `list`. Returns the ids for which it was refused.
QJsonArray failures(const JsonCall& call, const char* list, const std::function<void(const QString& id)>& work) {
    QJsonArray failed;
    for (const QString& id : texts(call.body[QLatin1String(list)])) {
        try {
            // `work` gets the bare id, even if the request has a path of ids. The list of failures
            // keeps the text as it was sent, so the client can find it again.
            work(lastId(id));
        } catch (const Refusal&) {
            failed += id;
        }
    }
    return failed;
}

QJsonObject forEach(const JsonCall& call, const char* catalogs, const char* contents,
                    const std::function<void(const QString& id)>& work) {
    // One of the two lists is enough, and it may be empty; only a request with neither is refused.
    refuseIf(!call.body.contains(catalogs) && !call.body.contains(contents), "there is nothing to do");
    // The folders are worked through before the files, as a braced list is evaluated in order.
    return {{"failedCatalogIDList", failures(call, catalogs, work)},
            {"failedContentIDList", failures(call, contents, work)}};
}

QJsonValue remove(JsonCall& call) {
    // The role is checked once for the whole request, before the first id is touched.
    Space& space = place(call, Member::Writer).space;
    return forEach(call, "deleteCatalogIDList", "deleteContentIDList", [&](const QString& id) { space.trash(id); });
}

QJsonValue move(JsonCall& call) {
    const Place here = place(call, Member::Writer);
    // The destination is resolved outside the loop, so a refusal of it fails the whole request and
    // isn't repeated for each id.
    const QString folder = here.folder(call.text("moveDestCatalogID"));
    return forEach(call, "moveSrcCatalogIDList", "moveSrcContentIDList",
                   [&](const QString& id) { here.space.move(id, folder); });
}

QJsonValue copyToPerson(JsonCall& call) {
    // A reader may copy out of the group, because the group's space stays unchanged.
    Space& from = place(call, Member::Reader).space;
    Space& to = call.backend.spaces.personal(call.account.name);
    const QString folder = to.getFolder(personalFolder(call.text("destProfileCatalogID"))).id;
    return forEach(call, "catalogIDList", "contentIDList",
                   [&](const QString& id) { copyBetween(from, id, to, folder); });
}

QJsonValue copyFromPerson(JsonCall& call) {
    // Here the roles are turned round: the group is written to, and the personal disk is only
    // read.
    const Place here = place(call, Member::Writer);
    const Space& from = call.backend.spaces.personal(call.account.name);
    const QString folder = here.folder(call.text("destCatalogID"));
    QJsonArray catalogs, contents;
    const auto copyInto = [&](QJsonArray& copies) {
        return [&](const QString& id) {
            // The entry is added only once copyBetween() has returned the new id. If it throws a
            // Refusal, failures() lists the id instead, so an id ends up on one side only. srcId
            // is the bare id that failures() passes on.
            copies += QJsonObject{{"srcId", id}, {"rstId", copyBetween(from, id, here.space, folder)}};
        };
    };
    // Both calls fill their arrays as a side effect, so they must be finished before the answer is
    // built. Within the braces below, `catalogs` would be read while still empty.
    const QJsonArray failedCatalogs = failures(call, "uploadCatalogList", copyInto(catalogs));
    const QJsonArray failedContents = failures(call, "uploadContentList", copyInto(contents));
    return QJsonObject{{"successCatalogList", catalogs},
                       {"successContentIDList", contents},
                       {"failedCatalogList", failedCatalogs},
                       {"failedContentIDList", failedContents}};
}

QJsonValue startGroupTask(JsonCall& call) {
    constexpr int InGroup = 2;  // value of srcType and destType; 3 stands for the account's own disk
    Space& from = call.number("srcType") == InGroup
                      ? place(call, call.text("srcGroupID"), onlyReads(call) ? Member::Reader : Member::Writer).space
                      : call.backend.spaces.personal(call.account.name);
    // The target is a function, so the destination's members are read and its role is checked only
    // if startTask() calls it.
    return startTask(call, from, [&]() -> Target {
        const QString folder = call.text("destCatalogID");
        // destType is compared as text, "2", while srcType above is read as a number. In both
        // cases any other value, not just 3, leads to the personal disk.
        if (call.text("destType") != QString::number(InGroup))
            return {call.backend.spaces.personal(call.account.name), personalFolder(folder)};
        // The destination may be another group than the source, so it gets a check of its own, and
        // for writing even if the source is only read.
        const Place to = place(call, call.text("destGroupID"), Member::Writer);
        return {to.space, to.folder(folder)};
    });
}

// Adds a post about uploaded files to the group's feed.
QJsonValue publish(JsonCall& call) {
    const Place here = place(call, call.text("groupId"), Member::Writer);
    const qint64 type = call.number("dynamicType");
    // The limit applies to QString's UTF-16 units, so a character outside the basic plane, such as
    // an emoji, counts as two. A post without text is allowed.
    refuseIf(call.number("assetsNum") < 1 || type < 0 || type > 3 || call.body["content"].toString().size() > 1000,
             "a post has files, a type from 0 to 3 and 1000 characters at most");
    // The folder's id isn't kept in the post. The lookup is there so that a refusal by folder()
    // comes before the feed is changed.
    if (call.body.contains("dstCatalogId")) here.folder(call.text("dstCatalogId"));
    Activity activity{call.account.name, call.body["content"].toString()};
    // The id is set before the post is noted, because the answer has to name the same id.
    activity.id = QString::number(QDateTime::currentMSecsSinceEpoch());
    activity.type = int(type);
    call.backend.spaces.communities.note(here.group.id, activity);
    return QJsonObject{{"dynamicId", activity.id}};
}

}  // namespace

void addGroups(Api& api) {
    const auto add = [&](const char* name, const Api::JsonHandler& handler, bool hasAccountBlock = true) {
        // The lambda copies `handler` and `hasAccountBlock`, as it is called long after add() has
        // returned. The site is checked first, then the account, and only then does the handler
        // run.
        api.spaceJson(QString("/kuvo/openApi/") + name, [=](JsonCall& call) {
            refuseIf(call.request.site != "shareGroup", "groups are asked for at their own address");
            if (hasAccountBlock) requireAccountBlock(call, "accountInfo", "accountName");
            return handler(call);
        });
    };
    add("queryGroupV2", groups);
    add("queryMembersV2", members);
    add("queryGroupContentListV2", contents);
    // These two turn off the common check because their account stands elsewhere: feed() compares
    // operateAccount, and noteActivity() checks the block within userDynamicInfo.
    add("queryUserDynamicInfo", feed, false);
    add("createUserDynamicInfo", noteActivity, false);

    add("getGroupFileUploadURLV3", uploadAddress);
    add("getGroupFileDownLoadURLV2", download);
    add("getSyncUploadTaskInfo", uploadStates);

    // The same factory serves both addresses; only the names of the members with the id and the
    // new name differ.
    add("modifyGroupCatalog", rename("modifyCatalogID", "modifyCatalogName"));
    add("modifyGroupContent", rename("contentID", "contentName"));
    add("deleteGroupCatalogContent", remove);
    add("moveGroupContentCatalog", move);
    add("copyConsToProCatalog", copyToPerson);
    add("uploadConsToGroCatalog", copyFromPerson);
    add("createBatchOprTask", startGroupTask);
    add("queryBatchOprTaskDetailV3", taskDetail);

    // These three are entered without add(), so neither its site check nor its account check
    // applies to them. A handler that needs such a check has to make it itself, as createCatalog()
    // does for the account.
    api.json("/kuvo/openApi/queryGroupDetail", detail);
    api.json("/dynamic/assets/createCatalog", createCatalog);
    api.json("/dynamic/circle/publishLocalDynamic", publish);
}

}  // namespace cloudservice
