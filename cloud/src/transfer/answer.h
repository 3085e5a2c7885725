#pragma once
// The head of a server's answer, and what it tells about the body.
#include <QByteArray>
#include <QMap>

// What has arrived of an answer's body.
struct AnswerBody {
    enum State { Arriving, Whole, Unreadable };
    State state = Arriving;
    QByteArray text = {};  // the whole body, without the sizes of its chunks; empty in the other states
};

class AnswerHead {
public:
    static constexpr int MaxSize = 64 * 1024;
    // Silent: the connection is open, but has brought nothing for this time.
    static constexpr int SilenceMs = 500;
    enum Stream { Open, Silent, Ended };

    // Reads a head up to its empty line. Returns false if it isn't HTTP. The "OK" in "HTTP/1.1 200 OK" may be missing.
    bool parse(const QByteArray& text);

    int status() const { return m_code; }
    bool has(const char* name) const { return m_fields.contains(name); }  // name: in lower case
    QByteArray field(const char* name) const { return m_fields.value(name); }

    qint64 bodySize() const;  // -1: unknown, for example because the body comes in chunks
    bool keepsConnection() const;
    // Returns the body if all of it has arrived. `received` has the bytes after the head. `stream` tells whether more
    // of them can come.
    AnswerBody body(const QByteArray& received, Stream stream) const;

private:
    int m_code = -1;
    QByteArray m_version;
    QMap<QByteArray, QByteArray> m_fields;
};

// A range of bytes in the remote file. If `last` is -1, the range goes up to the file's end.
struct ByteRange {
    qint64 first = 0;
    qint64 last = -1;
};

// Tells which bytes of a requested range are in an answer with status 200 or 206. The answer is refused if its body
// begins at another byte, is too short, has no known length or is compressed.
struct RangeMatch {
    qint64 size = -1;       // number of requested bytes in the body; -1: refused
    qint64 totalSize = -1;  // length of the whole remote file; -1: unknown
    const char* problem = "";
};
RangeMatch matchRange(const AnswerHead& head, const ByteRange& wanted);

// Returns the remote file's length, or -1 if the answer doesn't tell it. The answer has status 416, with which the
// server refuses a range that begins at the file's end or behind it.
qint64 lengthByRefusal(const AnswerHead& head);
