#include "mountupload.h"

#include <QElapsedTimer>

#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "disk/foldercreation.h"
#include "disk/foldersearch.h"
#include "disk/taskfacts.h"
#include "platform/lasting.h"

SliceScheduler& MountUpload::scheduler() {
    constexpr qint64 SmallestForMany = 30 << 20;
    return m_stamp.size < SmallestForMany ? m_few : m_many;
}

// What the caller of an upload hears.
static qint64 ending(qint64 code) {
    if (code == task::ParentNotRepaired) return task::ParentMissing;  // as the service has said
    return code == task::RapidUpload ? qint64(task::Ok) : code;
}

qint64 MountUpload::begin() {
    const qint64 code = prepare();
    m_file->setTransferUrlFromBatchCreateItf(code == task::Ok && !isAtService());
    return ending(code);
}

qint64 MountUpload::goAndComplete() {
    qint64 code = go();
    if (code == task::Ok && !isAtService()) {
        code = complete();
        // It may have half of what somebody was writing. One that has gone meanwhile has no other copy.
        const FileStamp now = fileStamp(m_path);
        if (code == task::Ok && now.exists() && now != m_stamp) return result::FileChanged;
    }
    return ending(code);
}

// A lost answer is no reason to send anything again: the service knows which upload is meant.
qint64 MountUpload::complete() {
    if (isStopped()) return task::StopRequested;
    const qint64 code = ask([this] { return m_client->uploadComplete(response(), m_space); });
    if (code == task::Ok && !response().m_strThumbnailUrl.isEmpty())
        keepFacts(store(), m_file, {{CloudDiskDb::thumbnailUrl, response().m_strThumbnailUrl}});
    if (task::isOfService(code)) keepFacts(store(), m_file, {{CloudDiskDb::transferUrl, QString()}});  // it begins anew
    return code != task::Ok && isStopped() ? qint64(task::StopRequested) : code;
}

qint64 MountUpload::makeFolderAnew() {
    makeAnewAbove(store(), m_file);
    return task::ParentNotRepaired;
}

// As it was noted, and without an upload.
bool MountUpload::isAnnounced() const {
    return !m_announced.contentHash.isEmpty() && m_announced.contentHash == m_file->getHASH() &&
           m_file->getsid().isEmpty() && m_file->gettaskId().isEmpty();
}

CloudNetUploadRequestPDSParam MountUpload::describe() {
    CloudNetUploadRequestPDSParam request = PdsUpload::describe();
    request.announceFunc = [this, announce = request.announceFunc](const AnnouncedUpload& upload) {
        const bool isNoted =
            isAnnounced() && upload.contentHash == m_announced.contentHash && upload.source == m_announced.source;
        m_announced = {};  // from now on somebody may have been asked for it
        return isNoted || announce(upload);
    };
    return request;
}

// The files of a folder there, listed once for all that were asked for before: each by itself would take too long.
struct MountUpload::Listing {
    struct File {
        QString name, digest;
    };
    QString begun;               // as tasks are numbered, by the time
    qint64 since = 0;            // what changed earlier may be missing
    QElapsedTimer age;           // whoever pauses a task and starts it again later wants what is there by then
    QSet<QString> over;          // tasks: what others bring may have come too late for this list
    QHash<QString, File> files;  // by their ids
};
using Listings = Guarded<QHash<QString, std::shared_ptr<const MountUpload::Listing>>>;
static Listings& listings() { return lasting<listings>(); }

// Of the folder to which the file is to go.
qint64 MountUpload::list(const CloudFile& brought, std::shared_ptr<const Listing>& listing) {
    constexpr qint64 SentTogether = 10 * 60, LongestAgeMs = 10 * 1000;
    const qint64 since = brought.askedAt;
    const auto isGood = [&](const auto& known) { return known && !known->age.hasExpired(LongestAgeMs); };
    const QString folder = m_file->getpsid(), key = QString("/%1/%2").arg(m_file->accountId).arg(folder);
    const NameInWork once(key, [this] { return isStopped(); });
    if (!once.isMine()) return task::StopRequested;
    listing = listings()->value(key);
    const bool isRecent = isGood(listing) && m_lsid < listing->begun && listing->over.contains(brought.getlsid());
    if (isRecent && listing->since <= since) return task::Ok;
    const auto fresh = std::make_shared<Listing>();
    fresh->begun = newTaskLsid();
    fresh->since = qMax<qint64>(0, since - SentTogether);
    for (const CloudFileBasePtr& task : store().book().all())
        if (task::isOver(task->status)) fresh->over.insert(task->getlsid());
    const auto keep = [&](const CloudFileBase& node) {
        const auto* const file = dynamic_cast<const CloudFile*>(&node);
        if (file) fresh->files[file->getsid()] = {file->getname(), file->getHASH()};
        return false;
    };
    CloudFileBasePtr none;
    const qint64 code = findInFolder(*m_client, m_space, folder, fresh->since, keep, none);
    if (code != task::Ok) return code;
    fresh->age.start();
    listing = fresh;
    const auto all = listings().hold();
    for (auto known = all->begin(); known != all->end();) known = isGood(*known) ? std::next(known) : all->erase(known);
    all->insert(key, listing);
    return task::Ok;
}

// Another task may have done so: the first of several requests has just ended, or a person has stopped the folder and asked
// for it again. What has been renamed or moved there since isn't what is asked for.
qint64 MountUpload::findBrought() {
    const QString folder = m_file->getpsid();
    if (!m_file->getsid().isEmpty() || !(m_file->getplsid().isEmpty() || isTakenOver(folder))) return task::Ok;
    for (const CloudFileBasePtr& other : store().book().uploadsOf(m_path)) {
        const auto file = other.dynamicCast<CloudFile>();
        const bool isSame = file && file->getlsid() != m_lsid && file->accountId == m_file->accountId &&
                            file->getpsid() == folder && same::isStampOf(*file, m_stamp);
        const QString sid = isSame ? file->getsid() : QString(), digest = isSame ? file->getHASH() : QString();
        if (sid.isEmpty() || digest.isEmpty()) continue;
        std::shared_ptr<const Listing> listing;
        const qint64 code = list(*file, listing);
        if (code != task::Ok) return task::isOfService(code) ? qint64(task::Ok) : code;
        const Listing::File there = listing->files.value(sid);
        if (there.digest.compare(digest, Qt::CaseInsensitive) != 0) continue;
        if (!same::isNameOrNumbered(there.name, CXFileInfo(m_path).fileName())) continue;
        response().m_strFileId = sid;
        response().m_bExist = true;
        return task::Ok;
    }
    return task::Ok;
}

qint64 MountUpload::findUnheard(CloudNetUploadRequestPDSParam& request) {
    if (const qint64 code = findBrought(); code != task::Ok || response().m_bExist) return code;
    if (isAnnounced()) return task::Ok;
    const bool isBegun = !m_file->getsid().isEmpty();  // then the contents have been compared before
    if (!m_file->getHASH().isEmpty()) {                // it isn't the first request
        const bool isSame = same::isStampOf(*m_file, m_stamp) || (!isBegun && hasSameContent());
        if (isStopped()) return task::StopRequested;
        const qint64 code = isSame ? findCopy(request.folderID) : qint64(task::Ok);
        if (code != task::Ok || response().m_bExist) return code;
    }
    // What was begun is given up, and the next request a first one.
    if (isBegun) keepFacts(store(), m_file, {{CloudDiskDb::sid, QString()}, {CloudDiskDb::taskId, QString()}});
    return task::Ok;
}
