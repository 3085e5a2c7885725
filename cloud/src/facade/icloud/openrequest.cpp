#include "openrequest.h"

#include <QDir>
#include <QHash>
#include <QSet>

#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "base/mapped.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "classictree.h"
#include "platform/lasting.h"

using classic::tree;

namespace {

CloudDb& store() { return *CloudDb::instance(); }
TaskBook& book() { return tree().entries().book(); }
int operTypeOf(Direction direction) { return direction == Direction::Up ? OperUpload : OperDownload; }

// The requests that threads are working on, each with its era. When that era has ended, the thread adds nothing more,
// so another thread may continue the request.
Guarded<QHash<QString, Era>>& workers() { return lasting<workers>(); }
bool beginWork(const QString& request, Era era) {
    const auto eras = workers().hold();
    if (eras->value(request) == era) return false;
    eras->insert(request, era);
    return true;
}
void endWork(const QString& request, Era era) {
    if (const auto eras = workers().hold(); eras->value(request) == era) eras->remove(request);
}

// Requests that were given up, but whose rows couldn't be deleted, for example because the local disk is full. leftOf()
// leaves them out, and writeDue() tries again. The store's lock guards them.
QSet<QString>& givenUp() { return lasting<givenUp>(); }
void giveUp(const QStringList& requests) {
    for (const QString& key : requests)
        if (!store().run("DELETE FROM OpenScans WHERE request=?", key)) givenUp().insert(key);
}

// New values of isHeld that couldn't be written to the rows yet, by request. The store's lock guards them.
QHash<QString, bool>& held() { return lasting<held>(); }
void hold(const QString& request, bool isHeld) {
    if (store().run("UPDATE OpenScans SET isHeld=? WHERE request=?", int(isHeld), request))
        held().remove(request);
    else
        held()[request] = isHeld;
}

}  // namespace

static const std::shared_ptr<void>& searches() {
    static const auto& only = *new std::shared_ptr<void>(std::make_shared<char>());
    return only;
}
std::shared_ptr<void> OpenRequest::search() { return searches(); }
bool OpenRequest::isAnySearching() { return searches().use_count() > 1; }

OpenRequest::OpenRequest(Direction direction)
    : m_direction(direction), m_era(book().era(direction)), m_key(newTaskLsid()), m_hasListener(true) {
    beginWork(m_key, m_era);
}

OpenRequest::OpenRequest(Direction direction, const QString& key, Era era)
    : m_direction(direction), m_era(era), m_key(key), m_hasListener(false), m_isMine(beginWork(key, m_era)) {}

OpenRequest::~OpenRequest() {
    if (!m_isMine) return;
    const auto step = store().hold();
    if (isWanted() && (!m_maySucceedLater || (m_hasListener && !m_isDiskFull))) giveUp({m_key});
    endWork(m_key, m_era);
}

QStringList OpenRequest::leftOf(int account, Direction direction) {
    QStringList keys;
    const auto step = store().hold();
    SqlQuery rows(store().db());
    rows.run("SELECT request FROM OpenScans WHERE accountId=? AND operType=? GROUP BY request ORDER BY min(id)",
             account, operTypeOf(direction));
    while (rows.next())
        if (const QString key = rows.stringValue(0); !givenUp().contains(key)) keys << key;
    return keys;
}

QVector<QString> OpenRequest::localPaths(int account, Direction direction) {
    const bool isUp = direction == Direction::Up;
    const QVector<int> entries = isUp ? tree().uploadList(account) : tree().downloadList(account);
    auto paths = mapped<QVector<QString>>(tree().at(entries), &CloudFileBase::getlocalPath);
    Scans due;
    openScans().fetch(store(), due, "WHERE accountId=? AND operType=?", account, operTypeOf(direction));
    for (const OpenScan& scan : qAsConst(due))
        paths << (isUp ? scan.localPath : scan.localPath + '/' + safeLocalName(scan.name));
    return paths;
}

void OpenRequest::giveUpAll(int account, Direction direction) {
    const auto step = store().hold();
    giveUp(leftOf(account, direction));
}

void OpenRequest::clickAll(int account, Direction direction, bool isHeld) {
    const auto step = store().hold();
    for (const QString& key : leftOf(account, direction)) hold(key, isHeld);
}

void OpenRequest::leaveOut(const QVector<CloudFileBasePtr>& uploads) {
    Scans due;
    if (!uploads.isEmpty()) openScans().fetch(store(), due, "WHERE operType=?", OperUpload);
    if (due.isEmpty()) return;
    QHash<QPair<QString, int>, QString> names;  // by the files' local folder and the node above their target folder
    for (const CloudFileBasePtr& file : uploads) {
        const QString path = file->getlocalPath();
        const int slash = path.lastIndexOf('/');
        if (const CloudFileBasePtr target = tree().at(file->realDownloadId))
            names[{path.left(slash), target->pid}] += path.mid(slash);
    }
    for (const OpenScan& scan : qAsConst(due))
        if (const QString clicked = names.value({QDir::cleanPath(scan.localPath), scan.nodeId}); !clicked.isEmpty())
            store().run("UPDATE OpenScans SET name=ifnull(name,'')||? WHERE id=?", clicked, scan.id);
}

QVector<CloudFileBasePtr> OpenRequest::notLeftOut(const OpenScan& scan, const QVector<CloudFileBasePtr>& files) const {
    QSet<QString> clicked;
    SqlQuery rows(store().db());
    rows.run("SELECT name FROM OpenScans WHERE id=? AND request=?", scan.id, m_key);
    if (rows.next())
        for (const QString& name : rows.stringValue(0).split('/', Qt::SkipEmptyParts))
            clicked << QDir::cleanPath(scan.localPath) + '/' + name;
    return filtered(files, [&](const CloudFileBasePtr& file) { return !clicked.contains(file->getlocalPath()); });
}

bool OpenRequest::isHeld() const {
    if (held().contains(m_key)) return held()[m_key];
    SqlQuery rows(store().db());
    rows.run("SELECT max(isHeld) FROM OpenScans WHERE request=?", m_key);
    return rows.next() && rows.intValue(0) == 1;
}

// Holds the store's lock all the time. Otherwise a "pause all" could come between isHeld() and add(), and miss these
// transfers.
int OpenRequest::admit(const QVector<CloudFileBasePtr>& entries, const std::function<int()>& add) const {
    const auto step = store().hold();
    if (!isHeld()) return add();
    for (const CloudFileBasePtr& entry : entries) entry->status = task::status(task::State::Held, m_direction);
    const int code = add();
    // If a file was in the list already, add() has started its old entry. Pauses this entry, too.
    book().pause(TreeEntries::keys(idsOf(entries)));
    return code;
}

void OpenRequest::writeDue() {
    const auto step = store().hold();
    giveUp(std::exchange(givenUp(), {}).values());
    const auto due = held();
    for (auto request = due.begin(); request != due.end(); ++request) hold(request.key(), *request);
}

bool OpenRequest::isWanted() const {
    return book().era(m_direction) == m_era &&
           !book().isShut(m_direction == Direction::Up ? Gate::StopUploads : Gate::StopDownloads);
}

void OpenRequest::hasFailed(qint64 code) {
    if (m_hasListener && result::isUnreachable(code)) m_outOfReach = code;
    const bool isFinal = task::isOfService(code) || task::isLasting(code);
    m_isDiskFull = m_isDiskFull || code == task::DiskFull;
    m_maySucceedLater = m_maySucceedLater || m_isDiskFull || !isFinal;
}

OpenRequest::Scans OpenRequest::left() {
    Scans scans;
    if (m_isMine) openScans().fetch(store(), scans, "WHERE request=? ORDER BY id", m_key);
    return scans;
}

void OpenRequest::goOn(const OpenScan& done, Scans& found) {
    // Without this lock, a "stop all" could delete the request's rows after isWanted(), and replace() would add new
    // ones.
    const auto step = store().hold();
    if (isWanted()) replace(done, found);
}

void OpenRequest::reach(const OpenScan& due, int node) {
    if (due.id != -1) store().run("UPDATE OpenScans SET reached=? WHERE id=? AND request=?", node, due.id, due.request);
}

void OpenRequest::replace(const OpenScan& done, Scans& found) {
    DbTransaction transaction(store());
    const bool isHeld = this->isHeld();
    // Compare the request, too: after a rollback (local disk full) another request's row may have this id.
    if (done.id != -1) store().run("DELETE FROM OpenScans WHERE id=? AND request=?", done.id, m_key);
    const int account = found.isEmpty() ? int(Tree::NoNode) : tree().accountId(found.first().nodeId);
    for (OpenScan& scan : found) {
        scan.request = m_key;
        scan.accountId = account;
        if (const CloudFileBasePtr node = tree().at(scan.nodeId)) scan.sid = node->getsid();
        scan.operType = operTypeOf(m_direction);
        scan.isHeld = isHeld;
        scan.id = openScans().insert(store(), scan);
    }
    if (transaction.commit()) return;
    for (OpenScan& scan : found) scan.id = -1;  // the rollback has removed their rows
}
