/*
 * Turns a Range header into the part of a file that a download answer sends. parseRange() only
 * reads the text, so its result may lie beyond the file or run backwards; Response::of() checks
 * and clips it before it sets offset and length. The file's bytes aren't read here.
 */
#include "service/http/message.h"

#include <QRegularExpression>

namespace cloudservice {

std::optional<Range> parseRange(const QByteArray& text, qint64 size) {
    static const QRegularExpression form("^bytes=(\\d*)-(\\d*)$");
    const auto match = form.match(QString::fromLatin1(text));
    const QString first = match.captured(1), last = match.captured(2);
    if (!match.hasMatch() || (first.isEmpty() && last.isEmpty())) return {};
    // Without a first number, the last one counts from the end: "bytes=-500" of 2000 bytes means
    // 1500 to 1999. A count above the size gives the whole file.
    if (first.isEmpty()) return Range{std::max<qint64>(0, size - last.toLongLong()), size - 1};
    return Range{first.toLongLong(), last.isEmpty() ? size - 1 : last.toLongLong()};
}

Response Response::of(const ContentPtr& content, const Request& request) {
    const QByteArray asked = request.header("range"), size = QByteArray::number(content->size());
    if (request.headers.contains("x-range") && request.header("x-range") != asked)
        return text(400, "text/plain", "Range and x-Range differ.\n");
    Response response;
    response.content = content;
    response.length = content->size();
    response.headers["Accept-Ranges"] = "bytes";
    response.headers["Content-Type"] = "application/octet-stream";
    if (asked.isEmpty() || request.ignoreRange) return response;

    const auto range = parseRange(asked, content->size());
    // For an empty file this holds for every range, even "bytes=0-".
    if (range && range->first >= content->size()) {
        response = text(416, "text/plain", "The file ends before " + asked + '\n');
        response.headers["Content-Range"] = "bytes */" + size;
        return response;
    }
    if (!range || range->last < range->first) return text(400, "text/plain", "No range: " + asked + '\n');
    // A range may end beyond the file: 900-5000 of 1000 bytes becomes 900-999 with length 100.
    const qint64 last = std::min(range->last, content->size() - 1);
    response.status = 206;
    response.offset = range->first;
    response.length = last - range->first + 1;
    response.headers["Content-Range"] =
        "bytes " + QByteArray::number(range->first) + '-' + QByteArray::number(last) + '/' + size;
    return response;
}

}  // namespace cloudservice
