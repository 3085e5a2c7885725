#include "host/classicdrive.h"

#include "base/results.h"
#include "disk/clouddiskmanager.h"
#include "facade/icloud.h"
#include "host/classictasks.h"
#include "host/failure.h"
#include "host/interruption.h"
#include "host/login.h"

ClassicDrive::Item ClassicDrive::root() const {
    const Item root = PersonalDrive::root();
    root->setsid("00019700101000000001");  // the newer API makes folders in it by this, too
    return root;
}

QVector<ClassicDrive::Item> ClassicDrive::list(const Item& folder) const {
    H5fileListParam page;
    page.account = currentAccount();
    page.type = businessType;
    page.catalogID = folder->getsid();
    page.pageSize = 200;
    QVector<Item> items;
    int total = 1;
    for (page.toPage = 1; page.begin() <= total; ++page.toPage) {
        if (isInterrupted()) require(net::StopRequested, folder->getname());
        QList<Item> listed;
        QString unused;
        require(CloudDiskManager::instance()->requestList(page, listed, total, unused), folder->getname());
        if (listed.isEmpty() && page.begin() <= total) require(net::Unusable, folder->getname());
        items += listed.toVector();
    }
    return items;
}

// The record has the name that the service gave it.
// Its tasks are the files of a folder, too.
QString ClassicDrive::nameAtService(const CloudFileBase& sent, const Item& folder) const {
    return sent.getpsid() == folder->getsid() ? RemoteDrive::nameAtService(sent, folder) : sent.getname();
}

// The login makes the lists for them, if the disk has room.
static bool canKeepTransfers() { return classictasks::user() != -1; }

int ClassicDrive::upload(QVector<QString>& paths, const Item& folder) const {
    if (!canKeepTransfers()) return result::DiskWriteFailed;
    return ICloud::instance()->h5UploadEx(folder->getsid(), classictasks::user(), paths, businessType, 0, {}, {}, 0,
                                          newBatch());
}

int ClassicDrive::download(const QVector<CloudH5DownloadRequest>& requests, const QString& folder) const {
    if (!canKeepTransfers()) return result::DiskWriteFailed;
    return ICloud::instance()->downloadEx(requests, classictasks::user(), folder);
}
