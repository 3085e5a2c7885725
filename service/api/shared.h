#pragma once
// What the requests for the files of families and groups have in common. A place in their trees is named by
// the ids that lead to it, with "/" between them, below the ids of a fixed catalog.
#include "service/api/api.h"

namespace cloudservice {

constexpr char CompactTime[] = "yyyyMMddHHmmss";
bool isCompactTime(const QJsonValue& text);  // QDateTime's own reading costs more than the rest of a small request

// The body must name the login's account in a block such as {"commonAccountInfo": {"account": ...}}.
void requireAccountBlock(const JsonCall& call, const char* block, const char* key);

QStringList texts(const QJsonValue& list);

QString lastId(const QString& path);
// The personal disk's own name for its root.
QString personalFolder(const QString& path);

// The folder at the end of a path; the root for an empty one and for the fixed catalog itself.
QString folderAt(const Space& space, const QString& path, const QString& fixedCatalog);
QString pathOf(const Space& space, const QString& folderId, const QString& fixedCatalog);

// A piece of a list, as a number and a size of pages ask for it. Pages count from 1.
QVector<Node> pageOf(const QVector<Node>& nodes, const QJsonObject& pageInfo);

// What both describe of an upload that is to begin; the caller has set space, community and parentId.
QJsonObject announceUpload(JsonCall& call, Upload upload, const QJsonObject& content);
// How far one upload has come, as taskList asks for it.
QJsonObject uploadStates(JsonCall& call);
QJsonObject downloadAddress(JsonCall& call, const Node& node);

// Starts a batch task of the type that the body names. The target is only asked for by those that need one.
struct Target {
    Space& space;
    QString folder;
};
QJsonObject startTask(JsonCall& call, Space& from, const std::function<Target()>& target);
bool onlyReads(const JsonCall& call);  // such a task leaves its source as it is
// A batch task's state. Each of its entries that failed has a reason.
QJsonObject taskDetail(JsonCall& call);

}  // namespace cloudservice
