/*
 * Checks what the pages for the mounted drive can ask of its manager: moving files to the bin and
 * back, deleting, fetching addresses and versions, and uploading captured videos. Each test puts
 * files into the simulated service, calls the manager directly and then looks at the service's
 * files or at the requests it has seen. Requests name their account and file id themselves, and
 * much here is about the manager keeping to these and not to the current login or a page's old
 * session.
 */
#include "mounttest.h"

namespace {

class MountPages : public MountTest {
protected:
    // Builds the request that a page would send for one file. The id is looked up now, so the file
    // must be in the drive at this moment; the request stays usable after the file has gone to the
    // bin.
    batchTrashData about(const QString& path, const QString& account = Cloud::Account) {
        return {account, QString(R"({"fileIds":["%1"]})").arg(service.mounted().id(path)), {}, {}, 0};
    }
    // Checks that this task of the service has ended, and returns its result.
    int resultOf(const QString& taskId) {
        InAsyncTaskPDSParam request;
        OutAsyncTaskPDSParam answer;
        request.taskId = taskId;
        EXPECT_EQ(disk().h5MountFileGetTask(request, answer), 0);
        // The task must have ended at the first question, since nothing here asks again.
        EXPECT_EQ(answer.taskState, OutAsyncTaskPDSParam::Ended);
        return answer.taskResult;
    }
};

TEST_F(MountPages, FilesGoToTheBinAndComeBack) {
    constexpr int Succeeded = 1;
    service.mounted().put("a", "text");
    const batchTrashData file = about("a");
    QString task;
    ASSERT_EQ(disk().h5MountBatchTrash(file, task), 0);
    EXPECT_EQ(resultOf(task), Succeeded);
    EXPECT_FALSE(service.mounted().has("a"));
    // The same request serves for the restore, because the file keeps its id in the bin.
    ASSERT_EQ(disk().h5MountBatchRestore(file, task), 0);
    EXPECT_EQ(resultOf(task), Succeeded);
    EXPECT_TRUE(service.mounted().has("a"));
    // These functions of the personal disk must refuse: they would change that disk, or delete for good.
    for (const auto form : {&CloudMountPDSManager::h5DeleteContentsAsync, &CloudMountPDSManager::h5BatchDelete,
                            &CloudMountPDSManager::h5RecyclebinClear, &CloudMountPDSManager::h5RestoreContentsAsync})
        EXPECT_EQ((disk().*form)(file, task), 1);
    // A refusal has to be more than an error code, so the file must also still be there after all
    // four calls.
    EXPECT_TRUE(service.mounted().has("a"));
}

// Another account has logged in since the page was opened. The page's request must still go to the account that it
// names.
TEST_F(MountPages, ALatePageMeansItsOwnAccount) {
    const QString other = "13900005678";
    service.addAccount(other, Cloud::Password);
    service.mounted(other).put("a", "text");
    // Both drives have a file at the same path. If the request went to the wrong account, the
    // checks at the end would show it.
    service.mounted().put("a", "text");
    const batchTrashData file = about("a");
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = Cloud::Password;
    ASSERT_TRUE(AccountInterface::loginAccount(other, result, record, "MountPages", true));
    // Without this the test would prove nothing, as the request's account could still be the
    // current one.
    ASSERT_EQ(AccountManager::instance()->getCurrentAccount(), other);
    QString task;
    EXPECT_EQ(disk().h5MountBatchDelete(file, task), 0);
    EXPECT_FALSE(service.mounted().has("a"));
    EXPECT_TRUE(service.mounted(other).has("a"));
    // Logs the second account out, so that it doesn't stay logged in after this test.
    AccountManager::instance()->deleteLoginAccount(other, true);
}

TEST_F(MountPages, AFilesAddressLeadsToIt) {
    service.mounted().put("a", "text");
    CloudH5DownloadRequest request;
    request.account = Cloud::Account;
    // The page's text has a word before the JSON, and the manager has to find the id behind it.
    request.requestText = R"(open {"id":")" + service.mounted().id("a") + R"("})";
    QString url;
    EXPECT_EQ(disk().h5GetDownloadUrl(request, url), 0);
    EXPECT_FALSE(url.isEmpty());
    request.account = "13900000000";
    // The address from the first call is removed, so the last check shows that the failed call has
    // written none.
    url.clear();
    EXPECT_NE(disk().h5GetDownloadUrl(request, url), 0);
    EXPECT_TRUE(url.isEmpty());
}

// A page that has just shown the safe box still sends its session, which must be ignored for the mounted drive.
TEST_F(MountPages, AFilesVersionsAndPreviewsArentLookedForInTheSafeBox) {
    service.mounted().put("a", "text");
    CloudContentReqBase file;
    H5VideoDataParam video;
    file.account = video.userId = Cloud::Account;
    file.contentID = video.fileId = service.mounted().id("a");
    // This is a real session of the safe box, so the manager has something valid that it must
    // leave out.
    file.sessionId = video.sessionId = service.openSafeBox();
    QString text;
    // The results of these three calls don't matter here. Only the requests that reach the service
    // are examined.
    disk().h5GetFileVerInfo(file, text);
    disk().h5GetVideoData(video, text);
    disk().h5MgtFileVer(file);
    for (const char* path : {"/revision/listRevision", "/videoPreview/getPreviewInfo", "/revision/restoreRevision"}) {
        const auto seen = service.seen(path);
        ASSERT_EQ(seen.size(), 1) << path;
        EXPECT_FALSE(seen.first().headers.contains("x-yun-sbox-session-id")) << path;
        // A header that is absent reads as an empty text and passes as well. Only the value "101"
        // is ruled out.
        EXPECT_NE(seen.first().headers["x-yun-module-type"], "101") << path;
    }
}

TEST_F(MountPages, CapturedVideosHaveAFolderThatIsWatched) {
    QString folder, name;
    ASSERT_EQ(disk().createVideoCapDir(Cloud::Account, folder), 0);
    // The flag is cleared first, so that what is read below comes from the uploads of this test.
    disk().resetVideoCapUpload();
    const auto other = addUpload(put("a.mp4", "video")), captured = addUpload(put("b.mp4", "video"));
    // Only this upload is directed to the folder for captured videos. The other differs just in
    // that, and it goes first because the flag would already be set after this one.
    captured->setpsid(folder);
    EXPECT_EQ(disk().uploadEx(other->id), 0);
    EXPECT_FALSE(disk().getVideoCapUpload());
    EXPECT_EQ(disk().uploadEx(captured->id), 0);
    EXPECT_TRUE(disk().getVideoCapUpload());
    EXPECT_EQ(disk().getContentHashAlgorithm(Cloud::Account, {}, name), 0);
    EXPECT_EQ(name, "SHA1");
}

}  // namespace
