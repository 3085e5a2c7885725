#pragma once
// Writes a JSON object as text, member by member. This is much faster than a QJsonObject, which matters in requests for
// many files.
#include <QByteArray>
#include <QString>

class JsonWriter {
public:
    explicit JsonWriter(int depth) : m_newLine('\n' + QByteArray(4 * depth, ' ')) { m_members.reserve(UsualSize); }

    JsonWriter& text(const char* name, const QString& value) { return json(name, quoted(value)); }
    JsonWriter& number(const char* name, qint64 value) { return json(name, QByteArray::number(value)); }
    JsonWriter& json(const char* name, const QByteArray& value) {
        if (!m_members.isEmpty()) m_members += ',';
        m_members.append(m_newLine).append('"').append(name).append("\": ").append(value);
        return *this;
    }
    QByteArray object() const { return '{' + m_members + '}'; }

private:
    static constexpr int UsualSize = 1000;

    static QByteArray quoted(const QString& value) {
        QByteArray text = value.toUtf8();
        for (int at = text.size() - 1; at >= 0; --at) {
            const char c = text.at(at);
            if (c == '"' || c == '\\') text.insert(at, '\\');
            if (uchar(c) < ' ') text.replace(at, 1, "\\u00" + QByteArray(1, c).toHex());
        }
        return '"' + text + '"';
    }

    const QByteArray m_newLine;
    QByteArray m_members;
};
