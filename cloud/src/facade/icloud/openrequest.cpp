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
OperType operTypeOf(Direction direction) { return direction == Direction::Up ? OperUpload : OperDownload; }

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
    if (isWanted() && (!m_maySucceedLater || (m_hasListener && !m_isDiskFull)))
        openscans::change(m_key, openscans::Remove);
    endWork(m_key, m_era);
}

QStringList OpenRequest::leftOf(int account, Direction direction) {
    const auto step = store().hold();
    return openscans::requests(account, operTypeOf(direction));
}

QVector<QString> OpenRequest::localPaths(int account, Direction direction) {
    const bool isUp = direction == Direction::Up;
    const QVector<int> entries = isUp ? tree().uploadList(account) : tree().downloadList(account);
    auto paths = mapped<QVector<QString>>(tree().at(entries), &CloudFileBase::getlocalPath);
    for (const OpenScan& scan : openscans::of(operTypeOf(direction)))
        if (scan.accountId == account)
            paths << (isUp ? scan.localPath : scan.localPath + '/' + safeLocalName(scan.name));
    return paths;
}

void OpenRequest::changeAll(int account, Direction direction, openscans::Change change) {
    const auto step = store().hold();
    for (const QString& key : leftOf(account, direction)) openscans::change(key, change);
}

void OpenRequest::leaveOut(const QVector<CloudFileBasePtr>& uploads) {
    const Scans due = uploads.isEmpty() ? Scans() : openscans::of(OperUpload);
    if (due.isEmpty()) return;
    QHash<QPair<QString, int>, QString> names;  // by the files' local folder and the node above their target folder
    for (const CloudFileBasePtr& file : uploads) {
        const QString path = file->getlocalPath();
        const int slash = path.lastIndexOf('/');
        if (const CloudFileBasePtr target = tree().at(file->realDownloadId))
            names[{path.left(slash), target->pid}] += path.mid(slash);
    }
    for (const OpenScan& scan : due)
        if (const QString clicked = names.value({QDir::cleanPath(scan.localPath), scan.nodeId}); !clicked.isEmpty())
            openscans::leaveOut(scan, clicked);
}

QVector<CloudFileBasePtr> OpenRequest::notLeftOut(const OpenScan& scan, const QVector<CloudFileBasePtr>& files) const {
    QSet<QString> clicked;
    for (const QString& name : openscans::leftOut(scan).split('/', Qt::SkipEmptyParts))
        clicked << QDir::cleanPath(scan.localPath) + '/' + name;
    return filtered(files, [&](const CloudFileBasePtr& file) { return !clicked.contains(file->getlocalPath()); });
}

// Holds the store's lock all the time. Otherwise a "pause all" could come between isHeld() and add(), and miss these
// transfers.
int OpenRequest::admit(const QVector<CloudFileBasePtr>& entries, const std::function<int()>& add) const {
    const auto step = store().hold();
    if (!openscans::isHeld(m_key)) return add();
    for (const CloudFileBasePtr& entry : entries) entry->status = task::status(task::State::Held, m_direction);
    const int code = add();
    // If a file was in the list already, add() has started its old entry. Pauses this entry, too.
    book().pause(TreeEntries::keys(idsOf(entries)));
    return code;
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

OpenRequest::Scans OpenRequest::left() { return m_isMine ? openscans::of(m_key) : Scans(); }

void OpenRequest::goOn(const OpenScan& done, Scans& found) {
    // Without this lock, a "stop all" could delete the request's rows after isWanted(), and replace() would add new
    // ones.
    const auto step = store().hold();
    if (isWanted()) replace(done, found);
}

void OpenRequest::replace(const OpenScan& done, Scans& found) {
    DbTransaction transaction(store());
    const bool isHeld = openscans::isHeld(m_key);
    openscans::remove(done);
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
