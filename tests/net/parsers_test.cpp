// Answers that a client of one's own has fetched by itself.
#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"

namespace {
struct Classic : CloudNet {
    using CloudNet::CloudNet;
    using CloudNet::parserCreateDirResponse;
    using CloudNet::parserDownloadbyUrlResponse;
    using CloudNet::parserGetDisk;
};
struct Pds : CloudPDSNet {
    using CloudPDSNet::CloudPDSNet;
    using CloudPDSNet::parserData;
    using CloudPDSNet::parserDownloadbyUrlPDSResponse;
    using CloudPDSNet::parserSubResponseList;
    using CloudPDSNet::parserUploadFilePDSRequest;
};
}  // namespace

class ParsersTest : public LyingTest {};

TEST_F(ParsersTest, ClassicAnswers) {
    logIn();
    const Classic client(Account);
    const QString catalog =
        "<catalogInfo><catalogID>a</catalogID><parentCatalogId>b</parentCatalogId></catalogInfo>";
    CloudNetBase::FileList nodes;
    qint64 count = 0;
    bool isCompleted = false;
    EXPECT_EQ(
        client.parserGetDisk("<result resultCode=\"0\"><getDiskResult><nodeCount>5</nodeCount><catalogList>" +
                                 catalog + "<catalogInfo/></catalogList></getDiskResult></result>",
                             nodes, count, isCompleted),
        0);
    EXPECT_EQ(nodes.size(), 1);
    EXPECT_EQ(count, 5);
    EXPECT_FALSE(isCompleted);
    QSharedPointer<CloudFolder> folder;
    EXPECT_EQ(client.parserCreateDirResponse("<result resultCode=\"0\">" + catalog + "</result>", folder), 0);
    EXPECT_EQ(folder->getsid(), "a");
    EXPECT_EQ(client.parserCreateDirResponse("<result resultCode=\"7\"/>", folder), 7);
    EXPECT_EQ(client.parserCreateDirResponse("", folder), 1);
    QString url, cdnUrl;
    EXPECT_EQ(Classic::parserDownloadbyUrlResponse("", url, cdnUrl), -1);
}

TEST_F(ParsersTest, PdsAnswers) {
    logIn();
    Pds client(Account);
    QString code, url, hash, algorithm;
    QJsonArray responses;
    EXPECT_EQ(client.parserData(R"({"code":"0000"})", code), 0);
    EXPECT_EQ(client.parserSubResponseList(R"({"code":"0000"})", responses, code), 1);
    EXPECT_EQ(
        client.parserSubResponseList(R"({"code":"0000","data":{"subResponseList":[1]}})", responses, code),
        0);
    EXPECT_EQ(responses.size(), 1);
    CloudNetUploadPDSResponse upload;
    EXPECT_EQ(client.parserUploadFilePDSRequest(
                  QStringLiteral(R"({"code":"4000002","message":"文件名称不符合标准"})"), upload),
              200000400);
    qint64 size = 7;
    EXPECT_EQ(client.parserDownloadbyUrlPDSResponse("", url, unused, size, hash, algorithm, false), -1);
    EXPECT_EQ(client.parserDownloadbyUrlPDSResponse(R"({"code":"0000","data":{"url":"a","contentHash":"h"}})",
                                                    url, unused, size, hash, algorithm, false),
              0);
    EXPECT_EQ(url + hash, "ah");
    EXPECT_EQ(size, 7);

    AccountLogin::AccountData record;
    EXPECT_EQ(client.parserData(R"({"code":"4006"})", code), 4006);
    EXPECT_FALSE(AccountManager::instance()->getAccountInfo(Account, record)) << "the login has ended";
}
