#include "host/transfernotes.h"

#include <errno.h>
#include <sys/stat.h>

#include <QDirIterator>
#include <QHash>
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/mapped.h"
#include "cache/taskstatus.h"
#include "db/clouddiskdb.h"
#include "host/classictasks.h"
#include "host/workplace.h"
#include "platform/filetruth.h"

namespace {
// The same for a file or a folder under each of its names; empty: there is nothing.
QString identityOf(const QString& path) {
    struct stat facts;
    if (::lstat(QFile::encodeName(path).constData(), &facts) != 0 || S_ISLNK(facts.st_mode)) return {};
    qint64 since = createdNs(path);  // numbers are given again
    if (since == 0) since = modifiedMs(path).value_or(0);
    return QStringLiteral("%1 %2 %3").arg(facts.st_dev).arg(facts.st_ino).arg(since);
}

bool isIn(const QString& path, const QString& folder) { return path == folder || path.startsWith(folder + '/'); }

// Of what is called alike at the service two may want the same place here, one after the other.
bool isOfPlace(const QJsonObject& row, const QString& path, const QString& id) {
    const QString stopped = row["id"].toString();
    const bool isOther = row["path"] == path && stopped != id && !stopped.isEmpty() && !id.isEmpty();
    return !isOther && isIn(row["path"].toString(), path);
}

QSet<QString> lsidsOf(const TransferNotes::Tasks& tasks) {
    auto lsids = mapped<QSet<QString>>(tasks, &CloudFileBase::getlsid);
    lsids.remove({});  // of what has ended in the classic tree
    return lsids;
}

// A download has another name until it has come.
QString placeOf(const CloudFileBase& task) {
    const QString path = task.getlocalPath();
    return task.operType == OperUpload ? path : QFileInfo(path).path() + '/' + safeLocalName(task.getname());
}

QJsonObject rowOf(tasklist::Kind kind, const QString& path, const QString& id) {
    return {{"kind", kind}, {"name", QFileInfo(path).fileName()}, {"path", path}, {"id", id}};
}
}  // namespace

TransferNotes::TransferNotes()
    : m_place(QStringLiteral("%1/notes-%2.json")
                  .arg(ownFolder(DbBase::dataFolder()))
                  .arg(AccountManager::instance()->getCurrentUserID())) {
    QFile file(m_place);
    if (!file.exists()) return;
    const bool isOpen = file.open(QFile::ReadOnly);
    const QJsonDocument notes = QJsonDocument::fromJson(isOpen ? file.readAll() : QByteArray());
    for (const QJsonValue& stopped : notes["stopped"].toArray()) {
        QJsonObject row = stopped.toObject();
        row["isOld"] = true;  // from before this process
        m_stopped << row;
    }
    m_failed = notes["failed"].toObject();
    if (!notes.isObject()) m_stopped << QJsonObject{{"name", "what can't be read any more"}};
}

bool TransferNotes::isGone(const QString& path) {
    struct stat unused;
    if (path.contains(QChar::ReplacementCharacter)) return false;  // nobody can read its name
    return ::lstat(QFile::encodeName(path).constData(), &unused) != 0 && (errno == ENOENT || errno == ENOTDIR);
}

bool TransferNotes::save() {
    QFile before(m_place);
    if (m_stopped.isEmpty() && m_failed.isEmpty()) return !before.exists() || before.remove();
    const QByteArray notes = QJsonDocument({{"stopped", m_stopped}, {"failed", m_failed}}).toJson();
    if (before.open(QFile::ReadOnly) && before.readAll() == notes) return true;
    QSaveFile file(m_place);
    return file.open(QFile::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) &&
           file.write(notes) == notes.size() && commitWhole(file);
}

void TransferNotes::ask(tasklist::Kind kind, const QString& path, const QString& id) {
    m_asked << rowOf(kind, path, id);
    m_isAsking = true;
}

void TransferNotes::haveAsked(bool isAllTaken) {
    m_isAsking = false;
    if (!isAllTaken) return;
    for (const QJsonValue& asked : qAsConst(m_asked))
        forget([&](const QJsonObject& row) {
            const QString id = asked["id"].toString();
            const bool isSameId = !id.isEmpty() && row["id"] == id;  // it may come under another name
            const bool isMeant = isSameId || isOfPlace(row, asked["path"].toString(), id);
            return row["isOld"].toBool() && row["kind"] == asked["kind"] && isMeant;
        });
}

// ---- What was stopped

void TransferNotes::forget(const std::function<bool(const QJsonObject& row)>& isMeant) {
    QJsonArray rest;
    for (const QJsonValue& row : qAsConst(m_stopped))
        if (!isMeant(row.toObject())) rest << row;
    m_stopped = rest;
}

// What lies in a folder counts with that.
void TransferNotes::addStopped(const Tasks& chosen) {
    const QSet<QString> lsids = lsidsOf(chosen);
    for (const Task& task : chosen) {
        const Tasks parts = TaskKeeper::of(task).partsOf(task);
        const bool isAnyLeft = std::any_of(parts.begin(), parts.end(), TaskKeeper::isLeft);
        if (!isAnyLeft || lsids.contains(task->getplsid()) || lsids.contains(task->getsourceLsid())) continue;
        QJsonObject row = rowOf(tasklist::kindOf(task), placeOf(*task), task->getsid());
        row["LSID"] = task->getlsid();
        m_stopped << row;
    }
}

bool TransferNotes::hasStoppedIn(const Task& task) const {
    return std::any_of(m_stopped.begin(), m_stopped.end(), [&](const QJsonValue& row) {
        return row["kind"] == tasklist::kindOf(task) && isOfPlace(row.toObject(), task->getlocalPath(), task->getsid());
    });
}

void TransferNotes::forgetArrived(const Tasks& chosen) {
    Tasks arrived;
    for (const Task& task : chosen)
        if (task->nodeType == NodeFile && task::state(task->status) == task::State::Finished) arrived << task;
    const QSet<QString> lsids = lsidsOf(arrived);
    forget([&](const QJsonObject& row) { return lsids.contains(row["LSID"].toString()); });
}

void TransferNotes::addUntaken(const Tasks& taken) {
    for (const QJsonValue& asked : qAsConst(m_asked)) {
        const QString id = asked["id"].toString(), path = asked["path"].toString();
        const auto isIt = [&](const Task& task) {
            const bool isSameId = !id.isEmpty() && task->getsid() == id;
            return tasklist::kindOf(task) == asked["kind"].toInt() && (isSameId || isIn(placeOf(*task), path));
        };
        if (std::none_of(taken.begin(), taken.end(), isIt)) m_stopped << asked;
    }
}

void TransferNotes::addUnfound() {
    if (!m_isAsking && classictasks::hasFoundAll()) return;
    for (const QJsonValue& asked : qAsConst(m_asked)) {
        const auto isSame = [&](const QJsonValue& row) {
            return !row["isOld"].toBool() && row["kind"] == asked["kind"] && row["path"] == asked["path"];
        };
        if (std::none_of(m_stopped.begin(), m_stopped.end(), isSame)) m_stopped << asked;
    }
    if (m_asked.isEmpty()) m_stopped << QJsonObject{{"name", "what was still to be found in folders"}};
}

void TransferNotes::clear(const Tasks& chosen, const QStringList& names, QStringList& unknown) {
    const QSet<QString> lsids = lsidsOf(chosen);
    forget([&](const QJsonObject& row) {
        const QString name = row["name"].toString();
        unknown.removeAll(name);
        return names.contains(name) || lsids.contains(row["LSID"].toString());
    });
}

// ---- What couldn't go up

void TransferNotes::noteFailed(const Tasks& uploads) {
    QJsonObject failed;
    for (const Task& task : uploads) {
        if (task::isOver(task->status)) continue;
        const QString path = task->getlocalPath();
        const QString now = TaskKeeper::hasFailed(task) ? identityOf(path) : QString();
        const QString identity = now.isEmpty() ? m_failed[path].toString() : now;
        if (!identity.isEmpty()) failed[path] = identity;
    }
    m_failed = failed;
}

TransferNotes::Tasks TransferNotes::renamed(const Tasks& uploads) const {
    QHash<QString, Task> gone;
    for (const Task& task : uploads) {
        const QString path = task->getlocalPath(), identity = m_failed[path].toString();
        if (!identity.isEmpty() && isGone(path)) gone[identity] = task;
    }
    Tasks found;
    const auto look = [&](const QString& path) {
        if (const Task task = gone.take(identityOf(path))) found << task;
    };
    for (const QJsonValue& row : m_asked) {
        const QString path = row["path"].toString();
        if (gone.isEmpty() || row["kind"] != tasklist::Uploads) continue;
        look(path);
        QDirIterator below(path, QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
        while (!gone.isEmpty() && below.hasNext()) look(below.next());
    }
    return found;
}
