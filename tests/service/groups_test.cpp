// Checks without the library which requests the service accepts for groups and the safe box.
#include <gtest/gtest.h>

#include "client.h"
#include "service/cloud.h"

namespace {

struct Groups : testing::Test {
    Groups() { client.headers = {"Authorization: " + service.authorisation(), "x-yun-svc-type: 2"}; }

    QString address(const QString& module) {
        const Answer answer = client.post(service.http() + "/user/route/qryRoutePolicy",
                                          {{"userInfo", QJsonObject{{"accountName", Cloud::Account}}}});
        for (const QJsonValue& route : answer.data()["routePolicyList"].toArray())
            if (route["modName"] == module) return route["httpUrl"].toString();
        return "no address";
    }
    QString result(const Answer& answer) { return answer.json()["result"].toObject()["resultCode"].toString(); }

    Cloud service;
    Client client;
};

TEST_F(Groups, AnUploadIsTakenOnlyAsItShouldBe) {
    service.group("Trip").makeFolder("other");
    const QString id = service.groupId("Trip"), other = service.group("Trip").id("other");
    const QString root = "00019700101000000001/00019700101000000216/" + id;
    const QJsonObject good{{"accountInfo", QJsonObject{{"accountName", Cloud::Account}, {"accountType", "1"}}},
                           {"groupID", id},
                           {"path", root},
                           {"seqNo", "S"},
                           {"parentCatalogID", id},
                           {"fileCount", 1},
                           {"totalSize", 3},
                           {"manualRename", 0},
                           {"uploadContent", QJsonObject{{"contentName", "a.txt"},
                                                         {"contentSize", 3},
                                                         {"digest", "900150983CD24FB0D6963F7D28E17F72"},
                                                         {"extInfo", QJsonObject{{"modifyTime", "20210304170607"}}}}}};
    const QString BadRequest = "200000001";
    const struct {
        const char* member;
        QJsonValue value;
        QString code;
    } cases[] = {
        {"seqNo", "S", "0"},
        {"accountInfo", QJsonObject{{"accountName", "13900005678"}, {"accountType", "1"}}, BadRequest},
        {"groupID", "another", "200000403"},
        {"path", root + "/" + other, BadRequest},
        {"path", "elsewhere", "9149"},
        {"parentCatalogID", "gone", "9149"},
        {"totalSize", 4, BadRequest},
        {"uploadContent", QJsonObject{{"contentName", "a.txt"}, {"contentSize", 3}}, BadRequest},
    };
    const QString url = address("shareGroup") + "/kuvo/openApi/getGroupFileUploadURLV3";
    for (const auto& change : cases) {
        QJsonObject body = good;
        body[QLatin1String(change.member)] = change.value;
        const Answer answer = client.post(url, body);
        EXPECT_EQ(change.code, result(answer)) << change.member << answer.body.constData();
    }
    EXPECT_EQ(BadRequest, result(client.post(service.http() + "/kuvo/openApi/getGroupFileUploadURLV3", good)));
    service.group("Trip", {{"13900005678", Member::Owner}, {Cloud::Account, Member::Reader}});
    EXPECT_EQ("200000404", result(client.post(url, good)));
}

TEST_F(Groups, TheSafeBoxOpensForItsPasswordAlone) {
    service.safeBox().put("letter", "x");
    const QString url = address("personal") + "/lanterixApp/devapp/saes_safeBox.ISafeBox";
    const auto list = [&](const QString& session) {
        return client
            .send("POST", url,
                  "<safeBoxGetDisk><safeBoxGetDiskReq><MSISDN>13800001234</MSISDN><catalogID>"
                  "00019700101000000001</catalogID><filterType>0</filterType><catalogSortType>1"
                  "</catalogSortType><contentSortType>1</contentSortType><sortDirection>0</sortDirection>"
                  "<startNumber>1</startNumber><endNumber>9</endNumber></safeBoxGetDiskReq></safeBoxGetDisk>",
                  {"Content-Type: text/xml;UTF-8", "x-app-sessionid: " + session.toLatin1()})
            .body;
    };
    EXPECT_TRUE(list("guessed").contains("resultCode=\"200000414\""));
    EXPECT_TRUE(list(service.openSafeBox()).contains("<contentName>letter<"));
    service.addAccount("13900005678", "p");
    EXPECT_TRUE(list(service.openSafeBox("13900005678")).contains("resultCode=\"200000414\""));
    for (const char* password : {"open sesame", "b3Blbg==::b3Blbg==", "::"})
        EXPECT_EQ(
            "04000001",
            client.post(address("personal") + "/safebox/login", {{"account", Cloud::Account}, {"password", password}})
                .code())
            << password;
}

}  // namespace
