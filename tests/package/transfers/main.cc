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
#include "base/host/hooks.h"
#include "base/text/errorcodemanagement.h"
#include "db/clouddiskdb.h"
#include "facade/iclouddisk.h"
#include "net/cloudnetfactory.h"

enum List { Uploads = 1, Downloads = 2 };

static int fail(const QString& what, const QString& why) {
    std::fprintf(stderr, "%s: %s\n", qPrintable(what), qPrintable(why));
    return 1;
}
static int fail(const QString& what, qint64 code) {
    return fail(what, CloudErrorDescription(code, ErrOpNone, NodeFile));
}

static int user() { return AccountManager::instance()->getCurrentUserID(); }

// Returns a row for each file and folder that is on its way, is paused or has failed. To get such rows for the files in
// a folder and its sub-folders, pass the "LSID" of the folder's row.
static QJsonArray rows(List list, const QString& folder = {}) {
    QJsonValue page;
    ICloudDisk::instance()->h5transferListNew(user(), list, folder, 1, 1000000, page, 0, {}, 0);
    return page["records"].toArray();
}

static bool hasFailed(const QJsonValue& row) { return !row["errorStr"].toString().isEmpty(); }
static void report(const QJsonValue& row, const QString& indent = {}) {
    fail(indent + row["name"].toString(), hasFailed(row) ? row["errorStr"].toString() : "paused");
}

// Waits until everything in the list has arrived, failed or been paused. Returns true if everything has arrived.
static bool awaitEnd(List list) {
    const auto standsStill = [](const QJsonValue& row) { return row["status"] == 2 || row["status"] == 6; };
    QJsonArray left = rows(list);
    while (!std::all_of(left.begin(), left.end(), standsStill)) {
        CloudDiskDb::instance()->excTask();  // saves how far the transfers are, in case this program is killed
        QThread::msleep(200);
        left = rows(list);
    }
    QVector<QString> failed;
    for (const QJsonValue row : left) {
        report(row);
        for (const QJsonValue file : rows(list, row["LSID"].toString())) report(file, "  ");
        if (hasFailed(row)) failed << row["LSID"].toString();
    }
    // Command 3 gives up what has failed. Otherwise the next run would report it, too. Command 2 would try it again.
    if (!failed.isEmpty()) ICloudDisk::instance()->h5OperateTransferEx(user(), list, 3, failed, {}, 0, {});
    return left.isEmpty();
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);  // without it transfers never begin
    const QStringList words = app.arguments();
    if (words.size() != 7) return fail("usage", "transfers SETTINGS ACCOUNT PASSWORD FILE FOLDER TARGET");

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
    if (!rows(Uploads).isEmpty() || !rows(Downloads).isEmpty()) {
        std::puts("An earlier run was interrupted. This run finishes its transfers and begins no new ones.");
        const bool isUp = awaitEnd(Uploads), isDown = awaitEnd(Downloads);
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
    if (!awaitEnd(Uploads)) return 1;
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
    if (!awaitEnd(Downloads)) return 1;
    return code == 0 ? 0 : fail("download", code);
}
