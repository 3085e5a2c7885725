// The road from a login to a file that has been listed, uploaded, moved and deleted, on both APIs, against the
// service; and what of it reaches the log.
#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QFile>
#include <QTemporaryDir>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/log.h"
#include "net/classic/cloudnet.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/uploadtasks.h"
#include "service/cloud.h"

namespace {

const char* const Root = "00019700101000000001";

class Road : public testing::Test {
protected:
    Road() {
        SpdlogBridge::getInstance().logToFile(dir.filePath("log"), level::debug);
        NetClient::setPausePercent(0);
        QString problem;
        EXPECT_TRUE(AccountNetConfig::instance()->load(service.clientSettings(), &problem)) << problem.toStdString();

        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = Cloud::Password;
        EXPECT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "Road", true));
        QVector<RouterAddr> routes;
        QString json;
        EXPECT_FALSE(CloudPDSNet(Cloud::Account).getRoutePolicy(Cloud::Account, routes, json));
        AccountManager::instance()->setRoutes(Cloud::Account, routes);
    }

    // Whatever the tests did, nothing that the service handed out may stand in the log.
    ~Road() override {
        SpdlogBridge::getInstance().flush();
        SpdlogBridge::getInstance().logToConsole(level::warning);
        QFile log(dir.filePath("log"));
        EXPECT_TRUE(log.open(QIODevice::ReadOnly));
        const QString text = QString::fromUtf8(log.readAll());
        EXPECT_FALSE(text.isEmpty());
        for (const QString& secret : service.secretsHandedOut()) {
            EXPECT_FALSE(text.contains(secret)) << secret.toStdString() << " in the log: "
                                                << text.mid(qMax(0, text.indexOf(secret) - 200), 300).toStdString();
        }
    }

    QString makeFile(const QString& name, const QByteArray& bytes) {
        QFile file(dir.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
        return file.fileName();
    }
    QSharedPointer<CloudPDSNet> pds() {
        return CloudNetFactory::pdsCreate(Cloud::Account, PersonalPds, {}).dynamicCast<CloudPDSNet>();
    }
    QSharedPointer<CloudNet> classic() {
        return CloudNetFactory::create(Cloud::Account, PersonalSpace, {}).dynamicCast<CloudNet>();
    }

    QTemporaryDir dir;
    Cloud service;
};

QByteArray someBytes(int size) {
    QByteArray bytes(size, Qt::Uninitialized);
    for (int i = 0; i < size; ++i) bytes[i] = static_cast<char>((i * 2654435761u) >> 13);
    return bytes;
}

QMap<QString, QString> idsByName(const CloudNetPDSBase::FileList& nodes) {
    QMap<QString, QString> ids;
    for (const auto& node : nodes) ids[node->getname()] = node->getsid();
    return ids;
}

}  // namespace

TEST_F(Road, PdsFoldersUploadsListsMovesAndDeletes) {
    const auto client = pds();
    ASSERT_TRUE(client);
    CloudNetUploadRequestPDSParam folder;
    folder.type = "folder";
    folder.folderID = Root;
    folder.localPath = dir.filePath("Ein Ordner & mehr");
    CloudNetUploadPDSResponse madeFolder;
    ASSERT_EQ(client->createCatalog(folder, madeFolder, false), 0);

    // One file in parts, with the hash state that each part continues.
    const QByteArray large = someBytes(12 << 20);
    QVector<SliceUploadInfo> parts;
    CloudNetUploadPDSResponse upload;
    upload.sliceQueue = &parts;
    CloudNetUploadRequestPDSParam file;
    file.folderID = madeFolder.m_strFileId;
    file.localPath = makeFile("large.bin", large);
    file.size = large.size();
    ASSERT_EQ(client->getUploadFilePDSUrl(file, upload), 0);
    ASSERT_GT(parts.size(), 1);
    CloudNetUploadFilePDSRequest transfer;
    for (SliceUploadInfo& part : parts) {
        ASSERT_EQ(client->multipartUpload(file.localPath, transfer, part, {}, true), 0);
    }
    QVector<SliceUploadInfo> held;
    ASSERT_EQ(client->getUploadedParts(upload, held), 0);
    EXPECT_EQ(held.size(), parts.size());
    ASSERT_EQ(client->uploadComplete(upload, PersonalSpace), 0);

    // Several small ones in a batch; one of them can't be read.
    CloudNetPDSBase::FileList batch, created, failed;
    for (const char* name : {"a.txt", "b.txt", "missing.txt"}) {
        auto task = QSharedPointer<CloudFile>::create();
        task->setlsid(QString("task-") + name);
        task->setpsid(madeFolder.m_strFileId);
        task->setlocalPath(QString(name) == "missing.txt" ? dir.filePath(name) : makeFile(name, someBytes(1000) + name));
        batch.append(task);
    }
    ASSERT_EQ(client->uploadBatchCreateFiles(batch, created, failed), 0);
    ASSERT_EQ(created.size(), 2);
    ASSERT_EQ(failed.size(), 1);
    for (const auto& node : created) {
        const auto task = node.dynamicCast<CloudFile>();
        transfer.uploadUrl = task->gettransferUrl();
        transfer.taskId = task->gettaskId();
        transfer.totalSize = task->size;
        ASSERT_EQ(client->uploadEx(task->getlocalPath(), transfer, {}, true), 0);
    }
    ASSERT_EQ(client->batchUploadComplete(created), 0);
    for (const auto& node : created) EXPECT_EQ(node->error, 0);
    EXPECT_EQ(service.read("Ein Ordner & mehr/large.bin"), large);
    EXPECT_EQ(service.read("Ein Ordner & mehr/a.txt"), someBytes(1000) + "a.txt");

    CloudContentReqBase listing;
    listing.catalogID = madeFolder.m_strFileId;
    CloudNetPDSBase::FileList nodes;
    QString cursor;
    ASSERT_EQ(client->batchGetDownloadUrl(listing, nodes, cursor), 0);
    const auto ids = idsByName(nodes);
    ASSERT_EQ(ids.keys(), QStringList({"a.txt", "b.txt", "large.bin"}));

    // Back again, whole and in part.
    CloudNetDownloadPDSResponse address;
    ASSERT_EQ(client->getDownloadFilePDSUrl({PersonalSpace, ids["large.bin"], {}}, address), 0);
    EXPECT_EQ(address.m_llSize, large.size());
    QFile back(dir.filePath("back.bin"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    ASSERT_EQ(client->downloadEx(address.m_strDownloadUrl, 0, back, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), large);
    QByteArray slice;
    QVector<DownloadBufferInfo> buffers;
    const auto collect = [&](char* data, qint64 size, qint64, qint64) { slice.append(data, int(size)); };
    ASSERT_EQ(client->slicedownload(address.m_strDownloadUrl, 100, (6 << 20) + 99, buffers, collect, {}), 0);
    EXPECT_EQ(slice, large.mid(100, 6 << 20));

    QString taskId;
    H5MoveContentsParam move;
    move.account = Cloud::Account;
    move.fileIds = QStringList{ids["a.txt"]};
    move.targetFolderId = service.drive().id("/");
    ASSERT_EQ(client->batchMove(move, taskId), 0);
    OutAsyncTaskPDSParam task;
    ASSERT_EQ(client->queryAsyncTask({PersonalSpace, {}, taskId, {}}, task), 0);
    EXPECT_EQ(task.taskResult, OutAsyncTaskPDSParam::Succeeded);
    batchTrashData trash;
    trash.body = QStringLiteral(R"({"fileIds":["%1"]})").arg(ids["b.txt"]);
    ASSERT_EQ(client->batchTrash(trash, taskId), 0);
    QStringList left;
    for (const auto& [path, facts] : service.tree()) left << QString::fromStdString(path);
    EXPECT_EQ(left, QStringList({"Ein Ordner & mehr/", "Ein Ordner & mehr/large.bin", "a.txt"}));
}

TEST_F(Road, ClassicFoldersUploadsListsMovesRenamesAndDeletes) {
    const auto client = classic();
    ASSERT_TRUE(client);
    QSharedPointer<CloudFolder> folder, other;
    ASSERT_EQ(client->createDir("Ein Ordner ]] & mehr", Root, folder), 0);
    ASSERT_EQ(client->createDir("other", Root, other), 0);

    const QByteArray bytes = someBytes(3 << 20);
    CloudNetUploadRequestParam param;
    param.folderID = folder->getsid();
    param.localPath = makeFile("photo.jpg", bytes);
    CloudNetUploadResponse upload;
    ASSERT_EQ(client->getUploadFileUrl(param, upload, {}, {}), 0);
    EXPECT_TRUE(upload.isNeedUpload);
    CloudNetUploadFileRequest transfer;
    transfer.uploadUrl = upload.redirectionUrl;
    transfer.uploadTaskID = upload.uploadTaskID;
    transfer.totalSize = bytes.size();
    ASSERT_EQ(client->uploadEx(param.localPath, transfer, {}, true), 0);
    EXPECT_EQ(service.read("Ein Ordner ]] & mehr/photo.jpg"), bytes);

    CloudContentReqBase listing;
    listing.catalogID = folder->getsid();
    CloudNetBase::FileList nodes;
    int total = 0;
    ASSERT_EQ(client->getDisk(listing, nodes, &total), 0);
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_EQ(total, 1);
    EXPECT_EQ(nodes[0]->size, bytes.size());
    const QString id = nodes[0]->getsid();

    QString url, cdnUrl;
    CloudNetDownloadRequestParam wanted;
    wanted.contentID = id;
    ASSERT_EQ(client->getDownloadFileUrl(wanted, url, cdnUrl, {}), 0);
    QFile back(dir.filePath("back.jpg"));
    ASSERT_TRUE(back.open(QIODevice::ReadWrite));
    ASSERT_EQ(client->downloadEx(url, 0, bytes.size() - 1, back, true, {}, false, {}), 0);
    back.seek(0);
    EXPECT_EQ(back.readAll(), bytes);

    ASSERT_EQ(client->renameContent(id, "new & name.jpg"), 0);
    ASSERT_EQ(client->move({}, {id}, other->getsid()), 0);
    ASSERT_EQ(client->renameDir(other->getsid(), "renamed"), 0);
    ASSERT_EQ(client->deleteDir(folder->getsid()), 0);
    QStringList left;
    for (const auto& [path, facts] : service.tree()) left << QString::fromStdString(path);
    EXPECT_EQ(left, QStringList({"renamed/", "renamed/new & name.jpg"}));

    CloudDiskInfo info;
    ASSERT_EQ(client->getDiskInfo(info), 0);
    EXPECT_GT(info.diskSize, 0);
}

TEST_F(Road, ARefusedPageLeavesAResumedFileAsItWas) {
    service.put("big.bin", 1 << 20);
    const auto client = pds();
    QFile part(dir.filePath("part.bin"));
    ASSERT_TRUE(part.open(QIODevice::ReadWrite | QIODevice::Append));
    part.write(service.read("big.bin").left(1000));
    part.flush();
    const QString address = service.downloadAddress("big.bin");

    service.errorPage({"/download"});
    EXPECT_NE(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    EXPECT_EQ(part.size(), 1000);
    service.clearFaults();
    service.answerRangeWithWholeFile();
    EXPECT_NE(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    EXPECT_EQ(part.size(), 1000);
    service.clearFaults();
    EXPECT_EQ(client->downloadEx(address, 1000, part, {}, false, {}), 0);
    part.seek(0);
    EXPECT_EQ(part.readAll(), service.read("big.bin"));
}
