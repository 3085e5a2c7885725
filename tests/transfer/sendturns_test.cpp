#include "cloud/src/transfer/sendturns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <list>

namespace {

constexpr qint64 MB = 1'000'000, Never = 1'000'000'000;
constexpr double FirstWindow = 14'000;

// A line to the service. Speeds are in bytes per millisecond.
struct Line {
    double speed;
    double roundTripMs;            // while no bytes wait before the line
    qint64 msBetweenCuts = Never;  // then all connections end
    qint64 cutMs = 0;              // so long nothing arrives after a cut
    qint64 weakMs = 0;             // how long the line is slow at first, and after each cut
    qint64 mostMs = Never;         // the server ends requests that take longer
    qint64 bufferMs = 200;         // bytes that would queue longer get lost
};

struct Files {
    int count;
    qint64 size;
    int atATime;
    bool areParts = false;         // of one film
    double speed = double(Never);  // the most that the server takes from each connection
    bool areOurs = true;           // if not, another program sends them
    double awayMs = 0;             // how much longer a round trip to their server takes
    int present = 0;
    qint64 begin = 0;
    qint64 begunAt = 0;
};

struct Upload {
    Files* files;
    qint64 begunAt, openAt;  // openAt is when its connection is open
    bool isItsTurn = false;
    double written = 0, arrived = 0;  // bytes
    double window = FirstWindow;      // how many bytes may be on their way
    qint64 lostAt = 0;                // when bytes were last lost, or later when none were on their way; 0: never lost
    double shortestMs = double(Never), wanted = 0;
};

// Returns how many seconds it takes until all of `files` have arrived. `others` begin 20 seconds earlier, to keep the
// line busy. Without takeTurns, all uploads send at the same time.
double secondsToSend(Files files, const Line& line, bool takeTurns = true, Files others = {}) {
    constexpr qint64 tick = 10, pauseAfterCut = 2000, mostMs = 3'600'000;
    files.begin = others.count > 0 ? 20'000 : 0;
    const auto openingMs = qint64(2 * line.roundTripMs);
    double roundTripMs = line.roundTripMs;  // including the time for which bytes queue before the line
    SendTurns turns;
    std::list<Upload> uploads;
    qint64 now = 0, begun = 0;
    for (; now < mostMs && files.count + files.present > 0; now += tick) {
        for (Files* kind : {&others, &files})
            for (; now >= kind->begin && kind->count > 0 && kind->present < kind->atATime;
                 --kind->count, ++kind->present) {
                if (!kind->areParts || kind->begunAt == 0) kind->begunAt = ++begun;
                uploads.push_back({kind, kind->begunAt, now + openingMs});
            }
        const bool areCut = now > 0 && now % line.msBetweenCuts == 0;
        const bool isDown = now >= line.msBetweenCuts && now % line.msBetweenCuts < line.cutMs;
        double wanted = 1;
        for (Upload& each : uploads) {
            if (isDown && each.written == 0) each.openAt = now + openingMs;
            const qint64 age = now - each.openAt;
            const double more = each.isItsTurn ? 2 * each.window : age > 0 && age % 5000 == 0 ? 3072 : 0;
            each.written = std::min(double(each.files->size), std::max(each.written, each.arrived + more));
            const double tripMs = line.roundTripMs + each.files->awayMs;
            each.wanted = each.written > each.arrived ? std::min(each.files->speed, each.window / tripMs) : 0;
            wanted += each.wanted;
        }
        const double share =
            isDown ? 0 : std::min(1., (now % line.msBetweenCuts < line.weakMs ? 250 : line.speed) / wanted);
        roundTripMs = isDown ? line.roundTripMs : line.roundTripMs / share;
        for (auto next = uploads.begin(); next != uploads.end();) {
            const auto upload = next++;
            Upload& each = *upload;
            const double awayMs = each.files->awayMs, speed = share * each.wanted;
            const double ownTripMs = speed > 0 ? each.window / speed : roundTripMs + awayMs;
            const double flight = std::min(each.window, each.written - each.arrived);
            each.arrived = std::min(each.written, each.arrived + speed * tick);
            each.shortestMs = std::min(each.shortestMs, ownTripMs);
            // The window grows quickly until bytes get lost. After that it grows slowly at first.
            if (flight == 0) {
                each.window = std::min(each.window, FirstWindow);
                if (each.lostAt > 0) each.lostAt = now;
            } else if (ownTripMs > line.roundTripMs + awayMs + line.bufferMs) {
                each.window = std::max(0.7 * each.window, 3000.);
                each.lostAt = now;
            } else if (flight == each.window && speed > 0) {
                const double seconds = double(now - each.lostAt) / 1000;
                const double growth = std::max(1500 / ownTripMs, 1.8 * seconds * seconds);
                each.window += double(tick) * (each.lostAt > 0 ? growth : each.window / ownTripMs);
            }
            const qint64 left = each.files->size - qint64(each.arrived);
            const bool isCut = areCut || now - each.openAt >= line.mostMs;
            if (left <= 0) {
                turns.leave(&each);
                --each.files->present;
                uploads.erase(upload);
            } else if (isCut) {
                turns.interrupt(&each);
                each = {each.files, each.begunAt, now + pauseAfterCut + openingMs};
            } else if (now >= each.openAt && (now - each.openAt) % 250 == 0) {
                const qint64 fileSize = each.files->size * (each.files->areParts ? 100 : 1);
                each.isItsTurn = !takeTurns || !each.files->areOurs ||
                                 turns.maySend(&each, each.begunAt, fileSize, left, qint64(each.shortestMs), now);
            }
        }
    }
    return double(now - files.begin) / 1000;
}

TEST(SendTurns, LetALineThatIsOftenCutBringFiles) {
    const struct {
        const char* what;
        Files files;
        Line line;
        double seconds;  // that the line needs if no bytes get lost
    } cases[] = {
        {"a film in parts", {12, 5 * MB, 12, true}, {480, 50, 60'000}, 125},
        {"a film in parts, and the router lets few bytes wait",
         {12, 5 * MB, 12, true},
         {480, 50, 60'000, 0, 0, Never, 20},
         125},
        {"a film in parts, in a train", {6, 5 * MB, 6, true}, {1000, 5, 15'000, 0, 0, Never, 20}, 45},
        {"two whole files at a time, in a train", {4, 12 * MB, 2}, {1000, 20, 15'000}, 48},
        {"pictures", {40, 3 * MB, 20}, {360, 50, 60'000}, 333},
        {"pictures, in a train, on a line that is nearly fast", {60, 3 * MB, 20}, {1900, 20, 25'000}, 95},
        {"pictures, far away", {40, 3 * MB, 20}, {360, 150, 60'000}, 333},
        {"pictures, and each connection is slow", {80, 3 * MB, 20, false, 250}, {1000, 50, 90'000}, 240},
        {"pictures, and the server ends requests after a minute",
         {40, 5 * MB, 20},
         {500, 50, Never, 0, 0, 60'000},
         400},
        {"a film in parts, in a train, and the line is weak after each cut",
         {12, 5 * MB, 10, true},
         {600, 50, 45'000, 0, 27'000},
         154},
        {"pictures, in a train with long tunnels", {40, 3 * MB, 20}, {500, 50, 60'000, 30'000}, 480},
    };
    for (const auto& test : cases) EXPECT_LE(secondsToSend(test.files, test.line), 1.4 * test.seconds) << test.what;
}

TEST(SendTurns, MakeNoGoodLineMuchSlower) {
    const struct {
        const char* what;
        Files files;
        Line line;
        Files others = {};
        double most = 1.1;  // times as long as if all uploads send at the same time
    } cases[] = {
        {"fast", {200, 3 * MB, 20}, {120'000, 5}},
        {"far away", {200, 3 * MB, 20}, {120'000, 100}},
        {"not so fast", {200, 3 * MB, 20}, {6000, 100}},
        {"satellite", {100, 3 * MB, 20}, {1000, 600}},
        {"many small files", {1000, 300'000, 20}, {500, 50}},
        {"each connection is slow", {80, 3 * MB, 20, false, 100}, {12'000, 50}},
        {"each connection is slow, and cut each minute", {80, 3 * MB, 20, false, 100}, {12'000, 50, 60'000}},
        {"each connection is slow, and few bytes queue",
         {64, 3 * MB, 8, false, 100},
         {12'000, 50, Never, 0, 0, Never, 50}},
        {"each connection gets two fifths of the line", {20, 5 * MB, 5, true, 204}, {500, 50}},
        {"each connection gets a fifth of the line", {130, 3 * MB, 12, false, 380}, {1900, 50}},
        {"each connection gets a tenth of the line", {130, 3 * MB, 20, false, 190}, {1900, 50}, {}, 1.25},
        {"each connection is slow, the line is weak at first",
         {300, 3 * MB, 20, false, 100},
         {12'000, 50, Never, 0, 60'000},
         {},
         1.15},
        {"whole films, the line is weak at first", {4, 300 * MB, 4, false, 600}, {6000, 50, Never, 0, 20'000}},
        {"whole films, far away", {4, 1000 * MB, 4, false, 20'000}, {60'000, 200}},
        {"each connection is slow, beside a film",
         {48, 5 * MB, 4, false, 100},
         {1250, 50},
         {1, 300 * MB, 1, false, 100},
         1.15},
        {"far away, beside a near server that is slow",
         {40, 5 * MB, 4, false, 50, true, 290},
         {1250, 10},
         {1, 300 * MB, 1, false, 20}},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.files, test.line, true, test.others),
                  test.most * secondsToSend(test.files, test.line, false, test.others))
            << test.what;
}

// The times are those that the line needs if each of the two kinds gets half of it.
TEST(SendTurns, LetEverybodyGetOn) {
    const Files pictures{Never, 700'000, 19}, film{Never, 5 * MB, 16, true}, films{Never, 300 * MB, 3};
    const struct {
        const char* what;
        Files files, others;
        double seconds;
    } cases[] = {
        {"a film while pictures keep coming", {1, 60 * MB, 1}, pictures, 240},
        {"a film in parts while pictures keep coming", {12, 5 * MB, 12, true}, pictures, 240},
        {"a document during a film in parts", {1, 3 * MB, 1}, film, 12},
        {"a document during whole films", {1, 3 * MB, 1}, films, 12},
        {"a small document while pictures keep coming", {1, 300'000, 1}, {Never, 3 * MB, 19}, 2},
        {"pictures behind a film that is stuck", {40, 3 * MB, 19}, {1, 300 * MB, 1, false, 0}, 240},
        {"pictures beside those for a slow server", {40, 3 * MB, 10}, {Never, 4 * MB, 10, false, 20}, 240},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.files, {500, 50}, true, test.others), 2 * test.seconds) << test.what;
}

TEST(SendTurns, KeepTheirOrderWhenTheLineComesBack) {
    SendTurns turns;
    const char uploads[20] = {};
    const auto isNext = [&](int number, qint64 now) {
        return turns.maySend(&uploads[number], number, 2 * MB, 100 * MB - 10 * now, 50, now);
    };
    qint64 now = 0;
    for (; now < 20'000; now += 250)
        for (int number = 0; number < 20; ++number) isNext(number, now);
    for (const char& each : uploads) turns.interrupt(&each);
    now += 2000;
    for (int number = 19; number > 0; --number) EXPECT_FALSE(isNext(number, now++)) << number;
    EXPECT_TRUE(isNext(1, now + 20'000)) << "although the first one can't connect";
    EXPECT_TRUE(isNext(0, now));
}

TEST(SendTurns, LeaveSomebodyElseAShareOfTheLine) {
    const Files film{20, 5 * MB, 16, true}, neighbour{1, 1000 * Never, 1, false, double(Never), false};
    for (const qint64 bufferMs : {100, 200}) {
        const Line line{1250, 50, Never, 0, 0, Never, bufferMs};
        EXPECT_GE(secondsToSend(film, line, true, neighbour), 1.5 * secondsToSend(film, line)) << bufferMs;
    }
}

}  // namespace
