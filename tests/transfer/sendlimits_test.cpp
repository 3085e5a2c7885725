#include "cloud/src/transfer/sendlimits.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
struct Line {
    double bytesPerMs;
    qint64 delayMs;       // of a round trip without a queue
    qint64 bufferMs;      // so long may bytes wait before the line
    int foreigners = 0;   // uploads of other programs, which fill the buffer
    qint64 hiddenMs = 0;  // this part of the queue was there from the beginning
};

// Uploads over a line that exists only in numbers. Like most systems, they send more and more at a time until the line's
// buffer is full.
struct Uploads {
    void run(const Line& line, int count, int seconds) {
        for (const qint64 end = now + seconds * 1000; now < end; now += 250) {
            const double room = line.bytesPerMs * double(line.delayMs + line.bufferMs);
            const double share = room / (count + line.foreigners);
            window = window * 1.2 > share ? share / 2 : window * 1.2;
            bytes = limit > 0 ? std::min(window, 0.55 * double(limit)) : window;  // the rest is the system's overhead
            const double all =
                line.foreigners > 0 ? room : std::max(bytes * count, line.bytesPerMs * double(line.delayMs));
            roundTripMs = qint64(all / line.bytesPerMs);
            speed = bytes * count / double(roundTripMs);
            confirmed += qint64(speed * 250 / count);
            for (int i = 0; i < count; ++i)
                next = limits.next(&window + i, limit,
                                   {qint64(bytes), roundTripMs, line.delayMs + line.hiddenMs, confirmed}, now);
            limit = next;
        }
    }
    SendLimits limits;
    double window = 15'000, bytes = 0, speed = 0;
    qint64 now = 5'000'000, limit = 0, next = 0, confirmed = 0, roundTripMs = 0;
};

TEST(SendLimits, KeepTheQueueShortAndTheLineBusy) {
    const struct {
        Line line;
        int uploads;
    } cases[] = {{{125, 40, 3000}, 1}, {{125, 40, 3000}, 5}, {{1000, 20, 1000}, 4}, {{125, 600, 2000}, 1}};
    for (const auto& test : cases) {
        Uploads uploads;
        uploads.run(test.line, test.uploads, 60);
        EXPECT_LE(uploads.roundTripMs, test.line.delayMs + 300) << test.line.bytesPerMs;
        EXPECT_GT(uploads.speed, 0.95 * test.line.bytesPerMs);
    }
}

// While the line is interrupted, nothing is confirmed. The limits must not end then, as they do when other programs
// fill the line.
TEST(SendLimits, StayAfterAnOutage) {
    const Line line{125, 40, 3000};
    Uploads uploads;
    uploads.run(line, 1, 30);
    for (const qint64 end = uploads.now + 10'000; uploads.now < end; uploads.now += 250)
        uploads.limit = uploads.limits.next(&uploads.window, uploads.limit,
                                            {qint64(uploads.bytes), 500, line.delayMs, uploads.confirmed}, uploads.now);
    uploads.run(line, 1, 30);
    EXPECT_LE(uploads.roundTripMs, line.delayMs + 300);
}

TEST(SendLimits, EndWhereTheyOnlySlowUploadsDown) {
    for (const Line& line :
         {Line{12'500, 200, 1000}, Line{125, 40, 250}, Line{125, 40, 3000, 1}, Line{125, 40, 3000, 1, 2800}}) {
        Uploads uploads;
        uploads.run({125, 40, 3000}, 1, 30);
        uploads.run(line, 1, 60);
        EXPECT_TRUE(uploads.limit == 0 || uploads.bytes < double(uploads.limit)) << line.bytesPerMs;
    }
}
}  // namespace
