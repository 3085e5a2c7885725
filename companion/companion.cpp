/*
 * Answers two kinds of messages on one port: those of the host, and those of a test, whose word
 * begins with "test.". Host messages are remembered first and then answered, by a fitting Manner
 * or else by the rules of the link's vocabulary. Test messages add manners, clear or return what
 * was remembered, or push a message to the host. Both kinds share the state behind m_mutex, and
 * m_hasNews wakes a test that waits for a host message.
 */
#include "companion/companion.h"

#include <poll.h>
#include <unistd.h>

#include <QJsonDocument>

namespace companion {
namespace {
constexpr int PatienceWithHostMs = 60000;
const QByteArray LineEnd = "\r\n";

QByteArray asAnswer(const QJsonObject& object) { return QJsonDocument(object).toJson(QJsonDocument::Compact); }

QByteArray refusal(const QByteArray& reason) {
    return asAnswer({{"code", "S_FAIL"}, {"errorCode", "400"}, {"summary", QString::fromUtf8(reason)}});
}

// Waits for this time, or without a limit if it is -1. Returns earlier if the other side closes the connection.
void stayWith(const wire::Socket& socket, int ms) {
    pollfd hangUp{socket.get(), POLLRDHUP, 0};
    poll(&hangUp, 1, ms);
}
}  // namespace

QJsonObject Manner::toJson() const {
    QJsonObject object{{"word", QString(word)},
                       {"what", what},
                       {"answer", QString::fromUtf8(answer)},
                       {"lateMs", lateMs},
                       {"times", times}};
    // A JSON number is a double, which holds each 32-bit value exactly. If the key is left out,
    // fromJson() leaves `announced` unset.
    if (announced) object["announced"] = double(*announced);
    return object;
}

Manner Manner::fromJson(const QJsonObject& object) {
    Manner manner;
    manner.word = object["word"].toString().toUtf8();
    manner.what = What(object["what"].toInt());
    manner.answer = object["answer"].toString().toUtf8();
    if (object.contains("announced")) manner.announced = quint32(object["announced"].toDouble());
    manner.lateMs = object["lateMs"].toInt();
    // A missing key gives 0 here, not the default of -1, and mannerFor() skips a manner with 0.
    manner.times = object["times"].toInt();
    return manner;
}

Companion::Companion(const Link& link, const QJsonArray& first, std::function<void()> close)
    : m_link(link), m_close(std::move(close)) {
    for (const QJsonValue& manner : first) m_manners.push_back(Manner::fromJson(manner.toObject()));
    if (link.hostPort) m_hostPortText = std::make_unique<SharedText>(link.hostPort);
    if (link.readyEvent) m_ready = std::make_unique<NamedEvent>(link.readyEvent);
    // The listener starts after the manners are loaded, as its first message may already need
    // them. port() needs the listener, and the event is set last, so that whoever waits for it
    // finds the port published.
    m_listener = std::make_unique<wire::Listener>([this](const wire::Socket& socket) { serve(socket); });
    if (link.ownPort) {
        m_ownPort = std::make_unique<SharedText>(link.ownPort);
        m_ownPort->write(QString::number(port()));
    }
    if (m_ready) m_ready->set();
}

Companion::~Companion() {
    {
        // Set under the mutex, so that waitForWord() can't miss it between its check and its
        // sleep.
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_hasNews.notify_all();
}

size_t Companion::messagesMet() const {
    const std::lock_guard lock(m_mutex);
    return m_met;
}

void Companion::serve(const wire::Socket& socket) {
    const std::optional<QByteArray> message = wire::receive(socket);
    if (!message) return;
    const int end = message->indexOf(LineEnd);
    // For "test.wait\r\n{}" `end` is 9 and the body starts at 11. Below, mid(5) leaves "wait".
    const Told heard{message->left(end), end < 0 ? QByteArray() : message->mid(end + LineEnd.size())};
    if (heard.word.startsWith("test."))
        wire::send(socket, serveTest(heard.word.mid(5), QJsonDocument::fromJson(heard.body).object()));
    else
        serveHost(socket, heard, *message);
}

void Companion::serveHost(const wire::Socket& socket, const Told& heard, const QByteArray& message) {
    {
        const std::lock_guard lock(m_mutex);
        m_told.push_back(heard);
        ++m_met;
    }
    m_hasNews.notify_all();
    // The argument of value_or() is computed in any case. So answerTo() runs even if a manner
    // replaces its answer, and a login or logout still changes m_account.
    const Manner manner = mannerFor(heard.word).value_or(Manner{{}, Manner::Says, answerTo(heard, message)});
    stayWith(socket, manner.what == Manner::IsSilent ? -1 : manner.lateMs);
    if (manner.what == Manner::Dies) _exit(1);
    if (manner.what == Manner::Says) wire::send(socket, manner.answer, manner.announced);
    if (m_close && heard.word.startsWith("close") && manner.answer.contains("S_OK")) m_close();
}

std::optional<Manner> Companion::mannerFor(const QByteArray& word) {
    const std::lock_guard lock(m_mutex);
    // The newest manner that fits wins, and when its count is used up, older ones apply again.
    // Example: the older has times -1, the newer has 1. The first message gets the newer one, the
    // next message the older one.
    for (auto manner = m_manners.rbegin(); manner != m_manners.rend(); ++manner) {
        if (manner->times == 0 || (!manner->word.isEmpty() && manner->word != word)) continue;
        if (manner->times > 0) --manner->times;
        return *manner;
    }
    return {};
}

QByteArray Companion::answerTo(const Told& heard, const QByteArray& message) {
    const QByteArray reason = complaint(m_link, heard.word, heard.body);
    // Returns before m_account is touched, so a refused login or logout leaves the account as it
    // was.
    if (!reason.isEmpty()) return refusal(heard.word + ": " + reason);
    const Word word = m_link.words[heard.word];
    if (!word.answer) return message;
    const std::lock_guard lock(m_mutex);
    const QJsonObject body = QJsonDocument::fromJson(heard.body).object();
    if (body.contains("Token")) m_account = body["UserName"].toString().toUtf8();
    if (heard.word == "logoutAccount") m_account.clear();
    return R"({"code": "S_OK", "var": )" + QByteArray(word.answer).replace("$account", m_account) + "}";
}

quint16 Companion::hostPort() const {
    {
        const std::lock_guard lock(m_mutex);
        if (m_toldHostPort) return m_toldHostPort;
    }
    QString published;
    if (m_hostPortText) m_hostPortText->read(published);
    return published.toUShort();
}

// Does what a test asks for (see remote.h). `word` comes without its prefix "test.".
QByteArray Companion::serveTest(const QByteArray& word, const QJsonObject& wish) {
    const QByteArray named = wish["word"].toString().toUtf8();
    // "push" and "wait" are handled before the lock below. Both can block for long, and
    // serveHost() needs the mutex to record what the host sends meanwhile.
    if (word == "push") {
        const QByteArray message = named + LineEnd + wish["body"].toString().toUtf8();
        const int patience = wish["patienceMs"].toInt(PatienceWithHostMs);
        const std::optional<QByteArray> answer = wire::ask(hostPort(), message, patience);
        return asAnswer(answer ? QJsonObject{{"answer", QString::fromUtf8(*answer)}} : QJsonObject{});
    }
    if (word == "wait") return asAnswer(waitForWord(named, wish["count"].toInt()));
    const std::lock_guard lock(m_mutex);
    if (word == "manner") m_manners.push_back(Manner::fromJson(wish));
    if (word == "forget") {
        m_told.clear();
        m_manners.clear();
    }
    if (word == "host") m_toldHostPort = quint16(wish["port"].toInt());
    return asAnswer({{"process", double(getpid())}});
}

QJsonObject Companion::waitForWord(const QByteArray& word, int count) {
    QJsonArray bodies;
    std::unique_lock lock(m_mutex);
    m_hasNews.wait(lock, [&] {
        // Rebuilt at each check, otherwise earlier bodies would be listed twice. The result can
        // hold more than `count` bodies, and with a count of 0 it comes at once.
        bodies = {};
        for (const Told& each : m_told)
            if (each.word == word) bodies.append(QString::fromUtf8(each.body));
        return m_isEnding || bodies.size() >= count;
    });
    return {{"bodies", bodies}};
}

}  // namespace companion
