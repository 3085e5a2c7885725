// transfers SETTINGS ACCOUNT PASSWORD FILE FOLDER TARGET
// Uploads the file and the folder into a new folder of the cloud, then downloads all that is there into TARGET.
#include <QCoreApplication>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QScopeGuard>
#include <QThread>
#include <QUuid>
#include <algorithm>
#include <cstdio>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "db/clouddiskdb.h"
#include "facade/iclouddisk.h"
#include "net/cloudnetfactory.h"

enum List { Uploads = 1, Downloads = 2 };

static int fail(const QString& what, const QString& why) {
    std::fprintf(stderr, "%s: %s\n", qPrintable(what), qPrintable(why));
    return 1;
}
static int fail(const QString& what, qint64 code) { return fail(what, "code " + QString::number(code)); }

static int user() { return AccountManager::instance()->getCurrentUserID(); }

// What is on its way and what has failed: the files and folders that were asked for, or the files in one of these folders.
static QJsonArray rows(List list, const QString& folder = {}) {
    QJsonValue page;
    ICloudDisk::instance()->h5transferListNew(user(), list, folder, 1, 1000, page, 0, {}, 0);
    return page["records"].toArray();
}

// Waits until nothing in the list moves any more. True when all has arrived: what has failed stays there, with status 2 or 6.
static bool awaitEnd(List list) {
    const auto hasFailed = [](const QJsonValue& row) { return row["status"] == 2 || row["status"] == 6; };
    QJsonArray left = rows(list);
    while (!std::all_of(left.begin(), left.end(), hasFailed)) {
        CloudDiskDb::instance()->excTask();  // else a program that is killed forgets how far its transfers were
        QThread::msleep(200);
        left = rows(list);
    }
    QVector<QString> failed;
    for (const QJsonValue row : left) {
        fail(row["name"].toString(), row["errorStr"].toString());
        for (const QJsonValue file : rows(list, row["LSID"].toString()))
            fail("  " + file["name"].toString(), file["errorStr"].toString());
        failed << row["LSID"].toString();
    }
    // 3 takes what has failed off the list, else the next run would fail for it as well. 2 would try it once more.
    if (!failed.isEmpty()) ICloudDisk::instance()->h5OperateTransferEx(user(), list, 3, failed, {}, 0, {});
    return failed.isEmpty();
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);  // without one transfers wait for ever
    const QStringList words = app.arguments();
    if (words.size() != 7) return fail("usage", "transfers SETTINGS ACCOUNT PASSWORD FILE FOLDER TARGET");

    HostHooks hooks;  // optional
    hooks.notifyDownloadResult = [](const QString&, const QString& path, qint64 code, const QString&) {
        if (code == 0) std::printf("%s\n", qPrintable(path));
    };
    installHostHooks(hooks);
    const auto end = qScopeGuard([] {
        ProcessEnd::begin();   // stops what still runs where it can go on, and writes that down
        installHostHooks({});  // from here on no hook runs, and what hooks use may go
    });

    // The service's addresses and keys, then the login.
    QFile settings(words[1]);
    QString problem;
    if (!settings.open(QFile::ReadOnly)) return fail(words[1], settings.errorString());
    if (!AccountNetConfig::instance()->load(QJsonDocument::fromJson(settings.readAll()).object(), &problem))
        return fail(words[1], problem);
    AccountLogin::LoginResult result;
    AccountLogin::AccountData login;
    login.password = words[3];
    if (!AccountInterface::loginAccount(words[2], result, login, "transfers", true))
        return fail("login", result.message);

    ICloudDisk& disk = *ICloudDisk::instance();
    disk.loadListData();  // without it no transfer is taken; those that an earlier run has left go on
    if (!rows(Uploads).isEmpty() || !rows(Downloads).isEmpty()) {  // uploaded again, they would be there twice
        std::puts("An earlier run was interrupted. This one finishes what that had begun, and begins nothing new.");
        const bool isUp = awaitEnd(Uploads), isDown = awaitEnd(Downloads);
        return isUp && isDown ? 0 : 1;
    }

    // A folder in the cloud's root folder. If its name is taken, the service adds a number.
    const auto drive = CloudNetFactory::pdsCreate(words[2], PersonalPds, {});
    if (!drive) return fail("login", "has ended");
    CloudNetUploadRequestPDSParam wanted;
    wanted.type = "folder";
    wanted.folderID = "/";
    wanted.localPath = "First host";
    CloudNetUploadPDSResponse folder;
    qint64 code = drive->createCatalog(wanted, folder, false);
    if (code != 0) return fail("new folder", code);

    // Up: paths are absolute.
    QVector<QString> paths{QDir().absoluteFilePath(words[4]), QDir().absoluteFilePath(words[5])}, results;
    const QString batch = QUuid::createUuid().toString();
    code = disk.h5UploadEx(folder.m_strFileId, user(), paths, results, PersonalSpace, 0, {}, {}, 0, batch, {}, {}, 0,
                           {}, {}, 0, {});
    if (!awaitEnd(Uploads)) return 1;
    if (code != 0) return fail("upload", code);

    // Down: a listing tells ids, names and sizes.
    CloudContentReqBase listing;
    listing.catalogID = folder.m_strFileId;
    QVector<CloudFileBasePtr> nodes;
    QString nextPage;  // needed only for a folder that holds more than a hundred
    code = drive->batchGetDownloadUrl(listing, nodes, nextPage);
    if (code != 0) return fail("listing", code);
    QVector<CloudH5DownloadRequest> requests;
    for (const CloudFileBasePtr& node : nodes) {
        CloudH5DownloadRequest request;
        request.type = node->nodeType == NodeFolder ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.sid = node->getsid();
        request.name = node->getname();
        request.size = node->size;
        request.pdsListing = 1;  // a folder is looked through by the newer API
        request.notifyFlag = 1;  // the hook above is called
        requests << request;
    }
    code = disk.downloadEx(requests, user(), QDir().absoluteFilePath(words[6]), {});
    if (!awaitEnd(Downloads)) return 1;
    return code == 0 ? 0 : fail("download", code);
}
