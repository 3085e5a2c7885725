#include "db/openscans.h"

#include "db/clouddb.h"
#include "platform/lasting.h"

const Table<OpenScan>& openScans() {
    using Scan = OpenScan;
    static const auto& table =
        *new Table<Scan>("OpenScans",
                         {
                             {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Scan::id>()},
                             {"request", "TEXT", NoSelector, field<&Scan::request>()},
                             {"accountId", "INTEGER", NoSelector, field<&Scan::accountId>()},
                             {"operType", "INTEGER", NoSelector, field<&Scan::operType>()},
                             {"nodeId", "INTEGER", NoSelector, field<&Scan::nodeId>()},
                             {"localPath", "TEXT", NoSelector, field<&Scan::localPath>()},
                             {"name", "TEXT", NoSelector, field<&Scan::name>()},
                             {"root", "TEXT", NoSelector, field<&Scan::root>()},
                             {"isHeld", "INTEGER DEFAULT 0", NoSelector, field<&Scan::isHeld>()},
                             {"sid", "TEXT", NoSelector, field<&Scan::sid>()},
                             {"reached", "INTEGER DEFAULT 0", NoSelector, field<&Scan::reached>()},
                             {"card", "TEXT", NoSelector, field<&Scan::card>()},
                         },
                         {{"idxOpenScansRequest", "request"}});
    return table;
}

namespace openscans {

static CloudDb& store() { return *CloudDb::instance(); }

// Changes that couldn't be written yet, by request. The store's lock guards them.
static QHash<QString, Change>& due() { return lasting<due>(); }

template <class... Values>
static Scans where(const QString& condition, const Values&... values) {
    Scans scans;
    openScans().fetch(store(), scans, "WHERE " + condition, values...);
    return scans;
}

// Returns the first column of the rows that the statement finds.
template <class... Values>
static QStringList column(const QString& statement, const Values&... values) {
    QStringList found;
    SqlQuery rows(store().db());
    for (rows.run(statement, values...); rows.next();) found << rows.stringValue(0);
    return found;
}

int count(int account) { return column("SELECT COUNT(*) FROM OpenScans WHERE accountId=?", account).value(0).toInt(); }
QString latestRequest(int account) {
    return column("SELECT max(request) FROM OpenScans WHERE accountId=?", account).value(0);
}
QStringList requests(int account, OperType type) {
    QStringList keys =
        column("SELECT request FROM OpenScans WHERE accountId=? AND operType=? GROUP BY request ORDER BY min(id)",
               account, int(type));
    for (const QString& key : due().keys(Remove)) keys.removeAll(key);
    return keys;
}
Scans of(const QString& request) { return where("request=? ORDER BY id", request); }
Scans of(OperType type) { return where("operType=?", int(type)); }
bool isUploadDue(const QString& path) {
    const QString condition = "operType=? AND instr(?, rtrim(localPath, '/') || '/')=1 LIMIT 1";
    return !where(condition, int(OperUpload), path + '/').isEmpty();
}

bool isHeld(const QString& request) {
    if (due().contains(request)) return due()[request] == Hold;
    return column("SELECT max(isHeld) FROM OpenScans WHERE request=?", request).value(0) == "1";
}

void change(const QString& request, Change change) {
    due()[request] = change;
    if (change == Remove ? store().run("DELETE FROM OpenScans WHERE request=?", request)
                         : store().run("UPDATE OpenScans SET isHeld=? WHERE request=?", int(change), request))
        due().remove(request);
}
void writeDue() {
    const auto step = store().hold();
    const auto all = due();
    for (auto each = all.begin(); each != all.end(); ++each) change(each.key(), *each);
}

void remove(const OpenScan& scan) {
    store().run("DELETE FROM OpenScans WHERE id=? AND request=?", scan.id, scan.request);
}
void reach(const OpenScan& scan, int node) {
    store().run("UPDATE OpenScans SET reached=? WHERE id=? AND request=?", node, scan.id, scan.request);
}
void leaveOut(const OpenScan& scan, const QString& names) {
    store().run("UPDATE OpenScans SET name=ifnull(name,'')||? WHERE id=? AND request=?", names, scan.id, scan.request);
}
QString leftOut(const OpenScan& scan) {
    return column("SELECT name FROM OpenScans WHERE id=? AND request=?", scan.id, scan.request).value(0);
}

}  // namespace openscans
