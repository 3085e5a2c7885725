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

QJsonObject rowOf(cloudcore::ListType kind, const QString& path, const QString& id) {
    return {{"kind", kind}, {"name", QFileInfo(path).fileName()}, {"path", path}, {"id", id}};
}
QJsonObject rowOf(const TaskKeeper::Task& task) {
    return rowOf(tasklist::kindOf(task), placeOf(*task), task->operType == OperUpload ? QString() : task->getsid());
}

// Two downloads can have the same local path, if they were requested one after the other. And one that is requested
// again can have another path, because it gets a number if its name is taken. So a download is recognised by its local
// folder and its id in the cloud, and only an upload by its path. A row's key is a text made of these, so that
// thousands of rows can be compared quickly.
QString keyOf(const QJsonValue& row, const QString& path, const QString& id = {}) {
    return QString::number(row["kind"].toInt()) + path + '\n' + id;
}
QString folderOf(const QString& path) { return path.left(qMax(0, path.lastIndexOf('/'))); }

// Returns the row's key, then those of the folders above it.
QStringList keysOf(const QJsonValue& row) {
    const QString path = row["path"].toString(), id = row["id"].toString();
    QStringList keys{id.isEmpty() ? keyOf(row, path) : keyOf(row, folderOf(path), id)};
    for (QString above = folderOf(path); !above.isEmpty(); above = folderOf(above)) keys << keyOf(row, above);
    return keys;
}

// A list of rows. It covers a row that is in the list, or lies in a folder of the list.
class RowSet {
public:
    explicit RowSet(const QJsonArray& rows) {
        for (const QJsonValue& row : rows) add(row);
    }
    void add(const QJsonValue& row) { m_keys << keysOf(row).first() << keyOf(row, row["path"].toString()); }
    bool covers(const QJsonValue& row) const {
        const QStringList keys = keysOf(row);
        return std::any_of(keys.begin(), keys.end(), [this](const QString& key) { return m_keys.contains(key); });
    }

private:
    QSet<QString> m_keys;
};

// Members that only the rows of expect() have: what the library had before the request. Later tasks have greater ids.
constexpr char Keeper[] = "keeper", LatestTask[] = "latestTask", LatestSearch[] = "latestSearch";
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
    // First the tasks that replace a note must be on the disk. Otherwise a power cut could take both.
    CloudDiskDb::instance()->flush();
    QJsonArray all = m_stopped;
    const RowSet stopped(m_stopped), expected(m_expected);
    for (const QJsonValue& row : qAsConst(m_expected))
        if (!stopped.covers(row)) all << row;
    for (const QJsonValue& row : qAsConst(m_before))
        if (!expected.covers(row)) all << row;
    if (all.isEmpty()) return !QFile::exists(m_place) || QFile::remove(m_place);
    const QByteArray list = QJsonDocument(all).toJson();
    QSaveFile file(m_place);
    return file.open(QFile::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) &&
           file.write(list) == list.size() && commitWhole(file) && writeNamesThrough(QFileInfo(m_place).path());
}

void TransferNotes::ask(cloudcore::ListType kind, const QString& path, const QString& id) {
    m_asked << rowOf(kind, path, id);
}

void TransferNotes::expect(const QVector<QString>& names, TaskKeeper::Kind kind) {
    if (!std::exchange(m_isAsking, true)) {
        const RowSet asked(m_asked);
        QJsonArray others;
        for (const QJsonValue& row : qAsConst(m_stopped)) (asked.covers(row) ? m_before : others) << row;
        m_stopped = others;
    }
    const QSet<QString> chosen(names.begin(), names.end());
    int latest = 0;
    for (const TaskKeeper::Task& task : TaskKeeper::all()[kind]->askedFor()) latest = qMax(latest, int(task->id));
    const QString search = kind == TaskKeeper::Classic ? classictasks::latestSearch() : QString();
    const QJsonArray before = std::exchange(m_expected, {});
    for (const QJsonValue& asked : qAsConst(m_asked)) {
        QJsonObject row = asked.toObject();
        const QString id = row["id"].toString();
        if (!chosen.contains(id.isEmpty() ? row["path"].toString() : id)) continue;
        row[tasklist::IsInterrupted] = true;
        row[Keeper] = kind;
        row[LatestTask] = latest;
        row[LatestSearch] = search;
        m_expected << row;
    }
    if (m_expected != before) save();
}

void TransferNotes::forgetTaken() {
    const auto isExpected = [](const QJsonValue& row) { return row.toObject().contains(Keeper); };
    if (std::none_of(m_stopped.begin(), m_stopped.end(), isExpected) || !CloudDiskDb::instance()->isOpen()) return;
    QMap<int, QHash<QString, int>> latest;  // by TaskKeeper::Kind and keysOf(): the greatest id of a task
    for (const TaskKeeper* keeper : TaskKeeper::all()) {
        QHash<QString, int>& ids = latest[keeper->kind()];
        for (const TaskKeeper::Task& task : keeper->askedFor())
            for (const QString& key : keysOf(rowOf(task))) ids[key] = qMax(ids[key], int(task->id));
    }
    const QString search = classictasks::latestSearch();
    const auto isTaken = [&](const QJsonObject& row) {
        const QString searchBefore = row[LatestSearch].toString();
        if (row[Keeper] == TaskKeeper::Classic && search > searchBefore) return true;
        if (!searchBefore.isEmpty()) return false;  // new tasks may be those of an earlier request for this folder
        const QHash<QString, int> ids = latest.value(row[Keeper].toInt());
        const int id = qMax(ids.value(keysOf(row).first()), ids.value(keyOf(row, row["path"].toString())));
        return id > row[LatestTask].toInt();
    };
    QJsonArray left;
    for (const QJsonValue& noted : qAsConst(m_stopped)) {
        QJsonObject row = noted.toObject();
        if (isExpected(row) && isTaken(row)) continue;
        for (const char* key : {Keeper, LatestTask, LatestSearch}) row.remove(key);
        left << row;
    }
    m_stopped = left;
    save();
}

void TransferNotes::haveAsked(bool isAllTaken) {
    m_isAsking = false;
    m_expected = {};
    for (const QJsonValue& row : qAsConst(m_before))
        if (!isAllTaken) m_stopped << row;
    m_before = {};
}

void TransferNotes::add(const QJsonArray& rows) {
    RowSet noted(m_stopped);
    for (const QJsonValue& row : rows) {
        if (noted.covers(row)) continue;
        noted.add(row);
        m_stopped << row;
    }
}

void TransferNotes::addStopped(const Tasks& chosen) {
    QJsonArray left;
    for (const TaskKeeper::Task& task : chosen) {
        const Tasks parts = TaskKeeper::of(task).partsOf(task);
        if (std::any_of(parts.begin(), parts.end(), TaskKeeper::isLeft)) left << rowOf(task);
    }
    add(left);
}

void TransferNotes::forget(const Tasks& files) {
    QSet<QString> keys;
    for (const TaskKeeper::Task& file : files) keys << keysOf(rowOf(file)).first();
    QJsonArray others;
    for (const QJsonValue& row : qAsConst(m_stopped))
        if (!keys.contains(keysOf(row).first())) others << row;
    m_stopped = others;
}

void TransferNotes::addUnfound() {
    if (!m_isAsking && classictasks::hasFoundAll()) return;
    add(m_asked);
    if (m_asked.isEmpty()) m_stopped << QJsonObject{{"name", "what was still to be found in folders"}};
}

bool TransferNotes::hasStoppedIn(const TaskKeeper::Task& task) const {
    if (m_known != m_stopped) {  // this is called for each task, so it mustn't go through all rows
        m_known = m_stopped;
        m_keys.clear();
        for (const QJsonValue& row : qAsConst(m_stopped))
            for (const QString& key : row[tasklist::IsInterrupted].toBool() ? QStringList() : keysOf(row))
                m_keys << key;
    }
    if (m_keys.isEmpty()) return false;
    const QJsonObject folder = rowOf(task);
    return m_keys.contains(keysOf(folder).first()) || m_keys.contains(keyOf(folder, task->getlocalPath()));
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
