#include <fstream>

#include "base/text/errorcodemanagement.h"
#include "facadetest.h"

// Each pause revokes the workers' runs, but no file may be lost or incomplete.
TEST_F(FacadeTest, AFolderThatIsPausedAndStartedAgainAndAgainArrivesWhole) {
    for (int i = 0; i < 400; i++)
        service.put(QString("many/d%1/f%2").arg(i % 7).arg(i), QByteArray(3000, 'a') + QByteArray::number(i));
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    request.sid = service.drive().id("many");
    request.name = "many";
    request.type = CloudH5DownloadRequest::Folder;
    ASSERT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    const auto folder = root.dynamicCast<CloudFolder>();
    ASSERT_TRUE(folder);
    const QVector<QString> key{root->getlsid()};
    for (int click = 0; click < 5; click++) {
        const int before = folder->finishedChildCount;
        eventually([&] { return folder->finishedChildCount > before + 10 || root->status == STATUS_DOWN_FINISH; });
        disk().pause(key, 2, false);
        disk().start(key, 2, false);
    }
    ASSERT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; })) << root->status;
    for (int i = 0; i < 400; i++) {
        const QString name = QString("many/d%1/f%2").arg(i % 7).arg(i);
        ASSERT_EQ(readFile(path("down/" + name)), service.read(name)) << name.toStdString();
    }
    cache().book().check();
}

// One thread transfers three tiny files at the same time. If the user stops one of them, the others still arrive.
TEST_F(FacadeTest, TinyFilesAreTransferredTogetherAndStoppedAlone) {
    constexpr int Count = 12, Together = 3;
    using Clock = std::chrono::steady_clock;
    for (const Direction direction : {Direction::Down, Direction::Up}) {
        const bool isUp = direction == Direction::Up;
        SCOPED_TRACE(isUp ? "up" : "down");
        Turns& line = TaskQueueManager::instance()->line(direction);
        const Turns::Places places = line.places();
        line.setPlaces({1, 0});

        // The service holds the requests until a file is stopped. A request that comes alone is only held for a moment:
        // the first file may have to open the first connection.
        std::atomic<int> held{0};
        std::atomic<bool> isTogether{false}, isStopped{false};
        service.before({isUp ? "/upload/" : "/download", {}, 1, Requests::Always}, [&] {
            if (++held == Together) isTogether = true;
            const auto end = Clock::now() + std::chrono::seconds(1);
            eventually([&] { return isStopped || (!isTogether && Clock::now() > end); });
            --held;
        });
        QVector<QString> paths;
        QVector<CloudH5DownloadRequest> requests;
        for (int i = 0; i < Count; i++) {
            const QString name = QString("%1%2").arg(isUp ? "up" : "down").arg(i);
            if (isUp) {
                paths << put("local/" + name, name.toUtf8());
                continue;
            }
            service.put(name, name.toUtf8());
            CloudH5DownloadRequest request;
            request.pdsListing = 1;
            request.sid = service.drive().id(name);
            request.name = name;
            request.size = name.size();
            request.type = CloudH5DownloadRequest::File;
            requests << request;
        }
        ASSERT_EQ(isUp ? uploadAll(paths) : disk().downloadEx(requests, user(), path("local"), {}), 0);
        EXPECT_TRUE(eventually([&] { return isTogether.load(); }));
        const auto stopped = cache().book().inWork(direction).last();
        disk().stop(QVector<QString>{stopped->getlsid()}, isUp ? 1 : 2, false);
        isStopped = true;
        EXPECT_TRUE(eventually([&] { return !cache().book().hasUnfinished(direction); }));
        service.clearFaults();
        EXPECT_TRUE(eventually([&] { return held == 0; }));  // the stopped request uses the variables above
        EXPECT_LE(service.requests(isUp ? "/upload/" : "/download/"), Count) << "bytes were transferred twice";
        for (int i = 0; i < Count; i++) {
            const QString name = QString("%1%2").arg(isUp ? "up" : "down").arg(i);
            const QByteArray arrived = isUp ? service.read(name) : readFile(path("local/" + name));
            EXPECT_EQ(arrived, name == stopped->getname() ? QByteArray() : name.toUtf8());
        }
        line.setPlaces(places);
    }
}

// A tiny file grows while it is sent together with others. Its upload mustn't keep the others waiting.
TEST_F(FacadeTest, ATinyFileThatBecomesLargeHoldsUpNoOthers) {
    constexpr int Others = 12;
    const auto arrived = [] {
        const auto tasks = cache().book().all();
        return std::count_if(tasks.begin(), tasks.end(),
                             [](const auto& task) { return task->status == STATUS_UP_FINISH; });
    };
    uploadAll({put("before", "x")});  // leaves a connection open, which the tiny files need
    ASSERT_TRUE(eventually([&] { return arrived() == 1; }));
    QVector<QString> paths{put("film", "0")};
    for (int i = 1; i < Others; i++) paths << put(QString::number(i), QByteArray::number(i));
    service.before({"/upload/", "PUT"}, [&] { QFile::resize(path("film"), 6_MiB); });
    std::atomic<bool> isAlone{false};
    service.before({"/file/create"}, [&] { isAlone = eventually([&] { return arrived() == Others; }); });
    uploadAll(paths);
    EXPECT_TRUE(eventually([&] { return !cache().book().hasUnfinished(Direction::Up); }));
    EXPECT_TRUE(isAlone) << "the others have waited";
    EXPECT_EQ(service.read("film").size(), 6_MiB);
}

// The service takes no blank name, and a name that isn't UTF-8 can't be read. If the folder counted as uploaded, nobody
// would notice that these files are missing.
TEST_F(FacadeTest, AFileWithAnImpossibleNameFailsWhereOneSeesIt) {
    put("folder/a.txt", "a");
    put("folder/ ", "blank");
    const std::string latin = path("folder").toStdString() + "/\xff";
    std::ofstream(latin) << "text";
    uploadAll({path("folder")});
    const auto isTold = [] {
        const auto roots = cache().statsRootFolders();
        return roots.size() == 1 && roots.first()->errorChildCount == 2 && roots.first()->status == STATUS_UP_PAUSE;
    };
    EXPECT_TRUE(eventually(isTold));
    EXPECT_EQ(service.read("folder/a.txt"), "a");
    for (const auto& file : cache().book().below(cache().statsRootFolders().first()->getlsid(), false))
        EXPECT_EQ(CloudErrorDescription(file->error, ErrOpUpload, NodeFile),
                  file->error ? "The name isn't valid." : "");
    std::remove(latin.c_str());  // not by QFile: the name isn't UTF-8
}
