/*
 * Finds the download address of a file and describes the content to expect there; connect() must
 * succeed before find() may use the client.
 */
#include "disk/pdsorigin.h"

#include "cache/taskcodes.h"

qint64 PdsOrigin::connect() {
    if (m_client) return task::Ok;
    qint64 code = task::Failed;
    m_client = m_login(code);
    if (m_client) return task::Ok;
    // Without a client the result mustn't be Ok, as find() would then run without one.
    return code == task::Ok ? task::Failed : code;
}

qint64 PdsOrigin::find(const CloudFile& file, QString& url, DownloadSource& source) {
    CloudNetDownloadRequestPDSParam request;
    request.businessType = m_space;
    request.fileId = file.getsid();
    request.revisionId = file.getrevisionId();
    CloudNetDownloadPDSResponse answer;
    answer.m_llSize = source.size;  // kept if the answer has no size
    // After a failure, url and source keep their old values.
    if (const qint64 code = m_client->getDownloadFilePDSUrl(request, answer)) return code;
    url = answer.m_strDownloadUrl.isEmpty() ? answer.m_strSecondUrl : answer.m_strDownloadUrl;
    source = {answer.m_llSize, answer.m_strContentHash, answer.m_strContentHashAlgorithm, request.revisionId};
    return task::Ok;
}
