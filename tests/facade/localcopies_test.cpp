// What happens to local files when the user opens or downloads them again: on the disk, the mounted drive and the
// classic tree.
#include <unistd.h>

#include <QCryptographicHash>
#include <QProcess>
#include <atomic>
#include <thread>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/taskkeys.h"
#include "facade/icloud.h"
#include "facadetest.h"
#include "mount/cloudmountcache.h"
#include "service/drive.h"
#include "transfer/downloadinprogress.h"

namespace {

// The parameter of the tests. It decides which façade, task book and drive of the service a test
// works with.
enum DriveKind { OfDisk, OfMountedDrive, OfClassicTree };

// The tests are written once and run for each drive: the helpers choose the façade's call by
// GetParam(). `drive` is the service's side, and "down" is the local folder that most downloads go
// to.
class LocalCopies : public FacadeTest, public testing::WithParamInterface<DriveKind> {
protected:
    LocalCopies() : drive(GetParam() == OfMountedDrive ? service.mounted() : service.drive()) {
        // The folder must exist before a download is requested, because the library doesn't make a
        // chosen folder itself.
        QDir().mkpath(path("down"));
        disk().setDefaultDownloadDir(path("down"));
        SettingsSingleton::instance()->setValue("cloudDir", path("down"));
        account = user();
        if (GetParam() == OfClassicTree) openClassicTree();
    }
    // The flag tells TearDown() that there is a classic tree to end. Tests with another parameter
    // call this too, when all three drives take part.
    void openClassicTree() {
        hasClassicTree = true;
        account = user();
        MailAccount::remember(user(), Cloud::Account);
        ICloud::h5SetCurrentUserId(user());
        EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    }
    void openAllDrives() {
        service.mounted();  // creates it at the service
        if (!hasClassicTree) openClassicTree();
    }
    void TearDown() override {
        if (hasClassicTree) {
            // The classic tree ends before its database is destroyed, and both happen before the
            // base class takes down the rest.
            endClassicTree();
            CloudDb::destroy();
        }
        FacadeTest::TearDown();
    }
    static ICloud& classic() { return *ICloud::instance(); }

    CloudH5DownloadRequest request(const QString& name) const { return request(drive, name); }
    // Size and checksum are those that the service's file has at this moment. After a change at
    // the service, a request has to be built anew. Empty content makes the request one for a
    // folder, so this helper can't ask for an empty file.
    static CloudH5DownloadRequest request(const Drive& drive, const QString& name) {
        const QByteArray content = drive.read(name);
        CloudH5DownloadRequest request;
        request.sid = drive.id(name);
        request.name = name.section('/', -1);
        request.size = content.size();
        request.type = content.isEmpty() ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File;
        request.pdsListing = 1;
        request.MD5 = QCryptographicHash::hash(content, QCryptographicHash::Md5).toHex();
        return request;
    }
    // Opens the file. Returns the content of each local file that the host is told to show.
    QVector<QByteArray> open(const QString& name, int files = 1) {
        // The events of the whole test stay in the list. That is why open() remembers how many
        // there were and returns only the later ones.
        const auto opened = [this] {
            QStringList paths;
            for (const Told& each : told())
                if (each.event == EventOpenFile) paths << each.text;
            return paths;
        };
        const int before = opened().size();
        CloudH5DownloadRequest asked = request(name);
        asked.openMode = GetParam() == OfClassicTree ? 2 : 1;
        EXPECT_EQ(GetParam() == OfClassicTree ? classic().openFile(account, asked)
                                              : disk().openFile(user(), asked, GetParam() == OfMountedDrive),
                  0);
        // Waiting for idle downloads as well gives a surplus file time to show up. It would then
        // be in the result and fail the comparison.
        EXPECT_TRUE(eventually([&] { return opened().size() >= before + files && isIdle(); }));
        QVector<QByteArray> seen;
        for (const QString& path : opened().mid(before)) seen << readFile(path);
        return seen;
    }
    // Logs out and in again. Afterwards only the database tells what was there before.
    void logInAgain() {
        if (GetParam() == OfClassicTree) {
            EXPECT_EQ(classic().accountLoginOut(), 0);
            classic().refreshAccount(Cloud::Account);
            classic().startAll(2);
        } else {
            EXPECT_EQ(disk().accountLoginOut(), 0);
            disk().loadListData();
        }
    }
    void ask(const QString& name) { ask({request(name)}); }
    // Logs out the current account and goes on as another one, with the id that the caller
    // chooses. The other account gets the routes of the first one, and its tasks are loaded last.
    void changeTo(const QString& name, int id) {
        EXPECT_EQ(GetParam() == OfClassicTree ? classic().accountLoginOut() : disk().accountLoginOut(), 0);
        logIn(name);
        AccountManager::instance()->setRoutes(name, AccountManager::instance()->getRoutes(Cloud::Account));
        AccountManager::instance()->setCurrentUserID(id);
        MailAccount::remember(id, name);
        account = id;
        if (GetParam() != OfClassicTree) return disk().loadListData();
        ICloud::h5SetCurrentUserId(id);
        classic().refreshAccount(name);
        EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    }
    // Returns as soon as the request has been taken; the files come later. Use download() to wait
    // for them.
    void ask(const QVector<CloudH5DownloadRequest>& asked) {
        EXPECT_EQ(GetParam() == OfDisk           ? disk().downloadEx(asked, user(), path(target), {})
                  : GetParam() == OfMountedDrive ? disk().mountDownloadEx(asked, user(), path(target), "batch")
                                                 : classic().downloadEx(asked, account, path(target)),
                  0);
    }
    // The link leads to the test's folder, so "link/down" and "down" are one place with two names.
    // `target` stays changed for later requests. A second call in the same test would fail,
    // because the link exists already.
    void askByAnotherPath(const QVector<CloudH5DownloadRequest>& asked) {
        ASSERT_TRUE(QFile::link(dir.path(), path("link")));
        target = "link/down";
        ask(asked);
    }
    void download(const QString& name) {
        ask(name);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
    }
    // The drive is an argument here and not the test's parameter, so that a test can upload
    // through one drive and download through another.
    int upload(DriveKind kind, const QVector<QString>& paths) {
        QVector<QString> results;
        return kind == OfDisk ? uploadAll(paths)
               : kind == OfMountedDrive
                   ? disk().h5MountUploadEx(Root, user(), paths, results, PersonalSpace, 0, {}, {}, 0, "up", {}, {})
                   : classic().h5UploadEx(Root, account, paths, PersonalSpace, 0, {}, {}, 0, "up");
    }
    bool hasArrived(DriveKind kind, const QString& name, const QByteArray& content) {
        const Drive target = kind == OfMountedDrive ? service.mounted() : service.drive();
        return eventually([&] { return target.has(name) && target.read(name) == content; });
    }
    static TaskBook& bookOf(DriveKind kind) {
        return kind == OfDisk           ? cache().book()
               : kind == OfMountedDrive ? CloudMountCache::instance()->book()
                                        : CloudCache::instance()->entries().book();
    }
    static TaskBook& book() { return bookOf(GetParam()); }
    // The classic tree has no tasks for folders, so its own count is asked instead of the task
    // book.
    bool isIdle() const {
        if (GetParam() == OfClassicTree) return CloudCache::instance()->downloadNumber(account) == 0;
        return !book().hasUnfinished(Direction::Down);
    }
    // Folders don't need an error of their own. An empty book gives false, because all_of() would
    // be true for no tasks at all.
    static bool hasFailed() {  // true if all files have failed
        const auto tasks = book().all();
        return !tasks.isEmpty() && std::all_of(tasks.begin(), tasks.end(), [](const auto& task) {
            return task->nodeType == NodeFolder || task->error != 0;
        });
    }
    QByteArray local(const QString& name) const { return readFile(path("down/" + name)); }

    Drive drive;
    int account = -1;
    bool hasClassicTree = false;
    QString target = "down";
};

class FoldersOnTheirWay : public LocalCopies {};  // without the classic tree, which has no tasks for folders

}  // namespace

TEST_P(LocalCopies, AnOpenedFileIsUpToDateAndKeepsWhatTheUserHasWritten) {
    using Seen = QVector<QByteArray>;
    drive.put("x/f.txt", "of x, 1");
    drive.put("y/f.txt", "of y, 1");
    EXPECT_EQ(open("x/f.txt"), Seen{"of x, 1"});
    EXPECT_EQ(open("y/f.txt"), Seen{"of y, 1"}) << "of the same name and length";
    EXPECT_EQ(open("x/f.txt"), Seen{"of x, 1"});
    drive.put("x/f.txt", "of x, 2");
    // A backup makes a hard link. That changes the file's stamp, but the file must not count as edited.
    EXPECT_EQ(link(qPrintable(path("down/f.txt")), qPrintable(path("backup"))), 0);
    EXPECT_EQ(open("x/f.txt"), Seen{"of x, 2"});
    // One file for each of x and y: the new version of x has replaced the old one in its place.
    EXPECT_EQ(localTree(path("down")).size(), 2u) << "nobody had written the old copy";

    // From here on, only what is stored can tell that the local file differs from what was
    // downloaded.
    logInAgain();
    put("down/f.txt", "my own work");
    // The service still has the version that was downloaded before the edit, so there is nothing
    // new to show beside the user's work.
    EXPECT_EQ(open("x/f.txt"), Seen{"my own work"});
    drive.put("x/f.txt", "of x, 3");
    // Now both sides have changed. The host is shown both files, the user's first, and the new
    // version lies beside it under another name.
    EXPECT_EQ(open("x/f.txt", 2), (Seen{"my own work", "of x, 3"}));
    EXPECT_EQ(local("f.txt"), "my own work");
    EXPECT_EQ(open("y/f.txt"), Seen{"of y, 1"});

    put("down/f.txt", "sent back");
    // Both sides now have the same content, as after an upload of the edited file. So one file is
    // shown, and the number of files stays at three: the user's, that of y and the third version
    // of x.
    drive.put("x/f.txt", "sent back");
    EXPECT_EQ(open("x/f.txt"), Seen{"sent back"});
    EXPECT_EQ(localTree(path("down")).size(), 3u);
}

TEST_P(LocalCopies, OpeningLeavesFilesOfUnknownOriginAlone) {
    drive.put("f.txt", "of the service");
    // The library has no record of this file, so it can be neither replaced nor taken for an
    // edited copy.
    put("down/f.txt", "mine");
    EXPECT_EQ(open("f.txt"), QVector<QByteArray>{"of the service"});
    EXPECT_EQ(local("f.txt"), "mine");
}

TEST_P(LocalCopies, WhatAnotherAccountHasDownloadedIsNotTakenForAnEditedFile) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    Drive others = GetParam() == OfMountedDrive ? service.mounted(Other) : service.drive(Other);
    drive.put("f.txt", "of the first");
    others.put("f.txt", "of the second");
    open("f.txt");
    const int first = user();
    changeTo(Other, first + 1);
    // The second account's download takes the very path that is recorded for the first account's
    // file.
    QFile::remove(path("down/f.txt"));
    ask({request(others, "f.txt")});
    EXPECT_TRUE(eventually([&] { return isIdle() && local("f.txt") == "of the second"; }));
    changeTo(Cloud::Account, first);
    // The recorded path now holds other content, which looks like an edit. It must be recognized
    // as another download: the first account gets a new copy, and the second one's file stays.
    EXPECT_EQ(open("f.txt"), QVector<QByteArray>{"of the first"});
    EXPECT_EQ(local("f.txt"), "of the second");
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_P(LocalCopies, WhatTheUserHasWrittenIsOpenedHoweverMuchHasArrivedSince) {
    drive.put("f.txt", "of the service");
    open("f.txt");
    put("down/f.txt", "mine");
    // So many later downloads must not push out the record from which an edit is recognized.
    for (int i = 0; i < 510; i++) drive.put(QString("a/%1").arg(i), "text");
    download("a");
    EXPECT_EQ(open("f.txt"), QVector<QByteArray>{"mine"});
}

TEST_P(LocalCopies, ADownloadReplacesWhatWasThereWhenItWasRequested) {
    drive.put("x/f.txt", "of x");
    drive.put("y/f.txt", "of y");
    download("x/f.txt");
    put("down/f.txt", "edited");
    // An explicit download replaces an edit that was saved before the request. open() would have
    // kept it.
    download("x/f.txt");
    EXPECT_EQ(local("f.txt"), "of x") << "right after the last save";
    put("down/f.txt", "my own");
    // The user's text has replaced the copy of x, so the name no longer belongs to a download of
    // another file, and y may take it.
    download("y/f.txt");
    EXPECT_EQ(local("f.txt"), "of y");
    EXPECT_EQ(open("x/f.txt"), QVector<QByteArray>{"of x"}) << "another file has taken its place";
    EXPECT_EQ(local("f.txt"), "of y");
    EXPECT_EQ(localTree(path("down")).size(), 2u);
}

// Two pictures in different folders of the cloud have the same name, and are downloaded one after the other.
TEST_P(LocalCopies, NoDownloadReplacesThatOfAnotherFileEvenAfterARestart) {
    openAllDrives();
    service.drive().put("z/g.jpg", "of the disk");
    // This puts a download of the disk at "g.jpg". The tests of the other drives must respect it,
    // although it is in another task book.
    EXPECT_EQ(disk().downloadEx({request(service.drive(), "z/g.jpg")}, user(), path("down"), {}), 0);
    ASSERT_TRUE(eventually([] { return !cache().book().hasUnfinished(Direction::Down); }));
    for (const QByteArray version : {"1", "2"}) {
        for (const char* name : {"x/f.jpg", "y/f.jpg", "x/g.jpg"}) {
            drive.put(name, name + version);
            download(name);
            // A new login after each download makes sure that the names are kept by what is stored
            // and not by what is in memory.
            logInAgain();
        }
        // In the second round, each file goes back to the name that it got in the first: y's
        // picture stays "f (1).jpg" and doesn't move on to "f (2).jpg".
        EXPECT_EQ(local("f.jpg"), "x/f.jpg" + version);
        EXPECT_EQ(local("f (1).jpg"), "y/f.jpg" + version);
        EXPECT_EQ(local("g.jpg"), "of the disk");
        EXPECT_EQ(local("g (1).jpg"), "x/g.jpg" + version);
        EXPECT_EQ(localTree(path("down")).size(), 4u) << "a newer version replaces the older one";
    }
}

TEST_P(LocalCopies, WhatIsSavedAfterTheRequestStaysAlsoWhenTheDownloadGoesOnLater) {
    drive.put("saved.txt", "of the service");
    drive.put("left.txt", "of the service");
    put("down/saved.txt", "before");
    put("down/left.txt", "before");
    // The downloads hardly move, so both are unfinished when the user logs out. Only after that is
    // one of the two files saved again.
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ask("saved.txt");
    ask("left.txt");
    logInAgain();
    const QByteArray saved = "since";
    put("down/saved.txt", saved);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    // "saved.txt" was written after the request and stays, so the download gets a number.
    // "left.txt" is still what it was at the request and is replaced. That makes three files.
    EXPECT_EQ(local("saved.txt"), saved);
    EXPECT_EQ(local("saved (1).txt"), "of the service");
    EXPECT_EQ(local("left.txt"), "of the service");
    EXPECT_EQ(localTree(path("down")).size(), 3u);
}

TEST_P(LocalCopies, NothingReplacesAFileThatIsStillToBeUploaded) {
    drive.put("x/f.txt", "of the service");
    const QVector<QString> files{put("down/f.txt", "mine")};
    // The shut gate keeps the upload from starting before it is paused. After the gate has opened,
    // the upload is known but held, and the download can run past it.
    book().shut(Gate::Loading);
    EXPECT_EQ(upload(GetParam(), files), 0);
    const TaskBook::Keys uploads = lsidsOf(book().uploadsOf(files[0]));
    book().pause(uploads);
    book().open(Gate::Loading);
    download("x/f.txt");
    EXPECT_EQ(local("f (1).txt"), "of the service");
    // The upload sends the content that it finds now. If the download had replaced the file, the
    // service would get its own text back.
    book().start(uploads);
    EXPECT_TRUE(eventually([&] { return drive.read("f.txt") == "mine"; }));
}

// Each drive has its own task book, and the upload may be requested after the download.
TEST_P(LocalCopies, NothingReplacesAFileThatAnyDriveIsStillToUpload) {
    openAllDrives();
    for (const DriveKind kind : {OfDisk, OfMountedDrive, OfClassicTree}) {
        for (const QString order : {"first", "later"}) {
            const QString name = order + QString::number(kind);
            SCOPED_TRACE(qPrintable(name));
            drive.put("x/" + name, "of the service");
            const QByteArray mine = "mine, " + name.toUtf8();
            const QString file = put("down/" + name, mine);
            const auto ask = [&] { EXPECT_EQ(upload(kind, {file}), 0); };
            std::atomic<bool> mayArrive{false};
            // The upload can't finish until the flag is set, so the local file is still needed
            // while the download looks for its name.
            service.before({"/upload/"}, [&] { eventually([&] { return mayArrive.load(); }); });
            // "later" requests the upload from inside the service's hook, when the download has
            // already asked for its bytes. So the name must be checked again at the end of the
            // download.
            if (order == "first")
                ask();
            else
                service.before({"/download"}, ask);
            download("x/" + name);
            EXPECT_EQ(local(name), mine);
            EXPECT_EQ(local(name + " (1)"), "of the service");
            // The hook refers to this round's flag. The upload has to be let through and awaited
            // before the flag goes out of scope.
            mayArrive = true;
            EXPECT_TRUE(hasArrived(kind, name, mine));
        }
    }
}

// Until the upload of a folder has found the files in it, they have no tasks.
TEST_P(LocalCopies, NothingReplacesAFileInAFolderThatAnUploadIsStillToScan) {
    openAllDrives();
    for (const DriveKind kind : {OfDisk, OfMountedDrive, OfClassicTree}) {
        if (kind == GetParam() && kind != OfClassicTree) continue;  // the shut gate would keep the download back, too
        const QString folder = "of" + QString::number(kind);
        SCOPED_TRACE(qPrintable(folder));
        put("down/" + folder + "/in/f", "mine");
        target = "down/" + folder + "/in";
        const auto look = [&] {
            // The first version is saved as "f (1)". The second must replace it there, so it may
            // touch neither the user's "f" nor add an "f (2)".
            for (const QByteArray version : {"first", "second"}) {
                drive.put("x/f", version);
                download("x/f");
                EXPECT_EQ(local(folder + "/in/f"), "mine");
                EXPECT_EQ(local(folder + "/in/f (1)"), version) << "replaces the library's own copy";
            }
        };
        // The classic tree is looked at from the service's hook, while its request for the new
        // folder is still unanswered. The other drives are held by their gate, and the look
        // happens in between.
        if (kind == OfClassicTree)
            service.before({"/ICatalog"}, look);  // the request that makes the folder at the service
        else
            bookOf(kind).shut(Gate::Loading);
        EXPECT_EQ(upload(kind, {path("down/" + folder)}), 0);
        if (kind != OfClassicTree) {
            look();
            bookOf(kind).open(Gate::Loading);
        }
        EXPECT_TRUE(hasArrived(kind, folder + "/in/f", "mine"));
    }
}

TEST_P(LocalCopies, AChosenFileThatGetsANumberReplacesOnlyItsOwnCopyOfThatName) {
    put("down/f (1).txt", "mine");
    for (const QByteArray day : {"first", "second"}) {
        for (const char* name : {"x/f.txt", "y/f.txt"}) drive.put(name, name + day);
        // Both files are in one request. "y/f.txt" would become "f (1).txt" beside "x/f.txt", but
        // that name is the user's, so it ends as "f (1) (1).txt". On the second day both must find
        // their own copies again.
        ask({request("x/f.txt"), request("y/f.txt")});
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        EXPECT_EQ(local("f.txt"), "x/f.txt" + day);
        EXPECT_EQ(local("f (1).txt"), "mine");
        EXPECT_EQ(local("f (1) (1).txt"), "y/f.txt" + day);
        EXPECT_EQ(localTree(path("down")).size(), 3u);
    }
}

// On some file systems, "Report.txt" and "report.txt" are the same file.
TEST_P(LocalCopies, NamesThatDifferInTheCaseOfLettersTakeNothingFromEachOther) {
    drive.put("x/Report.txt", "of x");
    drive.put("y/report.txt", "of y");
    download("y/report.txt");
    download("x/Report.txt");
    QSet<QByteArray> found;
    // The contents are compared and not the names, because it depends on the file system whether
    // the second file needs another name.
    for (const QString& name : QDir(path("down")).entryList(QDir::Files)) found.insert(local(name));
    EXPECT_EQ(found, (QSet<QByteArray>{"of x", "of y"}));
}

TEST_P(LocalCopies, ASecondRequestBringsTheNewestContent) {
    const QStringList names{"f.txt", "x/f.txt"};
    for (const QString& name : names) drive.put(name, "old");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ask({request("f.txt"), request("x")});
    // Both downloads have asked for the old content by now, so the second request meets them on
    // their way.
    ASSERT_TRUE(eventually([&] { return service.requests("/download") > 1; }));
    for (const QString& name : names) drive.put(name, "new");
    // The other path must be recognized as the same folder. Otherwise the files would be
    // downloaded twice and get numbers.
    askByAnotherPath({request("f.txt"), request("x")});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    for (const QString& name : names) EXPECT_EQ(local(name), "new");
    // The tree counts folders too: "f.txt", "x/" and "x/f.txt".
    EXPECT_EQ(localTree(path("down")).size(), 3u);
}

// What hasn't changed at the service isn't downloaded again, and what the user has written stays.
TEST_P(FoldersOnTheirWay, BringWhatIsThereNowWhenTheyAreRequestedAgain) {
    const QStringList small{"a/same", "a/changed", "a/edited", "a/b/gone"};
    for (const QString& name : small) drive.put(name, "old");
    // With 4 MiB each, these are still on their way when the small files have arrived.
    for (const char* name : {"a/large", "a/stopped", "a/unwanted/file"}) drive.put(name, QByteArray(4 << 20, 'x'));
    service.slow(1 << 20);
    ask("a");
    const auto hasCome = [&](const QString& name) { return local(name) == "old"; };
    ASSERT_TRUE(eventually([&] { return std::all_of(small.begin(), small.end(), hasCome); }));
    // One of the two is a file and the other a folder. A new request must bring back both,
    // although the user had stopped them.
    for (const char* name : {"stopped", "unwanted"}) {
        const auto tasks = book().downloadsOf(drive.id(QString("a/") + name));
        ASSERT_EQ(tasks.size(), 1);
        // Stopping a folder also stops the files below it. Each of them may have a worker, so all
        // are collected before the stop.
        const auto withFiles = tasks + book().below(tasks.first()->getlsid(), false);
        // The disk names its tasks by their text keys, the mounted drive by their numbers.
        if (GetParam() == OfDisk)
            disk().stop(QVector<QString>{tasks.first()->getlsid()}, 2, false);
        else
            disk().stop(QVector<int>{tasks.first()->id}, 2, true);
        // A worker can still write for a moment after the stop. The changes below must not mix
        // with that.
        for (const auto& task : withFiles) ASSERT_TRUE(book().awaitRun(task->getlsid(), std::chrono::seconds(30)));
    }
    const FileStamp same = fileStamp(path("down/a/same"));
    put("down/a/edited", "mine");
    // The service's file hasn't changed, but the local one is gone. So it isn't enough to compare
    // with the last download; the local file must be looked at too.
    QFile::remove(path("down/a/b/gone"));
    for (const char* name : {"a/changed", "a/edited", "a/large", "a/b/c/new", "a/new"}) drive.put(name, "new");
    askByAnotherPath({request("a")});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    // An equal stamp shows that the file wasn't even written again with the same content.
    EXPECT_EQ(fileStamp(path("down/a/same")), same);
    EXPECT_EQ(local("a/edited"), "mine");
    EXPECT_EQ(local("a/edited (1)"), "new");
    // The service's version takes the place of the edited file. After that, one comparison of the
    // trees covers the rest: the changed, new, stopped and deleted files.
    QFile::remove(path("down/a/edited"));
    QFile::rename(path("down/a/edited (1)"), path("down/a/edited"));
    EXPECT_EQ(localTree(path("down")), drive.tree());
}

// A file that the user has edited in the downloaded folder counts as downloaded. But if the user has moved this folder
// away, the file is downloaded again.
TEST_P(FoldersOnTheirWay, TakeNoOtherFolderOfTheirNameForTheOneThatHasArrived) {
    drive.put("a/b/f", "of the service");
    drive.put("a/large", QByteArray(4 << 20, 'x'));
    service.slow(1 << 20);
    ask("a");
    // Exactly one finished task: a repeated request may neither add a second one nor start the old
    // one again.
    const auto hasCome = [&](const QString& name) {
        const auto of = book().downloadsOf(drive.id(name));
        return of.size() == 1 && task::isOver(of.first()->status);
    };
    ASSERT_TRUE(eventually([&] { return hasCome("a/b/f"); }));
    put("down/a/b/f", "mine");
    ask("a");
    EXPECT_TRUE(hasCome("a/b/f")) << "in the same folder";
    // The downloads are paused before the folder is renamed, since a running one could make "a"
    // again at once. They stay paused until a new request or startAll().
    const auto moveAway = [&](const QString& name) {
        disk().pauseAll(2);
        // Wait for workers that may still make the folder again.
        EXPECT_TRUE(book().awaitRuns(Direction::Down, std::chrono::seconds(30)));
        EXPECT_TRUE(QDir().rename(path("down/a"), path("down/" + name)));
    };
    moveAway("mine");
    ask("a");
    // The task alone could still be the finished one of the moved folder, so the new content is
    // awaited as well.
    ASSERT_TRUE(eventually([&] { return hasCome("a/b/f") && local("a/b/f") == "of the service"; }));
    moveAway("second");
    // This folder only has the name of the downloaded one. Its "f" belongs to the user, and the
    // service's file must go beside it.
    put("down/a/b/f", "of another folder");
    ask("a");
    service.clearFaults();
    // Starts the downloads again at each look, because moveAway() has paused them.
    const auto startAndLook = [&] {
        disk().startAll(2);
        return isIdle();
    };
    EXPECT_TRUE(eventually(startAndLook));
    EXPECT_EQ(local("a/b/f"), "of another folder");
    EXPECT_EQ(local("a/b/f (1)"), "of the service");
    EXPECT_EQ(local("mine/b/f"), "mine");
}

// The local folder of "x/a" was deleted and has to be made again. The folder "y/a" must not take its name meanwhile,
// even if the request names the target by another path.
TEST_P(FoldersOnTheirWay, LieBesideEachOtherWhenTwoHaveOneName) {
    drive.put("x/a/one", "text");
    drive.put("y/a/two", "text");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ask("x/a");
    ASSERT_TRUE(eventually([&] { return service.requests("/download") > 0; }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_TRUE(QDir(path("down/a")).removeRecursively());
    // The pause comes before the tasks are loaded, so "x/a" can't make its folder again before
    // "y/a" is requested. Its claim to the name must come from the stored task, as there is no
    // folder to be seen.
    disk().pauseAll(2);
    disk().loadListData();
    askByAnotherPath({request("y/a")});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] {
        disk().startAll(2);
        return isIdle();
    }));
    const std::string text = localContent(path("down/a/one"));
    // "x/a" gets its old name back although its folder was missing, and "y/a" has to take the
    // number.
    EXPECT_EQ(localTree(path("down")), (FileTree{{"a/", ""}, {"a/one", text}, {"a (1)/", ""}, {"a (1)/two", text}}));
}

// The service's files "f" and "f (1)" are equal. The user has a local "f", so both are saved as one local file "f (1)".
// If "f" then changes at the service, its new version must not replace that local file.
TEST_P(FoldersOnTheirWay, KeepBothOfTwoEqualFilesWhenOneIsWritten) {
    // This file keeps the folder unfinished, so the requests below all continue one download.
    drive.put("a/late", QByteArray(8 << 20, 'x'));
    service.slow(1 << 16);
    // Puts the content at the service, requests the folder and waits until the file's only task is
    // over. The file is read at the path that its task names, because the library may have chosen
    // another name.
    const auto comes = [&](const QString& name, const QByteArray& content) {
        drive.put("a/" + name, content);
        ask("a");
        return eventually([&] {
            const auto of = book().downloadsOf(drive.id("a/" + name));
            return of.size() == 1 && task::isOver(of.first()->status) &&
                   readFile(of.first()->getlocalPath()) == content;
        });
    };
    ASSERT_TRUE(comes("f", "first"));
    put("down/a/f", "mine");
    ASSERT_TRUE(comes("f", "same"));
    // The service's "f (1)" finds its content already at the local "f (1)", where the version
    // before of "f" was saved. From now on two tasks point to one local file.
    ASSERT_TRUE(comes("f (1)", "same"));
    // Usually a new version replaces the old copy of the same file. Here that copy also belongs to
    // the service's "f (1)", so "last" goes to "f (2)".
    ASSERT_TRUE(comes("f", "last"));
    EXPECT_EQ(local("a/f"), "mine");
    EXPECT_EQ(local("a/f (1)"), "same");
    EXPECT_EQ(local("a/f (2)"), "last");
}

// The file "late" is so large that the folder isn't finished during the test. So each request continues the same
// download, and makes no new folder.
TEST_P(LocalCopies, AFolderThatComesEachDayReplacesNothingOfTheUserAndRenewsWhatIsOurs) {
    drive.put("a/late", QByteArray(8 << 20, 'x'));
    service.slow(1 << 16);
    // The names and contents must match exactly, so a surplus numbered file fails as well as a
    // missing one.
    const auto comes = [&](const QMap<QString, QByteArray>& wanted) -> testing::AssertionResult {
        ask("a");
        QMap<QString, QByteArray> found;
        const auto isThere = [&] {
            found.clear();
            // The partial file of "late" is there the whole time and is left out.
            for (const QString& name : QDir(path("down/a")).entryList(QDir::Files))
                if (!name.endsWith(".CloudDownload")) found[name] = local("a/" + name);
            return found == wanted;
        };
        if (eventually(isThere)) return testing::AssertionSuccess();
        return testing::AssertionFailure() << found.keys().join(", ").toStdString();
    };
    for (const char* name : {"a/ours", "a/edited"}) drive.put(name, "first");
    ASSERT_TRUE(comes({{"ours", "first"}, {"edited", "first"}}));
    // "edited" was downloaded and then changed by the user, while "saved" has been the user's from
    // the start. The service gets a file of that name only later.
    for (const char* name : {"down/a/edited", "down/a/saved"}) put(name, "mine");
    for (const QByteArray day : {"second", "third", "fourth"}) {
        logInAgain();
        for (const char* name : {"a/ours", "a/edited", "a/saved"}) drive.put(name, day);
        // A backup makes hard links, and on the last day restores the files. Neither may count as an edit.
        for (const char* name : {"ours", "edited (1)", "saved (1)"}) {
            // On the second day "edited (1)" and "saved (1)" don't exist yet, so link() fails for
            // them. Its result is ignored for that reason.
            const QByteArray local = QFile::encodeName(path("down/a/") + name),
                             backup = QFile::encodeName(path(name) + day);
            // On the last day, "cp -p" keeps the time of the last change, but the renamed copy is
            // another file on the disk. So it must still be recognized as the library's own.
            if (day != "fourth")
                ::link(local, backup);
            else
                ASSERT_TRUE(QProcess::execute("cp", {"-p", local, backup}) == 0 && ::rename(backup, local) == 0);
        }
        // The numbered files are renewed in place. An "edited (2)" on the third day would mean
        // that the library had taken its own copy for the user's.
        ASSERT_TRUE(
            comes({{"ours", day}, {"edited", "mine"}, {"edited (1)", day}, {"saved", "mine"}, {"saved (1)", day}}));
    }
}

// A stopped download still has the partial file locked. The new one must wait, instead of failing after a few tries.
TEST_P(LocalCopies, AFileThatIsRequestedAgainWaitsForTheStoppedOne) {
    const QByteArray content(3 << 20, 'x');
    drive.put("film", content);
    CloudFile file;
    file.setsid(drive.id("film"));
    DownloadSource source;
    source.size = content.size();
    // This object plays the stopped download. It uses the partial file that the request below will
    // need, and it holds the file until it is destroyed.
    auto stopped =
        std::make_unique<DownloadInProgress>(partialDownloadPath(path("down"), file), file.getsid(), "stopped", source);
    qint64 offset = 0;
    ASSERT_EQ(stopped->prepareStream(0, offset), 0);
    NetClient::setPausePercent(10);  // tries without pauses would be over too soon for this test
    const LoggedLines log(level::warning);
    ask("film");
    // More than ten such warnings show that the new download goes on trying and doesn't count each
    // locked try as a failure.
    ASSERT_TRUE(eventually([&] { return log.with("another download fills the partial file").size() > 10; }));
    // Destroying the object releases the partial file, and the waiting download can go on by
    // itself.
    stopped.reset();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(local("film"), content);
}

// The folder may be on a USB stick that was pulled out. Nobody would look for the files in a new folder of this name.
TEST_P(LocalCopies, TheChosenFolderIsNeverMadeAgain) {
    drive.put("a/b/f.txt", "text");
    drive.put("f.txt", "text");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    // Both kinds are needed: a single file goes right into the chosen folder, while a folder has
    // to make subfolders and could make the chosen one along with them.
    ask("f.txt");
    ask("a");
    if (GetParam() == OfClassicTree) {
        EXPECT_EQ(classic().pauseAll(2), 0);
    } else {
        disk().pauseAll(2);
    }
    // Wait for workers that may still make a folder in "down".
    EXPECT_TRUE(book().awaitRuns(Direction::Down, std::chrono::seconds(30)));
    ASSERT_TRUE(QDir().rename(path("down"), path("elsewhere")));
    service.clearFaults();
    logInAgain();
    const auto start = [&] { GetParam() == OfClassicTree ? classic().startAll(2) : disk().startAll(2); };
    start();
    // Without the folder, the files must fail with an error and not wait silently.
    EXPECT_TRUE(eventually([&] { return hasFailed(); }));
    EXPECT_FALSE(QFile::exists(path("down")));
    ASSERT_TRUE(QDir().rename(path("elsewhere"), path("down")));
    // The start is repeated at each look, because the tasks ended with an error and don't go on by
    // themselves. The comma makes the look's result that of isIdle().
    EXPECT_TRUE(eventually([&] { return start(), isIdle(); }));
    EXPECT_EQ(local("f.txt"), "text");
    EXPECT_EQ(local("a/b/f.txt"), "text");
}

TEST_P(LocalCopies, TwoPagesThatAskAtTheSameMomentGetOneFile) {
    constexpr int Files = 10;
    const auto name = [](int number) { return QString("%1.txt").arg(number); };
    for (int i = 0; i < Files; i++) drive.put(name(i), "text " + QByteArray::number(i));
    service.slow(1, {"/download", {}, 1, Requests::Always});
    for (int i = 0; i < Files; i++) {
        std::atomic<int> ready{0};
        const auto askTogether = [&] {
            // Each thread reports that it is ready and then spins until both are, so the two
            // requests arrive as close together as possible.
            for (++ready; ready < 2;) std::this_thread::yield();
            ask(name(i));
        };
        std::thread other(askTogether);
        askTogether();
        other.join();
    }
    // Twenty requests for ten files may leave only ten tasks. The slowed service keeps the first
    // one from finishing before the second arrives.
    EXPECT_EQ(book().all().size(), Files);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")).size(), size_t(Files));
}

// The file changes at the service and is requested again while its first download is ending. The new content must still
// arrive.
TEST_P(LocalCopies, ASecondRequestAtTheLastMomentBringsTheNewestContent) {
    for (int round = 0; round < 20; round++) {
        // Three digits in each round, so "old 100" and "new 100" have the same length. The size
        // can't tell the library that the content has changed.
        const QByteArray number = QByteArray::number(round + 100);
        drive.put("f.txt", "old " + number);
        ask("f.txt");
        QThread::msleep(ulong(round));  // each round meets another step of the first download
        drive.put("f.txt", "new " + number);
        ask("f.txt");
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        EXPECT_EQ(local("f.txt"), "new " + number);
    }
    EXPECT_EQ(localTree(path("down")).size(), 1u);
}

TEST_P(LocalCopies, WithoutAListAnEditedFileGetsOneNeighbourNotMore) {
    drive.put("f.txt", "of the service");
    open("f.txt");
    put("down/f.txt", "mine");
    // Each round removes the entries of the list before the file is opened again. The library must
    // then recognize both the edited file and its own copy beside it without them.
    for (int times = 0; times < 3; times++) {
        if (GetParam() == OfClassicTree)
            CloudCache::instance()->delFinishList(CloudCache::instance()->finishList(account));
        else
            book().remove(lsidsOf(book().all()));
        open("f.txt");
    }
    EXPECT_EQ(local("f.txt"), "mine");
    // The copy from the first round is used again in the later ones. Otherwise there would be four
    // files.
    EXPECT_EQ(localTree(path("down")).size(), 2u);
}

TEST_P(LocalCopies, ADocumentWaitsForNoFolderAndWhatIsOpenedForNobody) {
    constexpr int Files = 300;
    const QByteArray content(20'000, 'x');
    QVector<CloudH5DownloadRequest> single;
    drive.put("document", "text");
    for (int i = 0; i < Files; i++) {
        drive.put(QString("a/%1").arg(i), content);
        drive.put(QString("b%1").arg(i), content + QByteArray::number(i));
        single << request(QString("b%1").arg(i));
    }
    service.slow(content.size() / 2, {"/download", {}, 1, Requests::Always});
    // Counts what lies in the folder, including "a/" itself and partial files. So it is rather too
    // high than too low, and the limits below stay strict.
    const auto arrived = [&] { return int(localTree(path("down")).size()); };
    ask("a");
    ask("document");
    EXPECT_TRUE(eventually([&] { return local("document") == "text"; }));
    // The folder was requested first and has 300 files. With fewer than 150 entries, the document
    // can't have waited for its end.
    EXPECT_LT(arrived(), Files / 2);

    // These fill the queue with 300 single files. The one that is opened next is the last of them.
    ask(single);
    CloudH5DownloadRequest asked = single.last();  // this file is waiting already
    asked.openMode = 1;
    if (GetParam() == OfClassicTree)
        classic().openFile(account, asked);  // returns an error code, as the file is on its way
    else
        EXPECT_EQ(disk().openFile(user(), asked, GetParam() == OfMountedDrive), 0);
    // Either event will do: it only matters that the host is told about the file before the queue
    // has been worked off.
    EXPECT_TRUE(eventually([&] {
        const auto events = told();
        return std::any_of(events.begin(), events.end(), [](const Told& each) {
            return each.event == EventOpenFile || each.event == EventOpenFileSecondWay;
        });
    }));
    EXPECT_LT(arrived(), Files / 2);
}

// The derived suite runs only its own tests, for the two drives that have tasks for folders. Those
// of LocalCopies run once for each of the three drives.
INSTANTIATE_TEST_SUITE_P(EachWay, FoldersOnTheirWay, testing::Values(OfDisk, OfMountedDrive));
INSTANTIATE_TEST_SUITE_P(EachWay, LocalCopies, testing::Values(OfDisk, OfMountedDrive, OfClassicTree));
