#include "base/host/hooks.h"

#include <gtest/gtest.h>

#include <future>

#include "tests/base/testkit.h"

TEST(HostHooks, TellTheHostAndTakeItsAnswer) {
    EXPECT_EQ(NewWorkUI("t", 12, 1, "x"), -1);  // there are no hooks yet
    EXPECT_FALSE(OpenUrlByDeskEnv("https://127.0.0.1/"));

    QStringList told;
    HostHooks hooks;
    hooks.execNotify = [&](NotifyType type, int event, void* payload) {
        told << QString("%1 %2 %3").arg(type).arg(event).arg(*static_cast<int*>(payload));
        HostHooks fewer;  // a hook may call the library, even to replace the hooks
        fewer.newWorkUI = [](const QString&, int, int, const QString&) -> int { throw std::runtime_error("host"); };
        installHostHooks(fewer);
    };
    hooks.openUrlByDeskEnv = [&](const QString& address) { return address == "https://127.0.0.1/"; };
    installHostHooks(hooks);

    EXPECT_TRUE(OpenUrlByDeskEnv("https://127.0.0.1/"));
    int payload = 7;
    ExecNotify(NotifyLogin, 63, &payload);
    ExecNotify(NotifyGeneral, 1, &payload);
    EXPECT_EQ(told, QStringList("2 63 7"));

    LoggedLines log;
    EXPECT_EQ(NewWorkUI("t", 12, 1, "x"), -1);
    EXPECT_EQ(log.with("the host threw: host").size(), 1);
    installHostHooks({});
}

TEST(HostHooks, NobodyIsInsideAHookThatWasTakenAway) {
    std::promise<void> entered, mayLeave;
    std::atomic<bool> left{false};
    HostHooks hooks;
    hooks.resetCloudListUI = [&] {
        entered.set_value();
        mayLeave.get_future().wait();
        left = true;
    };
    hooks.refreshCloudFolderUI = [] { installHostHooks({}); };  // runs while another thread is inside the first hook
    installHostHooks(hooks);
    auto slow = std::async(std::launch::async, [] { ResetCloudListUI(); });
    entered.get_future().wait();
    RefreshCloudFolderUI();

    auto taken = std::async(std::launch::async, [&] {
        installHostHooks({});
        return left.load();
    });
    EXPECT_EQ(taken.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    ResetCloudListUI();  // returns, although installHostHooks() still waits
    mayLeave.set_value();
    EXPECT_TRUE(taken.get());
}

TEST(HostHooks, CanBeReplacedByAnObjectThatTheyHaveKeptAlive) {
    struct Window {
        ~Window() { installHostHooks({}); }
    };
    HostHooks hooks;
    hooks.resetCloudListUI = [window = std::make_shared<Window>()] { installHostHooks({}); };
    installHostHooks(std::move(hooks));
    ResetCloudListUI();  // destroys the window when the hook has returned
}
