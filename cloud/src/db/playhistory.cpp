#include "db/playhistory.h"

#include "base/log.h"
#include "db/clouddisktables.h"

namespace {
using playhistory::Video;

const ColumnSet<HistoryVideoList, HistoryVideoList>& writtenColumns() {
    static const auto& set =
        *new auto(playHistory().columns({"accountId", "vid", "url", "videoName", "updateTime"}));
    return set;
}
const ColumnSet<HistoryVideoList, HistoryVideoList>& readColumns() {
    static const auto& set =
        *new auto(playHistory().columns({"id", "accountId", "vid", "url", "videoName", "updateTime"}));
    return set;
}
}  // namespace

const Table<HistoryVideoList>& playHistory() {
    using V = HistoryVideoList;
    static const auto& table =
        *new Table<V>("HistoryVideoList",
                      {
                          {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&V::id>()},
                          {"accountId", "INTEGER", NoSelector, field<&V::accountId>()},
                          {"vid", "TEXT", NoSelector, field<&V::vId>()},
                          {"videoName", "TEXT", NoSelector, field<&V::videoName>()},
                          {"url", "TEXT", NoSelector, field<&V::url>()},
                          {"updateTime", "INTEGER", NoSelector, field<&V::updateTime>()},
                      },
                      {{"vidxvid", "accountId, vid", Index::WithTable},
                       {"idx_history_account_update", "accountId, updateTime DESC"}});
    return table;
}

QVector<Video> playhistory::list(DbBase& db, int accountId) {
    QVector<Video> videos;
    SqlQuery rows(db.db());
    rows.run(playHistory().select() + "WHERE accountId=? ORDER BY updateTime DESC LIMIT 100", accountId);
    while (rows.next()) {
        videos << Video::create();
        readColumns().read(rows, *videos.last());
    }
    return videos;
}

int playhistory::add(DbBase& db, const Video& video, bool lookFirst) {
    if (!video) return -1;
    const auto lock = db.hold();
    if (lookFirst) {
        SqlQuery rows(db.db());
        rows.run("SELECT id FROM HistoryVideoList WHERE accountId=? AND vid=? ORDER BY id", video->accountId,
                 video->vId);
        if (rows.next()) return rows.intValue(0);
    }
    return writtenColumns().insert(db, *video);
}

int playhistory::refresh(const char* caller, DbBase& db, const Video& video) {
    if (!video) return -1;
    const quint32 now = toDbSeconds(QDateTime::currentDateTime());
    if (db.run("UPDATE HistoryVideoList SET updateTime=?, videoName=? WHERE accountId=? AND vid=?", now,
               video->videoName, video->accountId, video->vId))
        return 1;
    SpdlogBridge::getInstance().stream(level::critical).at(__FILE__, __LINE__).bar(caller, "CLOUD", "update")
        << " blockExec is error, accountId = " << video->accountId << "| vId = " << video->vId
        << "| newTime = " << now << "| videoName = " << video->videoName;
    return 0;
}

int playhistory::remove(DbBase& db, const Video& video) {
    if (!video) return -1;
    return db.run("DELETE FROM HistoryVideoList WHERE accountId=? AND vid=? AND videoName=?",
                  video->accountId, video->vId, video->videoName);
}

int playhistory::remove(DbBase& db, const QVector<Video>& videos) {
    return writeEach(db, videos, [&](const Video& video) { return remove(db, video) != 0; });
}

int playhistory::removeAll(DbBase& db, int accountId) {
    return db.run("DELETE FROM HistoryVideoList WHERE accountId=?", accountId);
}
