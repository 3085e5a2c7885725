#pragma once
// Decides how many uploads send at the same time: files and parts of all spaces together. On a slow line, many at once
// would all need minutes, and an interruption would cost them all. So the next one begins when the others have almost
// been sent. More at once are allowed only if a trial has shown that they make the line faster.
//
// Any thread may call the functions.
#include <QtGlobal>
#include <functional>
#include <mutex>
#include <vector>

class UploadPlaces {
public:
    using Clock = std::function<qint64()>;  // returns milliseconds

    static UploadPlaces& ofProcess();
    explicit UploadPlaces(Clock clock) : clock(std::move(clock)) {}

    // Returns whether the upload may begin. If not, it waits, and onTurn() is called when it may. That can be on any
    // thread and holds a lock, so onTurn() must return at once. The smallest waiting upload is next.
    bool take(const void* upload, qint64 bytes, const std::function<void()>& onTurn);
    // Tells how many bytes are still to be sent. Call it several times a second. If it returns false, the upload should
    // stop, and wait for another place.
    bool keep(const void* upload, qint64 left);
    // Does nothing if the upload has no place. isCut: its connection has been interrupted.
    void leave(const void* upload, bool isCut = false);

private:
    struct Upload {
        const void* id;
        qint64 left;
        std::function<void()> onTurn;
        bool isSending = false, isInVain = false;
        qint64 begin = 0;
    };

    // The caller of these functions holds `mutex`.
    std::vector<Upload>::iterator find(const void* id);
    bool hasRoom(qint64 bytes) const;  // for an upload of this size
    void serve();                      // lets waiting uploads begin
    void beginMeasuring();
    void measure(const void* id);
    void endTrial(qint64 begin);

    const Clock clock;
    std::mutex mutex;  // guards everything below
    std::vector<Upload> uploads;
    int useful = 1;                     // so many at once make the line faster
    bool isTrial = false;               // it isn't known yet whether they do
    qint64 nextTrial = 0;               // not before this time
    double speed = 0, speedBefore = 0;  // the latest one, and that before the trial; in bytes per millisecond
    // The measurement that is running: when it began, the bytes sent since then, and whose call of keep() has begun it.
    qint64 since = 0, moved = 0;
    const void* meter = nullptr;
};
