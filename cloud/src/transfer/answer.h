#pragma once
// The head of a server's answer, and what it says about the bytes that follow.
#include <QByteArray>
#include <QMap>
#include <optional>

class AnswerHead {
public:
    static constexpr int MaxSize = 64 * 1024;

    // A head up to its empty line. False when it isn't one of HTTP; a missing reason is accepted.
    bool parse(const QByteArray& text);

    int status() const { return code; }
    bool has(const char* name) const { return fields.contains(name); }  // names in lower case
    QByteArray field(const char* name) const { return fields.value(name); }

    qint64 bodySize() const;  // -1 when the answer doesn't tell it, or sends the body in another form
    bool keepsConnection() const;
    // The body in what was received behind the head, as a whole; nothing while more of it has to come.
    std::optional<QByteArray> body(const QByteArray& received, bool hasEnded) const;

private:
    int code = -1;
    QByteArray version;
    QMap<QByteArray, QByteArray> fields;
};

// Bytes of the remote file. A last one of -1 stands for its end.
struct ByteRange {
    qint64 first = 0;
    qint64 last = -1;
};

// What an answer with status 200 or 206 has of the range that was asked for. Anything but exactly those bytes
// is refused: an answer for another range, a length that can't be right, a body in another coding.
struct RangeMatch {
    qint64 size = -1;       // of the wanted bytes, with which the body begins; -1: refused
    qint64 totalSize = -1;  // of the remote file, as far as it is told
    const char* problem = "";
};
RangeMatch matchRange(const AnswerHead& head, const ByteRange& wanted);

// The remote file's length, from the refusal (416) of a range that begins at its end or behind it; -1 when it
// isn't told.
qint64 lengthByRefusal(const AnswerHead& head);
