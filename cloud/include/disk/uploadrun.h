#pragma once
// One file's way up: from its task to its last byte. It ends when the service has all bytes, when it turns out to
// need none, or with the code of what went wrong.
//
// An upload that was begun goes on where it stood, if the local file is still the same and the service still knows
// the upload. Otherwise a new one is made, and only then the old one is forgotten. How the service is asked differs
// between its APIs: PdsUpload, ClassicUpload. The run works on the thread of its caller, which has the task's run; what
// it finds out goes to that run's store.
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

    // 0: everything has arrived, or the service had the file under its name; RapidUpload: it had the content.
    qint64 go();
    // The same up to the first byte; another run of the task goes on from there.
    qint64 prepare();
    bool isAtService() const { return m_isAtService; }  // nothing is left to be sent or reported

protected:
    UploadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file);

    // Goes on with the upload that the task knows, of the content that the local file has. What saysForgotten(): there is
    // nothing to go on with.
    virtual qint64 resume() = 0;
    virtual qint64 create() = 0;                           // a new one
    virtual bool repeatsCreation() const { return true; }  // its request does; else it takes another attempt
    virtual qint64 send() = 0;  // what resume() or create() has prepared; a code of the transfer
    virtual void forget() = 0;  // the next start makes a new upload
    // Whether the local file's digest is that of the upload: somebody may only have touched it. Ends with keepIfSame().
    virtual bool hasSameContent() = 0;
    // Answers that mean no more than this when they come from anything but the creation of an upload.
    virtual bool saysForgotten(qint64 code) const = 0;

    TaskStore& store() const { return m_run->store(); }
    bool isStopped() const { return m_run->isRevoked(); }
    void setStage(int stage);
    void reach(qint64 bytes);
    // Whether the local file's digest is the known one still. Then the file counts as the one whose upload was begun. now: empty
    // when it couldn't be made.
    bool keepIfSame(const QString& known, const QString& now);
    // Asks the service for what this run needs. Requests repeat themselves: when it has not answered, or has refused, another
    // attempt of the whole run wouldn't be told anything else.
    qint64 ask(const std::function<qint64()>& request);
    bool hasChanged();                 // the local file, since it was measured; also one that has gone
    void countAnew() { m_tries = 1; }  // it moves: what has failed until now doesn't count any more
    // The uploader's range in one stream, with its progress; alreadyThere: the bytes before it.
    qint64 sendWhole(FileUploader& uploader, FileUploader::HTTP_METHOD method, const QMap<QString, QString>& headers,
                     qint64 alreadyThere);

    const TaskRunPtr m_run;
    const QSharedPointer<CloudFile> m_file;
    const QString m_lsid, m_path;
    FileStamp m_stamp;       // of the local file that is being sent
    bool m_isStale = false;  // what was begun is of another content, or the service doesn't know it any more
    bool m_isAtService = false;

private:
    std::atomic<bool> m_hasAskedInVain{false};  // the coordinator asks for addresses on its own thread

    void takeOverStopped();
    qint64 attempt();
    qint64 measure();
    bool liesElsewhere();
    bool isThereAlready();
    bool isOnlyTouched();

    int m_tries = 1;
    bool m_leavesBytes = false;
};
