/*
 * Checks that values put into an XML body stay text: markup is escaped, and a CDATA end is split
 * over two sections.
 */
#include "net/classic/xmlbody.h"

#include <gtest/gtest.h>

TEST(XmlBody, NoValueCanAddAnElement) {
    XmlBody body("r", XmlBody::WithoutDeclaration);
    body.text("id", "</id><x>&").name("n", "a]]><x/>").list("l", "i", {"1", "<2"}).list("e", "i", {}).text("none");
    EXPECT_EQ(body.bytes(),
              "<r><id>&lt;/id&gt;&lt;x&gt;&amp;</id><n><![CDATA[a]]]]><![CDATA[><x/>]]></n>"
              "<l length=\"2\"><i>1</i><i>&lt;2</i></l><e length=\"0\" /><none></none></r>");
}
