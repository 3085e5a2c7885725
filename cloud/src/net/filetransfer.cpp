#include "net/filetransfer.h"

#include <QElapsedTimer>

#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "base/text/redact.h"
#include "net/envelope.h"
#include "net/resultcodes.h"
#include "platform/filetruth.h"

namespace net {
namespace {

constexpr qint64 SliceBufferSize = 4 << 20;
constexpr qint64 SpeedSampleMs = 500;

// Adds the speed to the HTTP client's progress, and ends the transfer if the watched local file changes.
class ProgressAdapter {
public:
    ProgressAdapter(const TransferProgress& report, const QString& watchPath)
        : m_report(report), m_watchPath(watchPath), m_stamp(fileStamp(watchPath)) {
        m_sinceSample.start();
    }

    int operator()(qint64 done, qint64 total) {
        if (m_stamp.exists() && fileStamp(m_watchPath) != m_stamp) return LocalFileChanged;
        m_sampledBytes = qMin(m_sampledBytes, done);
        const qint64 elapsed = m_sinceSample.elapsed();
        if (elapsed > SpeedSampleMs) {
            m_speed = (done - m_sampledBytes) * 1000 / elapsed;
            m_sampledBytes = done;
            m_sinceSample.start();
        }
        return m_report ? m_report(done, total, m_speed) : 0;
    }

private:
    const TransferProgress& m_report;
    const QString m_watchPath;
    const FileStamp m_stamp;
    QElapsedTimer m_sinceSample;
    qint64 m_sampledBytes = 0;
    qint64 m_speed = 0;
};

// Status 206 means that the requested range was sent. With 200 the whole file was sent, which is only right if the
// range begins at byte 0.
qint64 statusResult(int status, quint64 begin) {
    if (status == 206 || (status == 200 && begin == 0)) return Success;
    return status == 404 ? qint64(FileNotFound) : Failed;
}

void logFailure(const char* what, const TransferTarget& target, const FileHttp& http, qint64 code) {
    if (code == StopRequested) return;
    CLOUD_LOG(level::critical) << " " << what
                               << " request send failing, userPhone = " << AccountDesensitization(target.account)
                               << ", result err = " << code << ", string error: " << http.getHttpResult().errorText
                               << ", url = " << urlForLog(target.url) << ", head = " << headersForLog(target.headers)
                               << ", response body = " << bodyForLog(http.getHttpResult().responseBody);
}

}  // namespace

qint64 download(const TransferTarget& target, quint64 begin, QIODevice& device, const TransferProgress& progress) {
    FileHttp http(target.url, false);
    const qint64 code = http.getFile(target.headers, device, ProgressAdapter(progress, target.watchPath), false);
    const qint64 status = statusResult(http.getHttpResult().status, begin);
    const qint64 result = code != Success ? code : status;
    if (result != Success) logFailure("download", target, http, result);
    return result;
}

qint64 downloadSlice(const TransferTarget& target, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                     const SliceWriter& writer, const TransferProgress& progress) {
    if (end < begin) return Failed;
    const qint64 length = static_cast<qint64>(end - begin + 1);
    if (const int stop = progress ? progress(0, length, 0) : 0) return stop;

    QByteArray buffer(static_cast<int>(qMin(length, SliceBufferSize)), Qt::Uninitialized);
    qint64 filled = 0, handedOver = 0;
    const auto handOver = [&] {
        if (filled == 0) return;
        DownloadBufferInfo piece;
        piece.size = filled;
        piece.begin = static_cast<qint64>(begin) + handedOver;
        piece.end = piece.begin + filled - 1;
        writer(buffer.data(), filled, piece.begin, piece.end);
        pieces.append(piece);
        handedOver += filled;
        filled = 0;
    };
    const auto collect = [&](const char* data, qint64 size) {
        size = qMin(size, length - handedOver - filled);  // ignore bytes beyond the requested range
        while (size > 0) {
            if (filled == buffer.size()) handOver();
            const qint64 part = qMin(size, buffer.size() - filled);
            memcpy(buffer.data() + filled, data, static_cast<size_t>(part));
            filled += part;
            data += part;
            size -= part;
        }
    };
    FileHttp http(target.url, false);
    const qint64 code = http.getBuffer(target.headers, collect, ProgressAdapter(progress, target.watchPath), false);
    const qint64 status = statusResult(http.getHttpResult().status, begin);
    if (status == Success) handOver();
    qint64 result = code != Success ? code : status;
    if (result == Success && handedOver != length) result = Failed;
    if (result != Success) logFailure("slice download", target, http, result);
    return result;
}

qint64 uploadAnnounced(const TransferTarget& target, const QString& path, qint64 start, qint64 announcedSize, bool pds,
                       const TransferProgress& progress, HttpResult& answer) {
    const qint64 size = getFileSize(path);
    if (size >= 0 && size != announcedSize)
        return REFUSED(LocalFileChanged) << " the local file has another size than was announced, path = " << path
                                         << ", size = " << size << ", announced = " << announcedSize;
    return upload(target, path, start, announcedSize, pds, progress, answer);
}

qint64 upload(const TransferTarget& target, const QString& path, qint64 start, qint64 end, bool pds,
              const TransferProgress& progress, HttpResult& answer) {
    FileHttp http(target.url, false);
    http.setPDSResquest(pds);
    ProgressAdapter adapter(progress, target.watchPath);
    const auto report = [&](qint64 done, qint64 total) { return adapter(done, total); };
    qint64 code = http.sendFile(target.headers, path, start, end, report);
    if (code == FileHttp::LocalFileUnreadable) code = LocalFileUnreadable;
    answer = http.getHttpResult();
    if (code == Success && answer.status / 100 != 2) code = Failed;
    if (code == Success && pds) code = refusalIn(answer.responseBody);
    if (code != Success && code != LocalFileUnreadable) logFailure("upload", target, http, code);
    return code;
}

qint64 readUploadAnswer(const QString& answer) {
    QDomDocument document;
    if (!readXml(answer, document) || document.documentElement().tagName() != "result") return Failed;
    return resultOfNumber(document.documentElement().lastChildElement("resultCode").text());
}

qint64 refusalIn(const QString& answer) {
    const QString text = answer.trimmed();
    return text.startsWith('<') ? readUploadAnswer(text) : Success;
}

}  // namespace net
