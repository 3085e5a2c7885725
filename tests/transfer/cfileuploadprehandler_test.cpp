/*
 * Checks how the wait for a placeholder's content begins and ends. The fixture plays the host: its
 * hook records each request, begin() starts a wait in another thread, and answer() reports a
 * result under the number taken from the request. A wait can also end by a cancel for its lsid or
 * by clearing all results. The tests find requests by their index in asked, so begin() returns
 * only after its own request has come or the waiting for it was given up.
 */
#include "transfer/cfileuploadprehandler.h"

#include <gtest/gtest.h>

#include <future>

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/records/notify.h"
#include "tests/base/testkit.h"

// An upload waits until the host has fetched the content of a placeholder file.
class PlaceholderUpload : public testing::Test {
protected:
    PlaceholderUpload() {
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            if (event == EventContentNeeded) asked.push_back(*static_cast<NotifyRecord*>(payload));
            // The count is written after the record is stored. A thread that sees the new count in
            // this atomic therefore also sees the record.
            requests = int(asked.size());
        };
        installHostHooks(hooks);
    }
    // The hook holds a pointer to this fixture, so it must be gone before the fixture is.
    ~PlaceholderUpload() override { installHostHooks({}); }

    std::future<bool> begin(const QString& lsid) {
        // Read before the thread starts. Otherwise a quick request might already be counted, and
        // the wait below would look for one more.
        const int before = requests;
        // The task outlives this call, so it needs its own copy of lsid.
        auto result = std::async(std::launch::async,
                                 [lsid] { return CFileUploadPreHandler().DownloadCloudFile("/sync/" + lsid, lsid); });
        EXPECT_TRUE(eventually([&] { return requests > before; }));
        return result;
    }
    void answer(const NotifyRecord& request, bool isSuccess) {
        CloudFileDownloadedResult result;
        result.taskIndex = request.bigNumber;
        result.bSuccess = isSuccess;
        result.strAccount = "as the host calls it";
        CFileUploadPreHandler::notifyCloudFileDownloaded(result);
    }
    std::vector<NotifyRecord> asked;  // without a lock, because requests come one at a time
    std::atomic<int> requests{0};
};

TEST_F(PlaceholderUpload, GoesByTheHostsAnswer) {
    auto good = begin("good"), bad = begin("bad");
    EXPECT_EQ(asked[0].head, "/sync/good");
    EXPECT_EQ(asked[0].extra, AccountManager::instance()->getCurrentAccount());
    // The answers come in the reverse order of the requests, so each must end the wait with its
    // own number and not simply the oldest one.
    answer(asked[1], false);
    EXPECT_FALSE(bad.get());
    answer(asked[0], true);
    EXPECT_TRUE(good.get());
}

TEST_F(PlaceholderUpload, StopEndsTheWaitsThatAreMeant) {
    auto paused = begin("paused"), other = begin("other"), last = begin("last");
    CFileUploadPreHandler::cancelWaitingUploads({"paused"});
    EXPECT_FALSE(paused.get());
    EXPECT_EQ(asked.back().state, 3);  // this state withdraws the request
    EXPECT_EQ(asked.back().head, "/sync/paused");
    answer(asked[1], true);
    EXPECT_TRUE(other.get());
    CFileUploadPreHandler::clearCloudFileResults();
    EXPECT_FALSE(last.get());
}
