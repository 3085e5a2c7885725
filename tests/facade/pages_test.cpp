#include <QJsonArray>
#include <QJsonObject>
#include <QThread>

#include "facadetest.h"
#include "mount/cloudmountcache.h"
#include "tests/schedule/fakedisk.h"

class Pages : public FacadeTest {
protected:
    QJsonObject page(int type, const QString& folder = {}, int start = 1, int count = 20) {
        QJsonValue result;
        EXPECT_EQ(disk().h5transferListNew(user(), type, folder, start, count, result, 0, {}, 0), 0);
        return result.toObject();
    }
    static QJsonObject row(const QJsonObject& page, const QString& name) {
        for (const QJsonValue& row : page["records"].toArray())
            if (row.toObject()["name"] == name) return row.toObject();
        return {};
    }
};

TEST_F(Pages, ShowWhatIsUnderWayAndWhatIsDone) {
    service.slow(64 * 1024);
    uploadAll({put("large.bin", QByteArray(3 << 20, 'x')), put("small.txt", "small")});
    ASSERT_TRUE(eventually([&] { return row(page(1), "large.bin")["currentSize"].toInt() > 0; }));
    QJsonObject uploads = page(1);
    EXPECT_TRUE(uploads["enablePauseAll"].toBool());
    EXPECT_FALSE(uploads["speedSum"].toString().isEmpty());
    EXPECT_EQ(row(uploads, "large.bin")["totalSize"].toInt(), 3 << 20);
    EXPECT_TRUE(page(1, {}, 1, -1)["records"].toArray().isEmpty());
    ICloudDisk::m_asyncTransferOpInProgress.ref();  // as if "pause all" were still being carried out
    uploads = page(1);
    ICloudDisk::m_asyncTransferOpInProgress.deref();
    EXPECT_FALSE(uploads["enablePauseAll"].toBool());
    EXPECT_FALSE(uploads["speedSum"].toString().isEmpty());

    disk().pauseAll(1);
    ASSERT_TRUE(eventually([&] {
        uploads = page(1);
        return row(uploads, "large.bin")["status"] == 2 && uploads["enableStartAll"].toBool();
    })) << "the click has ended, too";
    EXPECT_FALSE(uploads["enablePauseAll"].toBool());
    EXPECT_EQ(uploads["speedSum"].toString(), "");

    service.clearFaults();
    disk().startAll(1);
    ASSERT_TRUE(eventually([&] { return page(3)["totalRecord"].toInt() == 2; }));
    EXPECT_EQ(row(page(3), "large.bin")["status"], 4);
    EXPECT_EQ(page(1)["totalRecord"].toInt(), 0);
    EXPECT_EQ(page(3, {}, 0)["startIndex"].toInt(), 1);  // some pages ask from entry 0 on, but the first entry is 1

    QJsonValue counts;
    EXPECT_EQ(disk().onH5GetTransferCountEx(user(), 0, counts, 7, "tag"), 0);
    EXPECT_EQ(counts.toObject()["finish"].toInt(), 2);
    EXPECT_EQ(disk().onH5GetTransferCountEx(-1, 0, counts, 7, "tag"), 1);
}

// The user clicks "pause all" while a request is still asking the service. Tasks that the request adds afterwards must
// be paused, and the page must offer "start all".
TEST_F(Pages, ShowAsPausedWhatARequestWasStillRequestingAtThatClick) {
    service.put("a/f", "text");
    CloudH5DownloadRequest folder;
    folder.sid = service.drive().id("a");
    folder.name = "a";
    folder.type = CloudH5DownloadRequest::Folder;
    folder.pdsListing = 1;
    const QString group = (service.group("Hikers"), service.groupId("Hikers"));
    QVector<QString> paths{put("up/a/f", "text"), put("up/b", "text")}, results;
    paths[0] = path("up/a");
    const std::function<int()> requests[]{
        [&] {
            return disk().h5UploadEx("0", user(), paths, results, GroupSpace, 0, {}, group, 0, "batch", {}, {}, 0, {},
                                     "look", 0, {});
        },
        [&] { return disk().downloadEx({folder}, user(), path("down"), {}); },
    };
    QDir().mkpath(path("down"));
    const char* const questions[]{"publishLocalDynamic", "/file/statsDir"};
    for (const int list : {1, 2}) {
        SCOPED_TRACE(list);
        service.before({questions[list - 1]}, [list] {
            disk().pauseAll(list);
            EXPECT_TRUE(eventually([] { return ICloudDisk::m_asyncTransferOpInProgress == 0; }));
        });
        EXPECT_EQ(requests[list - 1](), 0);
        EXPECT_TRUE(eventually([&] { return page(list)["enableStartAll"].toBool(); }));
        EXPECT_FALSE(page(list)["enablePauseAll"].toBool());
        disk().startAll(list);
        EXPECT_TRUE(eventually([&] { return page(list)["totalRecord"].toInt() == 0; }));
    }
    EXPECT_EQ(service.group("Hikers").tree(), localTree(path("up")));
    EXPECT_EQ(service.tree(), localTree(path("down")));
}

TEST_F(Pages, ShowNoMoreThanTheFirstTenInHandBeforeTheOthers) {
    for (int i = 0; i < 12; i++)
        cache().makeUploadNode({}, put(QString::number(i), "text"), Root, 0, "batch", {}, {}, {}, {}, true, 0, {});
    ASSERT_TRUE(writeRows());
    const QVector<int> all = disk().uploadListNew(user(), -1, true);
    ASSERT_EQ(all.size(), 12);
    for (const int id : all) cache().at(id)->status = id == all[10] ? STATUS_UP_WAIT : STATUS_UP_RUN;
    EXPECT_EQ(disk().uploadListNew(user(), -1, false), all);
    cache().at(all[0])->status = STATUS_UP_WAIT;
    EXPECT_EQ(disk().uploadListNew(user(), -1, false).last(), all[10]);
    for (const int id : all) cache().at(id)->status = STATUS_UP_PAUSE;
}

TEST_F(Pages, ShowWhatBothDrivesHaveFinishedByItsTime) {
    CloudMountCache& mounted = *CloudMountCache::instance();
    for (const int place : {4, 1, 3, 0, 2, 5}) {
        const auto task = QSharedPointer<CloudFile>::create();
        task->setlsid(newTaskLsid());
        task->id = 10 + place;
        task->setname(QString::number(place));
        task->operType = OperUpload;
        task->accountId = user();
        task->status = STATUS_UP_FINISH;
        task->settaskStartTime(QDateTime::fromSecsSinceEpoch(1000 - place));
        place % 3 == 1 ? mounted.addCache(task) : cache().addCache(task);
    }
    QString all;
    for (int start = 1; start < 8; start += 2) {
        const QJsonObject two = page(3, {}, start, 2);
        EXPECT_EQ(two["totalRecord"].toInt(), 6);
        for (const QJsonValue& row : two["records"].toArray()) all += row["name"].toString();
    }
    EXPECT_EQ(all, "012345");
}

TEST_F(Pages, SayThatOnlyPartOfAGivenUpFolderWasUploaded) {
    FakeDisk transfers;
    transfers.answer("bad.txt", 1909011543);
    put("folder/good.txt", "text");
    put("folder/bad.txt", "text");
    uploadAll({path("folder")});
    ASSERT_TRUE(eventually([&] { return row(page(1), "folder")["status"] == 2; }));
    EXPECT_EQ(row(page(3), "folder")["errorStr"], "1 files could not be uploaded.");
    disk().stop(QVector<QString>{row(page(1), "folder")["LSID"].toString()}, 1, false);
    EXPECT_EQ(row(page(3), "folder")["errorStr"], "Only part of the folder was transferred.");
}

TEST_F(Pages, ShowAFolderAsFailedOfWhichOnlyAFolderIsMissing) {
    FakeDisk transfers;
    transfers.answer("closed", task::NoPermission);
    put("folder/good.txt", "text");
    ASSERT_TRUE(QDir().mkpath(path("folder/closed")));
    uploadAll({path("folder")});
    ASSERT_TRUE(eventually([&] { return row(page(1), "folder")["status"] == 2; }));
    EXPECT_EQ(row(page(1), "folder")["errorStr"], "Only part of the folder was transferred.");
}

TEST_F(Pages, AreToldOfCountsAndChangedListings) {
    uploadAll({put("a.txt", "a")});
    ASSERT_TRUE(eventually([&] {
        bool counts = false, listing = false;
        for (const Told& told : told()) {
            counts |= told.event == EventPageMessage && told.text.contains("\"messageType\":1");
            listing |= told.event == EventListingsChanged;
        }
        return counts && listing;
    }));
    EXPECT_EQ(disk().pushTransferListError(502, 3, 4), 0);
    EXPECT_EQ(disk().pushTransferListError(12345, 0, 0), 1);
    EXPECT_EQ(disk().pushH5LoadCurrentPage(12345), 1);
    const auto all = told();  // a copy: the upload's end may still add to the list
    EXPECT_TRUE(std::any_of(all.begin(), all.end(),
                            [](const Told& told) { return told.text.contains("S_UPLOAD_EXCEED_LIMIT"); }));
}

TEST_F(Pages, WriteHowEvenlyAListWentIfAsked) {
    FakeDisk transfers;
    transfers.block();
    SettingsSingleton::instance()->setValue("DEBUGSPEEDSTATISTICS", 1);
    SettingsSingleton::instance()->setValue("UPLOADSLICESIZE", 8 << 20);
    uploadAll({put("a.txt", QByteArray(1 << 20, 'x'))});
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    const auto file = cache().book().all().first().staticCast<CloudFile>();
    file->status2 = STAGE_DATA;
    const LoggedLines log;
    for (int quarter = 1; quarter <= 4; ++quarter) {
        cache().book().setCurrentSize(file->getlsid(), quarter << 18);
        file->speed = quarter << 20;
        page(1);
        QThread::msleep(2);  // time must pass, or there would be no speed to measure
    }
    const QStringList lines = log.with("array size: 4; average speed: ");
    ASSERT_EQ(lines.size(), 1);
    EXPECT_TRUE(lines[0].contains("; mean: 2.5 Config: UPLOAD SLICE SIZE: 8M; UPLOAD SLICE THREAD: 3"))
        << lines[0].toStdString();
    transfers.unblock();
}
