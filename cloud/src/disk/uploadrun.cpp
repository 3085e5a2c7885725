#include "disk/uploadrun.h"

#include <QTimer>
#include <cerrno>

#include "base/log.h"
#include "base/steadyms.h"
#include "base/text/errorcodemanagement.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskstore.h"
#include "disk/taskfacts.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "net/pds/pdsrequests.h"
#include "platform/directory.h"
#include "platform/freefiles.h"
#include "platform/lasting.h"
#include "platform/systemerror.h"
#include "transfer/outcomeloop.h"
#include "transfer/quicksend.h"
#include "transfer/taskresult.h"

constexpr int MostAttempts = 3, MostExpiries = 50, PauseMs = 1000;
constexpr int ReportIntervalMs = 250;

namespace {

using FilePtr = QSharedPointer<CloudFile>;

// Remembers the latest upload task of each local file, so that a new task can take over what a stopped one has begun.
class LatestUploads {
public:
    FilePtr of(const TaskStore& store, const FilePtr& file) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_all.value(keyOf(store, *file)).file;
    }
    FilePtr exchange(const TaskRunPtr& run, const FilePtr& file) {  // returns the previous one
        const std::lock_guard<std::mutex> lock(m_mutex);
        if (m_all.size() >= m_limit) clean();
        return std::exchange(m_all[keyOf(run->store(), *file)], {file, run}).file;
    }
    void addIfUnknown(const TaskStore& store, const FilePtr& file) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        Latest& latest = m_all[keyOf(store, *file)];
        if (!latest.file) latest.file = file;
    }

private:
    struct Latest {
        FilePtr file;
        std::weak_ptr<TaskRun> run;  // a stopped task may still have its run
        bool isOld = false;  // its task was over and had no run at the last clean(); the next one removes this entry
    };
    static QString keyOf(const TaskStore& store, const CloudFile& file) {
        return QStringList{QString::number(quintptr(&store)),
                           QString::number(file.accountId),
                           QString::number(file.businessType),
                           file.getbusinessRootSid(),
                           file.getpsid(),
                           file.getlocalPath()}
            .join('\n');
    }
    void clean() {
        for (auto latest = m_all.begin(); latest != m_all.end();) {
            const bool isOver = latest->run.expired() && task::isOver(latest->file->status);
            const bool isGone = std::exchange(latest->isOld, isOver);
            latest = isGone ? m_all.erase(latest) : std::next(latest);
        }
        m_limit = 2 * m_all.size() + 100;
    }

    std::mutex m_mutex;  // guards the members below
    QHash<QString, Latest> m_all;
    int m_limit = 100;
};
LatestUploads& latestUploads() { return lasting<latestUploads>(); }

// Returns the stopped upload that this task can take over, or null.
FilePtr stoppedFormer(const TaskStore& store, const FilePtr& file) {
    const FilePtr former = latestUploads().of(store, file);
    const bool isOther = former && former->getlsid() != file->getlsid() && !remote::hasUploadId(*file);
    if (!isOther || same::isOtherFolder(*former, *file)) return {};
    const bool isStoppedOne = task::state(former->status) == task::State::Stopped &&
                              !task::hasArrived(former->status2);  // false if it was only cleared from the list
    const bool hasComeAfterStop = task::isOver(former->status) && former->hasComeAfterStop != 0;
    return isStoppedOne || hasComeAfterStop ? former : FilePtr();
}

}  // namespace

UploadRun::UploadRun(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file)
    : m_run(run), m_file(file), m_lsid(file->getlsid()), m_path(file->getlocalPath()) {}

bool UploadRun::followsStopped(TaskStore& store, const QSharedPointer<CloudFile>& file) {
    const FilePtr former = stoppedFormer(store, file);
    // Ask for the run first: when it has ended, taskId no longer changes. Without a taskId there is nothing to take over.
    return former && (store.book().hasRun(former->getlsid()) || remote::hasUploadId(*former));
}

void UploadRun::rememberStopped(const TaskStore& store, const QSharedPointer<CloudFile>& file) {
    latestUploads().addIfUnknown(store, file);
}

// If the user stops a file at its last bytes and requests it again, the service would get it twice. So the new task
// takes over the upload that the stopped task has begun, and the stopped task forgets it.
void UploadRun::takeOverStopped() {
    const FilePtr former = stoppedFormer(store(), m_file);
    // take() returns a stopped task's run only if this thread has it. Waiting below for its end would take for ever.
    if (!former || TaskRun::take(store(), former->getlsid())) {
        latestUploads().exchange(m_run, m_file);
        return;
    }
    // Take over the file's id at the service only if the old task still has its run: then it was stopped just now.
    // After a longer time, somebody may have moved that file, and the new content would go to the wrong folder.
    const bool isAtWork = store().book().hasRun(former->getlsid());
    while (!isStopped() && !store().book().awaitRun(former->getlsid(), std::chrono::milliseconds(100))) continue;
    if (isStopped()) return;  // a later run can still take the upload over
    // Null: the entry was cleaned up meanwhile. Otherwise, if it isn't `former`, another task has taken the upload over.
    const FilePtr latest = latestUploads().exchange(m_run, m_file);
    if ((latest && latest != former) || !remote::hasUploadId(*former)) return;
    m_file->setlocalStamp(former->getlocalStamp());
    // On a memory card, the path may lead to a new picture by now. Without contentHash, that replaces nothing.
    if (same::isFolderKnown(*former)) m_file->setcontentHash(former->getcontentHash());
    // With askedAt, this task may replace the file at the service. So the same write stores localStamp, which tells
    // after a restart whether the path still leads to the same local file.
    store().rows().withNextWrite({m_file, {CloudDiskDb::localStamp}});
    keepFacts(store(), m_file,
              {{CloudDiskDb::taskId, former->gettaskId()},
               {CloudDiskDb::sid, isAtWork ? former->getsid() : QString()},
               {CloudDiskDb::HASH, former->getHASH()},
               {CloudDiskDb::MD5, former->getMD5()},
               {CloudDiskDb::askedAt, former->askedAt.loadAcquire()}});
    former->settaskId({});
    former->setsid({});
    keepFacts(store(), former, {{CloudDiskDb::taskId, QString()}, {CloudDiskDb::sid, QString()}}, RowWrite::Later);
}

qint64 UploadRun::go() {
    takeOverStopped();
    m_file->calcMd5Progress = 0;
    qint64 code = task::Ok;
    for (m_tries = 1; m_tries <= MostAttempts; ++m_tries) {
        m_file->speed = 0;
        m_file->settransferStartTime({});
        code = attempt();
        if (code == task::Ok || code == task::RapidUpload || isStopped()) break;
        if (!stampByOwnLinks(m_path).exists() && lastSystemError() == EACCES) {
            code = result::NoPermission;
            break;
        }
        if (m_isStale && saysForgotten(code)) continue;
        if (m_hasAskedInVain || code == task::ParentNotRepaired || ErrorCodeManagement::isNoRetryErrorCode(code)) break;
        if (!repeatsCreation()) NetClient::pause(PauseMs);
    }
    m_file->speed = 0;
    if (m_isStale) forget();
    const bool isDone = code == task::Ok || code == task::RapidUpload;
    if (isDone && m_isAtService) {
        // If the local file has changed, the service has an older content.
        if (lookForChange() && fileStamp(m_path).exists()) return result::FileChanged;
        same::noteStamp(*m_file, m_stamp);
        store().rows().withNextWrite({m_file, {CloudDiskDb::localStamp}});
    }
    if (!isDone && isStopped()) return task::StopRequested;
    const bool isOfFile = code == task::Failed || code == result::FileMissing || code == result::FileChanged;
    return task::causeOf(isOfFile && isDamaged(m_path) ? result::FileUnreadable : code);
}

qint64 UploadRun::prepare() {
    m_leavesBytes = true;
    return go();
}

qint64 UploadRun::attempt() {
    if (isStopped()) return task::StopRequested;
    if (const qint64 code = measure()) return code;
    const int stage = m_file->status2;
    if (isThereAlready()) {
        m_isAtService = true;
        reach(m_stamp.size);
        return task::Ok;
    }
    // The file's disk may have been taken out during the comparison. Then a later run has to compare the file again.
    if (fileStamp(m_path) != m_stamp) {
        setStage(stage);
        return result::FileChanged;
    }
    const bool hasUpload = !m_isStale && !m_file->gettransferUrl().isEmpty() && remote::hasUploadId(*m_file);
    const auto goOn = [this]() -> qint64 {
        if (same::isStampOf(*m_file, m_stamp) || hashAndCompare()) return resume();
        return isStopped() ? task::StopRequested : task::ParentMissing;
    };
    qint64 code = hasUpload ? ask(goOn) : task::ParentMissing;
    if (!hasUpload || saysForgotten(code)) {
        code = ask([this] { return create(); });
        m_hasAskedInVain = m_hasAskedInVain && repeatsCreation();
    }
    if (code != task::Ok || m_isAtService || m_leavesBytes) return code;
    if (isStopped()) return task::StopRequested;

    setStage(STAGE_DATA);
    m_file->transferStartSize = m_file->currentSize.loadAcquire();
    m_file->settransferStartTime(QDateTime::currentDateTimeUtc());
    if (m_sendingSince == 0) m_sendingSince = steadyMs();
    code = taskResult(send());
    m_isStale = saysForgotten(code);
    return code;
}

qint64 UploadRun::ask(const std::function<qint64()>& request) {
    const Patience patience([this] { return isStopped(); });
    const qint64 code = request();
    const bool needsPerson = task::isOfLogin(code) && !ErrorCodeManagement::isInvalidLoginCode(code);
    m_hasAskedInVain = task::isUnreachable(code) || task::isOfService(code) || needsPerson;
    return code;
}

// Reads the local file's size and dates at each attempt, because the task's record may be outdated.
qint64 UploadRun::measure() {
    m_stamp = fileStamp(m_path);
    if (!m_stamp.exists()) {
        if (isIllegible(m_path)) return result::NameInvalid;
        const qint64 code = pds::checkLocalFileReadable(m_path);
        return code == task::Ok ? result::FileMissing : code;
    }
    if (liesElsewhere()) return result::FileMissing;
    // Later attempts compare the local folder's creation time. Note the present one: rows of older versions have none,
    // and a copy of the folder on a new disk has another.
    noteFolder(store(), *m_file, same::mayBeUnwritten(*m_file, m_stamp));
    if (m_file->size != m_stamp.size) {
        keepFacts(store(), m_file, {{CloudDiskDb::size, m_stamp.size}});
        m_isStale = true;
    }
    return task::Ok;
}

// Returns whether another file lies at this path now, because the folder is another one, for example on another memory
// card. If size and date are the same, the digest decides, if known: a camera without a clock gives many pictures the
// same date.
bool UploadRun::liesElsewhere() {
    if (isOfOtherFolder(store(), *m_file, m_stamp)) return true;
    const bool isKnown = !m_file->getHASH().isEmpty() || !m_file->getMD5().isEmpty();
    if (!isKnown || same::isStampOf(*m_file, m_stamp) || !same::hasOtherFolder(*m_file)) return false;
    // Both may read the file for minutes. confirmContent() shows the progress. isUnwritten() also works if only the MD5
    // is known.
    return !confirmContent() && !same::isUnwritten(*m_file, m_stamp, [this] { return isStopped(); });
}

// Returns whether nothing has to be sent: the upload had finished and was requested again, and the file is still the
// same.
//
// If size and date are the same but the rest of the stamp differs, the digest decides. A new hard link changes the
// stamp but not the content. An encrypted container keeps size and date even if its content changes.
bool UploadRun::isThereAlready() {
    if (!remote::isSentOnlyIfChanged(*m_file)) return false;
    // If the user requests a folder again while this file is missing in it, prepareRescan() sets askedAt to 0. Then
    // mayBeOurs() is false. Later the file may be back with another date. So the digest decides even if the date differs.
    const bool mayBeBack = !remote::mayBeOurs(*m_file) && !m_isStale;
    return (mayBeBack || same::mayBeUnwritten(*m_file, m_stamp)) &&
           (same::isStampOf(*m_file, m_stamp) || confirmContent());
}

bool UploadRun::confirmContent() {
    const int stage = m_file->status2;
    const bool isSame = hashAndCompare();
    // hashAndCompare() has changed the stage, by which isThereAlready() recognises a finished upload. Restore it if the
    // content is the same. Restore it also after a stop, because then the next run has to compare again.
    if (isSame || isStopped()) setStage(stage);
    return isSame;
}

bool UploadRun::lookForChange() {
    const FileStamp now = fileStamp(m_path);
    if (now != m_stamp) return true;
    if (now.changedNs == m_stamp.changedNs) return false;
    m_stamp = now;
    return !confirmContent();
}

void UploadRun::setStage(int stage) {
    const TaskRows::Due row = putFacts(store(), m_file, {{CloudDiskDb::status2, stage}});
    if (row.fields.isEmpty()) return;
    m_stamp.size <= largestQuickSend ? store().rows().withNextWrite(row) : store().rows().later({row});
}

// Sets the number of finished bytes that lists and folders show. Writes no row and doesn't tell the host.
void UploadRun::reach(qint64 bytes) {
    m_file->currentSize = bytes;
    store().book().recount(m_lsid);
}

// The same for bytes that an earlier run or attempt has sent. They don't count for the speed.
void UploadRun::continueAt(qint64 bytes) {
    m_file->transferStartSize = bytes;
    reach(bytes);
}

bool UploadRun::keepIfSame(const QString& known, const QString& now) {
    const bool isSame = now.compare(known, Qt::CaseInsensitive) == 0 && fileStamp(m_path) == m_stamp;
    if (isSame) {
        same::noteStamp(*m_file, m_stamp);
        store().rows().now({{m_file, {CloudDiskDb::localStamp}}});
    } else {
        CLOUD_LOG(level::critical) << ", local file was changed. file name = " << m_path;
    }
    return isSame;
}

qint64 UploadRun::sendWhole(FileUploader& uploader, FileUploader::HTTP_METHOD method,
                            const QMap<QString, QString>& headers, qint64 alreadyThere) {
    if (!prepareEventLoop()) return task::NoFreeFile;
    OutcomeLoop loop(uploader);
    QElapsedTimer sinceReport;
    qint64 reported = m_file->currentSize, sent = reported;
    sinceReport.start();
    const auto report = [&] {
        const qint64 elapsed = sinceReport.elapsed();
        if (elapsed < ReportIntervalMs) return;
        reach(sent);
        m_file->speed = qMax<qint64>(sent - reported, 0) * 1000 / elapsed;
        reported = sent;
        sinceReport.restart();
    };
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, &loop, report);
    QObject::connect(&uploader, &FileUploader::bytesWritten, &loop, [&](qlonglong bytes) {
        sent = qMin<qint64>(alreadyThere + bytes, m_stamp.size);
        report();
    });
    timer.start(ReportIntervalMs);
    uploader.setBegunAt(m_sendingSince);
    uploader.startUpload(method, headers);
    const qint64 code = loop.wait();
    if (uploader.hasAddressExpired()) excuseExpiry();
    return code == task::Ok && lookForChange() ? result::FileChanged : code;
}

void UploadRun::excuseExpiry() {
    // After MostExpiries times, the cause may be a firewall that cuts off the file and refuses it afterwards.
    if (++m_expiries <= MostExpiries) --m_tries;
}
