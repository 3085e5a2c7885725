#include "host/classicdrive.h"

#include "base/results.h"
#include "disk/clouddiskmanager.h"
#include "facade/icloud.h"
#include "host/classictasks.h"
#include "host/failure.h"
#include "host/login.h"

ClassicDrive::Item ClassicDrive::root() const {
    const Item root = PersonalDrive::root();
    // The root's id in the classic API. makeFolder() uses the PDS API, whose client replaces this id by "/".
    root->setsid("00019700101000000001");
    return root;
}

QVector<ClassicDrive::Item> ClassicDrive::list(const Item& folder) const {
    H5fileListParam request;
    request.account = currentAccount();
    request.type = businessType;
    request.catalogID = folder->getsid();
    return listInPages(folder, 200, [&](const CloudRange& range, int& total) {
        request.toPage = range.toPage;
        request.pageSize = range.pageSize;
        QList<Item> page;
        QString unused;
        require(CloudDiskManager::instance()->requestList(request, page, total, unused), folder->getname());
        return page.toVector();
    });
}

// `sent` may also be a file of an uploaded folder, because the classic tree has tasks only for the files. Then it isn't
// in the listing of `folder`, and this returns the name in its record.
QString ClassicDrive::nameAtService(const CloudFileBase& sent, const Item& folder) const {
    return sent.getpsid() == folder->getsid() ? RemoteDrive::nameAtService(sent, folder) : sent.getname();
}

// Returns whether the classic tree has the account, so that it can list the account's transfers. The login adds the
// account, but this fails if the local disk is full.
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
