#pragma once
// The whole content of a folder whose service lists it in numbered pages.
#include <QList>
#include <QSet>
#include <QVector>
#include <functional>

#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "cache/taskbook.h"

// Asked before each request: an upload that looks into a folder, which is marked as its own, goes on whatever becomes of
// the downloads. A scan knows it of itself: whoever asks for another download opens the gate of all again, also in the
// middle of a logout.
bool mustStopListing(const TaskBook& book, const CloudFolder& folder);

using SharedPage = std::function<qint64(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int& total)>;

// What goes or comes while pages are asked for moves others over the edge of one, where they are seen twice
// or never.
class PagedNodes {
public:
    void add(const QVector<QSharedPointer<CloudFileBase>>& page, int total);
    // It says that more follow, but tells the same again, or nothing: it would do so for ever.
    // Or there is always something new: no folder is that large, and no memory either.
    bool isStuck() const { return m_pagesWithoutNews >= 3 || m_nodes.size() > 500'000; }

private:
    friend qint64 listUnmoved(QVector<QSharedPointer<CloudFileBase>>&, const std::function<qint64(PagedNodes&)>&);
    QVector<QSharedPointer<CloudFileBase>> m_nodes;
    QSet<QString> m_sids;
    int m_total = -1, m_pagesWithoutNews = 0;
    bool m_hasMoved = false;
};
// Lists the folder again if something has moved, a few times. What had come before a failure is in nodes,
// too.
qint64 listUnmoved(QVector<QSharedPointer<CloudFileBase>>& nodes, const std::function<qint64(PagedNodes&)>& list);

// What asks for one page of it.
H5fileListParam sharedPage(const CloudFolder& folder, int number);

// A family's or a group's folder, page by page. It fails when the service says that
// there is more, but doesn't tell it.
qint64 listSharedFolder(const CloudFolder& folder, const SharedPage& listPage, const TaskBook& book,
                        QVector<QSharedPointer<CloudFileBase>>& nodes);
