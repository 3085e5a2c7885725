/*
 * Checks events that processes and threads share by name. Each test opens objects under a fresh
 * name, sets one and waits on another, or on the same, and looks at the result of the wait. One
 * test uses a second process; the others use threads or several objects in one.
 */
#include "platform/namedevent.h"

#include <QUuid>
#include <thread>

#include "peer.h"

namespace {
// Ends a wait for a signal that was lost. A passing test doesn't reach it.
constexpr int limitMs = 20000;
QString freshName() { return "Global\\test " + QUuid::createUuid().toString(); }
using Wait = NamedEvent::Wait;
}  // namespace

PEER(AnswersWithAnEvent) {
    NamedEvent question(peerArgument() + "question"), answer(peerArgument() + "answer");
    ASSERT_EQ(question.wait(limitMs), Wait::Signalled);
    ASSERT_TRUE(answer.set());
    EXPECT_EQ(question.wait(limitMs), Wait::Signalled);  // keeps `answer` open until the test has received it
}

TEST(NamedEvent, WakesAnotherProcess) {
    const QString name = freshName();
    // Opened before the peer starts, so a signal that is set early lasts until the peer opens the
    // event.
    NamedEvent question(name + "question"), answer(name + "answer");
    Peer peer("AnswersWithAnEvent", name);
    question.set();
    EXPECT_EQ(answer.wait(limitMs), Wait::Signalled);
    question.set();
    EXPECT_TRUE(peer.succeeds());
}

TEST(NamedEvent, OneSignalIsForOneWaitAndLastsUntilThen) {
    const QString name = freshName();
    NamedEvent setter(name), waiter(name), other(freshName());
    setter.set();
    // Signals aren't counted: two calls of set() satisfy one wait.
    setter.set();
    EXPECT_EQ(other.wait(0), Wait::TimedOut);
    EXPECT_EQ(waiter.wait(0), Wait::Signalled);
    EXPECT_EQ(waiter.wait(20), Wait::TimedOut);
}

TEST(NamedEvent, ASignalEndsWithTheLastOneWhoHasTheEventOpen) {
    const QString name = freshName();
    {
        NamedEvent first(name);
        first.set();
        NamedEvent second(name);  // opening the event again doesn't end its signal
        EXPECT_EQ(second.wait(0), Wait::Signalled);
        // This signal is left unused, and must be gone once both objects are closed.
        first.set();
    }
    EXPECT_EQ(NamedEvent(name).wait(0), Wait::TimedOut);
}

TEST(NamedEvent, InterruptEndsAllWaitsOfOneObjectOnly) {
    const QString name = freshName();
    NamedEvent stopped(name), going(name);
    std::thread first([&] { EXPECT_EQ(stopped.wait(), Wait::Interrupted); });
    std::thread second([&] { EXPECT_EQ(stopped.wait(), Wait::Interrupted); });
    std::thread third([&] { EXPECT_EQ(going.wait(limitMs), Wait::Signalled); });
    // The threads may not be waiting yet. The interruption lasts, so a wait that begins later ends
    // as well.
    stopped.interrupt();
    first.join();
    second.join();
    EXPECT_EQ(stopped.wait(), Wait::Interrupted);
    // Set only after the joins, so that no wait on `stopped` can take the signal.
    going.set();
    third.join();
}

TEST(NamedEvent, OpenersAndLeaversAtTheSameTimeMeetInOneEvent) {
    const QString name = freshName();
    const auto comeAndGo = [&] {
        for (int i = 0; i < 2000; ++i) {
            NamedEvent mine(name), same(name);
            mine.set();
            // The other thread may have taken the signal, so a timeout is fine here.
            EXPECT_NE(same.wait(0), Wait::Broken);
        }
    };
    std::thread first(comeAndGo), second(comeAndGo);
    first.join();
    second.join();
    NamedEvent mine(name), same(name);
    mine.set();
    EXPECT_EQ(same.wait(0), Wait::Signalled);
}

TEST(NamedEvent, NoSignalIsLostBetweenTwoThreads) {
    const QString name = freshName();
    NamedEvent ping(name + "ping"), pong(name + "pong");
    constexpr int rounds = 20000;
    std::thread other([&] {
        for (int i = 0; i < rounds && ping.wait(limitMs) == Wait::Signalled; ++i) pong.set();
    });
    int answered = 0;
    for (; answered < rounds; ++answered) {
        ping.set();
        // After a lost signal both sides time out, so the join below still returns.
        if (pong.wait(limitMs) != Wait::Signalled) break;
    }
    other.join();
    EXPECT_EQ(answered, rounds);
}
