// Transfers files by net/filetransfer.h, with the headers and answers of the classic API.
#include "account/accountnetconfig.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/http/chttpbase2.h"
#include "base/records/notify.h"
#include "base/refused.h"
#include "net/classic/cloudnetbase.h"

static constexpr int ProbeTimeoutMs = 30000;

void net::tellOfLargeUpload(const QString& path) {
    constexpr qint64 LargestQuietFile = 500LL << 20;
    if (getFileSize(path) <= LargestQuietFile) return;
    NotifyRecord record;
    record.kind = NotifyRecord::Transfer;
    record.operation = "OP_UPLOAD";
    record.path = path.left(path.lastIndexOf('/') + 1);
    record.head = path;
    record.body = "showLargeFileCompleteNoti";
    ExecNotify(NotifyGeneral, EventTransferNotice, &record);
}

void CloudNetBase::fillpartDownloadHttpHead(Headers& headers, quint64 begin, quint64 end,
                                            bool withAuthorization) const {
    fillDownloadHttpHeadEx(headers, 0, withAuthorization);
    headers["x-Range"] = headers["Range"] = QStringLiteral("bytes=%1-%2").arg(begin).arg(end);
}

void CloudNetBase::fillDownloadHttpHeadEx(Headers& headers, quint64 position, bool withAuthorization) const {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    headers["Content-Type"] = "application/octet-stream";
    headers["Accept"] = "*/*";
    headers["Accept-Encoding"] = "*";
    if (withAuthorization) headers["Authorization"] = basicAuthorisation();
    headers["x-deviceID"] = m_accountData.deviceId;
    headers["x-zuzedi-channelSrc"] = config.channelSource;
    headers["x-DeviceInfo"] = config.deviceInfo;
    headers["x-MM-Source"] = config.source;
    if (position > 0) headers["x-Range"] = headers["Range"] = QStringLiteral("bytes=%1-").arg(position);
    headers["x-yun-uni"] = m_accountData.userDomainId;
}

void CloudNetBase::fillUploadFileHeadEx(Headers& headers, const CloudNetUploadFileRequest& request,
                                        CloudUploadHeaderEx source) const {
    fillDownloadHttpHeadEx(headers, 0, true);
    if (source != NoUploadSource) headers["x-zuzedi-uploadSrc"] = QString::number(source);
    const bool isEmpty = request.totalSize == 0;
    headers["Range"] =
        QStringLiteral("bytes=%1-%2").arg(isEmpty ? 0 : request.pos).arg(isEmpty ? 0 : request.totalSize - 1);
    headers["contentSize"] = QString::number(request.totalSize);
    headers["uploadtaskID"] = request.taskID;
}

qint64 CloudNetBase::downloadEx(const QString& url, quint64 begin, quint64 end, QIODevice& device,
                                bool withAuthorization, const net::TransferProgress& progress, bool checkLocalFile,
                                const QString& localPath) {
    net::TransferTarget target{url, {}, m_accountData.userName, checkLocalFile ? localPath : QString()};
    fillpartDownloadHttpHead(target.headers, begin, end, withAuthorization);
    if (!net::mayCarryLogin(url)) withhold(target.headers, "Authorization", url);
    return net::download(target, begin, device, progress);
}

qint64 CloudNetBase::slicedownload(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                                   const net::SliceWriter& writer, const net::TransferProgress& progress) {
    net::TransferTarget target{url, {}, m_accountData.userName, {}};
    fillpartDownloadHttpHead(target.headers, begin, end, false);
    return net::downloadSlice(target, begin, end, pieces, writer, progress);
}

qint64 CloudNetBase::uploadEx(const QString& localPath, CloudNetUploadFileRequest& request,
                              const net::TransferProgress& progress, bool checkLocalFile) {
    if (request.pos == request.totalSize && request.totalSize != 0) return net::Success;
    if (!maySendFile(request.url, request.taskID)) return net::Failed;
    net::TransferTarget target{request.url, {}, m_accountData.userName, checkLocalFile ? localPath : QString()};
    fillUploadFileHeadEx(target.headers, request, UploadSource);
    if (!net::mayCarryLogin(request.url)) withhold(target.headers, "Authorization", request.url);

    HttpResult answer;
    const qint64 sent =
        net::uploadAnnounced(target, localPath, request.pos, request.totalSize, false, progress, answer);
    const qint64 code = parserUploadFile(answer.responseBody);
    // If the HTTP status is an error, the answer's body may still have the exact code.
    if (sent != net::Success) return sent == net::Failed && code != net::Success ? code : sent;
    if (code != net::Success) return REFUSED(code) << " parserUploadFile return failure, result err = " << code;
    net::tellOfLargeUpload(localPath);
    return code;
}

qint64 CloudNetBase::checkFileNet(QString& errorText, QString& host, int& port, int kind) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QMap<int, QString> endpoints{{4, config.downloadUrl},
                                       {5, config.alternateDownloadUrl},
                                       {6, config.uploadUrl},
                                       {7, config.alternateUploadUrl}};
    if (endpoints.contains(kind)) {
        host = endpoints[kind];
        port = net::portOf(host);
    }
    CHttpBase2 http(m_httpClientParam, ProbeTimeoutMs);
    const qint64 result = http.checkNet(host, port, true);
    errorText = http.GetNetWorkErr();
    return result;
}
