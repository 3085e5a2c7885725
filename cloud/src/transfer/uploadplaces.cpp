#include "uploadplaces.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "platform/lasting.h"

namespace {

constexpr qint64 AlmostSentMs = 500;   // the next upload begins when the others need no longer than this
constexpr qint64 TooLongMs = 7000;     // it also begins if all together need no longer than this
constexpr qint64 StuckMs = 5000;       // the others don't wait for an upload that has sent nothing for so long
constexpr qint64 RecoveryMs = 20'000;  // after an interruption, all stuck uploads go on within this time
constexpr int MuchLarger = 4;          // an upload doesn't wait for others that have so many times as much to send
constexpr int All = 1000;              // more than there ever are

// How long the speed is measured. New connections need some time until they are fast, so a trial may take twice as long.
constexpr qint64 MeasureMs = 1000, FirstMs = 350, TrialMs = 1500;
// A trial is followed by another one after this time. It comes sooner if the line has become much slower.
constexpr qint64 MsBetweenTrials = 120'000, MsToSettle = 5000;
constexpr double Unknown = std::numeric_limits<double>::max();
constexpr int TrialFactor = 5;  // a trial allows so many times as many uploads
constexpr double Faster = 1.4;  // it succeeds if the line becomes so many times as fast

}  // namespace

UploadPlaces& UploadPlaces::ofProcess() { return lasting<ofProcess>(); }

bool UploadPlaces::take(const void* id, const QString& name, qint64 bytes, const std::function<void()>& onTurn) {
    const std::lock_guard<std::mutex> lock(mutex);
    if (uploads.empty()) {
        trial = Trial::First;
        useful = All;
        speed = 0;
        moved = 0;
        since = clock();
    }
    if (find(id) == uploads.end()) {
        const auto [known, isNew] = ranks.try_emplace(name, lastRank + 1);
        if (isNew) ++lastRank;
        const qint64 rank = known->second;
        const auto next = std::find_if(uploads.begin(), uploads.end(), [&](const Upload& a) { return a.rank > rank; });
        uploads.insert(next, {id, name, rank, bytes, bytes, onTurn});
    }
    serve();
    return find(id)->isSending;
}

bool UploadPlaces::keep(const void* id, qint64 left) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return true;
    if (left < upload->left) {
        moved += upload->left - left;
        upload->movedAt = clock();
    }
    upload->left = left;
    measure();
    serve();
    return !upload->isWithdrawn;
}

void UploadPlaces::leave(const void* id) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return;
    const bool hasFailed = upload->isSending && !upload->isWithdrawn && upload->left > 0;
    if (hasFailed && useful > 1 && msLeft() > TooLongMs) {  // next time, less should be lost
        useful = std::max(std::min(useful, countSending()) / TrialFactor, 1);
        endTrial(Unknown);
    }
    if (upload->left == 0) ranks.erase(upload->name);
    uploads.erase(upload);
    if (uploads.empty()) ranks.clear();
    serve();
}

std::vector<UploadPlaces::Upload>::iterator UploadPlaces::find(const void* id) {
    return std::find_if(uploads.begin(), uploads.end(), [&](const Upload& each) { return each.id == id; });
}

// Returns whether an upload of this size may send, too.
bool UploadPlaces::hasRoom(qint64 bytes) const {
    const qint64 now = clock();
    int others = 0;
    qint64 left = 0;
    for (const Upload& each : uploads) {
        // left == 0: the upload only awaits its answer.
        const bool needsLine = each.isSending && !each.isWithdrawn && each.left > 0 && now - each.movedAt < StuckMs;
        if (!needsLine || each.left > MuchLarger * bytes) continue;
        ++others;
        left += each.left;
    }
    const double soon = speed * AlmostSentMs, longest = speed * TooLongMs;
    return others < useful || double(left) < soon || double(left + bytes) < longest;
}

// Returns how long the uploads that are sending still need.
qint64 UploadPlaces::msLeft() const {
    qint64 left = 0;
    for (const Upload& each : uploads)
        if (each.isSending && !each.isWithdrawn) left += each.left;
    return qint64(double(left) / std::max(speed, 1e-3));
}

int UploadPlaces::countSending() const {
    return int(std::count_if(uploads.begin(), uploads.end(), [](const Upload& each) { return each.isSending; }));
}

// Lets waiting uploads begin. While one has to wait, only much smaller ones may pass it.
void UploadPlaces::serve() {
    qint64 largest = std::numeric_limits<qint64>::max();
    for (Upload& each : uploads) {
        if (each.isSending || each.left > largest) continue;
        if (!hasRoom(each.left)) {
            largest = each.left / MuchLarger;
            continue;
        }
        each.isSending = true;
        each.movedAt = clock();
        each.onTurn();
    }
}

void UploadPlaces::measure() {
    const qint64 now = clock();
    const qint64 enough = trial == Trial::None ? MeasureMs : trial == Trial::First ? FirstMs : TrialMs;
    if (now - since < enough) return;
    if (moved == 0) {  // the line may be interrupted
        since = now;
        recoveryEnd = now + RecoveryMs;
        return;
    }
    const double latest = double(moved) / double(now - since);
    const bool isFaster = latest > Faster * speed;
    // A trial is compared with the speed before it. Right after an interruption, a part of the measurement was silent.
    const bool isUsual = trial == Trial::None && recoveryEnd != since + RecoveryMs;
    if (trial == Trial::First || speed == 0)
        speed = std::max(latest, 0.7 * speed);
    else if (isUsual)
        speed += (latest - speed) / 4;
    since = now;
    moved = 0;
    judge(isFaster);
}

// Begins or ends a trial after a measurement. isFaster: the line is much faster than before.
void UploadPlaces::judge(bool isFaster) {
    const int sending = countSending();
    switch (trial) {
        case Trial::None: {
            // While the line was interrupted, further uploads have begun, because those before them were stuck.
            if (sending > useful && since < recoveryEnd && msLeft() > 3 * TooLongMs) withdrawSome();
            const bool isAnyWaiting = sending < int(uploads.size());
            // If more are sending than are useful, they will soon have been sent. Then a trial can't show anything.
            if (!isAnyWaiting || (sending > useful && msLeft() < TooLongMs)) return;
            if (since < trialAt + (2 * speed < speedOfMany ? MsToSettle : MsBetweenTrials)) return;
            trial = Trial::More;
            trialAt = since;
            usefulBefore = useful;
            useful = TrialFactor * std::max(useful, sending);
            // The few others couldn't make the line much faster. So a later trial would never let them send.
            if (Faster * useful > double(uploads.size())) useful = All;
            return;
        }
        case Trial::First:
            if (isFaster || msLeft() <= 3 * TooLongMs) return;
            useful = 1;
            endTrial(sending < TrialFactor ? Unknown : speed);
            break;
        case Trial::More:
            if (!isFaster && since < trialAt + 2 * TrialMs) return;
            if (!isFaster) useful = usefulBefore;
            endTrial(isFaster ? Unknown : speed);  // even more may be even better
    }
    withdrawSome();
}

void UploadPlaces::endTrial(double speedThen) {
    trial = Trial::None;
    trialAt = clock();
    speedOfMany = speedThen;
}

// Of the uploads that are sending, only those go on that need the least time. The others wait again.
void UploadPlaces::withdrawSome() {
    for (Upload& each : uploads) each.isWithdrawn = each.isSending && each.left > each.size / 10 * 9;
    for (;;) {
        Upload* next = nullptr;
        for (Upload& each : uploads)
            if (each.isWithdrawn && (!next || each.left < next->left)) next = &each;
        if (!next || !hasRoom(next->left)) return;
        next->isWithdrawn = false;
    }
}
