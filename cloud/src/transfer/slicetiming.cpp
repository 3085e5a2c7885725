#include "transfer/slicetiming.h"

#include <mutex>

namespace {
std::mutex mutex;  // guards timing
SliceTiming timing;
}  // namespace

SliceTiming SliceTiming::current() {
    std::lock_guard lock(mutex);
    return timing;
}

void SliceTiming::set(const SliceTiming& next) {
    std::lock_guard lock(mutex);
    timing = next;
}
