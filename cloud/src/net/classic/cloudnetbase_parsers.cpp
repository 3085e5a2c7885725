// Whole answers read by themselves: the envelope, then what the readers of answers.h make of the rest.
#include "net/classic/answers.h"
#include "net/classic/cloudnetbase.h"
#include "net/envelope.h"

namespace {

struct ClassicAnswer : Reply {
    explicit ClassicAnswer(const QString& answer) {
        RequestOptions type;
        type.envelopeKind = RequestOptions::Envelope::ClassicXml;
        text = answer;
        code = net::readEnvelope(type, *this);
    }
    bool isGood() const { return code == net::Success; }
    QDomElement root() const { return xml.documentElement(); }
};

}  // namespace

qint64 CloudNetBase::parserGetDisk(QString answer, FileList& nodes, qint64& nodeCount,
                                   bool& isCompleted) const {
    const ClassicAnswer read(answer);
    if (!read.isGood()) return read.code;
    classic::ListingPage page;
    const qint64 code = classic::readListing(read.root(), m_businessType, page);
    nodes += page.nodes;
    nodeCount = page.nodeCount;
    isCompleted = page.isCompleted;
    return code;
}

qint64 CloudNetBase::parserCreateDirResponse(QString answer, QSharedPointer<CloudFolder>& folder) const {
    const ClassicAnswer read(answer);
    return read.isGood() ? classic::readCreatedFolder(read.root(), m_businessType, folder) : read.code;
}

qint64 CloudNetBase::parserUploadFileRequest(QString answer, CloudNetUploadResponse& response) {
    const ClassicAnswer read(answer);
    return read.isGood() ? classic::readUploadResult(read.root(), response) : read.code;
}

qint64 CloudNetBase::parserQryUploadTaskInfo(QString answer, QVector<CloudNetUploadInfo>& tasks,
                                             const bool&) {
    const ClassicAnswer read(answer);
    if (read.isGood()) tasks += classic::readUploadTasks(read.root());
    return read.code;
}

qint64 CloudNetBase::parserDownloadbyUrlResponse(QString answer, QString& url, QString& cdnUrl) {
    Reply reply;
    RequestOptions type;
    type.envelopeKind = RequestOptions::Envelope::ClassicXmlAnywhere;
    type.emptyResult = type.unusableResult = net::Unusable;
    reply.text = answer;
    const qint64 code = net::readEnvelope(type, reply);
    if (code == net::Success) classic::readDownloadUrl(answer, url, cdnUrl);
    return code;
}
