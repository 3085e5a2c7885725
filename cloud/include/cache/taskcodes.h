#pragma once
// The result codes of tasks: those of base/results.h. base/text/errorcodemanagement.h tells what they mean for a task.
#include <functional>

#include "base/api.h"
#include "base/results.h"
#include "base/text/errorcodemanagement.h"

namespace task {

using namespace result;
constexpr auto Ok = result::Success;
constexpr auto DiskFull = result::DiskWriteFailed;

// Returns the code that `work` returns, or task::Failed if it throws, for example for lack of memory. So the caller can
// still end its run or scan.
CLOUD_API qint64 codeOf(const std::function<qint64()>& work);

// Returns NoFreeFile if this process can't open any more files and this may be the real reason, although the failure
// seems to come from the file, the disk or the network. Otherwise returns `failure`.
qint64 causeOf(qint64 failure);

}  // namespace task
