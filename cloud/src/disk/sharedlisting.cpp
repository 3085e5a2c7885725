/*
 * Reads a folder's list page by page until the places read reach the service's total. Each page
 * goes to a collector, which compares the entries it already knows with those the page should
 * repeat, and so notices shifts between requests. A loop around this starts again from the first
 * page with a new collector if the result is in doubt. Only the last collector's entries reach the
 * caller.
 */
#include "sharedlisting.h"

#include "base/refused.h"
#include "disk/catalogtypes.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "net/resultcodes.h"

constexpr int PageSize = 100;

H5fileListParam sharedPage(const CloudFolder& folder, int place) {
    const int space = folder.businessType;
    H5fileListParam request;
    // Places count from 1, so 100 is still on page 1 and 101 is the first on page 2.
    request.toPage = (place - 1) / PageSize + 1;
    request.pageSize = PageSize;
    request.type = space;
    request.cloudID = folder.getbusinessRootSid();
    request.catalogID = folder.getsid();
    request.directoryName = folder.getname();
    request.path = folder.getserverFilePath();
    request.dirType = space == GroupSpace ? 7 : space == FamilySpace ? 10 : space == FamilyAlbumSpace ? 11 : 0;
    // The service tells a family's music folder from the family's root only by this type.
    request.h5CatalogType = getH5CatalogType(folder.netCatalogType != 0 ? folder.netCatalogType : folder.type);
    request.sortDirection = 1;
    return request;
}

bool mustStopListing(const TaskBook& book, const CloudFolder& folder) {
    const QString root = folder.getsourceLsid();
    const TaskScanPtr scan = root.isEmpty() ? book.scanAbove(folder.getlsid()) : book.scanOf(root);
    // A scan that was found decides alone, even if the gate is shut.
    if (scan) return scan->isRevoked();
    return book.isShut(folder.operType == OperUpload ? Gate::StopUploads : Gate::StopDownloads);
}

void PagedNodes::add(const QVector<QSharedPointer<CloudFileBase>>& page, int total, int repeated) {
    const int before = m_nodes.size();
    int known = 0;
    for (const auto& node : page) {
        const QString sid = node->getsid();
        // Entries without a sid can't be recognised again, so they are kept each time and never
        // count as known.
        if (!sid.isEmpty() && m_sids.contains(sid)) {
            ++known;
            continue;
        }
        m_sids.insert(sid);
        m_nodes.append(node);
    }
    // If 1 entry should repeat but 3 are known, 2 were inserted before this page. With a total
    // that grew by only 1, the other came from a later page. This needs the former total, so
    // m_total changes afterwards.
    const int insertedBefore = known - repeated, grown = m_total == -1 ? 0 : total - m_total;
    m_hasMoved = m_hasMoved || (before > 0 && insertedBefore != 0) || grown != 0;
    // If more entries were inserted before this page than the folder has gained, some have moved there from later pages,
    // and are missing here.
    m_mayLack = m_mayLack || insertedBefore < 0 || (before > 0 && insertedBefore > grown);
    m_total = total;
    m_pagesWithoutNews = m_nodes.size() > before ? 0 : m_pagesWithoutNews + 1;
}

qint64 listUnmoved(const CloudFolder& folder, QVector<QSharedPointer<CloudFileBase>>& nodes,
                   const std::function<qint64(PagedNodes&)>& list) {
    const bool isForUpload = folder.operType == OperUpload;
    constexpr int Listings = 3;
    QSet<QString> former;
    for (int number = 1;; ++number) {
        PagedNodes listed;
        const qint64 code = list(listed);
        // If two lists in a row are equal, they are right, too. The service may count entries that it doesn't send,
        // which looks like a move.
        const bool isSure = !listed.m_hasMoved || (isForUpload && !listed.m_mayLack) || listed.m_sids == former;
        // Only after the comparison above, or the list would be compared with itself.
        former = listed.m_sids;
        // A failure ends this at once; only a doubtful success is listed again.
        if (code == net::Success && !isSure && number < Listings) continue;
        nodes += listed.m_nodes;
        return code == net::Success && !isSure && listed.m_mayLack ? net::Failed : code;
    }
}

qint64 listSharedFolder(const CloudFolder& folder, const SharedPage& listPage, const TaskBook& book,
                        QVector<QSharedPointer<CloudFileBase>>& nodes) {
    const auto mustStop = [&] { return mustStopListing(book, folder); };
    const Patience patience(mustStop);
    return listUnmoved(folder, nodes, [&](PagedNodes& listed) -> qint64 {
        H5fileListParam request = sharedPage(folder, 1);
        int total = -1;
        for (int reached = 0;; request.turn(PageSize)) {
            QList<QSharedPointer<CloudFileBase>> page;
            const qint64 code = listPage(request, page, total);
            // Checked before the code, so that a stop during the request isn't reported as a
            // refusal.
            if (mustStop()) return result::ListingStopped;
            if (code != net::Success)
                return REFUSED(code) << " requestList return failure, name = " << folder.getname()
                                     << ", err = " << code;
            listed.add(page.toVector(), total, reached - request.begin() + 1);
            // Counts places and not received entries, so a page with fewer entries than places
            // doesn't hold up the end.
            reached = request.end();
            // Comes before the check for an empty page, so that an empty folder with a total of 0
            // succeeds.
            if (reached >= total) return net::Success;
            if (page.isEmpty() || listed.isStuck()) return net::Failed;
        }
    });
}
