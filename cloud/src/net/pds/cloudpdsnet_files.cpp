// Operations that CloudPDSNet adds to PdsDriveNet: addresses for many downloads at once, moving and deleting, and the
// question whether a name exists.
#include <QDateTime>
#include <QHash>
#include <QJsonDocument>

#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "net/pds/answers.h"
#include "net/pds/cloudpdsnet.h"
#include "net/pds/pdsrequests.h"

namespace {

using Login = Request::Login;

constexpr qint64 ShortAddressSeconds = 900;  // how long an address is used if its expiry time is missing or past

const Request DownloadUrls = Request("CloudPDSNet::getBatchDownloadFileUrls", "/file/batchGetDownloadUrl")
                                 .login(Login::Anyone)
                                 .unusableAnswer(net::Unusable)
                                 .needsData();

const Request Trash = Request("CloudPDSNet::batchTrash", "/recyclebin/batchTrash").login(Login::Anyone);
const Request Restore = Request("CloudPDSNet::batchRestore", "/recyclebin/batchRestore").login(Login::Anyone);
const Request Delete = Request("CloudPDSNet::batchDelete", "/file/batchDelete").login(Login::Anyone);
const Request ClearBin = Request("CloudPDSNet::recyclebinClear", "/recyclebin/clear").login(Login::Anyone);
const Request Move = Request("CloudPDSNet::batchMove", "/file/batchMove").login(Login::Anyone);
const Request CheckExists = Request("CloudPDSNet::checkExits", "/file/checkExists")
                                .login(Login::Anyone)
                                .attempts(pds::Tries, pds::PauseMs)
                                .giveUpOn(result::isLasting)
                                .numericCode();

QString addressOf(const QJsonObject& item) {
    for (const char* key : {"cdnUrl", "downloadUrl", "url"}) {
        const QString url = item[QLatin1String(key)].toString();
        if (!url.isEmpty() && url != "null") return url;
    }
    return {};
}

qint64 remainingSeconds(const QJsonObject& item) {
    const QString expiration = item["expiration"].toString();
    qint64 end = 0;
    if (!pds::parseIsoDateTime(expiration, end)) {
        if (!expiration.isEmpty()) CLOUD_LOG(level::warning) << "expiration format error? expiration = " << expiration;
        return ShortAddressSeconds;
    }
    const qint64 remaining = end - QDateTime::currentSecsSinceEpoch();
    return remaining > 0 ? remaining : ShortAddressSeconds;
}

// Takes the file's download address and hash from the service's answer. Returns false if the file can't be downloaded.
// If the answer gives an error code, that is stored in file.error.
bool takeAddress(const QJsonObject& item, CloudFile& file) {
    if (pds::readAudit(item) != net::Success) return false;
    const qint64 error = item.contains("errCode") ? net::resultOf(net::codeText(item["errCode"])) : 0;
    if (error != net::Success) {
        file.error = error;
        return false;
    }
    const QString url = addressOf(item);
    if (url.isEmpty()) return false;
    file.setDownloadUrl(url.toStdString());
    file.setDownloadUrlExpiredAt(remainingSeconds(item));
    if (const QString hash = item["contentHash"].toString(); !hash.isEmpty()) {
        file.setcontentHash(hash);
        file.setcontentHashAlgorithm(item["contentHashAlgorithm"].toString());
    }
    return true;
}

}  // namespace

// ---- download addresses ----

qint64 CloudPDSNet::getBatchDownloadFileUrls(const FileList& files, FileList& found, FileList& failed) {
    if (files.isEmpty()) return net::Success;
    QJsonArray ids;
    for (const FilePtr& file : files) {
        if (file) ids.append(file->getsid());
    }
    const bool safeBox = files.first() && files.first()->businessType == SafeBoxSpace;
    QJsonObject body{{"fileIds", ids}};
    describeDownload(body);
    return send(DownloadUrls, inSafeBox(inBatch(Call(body)), safeBox).reading([&](const Reply& reply) -> qint64 {
        if (!reply.data["items"].isArray()) return net::Unusable;
        QHash<QString, QJsonObject> items;
        for (const QJsonValue& value : reply.data["items"].toArray()) {
            const QJsonObject item = value.toObject();
            items.insert(item["fileId"].toString(), item);
        }
        for (const FilePtr& node : files) {
            const auto file = node.dynamicCast<CloudFile>();
            const auto item = file ? items.constFind(file->getsid()) : items.constEnd();
            const bool hasAddress = item != items.constEnd() && takeAddress(*item, *file);
            (hasAddress ? found : failed).append(node);
        }
        return net::Success;
    }));
}

// ---- operations that the service carries out in the background; queryAsyncTask() asks for their state ----

qint64 CloudPDSNet::batchTrash(const batchTrashData& data, QString& taskId) {
    return startTask(Trash, inSafeBox(Call(data.body.toUtf8())), taskId);
}

qint64 CloudPDSNet::batchRestore(const batchTrashData& data, QString& taskId) {
    return startTask(Restore, Call(data.body.toUtf8()), taskId);
}

qint64 CloudPDSNet::batchDelete(const batchTrashData& data, QString& taskId) {
    const QJsonObject options = QJsonDocument::fromJson(data.deleteOptions.toUtf8()).object();
    Call call(data.body.toUtf8());
    if (options["businessType"].toInt() == SafeBoxSpace) {
        call.with("x-yun-sbox-session-id", options["sessionId"].toString()).with("x-yun-module-type", "101");
    }
    return startTask(Delete, call, taskId);
}

qint64 CloudPDSNet::recyclebinClear(const batchTrashData&, QString& taskId) {
    const Call call = Call(QByteArray()).reading([](const Reply& reply) -> qint64 {
        return reply.json["success"] == QJsonValue(false) ? net::Failed : net::Success;
    });
    const qint64 code = startTask(ClearBin, call, taskId);
    if (code == net::Success && taskId.isEmpty()) taskId = "0000";  // no task: the bin is empty already
    return code;
}

qint64 CloudPDSNet::batchMove(const H5MoveContentsParam& request, QString& taskId) {
    const QJsonArray ids = QJsonArray::fromStringList(request.fileIds + request.directoryIds);
    const QJsonObject body{{"userId", request.account}, {"fileIds", ids}, {"toParentFileId", request.dstDirId}};
    return startTask(Move, inSafeBox(Call(body)), taskId);
}

// ---- folders and names ----

qint64 CloudPDSNet::checkExits(QString parentFileId, QString fileName, const QString& host, bool& exist,
                               QString* fileType, QString* fileId) {
    if (parentFileId.isEmpty() || fileName.isEmpty())
        return REFUSED(net::Failed) << (parentFileId.isEmpty() ? " parentFileld is empty." : " fileName is empty.");
    Call call = inSafeBox(Call(QJsonObject{{"parentFileId", parentFileId}, {"fileName", fileName}}));
    if (!host.isEmpty()) call.to(host);
    return send(CheckExists, call.reading([&](const Reply& reply) {
        return pds::readExistence(reply.json, exist, fileType, fileId);
    }));
}
