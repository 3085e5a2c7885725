// Web pages that open with the user logged in, and requests that pages send through the library.
#include <QUrl>

#include "cloud/src/facade/pages/webpages.h"
#include "tests/facade/facadetest.h"

namespace {

// The hooks stand in for the host's desktop: they record the addresses that the library wants to
// open, the last transfer error and the number of refused pages. A page may open after the
// library's call has returned, so the tests wait through next(), isTold() or a counter before they
// compare anything.
class WebPages : public FacadeTest {
protected:
    WebPages() {
        HostHooks hooks;
        hooks.openUrlByDeskEnv = [this](const QString& url) {
            std::lock_guard<std::mutex> lock(mutex);
            opened.append(url);
            // The address is recorded before it is refused, so next() returns a refused address
            // too.
            return !url.contains("refused");
        };
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            // This count comes before the early return below, because the refusal is a different
            // event from the one that carries an error text. It is atomic and needs no lock.
            refusals += event == EventPageNotOpened;
            if (event != EventTransferListError) return;
            std::lock_guard<std::mutex> lock(mutex);
            // The payload is read as a text for this one event only; the others have left by now.
            // A new error overwrites the former one.
            error = *static_cast<QString*>(payload);
        };
        installHostHooks(hooks);
    }
    QString next() {  // the next address that was opened, or an empty text if none comes
        QString url;
        eventually([&] {
            std::lock_guard<std::mutex> lock(mutex);
            // Taking the address out of the list lets each call return the next one, and lets a
            // test check at its end that nothing else was opened.
            if (!opened.isEmpty()) url = opened.takeFirst();
            return !url.isEmpty();
        });
        return url;
    }

    // The last error isn't cleared between calls. A test that checks twice must look for a
    // different name the second time, or the old text would satisfy it at once.
    bool isTold(const char* name) {
        return eventually([&] {
            std::lock_guard<std::mutex> lock(mutex);
            return error.contains(name);
        });
    }

    std::mutex mutex;  // guards `opened` and `error`
    QStringList opened;
    QString error;
    std::atomic<int> refusals{0};
};

TEST_F(WebPages, OpenSignedIn) {
    const QString target = "https://a/b c?d=\u00e9&e=~";
    const auto encoded = [](const QString& text) { return QString::fromLatin1(QUrl::toPercentEncoding(text)); };
    const NetConfigValues config = AccountNetConfig::instance()->values();
    // Each row pairs a call with the end of the address that it must open. The first three carry
    // their target percent-encoded, the last one carries it as it stands.
    const struct {
        std::function<int()> jump;
        QString end;
    } jumps[] = {
        {[&] { return disk().jumpWebDocPreview(user(), target); }, "&redirectUrl=" + encoded(target)},
        {[&] { return disk().jumpWebRecycle(5); }, "&redirectUrl=" + encoded(config.recycleBinPage)},
        {[&] { return disk().jumpWebChangePassword(5); }, "&redirectUrl=" + encoded(config.changePasswordPage)},
        {[&] { return disk().h5OpenWebExtractFile(target, 5); }, "&redirectUrl=" + target},
    };
    for (const auto& test : jumps) {
        EXPECT_EQ(test.jump(), 0);
        const QString page = next();
        EXPECT_TRUE(page.startsWith("http") && page.contains("sKey=") && page.endsWith(test.end)) << page.toStdString();
    }
    // The call returns 0 although the desktop refuses the page. The refusal is only told
    // afterwards, as an event, so the test waits for the counter.
    EXPECT_EQ(disk().h5OpenWebSite("HTTPS://refused"), 0);
    EXPECT_EQ(next(), "HTTPS://refused");
    EXPECT_TRUE(eventually([&] { return refusals == 1; }));

    service.fail(500, {"querySpecToken", {}, 1, Requests::Always});
    // Shared links open even if the login fails. But this one must be refused, because it isn't a web address.
    EXPECT_EQ(disk().jumpWebShare("file:///bin/sh", {}, {}), 0);
    EXPECT_TRUE(eventually([&] { return refusals == 2; }));
    // Nothing was recorded, so the file address was turned down before it reached the desktop
    // hook.
    EXPECT_TRUE(opened.isEmpty());
    service.clearFaults();

    // Here the same kind of address is rejected by the result itself, whereas jumpWebShare() above
    // returned 0 and told the refusal later.
    for (const char* url : {"", "file:///bin/sh", "/bin/sh", "javascript:a"}) EXPECT_EQ(disk().h5OpenWebSite(url), 1);
    EXPECT_EQ(disk().jumpWebRecycle(-1), 1);
    EXPECT_EQ(disk().h5OpenWebExtractFile(target, -1), 1);
}

// The library uses the login of the account that the page names, even if no tasks or another account's are loaded.
TEST_F(WebPages, OpenWithTheLoginOfTheAccountThatThePageNames) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    const int first = user();
    // Returns the account that the last ticket request named. From "<msisdn>139</msisdn>" the
    // first section() leaves "139</msisdn>" and the second "139". Without such a request the
    // result is empty and the comparison fails.
    const auto loginOf = [&](int userId) -> QString {
        service.forgetRequests();
        EXPECT_EQ(disk().jumpWebRecycle(userId), 0);
        // The page has to come first: only then has the ticket request surely reached the service.
        EXPECT_FALSE(next().isEmpty());
        const auto asked = service.seen("gettmpticket");
        const QString body = asked.isEmpty() ? QString() : QString::fromUtf8(asked.last().body);
        return body.section("<msisdn>", 1, 1).section('<', 0, 0);
    };
    logIn(Other);
    EXPECT_EQ(loginOf(user()), Other);
    EXPECT_EQ(loginOf(first), Cloud::Account);
    cache().refreshAccount(-1, {});
    EXPECT_EQ(loginOf(user()), Other);
    // The account manager is a singleton, so the second login would otherwise outlive this test.
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_F(WebPages, TellThatTheLoginHasEnded) {
    service.fail(500, {"gettmpticket", {}, 1, Requests::Always});
    EXPECT_EQ(disk().jumpWebDocPreview(user(), "https://a"), 0);
    EXPECT_TRUE(isTold("S_NETWORK_FAIL"));
    // This call reports the failed login by its result, while the jumps return 0 and tell the
    // error through the hook.
    EXPECT_EQ(disk().h5OpenWebExtractFile("https://a", 5), 1);
    service.clearFaults();
    service.refuse("4006", {"gettmpticket", {}, 1, Requests::Always});
    EXPECT_EQ(disk().jumpWebRecycle(5), 0);
    EXPECT_TRUE(isTold("S_TOKEN_INVALID"));
    EXPECT_TRUE(opened.isEmpty());
}

TEST_F(WebPages, OfAnAccountThatHasLoggedOutDontOpen) {
    // The closure below holds a reference to this number. When the weak pointer expires, the
    // library has destroyed the closure and is done with the page.
    auto job = std::make_shared<int>();
    const std::weak_ptr<int> isUnderWay = job;
    pages::jumpTo({[job](QString& url) {
        // The logout happens inside the job, which then still delivers a valid address and 0. So
        // only the check after the job can keep the page closed.
        AccountManager::instance()->deleteLoginAccount(Cloud::Account, true);
        url = "https://signed-in";
        return 0;
    }});
    // Without this, the test's own reference would keep the number alive and the wait would run
    // out.
    job.reset();
    EXPECT_TRUE(eventually([&] { return isUnderWay.expired(); }));
    EXPECT_TRUE(opened.isEmpty());
}

TEST_F(WebPages, RequestsGoToTheApiThatKnowsThem) {
    const auto send = [&](const QString& body) {
        QString answer;
        // Forgets the former request, so that the header is looked up in the one that this call
        // sends.
        service.forgetRequests();
        disk().h5Passthrough(Cloud::Account, service.http() + "/nowhere",
                             "POST /nowhere HTTP/1.1\r\nA: b\r\n\r\n" + body, answer, false, false, 0, 0);
        const auto seen = service.seen("/nowhere");
        return !seen.isEmpty() && seen.last().headers.contains("x-yun-device-id");
    };
    // The two bodies differ only in the case of letters, and that alone decides which API gets
    // them.
    EXPECT_FALSE(send("<getServiceDiskInfo>")) << "the classic API has no such header";
    EXPECT_TRUE(send("<getservicediskinfo>"));
    EXPECT_EQ(disk().dataReporting({}), 1);
}

}  // namespace
