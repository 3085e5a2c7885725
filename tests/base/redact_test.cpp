/*
 * Checks that what goes into the log hides secrets, logins and account numbers but stays readable.
 * The tests pass bodies, addresses and headers straight to the masking functions and compare the
 * results. Secrets are found in two ways: by the name they stand under, or by their value once
 * holdSecret() has been given it. Long texts are also cut, and several tests move a secret across
 * the place of the cut.
 */
#include "base/text/redact.h"

#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QJsonObject>
#include <QUrl>

#include "tests/base/testkit.h"

TEST(Redact, AccountsKeepTheirEnds) {
    EXPECT_EQ(AccountDesensitization("13800001234"), "138****1234");
    EXPECT_EQ(AccountDesensitization("anna@example.org"), "a****@example.org");
    EXPECT_EQ(AccountDesensitization("anna"), "****");
    EXPECT_EQ(AccountDesensitization(""), "");
    // The digits of the encoded quote run into the phone number and make 13 digits, as many as in
    // the timestamp at the end. The number must be masked all the same, and the timestamp must
    // stay.
    EXPECT_EQ(replacePhoneNumber("pc:13800001234, +8613900005678 %2213700009999%22 1700000000000"),
              "pc:138****1234, +86139****5678 %22137****9999%22 1700000000000");
}

// In whatever form a text comes, the secret must be hidden, and the rest must stay readable.
TEST(Redact, NoFormOfABodyShowsASecret) {
    // The secret contains characters that end a value in one form or another: comma, quote,
    // ampersand, semicolon and angle bracket. Masking that stops at the first of them would leave
    // the rest in the log.
    const QString secret = "S3cr,et \"quoted\" <b>&x=1; /+=";
    // Nesting the calls puts JSON into a JSON string, so each level adds another layer of
    // backslashes before the inner quotes.
    const auto json = [](const QString& name, const QString& value) {
        return QString::fromUtf8(
            QJsonDocument(QJsonObject{{name, value}, {"kept", "seen"}}).toJson(QJsonDocument::Compact));
    };
    const auto encoded = [](const QString& text) { return QString::fromLatin1(QUrl::toPercentEncoding(text)); };
    const QString names[] = {"token",  "x-yun-sbox-session-id", "dycPwd",     "password",         "sKey",
                             "passID", "QUELBY-SIGN",           "tempTicket", "X-KEFO-Signature", "encryptMsg",
                             "Cookie"};
    for (const QString& name : names) {
        // The forms nest, encode or truncate the same pair of name and secret. In the last one,
        // chopped(1) removes the closing brace and left(6) leaves S3cr,e without a closing quote,
        // so masking can't depend on finding the end of the value.
        const QString forms[] = {
            json(name, secret),
            json("inner", json(name, secret)),
            json("outer", json("inner", json(name, secret))),
            "kept=seen&" + name + "=" + encoded(secret) + "&kept=seen",
            "data=" + encoded(json(name, secret)) + "&kept=seen",
            "data=" + encoded(encoded(json(name, secret))) + "&kept=seen",
            "<root><" + name + "><![CDATA[" + secret + "]]></" + name + "><kept>seen</kept></root>",
            "<a " + name + "=\"" + secret.toHtmlEscaped() + "\"/><kept>seen</kept>",
            "POST / HTTP/1.1\r\n" + name + ": " + secret + "\r\nkept: seen",
            // A body that is cut off inside the secret.
            json("kept", "seen").chopped(1) + ",\"" + name + "\":\"" + secret.left(6),
        };
        for (const QString& form : forms) {
            const QString logged = bodyForLog(form);
            // The parts come from different places in the secret, so a half masked one is noticed
            // too. The last is x=1 in its percent-encoded form.
            for (const char* part : {"S3cr", "et ", "quoted", "x=1", "x%3D1"})
                EXPECT_FALSE(logged.contains(part)) << form.toStdString() << "\n  " << logged.toStdString();
            EXPECT_TRUE(logged.contains("seen")) << form.toStdString() << "\n  " << logged.toStdString();
        }
    }
}

TEST(Redact, LoginsAddressesAndAccountsInsideTexts) {
    // Each expected text shows how much may remain. Of an address, the query and the login go but
    // host and path stay; an empty token stays empty, a number loses its digits without gaining
    // quotes, and a list is replaced as a whole.
    struct {
        const char *text, *logged;
    } cases[] = {
        {R"({"url":"https:\/\/cdn.example\/up\/1?sig=abc&e=1","size":5})",
         R"({"url":"https:\/\/cdn.example\/up\/1?***","size":5})"},
        {"get https://me:pw@host/a?b=c now", "get https://***@host/a?*** now"},
        {R"({"userId":"85291234567"})", R"({"userId":"852****4567"})"},
        {"sent Basic cGM6MTM4OnRva2Vu", "sent Basic ***"},
        {"<account>13800001234</account><name>a b</name>", "<account>138****1234</account><name>a b</name>"},
        {R"({"userName":"annabella","tokens":["a","b"],"code":"0000"})",
         R"({"userName":"a****a","tokens":[***],"code":"0000"})"},
        {R"({"token":"","password":12345,"ok":true})", R"({"token":"","password":***,"ok":true})"},
    };
    for (const auto& test : cases) EXPECT_EQ(bodyForLog(test.text), test.logged);
    // Unlike an address inside a body, which keeps a masked query, this result has neither query
    // nor fragment, and its path is decoded: a%20b becomes a b.
    EXPECT_EQ(urlForLog("https://u:p@host:8443/13800001234/a%20b?token=x#frag"),
              "https://***@host:8443/138****1234/a b");
    // The value of Authorization is hidden because of the header's name. In x-note the name is
    // harmless, so the value is searched like a text.
    EXPECT_EQ(headersForLog({{"Authorization", "Basic abc"}, {"Range", "bytes=0-1"}, {"x-note", "token=abc"}}),
              "Authorization: ***, Range: bytes=0-1, x-note: token=***");
    const QString huge = "<token>" + QString(1 << 20, 'x');
    // The count is that of the whole text before the cut: 7 characters for the tag and 1048576 for
    // the rest.
    EXPECT_EQ(bodyForLog(huge), "<token>***... (1048583 characters)");
    EXPECT_LT(urlForLog("https://host/" + huge).size(), 5000);
}

TEST(Redact, WhatIsCutIsMaskedAllTheSame) {
    const QString account = "13800001234", rest = QString(", and so on").repeated(2000);
    // before is the offset at which the account starts. It goes from 4074, where the account ends
    // at 4085, to 4096, so the account crosses offset 4096 one character at a time. If the text
    // were cut before it is masked, the first digits of a split number would no longer look like a
    // phone number.
    for (int before = 4096 - 2 * account.size(); before <= 4096; ++before) {
        const QString logged = bodyForLog(QString(before - 1, 'x') + ' ' + account + rest);
        EXPECT_FALSE(logged.contains("1380")) << before;
        EXPECT_LT(logged.size(), 4200);
        EXPECT_GT(logged.size(), 4000);
    }
}

TEST(Redact, AHeldSecretIsMaskedWhereverItStands) {
    // Slash, plus, quotes and the space look different once a text is escaped or percent-encoded,
    // so comparing with the raw value alone would miss them.
    const QString token = "to/ken+\"42\"", password = "pass word";
    holdSecret(SecretOf::Login, token);
    holdSecret(SecretOf::Settings, password);
    // Held like the others, but expected to stay readable in the line below: masking so short a
    // value would also hit ordinary words.
    holdSecret(SecretOf::Settings, "short");
    const LoggedLines log;
    CLOUD_LOG(level::info) << " the service says: no login " << token << " of " << password << "s, in short";
    EXPECT_TRUE(log.text().contains("no login *** of ***s, in short")) << log.text().toStdString();
    const QByteArray json = QJsonDocument(QJsonObject{{"message", "expired: " + token}}).toJson();
    CLOUD_LOG(level::info) << json << QUrl::toPercentEncoding(token);
    // These letters survive both JSON escaping and percent-encoding, so they would give away the
    // token in each of the logged forms.
    EXPECT_FALSE(log.text().contains("ken")) << log.text().toStdString();
    // The password starts at offsets 4080 to 4100 and has 9 characters, so in some rounds it lies
    // across offset 4096. Not even its first two letters may remain.
    for (int before = 4080; before <= 4100; ++before) {
        const QString logged = bodyForLog(QString(before - 1, 'x') + ' ' + password + QString(5000, 'y'));
        EXPECT_FALSE(logged.contains("pa")) << before;
    }
    // So many newer logins may push out older ones, but not the password, which is held for the
    // settings.
    for (int i = 0; i < 200; ++i) holdSecret(SecretOf::Login, QString("token %1").arg(i));
    EXPECT_EQ(bodyForLog(password + ", token 199"), "***, ***") << "settings are never forgotten";
}
