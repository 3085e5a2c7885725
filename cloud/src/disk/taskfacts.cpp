#include "disk/taskfacts.h"

#include <QRegularExpression>
#include <algorithm>

#include "cache/sameness.h"
#include "net/businesstype.h"

TaskRows::Due putFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts) {
    const QString lsid = task->getlsid();
    TaskRows::Due row{store.at(lsid), {}};
    if (!row.task) return row;
    for (const auto& [field, value] : facts)
        if (store.modify(lsid, field, value, false, false) == 0) row.fields.append(field);
    return row;
}

void keepFacts(TaskStore& store, const CloudFileBasePtr& task, const TaskFacts& facts, RowWrite write) {
    const TaskRows::Due row = putFacts(store, task, facts);
    if (!row.task) return;
    write == RowWrite::AtOnce ? store.rows().now({row}) : store.rows().later({row});
}

QStringList keepAnnounced(TaskStore& store, const QHash<QString, AnnouncedUpload>& uploads) {
    QStringList unheard;
    QVector<CloudFileBasePtr> noted;
    for (auto upload = uploads.begin(); upload != uploads.end(); ++upload) {
        const auto file = store.at(upload.key()).dynamicCast<CloudFile>();
        // One that replaces a file keeps the hash of what it replaces; in shared spaces none is looked for.
        if (!file || !file->getsid().isEmpty() || isSharedSpace(store.spaceOf(*file))) continue;
        if (mayBeUnheard(*file, upload->source)) {  // it was as before when somebody last looked
            unheard.append(upload.key());
            continue;
        }
        same::noteStamp(*file, upload->source);
        file->setHASH(upload->contentHash);
        store.rows().note(file, {CloudDiskDb::HASH, CloudDiskDb::localStamp});
        noted.append(file);
    }
    if (!noted.isEmpty()) store.rows().nowNoted(noted);
    return unheard;
}

void forgetAnnounced(TaskStore& store, const CloudFileBasePtr& task) {
    if (task->getsid().isEmpty()) keepFacts(store, task, {{CloudDiskDb::HASH, QString()}});
}

bool mayBeUnheard(const CloudFile& file, const FileStamp& now) {
    const bool hasNoUpload = !file.getsid().isEmpty() && file.gettaskId().isEmpty();
    return !file.getHASH().isEmpty() && (hasNoUpload || !same::isStampOf(file, now));
}

QString withoutNumber(const QString& name) {
    static const QRegularExpression number("\\(\\d+\\)");
    return QString(name).remove(number);
}

bool isOfOtherUpload(TaskStore& store, const QString& sid, const CloudFileBase& task) {
    const TaskBook::Tasks all = store.book().all();
    return std::any_of(all.begin(), all.end(), [&](const CloudFileBasePtr& other) {
        const bool isOther = task.nodeType == NodeFolder ? other->getlsid() != task.getlsid()
                                                         : other->getlocalPath() != task.getlocalPath();
        return other->operType == OperUpload && other->getsid() == sid && isOther;
    });
}
