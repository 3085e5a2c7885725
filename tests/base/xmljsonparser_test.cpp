/*
 * Converts XML to a QVariant and writes this as JSON, for good input as well as for input that
 * must be refused.
 */
#include "base/text/xmljsonparser.h"

#include <gtest/gtest.h>

TEST(XmlJsonParser, ElementsBecomeMembers) {
    // A hundred thousand open elements must be refused instead of exhausting the stack.
    const QString deep = QString("<a>").repeated(100000);
    struct {
        QString xml, json;
    } cases[] = {
        {"<?xml version=\"1.0\"?><result "
         "resultCode=\"0\"><serviceDiskInfo><usedSize>300</usedSize><totalSize>1000</totalSize>"
         "</serviceDiskInfo></result>",
         R"({"result":{"resultCode":"0","serviceDiskInfo":{"totalSize":"1000","usedSize":"300"}}})"},
        {"<l>\n <i>1</i>\n <i a=\"b\">2</i>\n <i><![CDATA[<3>]]></i>\n <j/>\n</l>",
         R"({"l":{"i":["1",{"a":"b","text":"2"},"<3>"],"j":""}})"},
        {"<a>&#128512;</a>", QString::fromUtf8("{\"a\":\"😀\"}")},
        {"<!DOCTYPE a [<!ENTITY b \"c\">]><a>&b;</a>", ""},
        {"no xml", ""},
        {"", ""},
        {"<a><b></a>", ""},
        {deep, ""},
    };
    for (const auto& test : cases) {
        QVariant value;
        QString text = "before";
        // An empty `json` marks a case that must fail, so the result must be 0 exactly for the
        // others.
        EXPECT_EQ(XmlJsonParser::convertXmltoJson(test.xml, value) == 0, !test.json.isEmpty());
        // The old content "before" must go, also after a failure.
        XmlJsonParser::writeJsontostring(text, value);
        EXPECT_EQ(text, test.json);
    }
}
