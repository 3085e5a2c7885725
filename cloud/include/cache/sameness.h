#pragma once
// Decides whether two things count as the same: nodes at the service, local files and folders, or requests. All drives
// use these functions.
//
// Taking two files for one loses a file. Taking one file for two only leaves a needless copy. So if a fact is missing,
// as in rows of older versions, most functions give the answer that loses nothing.
#include <QHash>
#include <functional>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"
#include "platform/mounts.h"

namespace same {

// Returns whether both are the same file or folder at the service. Comparing ids isn't enough: the root folders of
// several spaces have the same id.
CLOUD_API bool isSameNode(const CloudFileBase& one, const CloudFileBase& other);
// Like isSameNode(), but two revisions of a file count as different.
CLOUD_API bool isSameRevision(const CloudFileBase& one, const CloudFileBase& other);
// Returns whether both records of a file describe the same content. Compares the size, the revision, and the digests
// that both of them have.
CLOUD_API bool isSameContent(const CloudFile& one, const CloudFile& other);

// ---- Do these paths name one folder? ----
// A local folder can have several paths, because of symbolic links. This class looks up each path once. It reads the
// local disk, so don't call it while holding a lock. Links on a disk that may never answer, such as a network disk,
// aren't followed.
class CLOUD_API FolderNames {
public:
    bool areSameFolder(const QString& folder, const QString& other);
    QString placeOf(const QString& folder);  // the folder's path without links

private:
    QHash<QString, QString> m_places;
    QVector<Mount> m_mounts;
};
// Returns the asked paths. If a known transfer (onTheirWay) has another path to the same place, uses that path instead.
// Example: /link leads to /disk. If onTheirWay has "/disk/trip" or "/disk/trip/a.jpg", the asked "/link/trip" becomes
// "/disk/trip". But two links to one file count as two files.
CLOUD_API QVector<QString> knownPaths(const QVector<QString>& asked, const QVector<QString>& onTheirWay);

// ---- Is this transfer requested already? ----
// Returns whether the known task already transfers what is asked for. Finished and stopped tasks don't. With `names`,
// two paths to one local folder count as the same, if they differ because of symbolic links.
CLOUD_API bool isAskedFor(const CloudFileBase& known, const CloudFileBase& asked, FolderNames* names = nullptr);
// Returns whether the upload has this name and goes to the service's folder with the id psid. The root folders of
// several spaces have the same id. For such an id, the result is true only if the upload goes to the personal disk.
CLOUD_API bool isNamed(const CloudFileBase& upload, const QString& psid, const QString& name);
// Returns false if this file has to be transferred again when the user requests it again:
//  - an upload, if the local file has changed and still lies in the same folder;
//  - a download, if the local file is gone, or if its path now leads to another file in another folder
//    (isOfOtherFolder()). If the user has only edited the file, the result is true.
CLOUD_API bool needsNoTransfer(const CloudFile& arrived, const FileStamp& now);
// Returns whether the local file has another size or date than when it was sent. False if the file is gone, or if its
// path now leads to another folder. Doesn't compare the content, because reading the whole file would hold up other
// uploads.
bool isSavedSinceSent(const CloudFileBase& upload);

// ---- Is this local file the requested one? ----
enum class LocalCopy {
    Unknown,   // a download replaces it only if it turns out to be the unchanged file of an earlier download
    Asked,     // it has the requested content: the host opens it
    Edited,    // the user has changed it since its download: the host opens it, and newer content gets another name
    Outdated,  // it is as it was downloaded, but other content is requested: a download may replace it
};
// Compares a local file with the requested one (`asked`). arrived: the finished download that has brought the local
// file, or null. now: the local file's present stamp.
CLOUD_API LocalCopy localCopy(const CloudFile* arrived, const CloudFile& asked, const FileStamp& now);

// ---- May a download replace this local file? ----
// It may do so in two cases:
//  - The user has requested this file by itself, and the local file is the same as at that time: noteTarget() has
//    stored its stamp in the task (localStamp).
//  - An earlier download has brought the same file to this path, and nobody has written to it since.
// Times are only compared for equality, as the disk may have another clock.
CLOUD_API void noteTarget(CloudFile& download, const FileStamp& there);
// Returns whether noteTarget() or noteStamp() has stored something. noteTarget() also does so if there is no file.
bool isTargetNoted(const CloudFile& download);
// Returns whether the download may replace the local file at this path.
//  - path: the local file's path. Empty if the file has the partial file's name now: if the process was killed while a
//    download replaced an older file, the older one can have this name.
//  - isWanted: the path has the wanted name, without an added number.
//  - now: the local file's present stamp.
//  - downloads: all downloads of the same file at the service.
CLOUD_API bool mayReplace(const CloudFile& download, const QString& path, bool isWanted, const FileStamp& now,
                          const QVector<CloudFileBasePtr>& downloads);
// noteStamp() stores in localStamp which local file a download has brought, or which file's bytes are uploaded. This
// replaces what noteTarget() has stored. The next two functions compare the stamp with the file as it is now.
CLOUD_API void noteStamp(CloudFile& task, const FileStamp& stamp);
CLOUD_API bool isStampOf(const CloudFile& task, const FileStamp& now);
CLOUD_API bool mayBeUnwritten(const CloudFile& task, const FileStamp& now);  // whether size and date are the same
// Returns whether nobody has written to the file at the task's path. If size and date are the same but something else
// has changed, it may read the whole file and compare its digest. For example, a backup program may have made a link to
// the file. If isStopped() ends the reading, the result is false and means nothing.
CLOUD_API bool isUnwritten(const CloudFile& task, const FileStamp& now, const std::function<bool()>& isStopped = {});
// Returns whether the local file has the digest of the file at the service. False if that digest isn't known.
CLOUD_API bool hasContentOf(const CloudFile& file, const QString& path, const std::function<bool()>& isStopped = {});

// ---- Is this local folder still the requested one? ----
// Another folder may have the same path now, for example on another memory card. So tasks store when their folder was
// created. For a file, this is the folder in which it lies. Memory cards don't keep that time, so there the task stores
// the card's id. If neither is known, as in rows of older versions, the folder counts as the same.
CLOUD_API void noteFolder(CloudFileBase& task);  // stores that time or id; a file needs noteStamp() first
// Returns whether noteFolder() has stored the folder's creation time. False if it has stored a memory card's id: when
// the user empties the card and fills it again, the id stays, but the old paths lead to new pictures.
CLOUD_API bool isFolderKnown(const CloudFileBase& task);
CLOUD_API bool isOtherFolder(const CloudFileBase& noted, const CloudFileBase& now);
CLOUD_API bool hasOtherFolder(const CloudFileBase& task);  // another folder has the noted folder's path now
// Like hasOtherFolder(), but only for folders on memory cards. On other disks, programs such as build tools delete
// folders and make them again.
CLOUD_API bool hasOtherCard(const CloudFileBase& task);
// Returns whether the path still leads to the noted folder, or on memory cards to the same card. If the system can't
// tell, hasSameFolder() and hasOtherFolder() are both false.
CLOUD_API bool hasSameFolder(const CloudFileBase& task);
CLOUD_API bool isFolderNoted(const CloudFileBase& task);  // whether noteFolder() has stored a time or a card's id
// The classic tree lists a folder that can't be uploaded as a failed file. Its entry has no stamp, but can store the
// id of the folder's memory card. For a file with a stamp, noteCard() does nothing, and notedCard() returns an empty text.
void noteCard(CloudFileBase& entry, const QString& card);
QString notedCard(const CloudFileBase& entry);
// Like hasOtherFolder(), but only if the file there has another size or date. Otherwise it may be a copy of the task's
// file, for example on a new disk.
CLOUD_API bool isOfOtherFolder(const CloudFile& task, const FileStamp& now);

// ---- Has the service carried out a request whose answer got lost? ----
// Describes a request to create a file or folder. isOutcome() returns whether this request has created what was found
// in the target folder. Times are in seconds by the service's clock (net/serviceclock.h); 0: unknown.
struct Request {
    QString name;
    QString digest;    // the file's HASH or MD5, as the service tells them; empty for a folder
    qint64 asked = 0;  // when this was first requested; later tries keep the time
    QString id{};      // the file's id, if known: then its name and date needn't match
};
CLOUD_API bool isOutcome(const CloudFileBase& found, const Request& request);
// Returns whether the request is so old that the service won't carry it out any more. What appears later in the target
// folder doesn't come from it.
CLOUD_API bool isExpired(qint64 asked, qint64 now);
// Returns whether the found name is the requested one, or what the service makes of it if it is taken: "a(1).txt".
CLOUD_API bool isNameOrNumbered(const QString& found, const QString& asked);

}  // namespace same
