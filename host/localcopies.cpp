#include "host/localcopies.h"

#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/files/freelocalname.h"
#include "cache/sameness.h"

bool localcopies::isTaken(const QString& path) { return QFileInfo::exists(path) || QFileInfo(path).isSymLink(); }

static bool hasSameBytes(const QString& path, const CloudFile& file) {
    const QFileInfo there(path);
    return there.isFile() && there.size() == file.size && same::hasContentOf(file, path);
}

QString localcopies::findSame(const CloudFile& file, const QString& folder) {
    const auto isAnother = [&](const QString& name) {
        const QString path = folder + '/' + name;
        return isTaken(path) && !hasSameBytes(path, file);
    };
    const QString name = safeLocalName(freeLocalName(file.getname(), NodeFile, isAnother));
    return isTaken(folder + '/' + name) ? name : QString();
}

// Returns whether the local file is an earlier download of the cloud file with this id, and unchanged since.
static bool isUntouchedDownload(const QString& path, const QString& id) {
    const QFileInfo there(path);
    same::FolderNames names;
    const auto hasBroughtIt = [&](const TaskKeeper::Task& task) {
        const auto file = task.dynamicCast<CloudFile>();
        const QFileInfo place(task->getlocalPath());
        return file && file->status == STATUS_DOWN_FINISH && place.fileName() == there.fileName() &&
               names.areSameFolder(place.path(), there.path()) && same::isUnwritten(*file, fileStamp(path));
    };
    for (const TaskKeeper* keeper : TaskKeeper::all()) {
        const QVector<TaskKeeper::Task> downloads = keeper->downloadsOf(id);
        if (std::any_of(downloads.begin(), downloads.end(), hasBroughtIt)) return true;
    }
    return false;
}

QString localcopies::chooseName(const CloudFile& file, const QString& folder) {
    const auto isOfUser = [&](const QString& name) {
        const QString path = folder + '/' + name;
        return isTaken(path) && !isUntouchedDownload(path, file.getsid());
    };
    return freeLocalName(file.getname(), NodeFile, isOfUser);
}
