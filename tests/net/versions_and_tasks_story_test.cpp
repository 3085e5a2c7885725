/*
 * Follows whole stories through two clients, pds() and classic(), that work on the same service:
 * restoring old versions, running tasks, searching page by page and storing a captured video. Each
 * test acts through the clients, then checks their answers or what the service holds. Steps build
 * on one another: a restored version changes the next list of versions, and a finished task
 * supplies the file for the next copy. Every test begins with three versions of folder/a.txt.
 */
#include <QBuffer>
#include <QJsonDocument>

#include "servicetest.h"

namespace {
const QByteArray First = "the first words", Second = "the second, longer words", Third = "the last";

// Uses EXPECT_EQ because the fatal ASSERT_EQ can't be used in a function that returns a value.
QByteArray download(CloudNetPDSBase& client, const QString& url) {
    QBuffer bytes;
    bytes.open(QIODevice::ReadWrite);
    EXPECT_EQ(client.downloadEx(url, 0, bytes, {}, false, {}), 0);
    return bytes.data();
}
}  // namespace

class VersionsAndTasks : public ServiceTest {
protected:
    VersionsAndTasks() {
        // Putting to the same path again keeps the older content as a version, so Third is
        // current, and First and Second lie behind it.
        for (const QByteArray& bytes : {First, Second, Third}) service.put("folder/a.txt", bytes);
    }
    QString id(const QString& path) { return service.drive().id(path); }
};

TEST_F(VersionsAndTasks, AnOldVersionComesBackByteByByte) {
    const QString file = id("folder/a.txt");
    QString answer;
    ASSERT_EQ(pds()->getFileVerInfo(file, {}, answer), 0);
    const QJsonArray revisions =
        QJsonDocument::fromJson(answer.toUtf8()).object()["data"].toObject()["items"].toArray();
    // Only First and Second are listed here, not the current content. The oldest comes last.
    ASSERT_EQ(revisions.size(), 2);
    const QString oldest = revisions.last().toObject()["revisionId"].toString();
    CloudNetDownloadPDSResponse found;
    ASSERT_EQ(pds()->getDownloadFilePDSUrl({PersonalSpace, file, oldest}, found), 0);
    EXPECT_EQ(download(*pds(), found.m_strDownloadUrl), First);
    EXPECT_EQ(pds()->mgtFileVer(file, oldest), 0);
    EXPECT_EQ(service.read("folder/a.txt"), First);
    EXPECT_NE(pds()->mgtFileVer(file, "no revision"), 0) << "a refusal is no success";
    EXPECT_EQ(service.read("folder/a.txt"), First);

    // The classic API lists the same versions. The content that was current before is now one of them.
    QVector<CloudFile> versions;
    ASSERT_EQ(classic()->getFileVerInfo(file, "folder/a.txt", versions), 0);
    // Restoring First has made it version 4, in front of 3, 2 and 1. Unlike the list above, this
    // one includes the current content, so index 1 is Third. The refused call has added nothing.
    ASSERT_EQ(versions.size(), 4);
    EXPECT_EQ(versions[1].getversion(), "3");
    EXPECT_EQ(versions[1].size, Third.size());
    EXPECT_EQ(classic()->mgtFileVer(file, "folder/a.txt", "2"), 0);
    EXPECT_EQ(service.read("folder/a.txt"), Second);
    EXPECT_NE(classic()->mgtFileVer(file, "folder/a.txt", "9"), 0);
}

TEST_F(VersionsAndTasks, ATaskThatTakesAWhileIsFollowedToItsEnd) {
    service.put("b.txt", "b");
    service.drive().makeFolder("target");
    // The first two queries find the task half done, and the third one gets its end.
    service.keepTasksRunning(2);
    opCloudContentReq request;
    request.taskType = 3;
    request.catalogList = QStringList{id("folder")};
    request.contentList = QStringList{id("b.txt"), "nobody has it"};
    request.destPath = id("target");
    QString task;
    ASSERT_EQ(classic()->createAsyncTaks(request, task), 0);
    AsyncTaskInfo info;
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(classic()->queryAsyncTask(task, info, {}), 0);
        EXPECT_EQ(info.progress, 50);
    }
    // The code tells of the missing file, yet `info` is filled in: one folder and two files make
    // 3, of which 1 has failed. The other two still arrive.
    EXPECT_EQ(classic()->queryAsyncTask(task, info, {}), 9599) << "one of them wasn't there";
    EXPECT_EQ(QVector<int>({info.taskType, info.progress, info.contentNum, info.failNum}),
              QVector<int>({3, 100, 3, 1}));
    EXPECT_TRUE(service.drive().has("target/b.txt") && service.drive().has("target/folder/a.txt"));

    H5TransferContentsPDSParam copy;
    copy.userId = Cloud::Account;
    copy.toParentFileId = "/";
    copy.fileIds = QStringList{id("target/b.txt")};
    QString answer;
    ASSERT_EQ(pds()->createAsyncTaks(copy, answer), 0);
    EXPECT_TRUE(answer.contains("taskId"));
    // target/b.txt must still be there, as a copy leaves its source alone.
    EXPECT_TRUE(service.drive().has("b.txt") && service.drive().has("target/b.txt"));
}

TEST_F(VersionsAndTasks, EverySearchFindsTheFilesOfItsKindPageByPage) {
    // The numbers are padded to three digits, so the names sort as the numbers do and 102.jpg
    // comes last. 103 files are just too many for one page of 100.
    for (int i = 0; i < 103; ++i) service.put(QString("pictures/%1.jpg").arg(i, 3, 10, QChar('0')), 1, i);
    service.put("film.mp4", "frames");
    CloudFindContentRequest request;
    request.contentType = CloudFindContentRequest::Pictures;
    // Calls `next` until it sets `finish`. The same list goes into each call and grows from 100 to
    // 103 files. The limit of 5 calls ends the loop if `finish` is never set.
    const auto pages = [&](const std::function<qint64(QVector<CloudFile2>&, bool&)>& next) {
        QVector<CloudFile2> files;
        int count = 0;
        for (bool finish = false; !finish && count < 5; ++count) EXPECT_EQ(next(files, finish), 0);
        EXPECT_EQ(count, 2);
        EXPECT_EQ(files.size(), 103);
        EXPECT_EQ(files.value(102).contentName, "102.jpg");
    };
    const auto client = classic();
    pages([&](auto& files, bool& finish) {
        return client->getIndividualContentByES(request, files, request.sortValues, finish);
    });
    qint64 end = 0;
    // Runs a search that takes a range of numbers. After each call the range moves behind `end`,
    // which the search has just set: 100 leads to 101 to 200. The range must start at 1 again
    // here, because the search before has moved it.
    const auto byNumber = [&](auto search) {
        request.startNumber = 1;
        request.endNumber = 100;
        pages([&](auto& files, bool& finish) {
            const qint64 code = search(files, finish);
            request.startNumber = int(end) + 1;
            request.endNumber = int(end) + 100;
            return code;
        });
    };
    byNumber([&](auto& files, bool& finish) {
        return client->getIndividualContentFromIngested(request, files, end, finish);
    });
    byNumber(
        [&](auto& files, bool& finish) { return client->getIndividualContent(request, files, end, finish, false); });

    IndividualContent category;
    QString answer;
    EXPECT_EQ(pds()->getIndividualContent(category, answer), 0);
    // Only one page is fetched: 099.jpg is the hundredth picture, and the cursor shows that more
    // follow.
    EXPECT_TRUE(answer.contains("099.jpg") && answer.contains("\"nextPageCursor\":\"found-100\""));
    category.contentType = IndividualContent::Video;
    category.parentFileId = "/";
    EXPECT_EQ(pds()->getIndividualContent(category, answer), 0);
    EXPECT_TRUE(answer.contains("film.mp4"));
    H5VideoDataParam video;
    video.fileId = id("film.mp4");
    video.expireSec = 60;
    EXPECT_EQ(pds()->getVideoDataInformation(video, answer), 0);
    EXPECT_TRUE(answer.contains("\"url\"")) << answer.toStdString();
}

TEST_F(VersionsAndTasks, ACapturedVideoGoesToItsFolder) {
    QString folder, again;
    ASSERT_EQ(classic()->createVideoCaptureCatalog(folder), 0);
    // The second call must find the folder of the first instead of making another.
    ASSERT_EQ(classic()->createVideoCaptureCatalog(again), 0);
    EXPECT_EQ(folder, again);
    CloudNetUploadResponse response;
    ASSERT_EQ(classic()->uploadCaptureVideo(folder, put("film.mp4", "frames"), response), 0);
    EXPECT_TRUE(response.isNeedUpload);
    // The path exists but is a folder, which counts as a missing file.
    EXPECT_EQ(classic()->uploadCaptureVideo(folder, dir.path(), response), net::LocalFileMissing);

    // Starts with neither of the two answers, so a call that sets nothing is noticed. The first
    // call reports 0, and the second 1, as the account is registered by then.
    int isExist = -1;
    EXPECT_EQ(classic()->cloudFamilyRegister(isExist), 0);
    EXPECT_EQ(isExist, 0);
    EXPECT_EQ(classic()->cloudFamilyRegister(isExist), 0);
    EXPECT_EQ(isExist, 1);
}
