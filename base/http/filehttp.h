#pragma once
// Streams one whole file, or a range of it, over HTTP: blocks the caller and keeps no copy of the data.
//
// Progress functions run on the calling thread; a result other than 0 ends the transfer and is returned.
#include <QIODevice>
#include <QMap>
#include <QString>
#include <functional>

struct HttpResult {
    QString responseHead;  // begins with the status line
    QString responseBody;
    QString errorText;
};

class FileHttp {
public:
    using Headers = QMap<QString, QString>;
    using Progress = std::function<int(qint64 done, qint64 total)>;
    using Collector = std::function<void(const char* data, qint64 size)>;

    // Results of its own, beside the progress function's: the local file can't be read.
    static constexpr int LocalFileUnreadable = 202073592;

    explicit FileHttp(const QString& url = {}, bool = false);

    int getFile(const Headers& headers, QIODevice& device, const Progress& progress, bool = false);
    int getBuffer(const Headers& headers, const Collector& collector, const Progress& progress, bool = false);

    // Sends the file from start to its end, or to end (exclusive).
    int sendFile(const Headers& headers, const QString& path, qint64 start, const Progress& progress);
    int sendFile(const Headers& headers, const QString& path, qint64 start, qint64 end,
                 const Progress& progress);
    int sendFileByHttpPut(const QString& url, const Headers& headers, const QString& path,
                          const Progress& progress);
    int sendFileByMultiPart(const Headers& headers, const QString& path, const Progress& progress);

    void setPDSResquest(bool value) { pdsRequest = value; }
    HttpResult getHttpResult() const { return result; }

private:
    QString url;
    bool pdsRequest = false;
    HttpResult result;
};
