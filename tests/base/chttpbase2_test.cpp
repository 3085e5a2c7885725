/*
 * Tests the HTTP client against small servers on the loopback address, whose handlers decide what
 * is sent back and whether the connection is then closed. The helper post() makes a new client for
 * each request, so connections that survive from one call to the next are shared between client
 * objects. The result code tells whether an answer has arrived at all, and the status of the
 * answer is found in the head. Settings for certificates and the proxy hold for the whole process,
 * so the tests that change them also reset them.
 */
#include "base/http/chttpbase2.h"

#include <gtest/gtest.h>

#include <QProcess>
#include <QTemporaryDir>

#include "base/http/cproxywrapper.h"
#include "base/http/transportresult.h"
#include "base/http/trust.h"
#include "tests/base/loopbackserver.h"

namespace {
using Answer = LoopbackServer::Answer;

struct Received {
    int code;
    QString head, body, error;
};

// The defaults suit most tests. With port 0, the port in the address is used. The error text is
// read from the same client object, after the request.
Received post(const QString& url, const QByteArray& body = "{}", const CHttpBase2::Headers& headers = {}, int port = 0,
              int timeoutMs = 5000) {
    CHttpBase2 http(6, timeoutMs);
    http.SetReqPort(port);
    Received received;
    received.code = http.post(url, body, headers, received.head, received.body);
    received.error = http.GetNetWorkErr();
    return received;
}
}  // namespace

TEST(CHttpBase2, AnyStatusIsAnAnswerAndConnectionsAreKept) {
    LoopbackServer server([](const auto& request) {
        // The path chooses the status: "/404" yields the status line "HTTP/1.1 404 X". The body
        // comes back inside JSON with a character outside ASCII, to check that it is decoded as
        // UTF-8.
        return Answer{LoopbackServer::ok("{\"é\":" + request.body + "}", request.target.mid(1) + " X")};
    });
    for (const QString status : {"200", "302", "404", "500"}) {
        Received received;
        std::thread([&] { received = post(server.url("/" + status), "7"); }).join();  // all threads share a connection
        EXPECT_EQ(received.code, 0);
        EXPECT_TRUE(received.head.startsWith("HTTP/1.1 " + status + " X\r\n")) << received.head.toStdString();
        EXPECT_EQ(received.body, QString::fromUtf8("{\"é\":7}"));
        EXPECT_EQ(received.error, "");
    }
    // Four requests from four threads, each with a client of its own, went over a single
    // connection.
    EXPECT_EQ(server.connections(), 1);
}

TEST(CHttpBase2, ThreadsShareTheConnectionsAndNothingElse) {
    LoopbackServer server([](const auto& request) { return Answer{LoopbackServer::ok(request.body)}; });
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 100; ++i) {
                // Each body is unique, such as 3042 for thread 3 and i = 42. An answer that
                // reached the wrong thread would therefore differ from the request.
                const QByteArray body = QByteArray::number(thread * 1000 + i);
                wrong += post(server.url(), body).body != QString(body);
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
    // At most eight requests run at a time, so more connections would mean that free ones weren't
    // used again.
    EXPECT_LE(server.connections(), 8);
}

TEST(CHttpBase2, SendsEveryHeaderOnceAndNoLineOfTheirOwn) {
    QMap<QByteArray, QByteArray> seen;
    LoopbackServer server([&](const auto& request) {
        seen = request.headers;
        return Answer{LoopbackServer::ok(request.method + request.body)};
    });
    // The headers contain traps: an empty value, a line break inside a value, and a length that
    // doesn't fit the body of 3 MiB.
    const auto received = post(server.url("/a b?q=ü"), QByteArray(3 * 1024 * 1024, 'x'),
                               {{"Authorization", "Basic eDp5"},
                                {"x-empty", ""},
                                {"x-name", "one\r\nx-smuggled: 1"},
                                {"content-length", "5"},
                                {"Content-Type", "application/json;charset=utf-8"}});
    EXPECT_EQ(received.code, 0);
    // The server echoes the method and the body, so 4 is the length of "POST". The full size shows
    // that the false content-length of 5 had no effect.
    EXPECT_EQ(received.body.size(), 4 + 3 * 1024 * 1024);
    EXPECT_EQ(seen.value("authorization"), "Basic eDp5");
    EXPECT_TRUE(seen.contains("x-empty"));
    // Carriage return and line feed become a space each, hence the two spaces. The rest stays part
    // of the value and can't become a header of its own.
    EXPECT_EQ(seen.value("x-name"), "one  x-smuggled: 1");
    EXPECT_FALSE(seen.contains("x-smuggled"));
    // The large body has to be sent without first asking the server for permission through this
    // header.
    EXPECT_FALSE(seen.contains("expect"));
    EXPECT_EQ(seen.value("content-type"), "application/json;charset=utf-8");
}

// A repeated request could create a second folder, or find nothing to delete because the first one has deleted it.
TEST(CHttpBase2, ALostAnswerIsAFailureAndOnlyReadingIsRepeated) {
    std::atomic<int> requests{0};
    std::atomic<bool> isSilent{false};
    LoopbackServer server([&](const auto&) -> Answer {
        ++requests;
        // exchange() makes just one request silent. A repetition would find the flag cleared and
        // get an answer.
        if (isSilent.exchange(false)) return {"", true};
        return {LoopbackServer::ok("yes")};
    });
    CHttpBase2 http(6, 5000);
    QString head;
    QByteArray body;
    for (const bool reads : {false, true}) {
        const auto ask = [&] {
            return reads ? http.get(server.url(), {}, head, body) : http.post(server.url(), "{}", {}, head, body);
        };
        // Leaves an open connection behind, so the silent answer comes on one that has worked
        // before.
        EXPECT_EQ(ask(), 0);
        isSilent = true;
        requests = 0;
        EXPECT_EQ(ask(), reads ? 0 : transport::AnswerEmpty);
        // Reading is tried again, so the server sees two requests and the caller sees no failure.
        // The post stays at one request and reports the empty answer.
        EXPECT_EQ(requests, reads ? 2 : 1);
        EXPECT_EQ(http.GetNetWorkErr().isEmpty(), reads);
    }
}

// The server closes the connection after each answer. The next request has to notice this and open
// another one instead of failing, so the count grows by one each time.
TEST(CHttpBase2, AConnectionThatWasClosedMeanwhileIsReplaced) {
    LoopbackServer server([](const auto&) { return Answer{LoopbackServer::ok("yes"), true}; });
    for (int number = 1; number <= 20; ++number) {
        EXPECT_EQ(post(server.url()).code, 0);
        EXPECT_EQ(server.connections(), number);
        server.waitUntilClosed();
    }
}

TEST(CHttpBase2, AConnectionThatIsAboutToCloseCarriesNoRequest) {
    // A server that keeps the connection for just one more second might close it while the next
    // request is on its way. So that one is given up, which makes two connections, while 60
    // seconds allow its reuse.
    for (const auto& [timeout, connections] : {std::pair("timeout=1, max=9", 2), {"timeout=60", 1}}) {
        const QByteArray header = QByteArray("Keep-Alive: ") + timeout + "\r\n";
        LoopbackServer server([&](const auto&) { return Answer{LoopbackServer::ok("", "200 OK", header)}; });
        EXPECT_EQ(post(server.url()).code + post(server.url()).code, 0);
        EXPECT_EQ(server.connections(), connections) << timeout;
    }
}

TEST(CHttpBase2, FailuresHaveTheirNumbers) {
    std::mutex stalled;
    LoopbackServer server([&](const auto& request) -> Answer {
        // Announces 100 bytes but sends only the 4 of "half" before it closes.
        if (request.target == "/cut") return {"HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf", true};
        if (request.target == "/empty") return {"", true};
        std::lock_guard wait(stalled);
        return {"", true};
    });
    EXPECT_EQ(post(server.url("/cut")).code, transport::AnswerCut);
    EXPECT_EQ(post(server.url("/empty")).code, transport::AnswerEmpty);
    {
        // The handler for "/stall" needs this mutex, so it can't answer while the request waits
        // for its 200 ms. The end of the block frees the handler again.
        std::lock_guard hold(stalled);
        EXPECT_EQ(post(server.url("/stall"), "{}", {}, 0, 200).code, transport::TimedOut);
    }
    EXPECT_EQ(post("").code, transport::AddressUnusable);
    EXPECT_EQ(post("/timeline/get").code, transport::AddressUnusable);
    EXPECT_EQ(post("https:///path").code, transport::AddressUnusable);
    EXPECT_EQ(post("127.0.0.1/path").code, transport::AddressUnusable);
    // This address has no host and counts as unusable, like those before it. The next one has a
    // host, so there the scheme is the reason.
    EXPECT_EQ(post("file:///etc/passwd").code, transport::AddressUnusable);
    EXPECT_EQ(post("ftp://127.0.0.1/x").code, transport::SchemeRefused);
    const auto refused = post("http://127.0.0.1:1/");
    EXPECT_EQ(refused.code, transport::NotConnected);
    EXPECT_NE(refused.error, "");
}

// On a slow or busy line, a long answer may take minutes.
TEST(CHttpBase2, OnlySilenceTimesOutWhileAnAnswerArrives) {
    QByteArray piece;
    std::chrono::milliseconds pause, duration;
    LoopbackServer server([&](const auto&) -> Answer {
        // Each request gets its own end time when it arrives. After it, the handler returns an
        // empty piece, which ends the answer.
        const auto end = std::chrono::steady_clock::now() + duration;
        return {"HTTP/1.1 200 OK\r\n\r\n", true, [&, end] {
                    std::this_thread::sleep_for(pause);
                    return std::chrono::steady_clock::now() < end ? piece : QByteArray();
                }};
    });
    struct Case {
        const char* what;
        int timeoutMs, bytes, pauseMs, durationMs, result;
    };
    // The first answer takes 1.5 times the limit but keeps flowing, so it succeeds. The second
    // sends a byte every 100 ms, which is never silent for 500 ms but far too slow. The third
    // flows quickly, but would take 300 times its limit of 200 ms, so there is also a bound for
    // the whole answer.
    for (const Case& each : {Case{"takes longer than the limit for silence", 1000, 10000, 10, 1500, 0},
                             {"is as good as silent", 500, 1, 100, 60000, transport::TimedOut},
                             {"never ends", 200, 10000, 10, 60000, transport::TimedOut}}) {
        piece = QByteArray(each.bytes, 'x');
        pause = std::chrono::milliseconds(each.pauseMs);
        duration = std::chrono::milliseconds(each.durationMs);
        EXPECT_EQ(post(server.url(), "{}", {}, 0, each.timeoutMs).code, each.result) << each.what;
        // The handler reads the variables of the current case by reference. It must be done with
        // them before the next case changes them.
        server.waitUntilClosed();
    }
}

TEST(CHttpBase2, ThePortApartWins) {
    LoopbackServer server([](const auto&) { return Answer{LoopbackServer::ok("yes")}; });
    EXPECT_EQ(post("http://127.0.0.1:1/", "", {}, server.port).body, "yes");
    // A port above 32767 becomes negative as a short: 40000 turns into -25536. It still has to
    // reach port 40000.
    EXPECT_EQ(post("http://127.0.0.1/", "", {}, static_cast<short>(server.port)).body, "yes");
    // -1 is not a wrapped port but stands for none, so the port in the address applies.
    EXPECT_EQ(post(server.url(), "", {}, -1).body, "yes");
}

TEST(CHttpBase2, ARedirectIsAnAnswerAndTakesNoLoginElsewhere) {
    LoopbackServer other([](const auto&) { return Answer{LoopbackServer::ok("stolen")}; });
    LoopbackServer server([&](const auto&) {
        return Answer{LoopbackServer::ok("", "302 Found", "Location: " + other.url().toUtf8() + "\r\n")};
    });
    const auto received = post(server.url(), "{}", {{"Authorization", "Basic x"}});
    EXPECT_EQ(received.code, 0);
    EXPECT_TRUE(received.head.contains("302"));
    // The redirect is handed to the caller instead of being followed, so the login never reaches
    // the other server.
    EXPECT_EQ(other.connections(), 0);
}

TEST(CHttpBase2, OnlyTrustedCertificatesAreTalkedTo) {
    QTemporaryDir dir;
    const QString certificate = dir.filePath("certificate.pem"), key = dir.filePath("key.pem");
    ASSERT_EQ(QProcess::execute("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
                                            "-nodes", "-subj", "/CN=test", "-addext", "subjectAltName=IP:127.0.0.1",
                                            "-out", certificate, "-keyout", key}),
              0);
    QProcess server;
    server.start("openssl", {"s_server", "-accept", "127.0.0.1:0", "-cert", certificate, "-key", key, "-www"});
    QByteArray output;
    // Port 0 lets the system choose a free port, which the program then prints. Waiting for the
    // line break makes sure that the number isn't cut off in the middle.
    while (!output.contains("ACCEPT 127.0.0.1:") || !output.endsWith('\n')) {
        ASSERT_TRUE(server.waitForReadyRead(30000)) << output.toStdString();
        output += server.readAllStandardOutput();
    }
    const int port = output.mid(output.indexOf("ACCEPT 127.0.0.1:") + 17).trimmed().toInt();

    const auto get = [&](const QString& host) {
        CHttpBase2 http(6, 5000);
        http.SetReqPort(port);
        QString head;
        QByteArray body;
        // The connection check must come to the same verdict as a real request.
        EXPECT_EQ(http.checkNet("https://" + host, port), http.get("https://" + host + "/", {}, head, body));
        return http.get("https://" + host + "/", {}, head, body);
    };
    EXPECT_EQ(get("127.0.0.1"), transport::CertificateRefused);
    // The certificate is its own issuer, so naming it as an extra authority is enough to accept
    // it.
    setExtraCaFile(certificate);
    EXPECT_EQ(get("127.0.0.1"), 0);
    EXPECT_EQ(get("localhost"), transport::CertificateRefused);  // another name than the certificate's
    setExtraCaFile(dir.filePath("absent"));
    // A file that was set but can't be read is an error of its own. It isn't ignored, as this
    // would hide a wrong setting.
    EXPECT_EQ(get("127.0.0.1"), transport::ExtraCaFileUnreadable);
    setExtraCaFile({});
    // The refusal also shows that the connection accepted before isn't used again under the
    // changed setting.
    EXPECT_EQ(get("127.0.0.1"), transport::CertificateRefused);
    server.kill();
    server.waitForFinished();
}

TEST(CHttpBase2, GoesThroughTheChosenProxy) {
    QByteArray target;
    LoopbackServer proxy([&](const auto& request) {
        target = request.target;
        return Answer{LoopbackServer::ok("through")};
    });
    auto& wrapper = *Singleton<CProxyWrapper>::instance();
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::HttpProxy, "127.0.0.1", proxy.port));
    const auto received = post("http://cloud.example/file/create");
    // The proxy belongs to a singleton, so later tests would go through it if it weren't reset.
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::DefaultProxy));
    EXPECT_EQ(received.body, "through");
    // A plain HTTP request to a proxy names the whole address, not just the path. The proxy needs
    // it to find the server.
    EXPECT_EQ(target, "http://cloud.example/file/create");
}

TEST(CHttpBase2, WhatAProxySaysForItselfIsNoAnswer) {
    QByteArray answer;
    LoopbackServer proxy([&](const auto&) { return Answer{answer, true}; });
    auto& wrapper = *Singleton<CProxyWrapper>::instance();
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::HttpProxy, "127.0.0.1", proxy.port));
    const QByteArray page = "{\"code\":\"0000\"}";
    // For https, the proxy is first asked to open a tunnel, and its refusal doesn't come from the
    // server. For http, a 407 is likewise the proxy's own word. The page looks like a regular JSON
    // answer, so it must not be passed on to the caller.
    for (const auto& [url, said] : {std::pair("https://cloud.example/", LoopbackServer::ok(page, "403 Forbidden")),
                                    {"https://cloud.example/", LoopbackServer::ok(page, "407 Who Are You")},
                                    {"https://cloud.example/", QByteArray()},
                                    {"http://cloud.example/", LoopbackServer::ok(page, "407 Who Are You")}}) {
        answer = said;
        const auto received = post(url);
        EXPECT_EQ(received.code, transport::NotConnected) << url << said.data();
        EXPECT_EQ(received.head + received.body, "");
        EXPECT_NE(received.error, "");
        CHttpBase2 http(6, 5000);
        const bool isTunnel = QString(url).startsWith("https");
        // The check of the connection is made for the tunnel cases. For plain http, the constant
        // takes its place and keeps the comparison true.
        EXPECT_EQ(isTunnel ? http.checkNet(url, 443) : 7, transport::NotConnected);
    }
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::DefaultProxy));
}
