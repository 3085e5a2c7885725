#include "cloud/src/transfer/uploadplaces.h"

#include <gtest/gtest.h>

#include <QStringList>
#include <algorithm>
#include <memory>

namespace {

constexpr qint64 MB = 1'000'000, Never = 1'000'000'000;

// A line to the service. Speeds are in bytes per millisecond.
struct Line {
    double speed, ofEachConnection;
    double roundTripMs;    // new connections are slow at first, above all on long ways
    qint64 msBetweenCuts;  // then all connections end
    qint64 cutMs = 0;      // so long nothing arrives after a cut
};

struct Files {
    int count;
    qint64 size;
    int atATime;
};

struct Sending {
    QString name;
    qint64 next = 0;  // when it tries again, or when its connection is open
    bool isSending = false;
    double sent = 0, window = 0;

    double speedOn(const Line& line, qint64 now) const {
        return isSending && now >= next ? std::min(line.ofEachConnection, window / line.roundTripMs) : 0;
    }
};

// Returns after how many seconds all files have arrived. Without places, all of them send at the same time.
double secondsToSend(Files files, const Line& line, bool hasPlaces = true) {
    constexpr qint64 tick = 50, ticksPerReport = 5, pauseAfterCut = 2000, mostMs = 3'600'000;
    qint64 now = 0;
    UploadPlaces places([&] { return now; });
    std::vector<std::unique_ptr<Sending>> all;
    for (; now < mostMs && (files.count > 0 || !all.empty()); now += tick) {
        for (; files.count > 0 && int(all.size()) < files.atATime; --files.count)
            all.emplace_back(new Sending{QString::number(files.count)});
        double wanted = 1;
        for (const auto& each : all) {
            const bool isReady = !each->isSending && now >= each->next;
            if (isReady && (!hasPlaces || places.take(each.get(), each->name, files.size, [] {})))
                *each = {each->name, now + qint64(2 * line.roundTripMs), true, 0, 14'000};
            wanted += each->speedOn(line, now);
        }
        const bool isCut = now > 0 && now % line.msBetweenCuts == 0;
        const bool isDown = now >= line.msBetweenCuts && now % line.msBetweenCuts < line.cutMs;
        const double share = isDown ? 0 : std::min(1., line.speed / wanted);
        for (size_t i = all.size(); i-- > 0;) {
            Sending& each = *all[i];
            if (!each.isSending) continue;
            each.sent += share * double(tick) * each.speedOn(line, now);
            if (share == 1 && now >= each.next) each.window *= 1 + double(tick) / line.roundTripMs;
            const qint64 left = std::max<qint64>(files.size - qint64(each.sent), 0);
            const bool reports = left == 0 || (now / tick + qint64(i)) % ticksPerReport == 0;
            const bool goesOn = !reports || places.keep(&each, left);
            if (left > 0 && !isCut && goesOn) continue;
            places.leave(&each);
            each = {each.name, isCut ? now + pauseAfterCut : now};
            if (left == 0) all.erase(all.begin() + long(i));
        }
    }
    return double(now) / 1000;
}

TEST(UploadPlaces, LetALineThatIsOftenCutBringFiles) {
    const struct {
        const char* what;
        Files files;
        Line line;
        double seconds;  // that the line needs if no bytes get lost
    } cases[] = {
        {"a film in parts", {12, 5 * MB, 12}, {480, 480, 50, 60'000}, 125},
        {"a part takes most of the time between two cuts", {6, 5 * MB, 6}, {119, 119, 50, 90'000}, 252},
        {"pictures", {40, 3 * MB, 20}, {360, 360, 50, 60'000}, 333},
        {"pictures, far away", {40, 3 * MB, 20}, {360, 360, 300, 60'000}, 333},
        {"pictures, in a train with long tunnels", {40, 3 * MB, 20}, {500, 500, 50, 60'000, 30'000}, 480},
    };
    for (const auto& test : cases) EXPECT_LE(secondsToSend(test.files, test.line), 1.25 * test.seconds) << test.what;
}

TEST(UploadPlaces, MakeNoGoodLineSlower) {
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
        {"whole films, far away", {4, 1000 * MB, 4}, {60'000, 20'000, 200, Never}},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.files, test.line), 1.1 * secondsToSend(test.files, test.line, false)) << test.what;
}

TEST(UploadPlaces, GoToTheNextInLine) {
    qint64 now = 0, left = 900 * MB;
    UploadPlaces places([&] { return now; });
    QStringList begun;
    const int films[5] = {}, others[5] = {};
    const auto sendFilm = [&](qint64 ms) {  // 500 bytes per millisecond
        for (; ms > 0; ms -= 250) {
            now += 250;
            places.keep(&films[0], left -= 125'000);
        }
    };
    const auto take = [&](int number, qint64 size) {
        const QString name = QString::number(number);
        places.take(&others[number], name, size, [&begun, name] { begun.append(name); });
        return begun;
    };

    for (const int& film : films) places.take(&film, QString::number(quintptr(&film)), left, [] {});
    sendFilm(10'000);
    for (int i = 1; i < 5; ++i) places.leave(&films[i]);
    EXPECT_EQ(take(0, 5 * MB), QStringList{"0"}) << "it waits for the film, although it is much smaller";
    take(1, 5 * MB);
    sendFilm(4000);
    EXPECT_EQ(begun, QStringList{"0"});
    sendFilm(2000);
    EXPECT_EQ(begun, (QStringList{"0", "1"})) << "it waits for one that is stuck";
    take(2, 5 * MB);
    take(3, 3 * MB);
    EXPECT_EQ(take(4, MB / 2), (QStringList{"0", "1", "4"})) << "it waits for larger ones";
    places.leave(&others[4]);
    places.keep(&others[1], MB);
    EXPECT_EQ(begun, (QStringList{"0", "1", "4"})) << "a smaller one has passed the next one";
    places.leave(&others[1]);  // its address has expired
    EXPECT_EQ(take(1, 5 * MB), (QStringList{"0", "1", "4", "2"}));
    places.leave(&others[2]);
    EXPECT_EQ(begun, (QStringList{"0", "1", "4", "2", "1"})) << "it has lost its rank";
}

}  // namespace
