/*
 * Checks what net::readXml makes of the XML in an answer: which characters of a name survive, and
 * which documents are refused. One test reads names through nameIn, which wraps each fragment in a
 * root element, and the other gives whole documents.
 */
#include "net/envelope.h"

#include <gtest/gtest.h>

namespace {
// Returns the text of the first <n>, or "refused" if the answer can't be read.
QString nameIn(const QString& inner) {
    QDomDocument document;
    if (!net::readXml("<r> <a/>\n" + inner + "</r>", document)) return "refused";
    return document.documentElement().firstChildElement("n").text();
}
}  // namespace

TEST(Envelope, NamesInXmlComeAsTheyWereWritten) {
    const QString smile = QString::fromUtf8("😀"), mark(QChar::ReplacementCharacter);
    // 55357 and 56832 are the two surrogate halves of the smile and must join. A half alone, or a
    // number that is no allowed character, becomes one replacement mark.
    const struct {
        QString xml, name;
    } cases[] = {
        {"<n>&#128512;.jpg</n>", smile + ".jpg"},
        {"<n>&#x1F600;&#55357;&#56832;&amp;&#60;</n>", smile + smile + "&<"},
        {"<n>a &#55357;.jpg</n>", "a " + mark + ".jpg"},
        {"<n>&#1;&#0;&#99999999999;\x02</n>", mark + mark + mark + mark},
        {"<n><![CDATA[&#1; <b>]]></n>", "&#1; <b>"},
        {"<n> </n>", " "},
        {"<n><![CDATA[a]]> b</n>", "a b"},
        {"<n>", "refused"},
        {QString("<n>").repeated(200) + QString("</n>").repeated(200), "refused"},
    };
    for (const auto& [xml, name] : cases) EXPECT_EQ(nameIn(xml), name) << xml.toStdString();
}

TEST(Envelope, ADocumentTypeIsRefused) {
    QDomDocument document;
    EXPECT_FALSE(net::readXml("<!DOCTYPE r [<!ENTITY a \"aaaa\"><!ENTITY b \"&a;&a;\">]><r>&b;</r>", document));
    EXPECT_FALSE(net::readXml("<!DOCTYPE r><r/>", document));
    EXPECT_TRUE(net::readXml("<?xml version=\"1.0\" encoding=\"utf-8\"?><r a=\"1\"><!-- no --></r>", document));
    EXPECT_EQ(document.documentElement().attribute("a"), "1");
}
