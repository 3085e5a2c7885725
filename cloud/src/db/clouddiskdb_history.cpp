// The play history of the disk's store.
#include "db/clouddiskdb.h"
#include "db/playhistory.h"

QVector<QSharedPointer<HistoryVideoList>> CloudDiskDb::getHistoryVideoList(int accountId) {
    return playhistory::list(*this, accountId);
}
int CloudDiskDb::addHistoryVideoRecord(QSharedPointer<HistoryVideoList> video, bool lookFirst) {
    return playhistory::add(*this, video, lookFirst);
}
int CloudDiskDb::updateHVRecordUpdateTime(QSharedPointer<HistoryVideoList>& video) {
    return playhistory::refresh(__PRETTY_FUNCTION__, *this, video);
}
int CloudDiskDb::delHistoryVideoRecord(QSharedPointer<HistoryVideoList>& video) {
    return playhistory::remove(*this, video);
}
int CloudDiskDb::delHistoryVideoRecord(QVector<QSharedPointer<HistoryVideoList>>& videos) {
    return playhistory::remove(*this, videos);
}
int CloudDiskDb::delAllHistoryVideoRecordByAccountId(int accountId) {
    return playhistory::removeAll(*this, accountId);
}
