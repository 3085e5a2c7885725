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
// The system's list of locked files is long. So it is read again only after this time.
constexpr std::chrono::milliseconds LocksMayBeOld{100};

QString folderOf(const QString& path) { return path.left(path.lastIndexOf('/') + 1); }

// Tries once to give a file its final name: the wanted one or, if that is taken, one with a number.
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
        if (const int code = m_file.ensureNamed()) return {code, {}, {}};
        m_arrived = fileStamp(m_file.handle());
        // After a stop, the partial file's path may belong to another download's file, which must not be renamed.
        if (!isInPlace(m_file.partial())) return {TransferResult::Failed, {}, {}};
        const QString folder = folderOf(m_wanted);
        FilePlace place{TransferResult::MoveFailed, {}, {}};
        const auto isTaken = [&](const QString& name) { return !tryName(folder + name, place); };
        freeLocalName(m_wanted.mid(folder.size()), NodeFile, isTaken);
        return place;
    }

private:
    // Tries one name. Returns false if a different file keeps this name: then the caller tries the next one.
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
        // A pipe is never replaced: programs may use it to talk to each other.
        const bool isFile = old.exists() && there.isFile();
        if (!isFile || !hasSameOwner(m_file.partial(), path)) return false;
        if (m_file.mayReplace(path, old)) {
            // A file that another program has locked isn't replaced: that program would write into a deleted file.
            if (!lockedByOthers({path}, LocksMayBeOld).isEmpty()) {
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

    // Replaces the old file, unless another program has changed it since `old` was read. replaceFile() usually renames
    // the old file before the stamps are compared. Renaming changes changedNs, which `==` ignores.
    bool replace(const QString& path, const FileStamp& old) {
        makeLike(m_file.partial(), path);
        return isInPlace(m_file.partial()) &&
               replaceFile(m_file.path(), path, [&old](const QString& now) { return fileStamp(now) == old; });
    }

    // Returns true if the existing file has the same content, for example from an earlier run or another download. Then
    // it stays as it is, because the user may have it open.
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

    // Returns the place of a file that has just got its final name. Its stamp is read again, because the new name has
    // changed changedNs. If the content has changed, too, the stamp from before is returned (see FilePlace::stamp).
    FilePlace take(const QString& path) {
        m_file.forgetProgress();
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
    QString m_digest;  // of the new file, to compare it with existing ones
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
    // Writes the bytes of all files to the disk before the first file gets its name. Otherwise the disk might write
    // the changed folder again for each file.
    QVector<bool> onDisk = writeThrough(written);
    for (int i = 0; i < files.size(); i++) {
        if (places[i].code != TransferResult::Success) continue;
        if (onDisk.takeFirst()) {
            places[i] = Placing(*files[i].file, files[i].wanted).run();
        } else {
            // Some bytes are lost. The file is deleted, because a second writeThrough() might not report that again.
            files[i].file->discard();
            places[i].code = TransferResult::DiskWriteFailed;
        }
    }
    // The names must be on the disk, too. Otherwise a loss of power could remove a file whose task is finished.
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
