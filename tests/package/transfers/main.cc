// transfers SETTINGS ACCOUNT PASSWORD FILE FOLDER TARGET
// Uploads the file and the folder into a new folder in the cloud. Then downloads both into the new local folder TARGET.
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
#include "base/db/dbbase.h"
#include "base/host/hooks.h"
#include "base/text/errorcodemanagement.h"
#include "cache/clouddiskcache.h"
#include "db/clouddiskdb.h"
#include "facade/iclouddisk.h"
#include "net/cloudnetfactory.h"
#include "platform/filetruth.h"

using namespace cloudcore;  // for the names in facade/transferlists.h, such as UploadList

static int fail(const QString& what, const QString& why) {
    std::fprintf(stderr, "%s: %s\n", qPrintable(what), qPrintable(why));
    return 1;
}
static int fail(const QString& what, qint64 code) {
    return fail(what, CloudErrorDescription(code, ErrOpNone, NodeFile));
}

static int user() { return AccountManager::instance()->getCurrentUserID(); }

// Returns a row for each file and folder that is on its way, is paused or has failed.
static QJsonArray rows(ListType list) {
    QJsonValue page;
    ICloudDisk::instance()->h5transferListNew(user(), list, {}, 1, 1000000, page, 0, {}, 0);
    return page["records"].toArray();
}

// Returns the files and folders of a transfer that have failed. If it's only paused, returns the transfer itself.
static QVector<CloudFileBasePtr> missing(const CloudFileBasePtr& transfer) {
    if (!transfer || !task::isPaused(transfer->status)) return {};  // isPaused: paused or failed
    QVector<CloudFileBasePtr> found;
    bool isExplained = false;  // if all files of a folder fail, the folder gets the error of one of them
    bool isAnyPaused = false;  // if a folder can't be listed, its other files are paused
    for (const CloudFileBasePtr& each : CloudDiskCache::instance()->book().below(transfer->getlsid(), true)) {
        if (!task::isPaused(each->status)) continue;
        if (each->error != 0) found << each;
        isExplained = isExplained || each->error == transfer->error;
        isAnyPaused = isAnyPaused || each->error == 0;
    }
    if (found.isEmpty() || (transfer->error != 0 && (!isExplained || isAnyPaused))) found << transfer;
    return found;
}

// Prints why a file is missing.
static void report(const CloudFileBase& file) {
    const bool isUpload = file.operType == OperUpload;
    const QString reason = CloudErrorDescription(file.error, isUpload ? ErrOpUpload : ErrOpDownload, file.nodeType);
    fail(isUpload ? file.getlocalPath() : file.getname(), file.error == 0 ? "paused" : reason);
}

// Waits until everything in the list has arrived, has failed or is paused. Prints every ten seconds how much is left.
static void awaitStandstill(ListType list) {
    const auto moves = [](const QJsonValue& row) {
        return row["status"] != UploadHeld && row["status"] != DownloadHeld;
    };
    int rounds = 0;
    for (QJsonArray left = rows(list); std::any_of(left.begin(), left.end(), moves); left = rows(list)) {
        CloudDiskDb::instance()->excTask();  // saves how far the transfers are, in case this program is killed
        QThread::msleep(200);
        if (++rounds % 50 != 0) continue;
        double bytes = 0;
        for (const QJsonValue row : left) bytes += row["totalSize"].toDouble() - row["currentSize"].toDouble();
        std::printf("Transfers left: %d with %.1f MB\n", left.size(), bytes / 1e6);
    }
}

// Does the same. Then prints what is missing, and gives up what has failed. Returns true if everything has arrived.
static bool awaitEnd(ListType list) {
    awaitStandstill(list);
    const QJsonArray left = rows(list);
    QVector<QString> failed;
    for (const QJsonValue row : left) {
        const QString id = row["LSID"].toString();
        for (const CloudFileBasePtr& file : missing(CloudDiskCache::instance()->at(id))) report(*file);
        if (!row["errorStr"].toString().isEmpty()) failed << id;
    }
    // Otherwise the next run would report these transfers, too.
    if (!failed.isEmpty()) ICloudDisk::instance()->h5OperateTransferEx(user(), list, Stop, failed, {}, 0, {});
    return left.isEmpty();
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);  // without it transfers never begin
    const QStringList words = app.arguments();
    if (words.size() != 7) return fail("usage", "transfers SETTINGS ACCOUNT PASSWORD FILE FOLDER TARGET");

    // Two processes with the same data folder would transfer files twice.
    const QString data = DbBase::dataFolder();
    QDir().mkpath(data);
    QFile lock(data + "/host.lock");
    if (!lock.open(QFile::ReadWrite)) return fail(lock.fileName(), lock.errorString());
    if (!takeForMyself(lock)) return fail(data, "another process is using this folder");

    HostHooks hooks;  // optional
    hooks.notifyDownloadResult = [](const QString&, const QString& path, qint64 code, const QString&) {
        if (code == 0) std::printf("%s\n", qPrintable(path));
    };
    installHostHooks(hooks);
    const auto end = qScopeGuard([] {
        ProcessEnd::begin();   // interrupts what still runs, so that the next run can go on with it
        installHostHooks({});  // when it returns, no hook runs any more
    });

    // Load the addresses and keys of the service, then log in.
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
    disk.loadListData();  // always needed; transfers of an earlier run go on now
    if (!rows(UploadList).isEmpty() || !rows(DownloadList).isEmpty()) {
        std::puts("An earlier run was interrupted. This run finishes its transfers and begins no new ones.");
        const bool isUp = awaitEnd(UploadList), isDown = awaitEnd(DownloadList);
        return isUp && isDown ? 0 : 1;
    }
    if (QFileInfo::exists(words[6])) return fail(words[6], "exists already");  // downloads could replace files in it

    // Make a folder at the top of the cloud. If the name is taken, the service adds a number.
    const auto drive = CloudNetFactory::pdsCreate(words[2], PersonalPds, {});
    if (!drive) return fail("login", "has ended");
    CloudNetUploadRequestPDSParam wanted;
    wanted.type = "folder";
    wanted.folderID = "/";
    wanted.localPath = "First host";
    CloudNetUploadPDSResponse folder;
    qint64 code = drive->createCatalog(wanted, folder, false);
    if (code != 0) return fail("new folder", code);

    // Upload. The paths must be absolute.
    QVector<QString> paths{QDir().absoluteFilePath(words[4]), QDir().absoluteFilePath(words[5])}, results;
    const QString batch = QUuid::createUuid().toString();
    code = disk.h5UploadEx(folder.m_strFileId, user(), paths, results, PersonalSpace, 0, {}, {}, 0, batch, {}, {}, 0,
                           {}, {}, 0, {});
    if (!awaitEnd(UploadList)) return 1;
    if (code != 0) return fail("upload", code);

    // List the new folder, which gives ids, names and sizes. Then download everything in it.
    CloudContentReqBase listing;
    listing.catalogID = folder.m_strFileId;
    QVector<CloudFileBasePtr> nodes;
    QString nextPage;  // for folders with more than 100 entries
    code = drive->batchGetDownloadUrl(listing, nodes, nextPage);
    if (code != 0) return fail("listing", code);
    QVector<CloudH5DownloadRequest> requests;
    for (const CloudFileBasePtr& node : nodes) {
        CloudH5DownloadRequest request;
        request.type = node->nodeType == NodeFolder ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.sid = node->getsid();
        request.name = node->getname();
        request.size = node->size;
        request.pdsListing = 1;  // list folders by the newer API
        request.notifyFlag = 1;  // call the hook above
        requests << request;
    }
    code = disk.downloadEx(requests, user(), QDir().absoluteFilePath(words[6]), {});
    if (!awaitEnd(DownloadList)) return 1;
    return code == 0 ? 0 : fail("download", code);
}
