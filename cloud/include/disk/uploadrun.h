#pragma once
// Uploads one local file for its task. An upload that was begun is continued if the local file is unchanged and the
// service still knows the upload. Otherwise a new one begins. PdsUpload and ClassicUpload do this, each by its API.
//
// The calling thread has the task's run and waits for the end.
#include <QMap>
#include <atomic>
#include <functional>

#include "base/records/cloudfile.h"
#include "cache/taskrun.h"
#include "platform/filetruth.h"
#include "transfer/fileuploader.h"

class UploadRun {
public:
    virtual ~UploadRun() = default;

    // Returns 0 or RapidUpload for success. Any other code tells why the upload has failed or stopped.
    qint64 go();
    // Like go(), but stops before the first byte is sent. Another UploadRun for this file goes on from there.
    qint64 prepare();
    bool isAtService() const { return m_isAtService; }  // true: nothing is left to send or to report
    // Returns whether go() may have to take over what a stopped task has begun for the same local file.
    static bool followsStopped(TaskStore& store, const QSharedPointer<CloudFile>& file);
    // Remembers this stopped upload, so that a new task for the same local file can take it over. Changes nothing if
    // this process already remembers an upload of the file.
    static void rememberStopped(const TaskStore& store, const QSharedPointer<CloudFile>& file);

protected:
    UploadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file);

    // Continues the upload that the task's record names. Called only if the local file still has that upload's content.
    // If there is nothing to continue, saysForgotten() is true for the returned code.
    virtual qint64 resume() = 0;
    virtual qint64 create() = 0;  // begins a new upload
    // True if create() repeats its request by itself. False: if the service doesn't answer, go() makes another attempt.
    virtual bool repeatsCreation() const { return true; }
    // Sends what resume() or create() has prepared, and returns the result of the transfer.
    virtual qint64 send() = 0;
    virtual void forget() = 0;  // makes the next start begin a new upload
    // Called if the local file's stamp has changed. Makes the file's digest, which may take minutes, and changes the
    // task's stage. Returns whether the content is still the same, as keepIfSame() does.
    virtual bool hashAndCompare() = 0;
    // Returns whether this code from resume() or send() means that there is no upload to continue. From create(), the
    // same code can mean that the target folder is missing.
    virtual bool saysForgotten(qint64 code) const = 0;

    TaskStore& store() const { return m_run->store(); }
    bool isStopped() const { return m_run->isRevoked(); }
    void setStage(int stage);
    void reach(qint64 bytes);
    void continueAt(qint64 bytes);
    // Returns whether the local file's digest is still `known`. `now` is the present digest, or empty if it couldn't be
    // made. If the result is true, stores the file's new stamp, so that the upload can go on.
    bool keepIfSame(const QString& known, const QString& now);
    // Sends a request, with several tries if it is repeatable. If the service still can't be reached or refuses, go()
    // makes no other attempt. Exceptions: create() if repeatsCreation() is false, and an upload that the service has
    // forgotten.
    qint64 ask(const std::function<qint64()>& request);
    // Returns true if the local file has changed since it was measured, or is gone. If only changedNs differs, this
    // calls confirmContent().
    bool lookForChange();
    void resetTries() { m_tries = 1; }  // the transfer makes progress, so older failures don't count any more
    // An address may expire while the upload waits for its turn on a slow line. Call this then, so that it doesn't count
    // as a failed try.
    void excuseExpiry();
    // Sends the uploader's range in one stream and updates the task's progress. alreadyThere: the number of bytes
    // before it.
    qint64 sendWhole(FileUploader& uploader, FileUploader::HTTP_METHOD method, const QMap<QString, QString>& headers,
                     qint64 alreadyThere);

    const TaskRunPtr m_run;
    const QSharedPointer<CloudFile> m_file;
    const QString m_lsid, m_path;
    FileStamp m_stamp;       // of the local file that is being sent
    bool m_isStale = false;  // the begun upload has another content, or the service no longer knows it
    bool m_isAtService = false;
    qint64 m_sendingSince = 0;  // when send() was first called, by steadyMs(); 0: not yet

private:
    // The last ask() has failed for good. Atomic, because the slices' coordinator asks for addresses on its own thread.
    std::atomic<bool> m_hasAskedInVain{false};

    void takeOverStopped();
    qint64 attempt();
    qint64 measure();
    bool liesElsewhere();
    bool isThereAlready();
    bool confirmContent();  // calls hashAndCompare(). If the content is the same, the task's stage stays as it was

    int m_tries = 1;
    int m_expiries = 0;  // how often an address has expired
    bool m_leavesBytes = false;
};
