/*
 * Runs uploads and downloads on the mounted drive through the disk facade and disturbs them with
 * logouts, pauses, stops, renamed folders, lost answers and ended logins. A test writes local
 * files below "up", sets up the fault, starts the transfer and then polls the task book of the one
 * CloudMountCache instance until the tasks rest or are over. Where a complete result is expected,
 * the drive's tree is compared with the local one at the end. Faults that slow the service are
 * cleared before the tasks are started again.
 */
#include <future>
#include <iostream>
#include <thread>

#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

class Trouble : public FacadeTest {
protected:
    Trouble() : drive(service.mounted()) { disk().h5SetCurrentUserId(user()); }
    static CloudMountCache& tasks() { return *CloudMountCache::instance(); }
    static QVector<CloudFileBasePtr> all(Direction direction) { return tasks().book().roots(direction); }
    // Held tasks count as resting here, while haveAllEnded() accepts only those that are over.
    // Both are true for an empty book.
    static bool rests() {
        for (const auto& t : tasks().book().all()) {
            const auto s = task::state(t->status);
            if (s != task::State::Held && !task::isOver(t->status)) return false;
        }
        return true;
    }
    static bool haveAllEnded() {
        const auto known = tasks().book().all();
        return std::all_of(known.begin(), known.end(), [](const auto& task) { return task::isOver(task->status); });
    }
    static void show(const char* what) {
        std::map<std::string, int> n;
        // Equal tasks share one line with a count. Of sid and psid only 1 or 0 is shown, for set
        // or empty, as the ids themselves would make nearly every line unique.
        for (const auto& t : tasks().book().all())
            n[QString("%1 op%2 type%3 error %4 sid%5 psid%6").arg(t->status).arg(t->operType).arg(t->nodeType).arg(t->error).arg(!t->getsid().isEmpty()).arg(!t->getpsid().isEmpty()).toStdString()]++;
        std::cout << "--- " << what << "\n";
        for (auto& [k, v] : n) std::cout << "   " << v << " x " << k << "\n";
    }
    void diff() {
        const auto there = drive.tree(), here = localTree(path("up"));
        for (auto& [n, c] : there) if (!here.count(n)) ADD_FAILURE() << "only there: " << n;
        for (auto& [n, c] : here) if (!there.count(n)) ADD_FAILURE() << "only here: " << n;
        // The loops above find only names that one side lacks; different contents under the same
        // name are noticed here. Comparing to true keeps gtest from printing both trees.
        EXPECT_EQ(there == here, true);
    }
    int upload(const QVector<QString>& paths) {
        QVector<QString> results;
        return disk().h5MountUploadEx(Root, user(), paths, results, MountedPds, 0, {}, {}, 0, "up", {}, {});
    }
    int download(int type, const QString& name, const QString& to) {
        CloudH5DownloadRequest request;
        request.type = type;
        // The id and size are looked up at the time of the call, so the file or folder must be on
        // the drive by then.
        request.sid = drive.id(name);
        request.name = name;
        request.size = drive.read(name).size();
        request.businessType = MountedPds;
        return disk().mountDownloadEx({request}, user(), path(to), "down");
    }
    void startAllByPerson() {
        disk().startAll(1);
        disk().startAll(2);
    }
    Drive drive;
};


// logout in the middle of a walk; then the same person again
TEST_F(Trouble, LogoutWhileWalking) {
    // 30 and 7 have no common factor, so all 210 pairs of folders occur: files 0 and 210 both land
    // in a/0/0.
    for (int i = 0; i < 400; i++) put(QString("up/a/%1/%2/f%3").arg(i % 30).arg(i % 7).arg(i), QByteArray::number(i));
    for (int round = 0; round < 4; round++) {
        std::thread page([&] { if (round == 0) upload({path("up/a")}); });
        // Only round 0 uploads, and its logout waits for more than 30 roots so that it hits a walk
        // in progress. Later rounds log out right after loadListData().
        EXPECT_TRUE(round > 0 || eventually([] { return all(Direction::Up).size() > 30; }));
        EXPECT_EQ(disk().accountLoginOut(), 0);
        EXPECT_TRUE(tasks().book().all().isEmpty());
        page.join();
        // Checked again after the join, because the upload call may outlast the logout and mustn't
        // leave tasks behind.
        EXPECT_TRUE(tasks().book().all().isEmpty());
        disk().loadListData();
    }
    // The unwalked folders count too, since files in them may not have tasks yet.
    EXPECT_TRUE(eventually([] { return haveAllEnded() && tasks().unwalkedFolders().isEmpty(); }));
    show("again");
    diff();
}

TEST_F(Trouble, StopFilesOfAFolderOneByOneWhileItGoes) {
    for (int i = 0; i < 100; i++) put(QString("up/a/%1/f%2").arg(i % 7).arg(i), QByteArray::number(i));
    service.slow(100);
    EXPECT_EQ(upload({path("up/a")}), 0);
    QSet<QString> stopped;
    for (int id : tasks().uploadList(user(), false, false)) {
        const auto t = tasks().at(id);
        // By id, a third is stopped, a third paused and the rest left alone: 9 is stopped, 10
        // paused, 11 goes on.
        if (t && id % 3 == 0) { stopped.insert(t->getname()); disk().stop(QVector<int>{id}, 1, true); }
        if (t && id % 3 == 1) disk().pause(QVector<int>{id}, 1, true);
    }
    service.clearFaults();
    disk().startAll(1);
    EXPECT_TRUE(eventually([] { return haveAllEnded(); }));
    show("stopped some");
    int there = 0; for (auto& [n, c] : drive.tree()) there += n.find("/f") != std::string::npos;
    std::cout << stopped.size() << " stopped, " << there << " there\n";
    // Only a lower bound, as a file may have arrived before its stop: with 33 stopped, at least 67
    // must be there.
    EXPECT_GE(there, 100 - stopped.size());
}

TEST_F(Trouble, PauseThenMoveTheFolderHere) {
    for (int i = 0; i < 60; i++) put(QString("up/a/%1/f%2").arg(i % 7).arg(i), QByteArray::number(i));
    service.slow(100);
    EXPECT_EQ(upload({path("up/a")}), 0);
    disk().pauseAll(1);
    service.clearFaults();
    // The folder is renamed only when no task is running any more.
    EXPECT_TRUE(eventually([] { return rests(); }));
    QDir().rename(path("up/a"), path("up/b"));
    disk().startAll(1);
    EXPECT_TRUE(eventually([] { return rests(); }));
    show("moved");
    // The old name must be back before diff(), which compares paths as well.
    QDir().rename(path("up/b"), path("up/a"));
    for (int i = 0; i < 3; i++) { disk().startAll(1); std::this_thread::sleep_for(std::chrono::milliseconds(500)); }
    EXPECT_TRUE(eventually([] { return haveAllEnded(); }));
    show("moved back");
    diff();
}

TEST_F(Trouble, ManyLostAnswers) {
    // Every ninth file, 12 in all, has 6 MiB of one repeated byte; the others hold just their
    // number.
    for (int i = 0; i < 100; i++) put(QString("up/a/%1/f%2").arg(i % 7).arg(i), i % 9 ? QByteArray::number(i) : QByteArray(6 << 20, char(i)));
    // The step of 5 makes i alternate between odd and even, so the methods take turns: 1 is a
    // POST, 6 a PUT, 11 a POST.
    for (int i = 1; i < 200; i += 5) service.loseAnswer({"", i % 2 ? "POST" : "PUT", i, 1});
    EXPECT_EQ(upload({path("up/a")}), 0);
    // Each round lets the tasks come to rest before it starts them again. After 20 rounds the
    // check below fails instead of looping forever.
    for (int i = 0; i < 20 && !haveAllEnded(); i++) { eventually([] { return rests(); }); disk().startAll(1); }
    EXPECT_TRUE(haveAllEnded());
    show("lost answers");
    diff();
    for (int i = 1; i < 200; i += 5) service.loseAnswer({"", {}, i, 1});
    download(CloudH5DownloadRequest::Folder, "a", "down");
    for (int i = 0; i < 20 && !haveAllEnded(); i++) { eventually([] { return rests(); }); disk().startAll(2); }
    EXPECT_TRUE(haveAllEnded());
    EXPECT_EQ(localTree(path("down")) == localTree(path("up")), true);
}

TEST_F(Trouble, EndedLogins) {
    for (int i = 0; i < 100; i++) put(QString("up/a/%1/f%2").arg(i % 7).arg(i), QByteArray::number(i));
    service.before({"/file/create", {}, 30, 1}, [&] { service.endLogins(); });
    EXPECT_EQ(upload({path("up/a")}), 0);
    // Tasks may be held or over here; the test asks only that none hangs, not that the files
    // arrive.
    EXPECT_TRUE(eventually([] { return rests(); }));
    show("ended logins");
}
