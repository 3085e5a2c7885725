#include "host/transfernotes.h"

#include <QFileInfo>
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "db/clouddiskdb.h"
#include "host/classictasks.h"
#include "host/workplace.h"
#include "platform/filetruth.h"

namespace {
// Returns the path that the file has in the end. Until a download has finished, its local file has another name.
QString placeOf(const CloudFileBase& task) {
    const QString path = task.getlocalPath();
    return task.operType == OperUpload ? path : QFileInfo(path).path() + '/' + safeLocalName(task.getname());
}

QJsonObject rowOf(tasklist::Kind kind, const QString& path, const QString& id) {
    return {{"kind", kind}, {"name", QFileInfo(path).fileName()}, {"path", path}, {"id", id}};
}
QJsonObject rowOf(const TaskKeeper::Task& task) {
    return rowOf(tasklist::kindOf(task), placeOf(*task), task->operType == OperUpload ? QString() : task->getsid());
}

// Returns whether two rows stand for different items of the cloud. They can have the same local path, if two items of
// the same name were downloaded one after the other.
bool areNamesakes(const QJsonValue& one, const QJsonValue& other) {
    const QString id = one["id"].toString(), otherId = other["id"].toString();
    return id != otherId && !id.isEmpty() && !otherId.isEmpty();
}

// Returns whether two rows stand for the same item of the cloud in the same local folder. Their paths can differ,
// because a download gets a number if its name is taken.
bool areOneDownload(const QJsonValue& one, const QJsonValue& other) {
    const QString id = one["id"].toString();
    const auto folderOf = [](const QJsonValue& row) { return QFileInfo(row["path"].toString()).path(); };
    return !id.isEmpty() && id == other["id"].toString() && folderOf(one) == folderOf(other);
}

bool isIn(const QJsonValue& row, const QJsonValue& folder) {
    const QString path = row["path"].toString(), above = folder["path"].toString();
    const bool isIt = path == above ? !areNamesakes(row, folder) : areOneDownload(row, folder);
    return row["kind"] == folder["kind"] && (isIt || path.startsWith(above + '/'));
}
}  // namespace

TransferNotes::TransferNotes()
    : m_place(QStringLiteral("%1/stopped-%2.json")
                  .arg(ownFolder(DbBase::dataFolder()))
                  .arg(AccountManager::instance()->getCurrentUserID())) {
    QFile file(m_place);
    if (!file.exists()) return;
    const bool isOpen = file.open(QFile::ReadOnly);
    const QJsonDocument list = QJsonDocument::fromJson(isOpen ? file.readAll() : QByteArray());
    m_stopped = list.array();
    if (!list.isArray()) m_stopped << QJsonObject{{"name", "what can't be read any more"}};
}

bool TransferNotes::save() {
    QJsonArray all = m_stopped;
    for (const QJsonValue& row : qAsConst(m_before)) all << row;
    if (all.isEmpty()) return !QFile::exists(m_place) || QFile::remove(m_place);
    const QByteArray list = QJsonDocument(all).toJson();
    QSaveFile file(m_place);
    return file.open(QFile::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) &&
           file.write(list) == list.size() && commitWhole(file);
}

void TransferNotes::ask(tasklist::Kind kind, const QString& path, const QString& id) {
    const QJsonObject asked = rowOf(kind, path, id);
    QJsonArray others;
    for (const QJsonValue& row : qAsConst(m_stopped)) (isIn(row, asked) ? m_before : others) << row;
    m_stopped = others;
    m_asked << asked;
    m_isAsking = true;
}

void TransferNotes::haveAsked(bool isAllTaken) {
    m_isAsking = false;
    for (const QJsonValue& row : qAsConst(m_before))
        if (!isAllTaken) m_stopped << row;
    m_before = {};
}

void TransferNotes::add(const QJsonObject& row) {
    const auto isAbove = [&](const QJsonValue& noted) { return isIn(row, noted); };
    if (std::none_of(m_stopped.begin(), m_stopped.end(), isAbove)) m_stopped << row;
}

void TransferNotes::addStopped(const Tasks& chosen) {
    for (const TaskKeeper::Task& task : chosen) {
        const Tasks parts = TaskKeeper::of(task).partsOf(task);
        if (std::any_of(parts.begin(), parts.end(), TaskKeeper::isLeft)) add(rowOf(task));
    }
}

void TransferNotes::addUnfound() {
    if (!m_isAsking && classictasks::hasFoundAll()) return;
    for (const QJsonValue& asked : qAsConst(m_asked)) add(asked.toObject());
    if (m_asked.isEmpty()) m_stopped << QJsonObject{{"name", "what was still to be found in folders"}};
}

void TransferNotes::addUntaken(const Tasks& taken) {
    for (const QJsonValue& asked : qAsConst(m_asked)) {
        const auto isOfIt = [&](const TaskKeeper::Task& task) { return isIn(rowOf(task), asked); };
        if (std::any_of(taken.begin(), taken.end(), isOfIt)) continue;
        QJsonObject row = asked.toObject();
        row[tasklist::IsInterrupted] = true;
        add(row);
    }
}

bool TransferNotes::hasStoppedIn(const TaskKeeper::Task& task) const {
    QJsonObject folder = rowOf(task);
    folder["path"] = task->getlocalPath();
    return std::any_of(m_stopped.begin(), m_stopped.end(), [&](const QJsonValue& row) { return isIn(row, folder); });
}

void TransferNotes::clear(const QStringList& names, QStringList& unknown) {
    QJsonArray others;
    for (const QJsonValue& row : qAsConst(m_stopped)) {
        const QString name = row["name"].toString();
        if (!names.contains(name)) others << row;
        unknown.removeAll(name);
    }
    m_stopped = others;
}
