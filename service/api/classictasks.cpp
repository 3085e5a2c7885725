// Requests of the classic API for batch tasks and for the versions of a file.
#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {

Node fileNamedBy(const XmlCall& call) {
    const Node node = spaceOf(call).get(call.text("contentID"));
    // get() returns folders too, but the callers go on to use a file's content.
    if (node.isFolder) throw Refusal{Problem::NotFound, "it is a folder"};
    return node;
}

// ---- versions

ContentPtr versionOf(const Node& node, const QString& number) {
    // Version numbers count up from the oldest, whereas `earlier` begins with the newest. With 3
    // earlier revisions the current version is 4; version 3 has index 4 - 3 - 1 = 0 and version 1
    // has index 2. A text that is no number becomes 0 and is refused below.
    const int current = node.earlier.size() + 1, wanted = number.isEmpty() ? -1 : number.toInt();
    if (wanted == -1 || wanted == current) return node.content;
    if (wanted < 1 || wanted > current) throw Refusal{Problem::NotFound, "the file has no version " + number};
    return node.earlier[current - wanted - 1].content;
}

void listVersions(XmlCall& call, const char* result) {
    requireOwn(call, "account");
    const Node node = fileNamedBy(call);
    QDomElement list = addElement(addElement(call.result, result), "fileVerInfoList");
    const auto add = [&](int number, const ContentPtr& content, const QDateTime& time) {
        QDomElement info = addElement(list, "contentInfo");
        addText(info, "contentID", node.id);
        addText(info, "fileVersion", QString::number(number));
        addText(info, "contentName", node.name);
        addText(info, "updateTime", time.toString("yyyyMMddHHmmss"));
        addText(info, "contentSize", QString::number(content->size()));
        addText(info, "digest", content->digest(Digest::Md5));
        addText(info, "path", call.optional("path"));
    };
    // Counts down in step with `earlier`, the newest first: with 2 earlier revisions the list is
    // 3, 2, 1. These are the numbers that versionOf() takes, so the two must change together.
    int number = node.earlier.size() + 1;
    add(number, node.content, node.updated);
    for (const Revision& earlier : node.earlier) add(--number, earlier.content, earlier.time);
    list.setAttribute("length", node.earlier.size() + 1);
}

static void restoreVersion(XmlCall& call) {
    requireOwn(call, "account");
    const QDomElement list = call.body.firstChildElement("liteFileVerInfoList");
    const QDomElement wanted = list.firstChildElement("liteFileVerInfo");
    refuseIf(call.number("opr") != 1 || list.attribute("length") != "1" || wanted.isNull(),
             "opr 1 restores one version, which the list names");
    Space& space = spaceOf(call);
    const Node node = space.get(wanted.firstChildElement("contentID").text());
    const QString version = wanted.firstChildElement("fileVersion").text();
    if (node.isFolder) throw Refusal{Problem::NotFound, "it is a folder"};
    // versionOf() would take an empty number for the current version, so a missing one must be
    // refused before the call.
    refuseIf(version.isEmpty(), "no version is named");
    space.replace(node.id, versionOf(node, version));
}

// ---- batch tasks

void taskState(XmlCall& call, const char* result) {
    constexpr int Running = 1, Ended = 2;  // values of taskStatus; below are the result codes
    constexpr int Done = 0, SomeFailed = 5, NotFound = 9;
    requireOwn(call, "msisdn");
    // Called only for its Refusal: while the safe box is closed, its interface doesn't tell a
    // task's state.
    spaceOf(call);
    const Task task = call.backend.tasks.ask(call.account.name, call.text("taskID"));
    const bool isRunning = task.runningAnswers > 0;
    const auto add = [](QDomElement to, const char* name, int value) { addText(to, name, QString::number(value)); };
    QDomElement info = addElement(addElement(call.result, result), "batchOprTask");
    add(info, "taskType", task.type);
    add(info, "taskStatus", isRunning ? Running : Ended);
    add(info, "progress", isRunning ? 50 : 100);
    add(info, "contentNum", task.results.size());
    // While the task runs, both codes are 0, whatever its results are. After the end, a single
    // failure among the results makes them 5.
    add(info, "taskResultCode", isRunning || task.failures() == 0 ? Done : SomeFailed);
    add(info, "resultCode", isRunning || task.failures() == 0 ? Done : SomeFailed);
    if (isRunning) return;
    QDomElement list = addElement(info, "contentList");
    for (const TaskResult& item : task.results) {
        QDomElement entry = addElement(list, "idRspInfo");
        addText(entry, "id", item.id);
        // A refused item is reported as 9, whatever the problem was.
        add(entry, "reason", item.refusal ? NotFound : Done);
    }
}

static void startTask(XmlCall& call) {
    enum Type { Copy = 1, Delete = 2, Move = 3, Restore = 4 };
    requireOwn(call, "msisdn");
    const int type = int(call.number("taskType"));
    const int action = call.optional("actionType").toInt();
    const bool hasAction = action >= 201 && action <= 203;
    // Delete needs an action from 201 to 203; Move takes one of these or 0, which is also what a
    // missing actionType gives; the other types refuse these three. So type 1 with action 201 is
    // refused, and type 3 without an action passes.
    const bool isFit = type == Delete ? hasAction : type == Move ? hasAction || action == 0 : !hasAction;
    refuseIf(call.number("moduleType") != 3 || !isFit, "moduleType or actionType is wrong");

    const QDomElement info = call.body.firstChildElement("taskInfo");
    QStringList ids;
    for (const auto& [list, item] :
         {std::pair("catalogInfoList", "catalogInfo"), std::pair("contentInfoList", "contentInfo")}) {
        // Either list may be absent here. readList() would refuse a missing one, so it is skipped;
        // one that is present must have the right length.
        const QDomElement named = info.firstChildElement(list);
        if (!named.isNull()) ids += readList(named, item);
    }
    refuseIf(ids.isEmpty(), "there is nothing to do");

    Space& space = spaceOf(call);
    QString target;
    // Looked up before the task is made, so a refused target refuses the whole request instead of
    // single items.
    if (type == Copy || type == Move)
        target = space.getFolder(fromCatalogId(info.firstChildElement("newCatalogID").text())).id;
    // Refers to local variables, so run() must be done with it before this function returns.
    const auto work = [&](const QString& id) {
        switch (type) {
            case Copy: return space.copy(id, target);
            case Delete: return space.trash(id);
            case Move: return space.move(id, target);
            case Restore: return space.restore(id);
            default: throw Refusal{Problem::BadRequest, "taskType is 1 to 4"};
        }
    };
    // The type goes along with the task because taskState() reports it as taskType.
    addText(addElement(call.result, "createBatchOprTaskRes"), "taskID",
            call.backend.tasks.run(call.account.name, ids, work, type).id);
}

void addClassicTasks(Api& api) {
    api.xml("IBatchOprTask", "createBatchOprTask", inside("createBatchOprTaskReq", startTask));
    api.xml("IBatchOprTask", "queryBatchOprTaskDetailV3",
            inside("queryBatchOprTaskDetailReq", [](XmlCall& call) { taskState(call, "queryBatchOprTaskDetailRes"); }));
    api.xml("IContent", "getFileVerInfo",
            inside("getFileVerInfoReq", [](XmlCall& call) { listVersions(call, "getFileVerInfoRes"); }));
    // restoreVersion() reads the account, opr and the list as children of <mgtFileVerReq>, so that
    // element must become its body.
    api.xml("IContent", "mgtFileVer", inside("mgtFileVerReq", restoreVersion));
}

}  // namespace cloudservice
