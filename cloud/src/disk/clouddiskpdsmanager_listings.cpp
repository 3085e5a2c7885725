#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "sharedlisting.h"

namespace {

constexpr int MostTries = 3;

// The network may be back in a moment.
bool isLostNetwork(qint64 code) { return code == 4 || code == 5 || code == 6 || code == 7 || code == 28; }

}  // namespace

qint64 CloudDiskPDSManager::refreshGeneralDirPart(QSharedPointer<CloudFolder> folder, CloudContentReqBase& request,
                                                  Files& nodes) {
    if (!folder) return net::Failed;
    Files page;
    qint64 code = net::Failed;
    for (int tries = 0; tries <= MostTries; ++tries) {
        if (tries > 0) NetClient::pause(1000);
        if (mustStopListing(CloudDiskCache::instance()->book(), *folder)) return result::ListingStopped;
        code = fetchFileList(folder, page, request);
        if (!isLostNetwork(code)) break;
    }
    nodes += page;
    return code;
}
