#include "openrequest.h"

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

// Who works on a request, by the era in which he began: one whose era is over adds nothing any more.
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

// Whose notes a full disk has kept. Guarded by the store's lock.
QSet<QString>& givenUp() { return lasting<givenUp>(); }
void giveUp(const QStringList& requests) {
    for (const QString& key : requests)
        if (!store().run("DELETE FROM OpenScans WHERE request=?", key)) givenUp().insert(key);
}

// The same for whether they are held.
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
    if (isWanted() && (!m_mayGoWellLater || (m_hasListener && !m_isDiskFull))) giveUp({m_key});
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

void OpenRequest::holdAll(int account, Direction direction, bool isHeld) {
    const auto step = store().hold();
    for (const QString& key : leftOf(account, direction)) hold(key, isHeld);
}

bool OpenRequest::isHeld() const {
    if (held().contains(m_key)) return held()[m_key];
    SqlQuery rows(store().db());
    rows.run("SELECT max(isHeld) FROM OpenScans WHERE request=?", m_key);
    return rows.next() && rows.intValue(0) == 1;
}

// In one step, so that nobody pauses or starts everything in between.
int OpenRequest::admit(const QVector<CloudFileBasePtr>& entries, const std::function<int()>& add) const {
    const auto step = store().hold();
    if (!isHeld()) return add();
    for (const CloudFileBasePtr& entry : entries) entry->status = task::status(task::State::Held, m_direction);
    const int code = add();
    book().pause(TreeEntries::keys(idsOf(entries)));  // what was there already would go on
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
    m_mayGoWellLater = m_mayGoWellLater || m_isDiskFull || !isFinal;
}

OpenRequest::Scans OpenRequest::left() {
    Scans scans;
    if (m_isMine) openScans().fetch(store(), scans, "WHERE request=? ORDER BY id", m_key);
    return scans;
}

void OpenRequest::goOn(const OpenScan& done, Scans& found) {
    const auto step = store().hold();  // whoever stops everything gives up the notes under it
    if (isWanted()) replace(done, found);
}

void OpenRequest::reach(const OpenScan& due, int node) {
    if (due.id != -1) store().run("UPDATE OpenScans SET reached=? WHERE id=? AND request=?", node, due.id, due.request);
}

void OpenRequest::replace(const OpenScan& done, Scans& found) {
    DbTransaction transaction(store());
    const bool isHeld = this->isHeld();
    // A full disk may have taken its note back, and the number is another request's by now.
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
    for (OpenScan& scan : found) scan.id = -1;  // nothing of it has been noted
}
