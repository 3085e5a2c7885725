#pragma once
// Requests and answers as the handlers see them. Both are values that one thread owns.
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
    QByteArray target;  // as it came: path and query
    QString path;       // percent-decoded, without the query
    QUrlQuery query;
    QMap<QByteArray, QByteArray> headers;  // names in lower case
    QString site;                          // the module whose address was called ("personal", "group", ...)
    bool secure = false;
    int period = 0;  // of those that forgetRequests() ends: the one in which it came
    qint64 contentLength = 0;
    QByteArray body;  // filled for every request but the uploads of file bytes

    // Hands the body over piece by piece as it arrives; false when it ended early or the sink said no.
    // The pieces of one body come in order; their sizes are up to the network.
    std::function<bool(const std::function<bool(const char* data, qint64 size)>& sink)> stream;

    // What a fault asks of the handler.
    QString refusal, refusalText;  // answer with this result code instead of doing the work
    bool ignoreRange = false;

    QByteArray header(const char* lowerCaseName) const { return headers.value(lowerCaseName); }
};

struct Range {
    qint64 first, last;
};
// What a Range header asks of that many bytes. Nothing for a text that is no range; an open end reaches to the last one.
std::optional<Range> parseRange(const QByteArray& text, qint64 size);

struct Response {
    int status = 200;
    QMap<QByteArray, QByteArray> headers;  // Content-Length is added by the server
    QByteArray body;
    // Sent in place of the body when set: this range of a stored file.
    ContentPtr content;
    qint64 offset = 0;
    qint64 length = 0;

    // The content, or the range of it that is asked for.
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
