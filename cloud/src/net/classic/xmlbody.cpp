#include "net/classic/xmlbody.h"

QString XmlBody::escaped(QString text) { return text.replace('&', "&amp;").replace('<', "&lt;").replace('>', "&gt;"); }

static QString tagWith(const char* tag, const char* attributes) {
    return *attributes ? QStringLiteral("%1 %2").arg(tag, attributes) : QString(tag);
}

XmlBody::XmlBody(const char* root, Declaration declaration) {
    if (declaration == WithDeclaration) m_xml = R"(<?xml version="1.0" encoding="utf-8"?>)";
    open(root);
}

XmlBody& XmlBody::open(const char* tag, const char* attributes) {
    m_xml += "<" + tagWith(tag, attributes) + ">";
    m_openTags.append(tag);
    return *this;
}

XmlBody& XmlBody::close() {
    m_xml += "</" + m_openTags.takeLast() + ">";
    return *this;
}

XmlBody& XmlBody::text(const char* tag, const QString& value) {
    open(tag);
    m_xml += escaped(value);
    return close();
}

XmlBody& XmlBody::name(const char* tag, const QString& value) {
    open(tag);
    QString text = value;
    // A CDATA section can't contain its own end mark, so the mark is split over two sections.
    m_xml += "<![CDATA[" + text.replace("]]>", "]]]]><![CDATA[>") + "]]>";
    return close();
}

XmlBody& XmlBody::empty(const char* tag, const char* attributes) {
    m_xml += "<" + tagWith(tag, attributes) + " />";
    return *this;
}

XmlBody& XmlBody::list(const char* tag, const char* item, const QStringList& ids) {
    if (ids.isEmpty()) return empty(tag, R"(length="0")");
    open(tag, QStringLiteral("length=\"%1\"").arg(ids.size()).toUtf8().constData());
    for (const QString& id : ids) text(item, id);
    return close();
}

QByteArray XmlBody::bytes() const {
    QString whole = m_xml;
    for (auto tag = m_openTags.crbegin(); tag != m_openTags.crend(); ++tag) whole += "</" + *tag + ">";
    return whole.toUtf8();
}
