// Skins come from the service as zip files, and are shown on the host's pages. The zip files may be hostile.
#include "skin/cloudskinquery.h"

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QJsonDocument>
#include <thread>
#include <vector>

#include "base/host/hooks.h"
#include "db/clouddiskdb.h"
#include "tests/net/lyingtest.h"
#include "tests/net/servicetest.h"
#include "tests/platform/fulldisk.h"
#include "zip.h"

class SkinTest : public ServiceTest {
protected:
    SkinTest() {
        NetConfigValues config = AccountNetConfig::instance()->values();
        config.clientVersion = "7.2.1.100";
        config.channel = "the channel";
        AccountNetConfig::instance()->set(config);
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            if (event == EventGreyStatus) greyNotices += *static_cast<int*>(payload);
            if (event == EventSkinsChanged) pushed += *static_cast<QVector<ChangeSkinInfo>*>(payload);
        };
        installHostHooks(hooks);
    }
    ~SkinTest() override {
        installHostHooks({});
        restart();
        QDir(home).removeRecursively();
    }
    static void restart() {
        CloudSkinQuery::destroy();
        Singleton<CloudDiskDb>::destroy();
    }

    static CloudSkinQuery& skins() { return *CloudSkinQuery::instance(); }
    static ChangeSkinInfo find(const QVector<ChangeSkinInfo>& list, const QString& id) {
        for (const ChangeSkinInfo& skin : list)
            if (skin.skinId == id) return skin;
        return {};
    }
    static ChangeSkinInfo stored(const QString& id) {
        QVector<ChangeSkinInfo> all;
        Singleton<CloudDiskDb>::instance()->fetchChangeSkinInfo(all);
        return find(all, id);
    }
    static QString offered() {  // the active skin has a star
        QVector<ChangeSkinInfo> list;
        EXPECT_EQ(skins().getSkinList(list), 0);
        QStringList ids;
        for (const ChangeSkinInfo& skin : list) ids += skin.skinId + (skin.h5State ? "*" : "");
        return ids.join(' ');
    }
    static OfferedSkin festival(quint64 version, const QByteArray& pack) {
        OfferedSkin skin;
        skin.id = 42;
        skin.name = "春节";
        skin.version = version;
        skin.pack = pack;
        return skin;
    }
    static QByteArray goodPack(const QByteArray& colour) {
        return zip({{"春节/Color.json", colour}, {"春节/" + colour + ".png", "an image"}});
    }

    int argc = 1;
    char name[5] = "test";
    char* argv[2] = {name, nullptr};
    QCoreApplication application{argc, argv};
    const QString home = QCoreApplication::applicationDirPath() + "/skinres";
    QVector<int> greyNotices;
    QVector<QVector<ChangeSkinInfo>> pushed;
};

TEST_F(SkinTest, AFestivalSkinIsFetchedShownChosenAndReplaced) {
    EXPECT_EQ(offered(), "cx001* cx002 cx003");
    service.offerSkin(festival(1, goodPack("red")));
    service.fail(503, {"/skinpack/"});  // only the first try fails
    skins().init();
    ASSERT_EQ(pushed.size(), 1);
    const ChangeSkinInfo skin = find(pushed[0], "42");
    EXPECT_EQ(skin.isZipComplete, 1);
    EXPECT_EQ(skin.configInfo, "red");
    EXPECT_EQ(readFile(skin.skinPath + "/春节/red.png"), "an image");
    EXPECT_EQ(pushed[0].last().skinId + pushed[0].last().skinName, "cx000Gray");

    EXPECT_EQ(skins().setH5Status("nobody knows it", 1), 1);
    EXPECT_EQ(skins().setH5Status("42", 1), 0);
    restart();
    EXPECT_EQ(offered(), "cx001 cx002 cx003 42*");

    skins().init();  // the service has nothing new
    EXPECT_EQ(pushed[1].size(), 1);
    service.offerSkin(festival(2, goodPack("gold")));
    skins().init();
    EXPECT_EQ(find(pushed[2], "42").configInfo, "gold");
    EXPECT_EQ(localTree(home + "/42").size(), 3u) << "of the old one nothing is left";

    OfferedSkin renamed = festival(3, "no pack");
    renamed.name = "new year";
    service.offerSkin(renamed);
    skins().init();
    EXPECT_EQ(readFile(stored("42").skinPath + '/' + stored("42").skinName + "/gold.png"), "an image");

    OfferedSkin over = festival(4, goodPack("gold"));
    over.endTime = "2001-01-01 00:00:00";
    service.offerSkin(over);
    skins().init();
    EXPECT_EQ(find(pushed[4], "cx001").h5State, 1);
    EXPECT_EQ(offered(), "cx001* cx002 cx003");
}

TEST_F(SkinTest, OnAFullDiskTheSkinStaysAsItWas) {
    service.offerSkin(festival(1, goodPack("red")));
    skins().init();
    EXPECT_EQ(skins().setH5Status("42", 1), 0);
    const auto isWhole = [](const QByteArray& colour) {
        const ChangeSkinInfo skin = stored("42");
        return !readFile(skin.skinPath + '/' + skin.skinName + '/' + colour + ".png").isEmpty();
    };
    OfferedSkin renamed = festival(2, zip({{"new year/Color.json", "gold"}, {"new year/gold.png", "an image"}}));
    renamed.name = "new year";
    service.offerSkin(renamed);
    {
        const FullDisk full;
        skins().init();
        EXPECT_TRUE(isWhole("red"));
    }
    EXPECT_TRUE(isWhole("red"));
    EXPECT_EQ(offered(), "cx001 cx002 cx003 42*");
    skins().init();
    EXPECT_TRUE(isWhole("gold"));
}

TEST_F(SkinTest, TheFirstThreadsStoreTheBuiltInSkinsOnce) {
    for (int round = 0; round < 10; ++round) {
        stored("");  // opens the new database, so that the threads compete only for the skins
        std::vector<std::thread> pages;
        for (int i = 0; i < 8; ++i) pages.emplace_back([] { skins().getGrayStatus(); });
        for (std::thread& page : pages) page.join();
        ASSERT_EQ(offered(), "cx001* cx002 cx003");
        restart();
        DbBase::setDataFolder(dir.filePath(QString("data%1").arg(round)));
    }
}

TEST_F(SkinTest, AHostilePackLeavesTheOldSkinAndNothingOutside) {
    service.offerSkin(festival(1, goodPack("red")));
    skins().init();
    const QByteArray outside = dir.filePath("outside").toUtf8();
    QDir().mkpath(outside);
    const ZipEntry colour{"春节/Color.json", "evil"};
    QVector<ZipEntry> many(10001, colour);
    for (int i = 0; i < many.size(); ++i) many[i].name = QByteArray::number(i);
    const struct {
        const char* what;
        QByteArray pack;
        QString md5 = {};
    } cases[] = {
        {"a name that leads up", zip({colour, {"../evil", "x"}})},
        {"a name that leads up on its way", zip({colour, {"春节/../../evil", "x"}})},
        {"the same for another system", zip({colour, {"春节\\..\\..\\evil", "x"}})},
        {"an absolute name", zip({colour, {outside + "/evil", "x"}})},
        {"a drive", zip({colour, {"C:/evil", "x"}})},
        {"a line break that hides a name", zip({colour, {"a\nComment = /../../../evil", "x"}})},
        {"a link, and a file behind it", zip({colour, {"link", outside, 0120777}, {"link/evil", "x"}})},
        {"more bytes than a skin has", zip({colour, {"large", "x", 0100644, 600u << 20}})},
        {"more files than a skin has", zip(many)},
        {"another digest", goodPack("blue"), "900150983cd24fb0d6963f7d28e17f72"},
        {"half a pack", goodPack("blue").left(100)},
        {"a page", "<html>busy</html>"},
        {"nothing", ""},
    };
    quint64 version = 1;
    for (const auto& test : cases) {
        OfferedSkin skin = festival(++version, test.pack);
        skin.md5 = test.md5;
        service.offerSkin(skin);
        skins().init();
        EXPECT_EQ(stored("42").isZipComplete, 0) << test.what;
        EXPECT_EQ(stored("42").configInfo, "red") << test.what;
        EXPECT_EQ(readFile(home + "/42/春节/Color.json"), "red") << test.what;
        EXPECT_TRUE(localTree(outside).empty()) << test.what;
        EXPECT_EQ(QDir(home).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList({"42", "skinpack"}))
            << test.what;
    }
    OfferedSkin named = festival(1, goodPack("blue"));
    named.id = 43;
    named.name = "../42";
    service.offerSkin(named);
    service.offerSkin(festival(version, goodPack("green")));  // the same version, but now the pack is whole
    skins().init();
    EXPECT_EQ(stored("43").Id, -1);
    EXPECT_EQ(find(pushed.last(), "42").configInfo, "green");
}

TEST_F(SkinTest, InGreyModeNobodyChoosesASkin) {
    skins().setH5Status("cx002", 1);
    service.setGreyStatus(1);
    skins().init();
    skins().init();
    EXPECT_EQ(greyNotices, QVector<int>({1, 0}));
    EXPECT_TRUE(pushed.isEmpty());
    EXPECT_EQ(skins().getGrayStatus(), 1);
    EXPECT_EQ(skins().setH5Status("cx003", 1), CloudSkinQuery::GreyMode);
    EXPECT_EQ(offered(), "cx001* cx002 cx003");
    restart();
    EXPECT_EQ(skins().getGrayStatus(), 1) << "also before the service is asked";
    skins().init();
    EXPECT_EQ(greyNotices.last(), 0);

    service.setGreyStatus(0);
    service.refuse("500", {"/grayConfig/query"});
    skins().init();
    EXPECT_EQ(skins().getGrayStatus(), 1) << "a refusal changes nothing";
    skins().init();
    EXPECT_EQ(skins().getGrayStatus(), 0);
    ASSERT_EQ(pushed.size(), 1);
    EXPECT_EQ(find(pushed[0], "cx001").h5State, 1);
    EXPECT_EQ(skins().setH5Status("cx003", 1), 0);
}

TEST_F(SkinTest, RequestsAsTheyCrossTheWire) {
    service.offerSkin(festival(1, goodPack("red")));
    skins().init();
    const QMap<QString, QStringList> keys{
        {"/openapi/skinConfig/queryV2", {"encodeData", "encodeType", "termType", "termVersion"}},
        {"/openapi/grayConfig/query", {"termType"}}};
    for (auto it = keys.begin(); it != keys.end(); ++it) {
        ASSERT_EQ(service.seen(it.key()).size(), 1);
        const Cloud::Seen sent = service.seen(it.key()).first();
        const QJsonObject body = QJsonDocument::fromJson(sent.body).object();
        EXPECT_EQ(body.keys(), it.value());
        EXPECT_EQ(body["termType"].toString(), "11");
        const QString text = QString("clientId=pcapp&clientKey=%1&msgId=%2&timeStamp=%3&version=1.1")
                                 .arg(AccountNetConfig::instance()->values().clientKey, QString(sent.headers["msgid"]),
                                      QString(sent.headers["timestamp"]));
        EXPECT_EQ(sent.headers["signature"],
                  QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex());
        EXPECT_EQ(sent.headers["content-type"], "application/json;UTF-8");
        EXPECT_EQ(sent.headers["accept"], "application/json");
        EXPECT_FALSE(sent.headers.contains("authorization"));
        EXPECT_EQ(sent.status, 200);
        if (!body.contains("encodeData")) continue;
        EXPECT_EQ(body["termVersion"].toString(), "7.2.1");
        EXPECT_EQ(body["encodeType"].toInt(), 2);
        const QByteArray data = QByteArray::fromBase64(body["encodeData"].toString().toLatin1());
        EXPECT_EQ(data.left(16), AccountNetConfig::instance()->values().initialisationVector);
        EXPECT_EQ(data.size(), 32);
    }
    const Cloud::Seen pack = service.seen("/skinpack/").first();
    EXPECT_EQ(pack.method + " " + pack.path, "GET /skinpack/42.zip");
    EXPECT_EQ(pack.headers["content-type"], "application/octet-stream");
    EXPECT_EQ(pack.headers["x-zuzedi-channelsrc"], "the channel");
    EXPECT_FALSE(pack.headers.contains("authorization"));
}

TEST_F(SkinTest, AFileIsReplacedOnlyByAWholeOne) {
    service.offerSkin(festival(1, "the whole file"));
    const QString path = put("target", "old"), url = service.https() + "/skinpack/42.zip";
    const struct {
        int status;
        qint64 result;
    } cases[] = {{404, 9438}, {500, 1}};
    for (const auto& test : cases) {
        service.fail(test.status, {"/skinpack/", {}, 1, 3});
        EXPECT_EQ(skins().downloadSkinPack(url, path), test.result);
        EXPECT_EQ(readFile(path), "old");
    }
    service.fail(500, {"/skinpack/", {}, 1, 2});
    EXPECT_EQ(skins().downloadSkinPack(url, path), 0);
    EXPECT_EQ(readFile(path), "the whole file");
    EXPECT_EQ(skins().downloadSkinPack(url, dir.filePath("no folder/target")), 9513);
}

TEST_F(SkinTest, OneWithoutAnAddressIsCompleteUntilItGetsOne) {
    LyingServer server;
    NetConfigValues config = AccountNetConfig::instance()->values();
    config.skinServiceUrl = server.address();
    AccountNetConfig::instance()->set(config);
    const auto answer = [&](const QByteArray& address) {
        server.sayBy([=](const LyingServer::Request& request) {
            if (request.target == "/pack") return goodPack("red");
            return R"({"resultCode":200,"resultData":[{"id":42,"skinName":"春节","skinVersion":1,"skinUrl":")" +
                   address + R"("}]})";
        });
    };
    const struct {
        QByteArray address;
        bool isPushed;
    } days[] = {{"", true}, {"", false}, {server.address().toUtf8() + "/pack", true}, {"", false}};
    for (const auto& day : days) {
        answer(day.address);
        skins().init();
        EXPECT_EQ(find(pushed.last(), "42").Id != -1, day.isPushed);
        EXPECT_EQ(stored("42").isZipComplete, 1);
    }
    EXPECT_EQ(stored("42").configInfo, "red");
}

TEST_F(SkinTest, TheHostMayBringItsOwnArchiver) {
    const QString archiver = QCoreApplication::applicationDirPath() + "/7z.exe", note = dir.filePath("note");
    QFile script(archiver);
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    script.write("#!/bin/sh\necho used > '" + note.toUtf8() + "'\nexec 7z \"$@\"\n");
    script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    script.close();
    service.offerSkin(festival(1, goodPack("red")));
    skins().init();
    QFile::remove(archiver);
    EXPECT_EQ(readFile(note), "used\n");
    EXPECT_EQ(stored("42").configInfo, "red");
}

TEST_F(SkinTest, WhatBecomesOfTheServicesAnswers) {
    LyingServer server;
    NetConfigValues config = AccountNetConfig::instance()->values();
    config.skinServiceUrl = server.address();
    AccountNetConfig::instance()->set(config);
    const struct {
        QByteArray answer;
        QString version;  // of the skin that is stored afterwards
        int grey;
    } cases[] = {
        {"", "", 0},
        {"<html>busy</html>", "", 0},
        {R"([{"id":7}])", "", 0},
        {R"({"resultData":{"status":1}})", "", 0},
        {R"({"resultCode":500,"resultData":{"status":1}})", "", 0},
        {R"({"resultCode":200,"resultData":[{"id":7,"skinVersion":1}]})", "", 0},  // without a name
        {R"({"resultCode":500,"resultData":[{"id":7,"skinName":"a","skinVersion":2}]})", "2", 0},
        {R"({"resultCode":200,"resultData":[{"id":7,"skinName":"a","skinVersion":9007199254740993}]})",
         "9007199254740993", 0},
        {R"({"resultCode":"200","resultData":{"status":1}})", "9007199254740993", 1},
    };
    for (const auto& test : cases) {
        server.say(test.answer);
        skins().init();
        EXPECT_EQ(stored("7").skinVersion, test.version) << test.answer.toStdString();
        EXPECT_EQ(skins().getGrayStatus(), test.grey) << test.answer.toStdString();
    }
}
