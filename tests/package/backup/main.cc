// backup SETTINGS ACCOUNT PASSWORD FOLDER [family]
// Backs the folder up to the personal disk, or to the user's first family. Sends only what is new or has changed, and
// replaces nothing in the cloud. Names all files and folders that are missing.
#include <QCoreApplication>
#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QScopeGuard>
#include <QSettings>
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
#include "disk/clouddiskmanager.h"
#include "facade/iclouddisk.h"
#include "net/classic/cloudnet.h"
#include "net/cloudnetfactory.h"
#include "net/patience.h"
#include "platform/filetruth.h"
#include "schedule/retrytaskregistry.h"

namespace fs = std::filesystem;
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

// Returns true if this thread keeps a Patience, and the program is ending.
static bool isPatienceOver() {
    const Patience* const patience = Patience::ofThread();
    return patience && patience->isOver();
}

static void waitAMinute(qint64 code) {
    fail("The next try follows in a minute", code);
    for (int seconds = 0; seconds < 60 && !isPatienceOver(); ++seconds) QThread::sleep(1);
}

// Calls the function until it succeeds or the service refuses the request. Returns the function's last code.
static qint64 persist(const std::function<qint64()>& request) {
    bool isThere = false;
    for (int tries = 1;; ++tries) {
        const qint64 code = request();
        if (code == 0 || ErrorCodeManagement::isNoRetryErrorCode(code) || isPatienceOver()) return code;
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
        if (isPatienceOver()) return;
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

// Sets `id` to that of the user's first family. It stays empty if there is none. Returns 0 or an error code.
static qint64 firstFamily(const QString& account, QString& id) {
    const auto client = CloudNetFactory::create(account, FamilySpace, {});
    if (!client) return 1;  // the login has ended
    QVector<CloudFileBasePtr> families;
    int total = 0;
    const qint64 code = client->queryList(families, total, {}, 1, 100);  // page 1 with up to 100 families
    if (!families.isEmpty()) id = families[0]->getsid();
    return code;
}

// Lists a folder of a family. `folder` is its entry in the list of the folder above it, or null for the top of the
// family. Adds its files and folders to `entries`. Returns 0 or an error code.
static qint64 listFamily(const QString& account, const QString& familyId, const CloudFileBasePtr& folder,
                         QVector<CloudFileBasePtr>& entries) {
    const auto client = CloudNetFactory::create(account, FamilySpace, {});
    if (!client) return 1;
    CloudContentReqBase listing;
    listing.cloudID = familyId;
    if (folder) listing.catalogID = folder->getsid(), listing.path = folder->getserverFilePath();
    qint64 code = 0;
    for (int total = 1; code == 0 && listing.range.begin() <= total; ++listing.range.toPage) {
        listing.startNumber = listing.range.begin();  // only groups need these two numbers
        listing.endNumber = listing.range.end();
        code = client->queryContentList(listing, entries, total, nullptr);  // adds up to 100 entries
    }
    return code;
}

static QString family;  // the id of the family that gets the backup; empty: the personal disk gets it

// Lists a folder in the cloud. `folder` is its entry. Returns 0 or an error code.
static qint64 listCopy(const QString& account, const CloudFileBasePtr& folder, QVector<CloudFileBasePtr>& entries) {
    entries.clear();  // an earlier try may have listed a part
    return family.isEmpty() ? listFolder(account, folder->getsid(), entries)
                            : listFamily(account, family, folder, entries);
}

// Makes a folder in the cloud, unless it's there. `parent` is the entry of the folder above it, or null for the top.
// Sets `made` to the folder's entry. Returns 0 or an error code.
static qint64 makeFolder(const QString& account, CloudFileBasePtr parent, const QString& name, CloudFileBasePtr& made) {
    auto folder = QSharedPointer<CloudFolder>::create();
    made = folder;
    if (!family.isEmpty()) {
        const auto client = CloudNetFactory::create(account, FamilySpace, {});
        opCloudContentReq wanted;
        wanted.cloudID = family;
        if (parent) wanted.path = parent->getserverFilePath();
        wanted.newCatalogName = name;
        wanted.manualRename = 2;  // take the folder that is there
        return client ? persist([&] { return client->createCatalog(wanted, folder); }) : 1;
    }
    const auto drive = CloudNetFactory::pdsCreate(account, PersonalPds, {});
    if (!drive) return 1;  // the login has ended
    CloudNetUploadRequestPDSParam wanted;
    wanted.type = "folder";
    wanted.folderID = parent ? parent->getsid() : "/";
    wanted.localPath = name;
    CloudNetUploadPDSResponse answer;
    const qint64 code = persist([&] { return drive->createCatalog(wanted, answer, true); });
    folder->setsid(answer.m_strFileId);
    return code;
}

// Sets `isChanged` to whether the local file has other content than the one in the cloud. Returns 0 or an error code.
static qint64 compare(const CloudFile& there, const QString& path, bool& isChanged) {
    const QString old = family.isEmpty() ? there.getHASH() : there.getMD5();
    const auto kind = old.size() == 32   ? QCryptographicHash::Md5
                      : old.size() == 40 ? QCryptographicHash::Sha1
                                         : QCryptographicHash::Sha256;
    const FileStamp stamp = fileStamp(path);
    const QString now = FileHash(path, kind);  // empty if the file can't be read, or changes meanwhile
    isChanged = !now.isEmpty() && now.compare(old, Qt::CaseInsensitive) != 0;
    return !now.isEmpty() ? 0 : fileStamp(path) == stamp ? result::FileUnreadable : result::FileChanged;
}

using Folder = QHash<QString, CloudFileBasePtr>;  // what is in a folder of the cloud, by name

// Gives a file in this folder another name. Returns 0 or an error code.
static qint64 rename(const QString& account, Folder& folder, const CloudFileBasePtr& file, const QString& name) {
    qint64 code = 1;
    if (!family.isEmpty()) {
        H5RenameParam wanted{account, FamilySpace, family, file->getsid(), name, 0, false, file->getserverParentPath()};
        QString unused;
        code = CloudDiskManager::instance()->h5RenameContent(wanted, unused);
    } else if (const auto classic = CloudNetFactory::create(account, PersonalSpace, {}).dynamicCast<CloudNet>()) {
        code = classic->renameContent(file->getsid(), name);
    }
    if (code != 0) return code;
    folder.remove(file->getname());
    file->setname(name);
    folder[name] = file;
    return 0;
}

// Gives an upload that has arrived its own name. If an older file has this name, that file gets the date into its own,
// such as "Notes until 2027-01-31 18-30-00.txt". Returns 0 or an error code.
static qint64 nameUpload(const QString& account, Folder& folder, const CloudFileBasePtr& arrived, const QString& name) {
    const CloudFileBasePtr old = folder.value(name);
    if (old == arrived) return 0;
    if (old) {
        // The service takes 255 characters. So long names are cut, but what follows the last dot stays if it's short.
        const int dot = name.lastIndexOf('.'), end = dot > 0 && name.size() - dot < 30 ? dot : name.size();
        QDateTime date = QDateTime::currentDateTime();
        const auto dated = [&] {
            return name.left(qMin(end, 200)) + date.toString("' until 'yyyy-MM-dd hh-mm-ss") + name.mid(end);
        };
        while (folder.contains(dated())) date = date.addSecs(1);
        const qint64 code = rename(account, folder, old, dated());
        if (code != 0) return code;
    }
    return rename(account, folder, arrived, name);
}

// Uploads have batch ids that end with this if their folder wasn't empty in the cloud. The library stores them, so that
// the next run knows these uploads, too.
static constexpr char Beside[] = "+";

// A changed file arrives under a name such as "Notes(1).txt", because its old state is still there. When all uploads have
// ended, this function gives them their own names. Returns the number of problems.
static int nameUploads(const QString& account) {
    QHash<QString, QVector<CloudFileBasePtr>> folders;
    for (const CloudFileBasePtr& upload : CloudDiskCache::instance()->book().tops(Direction::Up))
        if (upload->getseqNo().endsWith(Beside) && upload->getbusinessRootSid() == family &&
            upload->status != STATUS_UP_STOP)
            folders[upload->getpsid()] << upload;
    int problems = 0;
    for (const QVector<CloudFileBasePtr>& uploads : folders) {
        const auto parent = QSharedPointer<CloudFolder>::create();
        parent->setsid(uploads[0]->getpsid());
        parent->setserverFilePath(uploads[0]->getserverParentPath());
        QVector<CloudFileBasePtr> entries;
        const qint64 listed = persist([&] { return listCopy(account, parent, entries); });
        // Somebody has deleted the folder.
        if (listed == result::ParentMissing || ErrorCodeManagement::isNoRetryErrorCode(listed)) continue;
        if (listed != 0) {
            problems += fail(QFileInfo(uploads[0]->getlocalPath()).path(), listed);
            continue;
        }
        Folder folder;
        QHash<QString, CloudFileBasePtr> byId;
        for (const CloudFileBasePtr& entry : entries) byId[entry->getsid()] = folder[entry->getname()] = entry;
        QVector<QString> named;
        for (const CloudFileBasePtr& upload : uploads) {
            const CloudFileBasePtr arrived = byId.value(upload->getsid());
            if (!arrived) continue;
            const qint64 code = persist([&] { return nameUpload(account, folder, arrived, upload->getname()); });
            if (code == 0) named << upload->getlsid();
            if (code != 0) problems += fail(upload->getlocalPath(), code);
        }
        // Forget these uploads. Otherwise the next run would undo what the user has renamed meanwhile.
        ICloudDisk::instance()->h5OperateTransferEx(user(), FinishedList, Stop, named, {}, 0, {});
    }
    return problems;
}

// Waits until all uploads have ended, and tries again what has failed. Returns false if files are missing.
static bool finishUploads(const QString& account) {
    keepTrying(UploadList);
    const int problems = nameUploads(account);
    return awaitEnd(UploadList) && problems == 0;
}

// Uploads files into a folder in the background. `isEmpty`: the folder has no files yet. Returns the number of problems.
static int sendFiles(const QString& account, const QVector<QString>& paths, const CloudFileBasePtr& folder,
                     bool isEmpty) {
    int problems = 0;
    for (int i = 0; i < paths.size(); i += 10000) {  // the library takes up to 50,000 files at the same time
        const QVector<QString> some = paths.mid(i, 10000);
        const auto upload = [&] {
            const QString batch = QUuid::createUuid().toString() + (isEmpty ? "" : Beside);
            QVector<QString> files = some, unused;
            return ICloudDisk::instance()->h5UploadEx(folder->getsid(), user(), files, unused,
                                                      family.isEmpty() ? PersonalSpace : FamilySpace, 0, {}, family, 0,
                                                      batch, {}, {}, 0, {}, {}, 0, folder->getserverFilePath());
        };
        int code = upload();
        if (code == result::TooManyTasks) {
            problems += !finishUploads(account);
            code = upload();
        }
        for (const QString& path : some)
            if (code != 0) problems += fail(path, code);
    }
    return problems;
}

// Brings a folder in the cloud up to date with the local folder `dir`. Files are uploaded in the background. Names what
// can't be sent, and returns the number of problems.
static int sendChanges(const QString& account, const CloudFileBasePtr& folder, const QString& dir) {
    std::printf("Comparing %s\n", qPrintable(dir));
    QVector<CloudFileBasePtr> entries;
    const qint64 listed = persist([&] { return listCopy(account, folder, entries); });
    if (listed != 0) return fail(dir, listed);
    QHash<QString, CloudFileBasePtr> there;
    for (const CloudFileBasePtr& entry : entries) there[entry->getname()] = entry;
    QVector<QString> files;
    std::error_code error;
    std::vector<fs::path> all;  // QDir would leave out names that aren't valid UTF-8
    for (fs::directory_iterator next(QFile::encodeName(dir).data(), error), end; !error && next != end;)
        all.push_back(next->path()), next.increment(error);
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
            problems += fail(path, "The name isn't valid UTF-8. Please rename it.");
        } else if (entry && isFolder == !file.isNull()) {
            problems += fail(path, "The cloud has a file or folder of another kind with this name.");
        } else if (isFolder) {
            CloudFileBasePtr copy = entry;
            if (!entry) code = makeFolder(account, folder, name, copy);
            if (code == 0) problems += sendChanges(account, copy, path);
        } else {
            bool isChanged = false;
            if (file) code = compare(*file, path, isChanged);
            if (!file || isChanged) files << path;
        }
        if (code != 0) problems += fail(path, code);
    }
    return problems + sendFiles(account, files, folder, entries.isEmpty());
}

// Brings the copy of a local folder up to date. Returns true if everything has arrived.
static bool backUp(const QString& account, const QString& folder) {
    keepTrying(UploadList);  // finishes the uploads of an interrupted run, so that none is doubled
    int problems = nameUploads(account);
    // The others can't arrive any more. If their files are still there, sendChanges() finds them.
    ICloudDisk::instance()->h5OperateTransferEx(user(), UploadList, StopAll, QVector<QString>(), {}, 0, {});
    const QString computer = "Backup of " + QSysInfo::machineHostName();
    CloudFileBasePtr copy;
    qint64 code = makeFolder(account, {}, family.isEmpty() ? computer : computer + " by " + account, copy);
    for (const QString& name : folder.split('/', Qt::SkipEmptyParts))
        if (code == 0) code = makeFolder(account, copy, name, copy);
    if (code != 0) return fail(folder, code), false;
    problems += sendChanges(account, copy, folder);
    return finishUploads(account) && problems == 0;
}

int main(int argc, char** argv) {
    const QCoreApplication app(argc, argv);
    const QStringList words = app.arguments();
    const bool isForFamily = words.value(5) == "family";
    if (words.size() != (isForFamily ? 6 : 5)) return fail("usage", "backup SETTINGS ACCOUNT PASSWORD FOLDER [family]");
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
    if (isForFamily) {
        const qint64 code = persist([&] { return firstFamily(words[2], family); });
        if (code != 0) return fail("families", code);
        // Later backups go to the same family. If the user joins another one, that may be the first now.
        QSettings chosen(data + "/families.ini", QSettings::IniFormat);
        family = chosen.value(words[2], family).toString();
        if (family.isEmpty()) return fail("families", "You are in none.");
        chosen.setValue(words[2], family);
    }
    ICloudDisk::instance()->loadListData();  // the uploads of an interrupted run go on now

    if (!backUp(words[2], folder)) return fail(folder, "Some files aren't backed up, see above.");
    std::printf("%s: Everything is backed up.\n", qPrintable(folder));
    return 0;
}
