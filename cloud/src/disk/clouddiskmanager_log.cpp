// The newer way to send the client's log: get an address, send the file there and confirm it.
#include <QDateTime>

#include "account/accountnetconfig.h"
#include "base/crypto/random.h"
#include "base/http/filehttp.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "disk/clouddiskmanager.h"
#include "net/signature.h"

constexpr int Accepted = 200;

static QString logAddress(const char* operation) {
    return AccountNetConfig::instance()->values().logServiceUrl + "/quelby-log-api/file/" + operation;
}

QString CloudDiskManager::getUploadLogFileNonstr() {
    constexpr int Length = 16;
    return randomText(Length, LettersAndDigits);
}

QString CloudDiskManager::getUploadLogFileSign(const QMap<QString, QString>& params, const H5UploadLogParam&) {
    return net::logSignature(params, AccountNetConfig::instance()->values().logServiceKey, getUploadLogFileNonstr());
}

QString CloudDiskManager::signLogRequest(const QMap<QString, QString>& params, const H5UploadLogParam& param) {
    return getUploadLogFileSign(params, param);
}

int CloudDiskManager::uploadLogFileNew(H5UploadLogParam& param) {
    constexpr int Refused = -1;
    param.time = QDateTime::currentMSecsSinceEpoch();
    H5UploadLogParam request = param;  // param keeps its account, because the caller may try again with it
    request.account = QString::fromLatin1(param.account.toUtf8().toBase64());
    QString uploadId, url;
    if (getUploadLogFileUrlNew(request, uploadId, url) != net::Success) return Refused;

    FileHttp http;
    const int code = http.sendFileByHttpPut(
        url, {{"Content-Type", "application/zip"}, {"Content-Length", QString::number(param.size)}}, param.filePath,
        {});
    if (code != 0 || http.getHttpResult().status / 100 != 2)
        return REFUSED(Refused) << " ret = " << code << ", status = " << http.getHttpResult().status
                                << ", url = " << urlForLog(url);
    return getUploadLogFileCommit(request, uploadId) == net::Success ? 0 : Refused;
}

qint64 CloudDiskManager::getUploadLogFileUrlNew(const H5UploadLogParam& param, QString& uploadId, QString& url) {
    const QMap<QString, QString> params{{"size", QString::number(param.size)},
                                        {"digest", param.digest},
                                        {"account", param.account},
                                        {"accountType", "0"},
                                        {"system", "3"},
                                        {"device", "3"},
                                        {"time", QString::number(param.time)}};
    QJsonObject answer;
    const qint64 code = askLogService(logAddress("getUploadUrl"), params, getUploadLogFileSign(params, param),
                                      {"size", "accountType", "system", "device", "time"}, param, answer);
    if (code != net::Success) return code;
    const QJsonObject data = answer["data"].toObject();
    uploadId = data["uploadId"].toString();
    url = data["url"].toString();
    return answer["code"].toInt() == Accepted && !data.isEmpty() ? net::Success : net::Failed;
}

qint64 CloudDiskManager::getUploadLogFileCommit(const H5UploadLogParam& param, const QString& uploadId) {
    const QMap<QString, QString> params{{"uploadId", uploadId}};
    QJsonObject answer;
    const qint64 code =
        askLogService(logAddress("commit"), params, getUploadLogFileSign(params, param), {}, param, answer);
    if (code != net::Success) return code;
    return answer["code"].toInt() == Accepted ? net::Success : net::Failed;
}
