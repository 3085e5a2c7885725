#pragma once
// Sends or receives a file, or a range of it, over HTTP. The calling thread waits. The data isn't collected in memory.
//
// The result 0 means that an answer arrived, with any HTTP status: getHttpResult() tells which. Other results are a
// transport::Result (base/http/transportresult.h), one of the numbers below, or what the progress function has
// returned.
//
// Downloads:
// - The device or collector gets only the bytes that were asked for. An error page goes to responseBody.
// - If the service sends another range, the result is RangeIgnored. If bytes are missing, it is transport::AnswerCut.
// - Files are requested without compression.
// - If a range from the first byte is requested and the file is empty, the download succeeds with no bytes.
//
// The caller's functions run on the calling thread, one at a time. If one throws an exception, the transfer ends and
// the caller gets the exception. A transfer that moves nothing for a minute ends with transport::TimedOut;
// setStallTime() sets another limit.
#include <QIODevice>
#include <QMap>
#include <QString>
#include <functional>

#include "base/api.h"
#include "base/results.h"

struct CLOUD_API HttpResult {
    QString responseHead;  // begins with the status line
    QString responseBody;  // the answer to an upload, or a download's error page; at most the first MiB
    QString errorText;
    int status = 0;  // 0 if no answer has arrived
};

class CLOUD_API FileHttp {
public:
    using Headers = QMap<QString, QString>;
    // Gets how many bytes are transferred so far. `total` is 0 while it is unknown. A result other than 0 ends the
    // transfer.
    using Progress = std::function<int(qint64 done, qint64 total)>;
    using Collector = std::function<void(const char* data, qint64 size)>;

    static constexpr int RangeIgnored = 1;
    static constexpr int DeviceNotWritten = result::DiskWriteFailed;  // local disk full, or device not writable
    static constexpr int LocalFileUnreadable = 202073592;

    explicit FileHttp(const QString& url = {}, bool = false);

    int getFile(const Headers& headers, QIODevice& device, const Progress& progress, bool = false);
    int getBuffer(const Headers& headers, const Collector& collector, const Progress& progress, bool = false);

    // Sends the file from `start` to its end, or to the byte before `end`.
    int sendFile(const Headers& headers, const QString& path, qint64 start, const Progress& progress);
    int sendFile(const Headers& headers, const QString& path, qint64 start, qint64 end, const Progress& progress);
    int sendFileByHttpPut(const QString& url, const Headers& headers, const QString& path, const Progress& progress);
    int sendFileByMultiPart(const Headers& headers, const QString& path, const Progress& progress);

    void setPDSResquest(bool value) { m_pdsRequest = value; }  // true: sendFile() uses PUT; false: POST
    void setStallTime(int ms) { m_stallMs = ms; }
    HttpResult getHttpResult() const { return m_result; }

private:
    using Sink = std::function<int(const char* data, qint64 size)>;  // a result other than 0 ends the transfer
    int receive(const Headers& headers, const Sink& sink, const Progress& progress);
    // Requests the file with `headers`, and passes on only the range that `wanted` asks for. Usually both are the same.
    // But if the service has refused the range, `headers` ask for the whole file.
    int fetch(const Headers& headers, const Headers& wanted, const Sink& sink, const Progress& progress);
    enum class Method { Post, Put, MultiPart };
    int send(Method method, const QString& target, const Headers& headers, const QString& path, qint64 start,
             qint64 end, const Progress& progress);
    int finish(int code, const QString& errorText);

    QString m_url;
    bool m_pdsRequest = false;
    int m_stallMs = 60000;
    HttpResult m_result;
};
