#pragma once
// The threads that slices of all files run on. Kept for a while when idle, so that the next slice starts at
// once and can use the connection that the last one left open.
#include "base/async/threadpool.h"

ThreadPool& sliceThreads();
bool isProcessEnding();  // slices are to stop, so that what they have is stored in time
