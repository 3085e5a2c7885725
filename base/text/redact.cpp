#include "base/text/redact.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QStringList>
#include <QUrl>
#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <vector>

namespace {
constexpr int MaxLoggedLength = 4096;
constexpr int LongestAccount = 256;
constexpr int MaxWrappings = 3;  // how many times percent encoding is decoded
const QString Masked = "***";

enum class Kind { Plain, Secret, Account };

Kind kindOf(const QString& name) {
    static const char* const secretParts[] = {"token",    "session",  "ticket",    "pass",
                                              "pwd",      "secret",   "cookie",    "credential",
                                              "authoriz", "authoris", "signature", "encryptmsg"};
    static const char* const secretEnds[] = {"key", "sign", "authcode", "verifycode", "smscode"};
    static const char* const accountEnds[] = {"account", "accountname", "username", "loginname", "msisdn",
                                              "phone",   "phonenumber", "mobile",   "userid"};
    const QString lower = name.toLower();
    for (const char* part : secretParts)
        if (lower.contains(QLatin1String(part))) return Kind::Secret;
    for (const char* end : secretEnds)
        if (lower.endsWith(QLatin1String(end))) return Kind::Secret;
    for (const char* end : accountEnds)
        if (lower.endsWith(QLatin1String(end))) return Kind::Account;
    return Kind::Plain;
}

QString maskedAs(Kind kind, const QString& value) {
    if (value.isEmpty()) return value;  // stays empty, so that the log shows that the value is missing
    return kind == Kind::Secret ? Masked : AccountDesensitization(value);
}

struct Span {
    int begin, end;
};

// Finds the value after "name:" or "name=". It is a quoted text, a list, the rest of a header line, or one word.
Span valueAt(const QString& text, int from, bool isHeaderLine) {
    static const QRegularExpression openingQuote(R"(\\*["'])");
    static const QRegularExpression endOfWord(R"([\s"'&,;<>{}\[\]\\])");
    const auto endAt = [&](int position) { return position < 0 ? text.size() : position; };
    const auto quote =
        openingQuote.match(text, from, QRegularExpression::NormalMatch, QRegularExpression::AnchoredMatchOption);
    if (quote.hasMatch()) {
        // If JSON is contained in a JSON string, its quotes are escaped. So the value ends at a quote with as many
        // backslashes as its first quote.
        const int begin = quote.capturedEnd();
        int end = text.indexOf(quote.captured(), begin);
        while (end > begin && text.at(end - 1) == '\\') end = text.indexOf(quote.captured(), end + 1);
        return {begin, endAt(end)};
    }
    if (text.midRef(from, 1) == "[") return {from + 1, endAt(text.indexOf(']', from))};
    if (isHeaderLine) return {from, endAt(text.indexOf('\n', from))};
    return {from, endAt(text.indexOf(endOfWord, from))};
}

// Masks each value whose name says that it is a secret or an account. valueOf() finds the value after the name.
template <class ValueOf>
QString maskValues(const QString& text, const QRegularExpression& name, ValueOf valueOf) {
    QString result;
    int copied = 0;
    for (auto match = name.match(text); match.hasMatch(); match = name.match(text, qMax(copied, match.capturedEnd()))) {
        const Kind kind = kindOf(match.captured(1));
        if (kind == Kind::Plain) continue;
        const Span value = valueOf(match);
        result += text.midRef(copied, value.begin - copied);
        result += maskedAs(kind, text.mid(value.begin, value.end - value.begin));
        copied = value.end;
    }
    return result + text.midRef(copied);
}

QString maskPairs(const QString& text) {
    static const QRegularExpression name(R"((?<![\w.-])([\w.-]+)(\\*["'])?\s*[:=][ \t]*)");
    return maskValues(text, name, [&](const QRegularExpressionMatch& match) {
        const int start = match.capturedStart();
        const bool startsLine = start == 0 || text.at(start - 1) == '\n';
        return valueAt(text, match.capturedEnd(), startsLine && match.capturedRef().contains(':'));
    });
}

QString maskElements(const QString& text) {
    static const QRegularExpression opening(R"(<(?:\w+:)?([\w.-]+)(?:\s[^<>]*)?(?<!/)>\s*(<!\[CDATA\[)?)");
    return maskValues(text, opening, [&](const QRegularExpressionMatch& match) {
        const int begin = match.capturedEnd();
        const int found = text.indexOf(match.captured(2).isEmpty() ? "<" : "]]>", begin);
        return Span{begin, found < 0 ? text.size() : found};
    });
}

QString maskAddressesAndLogins(QString text) {
    static const QRegularExpression query(R"((https?:(?:\\?/){2}(?:\\/|[^\s"'<>\\?])*)\?(?:\\/|[^\s"'<>\\])*)");
    static const QRegularExpression login(R"((://)[^/\s@"'<>]+@)");
    static const QRegularExpression scheme(R"(\b(Basic|Bearer)\s+[\w+/=.~-]{6,})");
    static const QRegularExpression mail(R"(([\w+-])[\w.+-]*@(?=[\w-]+\.\w))");
    text.replace(query, "\\1?" + Masked);
    text.replace(login, "\\1" + Masked + "@");
    text.replace(scheme, "\\1 " + Masked);
    return text.replace(mail, "\\1****@");
}

// The secrets that every log line masks. Many threads may be reading the list, so a new secret doesn't change it, but
// makes a new list.
class HeldSecrets {
public:
    using Texts = std::vector<std::string>;

    static HeldSecrets& instance() {  // never destroyed: threads may still log while the process ends
        static auto* secrets = new HeldSecrets;
        return *secrets;
    }

    void hold(SecretOf owner, const QString& secret) {
        constexpr int ShortestSecret = 6;  // shorter ones would match harmless words in many lines
        constexpr size_t MostOfLogins = 128;
        if (secret.size() < ShortestSecret) return;
        std::lock_guard lock(m_mutex);
        Texts& texts = owner == SecretOf::Login ? m_ofLogins : m_ofSettings;
        if (std::find(texts.begin(), texts.end(), secret.toStdString()) != texts.end()) return;
        const Texts forms = formsOf(secret);
        texts.insert(texts.end(), forms.begin(), forms.end());
        if (m_ofLogins.size() > MostOfLogins) m_ofLogins.erase(m_ofLogins.begin(), m_ofLogins.end() - MostOfLogins);
        auto all = std::make_shared<Texts>(m_ofSettings);
        all->insert(all->end(), m_ofLogins.begin(), m_ofLogins.end());
        // The longest first: if a secret begins with a shorter one, masking the shorter one first would show the rest.
        std::sort(all->begin(), all->end(), [](const auto& a, const auto& b) { return a.size() > b.size(); });
        m_current = all;
    }

    std::shared_ptr<const Texts> texts() const {
        std::lock_guard lock(m_mutex);
        return m_current;
    }

private:
    // Returns the ways in which a text can contain the secret: as it is, percent-encoded, and escaped for JSON.
    static Texts formsOf(const QString& secret) {
        const QByteArray json = QJsonDocument(QJsonArray{secret}).toJson(QJsonDocument::Compact);
        const QByteArray inJson = json.mid(2, json.size() - 4);
        Texts forms{secret.toStdString()};
        for (const QByteArray& form : {QUrl::toPercentEncoding(secret), inJson, QByteArray(inJson).replace('/', "\\/")})
            if (std::find(forms.begin(), forms.end(), form.toStdString()) == forms.end())
                forms.push_back(form.toStdString());
        return forms;
    }

    mutable std::mutex m_mutex;
    Texts m_ofLogins, m_ofSettings;                                      // the newest last
    std::shared_ptr<const Texts> m_current = std::make_shared<Texts>();  // all secrets, the longest first
};

QString withoutHeldSecrets(const QString& text) {
    std::string line = text.toStdString();
    maskHeldSecrets(line);
    return QString::fromStdString(line);
}

// Returns the beginning of a long text, cut at the end of a word unless the word is very long. Half a phone number, for
// example, wouldn't be recognised and masked.
QString beginningOf(const QString& text) {
    static const QString separators = " \t\r\n\"',;&<>{}[]%";
    const auto secrets = HeldSecrets::instance().texts();
    const int longest = secrets->empty() ? 0 : static_cast<int>(secrets->front().size());
    QString beginning = withoutHeldSecrets(text.left(MaxLoggedLength + longest));
    // left() may have cut a secret in half, which was then not masked. So the end of the text is dropped.
    beginning.truncate(qMin(MaxLoggedLength, beginning.size() - longest));
    int wordStart = beginning.size();
    while (wordStart > 0 && !separators.contains(beginning.at(wordStart - 1))) --wordStart;
    return beginning.size() - wordStart < LongestAccount ? beginning.left(wordStart) : beginning;
}

// Masks a text, then decodes its percent encoding and masks it again, up to three times. Masking comes first: after the
// decoding, a quote or "&" inside a value would look like the value's end.
QString redacted(QString text) {
    for (int round = 0;; ++round) {
        text = withoutHeldSecrets(text);
        text = replacePhoneNumber(maskPairs(maskElements(maskAddressesAndLogins(text))));
        if (round == MaxWrappings) return text;
        const QString unwrapped = QString::fromUtf8(QByteArray::fromPercentEncoding(text.toUtf8()));
        if (unwrapped == text) return text;
        text = unwrapped;
    }
}
}  // namespace

QString AccountDesensitization(const QString& account) {
    const int at = account.indexOf('@');
    if (at > 0) return account.left(1) + "****" + account.mid(at);
    const int size = account.size();
    if (size >= 11) return account.left(3) + "****" + account.right(4);
    if (size >= 6) return account.left(1) + "****" + account.right(1);
    return size == 0 ? QString() : "****";
}

QString replacePhoneNumber(const QString& text) {
    // A percent code such as "%20" may stand right before the number. Its digits don't belong to the number.
    static const QRegularExpression number(R"(((?:(?<!\d)|(?<=%[0-9A-Fa-f]{2}))(?:86)?1[3-9]\d)\d{4}(\d{4})(?!\d))");
    return QString(text).replace(number, "\\1****\\2");
}

QString headersForLog(const QMap<QString, QString>& headers) {
    QStringList lines;
    for (auto it = headers.begin(); it != headers.end(); ++it) {
        const Kind kind = kindOf(it.key());
        lines << it.key() + ": " + (kind == Kind::Plain ? bodyForLog(it.value()) : maskedAs(kind, it.value()));
    }
    return lines.join(", ");
}

QString bodyForLog(const QString& body) {
    if (body.size() <= MaxLoggedLength) return redacted(body);
    return redacted(beginningOf(body)) + QString("... (%1 characters)").arg(body.size());
}

QString urlForLog(const QString& url) {
    static const QRegularExpression behindPath("[?#].*$", QRegularExpression::DotMatchesEverythingOption);
    return bodyForLog(QString(url).remove(behindPath));
}

void holdSecret(SecretOf owner, const QString& secret) { HeldSecrets::instance().hold(owner, secret); }

void maskHeldSecrets(std::string& line) {
    static constexpr char mask[] = "***";
    const auto secrets = HeldSecrets::instance().texts();  // keeps the list alive if another thread replaces it
    for (const std::string& secret : *secrets)
        for (size_t at = line.find(secret); at != std::string::npos; at = line.find(secret, at + strlen(mask)))
            line.replace(at, secret.size(), mask);
}
