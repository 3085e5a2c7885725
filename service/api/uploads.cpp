// Uploads by the PDS API. The client announces a file with its hash and its parts, sends each part to its own
// address, and then completes the upload. If the service already has the content, nothing needs to be sent.
#include <QRegularExpression>

#include "service/api/endpoints.h"
#include "service/api/files.h"

namespace cloudservice {
namespace {

constexpr int MostPartsARequest = 100;

QByteArray hashText(const JsonCall& call, const char* name, Digest kind) {
    const QByteArray hash = call.text(name).toUpper().toLatin1();
    const int length = kind == Digest::Md5 ? 32 : kind == Digest::Sha1 ? 40 : 64;
    refuseIf(hash.size() != length || QByteArray::fromHex(hash).toHex().toUpper() != hash,
             QString("\"%1\" is no hash of %2 digits").arg(name).arg(length));
    return hash;
}

void requireTime(const JsonCall& call, const char* name) {
    static const QRegularExpression form("^\\d{4}-\\d\\d-\\d\\dT\\d\\d:\\d\\d:\\d\\d\\.\\d{3}Z$");
    refuseIf(!form.match(call.text(name)).hasMatch(), QString("\"%1\" is no UTC time with milliseconds").arg(name));
}

struct Parts {
    qint64 unit = 0;  // size of each part except the last
    QVector<int> numbers;
    HashStates states;
};

// Reads the parts that a request names. Throws a Refusal unless they fit a file of this size: all parts have the same
// size, and only the last one may be shorter.
Parts readParts(const JsonCall& call, qint64 size, qint64 unit, Digest algorithm) {
    const QJsonArray list = call.list("partInfos");
    refuseIf(list.isEmpty() || list.size() > MostPartsARequest, "partInfos must name 1 to 100 parts");
    Parts parts;
    parts.unit = unit > 0 ? unit : qint64(list[0].toObject()["partSize"].toDouble());
    for (const QJsonValue& entry : list) {
        const QJsonObject part = entry.toObject();
        const int number = part["partNumber"].toInt();
        const qint64 offset = (number - 1) * parts.unit, partSize = qint64(part["partSize"].toDouble(-1));
        if (number < 1 || offset < 0 || (offset >= size && size > 0) || partSize != std::min(parts.unit, size - offset))
            throw Refusal{
                Problem::BadRequest,
                QString("part %1 of %2 bytes doesn't fit into a file of %3 bytes").arg(number).arg(partSize).arg(size)};
        parts.numbers += number;
        if (number == 1) continue;

        const QJsonObject context = part["parallelHashCtx"].toObject();
        const QJsonArray words = context["h"].toArray();
        refuseIf(
            qint64(context["partOffset"].toDouble()) != offset || words.size() != (algorithm == Digest::Sha1 ? 5 : 8),
            QString("part %1 lacks the hash's state at its start").arg(number));
        QVector<quint32> state;
        for (const QJsonValue& word : words) state += quint32(word.toDouble());
        parts.states[offset] = state;
    }
    return parts;
}

QJsonArray partAddresses(const JsonCall& call, const Upload& upload, const QVector<int>& numbers) {
    const bool cdn = call.request.header("x-yun-url-type") == "3";
    const bool secure = call.request.secure;
    QJsonArray result;
    for (const int number : numbers)
        result +=
            QJsonObject{{"partNumber", number},
                        {"uploadUrl", call.backend.partAddress(upload, number, false, secure)},
                        {"cdnUploadUrl", cdn ? call.backend.partAddress(upload, number, true, secure) : QString()}};
    return result;
}

QJsonObject created(const JsonCall& call, const Node& node, bool rapid, bool existed) {
    QJsonObject result{{"fileId", node.id},     {"parentFileId", node.parentId},
                       {"fileName", node.name}, {"type", node.isFolder ? "folder" : "file"},
                       {"rapidUpload", rapid},  {"exist", existed}};
    if (node.isFolder) return result;
    result["partInfos"] = QJsonArray();
    result["file"] = describe(call, node);
    return result;
}

Conflict conflict(const JsonCall& call) {
    const QString mode = call.body["fileRenameMode"].toString("auto_rename");
    if (mode == "refuse") return Conflict::Refuse;
    if (mode == "auto_rename" || mode == "force_rename") return Conflict::Rename;
    throw Refusal{Problem::BadRequest, "there is no fileRenameMode \"" + mode + '"'};
}

// Returns the id of the folder for a new file. For families and groups the root folder is "0", and the request can name
// an album instead of a folder.
QString parentOf(const JsonCall& call) {
    if (!isShared(call)) return call.text("parentFileId");
    const QString parent = call.text(call.body.contains("targetAlbumId") ? "targetAlbumId" : "parentFileId");
    return parent == "0" ? Space::Root : parent;
}

// Returns the file id that the client has sent. Throws a Refusal unless it is empty, or belongs to an existing file or
// to an upload that has begun.
QString knownId(const JsonCall& call, const Space& space, const QString& id) {
    if (id.isEmpty() || space.find(id)) return id;
    for (const Upload& upload : call.backend.uploads.of(call.account.name))
        if (upload.fileId == id) return id;
    throw Refusal{Problem::Other, "there is no file " + id, "02010105"};
}

QJsonObject createFile(const JsonCall& call) {
    Upload upload;
    upload.account = call.account.name;
    upload.space = &spaceOf(call);
    upload.parentId = upload.space->getFolder(parentOf(call)).id;
    upload.name = upload.askedName = call.text("name");
    Space::checkName(upload.name);
    upload.size = call.number("size");
    if (upload.size < 0) throw Refusal{Problem::BadName, QString::fromUtf8("文件大小必须大于0")};
    refuseIf(call.text("contentHashAlgorithm").compare(hashName(call), Qt::CaseInsensitive) != 0,
             "the route's hash algorithm is " + hashName(call));
    upload.algorithm = digestNamed(hashName(call));
    upload.hash = hashText(call, "contentHash", upload.algorithm);
    const bool wantsMd5 = call.account.details.userAssetFlag == 2 && !isShared(call);
    if (wantsMd5 || call.body.contains("contentMd5")) upload.md5 = hashText(call, "contentMd5", Digest::Md5);
    requireTime(call, "localCreatedAt");
    requireTime(call, "localUpdatedAt");
    const Parts parts = readParts(call, upload.size, 0, upload.algorithm);
    const qint64 count = parts.unit > 0 ? (upload.size + parts.unit - 1) / parts.unit : 1;
    refuseIf(parts.numbers[0] != 1 || parts.numbers.size() != std::min<qint64>(count, MostPartsARequest),
             "partInfos must begin with part 1 and name all, or the first 100");
    upload.states = parts.states;
    call.backend.requireRoom(call.account, *upload.space, upload.size);
    upload.fileId = knownId(call, *upload.space, call.body["fileId"].toString());

    const auto content = call.backend.spaces.contents.find(upload.algorithm, upload.hash, upload.size);
    const std::lock_guard lock(call.backend.naming);
    const Conflict whenTaken = conflict(call);
    const bool mayExist = call.body["fileRenameMode"].toString() != "force_rename";
    const auto there = upload.space->child(upload.parentId, upload.name);
    if (there && there->content && mayExist && upload.fileId.isEmpty()) {
        const bool same = there->size() == upload.size && there->content->digest(upload.algorithm) == upload.hash;
        if (same || whenTaken == Conflict::Refuse) return created(call, *there, false, true);
    }
    if (content) return created(call, call.backend.keep(upload, content), true, false);

    const auto replaced = upload.space->find(upload.fileId);
    upload.name = replaced ? replaced->name : upload.space->freeName(upload.parentId, upload.name);
    if (upload.fileId.isEmpty()) upload.fileId = randomHex(32);
    upload = call.backend.uploads.begin(upload, std::max<qint64>(parts.unit, 1));
    return {{"fileId", upload.fileId}, {"parentFileId", upload.parentId},
            {"fileName", upload.name}, {"type", "file"},
            {"uploadId", upload.id},   {"rapidUpload", false},
            {"exist", false},          {"partInfos", partAddresses(call, upload, parts.numbers)}};
}

QJsonObject createAny(const JsonCall& call) {
    const QString type = call.text("type");
    if (type == "file") return createFile(call);
    refuseIf(type != "folder", "a \"type\" is file or folder");
    const Added added = spaceOf(call).addFolder(call.text("parentFileId"), call.text("name"), conflict(call));
    return created(call, added.node, false, added.existed);
}

Upload getUpload(const JsonCall& call) {
    const auto upload = call.backend.uploads.find(call.text("uploadId"));
    if (!upload || upload->account != call.account.name || upload->fileId != call.text("fileId"))
        throw Refusal{Problem::NotFound, "there is no such upload"};
    return *upload;
}

QJsonValue uploadUrls(JsonCall& call) {
    const Upload upload = getUpload(call);
    const Parts parts = readParts(call, upload.size, upload.parts[0].size, upload.algorithm);
    call.backend.uploads.change(upload.id, [&](Upload& changed) {
        for (auto state = parts.states.begin(); state != parts.states.end(); ++state)
            changed.states[state.key()] = state.value();
    });
    return QJsonObject{
        {"fileId", upload.fileId}, {"uploadId", upload.id}, {"partInfos", partAddresses(call, upload, parts.numbers)}};
}

QJsonValue uploadedParts(JsonCall& call) {
    const Upload upload = getUpload(call);
    const Page page(call);
    QJsonArray received;
    for (int number = 1; number <= upload.parts.size(); ++number) {
        const UploadPart& part = upload.parts[number - 1];
        if (part.received)
            received += QJsonObject{{"partNumber", number}, {"partSize", part.size}, {"etag", '"' + part.etag + '"'}};
    }
    QJsonArray asked;
    for (int at = page.first; at < std::min(page.first + page.size, received.size()); ++at) asked += received[at];
    return QJsonObject{{"fileId", upload.fileId},
                       {"uploadId", upload.id},
                       {"uploadedParts", asked},
                       {"nextPageCursor", page.next(received.size())}};
}

QJsonObject completeOne(const JsonCall& call) {
    // A client that got no answer repeats the request. If the file is complete already, it only has to be described.
    if (const auto before = call.backend.uploads.finished(call.text("uploadId")))
        if (before->fileId == call.text("fileId")) return describe(call, spaceOf(call).get(before->fileId));

    const Upload upload = getUpload(call);
    const Digest algorithm = digestNamed(call.text("contentHashAlgorithm"));
    if (algorithm != upload.algorithm || hashText(call, "contentHash", algorithm) != upload.hash)
        throw Refusal{Problem::WrongHash, "the file was announced with another hash"};
    if (!upload.isComplete()) throw Refusal{Problem::Incomplete, "parts are missing"};
    return describe(call, call.backend.complete(upload));
}

// Calls `one` for each request in a batch. Each gets its own answer, so a refused one doesn't stop the others.
QJsonValue batch(JsonCall& call, const std::function<QJsonObject(const JsonCall&)>& one) {
    QJsonArray answers;
    for (const QJsonValue& entry : call.list("subRequestList")) {
        JsonCall single{call.backend, call.request, call.account, entry.toObject()["body"].toObject()};
        QJsonObject answer{{"id", entry.toObject()["id"]}};
        try {
            answer["data"] = one(single);
            answer["code"] = "0000";
        } catch (const Refusal& refusal) {
            answer["code"] = jsonCode(refusal);
            answer["message"] = refusal.message;
        }
        answers += answer;
    }
    return QJsonObject{{"subResponseList", answers}};
}

}  // namespace

void addUploads(Api& api) {
    api.json("/file/create", createAny);
    api.json("/file/batchCreate", [](JsonCall& call) { return batch(call, createAny); });
    api.json("/file/getUploadUrl", uploadUrls);
    api.json("/file/listUploadedParts", uploadedParts);
    api.json("/file/complete", completeOne);
    // For families and groups. An upload for a post in a group begins with the request that has "circle" in its path.
    api.json("/dynamic/file/create", createAny);
    api.json("/dynamic/circle/file/create", [](JsonCall& call) {
        call.text("dynamicId");
        return createAny(call);
    });
    api.json("/dynamic/file/getUploadUrl", uploadUrls);
    api.json("/dynamic/file/complete", completeOne);
    api.json("/file/batchComplete", [](JsonCall& call) { return batch(call, completeOne); });
}

}  // namespace cloudservice
