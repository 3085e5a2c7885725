#pragma once
// The numbers of the transfer lists: hosts and their pages pass them to h5transferListNew() and h5OperateTransferEx(),
// and find them in the rows. docs/host/transfer-lists.md explains them.
#include "base/api.h"

namespace cloudcore {

enum ListType { UploadList = 1, DownloadList = 2, FinishedList = 3 };  // FinishedList: what has ended

// The commands. The last three are for the whole list.
enum Operation { Pause = 1, Start = 2, Stop = 3, PauseAll = 4, StartAll = 5, StopAll = 6 };

// The "status" of a row. A record's status has other numbers (cache/taskstatus.h).
enum PageStatus {
    Uploading = 1,
    UploadHeld = 2,  // paused, or failed if the row has an "errorStr"
    UploadWaiting = 3,
    UploadFinished = 4,
    Downloading = 5,
    DownloadHeld = 6,
    DownloadWaiting = 7,
    DownloadFinished = 8,
    UploadFinishedAtOnce = 9,  // the service had the content already
    UploadBegun = 10,          // only in the lists of the classic façade
    DownloadPreparing = 11,
    UploadPreparing = 15,
    UploadHashing = 16,  // the library reads the file to compute its digest
};

}  // namespace cloudcore
