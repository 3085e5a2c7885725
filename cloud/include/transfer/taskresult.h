#pragma once
// Converts the result of a transfer into the code that its task stores. Some numbers mean something else for tasks: as
// a task's code, 500 would say that the list of transfers is full, and the library wouldn't try the task again.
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
