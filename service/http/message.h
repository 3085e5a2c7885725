#pragma once
// Requests and answers as the handlers see them. Each belongs to one thread.
#include <QByteArray>
#include <QMap>
#include <QString>
#include <QUrlQuery>
#include <functional>
#include <optional>

#include "service/files/content.h"

namespace cloudservice {

struct Request {
    QByteArray method;
    QByteArray target;  // path and query as the client has sent them
    QString path;       // percent-decoded, without the query
    QUrlQuery query;
    QMap<QByteArray, QByteArray> headers;  // names in lower case
    QString site;                          // the module at whose address it arrived ("personal", "group", ...)
    bool secure = false;
    int period = 0;  // Cloud::forgetRequests() raises the period; requests from older ones aren't counted
    qint64 contentLength = 0;
    QByteArray body;  // empty if the request transfers file bytes; then use `stream`

    // Only set for requests that transfer file bytes. Reads the body and passes it to `sink` in pieces, in their order.
    // Returns false if the body ends too early or if `sink` returns false.
    std::function<bool(const std::function<bool(const char* data, qint64 size)>& sink)> stream;

    // Faults that a test has asked for. The request's handler has to produce them:
    QString refusal, refusalText;  // answer with this result code instead of doing the work
    bool ignoreRange = false;

    QByteArray header(const char* lowerCaseName) const { return headers.value(lowerCaseName); }
};

struct Range {
    qint64 first, last;
};
// Reads a Range header for a file of this size. A range without an end reaches to the last byte. Returns nothing if the
// text is no range.
std::optional<Range> parseRange(const QByteArray& text, qint64 size);

struct Response {
    int status = 200;
    QMap<QByteArray, QByteArray> headers;  // Content-Length is added by the server
    QByteArray body;
    // If `content` is set, `length` bytes of it are sent from `offset` on, instead of `body`.
    ContentPtr content;
    qint64 offset = 0;
    qint64 length = 0;

    // Returns the answer to a download: the whole content, or the range that the request asks for.
    static Response of(const ContentPtr& content, const Request& request);
    static Response text(int status, const QByteArray& type, const QByteArray& body) {
        Response response;
        response.status = status;
        response.headers["Content-Type"] = type;
        response.body = body;
        return response;
    }
};

}  // namespace cloudservice
