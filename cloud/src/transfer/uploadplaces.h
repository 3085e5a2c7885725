#pragma once
// Decides how many uploads send at the same time: files and parts of all spaces together. On a slow line, many at once
// would all need minutes, and an interruption would cost them all. So further ones may only send if all together will
// have been sent within seconds, or if a trial has shown that more at once make the line faster.
//
// The uploads take turns in the order in which they came. One that has failed keeps its rank, so that its next attempt
// needn't wait long. Otherwise its new address could expire, too. Much smaller uploads don't wait for the others.
//
// Any thread may call the functions.
#include <QString>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "base/steadyms.h"

class UploadPlaces {
public:
    using Clock = std::function<qint64()>;  // returns milliseconds

    static UploadPlaces& ofProcess();
    explicit UploadPlaces(Clock clock = steadyMs) : clock(std::move(clock)) {}

    // Returns whether the upload may begin. If not, it waits, and onTurn() is called when it may. That can be on any
    // thread and holds a lock, so onTurn() must return at once. `name` is the same for all attempts to send these bytes.
    bool take(const void* upload, const QString& name, qint64 bytes, const std::function<void()>& onTurn);
    // Tells how many bytes are still to be sent. Call it several times a second, also while the upload waits. If it
    // returns false, the upload should stop, and wait for another place.
    bool keep(const void* upload, qint64 left);
    void leave(const void* upload);  // does nothing if the upload has no place

private:
    struct Upload {
        const void* id;
        QString name;
        qint64 rank, size, left;
        std::function<void()> onTurn;
        bool isSending = false;
        bool isWithdrawn = false;  // it is still sending, but should stop
        qint64 movedAt = 0;        // when it began, or when its latest bytes were sent
    };
    // First: all uploads may send, because nobody knows yet how fast the line is. More: some more than usual may send.
    enum class Trial { None, First, More };

    // The caller of these functions holds `mutex`.
    std::vector<Upload>::iterator find(const void* id);
    bool hasRoom(qint64 bytes) const;
    qint64 msLeft() const;
    int countSending() const;
    void serve();
    void measure();
    void judge(bool isFaster);
    void endTrial(double speedThen);
    void withdrawSome();

    const Clock clock;
    std::mutex mutex;                 // guards everything below
    std::vector<Upload> uploads;      // by rank
    std::map<QString, qint64> ranks;  // by name, also of uploads that have failed
    qint64 lastRank = 0;
    int useful = 1;        // so many uploads at once make the line faster
    int usefulBefore = 1;  // before the running trial
    Trial trial = Trial::None;
    qint64 trialAt = 0;                 // when the running trial began, or when the latest one ended
    double speed = 0, speedOfMany = 0;  // in bytes per millisecond: now, and at the end of the latest trial
    qint64 since = 0, moved = 0;        // the running measurement: when it began, and the bytes sent since then
    qint64 recoveryEnd = 0;             // until then, uploads that began during an interruption may have to wait again
};
