// How a scan handles the contents of a folder that goes up, for a drive of any kind.
#include <sys/time.h>
#include <unistd.h>

#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"
#include "cloud/src/facade/requests/folderscan.h"
#include "cloud/src/facade/requests/uploadadmission.h"
#include "damageddisk.h"
#include "disk/clouddiskpdsmanager.h"
#include "tests/facade/facadetest.h"

namespace {

// Keeps tasks without a database and without transfers: every row operation succeeds at once and
// queue does nothing. Therefore a task's status changes only through what a test or the scan does.
class OtherDrive : public TaskStore {
public:
    OtherDrive() : TaskStore(TaskBook::Shape::Files) {}
    // The flush has to happen here, because once this destructor has ended, the overrides below no
    // longer exist for a row that is still to be written.
    ~OtherDrive() override { EXPECT_TRUE(rows().flush()); }

private:
    int addRow(const CloudFileBasePtr&) override { return ++m_last; }
    bool storeRow(const CloudFileBase&, const QVector<int>&) override { return true; }
    bool removeRow(const QString&) override { return true; }
    bool removeRow(int) override { return true; }
    void queue(const TaskQueues::Ready&) override {}
    int m_last = 0;
};

// Calls the scan directly, in steps that a test controls. choose makes the task of the folder,
// scan looks through it once, and exchange and making let a test step in while the scan is under
// way.
class UploadScan : public FacadeTest {
protected:
    // Resets the switch even if an ASSERT has left the test early, so that the next test finds a
    // sound disk.
    ~UploadScan() override { isDiskDamaged = false; }

    void choose(const QString& folder) {
        root = newUpload(QFileInfo(path(folder)), tasks.accountId());
        root->setlsid("top");
        tasks.book().add(root);
    }
    // Returns the code of one pass, with the names of the tasks it made in found. Names of earlier
    // passes are dropped first. task::Failed also stands for a pass that couldn't begin.
    qint64 scan(bool isAsked = true) {
        found->clear();
        const TaskScanPtr scan = tasks.book().beginScan("top", isAsked);
        if (!scan) return task::Failed;
        const auto hear = [this](const TaskBook::Tasks& made) {
            for (const auto& task : made) {
                found->insert(task->getname());
                // The run is kept in making, so the folder counts as being made until the test
                // ends the run.
                if (task->getname() == "torn") making = TaskRun::take(tasks, task->getlsid());
                if (task->getname() == "below" && exchange) exchange(task);
            }
        };
        const qint64 code =
            scanUpload({tasks, *CloudDiskPDSManager::instance(), Links::Followed, true, hear}, root, scan);
        tasks.book().endScan(scan, code);
        return code;
    }
    // Null if no task or more than one has this name, so a double shows up as well.
    CloudFileBasePtr named(const QString& name) {
        const auto all = filtered(tasks.book().all(), [&](const auto& task) { return task->getname() == name; });
        return all.size() == 1 ? all.first() : nullptr;
    }

    OtherDrive tasks;
    CloudFileBasePtr root;
    Guarded<QSet<QString>> found;
    std::function<void(const CloudFileBasePtr&)> exchange;  // called when the scan finds the folder "below"
    TaskRunPtr making;  // run of the folder "torn", which is made at the service during the scan
};

}  // namespace

TEST_F(UploadScan, FollowsLinksWhereItsDriveDoes) {
    put("a/own", "1");
    put("other/linked file", "2");
    // The two links form a circle: a/link leads to other, and other/back leads to a again. The
    // scan must end nevertheless, and "back" gets no task.
    ASSERT_TRUE(QFile::link(path("other"), path("a/link")) && QFile::link(path("a"), path("other/back")));
    choose("a");
    EXPECT_EQ(scan(), task::Ok);
    EXPECT_EQ(found.get(), (QSet<QString>{"own", "link", "linked file"}));
    EXPECT_EQ(named("linked file")->getplsid(), named("link")->getlsid());
    put("a/new", "3");
    EXPECT_EQ(scan(), task::Ok);
    // What already has a task isn't reported again.
    EXPECT_EQ(found.get(), QSet<QString>{"new"});
}

TEST_F(UploadScan, LeavesOutWhatCantBeReadAndTakesItTheNextTime) {
    for (const char* name : {"good", "damaged", "damaged and stopped", "damaged since", "torn/file"})
        put(QString("a/") + name, name);
    choose("a");
    isDiskDamaged = true;
    EXPECT_EQ(scan(), task::Ok);
    // The file in "torn" isn't among the five, as that folder can't be read.
    EXPECT_EQ(found->size(), 5);
    EXPECT_EQ(named("good")->error, task::Ok);
    ASSERT_TRUE(making);
    // Making the folder at the service succeeds, but this mustn't wipe out the error that the scan
    // has noted.
    making->end(task::Ok);
    for (const char* name : {"damaged", "torn"}) {
        EXPECT_EQ(named(name)->error, result::FileUnreadable) << name;
        EXPECT_EQ(named(name)->status, STATUS_UP_PAUSE) << name;
    }
    EXPECT_EQ(named("torn")->scanFinished, SCAN_INCOMPLETE);

    tasks.book().stop({named("damaged and stopped")->getlsid()});
    tasks.book().setStatus({named("damaged since")->getlsid()}, STATUS_UP_FINISH);
    // The disk is still damaged, but the scan mustn't turn a stopped or finished task into a
    // failed one.
    scan();
    EXPECT_EQ(named("damaged and stopped")->status, STATUS_UP_STOP);
    EXPECT_EQ(named("damaged since")->status, STATUS_UP_FINISH);

    isDiskDamaged = false;
    tasks.book().start({named("damaged")->getlsid(), named("torn")->getlsid()});
    EXPECT_EQ(scan(false), task::Ok) << "nobody has asked for it";
    EXPECT_EQ(found.get(), QSet<QString>{"file"});
    for (const char* name : {"damaged", "torn", "file"}) {
        EXPECT_EQ(named(name)->error, task::Ok) << name;
        EXPECT_EQ(named(name)->status, STATUS_UP_WAIT) << name;
    }
    EXPECT_EQ(named("torn")->scanFinished, SCAN_COMPLETE);
}

TEST_F(UploadScan, DoesntTakeAnotherFolderForItsOwn) {
    put("a/own", "1");
    choose("a");
    if (!same::isFolderKnown(*root)) GTEST_SKIP() << "this disk doesn't tell when a folder was made";
    // The put below makes a new folder at the old path, which the scan has to recognise as another
    // one.
    ASSERT_TRUE(QDir().rename(path("a"), path("b")));
    put("a/strange", "2");
    EXPECT_EQ(scan(), task::LocalFileMissing);
    EXPECT_TRUE(found->isEmpty());
}

TEST_F(UploadScan, TakesNothingFromAnotherMemoryCard) {
    put("a/below/own", "1");
    choose("a");
    exchange = [this](const CloudFileBasePtr& below) {
        for (const auto& folder : {root, below})
            folder->setlocalStamp("card:7F36-734E");  // this path is on no such card
        put("a/strange", "2");
        const timeval old[2] = {};  // the other card's folder has another date
        EXPECT_EQ(utimes(qPrintable(path("a")), old), 0);
    };
    EXPECT_EQ(scan(), task::LocalFileMissing);
    // "own" and "strange" are missing: nothing more is taken once the card has changed.
    EXPECT_EQ(found.get(), QSet<QString>{"below"});
    ASSERT_TRUE(named("below"));
    EXPECT_EQ(named("below")->error, task::LocalFileMissing);
}

// A loose memory card vanishes for a moment.
TEST_F(UploadScan, FailsIfItsFolderVanishesAndFindsTheRestTheNextTime) {
    put("a/below/file", "1");
    ASSERT_TRUE(QFile::link(path("a"), path("link")));
    for (const char* folder : {"a", "link"}) {
        SCOPED_TRACE(folder);
        // The second round needs an empty book, as named gives null for a double name.
        if (root) tasks.removeAll({"top", named("below")->getlsid(), named("file")->getlsid()});
        choose(folder);
        exchange = [this](const CloudFileBasePtr&) { EXPECT_TRUE(QDir().rename(path("a"), path("b"))); };
        EXPECT_EQ(scan(), task::LocalFileMissing);
        EXPECT_EQ(found.get(), QSet<QString>{"below"});
        exchange = {};
        ASSERT_TRUE(QDir().rename(path("b"), path("a")));
        tasks.book().start({"top"});
        EXPECT_EQ(scan(), task::Ok);
        EXPECT_EQ(found.get(), QSet<QString>{"file"});
    }
}

// A folder below the uploaded one vanishes when some of its files have tasks. If a memory card was mounted there, it
// may come back.
TEST_F(UploadScan, FindsTheNextTimeWhatWasOnALostCardBelow) {
    constexpr int Files = 500;  // more than get their tasks at once
    put("a/card/below", "1");   // sorted first
    for (int i = 1; i < Files; ++i) put(QString("a/card/f%1").arg(i), "1");
    for (const bool isCard : {false, true}) {
        SCOPED_TRACE(isCard);
        if (root) tasks.removeAll(lsidsOf(tasks.book().all()));
        choose("a");
        if (!same::isFolderKnown(*root)) GTEST_SKIP() << "this disk doesn't tell when a folder was made";
        exchange = [&](const CloudFileBasePtr&) {
            // The stamp makes the vanished folder one from a card, which is an error because it
            // may return. Without it the folder counts as deleted, which is none.
            if (isCard) named("card")->setlocalStamp("card:7F36-734E");
            EXPECT_TRUE(QDir().rename(path("a/card"), path("b")));
        };
        EXPECT_EQ(scan(), task::Ok);
        EXPECT_EQ(named("card")->error, isCard ? task::LocalFileMissing : task::Ok);
        ASSERT_TRUE(QDir().rename(path("b"), path("a/card")));
    }
    const int early = found->size();
    // Replaces the invented stamp with that of the real folder, or the scan would still take the
    // card for lost.
    same::noteFolder(*named("card"));
    tasks.book().start({"top"});
    EXPECT_EQ(scan(false), task::Ok) << "nobody has asked for it";
    // The two scans together must name 500 files and the folder "card", 501 in all, with nothing
    // reported in both.
    EXPECT_EQ(early + found->size(), Files + 1) << "the files and their folder";
}

// Build tools delete a folder and make it again.
TEST_F(UploadScan, TakesTheNewFilesOfAFolderThatWasMadeAgainMeanwhile) {
    put("a/below/old", "1");
    choose("a");
    exchange = [this](const CloudFileBasePtr&) {
        if (QDir().rename(path("a/below"), path("b"))) put("a/below/new", "2");  // only the first time
    };
    EXPECT_EQ(scan(), task::Ok);
    EXPECT_EQ(found.get(), (QSet<QString>{"below", "new"}));
    for (const auto& task : tasks.book().all()) EXPECT_EQ(task->error, task::Ok) << task->getname().toStdString();
}

TEST_F(UploadScan, DoesntFollowALinkOfAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give links away";
    put("private/secret", "1");
    put("a/open", "2");
    ASSERT_TRUE(QFile::link(path("private"), path("a/link")));
    // lchown changes the link and not its target, and the group -1 leaves the group as it is.
    ASSERT_EQ(lchown(qPrintable(path("a/link")), 12345, gid_t(-1)), 0);
    choose("a");
    EXPECT_EQ(scan(), task::Ok);
    EXPECT_EQ(found.get(), (QSet<QString>{"open", "link"}));
    EXPECT_EQ(named("link")->error, result::NoPermission);
}

TEST_F(UploadScan, NamesALongPathAsTheReasonAndNotMissingPermissions) {
    // 1000 times 7 characters make a path far beyond the 4096 bytes that Linux allows.
    EXPECT_EQ(upload::whyUnreadable(path("a") + QString("/folder").repeated(1000)), upload::PathTooLong);
}
