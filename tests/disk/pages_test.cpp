// What the host's pages request from the disk: which client sends it, and what the page is told.
#include "disktest.h"

namespace {

class PagesTest : public DiskTest {};

TEST_F(PagesTest, OnlySomeRequestsGoIntoTheSafeBox) {
    const QString box = service.openSafeBox();
    const auto fill = [&](auto request) {
        request.businessType = SafeBoxSpace;
        request.sessionId = box;
        return request;
    };
    batchTrashData batch = fill(batchTrashData());
    CloudContentReqBase file = fill(CloudContentReqBase());
    CloudH5DownloadRequest download = fill(CloudH5DownloadRequest());
    H5MoveContentsParam move = fill(H5MoveContentsParam());
    InAsyncTaskPDSParam query = fill(InAsyncTaskPDSParam());
    H5VideoDataParam video;
    batch.account = file.account = download.account = move.account = query.userId = video.userId = Cloud::Account;
    batch.body = R"({"fileIds":["a"]})";
    download.requestText = R"({"id":"a"})";
    video.sessionId = box;
    QString text;
    OutAsyncTaskPDSParam task;

    const struct {
        std::function<qint64()> ask;
        const char* path;
        bool inSafeBox;
    } cases[] = {
        {[&] { return disk().h5DeleteContentsAsync(batch, text); }, "/recyclebin/batchTrash", true},
        {[&] { return disk().h5RestoreContentsAsync(batch, text); }, "/recyclebin/batchRestore", false},
        {[&] { return disk().h5BatchDelete(batch, text); }, "/file/batchDelete", false},
        {[&] { return disk().h5RecyclebinClear(batch, text); }, "/recyclebin/clear", false},
        {[&] { return disk().h5MoveContentsAsync(move, text); }, "/file/batchMove", true},
        {[&] { return disk().h5GetFileVerInfo(file, text); }, "/revision/listRevision", true},
        {[&] { return disk().h5MgtFileVer(file); }, "/revision/restoreRevision", true},
        {[&] { return disk().h5GetVideoData(video, text); }, "/videoPreview/getPreviewInfo", true},
        {[&] { return disk().h5GetDownloadUrl(download, text); }, "/file/getDownloadUrl", true},
        {[&] { return disk().h5QueryTaskAsync(query, task); }, "/task/get", true},
    };
    for (const auto& test : cases) {
        test.ask();
        const auto seen = service.seen(test.path);
        ASSERT_FALSE(seen.isEmpty()) << test.path;
        EXPECT_EQ(seen.last().headers["x-yun-sbox-session-id"], test.inSafeBox ? box.toUtf8() : "") << test.path;
    }
}

TEST_F(PagesTest, ACopyThatWasRefusedHasNoTask) {
    service.put("a.txt", "text");
    H5TransferContentsPDSParam toFamily;
    toFamily.userId = Cloud::Account;
    toFamily.srcBusinessType = PersonalPds;
    toFamily.dstBusinessType = FamilyPds;
    toFamily.toParentFileId = (service.family("Home"), service.familyId("Home"));
    toFamily.fileIds = QStringList{service.drive().id("a.txt")};

    QString taskId = "as before";
    service.refuse("1234", {"/file/batchCopy", {}, 1, Requests::Always});
    EXPECT_EQ(disk().h5TransferContentsAsync(toFamily, taskId), 1234);
    EXPECT_EQ(taskId, "as before");
    service.clearFaults();

    EXPECT_EQ(disk().h5TransferContentsAsync(toFamily, taskId), 0);
    EXPECT_EQ(service.family("Home").read("a.txt"), "text");
    OutAsyncTaskPDSParam task;
    EXPECT_EQ(disk().h5QueryTaskAsync({PersonalPds, Cloud::Account, taskId, {}}, task), 0);
    EXPECT_EQ(task.taskResult, OutAsyncTaskPDSParam::Succeeded);
}

TEST_F(PagesTest, FactsOfTheAccount) {
    service.changeAccount(Cloud::Account, [](AccountDetails& account) { account.belongsPlatform = 2; });
    QString domain;
    int cutover = -1, platform = -1, assets = -1;
    EXPECT_EQ(disk().h5GetUserStatus(Cloud::Account, domain, cutover, platform, assets), 0);
    EXPECT_FALSE(domain.isEmpty());
    EXPECT_EQ(platform, 2);
    QVector<RouterAddr> routes(100);
    QString text;
    EXPECT_EQ(disk().h5GetRoutePolicy(Cloud::Account, routes, text), 0);
    EXPECT_TRUE(!routes.isEmpty() && routes.size() < 100);

    service.fail(500, {"/user/", {}, 1, Requests::Always});
    EXPECT_EQ(disk().h5GetUserStatus(Cloud::Account, domain, cutover, platform, assets), 1);
}

TEST_F(PagesTest, WithoutAnAccountNothingIsSent) {
    service.forgetRequests();
    QString text = "as before";
    EXPECT_EQ(disk().passthrough({}, service.http(), "GET /a HTTP/1.1\r\nA: b\r\n\r\n", text, false, false), -1);
    EXPECT_EQ(disk().albumpassthrough({}, service.http(), "GET /a HTTP/1.1\r\nA: b\r\n\r\n", text, false, false), -1);
    EXPECT_EQ(disk().getZavizoWebAuthenticationUrl({}, text), 1);
    EXPECT_EQ(text, "as before");
    EXPECT_EQ(service.requests(), 0);
}

}  // namespace
