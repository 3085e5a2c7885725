// Placeholder files, whose content is still in the cloud. The tests play an operating system that has them.
#include "platform/placeholders.h"
#include "base/records/notify.h"
#include "base/regutil.h"
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

namespace {

class PlaceholderFiles : public FacadeTest, public Placeholders {
protected:
    PlaceholderFiles() { install(this); }
    ~PlaceholderFiles() override {
        install(nullptr);
        regUtil::WriteRegistryValue(regUtil::clientKey(), "currentSyncDir", "");
    }
    bool areSupported() const override { return true; }
    State read(const QString& path) const override { return path.endsWith("there") ? State{0, Pinned, 4} : state; }

    State state;
    FakeDisk transfers;
};

TEST_F(PlaceholderFiles, StateTellsWhetherTheContentIsHere) {
    const struct {
        State state;
        bool isKnown;
        int error, cloudOnly, pin;
    } cases[] = {
        {{0, Pinned, 0}, true, 0, 0, 1},
        {{0, Unpinned, 0}, true, 0, 1, 2},
        {{0, Unpinned, 1LL << 32}, true, 0, 0, 2},
        {{0, Unspecified, 0}, true, 0, 1, 0},
        {{0, Excluded, 0}, true, 0, 0, 3},
        {{NotAPlaceholder}, true, 0, 0, 2},
        {{InUse}, false, 32, 0, -1},
        {{ContentDenied}, false, 395, 1, -1},
        {{2}, false, 2, 0, -1},
    };
    for (const auto& expected : cases) {
        state = expected.state;
        int error = 7, cloudOnly = 7, pin = 7;
        EXPECT_EQ(disk().getFilePlaceholderState("file", error, cloudOnly, &pin), expected.isKnown);
        EXPECT_EQ(error, expected.error);
        EXPECT_EQ(cloudOnly, int(expected.cloudOnly)) << "error " << error << ", pin " << expected.pin;
        EXPECT_EQ(pin, expected.pin);
        EXPECT_EQ(disk().IsCloudFile("file"), expected.isKnown && expected.cloudOnly);
    }
    install(nullptr);
    int error, cloudOnly, pin;
    EXPECT_TRUE(disk().getFilePlaceholderState("file", error, cloudOnly, &pin));
    EXPECT_EQ(pin, 1);
}

TEST_F(PlaceholderFiles, AnUploadWaitsForTheContent) {
    state = {0, Unpinned, 0};
    ASSERT_TRUE(regUtil::WriteRegistryValue(regUtil::clientKey(), "currentSyncDir", dir.path()));
    std::atomic<qint64> asked{0};
    whenTold.set([&](int event, void* payload) {
        if (event == EventContentNeeded) asked = static_cast<NotifyRecord*>(payload)->bigNumber;
    });
    ASSERT_EQ(uploadAll({put("a.txt", "text"), put("there", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return asked != 0 && transfers.done() == QStringList{"there"}; }));
    CloudFileDownloadedResult result;
    result.taskIndex = asked;
    result.bComplete = result.bSuccess = true;
    disk().notifyCloudFileDownloaded(result);
    EXPECT_TRUE(eventually([&] { return transfers.done().contains("a.txt"); }));
    whenTold.set({});
}

}  // namespace
