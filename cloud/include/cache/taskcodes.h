#pragma once
// A task ends with what everything ends with, and the same table says what becomes of it then.
#include <functional>

#include "base/api.h"
#include "base/results.h"
#include "base/text/errorcodemanagement.h"

namespace task {

using namespace result;
constexpr auto Ok = result::Success;
constexpr auto DiskFull = result::DiskWriteFailed;

// Of work that may throw, for want of memory or threads: then it has failed. Else its task would wait, and nobody call it.
CLOUD_API qint64 codeOf(const std::function<qint64()>& work);

// While this process can open no file, that is what a transfer has failed of, though it seems to be its file, disk or network.
qint64 causeOf(qint64 failure);

}  // namespace task
