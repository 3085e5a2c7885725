#pragma once
// The result of one attempt to transfer a slice. The slice's job gives it to the coordinator (slicecoordinator.h).
#include <QtGlobal>

#include "base/api.h"

struct CLOUD_API SliceOutcome {
    int code = 0;                    // a TransferResult::Code; Success only if the whole slice is transferred
    qint64 doneBytes = 0;            // written to the file, or confirmed by the service
    qint64 partSize = 0;             // the slice's real size; smaller than planned if the remote file ends in it
    qint64 remoteSize = -1;          // length of the whole remote file; -1: unknown
    bool hasAddressExpired = false;  // upload: see FileUploader
};
