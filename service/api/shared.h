#pragma once
// Functions for the requests for files of families and groups. These requests name a folder by a path of ids with "/"
// between them. The path begins with a fixed catalog, which stands for the root folder and is itself a path of ids.
#include "service/api/api.h"

namespace cloudservice {

constexpr char CompactTime[] = "yyyyMMddHHmmss";
// Returns whether a text has the form CompactTime. QDateTime::fromString() would take longer than the rest of a small
// request.
bool isCompactTime(const QJsonValue& text);

// Throws a Refusal unless the body names the account that is logged in, in a block such as {"commonAccountInfo":
// {"account": ...}}.
void requireAccountBlock(const JsonCall& call, const char* block, const char* key);

QStringList texts(const QJsonValue& list);

QString lastId(const QString& path);
// Returns the id of the folder at the end of a path on the personal disk. An empty path stands for the root folder.
QString personalFolder(const QString& path);

// Returns the id of the folder at the end of a path. The path begins with `fixedCatalog`, the root folder's path. An
// empty path stands for the root folder, too.
QString folderAt(const Space& space, const QString& path, const QString& fixedCatalog);
QString pathOf(const Space& space, const QString& folderId, const QString& fixedCatalog);

// Returns the page of a list that pageInfo asks for. The first page has number 1.
QVector<Node> pageOf(const QVector<Node>& nodes, const QJsonObject& pageInfo);

// Begins an upload to a family or group and returns the answer. The caller has set the upload's space, community and
// parentId. `content` is the part of the body that describes the file.
QJsonObject announceUpload(JsonCall& call, Upload upload, const QJsonObject& content);
// Tells how many bytes of the uploads in the body's taskList have arrived.
QJsonObject uploadStates(JsonCall& call);
QJsonObject downloadAddress(JsonCall& call, const Node& node);

// Starts a batch task of the type that the body names. `target` is only called for types that need a target folder.
struct Target {
    Space& space;
    QString folder;
};
QJsonObject startTask(JsonCall& call, Space& from, const std::function<Target()>& target);
bool onlyReads(const JsonCall& call);  // true for copies: the account then only has to be a reader of the source
// Returns the answer about a batch task's state. It has a reason for each file or folder that failed.
QJsonObject taskDetail(JsonCall& call);

}  // namespace cloudservice
