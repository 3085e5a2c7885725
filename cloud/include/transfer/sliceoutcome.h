#pragma once
// How the attempt at one slice ended, as its task tells the coordinator.
#include <QtGlobal>

#include "base/api.h"

struct CLOUD_API SliceOutcome {
    int code = 0;            // TransferResult::Code; Success only when the whole slice is where it belongs
    qint64 doneBytes = 0;    // on the disk, or confirmed by the service
    qint64 partSize = 0;     // a download's slice as the service gave it: shorter when the remote file ends in it
    qint64 remoteSize = -1;  // of the whole remote file, -1 when the service didn't say
};
