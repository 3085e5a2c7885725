#pragma once
// A download in progress: the partial file, what its bytes are of, and the rows of its slices.
//
// A run makes one for its task, prepares it, lets the bytes arrive (DownloaderManager, FileDownloader), checks length and hash,
// and has its file placed (transfer/fileplace.h). Until then what has that name stays as it is, and after a stop, a failure or
// the end of the process the next run goes on from what is there, provided that the service still has the same file.
//
// Two tasks may want the same file in the same folder: the second one gets FileInUse until the first has
// ended.
//
// Belongs to one thread. Nobody else changes the partial file's length or the rows while it lives.
#include <QFile>
#include <functional>
#include <memory>
#include <optional>

#include "base/api.h"
#include "base/files/chainedhash.h"
#include "base/records/cloudfile.h"
#include "platform/filetruth.h"
#include "transfer/slicequeue.h"

struct FileBytes;
class NamelessFile;

// What tells one remote file, and one version of it, from another. All but the size may be unknown.
struct CLOUD_API DownloadSource {
    qint64 size = 0;
    QString contentHash;           // hexadecimal
    QString contentHashAlgorithm;  // "sha256", "sha1" or "md5", in any letter case
    QString revision;

    bool operator==(const DownloadSource& other) const;
    bool operator!=(const DownloadSource& other) const { return !(*this == other); }
};

// Where the partial file of a remote file stands, in the folder that it is to come to. Each revision has its own.
CLOUD_API QString partialDownloadPath(const QString& folder, const CloudFileBase& file);

class CLOUD_API DownloadInProgress {
public:
    DownloadInProgress(const QString& partialPath, const QString& sid, const QString& lsid,
                       const DownloadSource& source);
    ~DownloadInProgress();
    // Which files it may replace; none, unless somebody says so. Without a path: one that has lost its own to a new file just
    // before the process was killed.
    using Replaceable = std::function<bool(const QString& path, const FileStamp&)>;
    void setReplaceable(Replaceable test) { isReplaceable = std::move(test); }

    // Whether somebody has stopped it for good, and removed what there was of it.
    void setStopTest(std::function<bool()> test) { isGivenUp = std::move(test); }

    // Each of these makes the partial file ready: as an earlier run left it, or anew. They give a
    // TransferResult::Code.
    //
    // For slices of that size; a resumed file keeps the size that it was begun with. Fills the queue's slices
    // but for their addresses.
    int prepareSlices(SliceDownloadQueue& queue, qint64 sliceSize);
    // For one stream, which begins at the offset. Of an earlier run's bytes the known ones are believed, and what else
    // the file has of them when the content's hash can tell.
    int prepareStream(qint64 knownBytes, qint64& offset);
    // Where it stands from then on: not under its own name while somebody else's link, folder or file has that.
    QString path() const { return file.fileName(); }
    // What the stream brings, piece by piece: its digest is then known when the last one has come.
    void read(qint64 offset, const FileBytes& bytes);
    // Or takes the whole content at once, when it is the right one. It gets its file when it is finished: the system
    // lets one thread at a time make or name files in a folder, and those that wait for their turn cost more than the files.
    int takeWhole(const QByteArray& content);

    // Everything has arrived: whether the bytes are those of the source. That may take minutes; a stop leaves all as it is. After
    // SizeMismatch and HashMismatch nothing is left.
    int check(const std::function<bool()>& isStopped = {});

    // Gives the download up: removes the partial file and the rows.
    void discard();

    // ---- its place, which fileplace.h gives it
    // What came whole gets its file only now: one without a name, if nothing has the wanted one.
    int write(const QString& wanted);
    int keepNamed();  // gives it the partial one's name, if it has none yet
    int handle() const;
    const QFile& partial() const { return file; }
    bool isStopped() const { return isGivenUp && isGivenUp(); }
    bool mayReplace(const QString& path, const FileStamp& there) const {
        return isReplaceable && isReplaceable(path, there);
    }
    bool takeName(const QString& wanted);  // false: something has it, or lastSystemError() says why
    void hasPlace();                       // nothing but the file is left of it

private:
    int open();
    int writeNamed();
    bool mayResume();
    QByteArray note() const;
    bool restoreSlices(const QVector<SliceDownloadInfo>& rows, SliceDownloadQueue& queue);
    int beginAnew(qint64 length);
    int compareHash(const std::function<bool()>& isStopped);  // like the next one a TransferResult::Code

    const QString sid, lsid;
    const DownloadSource source;
    Replaceable isReplaceable;
    std::function<bool()> isGivenUp;
    const QString partialPath;                // as the task has it
    std::unique_ptr<NamelessFile> nameless;   // of what came whole, until it's placed
    QFile file;                               // held open to know it again; elsewhere when that name is somebody else's
    bool isSliced = false;                    // and has rows
    bool isVouchedFor = true;                 // the earlier bytes are known to be of this source
    bool isUnlocked = false;                  // others may have written to it
    std::optional<QByteArray> unwritten;      // it has come whole
    std::unique_ptr<ChainedHash> streamHash;  // of the first so many bytes, as they came
    qint64 streamed = 0;
};
