#include "answer.h"

#include <algorithm>
#include <cctype>
#include <limits>
#include <optional>

namespace {
// Returns the number, or nothing if the text is empty or has anything but digits, or if the number is too large.
std::optional<qint64> number(const QByteArray& text, int base = 10) {
    for (const char c : text)
        if (!(base == 16 ? std::isxdigit(uchar(c)) : std::isdigit(uchar(c)))) return {};
    bool ok = false;
    const qint64 value = text.toLongLong(&ok, base);
    return ok ? std::optional(value) : std::nullopt;
}

struct ContentRange {
    qint64 first = 0, last = -1;
    std::optional<qint64> total;  // nothing if the field has "*"
};

// Reads a Content-Range field such as "bytes 0-99/1000".
std::optional<ContentRange> contentRange(const QByteArray& text) {
    const int dash = text.indexOf('-');
    const int slash = text.indexOf('/');
    if (!text.toLower().startsWith("bytes") || dash < 0 || slash < dash) return {};
    const auto first = number(text.mid(5, dash - 5).trimmed());
    const auto last = number(text.mid(dash + 1, slash - dash - 1).trimmed());
    const QByteArray totalText = text.mid(slash + 1).trimmed();
    const auto total = number(totalText);
    if (!first || !last || *last < *first || (!total && totalText != "*") || (total && *total <= *last)) return {};
    return ContentRange{*first, *last, total};
}

QByteArray trimmedPart(const QByteArray& text, int begin, int end) {
    const auto isBlank = [&text](int at) { return text.at(at) == ' ' || (text.at(at) >= '\t' && text.at(at) <= '\r'); };
    while (begin < end && isBlank(begin)) ++begin;
    while (begin < end && isBlank(end - 1)) --end;
    return text.mid(begin, end - begin);
}

bool isPlain(const QByteArray& coding) { return coding.isEmpty() || coding.toLower() == "identity"; }

// Some servers name this coding twice although they apply it once.
bool isChunked(const QByteArray& coding) {
    const QList<QByteArray> names = coding.toLower().split(',');
    return std::all_of(names.begin(), names.end(), [](const QByteArray& name) { return name.trimmed() == "chunked"; });
}

AnswerBody joinChunks(const QByteArray& text) {
    QByteArray joined;
    for (int start = 0;;) {
        const int lineEnd = text.indexOf("\r\n", start);
        if (lineEnd < 0) return {};
        const auto told = number(text.mid(start, lineEnd - start).split(';').first().trimmed(), 16);
        if (!told || *told > std::numeric_limits<int>::max()) return {AnswerBody::Unreadable};
        const int size = int(*told);
        if (size == 0) return {AnswerBody::Whole, joined};
        start = lineEnd + 2;
        if (text.size() - start - 2 < size) return {};
        if (text.mid(start + size, 2) != "\r\n") return {AnswerBody::Unreadable};
        joined += text.mid(start, size);
        start += size + 2;
    }
}

RangeMatch refused(const char* problem) { return {-1, -1, problem}; }

RangeMatch matchWholeFile(qint64 size, const ByteRange& wanted) {
    if (wanted.first != 0) return refused("the whole file in answer to a range");
    if (wanted.last >= size) return refused("fewer bytes than the range has");
    return {wanted.last < 0 ? size : wanted.last + 1, size};
}
}  // namespace

bool AnswerHead::parse(const QByteArray& text) {
    *this = AnswerHead();
    const int firstEnd = text.indexOf('\n');
    const QList<QByteArray> words = text.left(firstEnd < 0 ? text.size() : firstEnd).simplified().split(' ');
    const auto status = number(words.value(1));
    if (!words.first().startsWith("HTTP/") || !status || *status < 100 || *status > 999) return false;
    m_version = words.first().mid(5);
    for (int begin = firstEnd + 1, end = firstEnd; end >= 0; begin = end + 1) {
        end = text.indexOf('\n', begin);
        const QByteArray line = trimmedPart(text, begin, end < 0 ? text.size() : end);
        if (line.isEmpty()) break;
        const int colon = line.indexOf(':');
        if (colon < 0) return false;
        const QByteArray name = trimmedPart(line, 0, colon).toLower();
        const QByteArray value = trimmedPart(line, colon + 1, line.size());
        if (name.isEmpty()) continue;
        const bool isLength = name == "content-length" || name == "transfer-encoding";
        if (isLength && m_fields.value(name, value) != value) return false;
        m_fields[name] = value;
    }
    m_code = int(*status);
    return true;
}

qint64 AnswerHead::bodySize() const {
    if (!isPlain(field("transfer-encoding")) || !has("content-length")) return -1;
    const QByteArray length = field("content-length");
    return length.isEmpty() ? -1 : number(length).value_or(-1);
}

bool AnswerHead::keepsConnection() const {
    const QByteArray wish = field("connection").toLower();
    return m_version == "1.1" ? !wish.contains("close") : wish.contains("keep-alive");
}

AnswerBody AnswerHead::body(const QByteArray& received, Stream stream) const {
    const QByteArray coding = field("transfer-encoding");
    if (isChunked(coding)) return joinChunks(received);
    const qint64 size = bodySize();
    if (size >= 0)
        return received.size() < size ? AnswerBody() : AnswerBody{AnswerBody::Whole, received.left(int(size))};
    if (!isPlain(coding) || has("content-length")) return {AnswerBody::Unreadable};
    // Without a length, the body lasts until the connection ends. But some servers keep the connection open. Then
    // silence has to end the body. It can't count as empty at once: a refusal may come a little later than the head.
    const bool isWhole = stream == Ended || (stream == Silent && keepsConnection());
    return isWhole ? AnswerBody{AnswerBody::Whole, received} : AnswerBody();
}

RangeMatch matchRange(const AnswerHead& head, const ByteRange& wanted) {
    if (!isPlain(head.field("content-encoding"))) return refused("a body in another coding");
    const qint64 size = head.bodySize();
    if (size < 0) return refused("a body of unknown length");
    if (head.status() == 200) return matchWholeFile(size, wanted);

    const auto sent = contentRange(head.field("content-range"));
    if (!sent || sent->first != wanted.first) return refused("another range");
    if (size - 1 != sent->last - sent->first) return refused("a length that isn't the range's");
    const bool reachesEnd = sent->total && sent->last == *sent->total - 1;
    if (!reachesEnd && (wanted.last < 0 || sent->last < wanted.last)) return refused("fewer bytes than the range has");
    const qint64 last = wanted.last < 0 ? sent->last : qMin(sent->last, wanted.last);
    return {last - sent->first + 1, sent->total.value_or(-1)};
}

qint64 lengthByRefusal(const AnswerHead& head) {
    const QByteArray text = head.field("content-range").toLower().replace(" ", "");  // such as "bytes*/1000"
    return text.startsWith("bytes*/") ? number(text.mid(7)).value_or(-1) : -1;
}
