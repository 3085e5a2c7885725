#include <QElapsedTimer>

#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/pds/answers.h"
#include "sharedlisting.h"

namespace {

constexpr int MostTries = 3;
constexpr int OwnBusinessType = 20;  // the folder's

bool isClearDown() { return CloudDiskCache::instance()->book().isShut(Gate::ClearDown); }

// The network may be back in a moment.
bool isLostNetwork(qint64 code) { return code == 4 || code == 5 || code == 6 || code == 7 || code == 28; }

CloudContentReqBase requestFor(const CloudFolder& folder) {
    CloudContentReqBase request;
    request.catalogID = folder.getsid();
    request.businessType = folder.businessType;
    return request;
}

}  // namespace

qint64 CloudDiskPDSManager::fetchFileList(QSharedPointer<CloudFolder> folder, Files& page,
                                          CloudContentReqBase& request) {
    qint64 code = net::Failed;
    const QSharedPointer<CloudNetPDSBase> net = getCloudNetEx(folder, code, OwnBusinessType);
    if (!net) {
        CLOUD_LOG(level::critical) << " name = " << (folder ? folder->getname() : QString()) << ", user login failure.";
        return code == net::Success ? qint64(net::Failed) : code;
    }
    for (int number = 0; number < MostTries; ++number) {
        QString cursor = request.range.pageCursor();
        QElapsedTimer timer;
        timer.start();
        code = net->batchGetDownloadUrl(request, page, cursor);
        if (timer.elapsed() > 5000)
            CLOUD_LOG(level::warning) << "getDisk called time long too, name = " << folder->getname()
                                      << ", times = " << timer.elapsed();
        if (code == net::Success || code == CloudNetPDSBase::MorePages) {
            request.range.setPageCursor(cursor);
            return code;
        }
        CLOUD_LOG(level::warning) << " folder name = " << folder->getname() << ", refresh dir failure. err = " << code
                                  << ", number = " << number;
        page.clear();
        if (pds::isLasting(code)) break;
        net->renewLogin(code);
    }
    return code;
}

qint64 CloudDiskPDSManager::refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) return net::Failed;
    CloudContentReqBase request = requestFor(*folder);
    for (;;) {
        if (isClearDown()) return ListingStopped;
        Files page;
        const qint64 code = fetchFileList(folder, page, request);
        if (code != net::Success && code != CloudNetPDSBase::MorePages) {
            CLOUD_LOG(level::critical) << " name = " << folder->getname() << ", err = " << code
                                       << ", Folder refreshed failure.";
            return code;
        }
        nodes += page;
        if (code == net::Success) return code;
    }
}

qint64 CloudDiskPDSManager::refreshGeneralDirPart(QSharedPointer<CloudFolder> folder, CloudContentReqBase& request,
                                                  Files& nodes) {
    Files page;
    qint64 code = net::Failed;
    for (int tries = 0; tries <= MostTries; ++tries) {
        if (tries > 0) NetClient::pause(1000);
        if (isClearDown()) return ListingStopped;
        code = fetchFileList(folder, page, request);
        if (!isLostNetwork(code)) break;
    }
    nodes += page;
    return code;
}

qint64 CloudDiskPDSManager::refreshDirInfo(int id, Files& nodes) {
    const CloudDiskCache& cache = *CloudDiskCache::instance();
    const auto folder = cache.getCloudFolderByLsid(cache.lsidById(id));
    if (!folder) {
        CLOUD_LOG(level::critical) << " cache not found, id = " << id;
        return net::Failed;
    }
    switch (folder->businessType) {
        case GroupSpace:
        case FamilySpace: return refreshDirGroupOrFamily(folder, nodes);
        case PersonalSpace:
        case SafeBoxSpace: return refreshGeneralDir(folder, nodes);
        default: return net::Failed;
    }
}

qint64 CloudDiskPDSManager::refreshDirGroupOrFamily(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) {
        CLOUD_LOG(level::critical) << "folder is null";
        return net::Failed;
    }
    return listSharedFolder(
        *folder,
        [this](const H5fileListParam& request, QList<QSharedPointer<CloudFileBase>>& page, int& total) {
            return requestList(request, page, total);
        },
        CloudDiskCache::instance()->book(), nodes);
}

// Shared spaces are listed by the classic API.
qint64 CloudDiskPDSManager::requestList(const H5fileListParam&, QList<QSharedPointer<CloudFileBase>>&, int&) {
    return net::Failed;
}
