#pragma once
// The videos that an account has played. Two stores keep such a list, each in a table of its own; both hand
// their calls on to these functions.
//
// A video is found by its account and vId. The functions that change something give 1, or 0 when the
// statement failed, and -1 for a null record; a video that isn't in the list is no failure.
#include "base/db/dbbase.h"
#include "base/records/historyvideolist.h"

namespace playhistory {
using Video = QSharedPointer<HistoryVideoList>;

QVector<Video> list(DbBase& db, int accountId);  // the 100 latest, newest first
// The row's id, or -1. With lookFirst a video that is listed already stays as it is there.
int add(DbBase& db, const Video& video, bool lookFirst);
// Sets the time to now and the name to the record's. A failure is logged as the caller's.
int refresh(const char* caller, DbBase& db, const Video& video);
int remove(DbBase& db, const Video& video);            // where the name is the same, too
int remove(DbBase& db, const QVector<Video>& videos);  // 0 when one couldn't be removed
int removeAll(DbBase& db, int accountId);
}  // namespace playhistory
