// Requests of the PDS API that change many files at once, also in the recycle bin. Each starts a batch task, and a
// further request asks for the task's result.
#include "service/api/endpoints.h"
#include "service/api/files.h"

namespace cloudservice {
namespace {

QStringList ids(const JsonCall& call) {
    QStringList result;
    for (const QJsonValue& id : call.list("fileIds")) result += id.toString();
    refuseIf(result.isEmpty(), "there is nothing to do");
    return result;
}

QJsonValue run(const JsonCall& call, const QStringList& files, const std::function<void(const QString&)>& work) {
    return QJsonObject{{"taskId", call.backend.tasks.run(call.account.name, files, work).id}};
}

Api::JsonHandler forEach(void (Space::*work)(const QString&)) {
    return [work](JsonCall& call) {
        Space& space = spaceOf(call);
        return run(call, ids(call), [&](const QString& id) { (space.*work)(id); });
    };
}

Api::JsonHandler into(void (Space::*work)(const QString&, const QString&)) {
    return [work](JsonCall& call) {
        Space& space = spaceOf(call);
        const QString folder = space.getFolder(call.text("toParentFileId")).id;
        return run(call, ids(call), [&](const QString& id) { (space.*work)(id, folder); });
    };
}

// Copies files inside the account's own drive, a family or a group, or from one of them to another. If the target is
// the id of a family or group, the copies go into its root folder.
QJsonValue copy(JsonCall& call) {
    Space& own = spaceOf(call);
    Spaces& spaces = call.backend.spaces;
    const QVector<Community> all = spaces.communities.of(call.account.name, Community::Kind::Any);
    const auto spaceWith = [&](const QString& id, Member::Role role) -> Space& {
        if (own.find(id)) return own;
        for (const Community& community : all) {
            if (community.id != id && !spaces.shared(community.id).find(id)) continue;
            spaces.communities.get(community.id, call.account.name, role);
            return spaces.shared(community.id);
        }
        throw Refusal{Problem::NotFound, "there is nothing called " + id};
    };
    const QString target = call.text("toParentFileId");
    Space& to = spaceWith(target, Member::Writer);
    const QString folder = to.find(target) ? to.getFolder(target).id : QString(Space::Root);
    return run(call, ids(call), [&](const QString& id) { copyBetween(spaceWith(id, Member::Reader), id, to, folder); });
}

QJsonValue clearBin(JsonCall& call) {
    Space& space = spaceOf(call);
    return run(call, {"bin"}, [&](const QString&) { space.clearBin(); });
}

QJsonValue task(JsonCall& call) {
    const Task task = call.backend.tasks.ask(call.account.name, call.text("taskId"));
    if (task.runningAnswers > 0)
        return QJsonObject{{"taskInfo", QJsonObject{{"taskId", task.id}, {"status", "Running"}, {"progress", 50}}}};

    QJsonArray results;
    for (const TaskResult& result : task.results)
        results += QJsonObject{{"fileId", result.id},
                               {"errCode", result.refusal ? jsonCode(*result.refusal) : "0000"},
                               {"message", result.refusal ? result.refusal->message : QString()}};
    const int failures = task.failures();
    const char* status = failures == 0 ? "Succeed" : failures < task.results.size() ? "PartialSucceed" : "Failed";
    return QJsonObject{{"taskInfo", QJsonObject{{"taskId", task.id}, {"status", status}, {"progress", 100}}},
                       {"batchFileResults", results}};
}

}  // namespace

void addBatches(Api& api) {
    api.json("/file/batchMove", into(&Space::move));
    api.json("/file/batchCopy", copy);
    api.json("/file/batchDelete", forEach(&Space::remove));
    api.json("/recyclebin/batchTrash", forEach(&Space::trash));
    api.json("/recyclebin/batchRestore", forEach(&Space::restore));
    api.json("/recyclebin/clear", clearBin);
    api.json("/task/get", task);
}

}  // namespace cloudservice
