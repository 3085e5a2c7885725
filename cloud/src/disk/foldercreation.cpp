#include "disk/foldercreation.h"

#include <QElapsedTimer>
#include <QSet>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "cache/taskcodes.h"
#include "disk/foldersearch.h"
#include "disk/taskfacts.h"
#include "net/patience.h"
#include "net/serviceclock.h"
#include "platform/lasting.h"

namespace {

using StopTest = std::function<bool()>;

constexpr int OwnName = 0, MostNames = 100;  // others are "name(1)" and so on

struct NamesInWork {
    std::mutex mutex;  // guards the names
    std::condition_variable isDone;
    QSet<QString> names;
};
NamesInWork& inWork() { return lasting<inWork>(); }

QString nameOf(const CloudFolder& folder, const QString& path) {
    return folder.getpsid() + '/' + CXFileInfo(path).fileName().toLower();
}

// Makes one folder so that a lost answer can't make a second one. It asks for a name that was free a moment ago. What has
// it by then may be ours, as an earlier request made it and only its answer got lost, or somebody else's.
class FolderCreation {
public:
    // hasOwnPlace: hardly anybody else has anything to do where it comes to, so that its name counts as free until the
    // service says otherwise. isRepaired: a folder of its name will do.
    FolderCreation(TaskStore& store, const QSharedPointer<CloudFolder>& folder,
                   const QSharedPointer<CloudNetPDSBase>& client, const NameLookup& lookUp, bool hasOwnPlace,
                   bool isRepaired, const StopTest& isStopped)
        : m_store(store),
          m_client(client),
          m_lookUp(lookUp),
          m_folder(folder),
          m_isStopped(isStopped),
          m_isRepaired(isRepaired),
          m_isNameChosen(hasOwnPlace),
          m_isNameFree(hasOwnPlace) {
        m_request.folderID = folder->getpsid();
        m_request.type = "folder";
        m_request.businessType = store.spaceOf(*folder);
    }

    qint64 run(QString& sid) {
        if (const qint64 code = findMade(sid); code != task::Ok || !sid.isEmpty()) return code;
        if (!useName(m_name)) return task::StopRequested;
        for (;; ++m_name) {
            if (!m_isNameChosen)
                if (const qint64 code = chooseName()) return code;
            if (m_isStopped()) return task::StopRequested;  // whoever has the task by now makes it
            if (!noteRequest()) return task::DiskFull;      // the next start would make a second one
            if (m_isStopped()) return task::StopRequested;  // a logout may have kept the note out of the table
            m_sinceRequest.start();
            bool isThere = false;
            const qint64 code = create(sid, isThere);
            if (!m_isNameFree || code == task::ParentMissing) return code;
            const bool isUnclear = code != task::Ok || sid.isEmpty();
            if (isUnclear && (ask(isThere, &sid) != task::Ok || !isThere)) return code;
            if (!isThere) return task::Ok;
            if (m_isRepaired && !sid.isEmpty() && !isOfOtherUpload(m_store, sid, *m_folder)) return task::Ok;
            if (const qint64 unknown = findJustMade(sid); unknown != task::Ok || !sid.isEmpty()) return unknown;
            m_isNameChosen = false;  // a file has it, or somebody else: the next free one will do
        }
    }

private:
    // False when the folder is stopped while another one, whose own name it is, still works on it.
    bool useName(int name) {
        m_name = name;
        m_request.localPath = m_folder->getlocalPath() + (name == OwnName ? QString() : QString("(%1)").arg(name));
        m_other.reset();
        if (name != OwnName) m_other.emplace(nameOf(*m_folder, m_request.localPath), m_isStopped);
        return !m_other || m_other->isMine();
    }
    // Without an answer nothing is made yet: a request for any free name can't be repeated safely.
    qint64 chooseName() {
        bool isTaken = true;
        qint64 code = task::Ok;
        for (int name = m_name; isTaken && code == task::Ok && name < MostNames; ++name) {
            if (m_isStopped() || !useName(name)) return task::StopRequested;
            if (isNameExceedMaxLength(CXFileInfo(m_request.localPath).fileName()))
                break;  // the service knows what to do
            code = ask(isTaken, nullptr);
        }
        if (code != task::Ok && !task::isOfService(code)) return code;
        m_isNameChosen = true;
        m_isNameFree = code == task::Ok && !isTaken;
        if (!m_isNameFree) useName(OwnName);  // the service finds another
        return task::Ok;
    }
    // Kept before the first request goes out, as the process may end before its answer is here.
    bool noteRequest() {
        if (m_folder->askedAt != 0) return true;
        const auto task = m_store.at(m_folder->getlsid());
        setAskedAt(ServiceClock::instance().now());
        const bool isNoted = !task || m_store.rows().now({{task, {CloudDiskDb::askedAt}}});
        if (!isNoted) setAskedAt(0);
        return isNoted;
    }
    void setAskedAt(qint64 time) {
        m_store.modify(m_folder->getlsid(), CloudDiskDb::askedAt, time, false, false);
        m_folder->askedAt = time;
    }
    qint64 findMade(QString& sid) {
        const auto search = [this](const NodeTest& fits, CloudFileBasePtr& found) {
            return findInFolder(*m_client, m_request.businessType, m_request.folderID, m_folder->askedAt, fits, found);
        };
        return findOutcome(m_store, m_folder, {}, search, m_isStopped, sid);
    }
    // The machine may have slept between two tries of the request. What the later one has made is hours younger than the note
    // of the first, but no older than the time since then that the machine was awake, which is all that the timer counts.
    qint64 findJustMade(QString& sid) {
        const qint64 code = findMade(sid);
        const bool isLongAgo = m_folder->askedAt == 0;
        if (code != task::Ok || !sid.isEmpty() || !isLongAgo) return code;
        setAskedAt(ServiceClock::instance().now() - m_sinceRequest.elapsed() / 1000 - 1);
        const qint64 unknown = findMade(sid);
        if (unknown == task::Ok && sid.isEmpty()) setAskedAt(0);  // the next one is the first
        return unknown;
    }
    qint64 create(QString& sid, bool& wasThere) {
        CloudNetUploadPDSResponse response;
        const qint64 code = m_client->createCatalog(m_request, response, m_isNameFree);
        sid = response.m_strType == "file" ? QString() : response.m_strFileId;  // one that has the name
        wasThere = code == task::Ok && response.m_bExist;
        return code;
    }
    qint64 ask(bool& isTaken, QString* folderId) const {
        NameOwner owner;
        const qint64 code = m_lookUp(m_request.folderID, CXFileInfo(m_request.localPath).fileName(), owner);
        isTaken = owner.exists;
        if (folderId) *folderId = owner.folderId;
        return code;
    }

    TaskStore& m_store;
    const QSharedPointer<CloudNetPDSBase> m_client;
    const NameLookup m_lookUp;
    const QSharedPointer<CloudFolder> m_folder;
    const StopTest m_isStopped;
    std::optional<NameInWork> m_other;  // beside the folder's own name
    CloudNetUploadRequestPDSParam m_request;
    int m_name = OwnName;
    QElapsedTimer m_sinceRequest;
    const bool m_isRepaired;
    bool m_isNameChosen, m_isNameFree;
};

// The folder above was made by the same upload, so hardly anything is in it that this upload hasn't put there.
bool isBelowOwnFolder(TaskStore& store, const CloudFolder& folder) {
    const auto parent = store.at(folder.getplsid());
    return parent && parent->operType == OperUpload && parent->getsid() == folder.getpsid();
}

}  // namespace

NameInWork::NameInWork(const QString& name, const StopTest& isStopped) : m_name(name) {
    constexpr std::chrono::milliseconds betweenTests{200};
    std::unique_lock<std::mutex> lock(inWork().mutex);
    while (!m_isMine && !isStopped()) {
        m_isMine = !inWork().names.contains(name);
        if (m_isMine)
            inWork().names.insert(name);
        else
            inWork().isDone.wait_for(lock, betweenTests);
    }
}
NameInWork::~NameInWork() {
    if (!m_isMine) return;
    std::lock_guard<std::mutex> lock(inWork().mutex);
    inWork().names.remove(m_name);
    inWork().isDone.notify_all();
}

qint64 createFolder(TaskStore& store, const QSharedPointer<CloudFolder>& folder,
                    const QSharedPointer<CloudNetPDSBase>& client, const NameLookup& lookUp, bool isRepaired) {
    const TaskRunPtr run = TaskRun::take(store, folder->getlsid());  // the caller's
    const auto isStopped = [&run] { return run && run->isRevoked(); };
    const NameInWork name(nameOf(*folder, folder->getlocalPath()), isStopped);
    if (!name.isMine()) return task::StopRequested;
    const bool hasOwnPlace = isRepaired || isBelowOwnFolder(store, *folder);
    FolderCreation creation(store, folder, client, lookUp, hasOwnPlace, isRepaired, isStopped);
    QString sid;
    const Patience patience(isStopped);
    const qint64 code = creation.run(sid);
    if (code != task::Ok) {
        CLOUD_LOG(level::critical) << " createCatalog return failure,, parentName = " << folder->getname()
                                   << ", err = " << code << ", businessType = " << folder->businessType;
        return isStopped() ? qint64(task::StopRequested) : code;
    }
    if (sid.isEmpty())
        return REFUSED(task::Failed) << "createCatalog success but sid is empty| lsid=" << folder->getlsid()
                                     << "| name=" << folder->getname() << "| psid=" << folder->getpsid();
    const TaskRows::Due place{folder, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}};
    if (store.at(folder->getlsid()) == folder)
        store.rows().withNext(place);  // with its id
    else
        store.rows().now({place});
    store.book().folderExists(folder->getlsid(), sid);               // calls what waits below it
    if (store.at(folder->getlsid()) != folder) folder->setsid(sid);  // the book's own may have lost it again by now
    return task::Ok;
}
