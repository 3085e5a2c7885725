// Web pages that open signed in, and requests that pages send through the library.
#include <QUrl>

#include "disk/classicservices.h"
#include "tests/facade/facadetest.h"

namespace {

// A classic API that knows the addresses of its pages and answers requests itself.
class KnownPages : public ClassicServices {
public:
    KnownPages() { setCurrent(this); }
    ~KnownPages() override { setCurrent(nullptr); }
    int pageUrl(Page page, int userId, QString& url) override {
        if (code == 0 && page != Page::ChangePassword) url = QString("https://%1/%2?to=").arg(int(page)).arg(userId);
        return code;
    }
    qint64 passthrough(QString, const QString&, const QString&, QString& response, bool, bool) override {
        response = "classic";
        return 0;
    }
    std::atomic<int> code{0};
};

class WebPages : public FacadeTest {
protected:
    WebPages() {
        HostHooks hooks;
        hooks.openUrlByDeskEnv = [this](const QString& url) {
            std::lock_guard<std::mutex> lock(mutex);
            opened.append(url);
            return !url.contains("refused");
        };
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            refusals += event == EventPageNotOpened;
            if (event != EventTransferListError) return;
            std::lock_guard<std::mutex> lock(mutex);
            error = *static_cast<QString*>(payload);
        };
        installHostHooks(hooks);
    }
    QString next() {  // what the browser got; empty when nothing comes
        QString url;
        eventually([&] {
            std::lock_guard<std::mutex> lock(mutex);
            if (!opened.isEmpty()) url = opened.takeFirst();
            return !url.isEmpty();
        });
        return url;
    }

    bool isTold(const char* name) {
        return eventually([&] {
            std::lock_guard<std::mutex> lock(mutex);
            return error.contains(name);
        });
    }

    std::mutex mutex;  // guards the two below
    QStringList opened;
    QString error;  // the last one
    std::atomic<int> refusals{0};
};

TEST_F(WebPages, OpenSignedIn) {
    KnownPages classic;
    const QString target = "https://a/b c?d=\u00e9&e=~";
    EXPECT_EQ(disk().jumpWebDocPreview(user(), target), 0);
    const QString preview = next();
    EXPECT_TRUE(preview.startsWith("http") && preview.contains("sKey=")) << preview.toStdString();
    EXPECT_TRUE(preview.endsWith("&redirectUrl=https%3A%2F%2Fa%2Fb%20c%3Fd%3D%C3%A9%26e%3D~")) << preview.toStdString();

    EXPECT_EQ(disk().jumpWebRecycle(5), 0);
    EXPECT_EQ(next(), "https://1/5?to=");
    EXPECT_EQ(disk().h5OpenWebExtractFile(target, 5), 0);
    EXPECT_EQ(next(), "https://0/5?to=" + target);
    EXPECT_EQ(disk().h5OpenWebSite("HTTPS://refused"), 0);
    EXPECT_EQ(next(), "HTTPS://refused");
    EXPECT_TRUE(eventually([&] { return refusals == 1; }));

    EXPECT_EQ(disk().jumpWebChangePassword(5), 0);  // has no address
    for (const char* url : {"", "file:///bin/sh", "/bin/sh", "javascript:a"}) EXPECT_EQ(disk().h5OpenWebSite(url), 1);
    EXPECT_EQ(disk().jumpWebRecycle(-1), 1);
    EXPECT_EQ(disk().h5OpenWebExtractFile(target, -1), 1);
}

TEST_F(WebPages, TellThatTheLoginHasEnded) {
    KnownPages classic;
    classic.code = 4006;
    EXPECT_EQ(disk().jumpWebRecycle(5), 0);
    EXPECT_TRUE(isTold("S_TOKEN_INVALID"));
    EXPECT_EQ(disk().h5OpenWebExtractFile("https://a", 5), 1);
    service.fail(500, {"gettmpticket", {}, 1, Requests::Always});
    EXPECT_EQ(disk().jumpWebDocPreview(user(), "https://a"), 0);
    EXPECT_TRUE(isTold("S_NETWORK_FAIL"));
    EXPECT_TRUE(opened.isEmpty());
}

TEST_F(WebPages, RequestsGoToTheApiThatKnowsThem) {
    KnownPages classic;
    const auto send = [&](const QString& body) {
        QString answer;
        disk().h5Passthrough(Cloud::Account, service.http() + "/nowhere",
                             "POST /nowhere HTTP/1.1\r\nA: b\r\n\r\n" + body, answer, false, false, 0, 0);
        return answer;
    };
    service.forgetRequests();
    EXPECT_EQ(send("<getServiceDiskInfo>"), "classic");
    EXPECT_EQ(service.requests("/nowhere"), 0);
    send("<getservicediskinfo>");
    EXPECT_GT(service.requests("/nowhere"), 0);
    EXPECT_EQ(disk().dataReporting({}), 1);
}

}  // namespace
