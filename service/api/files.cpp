// Requests of the PDS API for lists of files, their sizes, revisions and download addresses.
#include "service/api/files.h"

#include "service/api/endpoints.h"

namespace cloudservice {

// Answers JSON requests about stored files. A handler gets its space from spaceOf(), which judges
// by the request's path, site and headers, then reads nodes from that space. describe() turns a
// node into a list entry and download() into an answer with an address; both take the content hash
// by way of hashName() and digestNamed(). Two kinds of paging exist: list() goes on after a given
// item, while listBin() and revisions() count items through Page. addFiles() ties the handlers to
// their addresses.
bool isShared(const JsonCall& call) { return call.request.path.startsWith("/dynamic/"); }

Space& spaceOf(const JsonCall& call) {
    const Request& request = call.request;
    // This comes before the header check, so requests for families and groups do without
    // x-yun-api-version.
    if (isShared(call)) return call.backend.spaces.sharedFor(call.account.name, call.text("groupId"));
    refuseIf(request.header("x-yun-api-version").isEmpty(), "the header x-yun-api-version is missing");
    if (request.site == "mount") return mountedSpace(call);
    const QString session = request.header("x-yun-sbox-session-id");
    if (session.isEmpty()) {
        // Session and module type 101 must come together. Either one without the other is refused,
        // so a client that means the safe box never gets an answer from the personal disk.
        refuseIf(request.header("x-yun-module-type") == "101",
                 "module type 101 is the safe box's and needs its session");
        return call.backend.spaces.personal(call.account.name);
    }
    refuseIf(request.header("x-yun-module-type") != "101", "a safe-box session needs module type 101");
    if (!call.backend.accounts.isSafeBoxOpen(call.account.name, session))
        throw Refusal{Problem::SafeBoxClosed, "the safe-box session is no longer valid"};
    return call.backend.spaces.safeBox(call.account.name);
}

QString hashName(const JsonCall& call) {
    // For families and groups the service uses the hash algorithm that the client names in the request.
    if (isShared(call)) return call.text("contentHashAlgorithm").toUpper();
    const AccountDetails& details = call.account.details;
    return call.request.site == "mount" ? details.mountHashAlgorithm : details.hashAlgorithm;
}

// Case doesn't matter here, so "sha256" and "SHA256" give the same digest. Other names, such as
// "MD5", are refused, although Digest has more values than these two.
Digest digestNamed(const QString& name) {
    if (name.compare("SHA1", Qt::CaseInsensitive) == 0) return Digest::Sha1;
    if (name.compare("SHA256", Qt::CaseInsensitive) == 0) return Digest::Sha256;
    throw Refusal{Problem::BadRequest, "the hash algorithm is SHA1 or SHA256, not \"" + name + '"'};
}

static QJsonArray thumbnails(const JsonCall& call, const Node& node) {
    QJsonArray result;
    const QString address = call.backend.thumbnail(node, call.request.secure);
    // A node without a thumbnail address gets an empty array, not four broken addresses.
    if (address.isEmpty()) return result;
    // The style is appended with "&", so the address from the backend must already have a query
    // part.
    for (const char* style : {"Small", "Middle", "Big", "Large"})
        result += QJsonObject{{"style", style}, {"url", address + "&style=" + style}};
    return result;
}

QJsonObject describe(const JsonCall& call, const Node& node) {
    const QString form = "yyyyMMddHHmmss";
    QJsonObject result{{"fileId", node.id},
                       {"parentFileId", node.parentId},
                       {"name", node.name},
                       {"type", node.isFolder ? "folder" : "file"},
                       {"createdAt", node.created.toString(form)},
                       {"updatedAt", node.updated.toString(form)}};
    // Folders end here with six members. The lines below use node.content, which is only for
    // files, and a folder's entry needs no hash algorithm.
    if (node.isFolder) return result;
    const QString algorithm = hashName(call);
    result["size"] = node.size();
    result["fileExtension"] = node.extension();
    result["contentHashAlgorithm"] = algorithm;
    result["contentHash"] = QString(node.content->digest(digestNamed(algorithm)));
    result["thumbnailUrls"] = thumbnails(call, node);
    return result;
}

static void requirePage(bool isOfThisList, int size) {
    refuseIf(!isOfThisList || size < 1 || size > 200,
             "pageInfo has no cursor of this list, or a size outside 1 to 200");
}

Page::Page(const JsonCall& call, const QString& prefix) : m_prefix(prefix) {
    const QJsonObject page = call.body["pageInfo"].toObject();
    // The default is the member's initial value, 100, which is set before this body runs.
    size = page["pageSize"].toInt(size);
    const QString cursor = page["pageCursor"].toString();
    bool fits = cursor.startsWith(prefix);
    // With the prefix "after-", the cursor "after-200" gives first = 200. If the rest is no
    // number, toInt() clears `fits` and the request is refused. An empty cursor stands for the
    // first page, whether or not it passes as a number.
    if (fits) first = cursor.mid(prefix.size()).toInt(&fits);
    requirePage((fits || cursor.isEmpty()) && first >= 0, size);
}

QString Page::next(int count) const {
    // With 250 items and a size of 100, the cursors count 100, then 200, and the third page has
    // none as 300 isn't below 250. A list that ends exactly with a page gets no further, empty
    // page.
    return first + size < count ? m_prefix + QString::number(first + size) : QString();
}

namespace {

// Returns a number by which times can be sorted. toMSecsSinceEpoch() would be slower, as it looks up the time zone.
qint64 wallTime(const QDateTime& time) {
    constexpr qint64 Day = 24 * 60 * 60 * 1000;
    // The clock reading counts, not the moment: the number is the day times 86,400,000 plus the
    // milliseconds of that day. Times from different zones would be sorted by what their clocks
    // show.
    return time.date().toJulianDay() * Day + time.time().msecsSinceStartOfDay();
}

Space::Order orderOf(const QString& by, const QString& direction) {
    static const QHash<QString, std::function<qint64(const Node&)>> values{
        {"name", {}},
        {"size", [](const Node& node) { return node.size(); }},
        {"created_at", [](const Node& node) { return wallTime(node.created); }},
        {"updated_at", [](const Node& node) { return wallTime(node.updated); }}};
    const auto value = values.find(by.isEmpty() ? "updated_at" : by);
    refuseIf(value == values.end() || (direction != "ASC" && direction != "DESC" && !direction.isEmpty()),
             "there is no such order");
    // A missing direction counts as DESC, so a request without any order gets the latest update
    // first. The comparison is case-sensitive: "asc" is refused above.
    return {*value, direction != "ASC"};
}

QJsonObject page(const JsonCall& call, const QVector<Node>& nodes, const QString& next) {
    QJsonArray items;
    for (const Node& node : nodes) items += describe(call, node);
    return {{"items", items}, {"nextPageCursor", next}};
}

// Lists a folder in pages. The cursor of the next page tells the last item's place in the order, not a number of items.
// So no item is skipped when files are deleted between two requests.
QJsonValue list(JsonCall& call) {
    const Space::Order order = orderOf(call.body["orderBy"].toString(), call.body["orderDirection"].toString());
    const QJsonObject asked = call.body["pageInfo"].toObject();
    const int size = asked["pageSize"].toInt(100);
    const QString cursor = asked["pageCursor"].toString();
    std::optional<Space::Place> after;
    bool fits = cursor.isEmpty();
    // The cursor is "after-", the sort value, "-" and the name. "after-1024-a-b.txt" gives 1024
    // and "a-b.txt": the last section runs to the end, so hyphens in a name survive. The cursor
    // doesn't record the order, so the client has to repeat orderBy and orderDirection with it.
    if (!fits) after = {cursor.section('-', 1, 1).toLongLong(&fits), cursor.section('-', 2)};
    requirePage(fits && (cursor.isEmpty() || cursor.startsWith("after-")), size);
    const auto found = spaceOf(call).children(call.text("parentFileId"), order, after, size);
    // The name is added after arg() has run, so a "%1" within a name stays as it is.
    return page(call, found.nodes,
                found.end ? QString("after-%1-").arg(found.end->value) + found.end->name : QString());
}

QJsonValue listBin(JsonCall& call) {
    // The prefix is the same as in list(), but here a number of items follows it, as in
    // "after-100".
    const Page part(call, "after-");
    const QVector<Node> all = spaceOf(call).bin();
    return page(call, all.mid(part.first, part.size), part.next(all.size()));
}

QJsonValue exists(JsonCall& call) {
    Space& space = spaceOf(call);
    const auto node = space.child(space.getFolder(call.text("parentFileId")).id, call.text("fileName"));
    if (!node) return QJsonObject{{"exist", false}};
    return QJsonObject{{"exist", true}, {"fileType", node->isFolder ? "folder" : "file"}, {"fileId", node->id}};
}

// Counts the files below a folder. The request only has the folder's id. If the personal disk doesn't have the folder,
// it is looked for in the account's families and groups.
QJsonValue statistics(JsonCall& call) {
    const QString folder = call.text("fileId");
    Spaces& spaces = call.backend.spaces;
    Space* space = &spaceOf(call);
    // Only a request for the personal disk is led elsewhere; the safe box, the mounted drive and
    // shared spaces are compared by address and keep their own answer. If sharedWith() returns
    // null, the personal space stays and has to deal with the unknown id itself.
    if (space == &spaces.personal(call.account.name) && !space->find(folder))
        if (Space* const shared = spaces.sharedWith(call.account.name, folder)) space = shared;
    const Statistics sums = space->statistics(folder);
    return QJsonObject{
        {"totalSize", QString::number(sums.size)}, {"subFileCount", sums.files}, {"subDirCount", sums.folders}};
}

// Returns the answer to a request for a download address. `urlName` is the name of the member with the address, which
// isn't the same in all answers.
QJsonObject download(const JsonCall& call, const Node& node, const ContentPtr& content, const char* urlName) {
    // The same number of seconds goes into "expiration" and into the address, so the two agree.
    const int seconds = call.body["expireSec"].toInt(Addresses::Seconds);
    const QJsonObject audit{{"auditResult", node.audit}};
    QJsonObject result{{"fileId", node.id},
                       {"size", content->size()},
                       {"contentHash", QString(content->digest(digestNamed(hashName(call))))},
                       {"contentHashAlgorithm", hashName(call)},
                       {"expiration", QDateTime::currentDateTimeUtc().addSecs(seconds).toString(Qt::ISODateWithMs)},
                       {"metadataAuditInfo", audit},
                       {"contentAuditInfo", audit}};
    // For an audit result of 3 the answer keeps its other members and just lacks the address.
    if (node.audit != 3)
        result[urlName] = call.backend.downloadAddress(content, node.name, call.request.secure, false, seconds);
    return result;
}

// Callers may use the result's content without a further test, as folders are turned away here.
Node getFile(const JsonCall& call, const QString& id) {
    const Node node = spaceOf(call).get(id);
    if (node.isFolder) throw Refusal{Problem::NotFound, id + " is a folder"};
    return node;
}

QJsonValue downloadUrl(JsonCall& call) {
    const Node node = getFile(call, call.text("fileId"));
    return download(call, node, node.content, "url");
}

QJsonValue downloadUrls(JsonCall& call) {
    QJsonArray items;
    for (const QJsonValue& id : call.list("fileIds")) {
        try {
            const Node node = getFile(call, id.toString());
            items += download(call, node, node.content, "downloadUrl");
        } catch (const Refusal& refusal) {
            // A refusal becomes an entry with the id as it was sent, and the loop goes on. This
            // also holds for refusals that concern the whole request: a closed safe box gives an
            // error for each id.
            items += QJsonObject{{"fileId", id}, {"errCode", jsonCode(refusal)}};
        }
    }
    return QJsonObject{{"items", items}};
}

ContentPtr getRevision(const JsonCall& call, const Node& node) {
    const QString id = call.text("revisionId");
    for (const Revision& earlier : node.earlier)
        if (earlier.id == id) return earlier.content;
    throw Refusal{Problem::NotFound, "the file has no revision " + id};
}

QJsonValue revision(JsonCall& call) {
    const Node node = getFile(call, call.text("fileId"));
    // The old content goes out under the file's present name.
    return download(call, node, getRevision(call, node), "downloadUrl");
}

QJsonValue revisions(JsonCall& call) {
    const Node node = getFile(call, call.text("fileId"));
    // Page has no prefix here, so the cursor is the bare number, such as "100".
    const Page page(call);
    QJsonArray items;
    for (const Revision& earlier : node.earlier.mid(page.first, page.size))
        items += QJsonObject{{"revisionId", earlier.id},
                             {"fileId", node.id},
                             {"name", node.name},
                             {"size", earlier.content->size()},
                             {"updatedAt", earlier.time.toString("yyyyMMddHHmmss")}};
    return QJsonObject{{"items", items}, {"nextPageCursor", page.next(node.earlier.size())}};
}

QJsonValue restoreRevision(JsonCall& call) {
    const Node node = getFile(call, call.text("fileId"));
    // getRevision() runs before replace(), so an unknown revision is refused while the file is
    // still unchanged.
    return describe(call, spaceOf(call).replace(node.id, getRevision(call, node)));
}

}  // namespace

// The handlers are local to this source, so requests reach them only through the addresses entered
// here.
void addFiles(Api& api) {
    api.json("/file/list", list);
    api.json("/file/checkExists", exists);
    api.json("/file/statsDir", statistics);
    api.json("/file/getDownloadUrl", downloadUrl);
    api.json("/file/batchGetDownloadUrl", downloadUrls);
    api.json("/revision/getRevision", revision);
    api.json("/revision/listRevision", revisions);
    api.json("/revision/restoreRevision", restoreRevision);
    api.json("/recyclebin/list", listBin);
}

}  // namespace cloudservice
