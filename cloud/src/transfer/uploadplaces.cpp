#include "uploadplaces.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace {

constexpr qint64 AlmostSentMs = 3000;  // the next upload begins when the others need no longer than this
constexpr int MuchLarger = 4;          // an upload doesn't wait for others that have so many times as much to send
constexpr int TrialFactor = 5;         // a trial allows so many times as many uploads
constexpr double Faster = 1.4;         // it succeeds if the line becomes so many times as fast
constexpr qint64 MeasureMs = 500, TrialMs = 1500, MsBetweenTrials = 120'000;
constexpr qint64 StuckMs = 10'000;  // after this time without any progress, only the running uploads may be stuck

qint64 steadyMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

// Never destroyed: uploads may still be running while the process exits.
UploadPlaces& UploadPlaces::ofProcess() {
    static UploadPlaces* const places = new UploadPlaces(steadyMs);
    return *places;
}

bool UploadPlaces::take(const void* id, qint64 bytes, const std::function<void()>& onTurn) {
    const std::lock_guard<std::mutex> lock(mutex);
    if (uploads.empty()) beginMeasuring();
    if (find(id) == uploads.end()) uploads.push_back({id, bytes, onTurn});
    serve();
    return find(id)->isSending;
}

bool UploadPlaces::keep(const void* id, qint64 left) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return true;
    moved += std::max<qint64>(upload->left - left, 0);
    upload->left = left;
    measure(id);
    serve();
    return !upload->isInVain;
}

void UploadPlaces::leave(const void* id, bool isCut) {
    const std::lock_guard<std::mutex> lock(mutex);
    const auto upload = find(id);
    if (upload == uploads.end()) return;
    uploads.erase(upload);
    if (id == meter) meter = nullptr;
    if (isCut) {  // the line may be another one now
        useful = std::max(useful / TrialFactor, 1);
        isTrial = false;
        nextTrial = 0;
        speed = 0;
        beginMeasuring();
    }
    serve();
}

std::vector<UploadPlaces::Upload>::iterator UploadPlaces::find(const void* id) {
    return std::find_if(uploads.begin(), uploads.end(), [&](const Upload& each) { return each.id == id; });
}

bool UploadPlaces::hasRoom(qint64 bytes) const {
    int sending = 0;
    qint64 left = 0;
    for (const Upload& each : uploads) {
        // An upload that only awaits its answer doesn't count.
        if (!each.isSending || each.left == 0 || each.left > MuchLarger * bytes) continue;
        ++sending;
        left += each.left;
    }
    const double speedNow = double(moved) / double(std::max(clock() - since, MeasureMs / 2));
    return sending < useful || double(left) < AlmostSentMs * std::max(speed, speedNow);
}

void UploadPlaces::serve() {
    const auto isBefore = [](const Upload& a, const Upload& b) {
        return std::pair(a.isSending, a.left) < std::pair(b.isSending, b.left);
    };
    for (;;) {
        const auto next = std::min_element(uploads.begin(), uploads.end(), isBefore);
        if (next == uploads.end() || next->isSending || !hasRoom(next->left)) return;
        next->isSending = true;
        next->begin = clock();
        next->onTurn();
    }
}

// New connections are slow at first, so the first measurement leads to no trial.
void UploadPlaces::beginMeasuring() {
    since = clock();
    moved = 0;
    nextTrial = std::max(nextTrial, since + MeasureMs);
}

void UploadPlaces::measure(const void* id) {
    // The upload that has begun the measurement also ends it. So all have told their progress equally often meanwhile.
    if (meter && id != meter) return;
    const qint64 begin = since, now = clock();
    const bool isFaster = isTrial && double(moved) > Faster * speedBefore * TrialMs;
    const qint64 enough = isTrial ? TrialMs : moved > 0 ? MeasureMs : StuckMs;
    if (!isFaster && now - begin < enough) return;
    speed = double(moved) / double(now - begin);
    meter = id;
    since = now;
    moved = 0;
    if (std::exchange(isTrial, false)) {
        if (!isFaster) endTrial(begin);
        return;
    }
    const auto sending = std::count_if(uploads.begin(), uploads.end(), [](auto& each) { return each.isSending; });
    const bool isAnyWaiting = sending < int(uploads.size());
    // If more uploads are sending than are useful, the line is so fast that they have almost been sent.
    if (!isAnyWaiting || sending > useful || (begin < nextTrial && speed > 0)) return;
    isTrial = true;
    speedBefore = speed;
    useful *= TrialFactor;
}

// The trial was in vain, so the uploads that have begun for it wait again.
void UploadPlaces::endTrial(qint64 begin) {
    useful = std::max(useful / TrialFactor, 1);
    nextTrial = since + MsBetweenTrials;
    for (Upload& each : uploads) each.isInVain = each.isSending && each.begin >= begin;
}
