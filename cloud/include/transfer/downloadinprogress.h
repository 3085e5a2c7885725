#pragma once
// DownloadInProgress is a download that isn't complete yet: the partial file, a note of the remote file that its bytes
// come from, and the database rows of its slices.
//
// A worker creates one for its task and calls a prepare function. Then DownloaderManager or FileDownloader fills the
// partial file. Small files may come in one go instead (takeWhole()). check() compares length and hash, and
// transfer/fileplace.h gives the file its final name. Until then a file that already has this name stays unchanged.
// After a pause, a lost connection or a restart, the next run usually continues with the bytes that are there (see
// mayResume()).
//
// If two tasks download one file to the same folder, the second usually gets FileInUse until the first has ended.
//
// Only one thread at a time may use an object.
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

// Identifies one version of a remote file. Everything except the size may be unknown (empty).
struct CLOUD_API DownloadSource {
    qint64 size = 0;
    QString contentHash;           // hexadecimal
    QString contentHashAlgorithm;  // "sha256", "sha1" or "md5", in any letter case
    QString revision;

    bool operator==(const DownloadSource& other) const;
    bool operator!=(const DownloadSource& other) const { return !(*this == other); }
};

// Returns the path of the partial file for a download to this folder. Each revision of a remote file has its own.
CLOUD_API QString partialDownloadPath(const QString& folder, const CloudFileBase& file);

class CLOUD_API DownloadInProgress {
public:
    DownloadInProgress(const QString& partialPath, const QString& sid, const QString& lsid,
                       const DownloadSource& source);
    ~DownloadInProgress();
    // Sets the test that tells which local files this download may replace. Without a test it replaces none.
    //
    // To replace a file, the partial file usually exchanges names with it, and then the old file is deleted. If the
    // process is killed in between, the next run finds the old file under the partial file's name. Then the test gets
    // an empty path, because the old file's real path isn't known.
    using Replaceable = std::function<bool(const QString& path, const FileStamp&)>;
    void setReplaceable(Replaceable test) { m_isReplaceable = std::move(test); }

    // Sets the test that returns true if the download was stopped, not only paused. Then its partial file is deleted.
    void setStopTest(std::function<bool()> test) { m_isGivenUp = std::move(test); }

    // Prepares the partial file for a download in slices: continues the file of an earlier run, or starts a new one.
    // Fills the queue's slices, but not their addresses. Slices of an earlier run keep their size; sliceSize is for new
    // ones. Returns a TransferResult::Code.
    int prepareSlices(SliceDownloadQueue& queue, qint64 sliceSize);
    // Call this if the slices get another address during the download: it may lead to other content of the same size.
    // Then check() compares the hash, however large the file is.
    void noteNewAddress() { m_isVouchedFor = false; }
    // Prepares the partial file for a download in one stream, and sets the offset where the stream has to begin.
    // knownBytes is the progress that the task has stored. The file may have more bytes than that. They are used only
    // if the source has a hash, with which check() can compare them. Returns a TransferResult::Code.
    int prepareStream(qint64 knownBytes, qint64& offset);
    // Returns the partial file's path, after one of the prepare functions. Its name has a number in front if a link, a
    // folder or another user's file has the usual name.
    QString path() const { return m_file.fileName(); }
    // Hashes the stream's bytes while they arrive, so that check() needn't read the file again.
    void read(qint64 offset, const FileBytes& bytes);
    // Takes the whole content of a small file, if its size and hash are right. Returns a TransferResult::Code. The
    // content stays in memory, so that one thread can write many files later. Several threads wouldn't be faster: the
    // system lets only one at a time create files in a folder.
    int takeWhole(const QByteArray& content);

    // Compares the complete file's length with the source, and the hash if the source has one. This may take minutes.
    // So a file above 100 MB that came in slices is only hashed if the download was interrupted or got another
    // address, or if it lies on a Windows share. If isStopped() ends the check, nothing changes. After SizeMismatch and
    // HashMismatch the partial file and the rows are deleted.
    int check(const std::function<bool()>& isStopped = {});

    // Gives the download up: deletes the partial file and the rows.
    void discard();

    // ---- for fileplace.h, which gives the file its final name ----
    // Writes the content from takeWhole() to a file. Does nothing if there is no such content. Until takeName(), the
    // file usually has no name. If the wanted path is taken, it has the partial file's name.
    int write(const QString& wanted);
    int ensureNamed();  // if the file has no name yet, writes its content under the partial file's name
    int handle() const;
    const QFile& partial() const { return m_file; }
    bool isStopped() const { return m_isGivenUp && m_isGivenUp(); }
    bool mayReplace(const QString& path, const FileStamp& there) const {
        return m_isReplaceable && m_isReplaceable(path, there);
    }
    // Gives the file its final name. Returns false if something else has this name, if the partial file was deleted or
    // replaced, or if renaming fails (see lastSystemError()).
    bool takeName(const QString& wanted);
    void forgetProgress();  // the file has its final name: deletes the note and the rows

private:
    int open();
    int writeNamed();
    bool mayResume();
    QByteArray note() const;
    bool restoreSlices(const QVector<SliceDownloadInfo>& rows, SliceDownloadQueue& queue);
    int resetFile(qint64 length);
    int compareHash(const std::function<bool()>& isStopped);  // returns a TransferResult::Code

    const QString m_sid, m_lsid;
    const DownloadSource m_source;
    Replaceable m_isReplaceable;
    std::function<bool()> m_isGivenUp;
    const QString m_partialPath;               // the usual path; that of m_file may differ
    std::unique_ptr<NamelessFile> m_nameless;  // the file of takeWhole(), until it has a name
    // The partial file. It stays open to keep its lock, and to notice if another file takes its path.
    QFile m_file;
    bool m_isSliced = false;  // True after prepareSlices(): the slices have rows
    // True while all bytes surely come from the version of the remote file that m_source describes. If false, check()
    // reads the whole file again for its hash, however large it is.
    bool m_isVouchedFor = true;
    // True on a Windows share, where the file can't be locked: another program may have written to it.
    bool m_isUnlocked = false;
    std::optional<QByteArray> m_unwritten;      // content from takeWhole() that isn't in a named file yet
    std::unique_ptr<ChainedHash> m_streamHash;  // of the first m_streamed bytes; null: not known
    qint64 m_streamed = 0;
};
