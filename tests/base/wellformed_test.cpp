/*
 * Checks that a lone half of a surrogate pair becomes the replacement character, both in plain
 * text and in JSON escapes, while whole pairs and other text stay as they are.
 */
#include "base/text/wellformed.h"

#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QJsonObject>

namespace {
// U+1F600 is the pair d83d de00 in UTF-16, so Half is its first half.
const QString Half(QChar(0xd83d)), Mark(QChar::ReplacementCharacter), Smile = QString::fromUtf8("😀");
}

TEST(WellFormed, OnlyTheHalfOfAPairGoes) {
    EXPECT_EQ(wellFormed("holiday " + Half + ".jpg"), "holiday " + Mark + ".jpg");
    EXPECT_EQ(wellFormed(Smile + Half), Smile + Mark);
    EXPECT_EQ(wellFormed(Half + Smile), Mark + Smile);
    // A second half without a first one is replaced, too.
    EXPECT_EQ(wellFormed(QString(QChar(0xde00)) + "a"), Mark + "a");
    EXPECT_EQ(wellFormed(Smile + "\n"), Smile + "\n");
}

TEST(WellFormed, EscapesInJson) {
    const struct {
        const char* escaped;
        QString text;
    } cases[] = {{R"(a \ud83d.jpg)", "a " + Mark + ".jpg"},
                 {R"(\uD83D\uDE00\ud83d)", Smile + Mark},
                 {R"(\ud83d\ud83d\ude00)", Mark + Smile},
                 {R"(\ude00\u00e4\t)", Mark + QString::fromUtf8("ä\t")},
                 {R"(\\ud83d.jpg)", R"(\ud83d.jpg)"},
                 {"\xEF\xBB\xBF is kept in front", QString(QChar::ByteOrderMark) + " is kept in front"}};
    // Qt's own parser reads the result, so the repaired JSON must also still be valid.
    for (const auto& [escaped, text] : cases) {
        const QByteArray json = QByteArray("{\"name\":\"") + escaped + "\"}";
        EXPECT_EQ(QJsonDocument::fromJson(wellFormedJson(json)).object()["name"].toString(), text) << escaped;
    }
    // Input that ends within an escape comes back unchanged.
    EXPECT_EQ(wellFormedJson("\"\\ud8"), "\"\\ud8") << "cut off";
    EXPECT_EQ(wellFormedJson("\\"), "\\");
}
