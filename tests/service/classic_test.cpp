#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QDir>
#include <QDomDocument>
#include <QFileInfo>

#include "client.h"
#include "service/cloud.h"

namespace {

struct Classic : testing::Test {
    Classic() { client.headers = {"Authorization: " + service.authorisation(), "x-zuzedi-uploadSrc: 1"}; }

    // Sends the XML in `body`, keeps the answer, and returns its result code.
    QString ask(const char* interface, const QString& body) {
        const Answer answer = client.postXml(service.http() + "/lanterixApp/devapp/" + interface,
                                             ("<?xml version=\"1.0\" encoding=\"utf-8\"?>" + body).toUtf8());
        xml = answer.body;
        QDomDocument document;
        document.setContent(answer.body);
        result = document.documentElement();
        return result.attribute("resultCode");
    }
    QString text(const char* name) {
        const QDomNodeList all = result.elementsByTagName(name);
        return all.isEmpty() ? QString("no element") : all.at(0).toElement().text();
    }
    QString list(const QString& catalog, int first, int last) {
        return ask("ICatalog",
                   QString("<getDisk><MSISDN>13800001234</MSISDN><catalogID>%1</catalogID><filterType>0</filterType>"
                           "<catalogSortType>1</catalogSortType><contentSortType>1</"
                           "contentSortType><sortDirection>0</sortDirection>"
                           "<startNumber>%2</startNumber><endNumber>%3</endNumber></getDisk>")
                       .arg(catalog)
                       .arg(first)
                       .arg(last));
    }
    QString createUpload(const QString& name, const QByteArray& bytes) {
        const QString digest = QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().toUpper();
        return ask("IUploadAndDownload",
                   QString("<pcUploadFileRequest><ownerMSISDN>13800001234</ownerMSISDN><fileCount>1</"
                           "fileCount><totalSize>%1</totalSize>"
                           "<uploadContentList "
                           "length=\"1\"><uploadContentInfo><contentName><![CDATA[%2]]></"
                           "contentName><contentSize>%1</contentSize>"
                           "<digest>%3</digest></uploadContentInfo></"
                           "uploadContentList><parentCatalogID>00019700101000000001</parentCatalogID>"
                           "<operation>0</operation><manualRename>2</manualRename></pcUploadFileRequest>")
                       .arg(bytes.size())
                       .arg(name, digest));
    }
    QByteArray send(const QString& address, const QString& task, const QByteArray& bytes, int from) {
        const int last = std::max(0, bytes.size() - 1);
        Client fresh;  // if a reused connection breaks, curl sends everything again by itself
        fresh.headers = client.headers;
        return fresh
            .send("POST", address, bytes.mid(from),
                  {"Content-Type: application/octet-stream", "uploadtaskID: " + task.toLatin1(),
                   "contentSize: " + QByteArray::number(bytes.size()),
                   "Range: bytes=" + QByteArray::number(from) + '-' + QByteArray::number(last)})
            .body;
    }

    Cloud service;
    Client client;
    QDomElement result;
    QByteArray xml;
};

TEST_F(Classic, AnInterruptedUploadGoesOn) {
    const QByteArray bytes(100000, 'z');
    ASSERT_EQ("0", createUpload("a & b.txt", bytes)) << xml.constData();
    EXPECT_EQ("1", text("isNeedUpload"));
    const QString task = text("uploadTaskID"), content = text("contentID");
    EXPECT_EQ(32, content.size());
    service.cutAfter(60000);
    send(text("redirectionUrl"), task, bytes, 0);

    const QString state =
        QString(
            "<syncUploadTaskInfo><account>13800001234</account><taskList length = \"1\"><liteTaskInfo>"
            "<taskID>%1</taskID><contentID>%2</contentID></liteTaskInfo></taskList></syncUploadTaskInfo>")
            .arg(task, content);
    ASSERT_EQ("0", ask("IUploadAndDownload", state)) << xml.constData();
    EXPECT_EQ("60000", text("pgs"));
    EXPECT_TRUE(send(text("uploadURL"), task, bytes, 60000).contains("<resultCode>0<"));
    EXPECT_EQ(bytes, service.read("a & b.txt"));
    ask("IUploadAndDownload", state);
    EXPECT_EQ("", text("uploadURL"));

    EXPECT_EQ("0", createUpload("a & b.txt", bytes));
    EXPECT_EQ("0", text("isNeedUpload"));
    EXPECT_EQ(content, text("contentID"));

    ASSERT_EQ("0", ask("IUploadAndDownload",
                       QString("<downloadRequestV2><downloadRequestReqV2><msisdn>13800001234</"
                               "msisdn><contentID>%1</contentID>"
                               "<fileVersion>-1</fileVersion></downloadRequestReqV2></downloadRequestV2>")
                           .arg(content)));
    EXPECT_EQ(bytes, client.get(text("downloadURL")).body);
}

TEST_F(Classic, WrongBytesDontBecomeAFile) {
    createUpload("a", "right");
    EXPECT_FALSE(send(text("redirectionUrl"), text("uploadTaskID"), "wrong", 0).contains("<resultCode>0<"));
    EXPECT_TRUE(service.tree().empty());
    createUpload("empty", "");
    EXPECT_TRUE(send(text("redirectionUrl"), text("uploadTaskID"), "", 0).contains("<resultCode>0<"));
    EXPECT_EQ(1u, service.tree().size());
}

// The service has lost the file into which it writes the upload's bytes. So it must refuse them.
TEST_F(Classic, BytesThatFindNoPlaceAreNotTaken) {
    createUpload("a", "bytes");
    ASSERT_TRUE(QDir(QFileInfo(service.caFile()).path() + "/files").removeRecursively());
    EXPECT_FALSE(send(text("redirectionUrl"), text("uploadTaskID"), "bytes", 0).contains("<resultCode>0<"));
    EXPECT_TRUE(service.tree().empty());
}

TEST_F(Classic, CatalogsAreListedFromNumberToNumber) {
    service.put("b.txt", "b");
    service.put("a.txt", "a");
    service.put("z/inside", "i");
    ASSERT_EQ("0", list("00019700101000000001", 1, 2)) << xml.constData();
    EXPECT_EQ("z", text("catalogName"));
    EXPECT_EQ("a.txt", text("contentName"));
    EXPECT_EQ("3", text("nodeCount"));
    EXPECT_EQ("0", text("isCompleted"));
    list("00019700101000000001", 3, 100);
    EXPECT_EQ("b.txt", text("contentName"));
    EXPECT_EQ("00019700101000000001", text("parentCatalogId"));
    EXPECT_EQ("1", text("isCompleted"));
    EXPECT_EQ("9149", list("gone", 1, 2));
}

TEST_F(Classic, FilesAndFoldersAreNamedMovedAndThrownAway) {
    service.put("a/one", "1");
    service.put("two", "2");
    const auto create = [&](const char* name, int rename) {
        return ask("ICatalog", QString("<createCatalogExt><createCatalogExtReq><parentCatalogID>00019700101000000001</"
                                       "parentCatalogID>"
                                       "<newCatalogName><![CDATA[%1]]></newCatalogName><ownerMSISDN>13800001234</"
                                       "ownerMSISDN><catalogType>0</catalogType>"
                                       "<manualRename>%2</manualRename></createCatalogExtReq></createCatalogExt>")
                                   .arg(name)
                                   .arg(rename));
    };
    EXPECT_EQ("0", create("new", 0));
    const QString folder = text("catalogID");
    EXPECT_EQ("200000409", create("new", 0));
    EXPECT_EQ("0", create("new", 2));
    EXPECT_EQ(folder, text("catalogID"));
    EXPECT_EQ("200000400", create("a:b", 0));

    const QString two = service.drive().id("two"), a = service.drive().id("a");
    const auto move = [&](int length) {
        return ask("ICatalog", QString("<moveContentCatalog><MSISDN>13800001234</MSISDN><contentInfoList "
                                       "length=\"%1\"><ID>%2</ID></contentInfoList>"
                                       "<catalogInfoList "
                                       "length=\"1\"><ID>%3</ID></catalogInfoList><newCatalogID>%4</"
                                       "newCatalogID></moveContentCatalog>")
                                   .arg(length)
                                   .arg(two, a, folder));
    };
    EXPECT_EQ("200000001", move(2));
    EXPECT_EQ("0", move(1)) << xml.constData();
    EXPECT_EQ("1", service.read("new/a/one"));
    const auto rename = [&](const char* name) {
        return ask("IContent", QString("<updateContentInfo><MSISDN>13800001234</MSISDN><contentID>%1</contentID>"
                                       "<contentName><![CDATA[%2]]></contentName></updateContentInfo>")
                                   .arg(two, name));
    };
    EXPECT_EQ("200000400", rename("2 < 3"));
    EXPECT_EQ("0", rename("three"));
    EXPECT_EQ("2", service.read("new/three"));
    EXPECT_EQ("0", ask("ICatalog",
                       QString("<mgtVirDirInfo><mgtVirDirInfoReq><account>13800001234</"
                               "account><virCatalogID>00019700101000000054</virCatalogID>"
                               "<catalogIDList length=\"1\"><catalogID>%1</catalogID></catalogIDList><contentIDList "
                               "length=\"0\" /><opr>2</opr>"
                               "</mgtVirDirInfoReq></mgtVirDirInfo>")
                           .arg(folder)));
    EXPECT_TRUE(service.tree().empty());
}

}  // namespace
