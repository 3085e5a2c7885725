#pragma once
// The worker pool of the whole library. It stands in base/, whose background jobs run on it too.
#include "base/async/threadpool.h"
