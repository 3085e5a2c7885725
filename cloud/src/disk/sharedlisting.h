#pragma once
// Lists a whole folder by requests for one page after the other.
#include <QList>
#include <QSet>
#include <QVector>
#include <functional>

#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "cache/taskbook.h"

// Returns whether the listing of this folder has to stop:
// - During a scan: if the scan was revoked. Don't look at the gate StopDownloads for that, because any new download
//   opens it again, even during a logout.
// - Otherwise: if the gate is shut. This is StopUploads for an upload's folder, and StopDownloads for others.
bool mustStopListing(const TaskBook& book, const CloudFolder& folder);

using SharedPage = std::function<qint64(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int& total)>;

// Collects the pages of a folder's list, and notices if entries have moved to another page. That happens if something
// is added or deleted between two requests. Then some entries appear twice or never. The total doesn't always show it:
// one entry may go while another comes. So each page has to repeat entries of the page before.
class PagedNodes {
public:
    // repeated: how many of the page's entries were on earlier pages, too, if none have moved.
    void add(const QVector<QSharedPointer<CloudFileBase>>& page, int total, int repeated);
    // True if the listing would go on for ever: the service says that more follows, but repeats itself or sends
    // nothing. Also true if there are more entries than any folder has, before they fill the memory.
    bool isStuck() const { return m_pagesWithoutNews >= 3 || m_nodes.size() > 500'000; }

private:
    friend qint64 listUnmoved(const CloudFolder&, QVector<QSharedPointer<CloudFileBase>>&,
                              const std::function<qint64(PagedNodes&)>&);
    QVector<QSharedPointer<CloudFileBase>> m_nodes;
    QSet<QString> m_sids;
    int m_total = -1, m_pagesWithoutNews = 0;
    bool m_hasMoved = false;
    bool m_mayLack = false;  // true if entries may have moved to an earlier page that was read already
};
// Lists a folder by `list`. If entries have moved to another page meanwhile, lists it again, up to three times in all.
// Fails if an entry may be missing even then. After a failure, `nodes` has what arrived before it. For an upload, the
// first list that lacks nothing is enough: its neighbours arrive all the time, which moves entries, too.
qint64 listUnmoved(const CloudFolder& folder, QVector<QSharedPointer<CloudFileBase>>& nodes,
                   const std::function<qint64(PagedNodes&)>& list);

// Returns the request for the page of the folder's list that has the entry at this place. The first place is 1.
H5fileListParam sharedPage(const CloudFolder& folder, int place);

// Lists a family's or a group's folder. Fails if a page is empty although others should follow.
qint64 listSharedFolder(const CloudFolder& folder, const SharedPage& listPage, const TaskBook& book,
                        QVector<QSharedPointer<CloudFileBase>>& nodes);
