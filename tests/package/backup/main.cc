// backup SETTINGS ACCOUNT PASSWORD FOLDER
// Backs the folder up to the personal disk. Sends only what is new or has changed. Names all files that are missing.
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
#include <filesystem>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/processend.h"
#include "base/db/dbbase.h"
#include "base/files/filehash.h"
#include "base/text/errorcodemanagement.h"
#include "cache/clouddiskcache.h"
#include "db/clouddiskdb.h"
#include "facade/iclouddisk.h"
#include "net/cloudnetfactory.h"
#include "platform/filetruth.h"
#include "schedule/retrytaskregistry.h"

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
    for (const CloudFileBasePtr& each : CloudDiskCache::instance()->book().below(transfer->getlsid(), true)) {
        if (!task::isPaused(each->status) || each->error == 0) continue;
        found << each;
        isExplained = isExplained || each->error == transfer->error;
    }
    if (found.isEmpty() || (transfer->error != 0 && !isExplained)) found << transfer;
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

// Returns a text for the user that tells why a login has failed.
static QString reasonOf(const AccountLogin::LoginResult& login) {
    if (login.unreachable) return "The service can't be reached.";
    if (login.getNumCode() == AccountLogin::WrongPassword) return "The account is unknown, or the password is wrong.";
    if (login.getNumCode() == AccountLogin::AccountLocked) return "The account is locked.";
    return "The login has failed with code " + QString::number(login.getNumCode()) + '.';
}

// Returns false while the service can't be reached or is out of order. Tries it by listing the top of the personal disk.
static bool isServiceThere() {
    const auto drive = CloudNetFactory::pdsCreate(AccountManager::instance()->getCurrentAccount(), PersonalPds, {});
    if (!drive) return true;  // the login has ended: another try won't help
    CloudContentReqBase top;
    top.catalogID = "/";
    QVector<CloudFileBasePtr> entries;
    QString nextPage;
    const qint64 code = drive->batchGetDownloadUrl(top, entries, nextPage);
    return code == 0 || code == CloudNetPDSBase::MorePages || result::isOfLogin(code);
}

// A virus scanner or firewall may cut off a file each time. So give up after this number of tries if the service works.
static constexpr int MostTries = 100;

static void waitAMinute(qint64 code) {
    fail("The next try follows in a minute", code);
    QThread::sleep(60);
}

// Calls the function until it succeeds or the service refuses the request. Returns the function's last code.
static qint64 persist(const std::function<qint64()>& request) {
    bool isThere = false;
    for (int tries = 1;; ++tries) {
        const qint64 code = request();
        if (code == 0 || ErrorCodeManagement::isNoRetryErrorCode(code)) return code;
        const bool isCutOff = result::isUnreachable(code) && tries < MostTries;
        if (isThere && !isCutOff) return code;
        isThere = isServiceThere();
        if (!isThere || isCutOff) waitAMinute(code);  // otherwise the service may just have come back: try at once
    }
}

// Waits until everything in the list has arrived, is paused, or can't arrive unless something changes. Meanwhile it
// tries again what has failed.
static void keepTrying(ListType list) {
    for (int tries = 1;; ++tries) {
        awaitStandstill(list);
        QVector<CloudFileBasePtr> failed;
        for (const QJsonValue row : rows(list))
            for (const CloudFileBasePtr& file : missing(CloudDiskCache::instance()->at(row["LSID"].toString())))
                if (file->error != 0 && !ErrorCodeManagement::isNoRetryErrorCode(file->error)) failed << file;
        const bool isThere = failed.isEmpty() || isServiceThere();
        QVector<QString> again;
        for (const CloudFileBasePtr& file : failed) {
            // If the service works and the file fails all the same, one more try is enough.
            const bool mayArrive = !isThere || (result::isUnreachable(file->error) && tries < MostTries);
            if (mayArrive || RetryTaskRegistry::instance().TryAdd(file->getlsid())) again << file->getlsid();
        }
        if (again.isEmpty()) return;
        waitAMinute(failed[0]->error);
        ICloudDisk::instance()->h5OperateTransferEx(user(), list, Start, again, {}, 0, {});
    }
}

// Lists a folder of the personal disk. Adds its files and folders to `entries`. Returns 0 or an error code.
static qint64 listFolder(const QString& account, const QString& folderId, QVector<CloudFileBasePtr>& entries) {
    const auto drive = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!drive) return 1;  // the login has ended
    CloudContentReqBase listing;
    listing.catalogID = folderId;  // "/" is the top of the disk
    QString nextPage;              // empty for the first call
    qint64 code;
    do {
        listing.range.setPageCursor(nextPage);
        code = drive->batchGetDownloadUrl(listing, entries, nextPage);  // adds up to 100 entries
    } while (code == CloudNetPDSBase::MorePages);
    return code;
}

// Uploads files and folders to a folder of the personal disk. The paths must be absolute.
static int upload(QVector<QString> paths, const QString& folderId = "/") {  // "/" is the top of the disk
    QVector<QString> results;
    const QString batch = QUuid::createUuid().toString();
    return ICloudDisk::instance()->h5UploadEx(folderId, user(), paths, results, PersonalSpace, 0, {}, {}, 0, batch, {},
                                              {}, 0, {}, {}, 0, {});
}

// Gives a file on the personal disk new content. The old content remains until all of the new one has arrived, and then
// as an earlier version. `old` is the file's entry in a listing. Returns 0 or an error code.
static qint64 replaceFile(const QString& account, const QString& folderId, const CloudFileBasePtr& old,
                          const QString& path) {
    const auto drive = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!drive) return 1;  // the login has ended
    CloudNetUploadRequestPDSParam file;
    file.fileId = old->getsid();
    file.folderID = folderId;
    file.localPath = path;
    file.size = QFileInfo(path).size();
    const FileStamp stamp = fileStamp(path);
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse upload;
    if (file.size > 0) upload.sliceQueue = &parts;  // the library divides the file into parts
    qint64 code = persist([&] { return drive->getUploadFilePDSUrl(file, upload); });
    if (code != 0 || upload.m_bRapidUpload || upload.m_bExist) return code;  // the service may have the new content
    if (parts.isEmpty()) parts.resize(1), parts[0].rangeEnd = -1;  // an empty file is sent as a part without bytes
    for (int i = 0; code == 0 && i < parts.size(); ++i) {
        parts[i].useCdn = false;
        code = persist([&] {  // addresses expire, so each try asks for a new one
            const qint64 refused =
                drive->getUploadUrl(upload, parts[i].uploadUrl, path, file.size, {i}, PersonalSpace, {});
            CloudNetUploadFilePDSRequest unused;
            return refused != 0 ? refused : drive->multipartUpload(path, unused, parts[i], {}, true);
        });
    }
    if (code == 0 && fileStamp(path) != stamp) code = result::FileChanged;  // the parts may not fit together
    return code != 0 ? code : persist([&] { return drive->uploadComplete(upload, PersonalSpace); });
}

namespace fs = std::filesystem;

// Makes a folder on the personal disk, unless it's there. Sets `id` to its id. Returns 0 or an error code.
static qint64 makeFolder(const QString& account, const QString& parentId, const QString& name, QString& id) {
    const auto drive = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!drive) return 1;  // the login has ended
    CloudNetUploadRequestPDSParam wanted;
    wanted.type = "folder";
    wanted.folderID = parentId;
    wanted.localPath = name;
    CloudNetUploadPDSResponse folder;
    const qint64 code = persist([&] { return drive->createCatalog(wanted, folder, true); });
    id = folder.m_strFileId;
    return code;
}

static bool isSame(const QString& path, const CloudFile& there) {
    const QString hash = there.getHASH();  // SHA-1 has 40 digits, SHA-256 has 64: the service has chosen one of them
    const auto kind = hash.size() == 40 ? QCryptographicHash::Sha1 : QCryptographicHash::Sha256;
    return QFileInfo(path).size() == there.size && FileHash(path, kind).compare(hash, Qt::CaseInsensitive) == 0;
}

// Lists a local folder. QDir would leave out names that aren't valid UTF-8.
static std::vector<fs::path> list(const fs::path& dir, std::error_code& error) {
    std::vector<fs::path> found;
    for (fs::directory_iterator next(dir, error), end; !error && next != end; next.increment(error))
        found.push_back(next->path());
    return found;
}

// Names a file or folder that can't be backed up, and everything in it. Returns the number of names.
static int failAll(const fs::path& path, const QString& why) {
    int count = fail(QFile::decodeName(path.c_str()), why);
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(path, error))) return count;
    for (const fs::path& each : list(path, error)) count += failAll(each, "Its folder can't be backed up.");
    return count;
}

// Waits until all uploads have ended, and tries again what has failed. Returns false if files are missing.
static bool finishUploads() {
    keepTrying(UploadList);
    return awaitEnd(UploadList);
}

// Uploads new files in the background. Returns the number of problems.
static int sendNew(const QVector<QString>& paths, const QString& folderId) {
    int problems = 0;
    for (int i = 0; i < paths.size(); i += 10000) {  // the library takes up to 50,000 files at the same time
        const QVector<QString> some = paths.mid(i, 10000);
        int code = upload(some, folderId);
        if (code == result::TooManyTasks) {
            problems += !finishUploads();
            code = upload(some, folderId);
        }
        for (const QString& path : some)
            if (code != 0) problems += fail(path, code);
    }
    return problems;
}

// Brings a folder of the personal disk up to date with the local folder `dir`. New files are uploaded in the
// background. Names what can't be sent, and returns the number of problems.
static int sendChanges(const QString& account, const QString& folderId, const QString& dir) {
    std::printf("Comparing %s\n", qPrintable(dir));
    QVector<CloudFileBasePtr> entries;
    const qint64 listed = persist([&] { return entries.clear(), listFolder(account, folderId, entries); });
    if (listed != 0)
        return failAll(QFile::encodeName(dir).data(), CloudErrorDescription(listed, ErrOpNone, NodeFolder));
    QHash<QString, CloudFileBasePtr> there;
    for (const CloudFileBasePtr& entry : entries) there[entry->getname()] = entry;
    QVector<QString> added;
    std::error_code error;
    const std::vector<fs::path> all = list(QFile::encodeName(dir).data(), error);
    int problems = error ? fail(dir, QString::fromStdString(error.message())) : 0;
    for (const fs::path& here : all) {
        const QString path = QFile::decodeName(here.c_str()), name = QFileInfo(path).fileName();
        const fs::file_status kind = fs::symlink_status(here, error);
        const bool isFolder = fs::is_directory(kind);
        const CloudFileBasePtr entry = there.value(name);
        const auto file = entry.dynamicCast<CloudFile>();  // null for a folder
        qint64 code = 0;
        if (fs::is_symlink(kind) || fs::is_other(kind)) {
            std::printf("%s: left out, as it's a link, pipe, socket or device\n", qPrintable(path));
        } else if (isFolder && QFileInfo(path) == QFileInfo(DbBase::dataFolder())) {
            std::printf("%s: left out, as this program writes to it all the time\n", qPrintable(path));
        } else if (QFile::encodeName(path) != here.c_str()) {
            problems += failAll(here, "The name isn't valid UTF-8. Please rename it.");
        } else if (entry && isFolder == !file.isNull()) {
            problems += failAll(here, "The cloud has a file or folder of another kind with this name.");
        } else if (isFolder) {
            QString id = entry ? entry->getsid() : QString();
            if (!entry) code = makeFolder(account, folderId, name, id);
            if (code == 0) problems += sendChanges(account, id, path);
        } else if (!QFileInfo(path).isReadable()) {
            code = result::NoPermission;
        } else if (!entry) {
            added << path;
        } else if (!isSame(path, *file)) {
            code = replaceFile(account, folderId, entry, path);
        }
        if (code != 0)
            problems += failAll(here, CloudErrorDescription(code, ErrOpUpload, isFolder ? NodeFolder : NodeFile));
    }
    return problems + sendNew(added, folderId);
}

// Brings the personal disk's copy of a local folder up to date. Returns true if everything has arrived.
static bool backUp(const QString& account, const QString& folder) {
    keepTrying(UploadList);  // finishes the uploads of an interrupted run, so that none is doubled
    // The others can't arrive any more. If their files are still there, sendChanges() finds them.
    ICloudDisk::instance()->h5OperateTransferEx(user(), UploadList, StopAll, QVector<QString>(), {}, 0, {});
    QString id;
    qint64 code = makeFolder(account, "/", "Backup of " + QSysInfo::machineHostName(), id);
    for (const QString& name : folder.split('/', Qt::SkipEmptyParts))
        if (code == 0) code = makeFolder(account, id, name, id);
    if (code != 0) return fail(folder, code), false;
    const int problems = sendChanges(account, id, folder);
    return finishUploads() && problems == 0;
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);
    const QStringList words = app.arguments();
    if (words.size() != 5) return fail("usage", "backup SETTINGS ACCOUNT PASSWORD FOLDER");
    const QString folder = QDir(words[4]).absolutePath();
    // A disk that isn't mounted looks like an empty folder.
    if (QDir(folder).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot))
        return fail(folder, "The folder is missing or empty, or can't be read.");
    std::setvbuf(stdout, nullptr, _IOLBF, 0);  // so that a log gets each line at once

    // Two processes with the same data folder would transfer files twice.
    const QString data = DbBase::dataFolder();
    QDir().mkpath(data);
    QFile lock(data + "/host.lock");
    if (!lock.open(QFile::ReadWrite)) return fail(lock.fileName(), lock.errorString());
    if (!takeForMyself(lock))
        return fail(data, "Another backup is running. Please start this one again when it has ended.");
    const auto end = qScopeGuard([] { ProcessEnd::begin(); });

    QFile settings(words[1]);
    QString problem;
    if (!settings.open(QFile::ReadOnly)) return fail(words[1], settings.errorString());
    if (!AccountNetConfig::instance()->load(QJsonDocument::fromJson(settings.readAll()).object(), &problem))
        return fail(words[1], problem);
    AccountLogin::LoginResult result;
    AccountLogin::AccountData login;
    login.password = words[3];
    while (!AccountInterface::loginAccount(words[2], result, login, "backup", true)) {
        if (!result.undecided) return fail(words[2], reasonOf(result));
        waitAMinute(result.getNumCode());
    }
    ICloudDisk::instance()->loadListData();  // the uploads of an interrupted run go on now

    if (!backUp(words[2], folder)) return fail(folder, "Some files aren't backed up, see above.");
    std::printf("%s: Everything is backed up.\n", qPrintable(folder));
    return 0;
}
