// Transfers of file bytes (net/filetransfer.h) with the headers and addresses of the PDS API.
#include <QDateTime>
#include <QRandomGenerator>

#include "base/log.h"
#include "net/pds/cloudnetpdsbase.h"

// The content delivery network wants a new id with each upload.
static QString genCDNUploadYunSid(const QString& userDomainId) {
    return QStringLiteral("%1-%2-%3")
        .arg(userDomainId)
        .arg(QDateTime::currentMSecsSinceEpoch())
        .arg(QRandomGenerator::global()->bounded(1000));
}

void CloudNetPDSBase::HeadStrToMap(const QString& headText, std::map<QString, QString>& out) {
    for (const QString& line : headText.split("\r\n")) {
        const int colon = line.indexOf(':');
        if (colon > 0) out[line.left(colon).toLower()] = line.mid(colon + 1).trimmed();
    }
}

QString CloudNetPDSBase::uploadAddress(const QString& url, const QString& cdnUrl, bool cdnUsable) const {
    return cdnUrl.isEmpty() || !cdnUsable ? url : cdnUrl + "&yun-sid=" + genCDNUploadYunSid(m_accountData.userDomainId);
}

qint64 CloudNetPDSBase::uploadEx(const QString& path, CloudNetUploadFilePDSRequest& request,
                                 const net::TransferProgress& progress, bool checkLocalFile) {
    if (request.pos == request.totalSize && request.totalSize != 0) return net::Success;
    if (!maySendFile(request.url, request.taskId)) return net::Failed;
    net::TransferTarget target{uploadAddress(request.url, request.cdnUploadUrl, request.cdnUsable),
                               {},
                               m_accountData.userName,
                               checkLocalFile ? path : QString()};
    fillHttpHeadPDS(target.headers, BinaryBody, false);
    HttpResult answer;
    return net::uploadAnnounced(target, path, request.pos, request.totalSize, true, progress, answer);
}

qint64 CloudNetPDSBase::multipartUpload(const QString& path, CloudNetUploadFilePDSRequest&, SliceUploadInfo& slice,
                                        const net::TransferProgress& progress, bool checkLocalFile) {
    net::TransferTarget target{uploadAddress(slice.uploadUrl, slice.cdnUploadUrl, slice.useCdn),
                               {},
                               m_accountData.userName,
                               checkLocalFile ? path : QString()};
    fillHttpHeadPDS(target.headers, BinaryBody, false);
    HttpResult answer;
    const qint64 code = net::upload(target, path, slice.rangeBegin, slice.rangeEnd + 1, true, progress, answer);
    if (code != net::Success) return code;
    std::map<QString, QString> head;
    HeadStrToMap(answer.responseHead, head);
    const auto tag = head.find("etag");
    if (tag == head.end()) {
        CLOUD_LOG(level::info) << "upload slice etag parser faild";
        return code;
    }
    slice.etag = tag->second.remove('"').toUpper();
    // Only log a difference, because an etag needn't be a digest. The service gets the whole file's hash at the end of
    // the upload.
    if (slice.etag != slice.partDigest) {
        CLOUD_LOG(level::info) << "The digital digest returned by the server is not equal to the local digital digest."
                               << " partIndex = " << slice.partIndex;
    }
    return code;
}

qint64 CloudNetPDSBase::downloadEx(const QString& url, quint64 offset, QIODevice& output,
                                   const net::TransferProgress& progress, bool checkLocalFile,
                                   const QString& localPath) {
    net::TransferTarget target{url, {}, m_accountData.userName, checkLocalFile ? localPath : QString()};
    fillDownloadHttpHeadEx(target.headers, offset, NoBody, false);
    return net::download(target, offset, output, progress);
}

qint64 CloudNetPDSBase::slicedownload(const QString& url, quint64 begin, quint64 end,
                                      QVector<DownloadBufferInfo>& buffers, const net::SliceWriter& writer,
                                      const net::TransferProgress& progress) {
    net::TransferTarget target{url, {}, m_accountData.userName, {}};
    fillpartDownloadHttpHead(target.headers, begin, end, NoBody, false);
    return net::downloadSlice(target, begin, end, buffers, writer, progress);
}
