#include "cache/sameness.h"

#include <QFileInfo>
#include <QMimeDatabase>
#include <QSet>
#include <algorithm>

#include "base/files/filedigest.h"
#include "base/mapped.h"
#include "cache/taskstatus.h"
#include "net/businesstype.h"
#include "platform/volumes.h"

namespace same {

namespace {

constexpr qint64 RequestLifetime = 10 * 60;  // in seconds; an older request won't create anything any more

// What a task's localStamp tells. All members are texts, because a row can be damaged: what isn't a number must not
// count as 0.
struct LocalStamp {
    // When the folder was created, or the id of its memory card. Empty if unknown. For a file's task, this is the folder
    // in which the file lies.
    QString folder = {};
    // The file's FileStamp. Empty for a folder's task. If a file's task has no stamp, fileId can be `nothing` or the id
    // from noteCard().
    QString fileId = {}, size = {}, modifiedNs = {}, changedNs = {};
};
const QString nothing = QStringLiteral("-");  // noteTarget() stores this if there is no file to replace

LocalStamp storedStamp(const CloudFileBase& task) {
    const QString text = task.getlocalStamp();
    if (task.nodeType == NodeFolder) return {text};
    const QStringList parts = text.split(' ');  // older versions have stored only the first three or four
    return {parts.value(4), parts.value(0), parts.value(1), parts.value(2), parts.value(3, "0")};
}

void store(const LocalStamp& stamp, CloudFileBase& task) {
    QStringList parts{stamp.fileId, stamp.size, stamp.modifiedNs, stamp.changedNs, stamp.folder};
    parts.removeAll({});
    task.setlocalStamp(parts.join(' '));
}

// Leaves out the volume's number, as it may change when the system restarts.
LocalStamp stampOf(const FileStamp& file, const QString& folder = {}) {
    const auto text = [](auto number) { return QString::number(number); };
    return {folder, text(file.fileId), text(file.size), text(file.modifiedNs), text(file.changedNs)};
}

QString folderOf(const CloudFileBase& task) {
    const QString path = task.getlocalPath();
    return task.nodeType == NodeFolder ? path : path.left(path.lastIndexOf('/') + 1);
}

// Returns when the folder was created, or the id of its memory card. Empty if unknown.
QString creationOf(const QString& folder) {
    if (!keepsFileNumbers(folder)) {
        const QString card = volumeId(folder);
        return card.isEmpty() ? card : "card:" + card;
    }
    const qint64 made = createdNs(folder);
    return made ? QString::number(made) : QString();
}

// Returns whether the path has the suffix of a picture, music or film.
bool isMedia(const QString& path) {
    const QString type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension).name();
    return type.startsWith("image/") || type.startsWith("audio/") || type.startsWith("video/");
}

enum class Fit {
    None,
    Alike,  // same size and date: it was renamed or linked, has other permissions, is a copy, or an encrypted container
    Likely,  // probably the same file: its change time is unknown, or this disk doesn't keep file ids
    Certain,
};
Fit fitOf(const CloudFile& task, const FileStamp& now) {
    const LocalStamp noted = storedStamp(task), present = stampOf(now);
    if (!now.exists() || noted.size != present.size || noted.modifiedNs != present.modifiedNs) return Fit::None;
    // The time of the last change can be missing: older versions didn't note it, and it is left out for a file that has
    // just been renamed.
    const bool isChangeKnown = noted.changedNs != "0" && now.changedNs != 0;
    const bool isSame = noted.fileId == present.fileId, isUnchanged = noted.changedNs == present.changedNs;
    if (isSame && isChangeKnown && isUnchanged) return Fit::Certain;
    if (isSame && !isChangeKnown) return Fit::Likely;
    const QString folder = folderOf(task);
    if (keepsFileNumbers(folder)) return Fit::Alike;
    if (keepsChangeTimes(folder)) return !isChangeKnown || isUnchanged ? Fit::Likely : Fit::Alike;
    // Since the memory card or stick was taken out, nothing but the content tells whether an encrypted container has
    // changed. Pictures, music and films aren't compared: that would mean to read whole cards again.
    return task.operType == OperUpload && !isMedia(task.getlocalPath()) ? Fit::Alike : Fit::Likely;
}

QString revisionOf(const CloudFileBase& node) {
    const auto* const file = dynamic_cast<const CloudFile*>(&node);
    return file ? file->getrevisionId() : QString();
}

bool differ(const QString& digest, const QString& other) {
    return !digest.isEmpty() && !other.isEmpty() && digest.compare(other, Qt::CaseInsensitive) != 0;
}

// Returns the local folder in which the task's file or folder lies. Downloads are compared by this folder and not by
// their whole path: the file name can be that of the partial file, or have a number.
QString targetOf(const CloudFileBase& task) { return QFileInfo(task.getlocalPath()).path(); }
QStringView nameOf(const QString& path) { return QStringView(path).mid(path.lastIndexOf('/') + 1); }

// Returns whether both tasks belong to the same folder at the service. On the classic tree, this folder may have been
// made again, with a new id there. So its id on this computer (realDownloadId) counts, too.
bool haveOneTarget(const CloudFileBase& one, const CloudFileBase& other) {
    return one.getpsid() == other.getpsid() || (one.realDownloadId != -1 && one.realDownloadId == other.realDownloadId);
}

// Two downloads of one file to one local folder count as the same request, even if they belong to different folder
// tasks. Otherwise both would write to the same partial file.
bool isDownloadedFile(const CloudFileBase& task) { return task.operType == OperDownload && task.nodeType == NodeFile; }

}  // namespace

bool isSameNode(const CloudFileBase& one, const CloudFileBase& other) {
    return one.businessType == other.businessType && one.getbusinessRootSid() == other.getbusinessRootSid() &&
           one.getsid() == other.getsid();
}

bool isSameRevision(const CloudFileBase& one, const CloudFileBase& other) {
    return isSameNode(one, other) && one.nodeType == other.nodeType && revisionOf(one) == revisionOf(other);
}

bool isSameContent(const CloudFile& one, const CloudFile& other) {
    return one.size == other.size && one.getrevisionId() == other.getrevisionId() &&
           !differ(one.getMD5(), other.getMD5()) && !differ(one.getHASH(), other.getHASH());
}

QString FolderNames::placeOf(const QString& folder) {
    auto place = m_places.find(folder);
    if (m_mounts.isEmpty()) m_mounts = mounts();
    if (place == m_places.end())
        place = m_places.insert(folder, ::placeOf(m_mounts, QFileInfo(folder).absoluteFilePath()));
    return *place;
}

bool FolderNames::areSameFolder(const QString& folder, const QString& other) {
    return folder == other || placeOf(folder) == placeOf(other);
}

QVector<QString> knownPaths(const QVector<QString>& asked, const QVector<QString>& onTheirWay) {
    QHash<QStringView, QSet<QStringView>> foldersOf;  // asked name -> all folders in which onTheirWay has that name
    for (const QString& path : asked) foldersOf[nameOf(path)];
    for (const QString& path : onTheirWay)
        for (int end = path.size(), slash; (slash = path.lastIndexOf('/', end - 1)) > 0; end = slash) {
            const auto folders = foldersOf.find(QStringView(path).mid(slash + 1, end - slash - 1));
            if (folders != foldersOf.end()) folders->insert(QStringView(path).left(slash));
        }
    FolderNames names;
    return mapped<QVector<QString>>(asked, [&](const QString& path) {
        const QStringView name = nameOf(path);
        const QString folder = path.left(path.size() - name.size() - 1);
        const QSet<QStringView> folders = foldersOf.value(name);
        if (folders.contains(folder)) return path;
        const auto isIt = [&](QStringView other) { return names.areSameFolder(other.toString(), folder); };
        const auto known = std::find_if(folders.begin(), folders.end(), isIt);
        return known == folders.end() ? path : known->toString() + '/' + name.toString();
    });
}

bool isAskedFor(const CloudFileBase& known, const CloudFileBase& asked, FolderNames* names) {
    if (task::isOver(known.status)) return false;
    const bool isSameWay =
        known.operType == asked.operType && known.nodeType == asked.nodeType && known.accountId == asked.accountId;
    const bool isInSameTask = known.getplsid() == asked.getplsid();
    if (!isSameWay || !(isInSameTask || isDownloadedFile(asked))) return false;
    const auto isInOneFolder = [&] {
        const QString folder = targetOf(known), other = targetOf(asked);
        return names ? names->areSameFolder(folder, other) : folder == other;
    };
    if (asked.operType == OperDownload) return isSameRevision(known, asked) && isInOneFolder();
    const QString path = known.getlocalPath(), other = asked.getlocalPath();
    return nameOf(path) == nameOf(other) && !isOtherFolder(known, asked) && known.businessType == asked.businessType &&
           known.getbusinessRootSid() == asked.getbusinessRootSid() && haveOneTarget(known, asked) &&
           (path == other || (names && isInOneFolder()));
}

bool isNamed(const CloudFileBase& upload, const QString& psid, const QString& name) {
    // Ids that begin with 00019700101 belong to folders that the service has created itself, such as the roots. Pages
    // also write "", "/" or "0" for a root.
    const bool isTop = psid.size() <= 1 || psid.startsWith("00019700101");
    return upload.getname() == name && upload.getpsid() == psid && (!isTop || upload.businessType == PersonalSpace);
}

bool needsNoTransfer(const CloudFile& arrived, const FileStamp& now) {
    if (arrived.operType == OperDownload) return now.exists() && !isOfOtherFolder(arrived, now);
    return !now.exists() || arrived.getlocalStamp().isEmpty() || isStampOf(arrived, now) || hasOtherFolder(arrived);
}

bool isSavedSinceSent(const CloudFileBase& upload) {
    const auto* const file = dynamic_cast<const CloudFile*>(&upload);
    const FileStamp now = file ? fileStamp(file->getlocalPath()) : FileStamp();
    return file && !needsNoTransfer(*file, now) && !mayBeUnwritten(*file, now);
}

LocalCopy localCopy(const CloudFile* arrived, const CloudFile& asked, const FileStamp& now) {
    const bool isKnown =
        now.exists() && arrived && task::state(arrived->status) == task::State::Finished && isSameNode(*arrived, asked);
    if (!isKnown || arrived->getlocalStamp().isEmpty()) return LocalCopy::Unknown;
    if (!mayBeUnwritten(*arrived, now)) return LocalCopy::Edited;
    if (isSameContent(*arrived, asked)) return LocalCopy::Asked;
    return isStampOf(*arrived, now) ? LocalCopy::Outdated : LocalCopy::Unknown;
}

void noteTarget(CloudFile& download, const FileStamp& there) {
    store(there.exists() ? stampOf(there) : LocalStamp{{}, nothing}, download);
}

bool isTargetNoted(const CloudFile& download) { return !download.getlocalStamp().isEmpty(); }

bool mayReplace(const CloudFile& download, const QString& path, bool isWanted, const FileStamp& now,
                const QVector<CloudFileBasePtr>& downloads) {
    const auto hasBroughtIt = [&](const CloudFileBasePtr& task) {
        const auto known = task.dynamicCast<CloudFile>();
        return known && known->status == STATUS_DOWN_FINISH && isSameRevision(*known, download) &&
               (path.isEmpty() || known->getlocalPath() == path) && isUnwritten(*known, now);
    };
    // If the path has an added number, as in "a(1).txt", only a certain match counts. A likely match can be an older
    // "a.txt" that the user has renamed to "a(1).txt" to keep it.
    const Fit fit = fitOf(download, now);
    return fit == Fit::Certain || (fit == Fit::Likely && (isWanted || path.isEmpty())) ||
           std::any_of(downloads.begin(), downloads.end(), hasBroughtIt);
}

void noteStamp(CloudFile& task, const FileStamp& stamp) {
    store(stamp.exists() ? stampOf(stamp, storedStamp(task).folder) : LocalStamp(), task);
}

bool isStampOf(const CloudFile& task, const FileStamp& now) { return fitOf(task, now) >= Fit::Likely; }
bool mayBeUnwritten(const CloudFile& task, const FileStamp& now) { return fitOf(task, now) != Fit::None; }

bool hasContentOf(const CloudFile& file, const QString& path, const std::function<bool()>& isStopped) {
    const struct {
        QString digest;
        int length;
        QCryptographicHash::Algorithm algorithm;
    } known[] = {{file.getHASH(), 64, QCryptographicHash::Sha256},
                 {file.getHASH(), 40, QCryptographicHash::Sha1},
                 {file.getMD5(), 32, QCryptographicHash::Md5}};
    for (const auto& each : known) {
        if (each.digest.size() != each.length) continue;
        FileDigestRequest request;
        request.path = path;
        request.algorithm = each.algorithm;
        request.staysHere = true;
        request.stop = isStopped;
        const FileDigest now = digestFile(request);
        return now.outcome == FileDigest::Made && now.text.compare(each.digest, Qt::CaseInsensitive) == 0;
    }
    return false;
}

bool isUnwritten(const CloudFile& task, const FileStamp& now, const std::function<bool()>& isStopped) {
    const Fit fit = fitOf(task, now);
    if (fit != Fit::Alike) return fit >= Fit::Likely;
    if (!hasContentOf(task, task.getlocalPath(), isStopped)) return false;
    const FileStamp since = fileStamp(task.getlocalPath());  // the file may have changed while it was read
    return since == now && since.changedNs == now.changedNs;
}

void noteFolder(CloudFileBase& task) {
    if (task.nodeType == NodeFolder) return store({creationOf(task.getlocalPath())}, task);
    LocalStamp noted = storedStamp(task);
    if (noted.fileId.isEmpty()) return;
    for (QString* const number : {&noted.size, &noted.modifiedNs, &noted.changedNs})
        if (number->isEmpty()) *number = "0";  // so that `folder` is the fifth part
    // If the time or id is unknown now, keep the stored one: the memory card may be out for a moment.
    if (const QString made = creationOf(folderOf(task)); !made.isEmpty()) noted.folder = made;
    store(noted, task);
}

void noteCard(CloudFileBase& entry, const QString& card) {
    if (entry.getlocalStamp().isEmpty()) store({{}, card}, entry);
}

QString notedCard(const CloudFileBase& entry) {
    const LocalStamp noted = storedStamp(entry);
    return noted.size.isEmpty() ? noted.fileId : QString();
}

bool isFolderKnown(const CloudFileBase& task) { return storedStamp(task).folder.toLongLong() != 0; }

bool isOtherFolder(const CloudFileBase& noted, const CloudFileBase& now) {
    const QString before = storedStamp(noted).folder, made = storedStamp(now).folder;
    return !before.isEmpty() && !made.isEmpty() && before != made;
}

bool hasOtherFolder(const CloudFileBase& task) {
    const QString before = storedStamp(task).folder, now = before.isEmpty() ? QString() : creationOf(folderOf(task));
    return !now.isEmpty() && now != before;
}

bool hasOtherCard(const CloudFileBase& task) { return !isFolderKnown(task) && hasOtherFolder(task); }

bool hasSameFolder(const CloudFileBase& task) {
    const QString before = storedStamp(task).folder;
    return !before.isEmpty() && before == creationOf(folderOf(task));
}

bool isFolderNoted(const CloudFileBase& task) { return !storedStamp(task).folder.isEmpty(); }

bool isOfOtherFolder(const CloudFile& task, const FileStamp& now) {
    return now.exists() && !mayBeUnwritten(task, now) && hasOtherFolder(task);
}

bool isOutcome(const CloudFileBase& found, const Request& request) {
    const auto* const file = dynamic_cast<const CloudFile*>(&found);
    const auto isDigest = [&](const QString& text) { return text.compare(request.digest, Qt::CaseInsensitive) == 0; };
    const bool isOfKind =
        request.digest.isEmpty() ? !file : file && (isDigest(file->getHASH()) || isDigest(file->getMD5()));
    if (isOfKind && !request.id.isEmpty() && found.getsid() == request.id) return true;
    if (!isOfKind || !isNameOrNumbered(found.getname(), request.name) || request.asked <= 0) return false;
    // In lists of shared spaces, a picture's creation time can be when it was taken. So the upload time comes first.
    const QDateTime uploaded = found.getuploadTime(), made = uploaded.isValid() ? uploaded : found.getcreateTime();
    // Lists tell no time zone. So a file that seems hours newer than the request may be an old one, and doesn't count.
    return made.isValid() && made.toSecsSinceEpoch() >= request.asked &&
           made.toSecsSinceEpoch() <= request.asked + 2 * RequestLifetime;
}

bool isExpired(qint64 asked, qint64 now) { return now > asked + RequestLifetime; }

bool isNameOrNumbered(const QString& found, const QString& asked) {
    if (found == asked) return true;
    int begin = 0;
    while (begin < found.size() && begin < asked.size() && found[begin] == asked[begin]) ++begin;
    // Looks for the "(number)" that the service has added: without it, the found name is the requested one. The
    // requested name can have a number itself: "a(1).txt" becomes "a(1)(1).txt".
    for (int open = found.lastIndexOf('(', begin); open >= 0; open = open > 0 ? found.lastIndexOf('(', open - 1) : -1) {
        int close = open + 1;
        while (close < found.size() && found[close] >= '0' && found[close] <= '9') ++close;
        const bool isNumber = close > open + 1 && close < found.size() && found[close] == ')';
        const bool isInPlace = isNumber && (close + 1 == found.size() || found[close + 1] == '.');
        if (isInPlace && found.left(open) + found.mid(close + 1) == asked) return true;
    }
    return false;
}

}  // namespace same
