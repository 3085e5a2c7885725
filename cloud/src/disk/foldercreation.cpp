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

constexpr int OwnName = 0, MostNames = 100;  // numbers of names: 0 is the name itself, 1 is "name(1)"

struct NamesInWork {
    std::mutex mutex;
    std::condition_variable isDone;
    QSet<QString> names;
};
NamesInWork& inWork() { return lasting<inWork>(); }

QString nameOf(const CloudFolder& folder, const QString& path) {
    return folder.getpsid() + '/' + CXFileInfo(path).fileName().toLower();
}

// Creates one folder under a free name. If the name turns out to be taken, an earlier request may have created this
// folder, and only the answer got lost. So this searches for the folder before it tries another name.
class FolderCreation {
public:
    // hasOwnPlace: hardly anybody else creates something in the folder above. So the name counts as free until the
    // service says otherwise. isRepaired: an existing folder with this name may be used.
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
            if (m_isStopped()) return task::StopRequested;  // if the task goes on, its next run creates the folder
            if (!noteRequest()) return task::DiskFull;  // without the note, the next start could create a second folder
            if (m_isStopped()) return task::StopRequested;  // after a logout, noteRequest() has stored nothing
            m_sinceRequest.start();
            bool isThere = false;
            const qint64 code = create(sid, isThere);
            if (!m_isNameFree || code == task::ParentMissing) return code;
            const bool isUnclear = code != task::Ok || sid.isEmpty();
            if (isUnclear && (ask(isThere, &sid) != task::Ok || !isThere)) return code;
            if (!isThere) return task::Ok;
            if (m_isRepaired && !sid.isEmpty() && !isOfOtherUpload(m_store, sid, *m_folder)) return task::Ok;
            if (const qint64 unknown = findJustMade(sid); unknown != task::Ok || !sid.isEmpty()) return unknown;
            m_isNameChosen = false;  // something else has this name: take the next free one
        }
    }

private:
    // Sets the name that is requested next. If another upload is creating a folder with this name, waits for that.
    // False: the task's run was revoked meanwhile.
    bool useName(int name) {
        m_name = name;
        m_request.localPath = m_folder->getlocalPath() + (name == OwnName ? QString() : QString("(%1)").arg(name));
        m_other.reset();
        if (name != OwnName) m_other.emplace(nameOf(*m_folder, m_request.localPath), m_isStopped);
        return !m_other || m_other->isMine();
    }
    // Looks for a free name. If the service refuses to tell which names are taken, it has to choose the name itself.
    // But if it doesn't answer, this returns the error: with names that the service chooses, a repeated request could
    // create a second folder.
    qint64 chooseName() {
        bool isTaken = true;
        qint64 code = task::Ok;
        for (int name = m_name; isTaken && code == task::Ok && name < MostNames; ++name) {
            if (m_isStopped() || !useName(name)) return task::StopRequested;
            if (isNameExceedMaxLength(CXFileInfo(m_request.localPath).fileName()))
                break;  // too long with a number: the service chooses a name
            code = ask(isTaken, nullptr);
        }
        if (code != task::Ok && !task::isOfService(code)) return code;
        m_isNameChosen = true;
        m_isNameFree = code == task::Ok && !isTaken;
        if (!m_isNameFree) useName(OwnName);  // the service then adds a number
        return task::Ok;
    }
    // Stores the time of the first request before that is sent. If the process ends before the answer arrives, the next
    // start uses it to find the folder.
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
    // Searches for the folder that the last request has created. If the computer slept during the request, the folder
    // may be hours younger than askedAt, and findMade() doesn't accept it. So this searches again with a later askedAt.
    // It comes from m_sinceRequest, a timer that stands still while the computer sleeps.
    qint64 findJustMade(QString& sid) {
        const qint64 code = findMade(sid);
        const bool isLongAgo = m_folder->askedAt == 0;
        if (code != task::Ok || !sid.isEmpty() || !isLongAgo) return code;
        setAskedAt(ServiceClock::instance().now() - m_sinceRequest.elapsed() / 1000 - 1);
        const qint64 unknown = findMade(sid);
        // The request has created no folder, so forget its time.
        if (unknown == task::Ok && sid.isEmpty()) setAskedAt(0);
        return unknown;
    }
    qint64 create(QString& sid, bool& wasThere) {
        CloudNetUploadPDSResponse response;
        const qint64 code = m_client->createCatalog(m_request, response, m_isNameFree);
        sid = response.m_strType == "file" ? QString() : response.m_strFileId;  // a file of this name isn't the folder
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
    std::optional<NameInWork> m_other;  // reserves a name with a number; createFolder() reserves the name itself
    CloudNetUploadRequestPDSParam m_request;
    int m_name = OwnName;
    QElapsedTimer m_sinceRequest;
    const bool m_isRepaired;
    bool m_isNameChosen, m_isNameFree;
};

// Returns whether the same upload has created the folder above. Then names in that folder are hardly ever taken.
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
    const TaskRunPtr run = TaskRun::take(store, folder->getlsid());  // this thread's run, a new one, or null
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
        return isStopped() ? task::StopRequested : code;
    }
    if (sid.isEmpty())
        return REFUSED(task::Failed) << "createCatalog success but sid is empty| lsid=" << folder->getlsid()
                                     << "| name=" << folder->getname() << "| psid=" << folder->getpsid();
    const TaskRows::Due place{folder, {CloudDiskDb::psid, CloudDiskDb::serverParentPath}};
    if (store.at(folder->getlsid()) == folder)
        store.rows().withNextWrite(place);  // normally folderExists() writes it with the id
    else
        store.rows().now({place});
    store.book().folderExists(folder->getlsid(), sid);  // queues what waits in the folder
    // folderExists() has set the id in the task book's record. Set it here only if `folder` is another object: if the
    // folder has vanished since, the book's record must stay without an id.
    if (store.at(folder->getlsid()) != folder) folder->setsid(sid);
    return task::Ok;
}
