#include "disk/foldersearch.h"

#include <algorithm>

qint64 findInFolder(CloudNetPDSBase& client, int space, const QString& folder, int mostPages,
                    const std::function<bool(const CloudFileBase&)>& fits, QSharedPointer<CloudFileBase>& found) {
    found.reset();
    CloudContentReqBase request;
    request.catalogID = folder;
    request.businessType = space;
    for (int number = 1;; ++number) {
        QVector<QSharedPointer<CloudFileBase>> page;
        QString next;
        const qint64 code = client.batchGetDownloadUrl(request, page, next);
        if (code != net::Success && code != CloudNetPDSBase::MorePages) return code;
        const auto node = std::find_if(page.begin(), page.end(), [&](const auto& each) { return fits(*each); });
        if (node != page.end()) found = *node;
        if (found || code == net::Success || number == mostPages) return net::Success;
        request.range.setPageCursor(next);
    }
}
