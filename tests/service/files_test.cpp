#define OPENSSL_SUPPRESS_DEPRECATED
#include <gtest/gtest.h>
#include <openssl/sha.h>

#include <QCryptographicHash>

#include "client.h"
#include "service/cloud.h"

namespace {

QString sha256(const QByteArray& bytes) {
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex().toUpper();
}

struct Files : testing::Test {
    Files() {
        client.headers = {"Authorization: " + service.authorisation(), "x-yun-api-version: v1"};
        for (const QJsonValue route : client
                                          .post(service.http() + "/user/route/qryRoutePolicy",
                                                {{"userInfo", QJsonObject{{"accountName", Cloud::Account}}}})
                                          .data()["routePolicyList"]
                                          .toArray())
            if (route["modName"] == "personal") personal = route["httpUrl"].toString();
    }

    Answer ask(const QString& path, const QJsonObject& body) { return client.post(personal + path, body); }

    QJsonObject file(const QString& name, const QByteArray& bytes, int partSize) {
        QJsonArray parts;
        SHA256_CTX hash;
        SHA256_Init(&hash);
        for (int at = 0; at < bytes.size(); at += partSize) {
            const QByteArray part = bytes.mid(at, partSize);
            QJsonObject entry{{"partNumber", at / partSize + 1}, {"partSize", part.size()}};
            QJsonArray words;
            for (const auto word : hash.h) words += double(word);
            if (at > 0) entry["parallelHashCtx"] = QJsonObject{{"partOffset", at}, {"h", words}};
            SHA256_Update(&hash, part.constData(), size_t(part.size()));
            parts += entry;
        }
        return {{"parentFileId", "/"},
                {"name", name},
                {"type", "file"},
                {"size", bytes.size()},
                {"contentHash", sha256(bytes)},
                {"contentHashAlgorithm", "SHA256"},
                {"fileRenameMode", "auto_rename"},
                {"localCreatedAt", "2024-03-05T01:02:03.004Z"},
                {"localUpdatedAt", "2024-03-05T01:02:03.004Z"},
                {"partInfos", parts},
                {"parallelUpload", true}};
    }

    void send(const QJsonObject& created, const QByteArray& bytes, int partSize) {
        for (const QJsonValue part : created["partInfos"].toArray()) {
            const int number = part["partNumber"].toInt();
            Client plain;
            EXPECT_EQ(200, plain
                               .send("PUT", part["uploadUrl"].toString(), bytes.mid((number - 1) * partSize, partSize),
                                     {"Content-Type: application/octet-stream"})
                               .status);
        }
    }

    QJsonObject completion(const QJsonObject& created, const QByteArray& bytes) {
        return {{"fileId", created["fileId"]},
                {"uploadId", created["uploadId"]},
                {"contentHash", sha256(bytes)},
                {"contentHashAlgorithm", "SHA256"}};
    }

    // Returns the state of the job whose id is in `answer`, such as "Running" or "Succeed".
    QString finish(const Answer& answer) {
        const QString id = answer.data()["taskId"].toString();
        return ask("/task/get", {{"taskId", id}}).data()["taskInfo"].toObject()["status"].toString();
    }

    Cloud service;
    Client client;
    QString personal;
};

TEST_F(Files, AnUploadInPartsBecomesAFile) {
    const QByteArray bytes = QByteArray(1 << 16, 'a') + QByteArray(1 << 16, 'b') + "end";
    const Answer created = ask("/file/create", file("big.bin", bytes, 1 << 16));
    ASSERT_EQ("0000", created.code()) << created.body.constData();
    ASSERT_EQ(3, created.data()["partInfos"].toArray().size());

    const QJsonObject completion = this->completion(created.data(), bytes);
    EXPECT_NE("0000", ask("/file/complete", completion).code()) << "nothing was sent yet";
    send(created.data(), bytes, 1 << 16);
    const QJsonArray parts =
        ask("/file/listUploadedParts", {{"fileId", completion["fileId"]},
                                        {"uploadId", completion["uploadId"]},
                                        {"pageInfo", QJsonObject{{"pageSize", 2}, {"pageCursor", "2"}}}})
            .data()["uploadedParts"]
            .toArray();
    ASSERT_EQ(1, parts.size());
    EXPECT_EQ(3, parts[0]["partSize"].toInt());

    ASSERT_EQ("0000", ask("/file/complete", completion).code());
    EXPECT_EQ("0000", ask("/file/complete", completion).code()) << "the first answer may have been lost";
    EXPECT_EQ(bytes, service.read("big.bin"));

    // The service has this file already, and needs no bytes for a copy under another name. Other content under the same
    // name gets a new name.
    EXPECT_TRUE(ask("/file/create", file("big.bin", bytes, 1 << 16)).data()["exist"].toBool());
    EXPECT_TRUE(ask("/file/create", file("copy.bin", bytes, 1 << 16)).data()["rapidUpload"].toBool());
    EXPECT_EQ(bytes, service.read("copy.bin"));
    EXPECT_EQ("big(1).bin", ask("/file/create", file("big.bin", "other", 1 << 16)).data()["fileName"].toString());
}

TEST_F(Files, WhatIsSentAtOnceUnderATakenNameIsCountedOn) {
    service.put("a.bin", "there");
    const QByteArray contents[] = {"first", "second"};
    const QJsonObject begun[] = {ask("/file/create", file("a.bin", contents[0], 100)).data(),
                                 ask("/file/create", file("a.bin", contents[1], 100)).data()};
    for (const int i : {0, 1}) {
        send(begun[i], contents[i], 100);
        ASSERT_EQ("0000", ask("/file/complete", completion(begun[i], contents[i])).code());
    }
    EXPECT_EQ("first", service.read("a(1).bin"));
    EXPECT_EQ("second", service.read("a(2).bin"));
}

TEST_F(Files, WhatWasAnnouncedMustArrive) {
    const QByteArray bytes(200000, 'x');
    const QJsonObject good = file("a", bytes, 65536);
    const auto with = [&](const char* key, const QJsonValue& value) {
        QJsonObject changed = good;
        changed[QLatin1String(key)] = value;
        return changed;
    };
    QJsonArray wrongSize = good["partInfos"].toArray(), withoutState = wrongSize, wrongState = wrongSize;
    wrongSize[1] = QJsonObject{{"partNumber", 2}, {"partSize", 65535}};
    withoutState[1] = QJsonObject{{"partNumber", 2}, {"partSize", 65536}};
    const struct {
        QJsonObject body;
        QString code;
    } cases[] = {
        {with("parentFileId", "gone"), "04000010"},        {with("name", "a/b"), "04000002"},
        {with("fileId", "unknown"), "02010105"},           {with("contentHash", "12"), "04000001"},
        {with("contentHashAlgorithm", "MD5"), "04000001"}, {with("localCreatedAt", "yesterday"), "04000001"},
        {with("partInfos", wrongSize), "04000001"},        {with("partInfos", withoutState), "04000001"},
        {with("fileRenameMode", "ask"), "04000001"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(test.code, ask("/file/create", test.body).code()) << QJsonDocument(test.body).toJson().constData();

    // The service refuses bytes that differ from the announced ones, and a hash state of other bytes.
    const QJsonObject created = ask("/file/create", good).data();
    send(created, QByteArray(200000, 'y'), 65536);
    EXPECT_EQ("04000022", ask("/file/complete", completion(created, bytes)).code());
    QJsonObject part = wrongState[1].toObject();
    part["parallelHashCtx"] = QJsonObject{{"partOffset", 65536}, {"h", QJsonArray{1, 2, 3, 4, 5, 6, 7, 8}}};
    wrongState[1] = part;
    const QJsonObject second = ask("/file/create", with("partInfos", wrongState)).data();
    send(second, bytes, 65536);
    EXPECT_EQ("04000022", ask("/file/complete", completion(second, bytes)).code());
    EXPECT_TRUE(service.tree().empty());
}

TEST_F(Files, MoreThanAHundredPartsAreRequestedLater) {
    const QByteArray bytes(64 * 150, 'm');
    QJsonObject body = file("many", bytes, 64);
    QJsonArray all = body["partInfos"].toArray(), first, rest;
    for (int i = 0; i < all.size(); ++i) (i < 100 ? first : rest) += all[i];
    EXPECT_EQ("04000001", ask("/file/create", body).code());
    body["partInfos"] = first;
    const QJsonObject created = ask("/file/create", body).data();
    send(created, bytes, 64);
    const Answer more = ask("/file/getUploadUrl",
                            {{"fileId", created["fileId"]}, {"uploadId", created["uploadId"]}, {"partInfos", rest}});
    ASSERT_EQ(50, more.data()["partInfos"].toArray().size()) << more.body.constData();
    EXPECT_EQ("04000021", ask("/file/complete", completion(created, bytes)).code());
    send(more.data(), bytes, 64);
    EXPECT_EQ("0000", ask("/file/complete", completion(created, bytes)).code());
    EXPECT_EQ(bytes, service.read("many"));
}

TEST_F(Files, BatchesAnswerEachForItself) {
    QJsonArray requests, ids;
    for (const char* name : {"a", "b", "c?"}) requests += QJsonObject{{"id", name}, {"body", file(name, name, 10)}};
    const QJsonArray created =
        ask("/file/batchCreate", {{"subRequestList", requests}}).data()["subResponseList"].toArray();
    ASSERT_EQ(3, created.size());
    EXPECT_EQ("04000002", created[2]["code"].toString());
    requests = {};
    for (int i = 0; i < 2; ++i) {
        const QByteArray bytes = created[i]["id"].toString().toUtf8();
        send(created[i]["data"].toObject(), bytes, 10);
        requests +=
            QJsonObject{{"id", QString::number(i + 1)}, {"body", completion(created[i]["data"].toObject(), bytes)}};
        ids += created[i]["data"]["fileId"];
    }
    const QJsonArray completed =
        ask("/file/batchComplete", {{"subRequestList", requests}}).data()["subResponseList"].toArray();
    EXPECT_EQ("0000", completed[0]["code"].toString());
    EXPECT_EQ("0000", completed[1]["code"].toString());

    ids += "gone";
    const QJsonArray items =
        ask("/file/batchGetDownloadUrl", {{"fileIds", ids}, {"expireSec", 86400}}).data()["items"].toArray();
    ASSERT_EQ(3, items.size());
    EXPECT_EQ("a", Client().get(items[0]["downloadUrl"].toString()).body);
    EXPECT_EQ("04000010", items[2]["errCode"].toString());
}

TEST_F(Files, ListingsComeInPages) {
    for (int i = 0; i < 130; ++i) service.put(QString("folder/%1").arg(i), "x");
    service.drive().makeFolder("folder/sub");
    QStringList names;
    QJsonObject body{{"parentFileId", service.drive().id("folder")}, {"orderBy", "name"}, {"orderDirection", "ASC"}};
    QString cursor;
    do {
        if (!cursor.isEmpty()) body["pageInfo"] = QJsonObject{{"pageSize", 100}, {"pageCursor", cursor}};
        const QJsonObject data = ask("/file/list", body).data();
        for (const QJsonValue item : data["items"].toArray()) names += item["name"].toString();
        cursor = data["nextPageCursor"].toString();
    } while (!cursor.isEmpty() && names.size() < 1000);
    EXPECT_EQ(131, names.size());
    EXPECT_EQ("0", names.first());
    body["pageInfo"] = QJsonObject{{"pageSize", 100}, {"pageCursor", "100"}};
    EXPECT_EQ("04000001", ask("/file/list", body).code()) << "cursors aren't for the client to make";
    EXPECT_EQ("130", ask("/file/statsDir", {{"fileId", "/"}}).data()["totalSize"].toString());
}

TEST_F(Files, TheBinGivesBackWhatItTook) {
    service.put("a/one", "1");
    service.put("a/two", "2");
    const QString folder = service.drive().id("a"), one = service.drive().id("a/one");
    const FileTree before = service.tree();
    EXPECT_EQ("Succeed", finish(ask("/recyclebin/batchTrash", {{"fileIds", QJsonArray{folder}}})));
    EXPECT_TRUE(service.tree().empty());
    EXPECT_EQ("04000010", ask("/file/getDownloadUrl", {{"fileId", one}}).code());
    EXPECT_EQ(1, ask("/recyclebin/list", {}).data()["items"].toArray().size());
    EXPECT_EQ("PartialSucceed", finish(ask("/recyclebin/batchRestore", {{"fileIds", QJsonArray{folder, "gone"}}})));
    EXPECT_EQ(before, service.tree());

    service.keepTasksRunning(1);
    const Answer move = ask("/file/batchMove", {{"fileIds", QJsonArray{one}}, {"toParentFileId", "/"}});
    EXPECT_EQ("Running", finish(move));
    EXPECT_EQ("Succeed", finish(move));
    EXPECT_EQ("1", service.read("one"));
    EXPECT_EQ("04000001", ask("/file/batchMove", {{"toParentFileId", "/"}}).code());
    ask("/file/batchDelete", {{"fileIds", QJsonArray{one, folder}}});
    EXPECT_TRUE(service.tree().empty());
    EXPECT_EQ(0, ask("/recyclebin/list", {}).data()["items"].toArray().size());
}

TEST_F(Files, AFileRemembersWhatItWas) {
    service.put("a", "old");
    service.put("a", "new");
    const QString id = service.drive().id("a");
    const QJsonValue revision =
        ask("/revision/listRevision", {{"fileId", id}}).data()["items"].toArray().at(0)["revisionId"];
    const QString address =
        ask("/revision/getRevision", {{"fileId", id}, {"revisionId", revision}}).data()["downloadUrl"].toString();
    EXPECT_EQ("old", Client().get(address).body);
    EXPECT_EQ("0000", ask("/revision/restoreRevision", {{"fileId", id}, {"revisionId", revision}}).code());
    EXPECT_EQ("old", service.read("a"));

    service.drive().setAudit("a", 3);
    const QJsonObject refused = ask("/file/getDownloadUrl", {{"fileId", id}}).data();
    EXPECT_EQ(3, refused["contentAuditInfo"]["auditResult"].toInt());
    EXPECT_FALSE(refused.contains("url"));
}

TEST_F(Files, TheSafeBoxNeedsItsSession) {
    service.safeBox().put("secret", "s");
    service.put("open", "o");
    const auto names = [&](const QList<QByteArray>& headers) {
        const Answer answer = client.send("POST", personal + "/file/list", "{\"parentFileId\":\"/\"}",
                                          QList<QByteArray>{"Content-Type: application/json"} + headers);
        const QString name = answer.data()["items"].toArray().at(0)["name"].toString();
        return name.isEmpty() ? answer.code() : name;
    };
    const QByteArray session = "x-yun-sbox-session-id: " + service.openSafeBox().toLatin1();
    EXPECT_EQ("open", names({"x-yun-module-type: 100"}));
    EXPECT_EQ("secret", names({"x-yun-module-type: 101", session}));
    EXPECT_EQ("04000001", names({"x-yun-module-type: 100", session}));
    EXPECT_EQ("04000001", names({"x-yun-module-type: 101"}));
    service.closeSafeBoxes();
    EXPECT_EQ("04050009", names({"x-yun-module-type: 101", session}));
}

TEST_F(Files, AGroupTakesFilesFromItsMembers) {
    Drive group = service.shared("group-1");
    QJsonObject body = file("a", "bytes", 10);
    body["parentFileId"] = "0";
    body["groupId"] = "group-1";
    const QJsonObject created = ask("/dynamic/file/create", body).data();
    send(created, "bytes", 10);
    QJsonObject completion = this->completion(created, "bytes");
    completion["groupId"] = "group-1";
    EXPECT_EQ("0000", ask("/dynamic/file/complete", completion).code());
    EXPECT_EQ("bytes", group.read("a"));
    group.put("folder/b", "bytes");
    const QJsonObject folder{{"fileId", group.id("folder")}};
    EXPECT_EQ("5", ask("/file/statsDir", folder).data()["totalSize"].toString());
    service.shared("group-1", {"13900000000"});
    EXPECT_EQ("04010403", ask("/dynamic/file/create", body).code());
    EXPECT_EQ("04000010", ask("/file/statsDir", folder).code());
}

}  // namespace
