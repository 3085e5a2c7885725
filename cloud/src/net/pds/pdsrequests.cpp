#include "net/pds/pdsrequests.h"

#include <QCryptographicHash>
#include <QJsonArray>
#include <QJsonObject>
#include <cerrno>

#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "net/resultcodes.h"
#include "platform/systemerror.h"

namespace pds {

QMap<QString, QString> baseHeaders(int belongsPlatform) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return {{"x-yun-device-id", config.deviceId + "-ENDIN"},
            {"Accept", "*/*"},
            {"Connection", "keep-alive"},
            {"x-yun-module-type", "100"},
            {"x-yun-op-type", "1"},
            {"x-yun-api-version", "v1"},
            {"x-yun-svc-type", "1"},
            {"x-yun-client-info", belongsPlatform == SecondPlatform ? config.clientInfoPlatform2 : config.clientInfo},
            {"x-yun-market-source", config.marketSource},
            {"x-yun-app-channel", config.appChannel}};
}

QString signedServiceAt(const QString& address) {
    const bool isProduction = AccountNetConfig::instance()->values().environment == 0;
    return address + (isProduction ? "/openapi" : "/support/pzzx-test/openapi");
}

QString parentId(const QString& folderId) {
    return folderId == "00019700101000000001" ? QStringLiteral("/") : folderId;
}

QJsonObject buildPartInfosJson(const SliceUploadInfo& part, int hashAlgorithm) {
    QJsonObject description{{"partNumber", part.partIndex}, {"partSize", part.partSize}};
    if (part.partIndex <= 1) return description;
    QJsonArray state;
    const int words = hashAlgorithm == QCryptographicHash::Sha1 ? 5 : 8;
    for (int i = 0; i < words; ++i) state.append(static_cast<qint64>(part.hashCtx[static_cast<size_t>(i)]));
    description["parallelHashCtx"] = QJsonObject{{"partOffset", part.rangeBegin}, {"h", state}};
    return description;
}

qint64 checkLocalFileReadable(const QString& path) {
    if (IsFileInUse(path)) return result::FileInUse;
    QFile file(path);
    errno = 0;  // some failures leave an old value in it, for example if path is a folder
    if (CXFileInfo::CXOpenFile(file, QIODevice::ReadOnly)) return net::Failed;
    const int error = lastSystemError();
    if (error == EACCES || error == EPERM) return result::NoPermission;
    return error == ENOENT || error == ENOTDIR ? result::FileMissing : net::Failed;
}

}  // namespace pds
