#pragma once
// The code that a task keeps of its transfer. By their own numbers some would read there as another failure, of which
// one is never tried again.
#include <QtGlobal>

#include "transfer/transferresult.h"

constexpr qint64 taskResult(qint64 transferResult) {
    switch (transferResult) {
        case TransferResult::ConnectionCut: return TransferResult::NetworkFailure;
        case TransferResult::Failed:
        case TransferResult::ServiceFailed: return result::Failed;
        default: return transferResult;
    }
}
