#pragma once
// Converts the code of a request into the result of a transfer. A code that is too large for an int becomes Failed. If
// it were simply cut off, it could become 0, which means success.
#include "transfer/transferresult.h"

constexpr int resultOf(qint64 requestCode) {
    return requestCode == int(requestCode) ? int(requestCode) : TransferResult::Failed;
}
