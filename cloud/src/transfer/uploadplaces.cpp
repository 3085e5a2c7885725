#include "uploadplaces.h"

#include <algorithm>
#include <cmath>

#include "platform/lasting.h"

namespace {

constexpr double AheadMs = 6000;      // an upload begins when the line needs no longer than this for those before it
constexpr double TooLongMs = 20'000;  // the same for an upload that has hardly begun when a trial ends
constexpr double MostOfOne = 1e7;     // so many bytes count of a large file, which goes on where it was interrupted
constexpr double Similar = 1.5;       // two sizes are similar up to this factor
constexpr qint64 StuckMs = 5000;      // the others don't wait for an upload that has sent nothing for so long
constexpr qint64 TrialMs = 3000;      // all may send for at least so long
constexpr qint64 AgainMs = 120'000;   // another trial begins after so long without an interruption
constexpr qint64 MeasureMs = 500;     // the speed is measured after each such time
constexpr double AverageMs = 4000;    // about so much of the past counts in the averages
constexpr double Slower = 0.8;        // below this part of the best speed, the line is slower than it could be
constexpr double Nearly = 0.9;        // above this part, two values count as the same

}  // namespace

UploadPlaces& UploadPlaces::ofProcess() { return lasting<ofProcess>(); }

bool UploadPlaces::take(const void* id, const QString& file, qint64 end, qint64 bytes) {
    const std::lock_guard<std::mutex> lock(mutex);
    const qint64 now = clock();
    const auto isOver = [&](const Upload& each) { return !each.id && isStuck(each); };
    uploads.erase(std::remove_if(uploads.begin(), uploads.end(), isOver), uploads.end());
    if (uploads.empty() && isTrial) {
        trialAt = since = now;
        moved = 0;
        speed = best = 0;
        sending = useful = 1;
    }
    auto upload = std::find_if(uploads.begin(), uploads.end(), [&](const Upload& each) {
        return each.id == id || (!each.id && each.file == file && each.end == end);
    });
    if (upload == uploads.end()) upload = uploads.insert(upload, {id, file, end, bytes, bytes});
    upload->id = id;
    upload->movedAt = now;
    return upload->isSending = maySend(*upload, AheadMs);
}

bool UploadPlaces::keep(const void* id, qint64 left) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return true;
    const bool may = maySend(*upload, AheadMs);
    if (left < upload->left || (may && !upload->isSending)) upload->movedAt = clock();
    moved += std::max<qint64>(upload->left - left, 0);
    upload->left = left;
    upload->isSending = may;
    measure();
    return may;
}

void UploadPlaces::leave(const void* id, bool isBackSoon) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return;
    if (isBackSoon) {  // take() finds the place by file and end
        upload->id = nullptr;
        upload->movedAt = clock();
        return;
    }
    const bool hasFailed = upload->isSending && upload->left > 0;
    if (hasFailed) fewerSince = clock();
    uploads.erase(upload);
    if (uploads.empty() && !hasFailed) isTrial = true;
}

std::vector<UploadPlaces::Upload>::iterator UploadPlaces::find(const void* id) {
    return std::find_if(uploads.begin(), uploads.end(), [&](const Upload& each) { return each.id == id; });
}

int UploadPlaces::countSending(const QString* file) const {
    return int(std::count_if(uploads.begin(), uploads.end(),
                             [&](const Upload& each) { return each.isSending && (!file || each.file == *file); }));
}

bool UploadPlaces::isStuck(const Upload& upload) const { return clock() - upload.movedAt >= StuckMs; }

bool UploadPlaces::maySend(const Upload& upload, double aheadMs) const {
    // An upload that is stuck before its first byte loses its place. Otherwise, during a long interruption one after the
    // other would begin, and then all would send at once.
    const bool goesOn = upload.isSending && (upload.left < upload.size || !isStuck(upload));
    // When fewer send than before, the averages need some time to show whether the line is really slower then.
    const bool isKnown = double(clock() - fewerSince) >= 2 * AverageMs;
    const bool areTooFew = isKnown && countSending() < useful && speed < Slower * best;
    if (isTrial || goesOn || areTooFew) return true;
    double before = 0;
    bool isFirst = true;  // no upload of similar size is before it
    for (const Upload& each : uploads) {
        if (each.left == 0 || !isBefore(each, upload)) continue;
        before += std::min(double(each.left), MostOfOne);
        if (each.size < Similar * upload.size && upload.size < Similar * each.size) isFirst = false;
    }
    return isFirst || before <= aheadMs * speed;
}

// Those that are sending come first. Then it's the turn of the file of which the fewest parts are being sent: otherwise a
// document would wait for all parts of a film.
bool UploadPlaces::isBefore(const Upload& a, const Upload& b) const {
    if (a.isSending) return !isStuck(a);
    const int ofA = countSending(&a.file), ofB = countSending(&b.file);
    return ofA < ofB || (ofA == ofB && &a < &b);
}

void UploadPlaces::measure() {
    const qint64 now = clock();
    const double ms = double(now - since);
    if (ms < MeasureMs) return;
    since = now;
    if (moved == 0) return;  // the line may be interrupted
    const double weight = isTrial ? 1 : std::min(ms / AverageMs, 1.);
    speed += weight * (double(moved) / ms - speed);
    sending += weight * (std::max(countSending(), 1) - sending);
    moved = 0;

    const bool isStillRising = best < Slower * speed;
    // The square root: more uploads are useful if each makes the line faster by at least half of its share.
    const bool isBetter = Nearly * speed * std::sqrt(useful) > best * std::sqrt(sending);
    if (isBetter || sending > Nearly * useful) best = speed;
    if (isBetter) useful = sending;

    if (!isTrial && now - fewerSince >= AgainMs && countSending() < int(uploads.size())) {
        isTrial = true;
        trialAt = now;
    }
    if (!isTrial || isStillRising || now - trialAt < TrialMs) return;
    isTrial = false;
    fewerSince = now;
    for (Upload& each : uploads)  // only uploads that have hardly begun may have to wait again
        if (double(each.left) > Nearly * double(each.size)) each.isSending = false;
    for (Upload& each : uploads) each.isSending = maySend(each, TooLongMs);
}
