#pragma once
// What counts as the same thing. Every road asks here: personal disk, safe box, family, group, mounted drive, classic tree.
//
// Two things taken for one lose a file, one thing taken for two leaves a copy that somebody has to delete. So where a fact
// is missing, in a row of an older version or an answer that doesn't tell, the answer is the one that loses nothing.
#include <QHash>
#include <functional>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"
#include "platform/mounts.h"

namespace same {

// The same file or folder at the service: its id says little by itself, as the tops of several spaces share one.
CLOUD_API bool isNode(const CloudFileBase& one, const CloudFileBase& other);
// The same, and of a file the same revision: two of them are as different as two files.
CLOUD_API bool isRevision(const CloudFileBase& one, const CloudFileBase& other);
// The same content of one file: its size, its revision, and its digest as far as both know it.
CLOUD_API bool isContent(const CloudFile& one, const CloudFile& other);

// ---- Do these paths name one folder?
// A link gives it a second one, as to another disk. What lies on a network disk has the path that it is known by, since that disk
// may never answer, and holds up no request that is about others. Each is looked up once, and never under a lock.
class CLOUD_API FolderNames {
public:
    bool areOne(const QString& folder, const QString& other);
    QString placeOf(const QString& folder);  // the one path that all of its names have in common

private:
    QHash<QString, QString> m_places;
    QVector<Mount> m_mounts;
};
// What is asked for, each by the path under which one of the others knows it that are on their way, or what lies in it. Two links
// to one file are two files.
CLOUD_API QVector<QString> knownPaths(const QVector<QString>& asked, const QVector<QString>& onTheirWay);

// ---- Is this asked for already?
// Then the task that is there goes on, and brings what is there by now. What is over or stopped is no longer on its way,
// also while it is still being removed. Without names of folders their paths have to be the same.
CLOUD_API bool isAskedFor(const CloudFileBase& known, const CloudFileBase& asked, FolderNames* names = nullptr);
// By a program that tells folder and name alone. The tops of several spaces have one id: there it means the own drive.
CLOUD_API bool isNamed(const CloudFileBase& upload, const QString& psid, const QString& name);
// Is a file in it that has arrived still what is asked for? One that was written since it went up isn't, nor one that has
// gone from this disk since it came. What a person has written where it came to counts, but not what lies in another folder of
// that name.
CLOUD_API bool isStillThere(const CloudFile& arrived, const FileStamp& now);

// ---- Is this local file the one that is asked for?
enum class LocalCopy {
    Unknown,   // nobody knows what it is: what comes replaces it only if its content turns out to be ours
    Asked,     // is opened
    Edited,    // a person has written it since it came: it is opened as it is, and a newer content comes beside it
    Outdated,  // as it came, but something else is asked for: a download may replace it
};
// By the finished download that brought it, if there is one, and the file as it is now.
CLOUD_API LocalCopy localCopy(const CloudFile* arrived, const CloudFile& asked, const FileStamp& now);

// ---- May this local file be replaced?
// By a download, if a person has chosen just this file and what has its name is as it was then, or if the same file has come
// to this very path before and nobody has written it since. What was there is noted with the task, as what has come is when it
// ends (localStamp). Never by a clock: the disk may have another one.
CLOUD_API void noteTarget(CloudFile& download, const FileStamp& there);
// isWanted: the path is the one under which the download is to come, without a number. An empty one: it had one of these just
// now. The downloads: those of the same file.
CLOUD_API bool mayReplace(const CloudFile& download, const QString& path, bool isWanted, const FileStamp& now,
                          const QVector<CloudFileBasePtr>& downloads);
// The other use of the same note: the file is the one that the task has brought, or whose bytes go up.
CLOUD_API void noteStamp(CloudFile& task, const FileStamp& stamp);
CLOUD_API bool isStampOf(const CloudFile& task, const FileStamp& now);
CLOUD_API bool mayBeUnwritten(const CloudFile& task, const FileStamp& now);  // without a look at its content
// The same of the file at the task's path, where only its facts or names may have changed: a backup links it or is put back,
// somebody changes who may read it. Then its content decides, as far as the task has a digest of that, and all of it is read:
// whoever is stopped meanwhile doesn't know.
CLOUD_API bool isUnwritten(const CloudFile& task, const FileStamp& now, const std::function<bool()>& isStopped = {});
// Reads the local file at the path. False also if the file of the cloud has no digest.
CLOUD_API bool hasContentOf(const CloudFile& file, const QString& path, const std::function<bool()>& isStopped = {});

// ---- Is this local folder the one that was asked for?
// Another may have its path by now, such as that of the next memory card. When it was made is noted with a folder on its way up,
// and with each file: as it goes up, or has come. Nobody may know: in a row of an older version, or on a disk that doesn't tell.
// Then it counts as the same.
CLOUD_API void noteFolder(CloudFileBase& task);  // as it is at its local path; of a file that has a stamp already
CLOUD_API bool isFolderKnown(const CloudFileBase& task);
CLOUD_API bool isOtherFolder(const CloudFileBase& noted, const CloudFileBase& now);
CLOUD_API bool hasOtherFolder(const CloudFileBase& task);  // at its path by now
// Is this another file, in another folder? What a person has saved in the same one is still the task's, and so is a copy that a
// new disk has got.
CLOUD_API bool isOfOtherFolder(const CloudFile& task, const FileStamp& now);

// ---- Is what stands at the service the outcome of our request, whose answer got lost?
// In the folder to which it was to go. Times are by the service's clock, in seconds (net/serviceclock.h); 0: unknown.
struct Request {
    QString name;      // as it was asked for
    QString digest;    // of a file's content, whichever the service tells; empty for a folder
    qint64 asked = 0;  // before the first request went out of which nobody knows what came
    QString id{};      // if the service has told it: the bytes may have come hours later
};
CLOUD_API bool isOutcome(const CloudFileBase& found, const Request& request);
// What hasn't come of a request by now never will: what other people put there later isn't its outcome.
CLOUD_API bool isSettled(qint64 asked, qint64 now);
// The name that was asked for, or what the service makes of it when that is taken: "a(1).txt".
CLOUD_API bool isNameOrNumbered(const QString& found, const QString& asked);

}  // namespace same
