#pragma once
// A task ends with what everything ends with, and the same table says what becomes of it then.
#include "base/results.h"
#include "base/text/errorcodemanagement.h"

namespace task {

using namespace result;
constexpr auto Ok = result::Success;
constexpr auto DiskFull = result::DiskWriteFailed;

}  // namespace task
