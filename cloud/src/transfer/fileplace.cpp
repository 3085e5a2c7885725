#include "transfer/fileplace.h"

#include <QFileInfo>
#include <QHash>
#include <QThread>

#include "base/files/filedigest.h"
#include "base/files/freelocalname.h"
#include "base/log.h"
#include "platform/fileattributes.h"
#include "platform/movefile.h"
#include "platform/privacy.h"
#include "platform/systemerror.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

namespace {

constexpr int MostTries = 3;
constexpr std::chrono::milliseconds LocksMayBeOld{100};  // the system's list of them is long

QString folderOf(const QString& path) { return path.left(path.lastIndexOf('/') + 1); }

// One try to find a place, with the wanted name first.
class Placing {
public:
    Placing(DownloadInProgress& file, const QString& wanted) : m_file(file), m_wanted(wanted) {}

    FilePlace run() {
        if (m_file.isStopped()) {
            m_file.discard();
            return {TransferResult::StopRequested, {}, {}};
        }
        m_arrived = fileStamp(m_file.handle());
        if (m_file.takeName(m_wanted)) return take(m_wanted);
        if (const int code = m_file.keepNamed()) return {code, {}, {}};
        m_arrived = fileStamp(m_file.handle());
        // A stop may have removed it meanwhile, and another download begun one of its name.
        if (!isInPlace(m_file.partial())) return {TransferResult::Failed, {}, {}};
        const QString folder = folderOf(m_wanted);
        FilePlace place{TransferResult::MoveFailed, {}, {}};
        const auto isTaken = [&](const QString& name) { return !tryName(folder + name, place); };
        freeLocalName(m_wanted.mid(folder.size()), NodeFile, isTaken);
        return place;
    }

private:
    // False: what has the name keeps it, and the next one is to be tried.
    bool tryName(const QString& path, FilePlace& place) {
        if (m_file.takeName(path)) {
            place = take(path);
            return true;
        }
        const int error = lastSystemError();
        const QFileInfo there(path);
        if (!there.exists() && !there.isSymLink()) {
            place = refuse(path, error);
            return true;
        }
        const FileStamp old = fileStamp(path);
        const bool isFile = old.exists() && there.isFile();  // and no pipe, in which programs may wait for each other
        if (!isFile || !hasSameOwner(m_file.partial(), path)) return false;
        if (m_file.mayReplace(path, old)) {
            if (!lockedByOthers({path}, LocksMayBeOld).isEmpty()) {  // he would go on in a file without a name
                place = refuse(path, 0);
                return true;
            }
            if (replace(path, old)) {
                place = take(path);
                return true;
            }
        }
        if (!isSameContent(path, old)) return false;
        m_file.discard();
        place = {TransferResult::Success, path, old, true};
        return true;
    }

    // It goes only if nobody has saved it since: where it is looked at last, its last change is that of its name.
    bool replace(const QString& path, const FileStamp& old) {
        makeLike(m_file.partial(), path);
        return isInPlace(m_file.partial()) &&
               replaceFile(m_file.path(), path, [&old](const QString& now) { return fileStamp(now) == old; });
    }

    // As an earlier run or another download may have put it there. Then it isn't touched: a person may have it open.
    bool isSameContent(const QString& path, const FileStamp& there) {
        const auto digestOf = [](const QString& path) {
            FileDigestRequest request;
            request.path = path;
            request.staysHere = true;
            return digestFile(request).text;
        };
        if (there.size != m_arrived.size || !hasThisName(path)) return false;
        if (m_digest.isEmpty()) m_digest = digestOf(m_file.path());
        return !m_digest.isEmpty() && digestOf(path) == m_digest && fileStamp(path) == there;
    }

    // The name has changed the stamp, too. But whoever has written since has another file.
    FilePlace take(const QString& path) {
        m_file.hasPlace();
        const FileStamp now = fileStamp(path);
        return {TransferResult::Success, path, now == m_arrived ? now : m_arrived};
    }

    FilePlace refuse(const QString& path, int error) const {
        CLOUD_LOG(level::critical) << " move file failed, oldPath = " << m_file.path() << ", newPath = " << path
                                   << ", LastError=" << error;
        return {TransferResult::MoveFailed, {}, {}};
    }

    DownloadInProgress& m_file;
    const QString m_wanted;
    FileStamp m_arrived;
    QString m_digest;  // to compare it with what has its name
};

}  // namespace

QVector<FilePlace> placeAll(const QVector<CheckedFile>& files) {
    QVector<FilePlace> places;
    QVector<int> written;
    for (const auto& [file, wanted] : files) {
        places.append({file->write(wanted), {}, {}});
        if (places.last().code != TransferResult::Success) continue;
        written.append(file->handle());
        beginWriteThrough(written.last());
    }
    // All of them before the first gets its name: a folder that has changed may be written again with each file in it.
    QVector<bool> onDisk = writeThrough(written);
    for (int i = 0; i < files.size(); i++) {
        if (places[i].code != TransferResult::Success) continue;
        if (onDisk.takeFirst()) {
            places[i] = Placing(*files[i].file, files[i].wanted).run();
        } else {
            files[i].file->discard();  // some of it is lost, and a later call wouldn't say so
            places[i].code = TransferResult::DiskWriteFailed;
        }
    }
    // A file without a name would be gone after a loss of power, although its task says that it has come.
    QHash<QString, bool> hasNames;
    for (FilePlace& place : places) {
        if (place.code != TransferResult::Success) continue;
        const QString folder = folderOf(place.path);
        if (!hasNames.contains(folder)) hasNames[folder] = writeNamesThrough(folder);
        if (!hasNames[folder]) place.code = TransferResult::DiskWriteFailed;
    }
    return places;
}

FilePlace placeOne(DownloadInProgress& file, const QString& wanted) {
    for (int tries = 1;; ++tries) {
        const FilePlace place = placeAll({{&file, wanted}}).first();
        if (place.code != TransferResult::MoveFailed || tries == MostTries) return place;
        QThread::msleep(ulong(SliceTiming::current().moveRetryMs));
    }
}
