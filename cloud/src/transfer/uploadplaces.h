#pragma once
// Decides how many uploads send at the same time: files and parts of all spaces together, except small files. On a slow
// line, many at once would all need minutes, and an interruption would cost them all. Other programs that use the line
// would hardly get on, either.
//
// So an upload begins when the line needs only seconds for those before it. It also begins if the line has been faster
// while more were sending, as some services limit the speed of each connection. And of each size, one may always send:
// so a document doesn't wait for films, nor a film for pictures.
//
// At first, all may send for some seconds. This trial shows how fast the line is. If uploads are still waiting after two
// minutes without an interruption, there is another trial, as the line may have become faster.
//
// Any thread may call the functions.
#include <QString>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "base/steadyms.h"

class UploadPlaces {
public:
    using Clock = std::function<qint64()>;  // returns milliseconds

    static UploadPlaces& ofProcess();
    explicit UploadPlaces(Clock clock = steadyMs) : clock(std::move(clock)) {}

    // Returns whether the upload may begin. If not, it waits until keep() returns true. `end` is the position in the
    // file where its bytes end. All attempts to send them have the same one.
    bool take(const void* upload, const QString& file, qint64 end, qint64 bytes);
    // Tells how many bytes are still to be sent. Call it several times a second, also while the upload waits. Returns
    // whether the upload may send. If it no longer may, it should stop, and wait for another place.
    bool keep(const void* upload, qint64 left);
    // Does nothing if the upload has no place. isBackSoon: the place is kept for its next attempt, but only for seconds.
    void leave(const void* upload, bool isBackSoon = false);

private:
    struct Upload {
        const void* id;  // null while the place is kept for the next attempt
        QString file;
        qint64 end, size, left;
        bool isSending = false;
        qint64 movedAt = 0;  // when it began, or when its latest bytes were sent
    };

    // The caller of these functions holds `mutex`.
    std::vector<Upload>::iterator find(const void* id);
    int countSending(const QString* file = nullptr) const;  // null: of all files
    bool isStuck(const Upload& upload) const;
    // Returns whether the upload may begin or go on. aheadMs: how long the line may need for those before it.
    bool maySend(const Upload& upload, double aheadMs) const;
    bool isBefore(const Upload& a, const Upload& b) const;
    void measure();

    const Clock clock;
    std::mutex mutex;               // guards everything below
    std::vector<Upload> uploads;    // in the order in which they came
    bool isTrial = true;            // all may send, to show how fast the line is
    qint64 trialAt = 0;             // when the latest trial began
    qint64 fewerSince = 0;          // when an upload was last interrupted, or when the latest trial ended
    qint64 since = 0, moved = 0;    // the running measurement: when it began, and the bytes sent since then
    double speed = 0, sending = 1;  // recent averages: bytes per millisecond, and how many uploads sent them
    double best = 0, useful = 1;    // the speed that the line can reach, and how many uploads it needs for that
};
