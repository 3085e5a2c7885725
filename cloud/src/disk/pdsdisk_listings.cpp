/*
 * Reads the contents of folders from the service, page by page. refreshDirInfo() looks a folder up
 * by its id and has refreshGeneralDir() collect all pages, while refreshGeneralDirPart() reads one
 * page for a caller who keeps the request. Both use fetchFileList(), which moves the cursor inside
 * the request, so the next page needs the same request again.
 */
#include <QDateTime>
#include <QElapsedTimer>
#include <QSet>

#include "base/http/transportresult.h"
#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "cache/taskstore.h"
#include "disk/pdsdisk.h"
#include "net/patience.h"
#include "sharedlisting.h"

static CloudContentReqBase requestFor(const CloudFolder& folder, int space) {
    CloudContentReqBase request;
    request.catalogID = folder.getsid();
    request.businessType = space;
    return request;
}

qint64 PdsDisk::fetchFileList(QSharedPointer<CloudFolder> folder, Files& page, CloudContentReqBase& request) {
    qint64 code = net::Failed;
    const QSharedPointer<CloudNetPDSBase> net = getCloudNetEx(folder, code, TypeOfTask);
    if (!net) {
        CLOUD_LOG(level::critical) << " name = " << (folder ? folder->getname() : QString()) << ", user login failure.";
        // A missing client must never look like a page that was read.
        return code == net::Success ? net::Failed : code;
    }
    const Patience patience([&] { return mustStopListing(store().book(), *folder); });
    QString cursor = request.range.pageCursor();
    QElapsedTimer timer;
    timer.start();
    code = net->batchGetDownloadUrl(request, page, cursor);
    if (timer.elapsed() > 5000)
        CLOUD_LOG(level::warning) << "getDisk called time long too, name = " << folder->getname()
                                  << ", times = " << timer.elapsed();
    // After a failure the request keeps its old cursor, so the same page can be asked for again.
    if (code == net::Success || code == CloudNetPDSBase::MorePages)
        request.range.setPageCursor(cursor);
    else
        CLOUD_LOG(level::warning) << " folder name = " << folder->getname() << ", refresh dir failure. err = " << code;
    // Only a failure of the connection becomes ListingStopped. A page that has arrived, or a
    // refusal by the service, keeps its code even if the listing should stop by now.
    const bool isUseless = result::isUnreachable(code) || code == transport::Ended;
    return isUseless && mustStopListing(store().book(), *folder) ? result::ListingStopped : code;
}

// The service lists the latest changes first. If something changes during the listing, it moves to the front, maybe
// from a page that wasn't read yet. So the first pages are read again at the end.
qint64 PdsDisk::refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) return net::Failed;
    CloudContentReqBase request = requestFor(*folder, store().spaceOf(*folder));
    QSet<QString> seen;
    QDateTime newest;  // time of the latest change that the first page shows
    bool isFirst = true, isAgain = false;
    // With three pages, the first round takes three requests. The second round starts at page one
    // again, and ends there if that page brings nothing new; otherwise it reads on.
    for (;;) {
        if (mustStopListing(store().book(), *folder)) return result::ListingStopped;
        Files page;
        const qint64 code = fetchFileList(folder, page, request);
        if (code != net::Success && code != CloudNetPDSBase::MorePages)
            return REFUSED(code) << " name = " << folder->getname() << ", err = " << code
                                 << ", Folder refreshed failure.";
        const int before = nodes.size();
        for (const CloudFileBasePtr& node : qAsConst(page)) {
            // Both rounds fill the same list. Skipping known ids also makes its growth show
            // whether a page had news.
            if (seen.contains(node->getsid())) continue;
            seen.insert(node->getsid());
            nodes.append(node);
        }
        if (isFirst && !page.isEmpty()) newest = page.first()->getupdateTime();
        // Known nodes alone don't prove the end. If newest is 10:00 and the page's last entry is
        // from 10:05, later changes may fill the next page, too.
        const bool hasAllNews =
            isAgain && nodes.size() == before && (page.isEmpty() || page.last()->getupdateTime() <= newest);
        // A folder with a single page needs no second round, since nothing could move forward from
        // a later page.
        if (hasAllNews || (code == net::Success && (isFirst || isAgain))) return net::Success;
        if (code == net::Success) {
            isAgain = true;
            // A fresh request has no cursor, so it starts at the first page.
            request = requestFor(*folder, store().spaceOf(*folder));
        }
        isFirst = false;
    }
}

qint64 PdsDisk::refreshGeneralDirPart(QSharedPointer<CloudFolder> folder, CloudContentReqBase& request, Files& nodes) {
    if (!folder) return net::Failed;
    if (mustStopListing(store().book(), *folder)) return result::ListingStopped;
    Files page;
    const qint64 code = fetchFileList(folder, page, request);
    nodes += page;
    return code;
}

qint64 PdsDisk::refreshDirInfo(int id, Files& nodes) {
    const auto folder = store().book().at(id).dynamicCast<CloudFolder>();
    if (!folder) return REFUSED(net::Failed) << " cache not found, id = " << id;
    const int space = folder->businessType;
    return isOwnSpace(space) || space == MountedPds ? refreshGeneralDir(folder, nodes) : net::Failed;
}

// These always fail: families and groups are listed by the classic API (CloudDiskManager).
qint64 PdsDisk::refreshDirGroupOrFamily(QSharedPointer<CloudFolder>, Files&) { return net::Failed; }
qint64 PdsDisk::requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int&) { return net::Failed; }
