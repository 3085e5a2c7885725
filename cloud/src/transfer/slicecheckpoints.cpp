#include "transfer/slicecheckpoints.h"

#include <atomic>

namespace {
std::atomic<SliceCheckpoints*> chosenStore{nullptr};
}

SliceCheckpoints& SliceCheckpoints::store() { return *chosenStore; }

void SliceCheckpoints::setStore(SliceCheckpoints* store) { chosenStore = store; }
