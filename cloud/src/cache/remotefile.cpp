#include "cache/remotefile.h"

#include "cache/taskstatus.h"

using Db = CloudDiskDb;

namespace cloudcore::remote {

// askedAt is the time of the first request that may have created the file. The fields mean:
//
//  sid    askedAt  taskId  state
//  empty     0      any    None
//  empty   a time   any    MaybeThere. Files that are older than this time come from somebody else
//  an id   a time   an id  KnownUpload
//  an id   a time   empty  KnownFile
//  an id     0      any    NotOurs. Rows of versions that had no askedAt are read like this, too
//
// A taskId without a sid comes from a stopped task for the same local file (UploadRun::takeOverStopped()).
State state(const CloudFile& upload) {
    const bool hasId = !upload.getsid().isEmpty();
    if (!mayBeOurs(upload)) return hasId ? State::NotOurs : State::None;
    if (!hasId) return State::MaybeThere;
    return hasUploadId(upload) ? State::KnownUpload : State::KnownFile;
}

bool mayBeOurs(const CloudFileBase& upload) { return upload.askedAt != 0; }

bool hasUploadId(const CloudFile& upload) { return !upload.gettaskId().isEmpty(); }

// TaskBook::transferAgain() and TaskRun::end() leave an uploaded file like this when it is requested again.
bool isSentOnlyIfChanged(const CloudFile& upload) {
    return upload.status2 == STAGE_DONE && !hasUploadId(upload) && upload.currentSize == 0;
}

TaskFacts forgotten() {
    return {{Db::sid, QString()}, {Db::taskId, QString()}, {Db::transferUrl, QString()}, {Db::askedAt, 0}};
}

TaskFacts nothingIsOurs() { return {{Db::askedAt, 0}}; }

}  // namespace cloudcore::remote
