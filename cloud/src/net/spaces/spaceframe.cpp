/*
 * Sends the requests that several kinds of spaces have in common and reads their answers. A
 * SpaceFacts table holds what differs between them: route, body keys and the requests to use. An
 * operation builds its body from the account block, sends it as a Call, and hands the result out
 * through reference parameters next to a result code. Batch work takes two steps: startBatchTask()
 * yields a task id, and queryAsyncTask() asks for that task's state and turns refused entries into
 * one code through TaskFailures. The functions in namespace spaces build the requests and convert
 * JSON values.
 */
#include "net/spaces/spaceframe.h"

#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "base/records/namedmembers.h"
#include "base/refused.h"
#include "base/text/convert.h"
#include "base/text/errorcodemanagement.h"
#include "net/classic/answers.h"

namespace {

constexpr int SecurePort = 443;

// Reads the answer to an upload request: either an address for the bytes, or that the service has them already. Returns
// Failed if the answer is incomplete.
qint64 readUploadResult(const QJsonObject& result, CloudNetUploadResponse& response) {
    QJsonObject content;
    // Takes the first entry that isn't empty. If there is none, content stays empty, and the
    // missing contentID leads to the refusal below.
    for (const QJsonValue& entry : result["newContentIDList"].toArray()) {
        content = entry.toObject();
        if (!content.isEmpty()) break;
    }
    const QString contentId = content["contentID"].toString(), name = content["contentName"].toString();
    const QString taskId = result["uploadTaskID"].toString(), url = result["redirectionUrl"].toString();
    // toString() gives an empty string for a JSON number or boolean, so isNeedUpload counts only
    // as the text "0" or "1". Anything else is refused instead of being taken as "no upload
    // needed".
    const QString needed = content["isNeedUpload"].toString();

    const bool isNeeded = needed == "1";
    // The address, the task id and the name are required only if bytes have to be sent. With "0",
    // a contentID is enough.
    const bool lacksAddress = isNeeded && (taskId.isEmpty() || url.isEmpty() || name.isEmpty());
    if ((!isNeeded && needed != "0") || contentId.isEmpty() || lacksAddress)
        return REFUSED(net::Failed) << " uploadResult error| uploadTaskID = " << taskId
                                    << "| has redirectionUrl = " << !url.isEmpty() << "| contentID = " << contentId
                                    << "| fileName = " << name << "| isNeedUpload = " << needed;
    // Nothing is written to response before all checks have passed. Without a name in the answer,
    // contentName keeps its former value; if no upload is needed, uploadTaskID and redirectionUrl
    // do too.
    response.isNeedUpload = isNeeded;
    response.contentID = contentId;
    if (!name.isEmpty()) response.contentName = name;
    if (isNeeded) {
        response.uploadTaskID = taskId;
        response.redirectionUrl = url;
    }
    return net::Success;
}

// Entries may also report success: TaskFailures::add() decides which of them count.
void addReasons(const QJsonArray& entries, spaces::TaskFailures& failures) {
    for (const QJsonValue& entry : entries) failures.add(net::codeText(entry.toObject()["reason"]));
}

}  // namespace

// Keeps a pointer to facts, not a copy, so the table has to outlive this object. A test endpoint
// takes precedence over the route that is looked up for the module.
SpaceNet::SpaceNet(const SpaceFacts& facts, const QString& account) : CloudNetBase(account), m_facts(&facts) {
    m_businessType = facts.businessType;
    std::optional<net::Endpoint> address = net::testEndpoint(facts.ports);
    if (!address) {
        QString secure, plain;
        getRoouterAddr(QString::fromLatin1(facts.module), secure, plain);
        address = net::Endpoint::parse(secure, SecurePort);
        if (address->base.isEmpty()) return;  // without a route, the classic API's address is used
    }
    m_baseUrl = address->base;
    m_port = address->port;
}

// ---- bodies ----

QJsonObject SpaceNet::accountBlock() {
    const QString account = ownerName();
    // The name of the block and the key of the account inside it both come from the facts, so one
    // function serves all the spaces: {block: {key: account, "accountType": type}}.
    return {{m_facts->accountBlock,
             QJsonObject{{m_facts->accountKey, account}, {"accountType", m_accountData.getCloudAccountType()}}}};
}

// Starts from the account block and leaves out an empty space id or path, so the service doesn't
// receive them as empty strings.
QJsonObject SpaceNet::bodyFor(const QString& spaceId, const QString& path) {
    QJsonObject body = accountBlock();
    if (!spaceId.isEmpty()) body[m_facts->spaceKey] = spaceId;
    if (!path.isEmpty()) body["path"] = path;
    return body;
}

// ---- operations that the spaces share ----

qint64 SpaceNet::askUploadUrl(const Request& type, const CloudNetUploadRequestParam& param, const QString& spaceId,
                              const HashProgress& progress, const Complete& complete,
                              CloudNetUploadResponse& response) {
    // Login is checked first, so that the file isn't read for a request that can't be sent.
    // readFileFacts() then has to run before the body is built, which needs the size, the digest
    // and the modification time.
    if (const qint64 refused = checkLogin(type)) return refused;
    qint64 size = 0;
    if (const qint64 unreadable = readFileFacts(param, progress, response, size)) return unreadable;

    QJsonObject body = bodyFor(spaceId, param.serverPath);
    // An empty seqNo gets a new UUID at every call. A caller whose repeated request has to carry
    // the same number must pass it in.
    body["seqNo"] = param.seqNo.isEmpty() ? getUUID() : param.seqNo;
    body["fileCount"] = 1;
    body["totalSize"] = size;
    body["manualRename"] = param.manualRename;
    // Where the description of the file belongs differs between the spaces, so it goes to
    // complete() together with the body. Nothing else here puts it into the body.
    complete(body, {{"contentName", CXFileInfo(param.localPath).fileName()},
                    {"contentSize", size},
                    {"contentDesc", ""},
                    {"contentTAGList", ""},
                    {"digest", response.fileDigest},
                    {"extInfo", QJsonObject{{"modifyTime", DateTimeToCompactString(response.fileModifyTime)}}}});
    Reply reply;
    // reply is declared before the call because both the stop condition and send() work with it.
    if (const qint64 code = send(type, Call(body).unless(stopOf(param, response, reply)), reply)) return code;
    // A missing node becomes an empty object here. It's reported as Failed below, since an upload
    // can't go on without its result.
    const QJsonObject result = reply.json["uploadResult"].toObject();
    if (!result.isEmpty()) return readUploadResult(result, response);
    CLOUD_LOG(level::critical) << " Node of \"uploadResult\" not found.";
    return net::Failed;
}

// One of the two addresses is enough, so after Success either of them may still be empty. The
// caller's strings are changed only if at least one was found.
qint64 SpaceNet::askDownloadUrl(const Request& type, const QJsonObject& body, QString& url, QString& cdnUrl) {
    return send(type, Call(body).reading([&](const Reply& reply) {
        const QString found = reply.json["downloadURL"].toString();
        const QString foundCdn = reply.json["extInfo"].toObject()["cdnDownloadUrl"].toString();
        if (found.isEmpty() && foundCdn.isEmpty()) {
            CLOUD_LOG(level::critical) << " downloadURL and CDN URL are empty.";
            return net::Failed;
        }
        url = found;
        cdnUrl = foundCdn;
        return net::Success;
    }));
}

qint64 SpaceNet::getSyncUploadTaskInfo(const QSharedPointer<CloudFile>& task,
                                       QSharedPointer<CloudNetUploadInfo>& info) {
    QJsonArray tasks;
    // Without a task, an empty taskList is sent.
    if (task) {
        tasks.append(QJsonObject{
            {"taskID", task->gettaskId()}, {"contentID", task->getsid()}, {"path", task->getserverFilePath()}});
    }
    QJsonObject body = accountBlock();
    body["taskList"] = tasks;
    Reply reply;
    const qint64 code = send(*m_facts->uploadTask, Call(body), reply);
    const QJsonArray found = reply.json["uploadTaskInfos"].toArray();
    // Success doesn't prove that info was filled: if the answer has no task or more than one, the
    // code is returned and info stays as it was. A caller that passed null has to check it for
    // null afterwards.
    if (code != net::Success || found.size() != 1) return code;

    const QJsonObject entry = found[0].toObject();
    const QJsonObject file = entry["fileUploadInfos"].toArray()[0].toObject();
    // An object that the caller passed in is reused, and its fields that aren't set below keep
    // their values.
    if (!info) info = QSharedPointer<CloudNetUploadInfo>::create();
    info->taskID = entry["taskID"].toString();
    info->url = entry["uploadURL"].toString();
    info->contentID = file["contentID"].toString();
    info->contentName = file["fName"].toString();
    info->contentSize = spaces::number(file["contentSize"]);
    info->recvSize = spaces::number(file["pgs"]);
    return code;
}

// Fetches one page and passes its entries to take() in the order of the answer. Asking for further
// pages is up to the caller, who can compare total with what has arrived. After a failed request
// total is unchanged and take() isn't called.
qint64 SpaceNet::askPage(const Request& type, const QJsonObject& body, const char* totalKey, int& total,
                         const char* listKey, const std::function<void(const QJsonObject& entry)>& take) {
    Reply reply;
    if (const qint64 code = send(type, Call(body), reply)) return code;
    total = int(spaces::number(reply.json[QLatin1String(totalKey)]));
    for (const QJsonValue& entry : reply.json[QLatin1String(listKey)].toArray()) take(entry.toObject());
    return net::Success;
}

// The space's id goes into both id fields, and the business type is the one that the constructor
// took from the facts.
void SpaceNet::placeMember(CloudFileBase& member, const QString& spaceId) const {
    member.setpsid(spaceId);
    member.setbusinessRootSid(spaceId);
    member.businessType = m_businessType;
}

qint64 SpaceNet::startBatchTask(const Request& type, const opCloudContentReq& request, const QJsonObject& body,
                                QString& taskId) {
    Call call(body);
    // A request that brings its own route goes to that address instead of the one chosen in the
    // constructor, but only with routeMode 0.
    if (request.routeMode == 0 && !request.routeUrl.isEmpty())
        call.to(net::Endpoint::parse(request.routeUrl, SecurePort));
    return send(type, call.reading([&](const Reply& reply) {
        taskId = reply.json["taskID"].toString();
        // An answer without a task id counts as Failed, because queryAsyncTask() would have
        // nothing to ask for.
        return qint64(taskId.isEmpty() ? net::Failed : net::Success);
    }));
}

// Fills info and returns the outcome of the task, not just of the query. So info can hold valid
// progress although the returned code is an error.
qint64 SpaceNet::queryAsyncTask(const QString& taskId, AsyncTaskInfo& info, QString) {
    QJsonObject body = accountBlock();
    body["taskID"] = taskId;
    Reply reply;
    if (const qint64 code = send(*m_facts->taskState, Call(body), reply)) return code;

    const QJsonObject task = reply.json["batchOprTask"].toObject();
    if (task.isEmpty()) return net::Failed;  // with Success, the caller would wait for the task for ever
    READ_MEMBERS(task, info, taskType, taskStatus, taskResultCode, progress, contentNum);

    spaces::TaskFailures failures;
    // The lists may be inside the task or beside it in the answer. The task's own list wins; the
    // outer one is read only if the inner one is missing or empty, so no entry is counted from
    // both.
    for (const char* key : {"catalogList", "contentList"}) {
        const QJsonArray entries = task[QLatin1String(key)].toArray();
        addReasons(entries.isEmpty() ? reply.json[QLatin1String(key)].toArray() : entries, failures);
    }
    info.failNum = failures.count;
    // Without a resultCode the task counts as successful so far. explain() has to see the result
    // before changeErrorCode() does, since it compares it with the service's own number.
    const QString result = net::codeText(task["resultCode"]);
    return changeErrorCode(failures.explain(result.isEmpty() ? net::Success : net::resultOfNumber(result)));
}

qint64 SpaceNet::queryCloudDetail(const QString& spaceId, const QString& accountUserId,
                                  QMap<QString, QString>& details) {
    // Not all spaces have a request for details; without one, nothing is sent.
    if (!m_facts->detail) return net::Failed;
    Call call(QJsonObject{{m_facts->detailKey, spaceId}, {"accountUserId", accountUserId}});
    call.with("x-DeviceInfo", AccountNetConfig::instance()->values().deviceInfo);
    return send(*m_facts->detail, call.reading([&](const Reply& reply) {
        const QJsonObject found = reply.json["data"].toObject()["groupDetail"].toObject();
        // Adds to the map: a key that is already there gets the new value, and others stay.
        for (auto it = found.begin(); it != found.end(); ++it) details[it.key()] = net::codeText(it.value());
        return net::Success;  // also without details: only the caller knows whether it needs them
    }));
}

// Splits the sent ids into done and failed. With ids a, b, b, c and b refused, done becomes a, c
// and b is appended to failed. If the whole request failed, all ids are appended to failed and
// done isn't touched. The lists are taken by value because they are cleaned up here.
qint64 SpaceNet::sortOut(qint64 code, QStringList ids, QStringList refused, QStringList& done, QStringList& failed) {
    for (QStringList* list : {&ids, &refused}) {
        dealQstringList(*list);
        list->removeAll(QString());
        list->removeDuplicates();  // else an id that was sent twice and refused once would also count as done
    }
    // failed is appended to and done is replaced, so a caller can gather the failures of several
    // requests in one list, but not the successes.
    failed += code == net::Success ? refused : ids;
    if (code != net::Success) return code;
    removeDuplicate(ids, refused);
    done = ids;
    // A request that succeeded without a single id being done is still reported as Failed.
    return ids.isEmpty() ? net::Failed : net::Success;
}

namespace spaces {

// ---- Requests of families and groups ----

Request jsonRequest(const char* name, const char* path) {
    // The common base of upload and batch requests. The functions below add how refusals are
    // translated.
    return Request(name, path)
        .envelope(Request::Envelope::ClassicJson)
        .login(Request::Login::HasToken)
        .header("x-yun-svc-type", "2");
}

Request uploadUrlRequest(const char* name, const char* path) {
    return classic::retryUploadAddress(jsonRequest(name, path).translate(classic::translateRefusal));
}

Request batchTaskRequest(const char* name, const char* path) {
    return jsonRequest(name, path).translate(classic::translateTaskLimit);
}

Request detailRequest(const char* name, const char* path) {
    // Doesn't build on jsonRequest(): it has no envelope and sends just the login headers, so the
    // content type has to be named here.
    return Request(name, path)
        .login(Request::Login::HasToken)
        .headers(Request::HeaderSet::LoginOnly)
        .header("Content-Type", "application/json;charset=utf-8")
        .repeatable();
}

// ---- batch tasks of the service ----

qint64 readReason(const QString& reason) {
    // Text that isn't a number also converts to 0. Without isNumber, any unknown text would
    // therefore pass as success.
    bool isNumber = false;
    const qint64 code = reason.toLongLong(&isNumber);
    return isNumber && code == 0 ? net::Success : getErrCode(reason);
}

// Counts each reason that isn't success, but keeps only the first one that explains something. A
// firstReason of 0 means that none has been kept yet.
void TaskFailures::add(const QString& reason) {
    const qint64 code = readReason(reason);
    if (code == net::Success) return;
    ++count;
    // If readReason() doesn't know a text, it returns Failed. That explains nothing, so it isn't kept. But a number is
    // the service's own reason, even if it equals Failed.
    bool isNumber = false;
    reason.toLongLong(&isNumber);
    if (firstReason == 0 && (isNumber || code != net::Failed)) firstReason = code;
}

// Replaces the general "some failed" result by the kept reason. With firstReason 1234, a result of
// 5 becomes 1234, while 7 stays 7. With no reason kept, 5 stays 5.
qint64 TaskFailures::explain(qint64 result) const {
    constexpr qint64 SomeFailed = 5;
    return result == SomeFailed && firstReason != 0 ? firstReason : result;
}

// ---- lists and values ----

QJsonArray idList(const QStringList& ids) {
    QJsonArray list;
    for (const QString& id : ids) {
        if (!id.isEmpty()) list.append(id);
    }
    return list;
}

// If no usable id is left, the key is omitted instead of being sent with an empty list.
void addIds(QJsonObject& body, const char* key, const QStringList& ids) {
    const QJsonArray list = idList(ids);
    if (!list.isEmpty()) body[QLatin1String(key)] = list;
}

QDateTime time(const QJsonValue& fourteenDigits) { return fromCompactString(fourteenDigits.toString()); }

// Going through QVariant accepts a number as well as its text: both 12 and "12" give 12. A missing
// or unreadable value gives 0.
qint64 number(const QJsonValue& value) { return value.toVariant().toLongLong(); }

qint64 readEntries(const QJsonValue& list, const ReadEntry& read, QVector<CloudFileBasePtr>& nodes) {
    for (const QJsonValue& entry : list.toArray()) {
        const CloudFileBasePtr node = read(entry.toObject());
        // One unreadable entry fails the whole list, but the nodes read before it remain in nodes.
        // After Failed, the caller mustn't take them for the complete list.
        if (!node) return net::Failed;
        nodes.append(node);
    }
    return net::Success;
}

void addTexts(const QJsonValue& list, QStringList& texts) {
    for (const QJsonValue& text : list.toArray()) {
        // Values that aren't strings convert to an empty text, so they are skipped as well.
        if (!text.toString().isEmpty()) texts.append(text.toString());
    }
}

}  // namespace spaces
