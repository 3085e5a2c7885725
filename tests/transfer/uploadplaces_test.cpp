/*
 * Simulates uploads in made-up time and checks how soon files arrive when UploadPlaces decides who
 * may send. No network is used: secondsToSend moves a clock in steps of 50 ms and shares the
 * line's speed among the connections. An upload calls take until it gets a place, keep while it
 * sends, and leave when it ends, is cut or loses its place. UploadPlaces reads the same clock, so
 * the time has to be moved before it is asked. The last test makes these calls by hand to see who
 * comes next.
 */
#include "cloud/src/transfer/uploadplaces.h"

#include <gtest/gtest.h>

#include <QString>
#include <algorithm>
#include <memory>
#include <string>

namespace {

constexpr qint64 MB = 1'000'000, Never = 1'000'000'000;

// A line to the service. Speeds are in bytes per millisecond.
struct Line {
    double speed, ofEachConnection;
    double roundTripMs;    // new connections are slow at first, above all on long ways
    qint64 msBetweenCuts;  // then all connections end
    qint64 cutMs = 0;      // so long nothing arrives after a cut
    qint64 weakMs = 0;     // so long it is slow at first
    double neighbour = 0;  // what somebody else's upload would use
};

struct Files {
    int count;
    qint64 size;
    int atATime;
    qint64 begin = 0;       // when the first one comes
    bool areParts = false;  // of one film
    int present = 0;
};

struct Sending {
    Files* files;
    int number;
    qint64 next = 0;  // when it tries again, or when its connection is open
    bool isSending = false, isWaiting = false;
    double sent = 0, window = 0;

    // A connection begins with a window of 14,000 bytes. That is 280 bytes per millisecond at a
    // round trip of 50 ms, but only about 47 at 300 ms.
    double speedOn(const Line& line, qint64 now) const {
        return isSending && now >= next ? std::min(line.ofEachConnection, window / line.roundTripMs) : 0;
    }
};

// Returns after how many seconds all files have arrived. The others keep the line busy meanwhile. Without places, all of
// them send at the same time.
double secondsToSend(Files files, const Line& line, bool hasPlaces = true, Files others = {}) {
    constexpr qint64 tick = 50, ticksPerReport = 5, pauseAfterCut = 2000, mostMs = 3'600'000;
    qint64 now = 0;
    UploadPlaces places([&] { return now; });
    // The places know an upload by its address. The vector may move its pointers when it grows,
    // but the uploads stay where they are.
    std::vector<std::unique_ptr<Sending>> all;
    for (; now < mostMs && files.count + files.present > 0; now += tick) {
        for (Files* kind : {&files, &others})
            for (; now >= kind->begin && kind->count > 0 && kind->present < kind->atATime; ++kind->present)
                all.emplace_back(new Sending{kind, kind->count--});
        // An upload reports every 250 ms, at a tick that depends on its index: with i = 3 at 100
        // ms (tick 2), then at 350 ms.
        const auto reports = [&](size_t i) { return (now / tick + qint64(i)) % ticksPerReport == 0; };
        double wanted = 1 + line.neighbour;
        for (size_t i = 0; i < all.size(); ++i) {
            Sending& each = *all[i];
            const Files& kind = *each.files;
            // Parts of one film share a name, so that the places can take them for one file.
            const QString file = QString::number(kind.size + (kind.areParts ? 0 : each.number));
            // All that wait ask at the same time. Here, a connection that begins later than others stays slower.
            if (!each.isSending && now >= each.next && (!each.isWaiting || reports(0))) {
                each.isWaiting = hasPlaces && !places.take(&each, file, each.number, kind.size);
                if (!each.isWaiting)
                    each = {each.files, each.number, now + qint64(2 * line.roundTripMs), true, false, 0, 14'000};
            }
            wanted += each.speedOn(line, now);
        }
        const bool isCut = now > 0 && now % line.msBetweenCuts == 0;
        const bool isDown = now >= line.msBetweenCuts && now % line.msBetweenCuts < line.cutMs;
        // Everybody gets the same fraction of what he wants. Twenty connections at 360 on a line
        // of 360 want 7201 with the 1 that prevents a division by zero, so each gets about 18
        // bytes per millisecond.
        const double share = isDown ? 0 : std::min(1., (now < line.weakMs ? 250 : line.speed) / wanted);
        // Goes backwards, since erase moves the elements behind i, which have then been handled.
        for (size_t i = all.size(); i-- > 0;) {
            Sending& each = *all[i];
            if (!each.isSending) continue;
            each.sent += share * double(tick) * each.speedOn(line, now);
            if (share == 1 && now >= each.next) each.window *= 1 + double(tick) / line.roundTripMs;
            const qint64 left = std::max<qint64>(each.files->size - qint64(each.sent), 0);
            // Between reports, an upload goes on unasked. With no bytes left, keep is called in
            // any case, so the places hear of the end before leave.
            const bool goesOn = (left > 0 && !reports(i)) || places.keep(&each, left);
            if (left > 0 && !isCut && goesOn) continue;
            places.leave(&each);
            // The new value has sent = 0, so the bytes of an unfinished file are lost. At 18 bytes
            // per millisecond, a picture of 3 MB has only 1.08 MB after a minute, and cuts each
            // minute would keep it from ever arriving.
            each = {each.files, each.number, isCut ? now + pauseAfterCut : now};
            if (left > 0) continue;
            --each.files->present;
            all.erase(all.begin() + long(i));
        }
    }
    return double(now - files.begin) / 1000;
}

TEST(UploadPlaces, LetALineThatIsOftenCutBringFiles) {
    const struct {
        const char* what;
        Files files;
        Line line;
        // Twelve parts of 5 MB at 480 bytes per millisecond take 125 s. In the train, the line is
        // down for 30 s after each cut, so 120 MB at 500 take about 480 s instead of 240.
        double seconds;  // that the line needs if no bytes get lost
    } cases[] = {
        {"a film in parts", {12, 5 * MB, 12}, {480, 480, 50, 60'000}, 125},
        {"pictures", {40, 3 * MB, 20}, {360, 360, 50, 60'000}, 333},
        {"pictures, far away", {40, 3 * MB, 20}, {360, 360, 300, 60'000}, 333},
        {"pictures, in a train with long tunnels", {40, 3 * MB, 20}, {500, 500, 50, 60'000, 30'000}, 480},
    };
    for (const auto& test : cases) EXPECT_LE(secondsToSend(test.files, test.line), 1.25 * test.seconds) << test.what;
}

TEST(UploadPlaces, MakeNoGoodLineMuchSlower) {
    const struct {
        const char* what;
        Files files;
        Line line;
    } cases[] = {
        {"fast", {200, 3 * MB, 20}, {120'000, 120'000, 5, Never}},
        {"far away", {200, 3 * MB, 20}, {120'000, 120'000, 100, Never}},
        {"farther", {200, 5 * MB, 16}, {120'000, 120'000, 300, Never}},
        {"not so fast", {200, 3 * MB, 20}, {6000, 6000, 100, Never}},
        {"only several connections are fast", {80, 3 * MB, 20}, {12'000, 300, 50, Never}},
        {"each connection is slow", {80, 3 * MB, 20}, {12'000, 100, 50, Never}},
        {"each connection is very slow", {100, 3 * MB, 20}, {12'000, 80, 100, Never}},
        {"each connection is slow, and cut each minute", {80, 3 * MB, 20}, {12'000, 100, 50, 60'000}},
        {"weak at first", {30, 5 * MB, 16}, {6000, 600, 50, Never, 0, 20'000}},
        {"each connection is slow, weak for a minute", {300, 3 * MB, 20}, {12'000, 100, 50, Never, 0, 60'000}},
        {"whole films, far away", {4, 1000 * MB, 4}, {60'000, 20'000, 200, Never}},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.files, test.line), 1.3 * secondsToSend(test.files, test.line, false)) << test.what;
}

// The times are those that the line needs if each of the two kinds gets half of it.
TEST(UploadPlaces, LetEverybodyGetOn) {
    const Line line{500, 500, 50, Never};
    const Files pictures{Never, 700'000, 19}, film{Never, 5 * MB, 16, 0, true}, films{Never, 300 * MB, 3};
    const struct {
        const char* what;
        Files files, others;
        double seconds;
    } cases[] = {
        {"a film while pictures keep coming", {1, 60 * MB, 1, 5000}, pictures, 240},
        {"a film in parts while pictures keep coming", {12, 5 * MB, 12, 5000, true}, pictures, 240},
        {"a document during a film in parts", {1, 3 * MB, 1, 60'000}, film, 12},
        {"a document during whole films", {1, 3 * MB, 1, 60'000}, films, 12},
        {"a small document while pictures keep coming", {1, 300'000, 1, 60'000}, {Never, 3 * MB, 19}, 2},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.files, line, true, test.others), 2 * test.seconds) << test.what;
}

TEST(UploadPlaces, LeaveSomebodyElseAShareOfTheLine) {
    const Files film{20, 5 * MB, 16, 0, true};
    // The neighbour wants the whole line. Sixteen connections at full speed would want 20,000 of
    // 21,251 and get 1176 of the 1250, so the film would take only 1.06 times as long. A single
    // one would get half, which doubles the time.
    EXPECT_GE(secondsToSend(film, {1250, 1250, 50, Never, 0, 0, 1250}),
              1.75 * secondsToSend(film, {1250, 1250, 50, Never}));
}

TEST(UploadPlaces, GoToTheNextInLine) {
    qint64 now = 0, left[5] = {};
    UploadPlaces places([&] { return now; });
    const int ids[5] = {};
    // Reports for each upload that has bytes left and lists those that may go on. So "02" means
    // that 0 and 2 have places, while one that waits is left out.
    const auto sending = [&] {
        std::string all;
        for (int i = 0; i < 5; ++i)
            if (left[i] > 0 && places.keep(&ids[i], left[i])) all += std::to_string(i);
        return all;
    };
    const auto take = [&](int i, qint64 size) {
        left[i] = size;
        places.take(&ids[i], QString::number(i), size, size);
        return sending();
    };
    const auto leaveForNow = [&](int i) {
        left[i] = 0;
        places.leave(&ids[i], true);
        return sending();
    };
    const auto sendFilm = [&](qint64 ms) {  // 500 bytes per millisecond
        // Only upload 0 reports while the time passes. The others stand still, which is why one of
        // them counts as stuck in the end.
        for (; ms > 0; ms -= 250) {
            now += 250;
            places.keep(&ids[0], left[0] -= 125'000);
        }
    };

    take(0, 900 * MB);
    sendFilm(5000);
    EXPECT_EQ(take(1, 900 * MB), "0");
    EXPECT_EQ(take(2, 5 * MB), "02") << "it waits for the film, although it is much smaller";
    EXPECT_EQ(take(3, 5 * MB), "02");
    // With true, 2 leaves only for now: 3 doesn't get the place yet, and 2 has it back as soon as
    // it asks.
    EXPECT_EQ(leaveForNow(2), "0") << "another one has got its place";
    EXPECT_EQ(take(2, 5 * MB), "02");
    leaveForNow(2);
    sendFilm(6000);
    EXPECT_EQ(sending(), "03") << "it waits for one that doesn't come back";
    sendFilm(6000);
    EXPECT_EQ(take(4, 5 * MB), "04") << "it waits for one that is stuck, or that one keeps its place";
}

}  // namespace
