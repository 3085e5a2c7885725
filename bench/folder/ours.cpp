/*
 * Carries one folder up or down with the library and returns an exit code. transferFolder() points
 * the library at its data folder, logs in, loads the lists and sets the limits. Then ask() turns
 * the words into one upload or download, and awaitEnd() polls the library's book of tasks until
 * that transfer has finished or paused. The log-in has to come before ask() and list(), because
 * they take the current user and account from the AccountManager.
 */
#include "ours.h"

#include <QDir>
#include <QElapsedTimer>
#include <QJsonDocument>
#include <QThread>
#include <iostream>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/clouddiskcache.h"
#include "facade/iclouddisk.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "service/cloud.h"

namespace {
constexpr int RowsEveryMs = 250;  // as a host does it

ICloudDisk& disk() {
    return *ICloudDisk::instance();
}

// The service's settings are loaded first, because the log-in already needs them. Returns false,
// too, if service.json can't be opened.
bool logIn(const QString& data) {
    QFile service(data + "/service.json");
    if (!service.open(QFile::ReadOnly)) return false;
    AccountNetConfig::instance()->load(QJsonDocument::fromJson(service.readAll()).object());
    AccountLogin::LoginResult result;
    AccountLogin::AccountData record;
    record.password = Cloud::Password;
    return AccountInterface::loginAccount(Cloud::Account, result, record, "bench", true);
}

// What lies below the root.
qint64 list(const QString& family, QVector<CloudFileBasePtr>& items) {
    const QString account = AccountManager::instance()->getCurrentAccount();
    CloudContentReqBase request;
    request.cloudID = family;
    request.range.pageSize = 100;
    if (family.isEmpty()) {
        request.catalogID = "/";
        QString cursor;
        return CloudNetFactory::pdsCreate(account, PersonalSpace, {})
            ->batchGetDownloadUrl(request, items, cursor);
    }
    int total = 0;
    return CloudNetFactory::create(account, FamilySpace, {})
        ->queryContentList(request, items, total, nullptr);
}

// Starts the transfer and returns the library's code, which is 0 if it began. A fifth word that
// isn't empty goes the way of a family's id, "mount" and "classic" included. For a download, -1
// means that list() found no item named "files".
qint64 ask(const QStringList& words) {
    const int user = AccountManager::instance()->getCurrentUserID();
    const QString family = words.value(4);
    const int space = family.isEmpty() ? PersonalSpace : FamilySpace;
    if (words[0] == "put") {
        QVector<QString> paths{words[2]}, results;
        return disk().h5UploadEx(family.isEmpty() ? "/" : family, user, paths, results, space, 0, {}, family,
                                 0, "batch", {}, {}, 0, {}, {}, 0, "/");
    }
    QVector<CloudFileBasePtr> items;
    if (const qint64 code = list(family, items)) return code;
    for (const CloudFileBasePtr& item : qAsConst(items)) {
        if (item->getname() != "files") continue;
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item->getsid();
        request.name = item->getname();
        request.type = CloudH5DownloadRequest::Folder;
        request.businessType = space;
        request.businessRootSid = family;
        request.serverFilePath = item->getserverFilePath();
        return disk().downloadEx({request}, user, words[2], {});
    }
    return -1;
}

// The transfer has to be the only root in its direction. With none or several, it would be unclear
// whose status counts, so the answer is false.
bool awaitEnd(Direction direction) {
    QElapsedTimer sinceRows;
    sinceRows.start();
    for (;;) {
        const auto roots = CloudDiskCache::instance()->book().roots(direction);
        if (roots.size() != 1) return false;
        const int status = roots[0]->status;
        if (status == STATUS_UP_FINISH || status == STATUS_DOWN_FINISH) return true;
        // Nothing here would resume a paused transfer, so waiting longer would be in vain.
        if (status == STATUS_UP_PAUSE || status == STATUS_DOWN_PAUSE) return false;
        // A pass takes about 20 ms and the rows are due every 250 ms, so about every 13th pass
        // gets here.
        if (sinceRows.hasExpired(RowsEveryMs)) {
            CloudDiskDb::instance()->excTask();
            sinceRows.start();
        }
        QThread::msleep(20);
    }
}
}  // namespace

// Needs at least four words; only PLACE may be missing. Returns 0 if the folder has arrived, 1 if
// it hasn't, and 2 if the log-in failed.
int transferFolder(const QStringList& words) {
    const QString data = words[1];
    DbBase::setDataFolder(data);
    SpdlogBridge::getInstance().logToFile(data + "/log", level::warning);
    SettingsSingleton::instance()->open(data + "/settings.json");
    if (!logIn(data)) return 2;
    disk().loadListData();
    disk().setUploadTaskLimit(words[3].toInt());
    disk().setDownloadTaskLimit(words[3].toInt());
    const qint64 code = ask(words);
    // Waits only if ask() returned 0. So code 0 in the message below means that the transfer
    // began, but then paused or wasn't the only root.
    const bool hasArrived = code == 0 && awaitEnd(words[0] == "put" ? Direction::Up : Direction::Down);
    if (!hasArrived) std::cerr << "the library gave up, code " << code << std::endl;
    ProcessEnd::begin();  // the rows are written, too
    return hasArrived ? 0 : 1;
}
