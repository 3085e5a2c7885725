#include "cache/columnvalues.h"

#include <algorithm>

namespace {

// One line a column: how it is read and set.
struct Column {
    CloudDiskDb::Field field;
    QVariant (*get)(const CloudFileBase&, const CloudFile*);
    void (*set)(CloudFileBase&, CloudFile*, const QVariant&);
    bool ofFilesOnly = false;
};

#define TEXT(name) \
    {CloudDiskDb::name, [](const CloudFileBase& t, const CloudFile*) -> QVariant { return t.get##name(); }, \
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.set##name(v.toString()); }}
#define FILE_TEXT(name) \
    {CloudDiskDb::name, [](const CloudFileBase&, const CloudFile* f) -> QVariant { return f->get##name(); }, \
     [](CloudFileBase&, CloudFile* f, const QVariant& v) { f->set##name(v.toString()); }, true}
#define NUMBER(name) \
    {CloudDiskDb::name, [](const CloudFileBase& t, const CloudFile*) -> QVariant { return t.name.loadAcquire(); }, \
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.name = v.toInt(); }}
#define BIG_NUMBER(name) \
    {CloudDiskDb::name, \
     [](const CloudFileBase& t, const CloudFile*) -> QVariant { return qlonglong(t.name.loadAcquire()); }, \
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.name = v.toLongLong(); }}

const Column Columns[] = {
    TEXT(plsid), TEXT(sid), NUMBER(pid), TEXT(psid), TEXT(name), NUMBER(businessType), NUMBER(status),
    NUMBER(status2), TEXT(businessRootSid), TEXT(serverFilePath), TEXT(serverParentPath), FILE_TEXT(transferUrl),
    FILE_TEXT(taskId), BIG_NUMBER(size),
    {CloudDiskDb::currentSize,
     [](const CloudFileBase& t, const CloudFile*) -> QVariant { return qlonglong(clampToLimit(t.currentSize, t.size)); },
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.currentSize = v.toLongLong(); }},
    TEXT(localPath), FILE_TEXT(MD5), FILE_TEXT(thumbnailUrl), FILE_TEXT(HASH), BIG_NUMBER(error), TEXT(upSrvFilePath),
    NUMBER(scanFinished), TEXT(sourceLsid), NUMBER(showInFinishList),
    {CloudDiskDb::localUpdateTime,
     [](const CloudFileBase& t, const CloudFile*) -> QVariant { return t.getlocalupdateTime(); },
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.setlocalupdateTime(v.toDateTime()); }},
    {CloudDiskDb::taskStartTime,
     [](const CloudFileBase& t, const CloudFile*) -> QVariant { return t.gettaskStartTime(); },
     [](CloudFileBase& t, CloudFile*, const QVariant& v) { t.settaskStartTime(v.toDateTime()); }},
};

const Column* find(CloudDiskDb::Field field) {
    const auto found =
        std::find_if(std::begin(Columns), std::end(Columns), [field](const Column& c) { return c.field == field; });
    return found == std::end(Columns) ? nullptr : found;
}

}  // namespace

bool taskFieldValue(const QSharedPointer<CloudFileBase>& task, const QSharedPointer<CloudFile>& file,
                    CloudDiskDb::Field field, QVariant& value) {
    const Column* column = find(field);
    if (!column || (column->ofFilesOnly && !file)) return false;
    value = column->get(*task, file.data());
    return true;
}

bool setTaskField(CloudFileBase& task, CloudDiskDb::Field field, const QVariant& value) {
    const Column* column = find(field);
    const auto file = dynamic_cast<CloudFile*>(&task);
    if (!column || (column->ofFilesOnly && !file)) return false;
    column->set(task, file, value);
    return true;
}

bool sameFieldValue(CloudDiskDb::Field field, const QVariant& first, const QVariant& second) {
    switch (field) {
        case CloudDiskDb::pid:
        case CloudDiskDb::businessType:
        case CloudDiskDb::status:
        case CloudDiskDb::status2:
        case CloudDiskDb::scanFinished:
        case CloudDiskDb::showInFinishList: return first.toInt() == second.toInt();
        case CloudDiskDb::size:
        case CloudDiskDb::currentSize:
        case CloudDiskDb::error: return first.toLongLong() == second.toLongLong();
        case CloudDiskDb::localUpdateTime:
        case CloudDiskDb::taskStartTime: return first.toDateTime() == second.toDateTime();
        default: return first.toString() == second.toString();
    }
}

qint64 clampToLimit(qint64 value, qint64 limit) {
    return limit > 0 ? std::clamp<qint64>(value, 0, limit) : std::max<qint64>(value, 0);
}
