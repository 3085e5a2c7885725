// Requests of the classic API that list, create, rename, move and delete folders and files.
#include <algorithm>

#include "service/api/classic.h"
#include "service/api/endpoints.h"

namespace cloudservice {

static const QString RootCatalog = "00019700101000000001";
static const QString TimeForm = "yyyyMMddHHmmss";

bool isForSafeBox(const XmlCall& call) { return call.request.path.endsWith("/saes_safeBox.ISafeBox"); }

Space& spaceOf(const XmlCall& call) {
    if (!isForSafeBox(call)) return call.backend.spaces.personal(call.account.name);
    if (!call.backend.accounts.isSafeBoxOpen(call.account.name, call.request.header("x-app-sessionid")))
        throw Refusal{Problem::SafeBoxClosed, "the safe-box session is missing or no longer valid"};
    return call.backend.spaces.safeBox(call.account.name);
}

Api::XmlHandler inside(const char* element, const Api::XmlHandler& handler) {
    return [=](XmlCall& call) {
        // The new call differs only in its body. It shares `answer` and `result`, so what the
        // handler adds lands in the real answer. The lambda keeps the pointer `element`, not the
        // text, so pass a string literal.
        XmlCall inner{call.backend, call.request, call.account, call.body.firstChildElement(element),
                      call.answer,  call.result};
        refuseIf(inner.body.isNull(), QString("<%1> is missing").arg(element));
        handler(inner);
    };
}

void requireOwn(const XmlCall& call, const QDomElement& parent, const char* element) {
    // A missing element counts as an empty text. The element is only compared; spaceOf() picks the
    // space by the login's account, not by this text.
    refuseIf(parent.firstChildElement(element).text() != call.account.name,
             QString("<%1> isn't the login's account").arg(element));
}
void requireOwn(const XmlCall& call, const char* element) { requireOwn(call, call.body, element); }

QString fromCatalogId(const QString& id) { return id == RootCatalog ? Space::Root : id; }
QString toCatalogId(const QString& id) { return id == Space::Root ? RootCatalog : id; }

QStringList readList(const QDomElement& list, const char* item) {
    QStringList result;
    for (QDomElement entry = list.firstChildElement(item); !entry.isNull(); entry = entry.nextSiblingElement(item))
        result += entry.text();
    // A missing list is refused even though it gave no items, while an empty one passes with
    // length="0". The lengths are compared as texts, so two items need "2", not "02".
    refuseIf(list.isNull() || list.attribute("length") != QString::number(result.size()),
             QString("a list of <%1> is missing or its length is wrong").arg(item));
    return result;
}

void describe(const XmlCall& call, QDomElement parent, const Node& node) {
    QDomElement info = addElement(parent, node.isFolder ? "catalogInfo" : "contentInfo");
    const auto add = [&](const char* name, const QString& text) { addText(info, name, text); };
    add("parentCatalogId", toCatalogId(node.parentId));
    add("updateTime", node.updated.toString(TimeForm));
    if (node.isFolder) {
        add("catalogID", toCatalogId(node.id));
        add("catalogName", node.name);
        add("catalogType", "0");
        add("createTime", node.created.toString(TimeForm));
        add("isFixedDir", "0");
        return;
    }
    add("contentID", node.id);
    add("contentName", node.name);
    add("contentSuffix", node.extension());
    add("contentSize", QString::number(node.size()));
    add("uploadTime", node.created.toString(TimeForm));
    // Folders have returned above, so only files get here, and their content must not be null.
    add("digest", node.content->digest(Digest::Md5));
    const QString thumbnail = call.backend.thumbnail(node, call.request.secure);
    if (thumbnail.isEmpty()) return;
    for (const char* name : {"thumbnailURL", "bigthumbnailURL", "presentURL", "presentLURL", "presentHURL"})
        add(name, thumbnail);
}

static QVector<Node> sorted(const XmlCall& call, QVector<Node> nodes, bool folders) {
    nodes.erase(std::remove_if(nodes.begin(), nodes.end(), [&](const Node& node) { return node.isFolder != folders; }),
                nodes.end());
    const qint64 by = call.number(folders ? "catalogSortType" : "contentSortType");
    const auto order = [&](const Node& a, const Node& b) {
        // 1 sorts by name, 3 by size and any other number by the time of the update. Names are
        // compared by character codes, so "B" comes before "a".
        return by == 1 ? a.name < b.name : by == 3 ? a.size() < b.size() : a.updated < b.updated;
    };
    std::stable_sort(nodes.begin(), nodes.end(), order);
    // Turning the whole list round also turns round entries that are equal: A and B with the same
    // size become B, A.
    if (call.number("sortDirection") == 1) std::reverse(nodes.begin(), nodes.end());
    return nodes;
}

void listCatalog(XmlCall& call) {
    requireOwn(call, "MSISDN");
    const QVector<Node> children = spaceOf(call).children(fromCatalogId(call.text("catalogID")));
    const qint64 filter = call.number("filterType");  // 0 both, 1 folders, 2 files
    QVector<Node> nodes;
    // Folders come before files in one list, so a page can span both. Only the sort type of a kind
    // that is wanted is read, so a request with filter 2 may omit catalogSortType.
    if (filter != 2) nodes += sorted(call, children, true);
    if (filter != 1) nodes += sorted(call, children, false);

    // Entries are numbered from 1. A startNumber of -1 means the first entry, an endNumber of -1 the last one.
    const qint64 first = call.number("startNumber"), last = call.number("endNumber");
    refuseIf(first == 0 || last == 0 || (last > 0 && last < first), "startNumber and endNumber count from 1");
    // Turns the range into indexes from `begin` up to but not including `end`. With 3 folders and
    // 5 files, 2 to 4 gives 1 and 4: the last two folders and the first file. -1 to -1 gives 0 and
    // 8, thus all entries. A start just after the last entry, here 9, gives two empty lists.
    const int begin = int(std::max<qint64>(first, 1)) - 1;
    const int end = last < 0 ? nodes.size() : int(std::min<qint64>(last, nodes.size()));

    QDomElement result = addElement(call.result, "getDiskResult");
    addText(result, "nodeCount", QString::number(nodes.size()));
    QDomElement catalogs = addElement(result, "catalogList"), contents = addElement(result, "contentList");
    for (int at = begin; at < end; ++at) describe(call, nodes[at].isFolder ? catalogs : contents, nodes[at]);
    for (QDomElement list : {catalogs, contents}) list.setAttribute("length", list.childNodes().size());
    // In the example, an end of 4 out of 8 entries gives "0", as more entries follow.
    addText(result, "isCompleted", end >= nodes.size() ? "1" : "0");
}

// Creates a folder. If it exists and manualRename is 2, the answer describes the existing folder. Otherwise a name that
// is already in use is refused.
void createCatalog(XmlCall& call) {
    requireOwn(call, "ownerMSISDN");
    const QString name = call.text("newCatalogName"), parent = fromCatalogId(call.text("parentCatalogID"));
    const Added added = spaceOf(call).addFolder(parent, name, Conflict::Refuse);
    // A file with this name is refused even if manualRename is 2, as only a folder can stand for
    // the one that was asked for.
    if (added.existed && (!added.node.isFolder || call.optional("manualRename") != "2"))
        throw Refusal{Problem::NameTaken, "the folder has a " + name};
    describe(call, call.result, added.node);
}

namespace {

void renameCatalog(XmlCall& call) {
    requireOwn(call, "MSISDN");
    Space& space = spaceOf(call);
    space.rename(space.getFolder(call.text("catalogID")).id, call.text("catalogName"));
}

void renameContent(XmlCall& call) {
    requireOwn(call, "MSISDN");
    spaceOf(call).rename(call.text("contentID"), call.text("contentName"));
}

// Calls `work` for each id. But if one of the ids is unknown, throws a Refusal before the first call.
void forEach(Space& space, const QStringList& ids, const std::function<void(const QString&)>& work) {
    refuseIf(ids.isEmpty(), "there is nothing to do");
    // get() is called only for the Refusal it throws. `work` can still refuse later, and nothing
    // here takes back what it did for earlier ids.
    for (const QString& id : ids) space.get(id);
    for (const QString& id : ids) work(id);
}

void intoBin(XmlCall& call) {
    const QDomElement request = call.body.firstChildElement("mgtVirDirInfoReq");
    requireOwn(call, request, "account");
    refuseIf(request.firstChildElement("opr").text() != "2" ||
                 request.firstChildElement("virCatalogID").text() != "00019700101000000054",
             "only the bin's catalog takes files, with opr 2");
    Space& space = spaceOf(call);
    // readList() refuses a missing list, so both must be there; to bin only files, the catalog
    // list is sent empty with length="0".
    forEach(space,
            readList(request.firstChildElement("catalogIDList"), "catalogID") +
                readList(request.firstChildElement("contentIDList"), "contentID"),
            [&](const QString& id) { space.trash(id); });
}

void move(XmlCall& call) {
    requireOwn(call, "MSISDN");
    Space& space = spaceOf(call);
    // The target is looked up before the first move, so a refusal here leaves everything in place.
    // It may be the root, hence the conversion of its id.
    const QString target = space.getFolder(fromCatalogId(call.text("newCatalogID"))).id;
    forEach(space,
            readList(call.body.firstChildElement("contentInfoList"), "ID") +
                readList(call.body.firstChildElement("catalogInfoList"), "ID"),
            [&](const QString& id) { space.move(id, target); });
}

void details(XmlCall& call) {
    requireOwn(call, "ownerMSISDN");
    describe(call, call.result, fileNamedBy(call));
}

}  // namespace

void addCatalogs(Api& api) {
    api.xml("ICatalog", "getDisk", listCatalog);
    // createCatalog() finds its fields in the inner element, so it needs inside(); getDisk has
    // them directly in the operation's element.
    api.xml("ICatalog", "createCatalogExt", inside("createCatalogExtReq", createCatalog));
    api.xml("ICatalog", "updateCatalogInfo", renameCatalog);
    api.xml("ICatalog", "mgtVirDirInfo", intoBin);
    api.xml("ICatalog", "moveContentCatalog", move);
    api.xml("IContent", "updateContentInfo", renameContent);
    api.xml("IContent", "getContentInfo", details);
}

}  // namespace cloudservice
