#pragma once
// Streams one whole file, or a range of it, over HTTP: blocks the caller and keeps no copy of the data.
//
// 0 means that an answer arrived, whatever its status: read the status in getHttpResult(). Only what was
// asked for reaches a device or a collector: the page of a refusal goes to responseBody, and a range that the
// service answers with other bytes ends in RangeIgnored, one that it answers in part in transport::AnswerCut.
// Files are asked for as they are, never packed; an empty one arrives whatever range was asked for. Other
// results are a transport::Result (base/http/transportresult.h), the numbers named below, or what the progress
// function returned.
//
// All functions run on the calling thread, one call at a time; an exception of theirs ends the transfer and
// reaches the caller. A transfer that moves nothing for a minute ends with transport::TimedOut.
#include <QIODevice>
#include <QMap>
#include <QString>
#include <functional>

#include "base/api.h"
#include "base/results.h"

struct CLOUD_API HttpResult {
    QString responseHead;  // begins with the status line
    QString responseBody;  // of an upload or a refusal; at most 1 MiB of it
    QString errorText;
    int status = 0;  // 0 while there was no answer
};

class CLOUD_API FileHttp {
public:
    using Headers = QMap<QString, QString>;
    // Bytes of this transfer; total is 0 while it is unknown. A result other than 0 ends the transfer.
    using Progress = std::function<int(qint64 done, qint64 total)>;
    using Collector = std::function<void(const char* data, qint64 size)>;

    static constexpr int RangeIgnored = 1;
    static constexpr int DeviceNotWritten = result::DiskWriteFailed;  // a full disk, or a device that isn't open
    static constexpr int LocalFileUnreadable = 202073592;

    explicit FileHttp(const QString& url = {}, bool = false);

    int getFile(const Headers& headers, QIODevice& device, const Progress& progress, bool = false);
    int getBuffer(const Headers& headers, const Collector& collector, const Progress& progress, bool = false);

    // Sends the file from start to its end, or to end (exclusive).
    int sendFile(const Headers& headers, const QString& path, qint64 start, const Progress& progress);
    int sendFile(const Headers& headers, const QString& path, qint64 start, qint64 end, const Progress& progress);
    int sendFileByHttpPut(const QString& url, const Headers& headers, const QString& path, const Progress& progress);
    int sendFileByMultiPart(const Headers& headers, const QString& path, const Progress& progress);

    void setPDSResquest(bool value) { pdsRequest = value; }  // sendFile then uses PUT, else POST
    void setStallTime(int ms) { stallMs = ms; }
    HttpResult getHttpResult() const { return result; }

private:
    using Sink = std::function<int(const char* data, qint64 size)>;  // other than 0 ends the transfer
    int receive(const Headers& headers, const Sink& sink, const Progress& progress);
    // wanted: the headers whose range is taken from the answer.
    int fetch(const Headers& headers, const Headers& wanted, const Sink& sink, const Progress& progress);
    enum class Method { Post, Put, MultiPart };
    int send(Method method, const QString& target, const Headers& headers, const QString& path, qint64 start,
             qint64 end, const Progress& progress);
    int finish(int code, const QString& errorText);

    QString url;
    bool pdsRequest = false;
    int stallMs = 60000;
    HttpResult result;
};
