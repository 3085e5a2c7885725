#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QDateTime>

#include "client.h"
#include "service/cloud.h"

namespace {

struct Login : testing::Test {
    Answer login(const QString& account, const QString& password) {
        return client.post(service.http() + "/user/login", {{"account", account},
                                                            {"password", password},
                                                            {"deviceId", "d"},
                                                            {"clientVersion", "1"},
                                                            {"deviceInfo", "i"}});
    }
    Cloud service;
    Client client;
};

TEST_F(Login, TakesWhatAUserTypes) {
    const Answer answer = login("+86 138 0000 1234", Cloud::Password);
    ASSERT_EQ("0000", answer.code()) << answer.body.constData();
    EXPECT_EQ("13800001234", answer.data()["account"].toString());
    const QString token = answer.data()["token"].toString();
    EXPECT_TRUE(service.secretsHandedOut().contains(token));

    client.headers = {"Authorization: Basic " + ("pc:13800001234:" + token).toUtf8().toBase64()};
    const Answer routes = client.post(service.http() + "/user/route/qryRoutePolicy",
                                      {{"modAddrType", 1}, {"userInfo", QJsonObject{{"accountName", Cloud::Account}}}});
    ASSERT_EQ("0000", routes.code());
    const QJsonArray list = routes.data()["routePolicyList"].toArray();
    EXPECT_TRUE(std::any_of(list.begin(), list.end(), [](const QJsonValue& route) {
        return route["modName"] == "personal" && route["httpsUrl"].toString().startsWith("https://127.0.0.1:");
    }));

    const auto logout = [&](const QString& with) {
        return client
            .send("POST", service.http() + "/tellin/logout.do",
                  ("<root><msisdn>13800001234</msisdn><userid>1</userid><token>" + with + "</token></root>").toUtf8(),
                  {"Content-Type: application/xml; charset=utf-8"})
            .body;
    };
    EXPECT_FALSE(logout("guess").contains("<return>0</return>"));
    EXPECT_TRUE(logout(token).contains("<return>0</return>"));
    EXPECT_EQ("05050006", client.post(service.http() + "/user/status/query", {{"phoneNumber", Cloud::Account}}).code());
}

TEST_F(Login, RefusesTheWrongOnesAlike) {
    const Answer wrong = login(Cloud::Account, "guess"), unknown = login("13900000000", "guess");
    EXPECT_EQ("1010001", wrong.code());
    EXPECT_EQ(wrong.body, unknown.body);
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.locked = true; });
    EXPECT_EQ("1010002", login(Cloud::Account, Cloud::Password).code());
}

TEST_F(Login, DiskSizesAgreeInBothInterfaces) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) {
        details.diskSizeMib = 5000;
        details.userDomainId = "42";
    });
    const QString disk = service.http() + "/disk/getPersonalDiskInfo",
                  user = service.http() + "/lanterixApp/devapp/IUser";
    EXPECT_EQ("05050006", client.post(disk, {{"account", Cloud::Account}, {"userDomainId", "42"}}).code());
    EXPECT_TRUE(client.postXml(user, "<getDiskInfo/>").body.contains("resultCode=\"200000413\""));

    client.headers = {"Authorization: " + service.authorisation()};
    EXPECT_EQ("5000",
              client.post(disk, {{"account", Cloud::Account}, {"userDomainId", "42"}}).data()["diskSize"].toString());
    const Answer classic = client.postXml(
        user, "<?xml version=\"1.0\" encoding=\"utf-8\"?><getDiskInfo><MSISDN>13800001234</MSISDN></getDiskInfo>");
    EXPECT_TRUE(classic.body.contains("resultCode=\"0\"><diskSize>5000</diskSize>")) << classic.body.constData();
    EXPECT_TRUE(client.postXml(user, "<getServiceDiskInfo/>").body.contains("<totalSize>5000</totalSize>"));
}

TEST_F(Login, TheConfigurationCentreWantsTheClientsKey) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) {
        details.userDomainId = "42";
        details.features["smartMouse"] = 1;
    });
    const auto ask = [&](const QByteArray& key) {
        const QByteArray id(32, 'A'), time = QByteArray::number(QDateTime::currentMSecsSinceEpoch());
        const QByteArray text =
            "clientId=pcapp&clientKey=" + key + "&msgId=" + id + "&timeStamp=" + time + "&version=1.1";
        client.headers = {"clientId: pcapp", "version: 1.1", "msgId: " + id, "timeStamp: " + time,
                          "signature: " + QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex()};
        return client
            .post(service.http() + "/openapi/general/getStatus", {{"userId", "42"}, {"businessType", "smartMouse"}})
            .json();
    };
    const QJsonObject answer = ask(service.clientSettings()["clientKey"].toString().toLatin1());
    EXPECT_EQ(200, answer["resultCode"].toInt());
    EXPECT_EQ(1, answer["resultData"]["status"].toInt());
    EXPECT_NE(200, ask("guess")["resultCode"].toInt());
}

}  // namespace
