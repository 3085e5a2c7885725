#include "service/api/shared.h"

#include <algorithm>

namespace cloudservice {

void requireAccountBlock(const JsonCall& call, const char* block, const char* key) {
    const QJsonObject account = call.body[QLatin1String(block)].toObject();
    refuseIf(account[QLatin1String(key)].toString() != call.account.name ||
                 account["accountType"].toString() != call.account.details.accountType,
             QString("\"%1\" isn't the login's account").arg(block));
    refuseIf(call.request.header("x-yun-svc-type") != "2", "the header x-yun-svc-type must be 2");
}

bool isCompactTime(const QJsonValue& value) {
    const QString text = value.toString();
    const auto number = [&text](int first, int size) { return text.midRef(first, size).toInt(); };
    return text.size() == int(sizeof CompactTime) - 1 &&
           std::all_of(text.begin(), text.end(), [](QChar each) { return each >= '0' && each <= '9'; }) &&
           QDate::isValid(number(0, 4), number(4, 2), number(6, 2)) &&
           QTime::isValid(number(8, 2), number(10, 2), number(12, 2));
}

QStringList texts(const QJsonValue& list) {
    QStringList result;
    for (const QJsonValue& text : list.toArray()) result += text.toString();
    return result;
}

// ---- folders

QString lastId(const QString& path) { return path.section('/', -1); }

QString personalFolder(const QString& path) {
    const QString id = lastId(path);
    return id.isEmpty() || id == "00019700101000000001" ? Space::Root : id;
}

QString folderAt(const Space& space, const QString& path, const QString& fixedCatalog) {
    if (path.isEmpty() || path == fixedCatalog) return Space::Root;
    if (!path.startsWith(fixedCatalog + '/'))
        throw Refusal{Problem::NotFound, "the path doesn't lead through " + fixedCatalog};
    QString folder = Space::Root;
    for (const QString& id : path.mid(fixedCatalog.size() + 1).split('/')) {
        if (space.getFolder(id).parentId != folder) throw Refusal{Problem::NotFound, id + " isn't where the path says"};
        folder = id;
    }
    return folder;
}

QString pathOf(const Space& space, const QString& folderId, const QString& fixedCatalog) {
    QString below;
    for (QString id = folderId; id != Space::Root; id = space.get(id).parentId) below.prepend('/' + id);
    return fixedCatalog + below;
}

QVector<Node> pageOf(const QVector<Node>& nodes, const QJsonObject& pageInfo) {
    const int number = pageInfo["pageNum"].toInt(), size = pageInfo["pageSize"].toInt();
    refuseIf(number < 1 || size < 1 || size > 200, "pageNum counts from 1, pageSize goes to 200");
    return nodes.mid((number - 1) * size, size);
}

// ---- transfers

QJsonObject announceUpload(JsonCall& call, Upload upload, const QJsonObject& content) {
    upload.account = call.account.name;
    upload.name = content["contentName"].toString();
    upload.size = call.number("totalSize");
    upload.md5 = content["digest"].toString().toLatin1();
    call.text("seqNo");
    refuseIf(call.number("fileCount") != 1 || upload.size < 0 || content["contentSize"].toDouble(-1) != upload.size,
             "the request must speak of one file and give its size twice");
    refuseIf(!isCompactTime(content["extInfo"].toObject()["modifyTime"]), "modifyTime has fourteen digits");
    call.backend.requireRoom(call.account, *upload.space, upload.size);
    const QString address = call.backend.announce(upload, call.request.secure);

    const QJsonObject created{
        {"contentID", upload.fileId}, {"contentName", upload.name}, {"isNeedUpload", address.isEmpty() ? "0" : "1"}};
    return {{"uploadResult",
             QJsonObject{
                 {"uploadTaskID", upload.id}, {"redirectionUrl", address}, {"newContentIDList", QJsonArray{created}}}}};
}

QJsonObject uploadStates(JsonCall& call) {
    QJsonArray states;
    for (const QJsonValue& asked : call.list("taskList")) {
        const QString id = asked["taskID"].toString();
        const auto ended = call.backend.uploads.finished(id);
        const auto upload = ended ? ended : call.backend.uploads.find(id);
        if (!upload || upload->account != call.account.name) continue;
        const QJsonObject file{{"fName", upload->name},
                               {"contentID", upload->fileId},
                               {"contentSize", QString::number(upload->size)},
                               {"pgs", QString::number(upload->received)}};
        states +=
            QJsonObject{{"taskID", upload->id},
                        {"uploadURL", ended ? QString() : call.backend.wholeAddress(*upload, call.request.secure)},
                        {"fileUploadInfos", QJsonArray{file}}};
    }
    return {{"uploadTaskInfos", states}};
}

QJsonObject downloadAddress(JsonCall& call, const Node& node) {
    if (node.isFolder) throw Refusal{Problem::NotFound, "it is a folder"};
    refuseIf(node.audit == 3, "nobody may have this file");
    const auto address = [&] {
        return call.backend.downloadAddress(node.content, node.name, call.request.secure, true);
    };
    QJsonObject answer{{"downloadURL", address()}};
    if (call.body["extInfo"].toObject()["isReturnCdnDownloadUrl"] == "1")
        answer["extInfo"] = QJsonObject{{"cdnDownloadUrl", address()}};
    return answer;
}

// ---- batch tasks

namespace {
enum TaskType { Copy = 1, Delete = 2, Move = 3, Restore = 4 };
}

bool onlyReads(const JsonCall& call) { return call.number("taskType") == Copy; }

QJsonObject startTask(JsonCall& call, Space& from, const std::function<Target()>& target) {
    const int type = int(call.number("taskType"));
    const QStringList ids = texts(call.body["catalogList"]) + texts(call.body["contentList"]);
    refuseIf(ids.isEmpty(), "the task has nothing to do");
    const auto run = [&](const std::function<void(const QString&)>& work) {
        return QJsonObject{{"taskID", call.backend.tasks.run(call.account.name, ids, work, type).id}};
    };
    if (type == Delete) return run([&](const QString& id) { from.trash(lastId(id)); });
    if (type == Restore) return run([&](const QString& id) { from.restore(lastId(id)); });
    refuseIf(type != Copy && type != Move, "taskType is 1 to 4");
    const Target to = target();
    return run([&](const QString& id) {
        if (type == Move && &from == &to.space) return from.move(lastId(id), to.folder);
        copyBetween(from, lastId(id), to.space, to.folder);
        if (type == Move) from.trash(lastId(id));
    });
}

QJsonObject taskDetail(JsonCall& call) {
    constexpr int Running = 1, Ended = 2, SomeFailed = 5;
    const Task task = call.backend.tasks.ask(call.account.name, call.text("taskID"));
    const bool isRunning = task.runningAnswers > 0;
    QJsonArray entries;
    for (const TaskResult& result : task.results) {
        QJsonObject entry{{"id", result.id}};
        if (result.refusal && !isRunning) entry["reason"] = xmlCode(*result.refusal);
        entries += entry;
    }
    const int code = !isRunning && task.failures() > 0 ? SomeFailed : 0;
    return {{"batchOprTask", QJsonObject{{"taskID", task.id},
                                         {"taskType", task.type},
                                         {"taskStatus", isRunning ? Running : Ended},
                                         {"taskResultCode", code},
                                         {"resultCode", code},
                                         {"progress", isRunning ? 50 : 100},
                                         {"contentNum", task.results.size()},
                                         {"contentList", entries}}}};
}

}  // namespace cloudservice
