#pragma once
// The thread pool that transfers the slices of all files.
#include "base/async/threadpool.h"

ThreadPool& sliceThreads();
// True when the process is ending. Slices have to stop then, so that their progress can still be stored.
bool isProcessEnding();
