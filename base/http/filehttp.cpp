#include "base/http/filehttp.h"

#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>
#include <exception>
#include <limits>
#include <memory>
#include <optional>

#include "base/http/httpconnection.h"
#include "base/http/transportresult.h"

namespace {
constexpr int MaxKeptBody = 1024 * 1024;
constexpr long BufferSize = 512 * 1024;
constexpr qint64 ReportBytes = 256 * 1024;
constexpr int ReportMs = 100;
constexpr qint64 ToTheEnd = -1;

FileHttp::Headers without(const char* name, FileHttp::Headers headers) {
    for (const QString& each : headers.keys())
        if (each.compare(QLatin1String(name), Qt::CaseInsensitive) == 0) headers.remove(each);
    return headers;
}

qint64 numberOf(const QString& digits) {
    bool fits = false;
    const qint64 number = digits.toLongLong(&fits);
    constexpr qint64 most = std::numeric_limits<qint64>::max() / 2;  // beyond the end of any file
    return fits ? qMin(number, most) : most;
}

// The range that a header "Range: bytes=first-last" asks for. Without this header it is the whole file.
struct AskedRange {
    explicit AskedRange(const FileHttp::Headers& headers) {
        static const QRegularExpression form("^bytes=(\\d+)-(\\d*)$");
        for (auto it = headers.begin(); it != headers.end(); ++it) {
            if (it.key().compare("Range", Qt::CaseInsensitive) != 0) continue;
            const auto match = form.match(it.value().trimmed());
            if (!match.hasMatch()) continue;
            first = numberOf(match.captured(1));
            if (!match.captured(2).isEmpty()) length = qMax<qint64>(numberOf(match.captured(2)) - first + 1, 0);
        }
    }
    qint64 first = 0;
    qint64 length = ToTheEnd;
};

// The range that an answer contains, as its header "Content-Range: bytes first-last/size" says.
struct ToldRange {
    explicit ToldRange(const HttpHead& head) {
        static const QRegularExpression form("^bytes\\s+(\\d+)-(\\d+)/(?:(\\d+)|\\*)$",
                                             QRegularExpression::CaseInsensitiveOption);
        const auto match = form.match(QString::fromLatin1(head.value("content-range")));
        if (!match.hasMatch() || head.value("content-type").toLower().startsWith("multipart/")) return;
        first = numberOf(match.captured(1));
        end = numberOf(match.captured(2)) + 1;
        if (!match.captured(3).isEmpty()) fileSize = numberOf(match.captured(3));
    }
    // True if the range reaches the end of what was asked for, or the end of the file.
    bool reaches(const AskedRange& asked) const {
        if (fileSize && end >= *fileSize) return true;
        return asked.length != ToTheEnd && end >= asked.first + asked.length;
    }
    qint64 first = -1;  // -1: the answer names no usable range
    qint64 end = -1;
    std::optional<qint64> fileSize;
};

// What uploads and downloads share: counts bytes, reports progress, and can end the transfer early with a result.
class Transfer {
public:
    explicit Transfer(const FileHttp::Progress& progress) : m_progress(progress) {}
    virtual ~Transfer() = default;

    // Runs `step` within a libcurl callback. An exception is kept for later, as none may pass through libcurl.
    // Returns false if the transfer has to end.
    template <class Function>
    bool guarded(Function&& step) noexcept {
        try {
            if (!m_ending && !m_failure) step();
        } catch (...) {
            m_failure = std::current_exception();
        }
        return !m_ending && !m_failure;
    }

    void endWith(int result) {
        if (!m_ending) m_ending = result;
    }
    bool hasEnded() const { return m_ending.has_value(); }
    void setTotal(qint64 bytes) { m_total = bytes; }

    void moved(qint64 bytes) {
        m_done += bytes;
        if (m_done - m_reportedBytes >= ReportBytes) report();
    }

    // `transferred` is libcurl's count of bytes in both directions. libcurl calls this during the whole transfer: about
    // once a second while nothing moves.
    void tick(qint64 transferred) {
        if (transferred != m_lastTransferred || !m_sinceMovement.isValid()) m_sinceMovement.start();
        m_lastTransferred = transferred;
        if (m_sinceMovement.elapsed() > stallMs) return endWith(transport::TimedOut);
        if (!m_sinceReport.isValid() || m_sinceReport.elapsed() >= ReportMs) report();
    }

    int outcome(int transportResult) {
        int code = m_ending.value_or(transportResult);
        if (code == transport::AnswerArrived && m_done != m_reportedBytes) {
            m_ending.reset();
            guarded([this] { report(); });
            code = m_ending.value_or(transport::AnswerArrived);
        }
        if (m_failure) std::rethrow_exception(m_failure);
        return code;
    }

    int stallMs = 0;

protected:
    qint64 m_done = 0;

private:
    void report() {
        m_sinceReport.start();
        m_reportedBytes = m_done;
        if (!m_progress) return;
        if (const int answer = m_progress(m_done, m_total)) endWith(answer);
    }

    const FileHttp::Progress& m_progress;
    qint64 m_total = 0;
    qint64 m_reportedBytes = -1;
    QElapsedTimer m_sinceReport;
    qint64 m_lastTransferred = 0;
    QElapsedTimer m_sinceMovement;
    std::optional<int> m_ending;
    std::exception_ptr m_failure;
};

// Checks the answer's head before its first byte, and passes on only the bytes that were asked for.
class Download : public Transfer {
public:
    using Sink = std::function<int(const char* data, qint64 size)>;  // a result other than 0 ends the transfer

    Download(const AskedRange& asked, const HttpHead& head, const Sink& sink, const FileHttp::Progress& progress)
        : Transfer(progress), m_asked(asked), m_head(head), m_sink(sink) {}

    static size_t write(char* data, size_t size, size_t count, void* self) {
        auto* download = static_cast<Download*>(self);
        const auto bytes = static_cast<qint64>(size * count);
        return download->guarded([&] { download->take(data, bytes); }) ? size * count : 0;
    }

    // Called before the first byte, and once more at the end, because an answer may have no bytes.
    void readHead() {
        if (m_isRead || m_head.status == 0) return;
        m_isRead = true;
        m_isFile = m_head.status == 200 || m_head.status == 206;
        if (!m_isFile) return;
        const QByteArray encoding = m_head.value("content-encoding").toLower();
        // The caller needs the file's own bytes, not compressed ones.
        if (!encoding.isEmpty() && encoding != "identity") return endWith(transport::EncodingUnusable);
        m_expected = m_head.value("content-length").toLongLong();
        if (m_head.status == 206) {
            const ToldRange told(m_head);
            if (told.first != m_asked.first || told.end <= told.first) return endWith(FileHttp::RangeIgnored);
            m_expected = told.end - told.first;
            m_isShortened = !told.reaches(m_asked);
        } else if (m_asked.first > 0) {
            return endWith(FileHttp::RangeIgnored);
        }
        if (m_asked.length != ToTheEnd) m_expected = qMin(m_expected, m_asked.length);
        setTotal(m_expected);
    }

    // True if bytes are missing: the service may answer with a shorter range, or send less than it has announced.
    bool lacksBytes() const { return m_isFile && (m_isShortened || m_done < m_expected); }

    QByteArray refusal;

private:
    void take(const char* data, qint64 size) {
        readHead();
        if (hasEnded()) return;
        if (!m_isFile) {
            refusal.append(data, static_cast<int>(qMin<qint64>(size, MaxKeptBody - refusal.size())));
            if (refusal.size() == MaxKeptBody) endWith(transport::AnswerArrived);
            return;
        }
        const qint64 part = m_asked.length == ToTheEnd ? size : qMin(size, m_asked.length - m_done);
        if (const int answer = part > 0 ? m_sink(data, part) : 0) return endWith(answer);
        moved(part);
        // All wanted bytes are here, but the service sends more, such as the whole file instead of its beginning.
        if (part < size) endWith(transport::AnswerArrived);
    }

    const AskedRange m_asked;
    const HttpHead& m_head;
    const Sink& m_sink;
    bool m_isRead = false;
    bool m_isFile = false;
    bool m_isShortened = false;
    qint64 m_expected = 0;  // how many bytes should arrive; 0 if the answer doesn't tell
};

class Upload : public Transfer {
public:
    Upload(const QString& path, const FileHttp::Progress& progress) : Transfer(progress), m_file(path) {}

    bool open(qint64 first, qint64 last) {
        // Only regular files: reading from a pipe or a device could wait forever.
        if (!QFileInfo(m_file.fileName()).isFile() || !m_file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
            return false;
        m_start = first;
        m_end = last == ToTheEnd ? m_file.size() : last;
        setTotal(size());
        return m_start >= 0 && m_start <= m_end && m_end <= m_file.size() && m_file.seek(m_start);
    }
    qint64 size() const { return m_end - m_start; }
    bool lacksBytes() const { return m_done < size(); }

    static size_t read(char* buffer, size_t size, size_t count, void* self) {
        auto* upload = static_cast<Upload*>(self);
        qint64 bytes = 0;
        const bool goesOn = upload->guarded([&] { bytes = upload->next(buffer, static_cast<qint64>(size * count)); });
        return goesOn ? static_cast<size_t>(bytes) : CURL_READFUNC_ABORT;
    }

    // libcurl calls this to send the file again from its start, for example if a kept connection turned out to be dead.
    static int seek(void* self, curl_off_t offset, int origin) {
        auto* upload = static_cast<Upload*>(self);
        if (origin != SEEK_SET || offset < 0 || offset > upload->size()) return CURL_SEEKFUNC_FAIL;
        upload->m_done = offset;
        return upload->m_file.seek(upload->m_start + offset) ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
    }

    static size_t keepAnswer(char* data, size_t size, size_t count, void* self) {
        auto* upload = static_cast<Upload*>(self);
        const bool goesOn = upload->guarded([&] {
            const auto room = static_cast<size_t>(MaxKeptBody - upload->answer.size());
            upload->answer.append(data, static_cast<int>(qMin(size * count, room)));
            if (upload->answer.size() == MaxKeptBody) upload->endWith(transport::AnswerArrived);
        });
        return goesOn ? size * count : 0;
    }

    curl_mime* form(CURL* curl, const QString& fileName) {
        curl_mime* result = curl_mime_init(curl);
        curl_mimepart* part = curl_mime_addpart(result);
        curl_mime_name(part, "file");
        curl_mime_filename(part, fileName.toUtf8().constData());
        curl_mime_type(part, "application/octet-stream");
        curl_mime_data_cb(part, size(), &Upload::read, &Upload::seek, nullptr, this);
        return result;
    }

    QByteArray answer;

private:
    qint64 next(char* buffer, qint64 room) {
        const qint64 wanted = qMin(room, size() - m_done);
        if (wanted == 0) return 0;
        const qint64 bytes = m_file.read(buffer, wanted);
        if (bytes <= 0)
            endWith(FileHttp::LocalFileUnreadable);  // 0 bytes: the file has become shorter
        else
            moved(bytes);
        return bytes;
    }

    QFile m_file;
    qint64 m_start = 0;
    qint64 m_end = 0;
};

int onProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
    auto* transfer = static_cast<Transfer*>(self);
    return transfer->guarded([=] { transfer->tick(received + sent); }) ? 0 : 1;
}

void prepare(const HttpConnection& connection, Transfer& transfer, int stallMs) {
    transfer.stallMs = stallMs;
    CURL* curl = connection.handle();
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, &onProgress);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
}

HttpResult resultOf(const HttpConnection& connection, const QByteArray& body) {
    HttpResult result;
    result.responseHead = QString::fromUtf8(connection.head().text);
    result.status = connection.head().status;
    if (result.status != 0) result.responseBody = QString::fromUtf8(body);  // else the body is a proxy's error page
    return result;
}
}  // namespace

FileHttp::FileHttp(const QString& url, bool) : m_url(url) {}

int FileHttp::getFile(const Headers& headers, QIODevice& device, const Progress& progress, bool) {
    m_result = {};
    if (!device.isWritable()) return DeviceNotWritten;
    const int code = receive(
        headers, [&](const char* data, qint64 size) { return device.write(data, size) == size ? 0 : DeviceNotWritten; },
        progress);
    // The last bytes may still be in the buffer. flush() tells whether the local disk has room for them.
    auto* file = qobject_cast<QFileDevice*>(&device);
    return code == 0 && file && !file->flush() ? DeviceNotWritten : code;
}

int FileHttp::getBuffer(const Headers& headers, const Collector& collector, const Progress& progress, bool) {
    return receive(
        headers,
        [&](const char* data, qint64 size) {
            collector(data, size);
            return 0;
        },
        progress);
}

int FileHttp::receive(const Headers& headers, const Sink& sink, const Progress& progress) {
    // An empty file has no first byte, so a service may refuse to send a range of it. Then the whole file is requested.
    constexpr int RangeNotSatisfiable = 416;
    const AskedRange asked(headers);
    const int code = fetch(headers, headers, sink, progress);
    if (code != transport::AnswerArrived || m_result.status != RangeNotSatisfiable || asked.first > 0) return code;
    return fetch(without("Range", without("x-Range", headers)), headers, sink, progress);
}

int FileHttp::fetch(const Headers& headers, const Headers& wanted, const Sink& sink, const Progress& progress) {
    HttpConnection connection(m_url, 0);
    Download download(AskedRange(wanted), connection.head(), sink, progress);
    if (connection.isUsable()) {
        prepare(connection, download, m_stallMs);
        CURL* curl = connection.handle();
        Headers unpacked = without("Accept-Encoding", headers);
        unpacked["Accept-Encoding"] = "identity";
        connection.setHeaders(unpacked);
        connection.allowRepeating();
        curl_easy_setopt(curl, CURLOPT_BUFFERSIZE, BufferSize);
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, &Download::write);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, &download);
    }
    const int transportResult = connection.perform();
    download.readHead();
    m_result = resultOf(connection, download.refusal);
    const int code = download.outcome(transportResult);
    const bool isCut = code == transport::AnswerArrived && download.lacksBytes();
    return finish(isCut ? int(transport::AnswerCut) : code, connection.errorText());
}

int FileHttp::sendFile(const Headers& headers, const QString& path, qint64 start, const Progress& progress) {
    return send(m_pdsRequest ? Method::Put : Method::Post, m_url, headers, path, start, ToTheEnd, progress);
}

int FileHttp::sendFile(const Headers& headers, const QString& path, qint64 start, qint64 end,
                       const Progress& progress) {
    return send(m_pdsRequest ? Method::Put : Method::Post, m_url, headers, path, start, qMax<qint64>(end, 0), progress);
}

int FileHttp::sendFileByHttpPut(const QString& target, const Headers& headers, const QString& path,
                                const Progress& progress) {
    return send(Method::Put, target, headers, path, 0, ToTheEnd, progress);
}

int FileHttp::sendFileByMultiPart(const Headers& headers, const QString& path, const Progress& progress) {
    // libcurl sets the content type, with the boundary between the parts. The caller's content type has no boundary.
    return send(Method::MultiPart, m_url, without("Content-Type", headers), path, 0, ToTheEnd, progress);
}

int FileHttp::send(Method method, const QString& target, const Headers& headers, const QString& path, qint64 start,
                   qint64 end, const Progress& progress) {
    m_result = {};
    Upload upload(path, progress);
    if (!upload.open(start, end)) return finish(LocalFileUnreadable, "the local file can't be read");
    HttpConnection connection(target, 0);
    std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(nullptr, &curl_mime_free);
    if (connection.isUsable()) {
        prepare(connection, upload, m_stallMs);
        CURL* curl = connection.handle();
        connection.setHeaders(headers, method == Method::MultiPart);
        curl_easy_setopt(curl, CURLOPT_UPLOAD_BUFFERSIZE, BufferSize);
        curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");  // the answer may be compressed
        curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, &Upload::keepAnswer);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, &upload);
        if (method == Method::MultiPart) {
            form.reset(upload.form(curl, QFileInfo(path).fileName()));
            curl_easy_setopt(curl, CURLOPT_MIMEPOST, form.get());
        } else {
            const bool isPut = method == Method::Put;
            if (isPut) connection.allowRepeating();  // it does no harm if the service gets the same bytes twice
            curl_easy_setopt(curl, isPut ? CURLOPT_UPLOAD : CURLOPT_POST, 1L);
            curl_easy_setopt(curl, isPut ? CURLOPT_INFILESIZE_LARGE : CURLOPT_POSTFIELDSIZE_LARGE,
                             static_cast<curl_off_t>(upload.size()));
            curl_easy_setopt(curl, CURLOPT_READFUNCTION, &Upload::read);
            curl_easy_setopt(curl, CURLOPT_READDATA, &upload);
            curl_easy_setopt(curl, CURLOPT_SEEKFUNCTION, &Upload::seek);
            curl_easy_setopt(curl, CURLOPT_SEEKDATA, &upload);
        }
    }
    const int transportResult = connection.perform();
    m_result = resultOf(connection, upload.answer);
    const int code = upload.outcome(transportResult);
    // A service may refuse an upload before it has all bytes. But if it reports success that early, something is wrong.
    if (code == transport::AnswerArrived && m_result.status / 100 == 2 && upload.lacksBytes())
        return finish(transport::SendFailed, "the service confirmed what it hasn't got yet");
    return finish(code, connection.errorText());
}

int FileHttp::finish(int code, const QString& errorText) {
    if (code == transport::TimedOut)
        m_result.errorText = "nothing moved in time";
    else if (code != transport::AnswerArrived)
        m_result.errorText = errorText;
    return code;
}
