#include "cloud/src/transfer/uploadplaces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

// A line to the service. Speeds are in bytes per millisecond.
struct Line {
    double speed, ofEachConnection;
    qint64 msBetweenCuts;  // then all connections end
};

struct Sending {
    qint64 size;
    double sent = 0;
    bool isSending = false;
    qint64 nextTry = 0;
};

// Returns after how many seconds all uploads have arrived.
int secondsToSend(int count, qint64 size, int atATime, const Line& line) {
    constexpr qint64 tick = 50, pauseAfterCut = 2000;
    qint64 now = 0;
    UploadPlaces places([&] { return now; });
    std::vector<std::unique_ptr<Sending>> all;
    while (count > 0 || !all.empty()) {
        for (; count > 0 && int(all.size()) < atATime; --count) all.emplace_back(new Sending{size});
        for (const auto& each : all)
            if (!each->isSending && now >= each->nextTry) each->isSending = places.take(each.get(), size, [] {});
        const auto sending = std::count_if(all.begin(), all.end(), [](const auto& each) { return each->isSending; });
        const double step = double(tick) * std::min(line.ofEachConnection, line.speed / double(sending));
        now += tick;
        if (now > 3'600'000) break;  // never
        const bool isCut = now % line.msBetweenCuts == 0;
        for (size_t i = all.size(); i-- > 0;) {
            Sending& each = *all[i];
            if (!each.isSending) continue;
            each.sent += step;
            const bool isDone = each.sent >= double(size);
            const bool goesOn = places.keep(&each, isDone ? 0 : size - qint64(each.sent));
            if (!isDone && !isCut && goesOn) continue;
            places.leave(&each, isCut && !isDone);
            each = {size, 0, false, isCut ? now + pauseAfterCut : now};
            if (isDone) all.erase(all.begin() + long(i));
        }
    }
    return int(now / 1000);
}

TEST(UploadPlaces, allowAsManyUploadsAsMakeTheLineFaster) {
    constexpr qint64 never = 1'000'000'000, MB = 1'000'000;
    const struct {
        const char* what;
        int count;
        qint64 size;
        int atATime;
        Line line;
        int seconds;  // the longest time that is good enough
    } cases[] = {
        {"a film in parts, and cuts", 12, 5 * MB, 12, {480, 480, 60'000}, 150},
        {"a part takes most of the time between two cuts", 6, 5 * MB, 6, {119, 119, 90'000}, 500},
        {"pictures, and cuts", 40, 3 * MB, 20, {360, 360, 60'000}, 400},
        {"only several connections together are fast", 40, 3 * MB, 20, {12'000, 300, never}, 23},
        {"everything is fast", 200, 3 * MB, 20, {120'000, 120'000, never}, 6},
    };
    for (const auto& test : cases)
        EXPECT_LE(secondsToSend(test.count, test.size, test.atATime, test.line), test.seconds) << test.what;
}

TEST(UploadPlaces, letSmallFilesPassLargeOnes) {
    UploadPlaces places([] { return 0; });
    const int film = 0, otherFilm = 0, picture = 0, otherPicture = 0;
    int turns = 0;
    EXPECT_TRUE(places.take(&film, 900'000'000, [] {}));
    EXPECT_FALSE(places.take(&otherFilm, 900'000'000, [] {}));
    EXPECT_TRUE(places.take(&picture, 3'000'000, [] {}));
    EXPECT_FALSE(places.take(&otherPicture, 3'000'000, [&] { ++turns; }));
    places.leave(&picture);
    EXPECT_EQ(turns, 1);
}

}  // namespace
