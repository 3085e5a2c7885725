#include "pdslisting.h"

#include <QMutex>

#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"

namespace {

using Files = CloudDiskPDSManager::Files;

// What is known of a folder's listing, above all where each page of the service begins.
struct Contents {
    struct Page {
        int first = 0;
        QString cursor;
    };
    QString account, folder;
    int space = 0, filter = 0;
    QVector<Page> pages;
    int total = 0;
    int shown = 0;  // the page that the host has requested last

    bool isOf(const Contents& other) const {
        return account == other.account && folder == other.folder && space == other.space && filter == other.filter;
    }
    int endOf(int page) const { return page + 1 < pages.size() ? pages[page + 1].first : total; }
};

QMutex lastLock;
Contents last;  // of the folder that was listed last

class Listing {
public:
    explicit Listing(const H5fileListParam& request)
        : m_shown(qMax(request.toPage, 1)),  // 0 counts as page 1
          m_first(qint64(m_shown - 1) * qMax(request.pageSize, 0)),
          m_end(m_first + qMax(request.pageSize, 0)),
          m_folder(QSharedPointer<CloudFolder>::create()) {
        m_folder->setsid(request.catalogID);
        m_folder->setname(request.directoryName);
        m_folder->businessType = request.type;
        m_contents.account = CloudDiskCache::instance()->accountName();
        m_contents.folder = request.catalogID;
        m_contents.space = request.type;
        m_contents.filter = request.filterType;
    }

    // When the user turns to another page, the cursors of the last listing are used again. If the host asks for page 1
    // or for the same page again, the user wants to see changes. Then the whole folder is listed again.
    qint64 read() {
        {
            QMutexLocker lock(&lastLock);
            if (last.isOf(m_contents) && m_shown != 1 && m_shown != last.shown) m_contents = last;
        }
        const qint64 code = !m_contents.pages.isEmpty() && readKnown() ? net::Success : readAll();
        if (code != net::Success) return code;
        m_contents.shown = m_shown;
        QMutexLocker lock(&lastLock);
        last = m_contents;
        return code;
    }

    const QList<CloudFileBasePtr>& nodes() const { return m_nodes; }
    int total() const { return m_contents.total; }

private:
    // Reads the page that the host has requested. The cursors of the last listing tell which pages of the service
    // overlap it, and only these are fetched. Returns false if one of them has another length now or can't be read.
    bool readKnown() {
        for (int page = 0; page < m_contents.pages.size(); ++page) {
            const int first = m_contents.pages[page].first, end = m_contents.endOf(page);
            if (end <= m_first || first >= m_end) continue;
            QString cursor = m_contents.pages[page].cursor;
            const qint64 code = fetch(cursor, first);
            const bool isLast = page + 1 == m_contents.pages.size();
            if (code != (isLast ? net::Success : CloudNetPDSBase::MorePages) || m_position != end) return false;
        }
        return true;
    }

    qint64 readAll() {
        m_nodes.clear();
        m_contents.pages.clear();
        m_position = 0;
        QString cursor;
        qint64 code = CloudNetPDSBase::MorePages;
        while (code == CloudNetPDSBase::MorePages) {
            m_contents.pages.append({m_position, cursor});
            code = fetch(cursor, m_position);
        }
        m_contents.total = m_position;
        return code;
    }

    // Reads one page of the service, and keeps the entries that the host has requested. Sets cursor to that of the
    // service's next page.
    qint64 fetch(QString& cursor, int first) {
        constexpr int FoldersOnly = 1;
        CloudContentReqBase request;
        request.catalogID = m_contents.folder;
        request.businessType = m_contents.space;
        request.range.setPageCursor(cursor);
        Files page;
        const qint64 code = CloudDiskPDSManager::instance()->fetchFileList(m_folder, page, request);
        cursor = request.range.pageCursor();
        m_position = first;
        for (const CloudFileBasePtr& node : qAsConst(page)) {
            if (m_contents.filter == FoldersOnly && node->nodeType != NodeFolder) continue;
            if (m_position >= m_first && m_position < m_end) m_nodes.append(node);
            ++m_position;
        }
        return code;
    }

    const int m_shown;
    const qint64 m_first, m_end;  // where the requested page begins and ends in the folder, counted from 0
    const QSharedPointer<CloudFolder> m_folder;
    Contents m_contents;
    QList<CloudFileBasePtr> m_nodes;
    int m_position = 0;
};

}  // namespace

qint64 listByPds(const H5fileListParam& request, QList<CloudFileBasePtr>& nodes, int& total) {
    Listing listing(request);
    if (const qint64 code = listing.read()) return code;
    nodes = listing.nodes();
    total = listing.total();
    return net::Success;
}
