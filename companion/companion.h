#pragma once
// A program beside the host, such as the sync folder, as the library's links meet it: it publishes its port,
// signals that it is ready, answers what it is asked, pushes, and remembers what it was told.
//
// It is written from what crosses the wire and uses nothing of the library but platform/, so that it catches
// the library's mistakes: a message that isn't as agreed is refused. What else it does, a test tells it over
// the same port (companion/remote.h): it can hang, end, lie and come late.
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

// How a word is met when not by the table.
struct Manner {
    QByteArray word;  // empty: every one
    enum What { Says, IsSilent, Dies } what = Says;
    QByteArray answer = {};                 // as it stands, whatever was asked
    std::optional<quint32> announced = {};  // as the length of the answer
    int lateMs = 0;
    int times = -1;  // after which the table holds again; -1: always

    QJsonObject toJson() const;
    static Manner fromJson(const QJsonObject& object);
};

// A program takes the manners that it has from its first breath out of this variable, as a JSON array.
constexpr const char* MannersVariable = "COMPANION_MANNERS";

class Companion {
public:
    // What closes it when the host asks for that.
    explicit Companion(const Link& link, const QJsonArray& manners = {}, std::function<void()> close = {});
    ~Companion();
    quint16 port() const { return listener->port(); }
    size_t messagesMet() const;  // also those that it has forgotten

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

    const Link& link;
    const std::function<void()> close;
    std::unique_ptr<SharedText> ownPort, hostPortText;
    std::unique_ptr<NamedEvent> ready;

    mutable std::mutex mutex;  // guards what follows
    std::condition_variable hasNews;
    std::vector<Told> told;
    size_t met = 0;
    std::vector<Manner> manners;  // the latest counts
    QByteArray account;
    quint16 toldHostPort = 0;
    bool isEnding = false;

    std::unique_ptr<wire::Listener> listener;  // the last one to come and the first one to go
};

}  // namespace companion
