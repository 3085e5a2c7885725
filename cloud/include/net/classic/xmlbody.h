#pragma once
// Writes the XML body of a classic request: no white space between elements, every value escaped.
#include <QByteArray>
#include <QString>
#include <QStringList>

class XmlBody {
public:
    enum Declaration { WithDeclaration, WithoutDeclaration };
    explicit XmlBody(const char* root, Declaration declaration = WithDeclaration);

    XmlBody& open(const char* tag, const char* attributes = "");  // attributes are written as given: length="1"
    XmlBody& close();                                             // closes the element that was opened last
    XmlBody& text(const char* tag, const QString& value = {});
    XmlBody& text(const char* tag, qint64 value) { return text(tag, QString::number(value)); }
    XmlBody& name(const char* tag, const QString& value);          // in a CDATA section
    XmlBody& empty(const char* tag, const char* attributes = "");  // <tag />
    XmlBody& list(const char* tag, const char* item, const QStringList& ids);

    static QString escaped(QString text);
    QByteArray bytes() const;  // closes all open elements in the result

private:
    QString m_xml;
    QStringList m_openTags;
};
