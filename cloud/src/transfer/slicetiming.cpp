#include "transfer/slicetiming.h"

#include "base/async/guarded.h"

static Guarded<SliceTiming> timing;

SliceTiming SliceTiming::current() { return timing.get(); }
void SliceTiming::set(const SliceTiming& next) { timing.hold().value = next; }
