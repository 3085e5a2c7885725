#include "bench/transferfolder.h"

#include <QElapsedTimer>
#include <QFile>
#include <QJsonDocument>
#include <QThread>
#include <iostream>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/log.h"
#include "base/settings.h"
#include "cache/cloudcache.h"
#include "cache/clouddiskcache.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "mount/cloudmountcache.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "service/cloud.h"

namespace {
constexpr int RowsEveryMs = 250;  // how often the library is told to write its rows, as a host does
constexpr int LookEveryMs = 20;

ICloudDisk& disk() { return *ICloudDisk::instance(); }

bool logIn(const QString& data) {
    QFile service(data + "/service.json");
    if (!service.open(QFile::ReadOnly)) return false;
    AccountNetConfig::instance()->load(QJsonDocument::fromJson(service.readAll()).object());
    AccountLogin::LoginResult result;
    AccountLogin::AccountData record;
    record.password = Cloud::Password;
    return AccountInterface::loginAccount(Cloud::Account, result, record, "bench", true);
}

// Where the folder lies in the cloud: on the personal disk, on the mounted drive or in a family. isClassic: on the
// personal disk, but transferred by the classic tree.
struct Place {
    explicit Place(const QString& word)
        : isMounted(word == "mount"), isClassic(word == "classic"), family(isMounted || isClassic ? QString() : word) {}
    const bool isMounted, isClassic;
    const QString family;
    const int space = family.isEmpty() ? PersonalSpace : FamilySpace;
};

int classicUser() {
    int user = AccountManager::instance()->getCurrentUserID();
    ICloud::h5SetCurrentUserId(user);
    ICloud::instance()->onH5MailAccIdToCloudAccId(user);
    return user;
}

// Lists the root folder of a drive.
qint64 list(const Place& place, QVector<CloudFileBasePtr>& items) {
    const QString account = AccountManager::instance()->getCurrentAccount();
    CloudContentReqBase request;
    request.cloudID = place.family;
    request.range.pageSize = 100;
    QString cursor;
    int total = 0;
    if (!place.family.isEmpty())
        return CloudNetFactory::create(account, FamilySpace, {})->queryContentList(request, items, total, nullptr);
    request.catalogID = "/";
    const QSharedPointer<CloudNetPDSBase> client =
        place.isMounted ? CloudNetFactory::mountCreate(account, PersonalSpace, {}).staticCast<CloudNetPDSBase>()
                        : CloudNetFactory::pdsCreate(account, PersonalSpace, {});
    return client->batchGetDownloadUrl(request, items, cursor);
}

qint64 put(const Place& place, const QString& folder, int user) {
    QVector<QString> paths{folder}, results;
    if (place.isClassic)
        return ICloud::instance()->h5UploadEx("00019700101000000001", classicUser(), paths, PersonalSpace, 0, {}, {}, 0,
                                              "batch");
    if (place.isMounted)
        return disk().h5MountUploadEx("/", user, paths, results, PersonalSpace, 0, {}, {}, 0, "batch", {}, {});
    return disk().h5UploadEx(place.family.isEmpty() ? "/" : place.family, user, paths, results, place.space, 0, {},
                             place.family, 0, "batch", {}, {}, 0, {}, {}, 0, "/");
}

qint64 get(const Place& place, const QString& target, int user) {
    QVector<CloudFileBasePtr> items;
    if (const qint64 code = list(place, items)) return code;
    for (const CloudFileBasePtr& item : qAsConst(items)) {
        if (item->getname() != "files") continue;
        CloudH5DownloadRequest request;
        request.pdsListing = 1;
        request.sid = item->getsid();
        request.name = item->getname();
        request.type = CloudH5DownloadRequest::Folder;
        request.businessType = place.space;
        request.businessRootSid = place.family;
        request.serverFilePath = item->getserverFilePath();
        if (place.isClassic) return ICloud::instance()->downloadEx({request}, classicUser(), target);
        return place.isMounted ? disk().mountDownloadEx({request}, user, target, "batch")
                               : disk().downloadEx({request}, user, target, {});
    }
    return -1;
}

// Waits until all tasks have ended. Returns false if one has failed. The classic tree removes tasks that have ended. So
// there it waits until no task is left, and doesn't notice if one fails.
bool awaitEnd(const Place& place, cloudcore::Direction direction) {
    if (place.isClassic) {
        TaskBook& book = CloudCache::instance()->entries().book();
        while (book.hasUnfinished(direction) || !book.all().isEmpty()) QThread::msleep(LookEveryMs);
        return true;
    }
    const TaskBook& book = place.isMounted ? CloudMountCache::instance()->book() : CloudDiskCache::instance()->book();
    // Looks at all tasks in the list, which can be thousands. As the time for that is measured, too, the loop below
    // only calls it every RowsEveryMs.
    const auto areAll = [&](auto test) {
        const auto tasks = book.listed(direction);
        return !tasks.isEmpty() && std::all_of(tasks.begin(), tasks.end(), test);
    };
    QElapsedTimer sinceRows;
    sinceRows.start();
    while (book.hasUnfinished(direction)) {
        if (sinceRows.hasExpired(RowsEveryMs)) {
            if (!areAll([](const auto& task) { return task::state(task->status) != task::State::Held; })) return false;
            CloudDiskDb::instance()->excTask();
            sinceRows.start();
        }
        QThread::msleep(LookEveryMs);
    }
    return areAll([](const auto& task) { return task::state(task->status) == task::State::Finished; });
}
}  // namespace

int transferFolder(const QStringList& words) {
    const QString data = words[1];
    DbBase::setDataFolder(data);
    SpdlogBridge::getInstance().logToFile(data + "/log", level::warning);
    SettingsSingleton::instance()->open(data + "/settings.json");
    if (!logIn(data)) return 2;
    disk().loadListData();
    disk().setUploadTaskLimit(words[3].toInt());
    disk().setDownloadTaskLimit(words[3].toInt());
    const Place place(words.value(4));
    const bool isUpload = words[0] == "put";
    const qint64 code = (isUpload ? put : get)(place, words[2], AccountManager::instance()->getCurrentUserID());
    const bool hasArrived =
        code == 0 && awaitEnd(place, isUpload ? cloudcore::Direction::Up : cloudcore::Direction::Down);
    if (!hasArrived) std::cerr << "the library gave up, code " << code << std::endl;
    ProcessEnd::begin();  // also writes the last rows to the database
    return hasArrived ? 0 : 1;
}
