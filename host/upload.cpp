// Steps of an upload: go on with the one that was begun, or announce the file and get the addresses of its
// parts; send the parts; complete it.
#include <QDateTime>
#include <QFileInfo>

#include "account/accountmanager.h"
#include "db/clouddiskdb.h"
#include "host/failure.h"
#include "host/filetransfer.h"
#include "host/interruption.h"
#include "platform/filetruth.h"
#include "transfer/transferprogress.h"
#include "transfer/uploadermanager.h"
#include "transfer/uploadsource.h"

namespace {
constexpr int AddressesAtOnce = 100;
constexpr int HeldUpload = 2;  // a task's status
constexpr int CompletionTries = 3, CompletionPauseMs = 1000;
constexpr qint64 FirstServiceCode = 1000000;  // below: what the network, the disk or the engine has to say

// One object serves one upload. run() repeats whole tries, and in each of them goOn() or
// announce() must fill response and parts before send() and complete() use them. For a file that
// isn't empty, a record stored under lsid lets a later try, or a later process, take the upload up
// again.
class Upload {
public:
    Upload(const PersonalDrive& drive, const QString& path, const RemoteDrive::Item& folder,
           const RemoteDrive::Item& present, Progress& progress)
        : path(path),
          folderId(folder->getsid()),
          businessType(drive.businessType),
          present(present),
          lsid(transferId("upload", path, businessType == SafeBoxSpace ? "safe box " + folderId : folderId)),
          net(drive.client()),
          progress(progress) {}

    // Returns "unchanged" or "uploaded"; failures leave it as exceptions. The stamp is taken anew
    // in each try, because goOn() compares it with the stored one: parts sent from an older state
    // of the file must not be joined with new bytes.
    QString run() {
        for (int tries = 1;; ++tries) {
            stamp = fileStamp(path);
            if (!stamp.exists()) throw Failure::of(net::LocalFileMissing, path);
            if (!goOn()) {
                // Reached only if there is nothing to go on with, so a resumed upload skips this
                // comparison.
                if (present && hasSameContent(path, present, progress)) return "unchanged";
                if (!announce()) {
                    progress.remark("nothing was sent: the service has these bytes already");
                    return "uploaded";
                }
            }
            qint64 code = send();
            if (code == net::Success) code = complete();
            if (code == net::Success) break;
            // Stands before the throw, so that a refused upload leaves no record even after the
            // last try. After other codes, including those of an invalid login, the record stays
            // for the next goOn().
            if (isRefused(code)) forget();  // the next try begins anew
            if (!isWorthAnotherTry(code, tries)) throw Failure::of(code, path);
        }
        forget();
        return "uploaded";
    }

private:
    // ---- The upload that was begun

    QSharedPointer<CloudFile> storedTask() const {
        const auto isThis = [this](const CloudFileBasePtr& task) { return task->getlsid() == lsid; };
        const auto tasks = taskDatabase().getDownUpTaskList(accountId(), isThis, true);
        return tasks.isEmpty() ? nullptr : tasks.first().dynamicCast<CloudFile>();
    }

    // False makes run() announce the file. A failure that isn't a refusal, such as a broken
    // connection, is thrown instead, because announce() would delete a record that is still of
    // use.
    bool goOn() {
        const auto task = storedTask();
        // Emptied before the first return, because announce() has the same queue filled and must
        // not find parts of an earlier try there.
        parts.slices.clear();
        if (!task || !isUploadSource(*task, stamp)) return false;
        response.m_strFileId = task->getsid();
        response.m_strUploadId = task->gettaskId();
        response.m_strContentHash = task->getHASH();
        response.sliceQueue = &parts.slices;
        taskDatabase().fetchSliceUploadInfo(lsid, parts.slices);
        if (parts.slices.isEmpty()) return false;
        // Drops the stored addresses and asks for new ones. If every part was finished already,
        // this gives Success without a request, and what remains is the completion.
        const qint64 code = fetchAddresses(true);
        if (isRefused(code)) return false;
        require(code, path);
        return true;
    }

    void forget() {
        taskDatabase().deleteSliceUploadInfo(lsid);
        taskDatabase().del(lsid);
    }

    // ---- A new one

    // False when the service needs no bytes.
    bool announce() {
        // The new upload gets the same lsid, so the old record must go first, or stored parts of
        // both could be found together.
        forget();
        CloudNetUploadRequestPDSParam request;
        request.folderID = folderId;
        if (present) request.fileId = present->getsid();
        request.lsid = lsid;
        request.localPath = path;
        request.size = stamp.size;
        request.businessType = businessType;
        request.stopFunc = isInterrupted;
        request.hashProgressFunc = [this](int percent) { progress.read(percent); };
        response = {};
        // An empty file has no parts. It gets no queue here, isn't stored below, and is sent by
        // sendEmptyFile() to the one address in the response.
        response.sliceQueue = stamp.size > 0 ? &parts.slices : nullptr;
        require(reasonOf(net->getUploadFilePDSUrl(request, response)), path);
        if (!response.m_strFileName.isEmpty() && response.m_strFileName != request.localPath.section('/', -1))
            progress.remark("the service calls it " + response.m_strFileName);
        if (response.m_bRapidUpload || response.m_bExist) return false;
        if (response.m_strUploadId.isEmpty()) throw Failure::of(net::Unusable, path);
        if (stamp.size > 0) store();
        return true;
    }

    // A file that can't be read to its end makes the request fail without saying why.
    qint64 reasonOf(qint64 code) const {
        // Only the unspecific Failed is looked into. A change since the stamp was taken counts
        // before missing read permission; if neither applies, the code stays as it is.
        if (code != net::Failed) return code;
        if (fileStamp(path) != stamp) return net::LocalFileChanged;
        return QFileInfo(path).isReadable() ? code : qint64(net::LocalFileUnreadable);
    }

    // Should this fail, the upload works all the same; it only can't go on after an interruption.
    void store() {
        const auto task = QSharedPointer<CloudFile>::create();
        task->accountId = accountId();
        task->operType = OperUpload;
        task->businessType = businessType;
        task->status = HeldUpload;
        task->size = stamp.size;
        task->setlsid(lsid);
        task->setpsid(folderId);
        task->setsid(response.m_strFileId);
        task->settaskId(response.m_strUploadId);
        task->setHASH(response.m_strContentHash);
        task->setname(QFileInfo(path).fileName());
        task->setlocalPath(path);
        // The division leaves whole seconds: 1700000000999999999 ns becomes 1700000000 s. goOn()
        // doesn't read this time itself; it passes the task to isUploadSource(), the counterpart
        // of keepUploadSource() below.
        task->setlocalupdateTime(QDateTime::fromSecsSinceEpoch(stamp.modifiedNs / 1000000000));
        keepUploadSource(*task, stamp);
        // goOn() and forget() look up parts by lsid, so each needs it before it is added.
        for (SliceUploadInfo& part : parts.slices) {
            part.lsid = lsid;
            part.sid = response.m_strFileId;
        }
        CloudDiskDb& database = taskDatabase();
        // One transaction for both, so that the task and its parts are stored together.
        DbTransaction transaction(database);
        database.add(task);
        database.store(*task, {CloudDiskDb::taskId, CloudDiskDb::HASH, CloudDiskDb::localUpdateTime,
                               CloudDiskDb::localStamp});
        database.addSliceUploadInfo(parts.slices);
        transaction.commit();
    }

    // ---- Its bytes

    qint64 send() {
        if (stamp.size == 0) return sendEmptyFile();
        UploaderManager manager(path, parts, isInterrupted, true);
        manager.setFileStamp(stamp);
        manager.setFetchUrlCallback([this](bool allExpired) { return fetchAddresses(allExpired); });
        // Adds up the parts instead of counting what this run sends. Called before start(), it
        // lets a resumed upload begin with the bytes its parts already account for.
        const auto showProgress = [&] { progress.reach(sumSliceBytes(parts.slices, stamp.size)); };
        manager.setSpeedCallback([&] {
            showProgress();
            if (isInterrupted()) manager.stop(net::StopRequested);
        });
        showProgress();
        const qint64 code = requestResult(manager.start());
        showProgress();
        return code;
    }

    qint64 sendEmptyFile() {
        CloudNetUploadFilePDSRequest request;
        request.url = response.m_strUploadUrl;
        request.taskId = response.m_strUploadId;
        return net->uploadEx(path, request, {}, true);
    }

    // For the next parts without an address. Only the coordinator's thread, which is this one, touches the
    // records.
    qint64 fetchAddresses(bool allExpired) {
        QVector<int> lacking;
        for (int index = 0; index < parts.slices.size(); ++index) {
            SliceUploadInfo& part = parts.slices[index];
            if (part.state == SliceFinished) continue;
            // Parts that aren't finished start again from their first byte; finished ones were
            // skipped above and keep their state.
            if (allExpired) {
                part.uploadUrl.clear();
                part.cdnUploadUrl.clear();
                part.state = SliceWaiting;
                part.sendBytes = 0;
            }
            // With 250 unfinished parts and allExpired, all 250 lose their address, but only the
            // first 100 are listed. The others stay without one until a later call lists them.
            if (part.uploadUrl.isEmpty() && lacking.size() < AddressesAtOnce) lacking.append(index);
        }
        if (lacking.isEmpty()) return net::Success;
        QString newest;
        return net->getUploadUrl(response, newest, path, stamp.size, lacking, businessType, {});
    }

    // The answer to it may get lost; the service doesn't mind being asked again.
    qint64 complete() {
        // Sends at most three requests, with a pause of one second after the first and the second.
        // An answer from the service itself, thus a code from FirstServiceCode on, is final and
        // returned at once.
        for (int tries = 1;; ++tries) {
            const qint64 code = net->uploadComplete(response, businessType);
            if (code == net::Success || code >= FirstServiceCode || tries == CompletionTries) return code;
            if (isInterrupted()) return net::StopRequested;
            NetClient::pause(CompletionPauseMs);
        }
    }

    // The service knows the upload no longer, or doesn't want it as it was announced.
    static bool isRefused(qint64 code) { return code >= FirstServiceCode && !net::isInvalidLoginCode(code); }

    static int accountId() { return AccountManager::instance()->getCurrentUserID(); }

    // Members are initialized in the order of their declaration, and lsid is computed from
    // folderId and businessType, so these two must stay above it.
    const QString path, folderId;
    const int businessType;
    const RemoteDrive::Item present;
    const QString lsid;
    const QSharedPointer<CloudNetPDSBase> net;
    Progress& progress;

    // The file as it was when the current try began; size, record and change checks all refer to
    // it.
    FileStamp stamp;
    CloudNetUploadPDSResponse response;
    // response.sliceQueue points into this member, so the object must not be moved while an upload
    // runs.
    SliceUploadQueue parts;
};
}  // namespace

// The folder is dereferenced at once and must not be null; present may be null if there is no file
// to compare with or replace.
QString uploadFile(const PersonalDrive& drive, const QString& path, const RemoteDrive::Item& folder,
                   const RemoteDrive::Item& present, Progress& progress) {
    return Upload(drive, path, folder, present, progress).run();
}
