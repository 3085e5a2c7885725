#include "disk/foldersearch.h"

#include <QFileInfo>
#include <QScopeGuard>
#include <algorithm>
#include <atomic>
#include <limits>
#include <mutex>
#include <thread>

#include "base/async/guarded.h"
#include "base/async/together.h"
#include "base/files/cxfileinfo.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "core/timermanager.h"
#include "disk/taskfacts.h"
#include "net/patience.h"
#include "net/serviceclock.h"
#include "platform/lasting.h"

qint64 findInFolder(CloudNetPDSBase& client, int space, const QString& folder, qint64 since, const NodeTest& fits,
                    CloudFileBasePtr& found) {
    found.reset();
    CloudContentReqBase request;
    request.catalogID = folder;
    request.businessType = space;
    for (;;) {
        QVector<CloudFileBasePtr> page;
        QString next;
        const qint64 code = client.batchGetDownloadUrl(request, page, next);
        if (code != net::Success && code != CloudNetPDSBase::MorePages) return code;
        const auto node = std::find_if(page.begin(), page.end(), [&](const auto& each) { return fits(*each); });
        if (node != page.end()) found = *node;
        const QDateTime oldest = page.isEmpty() ? QDateTime() : page.last()->getupdateTime();
        const bool isFarEnough = since > 0 && oldest.isValid() && oldest.toSecsSinceEpoch() < since;
        if (found || code == net::Success || isFarEnough) return net::Success;
        request.range.setPageCursor(next);
    }
}

namespace {

template <class Known>
Guarded<QHash<QString, std::weak_ptr<Known>>>& searchedFolders() {
    return lasting<searchedFolders<Known>>();
}

// Returns what is known of this folder. It is forgotten a minute after the last search.
template <class Known>
std::shared_ptr<Known> knownOf(const QStringList& place) {
    const QString key = place.join('\n');
    const auto folders = searchedFolders<Known>().hold();
    std::weak_ptr<Known>& weak = folders.value[key];
    std::shared_ptr<Known> known = weak.lock();
    if (!known) weak = known = std::make_shared<Known>();
    TimerManager::instance()->addTask(std::chrono::minutes(1), [key, known] {
        const auto folders = searchedFolders<Known>().hold();
        if (known.use_count() == 1) folders->remove(key);
    });
    return known;
}

// Lists a folder for several threads at once.
class SharedList {
public:
    using List = std::function<qint64(QVector<CloudFileBasePtr>&)>;
    qint64 get(const List& list, QVector<CloudFileBasePtr>& nodes) {
        for (;;) {
            Answer answer;
            m_waiting->insert(&answer, Patience::ofThread());
            const auto end = qScopeGuard([&] { m_waiting->remove(&answer); });
            m_answers.add(&answer, [&](const std::vector<Answer*>& all) { answerAll(all, list); });
            if (answer.isBrokenOff && !isOver(Patience::ofThread())) continue;
            nodes = answer.nodes;
            return answer.code;
        }
    }

private:
    struct Answer {
        QVector<CloudFileBasePtr> nodes{};
        qint64 code = task::Ok;
        bool isBrokenOff = false;  // because one of the waiting uploads was stopped
    };
    static bool isOver(const Patience* patience) { return patience && patience->isOver(); }
    void answerAll(const std::vector<Answer*>& all, const List& list) {
        // Threads can't leave m_answers early. So if one of their uploads is stopped, break off the list for it.
        std::atomic<bool> isAnyStopped{false};  // stays true when that thread has left
        const Patience untilStop([&] {
            const auto waiting = m_waiting.hold();
            if (std::any_of(waiting->begin(), waiting->end(), isOver)) isAnyStopped = true;
            return isAnyStopped.load();
        });
        QVector<CloudFileBasePtr> nodes;
        const qint64 code = list(nodes);
        const bool isBrokenOff = code != task::Ok && untilStop.isOver();
        for (Answer* each : all) *each = {nodes, code, isBrokenOff};
    }

    Together<Answer*> m_answers;
    Guarded<QHash<const Answer*, const Patience*>> m_waiting;  // the threads in m_answers
};

}  // namespace

qint64 listTogether(const QString& account, const CloudFileBase& upload,
                    const std::function<qint64(QVector<CloudFileBasePtr>&)>& list, QVector<CloudFileBasePtr>& nodes) {
    const int kind = upload.nodeType == NodeFile ? upload.netCatalogType.loadAcquire() : 0;  // of the target folder
    return knownOf<SharedList>({account, QString::number(upload.businessType), upload.getbusinessRootSid(),
                                upload.getpsid(), upload.getserverParentPath(), QString::number(kind)})
        ->get(list, nodes);
}

// Waits until the request is at least three seconds old. The service may carry it out a moment after its sender has
// given up or been killed, and another request would create a second file. False: there is no need to search again,
// because the request was old already or the upload is stopped.
//
// `asked` is the time of the first request for this content. If the process was killed, it may have sent the bytes much
// later than that. So this also waits until three seconds have passed since the new process first found nothing. All
// files share this moment. Otherwise thousands of files would wait one after the other.
static bool awaitLate(qint64 asked, const std::function<bool()>& isStopped) {
    constexpr std::chrono::seconds latest{3};
    constexpr std::chrono::milliseconds betweenTests{100};
    static const auto firstSearch = std::chrono::steady_clock::now();
    const qint64 now = ServiceClock::instance().now();
    if (same::isExpired(asked, now)) return false;
    const std::chrono::seconds rest{qBound<qint64>(0, asked + latest.count() + 1 - now, latest.count() + 1)};
    const auto begin = std::chrono::steady_clock::now(), end = std::max(begin + rest, firstSearch + latest);
    // Sleeps no longer than to the end, so that uploads that wait for the same moment can share the next list.
    while (std::chrono::steady_clock::now() < end && !isStopped())
        std::this_thread::sleep_until(std::min(end, std::chrono::steady_clock::now() + betweenTests));
    return end > begin && !isStopped();
}

qint64 findOutcome(TaskStore& store, const CloudFileBasePtr& task, const QString& digest, const FolderSearch& search,
                   const std::function<bool()>& isStopped, QString& sid) {
    sid.clear();
    const auto file = task.dynamicCast<CloudFile>();
    const bool isBegun = file && remote::hasUploadId(*file);
    const same::Request request{CXFileInfo(task->getlocalPath()).fileName(), digest, task->askedAt,
                                isBegun ? task->getsid() : QString()};
    if (request.asked == 0 && !isBegun) return task::Ok;
    CloudFileBasePtr found;
    // The service stores a second "a.txt" as "a(1).txt". But if the local folder has an "a(1).txt", too, the name
    // belongs to the upload of that file.
    const auto isOfNeighbour = [&](const QString& name) {
        return name != request.name && QFileInfo::exists(QFileInfo(task->getlocalPath()).path() + '/' + name);
    };
    const auto fits = [&](const CloudFileBase& node) {
        return same::isOutcome(node, request) && (node.getsid() == request.id || !isOfNeighbour(node.getname())) &&
               !isOfOtherUpload(store, node.getsid(), *task);
    };
    qint64 code = search(fits, found);
    if (code == task::Ok && !found && !digest.isEmpty() && awaitLate(request.asked, isStopped))
        code = search(fits, found);
    if (!found && isStopped()) return task::StopRequested;  // the stop may have cut the search short
    // If the service refuses the search, return no error: the caller's next request gets the refusal, too.
    if (task::isOfService(code) || task::isLasting(code)) return task::Ok;
    if (code != task::Ok) return code;
    if (!found) {
        if (same::isExpired(request.asked, ServiceClock::instance().now()))
            task->askedAt = 0;  // the old request has created nothing, so forget its time
        return task::Ok;
    }

    static std::mutex claiming;  // two uploads may find the same file: only one gets it
    const std::lock_guard<std::mutex> lock(claiming);
    if (isOfOtherUpload(store, found->getsid(), *task)) return task::Failed;  // the next attempt searches again
    sid = found->getsid();
    putFacts(store, task, {{CloudDiskDb::sid, sid}});
    return task::Ok;
}

namespace {

// The files that have lately come into a folder at the service. Each search lists only what is new since the last one.
// Otherwise, while thousands of uploads wait, each batch would list the folder again, and ever more files.
//
// What was deleted or renamed meanwhile stays known. That does no harm, because findOutcome() looks at the folder again.
class NewFiles {
public:
    // Lists what has come since this time. After a failure, nothing of this list is kept: the next one would end at
    // these entries, and miss older ones.
    qint64 update(CloudNetPDSBase& client, int space, const QString& folder, qint64 since) {
        constexpr int Overlap = 50;  // the list may show an entry late, and then below newer ones
        const qint64 knownSince = m_known->since;
        // The list may show the entries of one second in any order. So what has come in the last known second may be
        // below known entries, and only older ones count.
        const QDateTime newest = m_known->newest;
        QVector<Entry> entries;
        int known = 0;
        const auto note = [&](const CloudFileBase& node) {
            const auto* const file = dynamic_cast<const CloudFile*>(&node);
            const Entry entry{node.getsid(), node.getupdateTime(), node.getcreateTime(), node.getname(),
                              file ? file->getHASH().toLower() : QString()};
            if (since >= knownSince && entry.changed < newest && m_known->has(entry)) return ++known == Overlap;
            entries.append(entry);
            return false;
        };
        CloudFileBasePtr last;
        // Even if only the newest files are asked for, the list has to reach the known ones, so that it leaves no gap.
        const qint64 code = findInFolder(client, space, folder, std::min(since, knownSince), note, last);
        if (code != task::Ok) return code;
        const auto all = m_known.hold();
        all->since = std::min(all->since, since);
        for (const Entry& entry : qAsConst(entries)) all->add(entry);
        return task::Ok;
    }
    bool hasOutcome(const same::Request& request) const {
        const QList<Entry> alike = m_known->files.values(request.digest.toLower());
        return std::any_of(alike.begin(), alike.end(), [&request](const Entry& entry) {
            CloudFile file;
            file.setHASH(entry.digest);
            file.setname(entry.name);
            file.setcreateTime(entry.created);
            return same::isOutcome(file, request);
        });
    }

private:
    struct Entry {  // smaller than a record, as there may be many thousands
        QString id;
        QDateTime changed, created;
        QString name, digest;  // a folder has no digest
    };
    struct Known {
        bool has(const Entry& entry) const {
            const auto changed = changes.constFind(entry.id);
            return changed != changes.constEnd() && *changed == entry.changed;
        }
        void add(const Entry& entry) {
            if (!entry.digest.isEmpty() && !has(entry)) files.insert(entry.digest, entry);
            changes[entry.id] = entry.changed;
            newest = std::max(newest, entry.changed);
        }
        qint64 since = std::numeric_limits<qint64>::max();  // everything that has come since this time is known
        QDateTime newest;                                   // when the newest known entry was changed
        QHash<QString, QDateTime> changes;                  // by id
        QMultiHash<QString, Entry> files;                   // by digest
    };
    Guarded<Known> m_known;
};

struct Asked {
    CloudFileBasePtr upload;
    same::Request request;
    bool mayExist = false;
};

// Calls search(), which sets mayExist for the uploads whose file is in this folder. Returns false if the folder couldn't
// be searched, or if the uploads were stopped meanwhile.
bool findAll(const std::vector<Asked>& all, const std::function<bool()>& search,
             const std::function<bool()>& isStopped) {
    if (!search()) return false;
    qint64 latest = 0;  // when the last of the missing files was requested
    for (const Asked& each : all)
        if (!each.mayExist) latest = std::max(latest, each.request.asked);
    if (latest > 0 && awaitLate(latest, isStopped) && !search()) return false;
    return !isStopped();  // the stop may have cut the waiting short
}

}  // namespace

QVector<CloudFileBasePtr> mayHaveCome(CloudNetPDSBase& client, int space, const QVector<CloudFileBasePtr>& uploads) {
    QMap<QString, std::vector<Asked>> folders;  // by id
    for (const CloudFileBasePtr& upload : uploads) {
        const auto file = upload.dynamicCast<CloudFile>();
        if (!file || file->getHASH().isEmpty() || remote::state(*file) != remote::State::MaybeThere) continue;
        const QString name = CXFileInfo(file->getlocalPath()).fileName();
        folders[file->getpsid()].push_back({upload, {name, file->getHASH(), file->askedAt}});
    }
    const auto isStopped = [patience = Patience::ofThread()] { return patience && patience->isOver(); };
    QVector<CloudFileBasePtr> result;
    // After a failure no further folder is searched. While the service is away, each search could take over a minute.
    bool isSearched = true;
    for (auto folder = folders.begin(); folder != folders.end(); ++folder) {
        qint64 since = folder->front().request.asked;
        for (const Asked& each : *folder) since = std::min(since, each.request.asked);
        const auto files = knownOf<NewFiles>({client.getAccountName(), QString::number(space), folder.key()});
        const auto search = [&] {
            if (files->update(client, space, folder.key(), since) != task::Ok) return false;
            for (Asked& each : *folder) each.mayExist = each.mayExist || files->hasOutcome(each.request);
            return true;
        };
        isSearched = isSearched && findAll(*folder, search, isStopped);
        const qint64 now = ServiceClock::instance().now();
        for (const Asked& each : *folder) {
            if (each.mayExist || !isSearched)
                result.append(each.upload);
            else if (same::isExpired(each.request.asked, now))
                each.upload->askedAt = 0;  // the old request has created nothing, so forget its time
        }
    }
    return result;
}
