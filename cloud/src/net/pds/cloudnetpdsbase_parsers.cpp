// Functions that read a whole answer: first its envelope, then its data with the functions of net/pds/answers.h.
#include "net/envelope.h"
#include "net/pds/answers.h"
#include "net/pds/pdsdrivenet.h"

static Reply readAnswer(const QString& answer, qint64 whenEmpty = net::Failed) {
    RequestOptions type;
    type.emptyResult = whenEmpty;
    Reply reply;
    reply.text = answer;
    reply.code = net::readEnvelope(type, reply);
    return reply;
}

qint64 CloudNetPDSBase::parserData(QString answer, QString& code) {
    const Reply read = readAnswer(answer);
    code = read.codeText;
    checkError(read.code);
    return read.code;
}

qint64 CloudNetPDSBase::parserSubResponseList(QString answer, QJsonArray& responses, QString& code) {
    if (const qint64 result = parserData(answer, code)) return result;
    const QJsonObject data = readAnswer(answer).data;
    responses = data["subResponseList"].toArray();
    return data.isEmpty() ? net::Failed : net::Success;
}

qint64 CloudNetPDSBase::parserUploadFilePDSRequest(QString answer, CloudNetUploadPDSResponse& response) {
    const Reply read = readAnswer(answer);
    checkError(read.code);
    if (read.code != net::Success) return pds::translateRefusedUpload(read, read.code);
    const bool isFolder = read.data["type"].toString() == "folder";
    return pds::readCreated(isFolder ? pds::NewNode::Folder : pds::NewNode::File, read.data, response);
}

qint64 CloudNetPDSBase::parserUploadUrlResponse(QString answer, CloudNetUploadPDSResponse& response) {
    const Reply read = readAnswer(answer);
    checkError(read.code);
    return read.code == net::Success ? pds::readPartUrls(read.data, response) : read.code;
}

qint64 CloudNetPDSBase::parserDownloadbyUrlPDSResponse(QString answer, QString& url, QString&, qint64& size,
                                                       QString& contentHash, QString& hashAlgorithm, bool ofRevision) {
    const Reply read = readAnswer(answer, net::Unusable);
    checkError(read.code);
    if (read.code != net::Success) return read.code;
    CloudNetDownloadPDSResponse found;
    found.m_llSize = size;
    found.m_strContentHash = contentHash;
    found.m_strContentHashAlgorithm = hashAlgorithm;
    if (const qint64 code = pds::readDownload(read.data, ofRevision, found)) return code;
    url = found.m_strDownloadUrl;
    size = found.m_llSize;
    contentHash = found.m_strContentHash;
    hashAlgorithm = found.m_strContentHashAlgorithm;
    return net::Success;
}

QString CloudNetPDSBase::pickThumbnailUrl(const QJsonArray& styles) { return pds::pickThumbnailUrl(styles); }

qint64 PdsDriveNet::parserFileList(QString answer, FileList& nodes, QString& nextCursor, bool& isLastPage) {
    const Reply read = readAnswer(answer);
    checkError(read.code);
    if (read.code != net::Success) return read.code;
    const qint64 code = read.data.isEmpty() ? net::Failed : pds::readPage(read.data, nodes, nextCursor);
    if (code == net::Success) isLastPage = nextCursor.isEmpty();
    return code;
}

qint64 PdsDriveNet::parserUploadedParts(QString answer, QString& code, QVector<SliceUploadInfo>& parts) {
    const bool isGood = parserData(answer, code) == net::Success;
    return isGood ? pds::readUploadedParts(readAnswer(answer).data, parts) : net::Failed;
}
