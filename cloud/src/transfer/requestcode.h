#pragma once
// A request's code as the result of a transfer. One that is too long for it must not be cut to a success.
#include "transfer/transferresult.h"

constexpr int resultOf(qint64 requestCode) {
    return requestCode == int(requestCode) ? int(requestCode) : int(TransferResult::Failed);
}
