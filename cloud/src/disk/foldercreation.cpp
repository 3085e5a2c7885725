#include "disk/foldercreation.h"

#include <QSet>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <optional>

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "cache/taskcodes.h"
#include "disk/taskfacts.h"
#include "net/patience.h"

namespace {

using StopTest = std::function<bool()>;

constexpr int NoName = -1, OwnName = 0, MostNames = 100;  // others are "name(1)" and so on

// Which name was found free and then asked for, see claimName(): the row has a number as so many seconds, and for the
// folder's own name the time of the claim. One that was never set comes back as the last second that fits into it.
int claimedName(const CloudFolder& folder) {
    const uint claimed = folder.getlocalupdateTime().toTime_t();
    if (claimed == 0 || claimed == std::numeric_limits<uint>::max()) return NoName;
    return claimed < MostNames ? int(claimed) : OwnName;
}

// Folders of one name that several uploads bring to one place are made one after the other, so that each sees whose the
// name is. The wait ends without it when the stop test says so.
class NameInWork {
public:
    NameInWork(const CloudFolder& folder, const QString& path, const StopTest& isStopped)
        : m_name(folder.getpsid() + '/' + CXFileInfo(path).fileName().toLower()) {
        constexpr std::chrono::milliseconds betweenTests{200};
        std::unique_lock<std::mutex> lock(all().mutex);
        while (!isStopped()) {
            if (!all().names.contains(m_name)) {
                all().names.insert(m_name);
                m_isMine = true;
                return;
            }
            all().isDone.wait_for(lock, betweenTests);
        }
    }
    ~NameInWork() {
        if (!m_isMine) return;
        std::lock_guard<std::mutex> lock(all().mutex);
        all().names.remove(m_name);
        all().isDone.notify_all();
    }
    NameInWork(const NameInWork&) = delete;
    NameInWork& operator=(const NameInWork&) = delete;
    bool isMine() const { return m_isMine; }

private:
    struct All {
        std::mutex mutex;  // guards the names
        std::condition_variable isDone;
        QSet<QString> names;
    };
    static All& all() {
        static All& only = *new All;
        return only;
    }
    const QString m_name;
    bool m_isMine = false;
};

// Makes one folder so that a lost answer can't make a second one. It asks for a name that was free before: a folder that
// has it now is ours, as an earlier request made it, and only its answer got lost.
class FolderCreation {
public:
    FolderCreation(TaskStore& store, const CloudFolder& folder, const QSharedPointer<CloudNetPDSBase>& client,
                   const NameLookup& lookUp, bool mustBeFree, const StopTest& isStopped)
        : m_store(store),
          m_client(client),
          m_lookUp(lookUp),
          m_folder(folder),
          m_isStopped(isStopped),
          m_name(qMax(claimedName(folder), OwnName)),
          m_isNameOurs(mustBeFree || claimedName(folder) != NoName),
          m_isNameKnown(m_isNameOurs || !m_lookUp) {
        m_request.folderID = folder.getpsid();
        m_request.renamePolicy = CloudNetUploadRequestPDSParam::RenameAutomatically;
        m_request.serverParentPath = folder.getserverParentPath();
        m_request.seqNo = folder.getseqNo();
        m_request.localModifyTime = CXFileInfo(folder.getlocalPath()).lastModified();
        m_request.netCatalogType = folder.netCatalogType;
        m_request.type = "folder";
        m_request.businessType = store.spaceOf(folder);
    }

    qint64 run(QString& sid) {
        if (!useName(m_name)) return task::StopRequested;
        for (;; ++m_name) {
            if (!m_isNameKnown)
                if (const qint64 code = claimName()) return code;
            bool isThere = false;
            const qint64 code = create(sid, isThere);
            if (!m_isNameOurs) return code;
            const bool isRefused = code != task::Ok && code != task::ParentMissing;
            if (isRefused || (code == task::Ok && sid.isEmpty())) {
                if (ask(isThere, &sid) != task::Ok || !isThere) return code;
            } else if (!isThere) {
                return code;
            }
            if (!sid.isEmpty() && !isOfOtherUpload(m_store, sid, m_folder)) return task::Ok;
            m_isNameKnown = false;  // a file has it, or somebody else: the next free one will do
        }
    }

private:
    // False when the folder is stopped while another one, whose own name it is, still works on it.
    bool useName(int name) {
        m_name = name;
        m_request.localPath = m_folder.getlocalPath() + (name == OwnName ? QString() : QString("(%1)").arg(name));
        m_other.reset();
        if (name != OwnName) m_other.emplace(m_folder, m_request.localPath, m_isStopped);
        return !m_other || m_other->isMine();
    }
    // Without an answer nothing is made yet: a request for any free name can't be repeated safely. The claim is kept
    // before the request goes out, as the process may end before its answer is here.
    qint64 claimName() {
        bool isTaken = true;
        qint64 code = task::Ok;
        for (int name = m_name; isTaken && code == task::Ok && m_lookUp && name < MostNames; ++name) {
            if (!useName(name)) return task::StopRequested;
            if (isNameExceedMaxLength(CXFileInfo(m_request.localPath).fileName()))
                break;  // the service knows what to do
            code = ask(isTaken, nullptr);
        }
        if (code != task::Ok && !task::isOfService(code)) return code;
        m_isNameKnown = true;
        m_isNameOurs = code == task::Ok && !isTaken;
        if (!m_isNameOurs) {  // the service finds another
            useName(OwnName);
            return task::Ok;
        }
        const QDateTime claim =
            m_name == OwnName ? QDateTime::currentDateTime() : QDateTime::fromSecsSinceEpoch(m_name);
        m_store.modify(m_folder.getlsid(), CloudDiskDb::localUpdateTime, claim, true, true);
        return task::Ok;
    }
    qint64 create(QString& sid, bool& wasThere) {
        CloudNetUploadPDSResponse response;
        const qint64 code = m_client->createCatalog(m_request, response, m_isNameOurs);
        sid = response.m_strType == "file" ? QString() : response.m_strFileId;  // one that has the name
        wasThere = code == task::Ok && response.m_bExist;
        return code;
    }
    qint64 ask(bool& isTaken, QString* folderId) const {
        if (!m_lookUp) return task::Failed;
        NameOwner owner;
        const qint64 code = m_lookUp(m_request.folderID, CXFileInfo(m_request.localPath).fileName(), owner);
        isTaken = owner.exists;
        if (folderId) *folderId = owner.folderId;
        return code;
    }

    TaskStore& m_store;
    const QSharedPointer<CloudNetPDSBase> m_client;
    const NameLookup m_lookUp;
    const CloudFolder& m_folder;
    const StopTest m_isStopped;
    std::optional<NameInWork> m_other;  // beside the folder's own name
    CloudNetUploadRequestPDSParam m_request;
    int m_name;
    bool m_isNameOurs, m_isNameKnown;
};

// The folder above was made by the same upload, so nothing is in it that this upload hasn't put there.
bool isBelowOwnFolder(TaskStore& store, const CloudFolder& folder) {
    const auto parent = store.at(folder.getplsid());
    return parent && parent->operType == OperUpload && parent->getsid() == folder.getpsid();
}

}  // namespace

qint64 createFolder(TaskStore& store, const QSharedPointer<CloudFolder>& folder,
                    const QSharedPointer<CloudNetPDSBase>& client, const NameLookup& lookUp, bool isRepaired) {
    const TaskRunPtr run = TaskRun::take(store, folder->getlsid());  // the caller's
    const auto isStopped = [&run] { return run && run->isRevoked(); };
    const NameInWork name(*folder, folder->getlocalPath(), isStopped);
    if (!name.isMine()) return task::StopRequested;
    FolderCreation creation(store, *folder, client, lookUp, isRepaired || isBelowOwnFolder(store, *folder), isStopped);
    QString sid;
    const Patience patience(isStopped);
    const qint64 code = creation.run(sid);
    if (code != task::Ok) {
        CLOUD_LOG(level::critical) << " createCatalog return failure,, parentName = " << folder->getname()
                                   << ", err = " << code << ", businessType = " << folder->businessType;
        return isStopped() ? qint64(task::StopRequested) : code;
    }
    if (sid.isEmpty()) {
        CLOUD_LOG(level::critical) << "createCatalog success but sid is empty| lsid=" << folder->getlsid()
                                   << "| name=" << folder->getname() << "| psid=" << folder->getpsid();
        return task::Failed;
    }
    store.rows().now({{folder, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}}});
    store.book().folderExists(folder->getlsid(), sid);               // calls what waits below it
    if (store.at(folder->getlsid()) != folder) folder->setsid(sid);  // the book's own may have lost it again by now
    return task::Ok;
}
