#pragma once
// Plays a program beside the host, such as the sync folder. It answers the host's messages and remembers them. The
// sync folder and the backup disk also publish their port, and signal that they are ready.
//
// It refuses messages that have the wrong form. So tests find the library's mistakes. With the classes in
// companion/remote.h a test can tell it to answer wrongly, late or not at all, to end, or to send a message to the
// host.
#include <QJsonArray>
#include <condition_variable>
#include <functional>
#include <memory>
#include <vector>

#include "companion/vocabulary.h"
#include "companion/wire.h"
#include "platform/namedevent.h"
#include "platform/sharedtext.h"

namespace companion {

// Tells the companion how to answer messages that begin with `word`. It answers all others as vocabulary.cpp says.
struct Manner {
    QByteArray word;  // such as "checkOnline"; empty: for all messages
    enum What { Says, IsSilent, Dies } what = Says;
    QByteArray answer = {};                 // the whole answer
    std::optional<quint32> announced = {};  // a wrong length to announce for the answer
    int lateMs = 0;
    int times = -1;  // for how many messages this is valid; -1: for all

    QJsonObject toJson() const;
    static Manner fromJson(const QJsonObject& object);
};

// When a companion program starts, it reads a JSON array of Manner objects from this environment variable.
constexpr const char* MannersVariable = "COMPANION_MANNERS";

class Companion {
public:
    // `close` is called after the host has asked the companion to end, and the companion has agreed.
    explicit Companion(const Link& link, const QJsonArray& manners = {}, std::function<void()> close = {});
    ~Companion();
    quint16 port() const { return m_listener->port(); }
    size_t messagesMet() const;  // number of all messages that the host has sent; Remote::forget() doesn't change it

private:
    struct Told {
        QByteArray word, body;
    };
    void serve(const wire::Socket& socket);
    void serveHost(const wire::Socket& socket, const Told& told, const QByteArray& message);
    QByteArray serveTest(const QByteArray& word, const QJsonObject& wish);
    std::optional<Manner> mannerFor(const QByteArray& word);
    QByteArray answerTo(const Told& told, const QByteArray& message);
    QJsonObject waitForWord(const QByteArray& word, int count);
    quint16 hostPort() const;

    const Link& m_link;
    const std::function<void()> m_close;
    std::unique_ptr<SharedText> m_ownPort, m_hostPortText;
    std::unique_ptr<NamedEvent> m_ready;

    mutable std::mutex m_mutex;  // guards all below, except m_listener
    std::condition_variable m_hasNews;
    std::vector<Told> m_told;
    size_t m_met = 0;
    std::vector<Manner> m_manners;  // if several fit a message, the last one is used
    QByteArray m_account;
    quint16 m_toldHostPort = 0;
    bool m_isEnding = false;

    // Must be the last member, so that it is destroyed first: its threads use the other members.
    std::unique_ptr<wire::Listener> m_listener;
};

}  // namespace companion
