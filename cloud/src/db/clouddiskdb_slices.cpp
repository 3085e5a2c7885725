// Checkpoints of sliced transfers.
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
// What a checkpoint keeps of a slice.
template <class Slice>
struct Kept {
    Kept(const Table<Slice>& table, const QStringList& names)
        : table(table), written(table.columns(names)), read(table.columns(names + QStringList{"Id"})) {}
    const Table<Slice>& table;
    const ColumnSet<Slice, Slice> written, read;
};

const Kept<SliceDownloadInfo>& downloads() {
    static const auto& kept =
        *new Kept<SliceDownloadInfo>(downloadSlices(), {"lsid", "partIndex", "partUint", "state", "writeBytes"});
    return kept;
}
const Kept<SliceUploadInfo>& uploads() {
    static const auto& kept = *new Kept<SliceUploadInfo>(
        uploadSlices(),
        {"sid",        "lsid",     "partIndex", "partUint",  "partSize", "partDigest",  "state",
         "rangeBegin", "rangeEnd", "uploadUrl", "sendBytes", "hashCtx0", "hashCtx1",    "hashCtx2",
         "hashCtx3",   "hashCtx4", "hashCtx5",  "hashCtx6",  "hashCtx7", "cdnUploadUrl"});
    return kept;
}

// One transaction for all slices, undone at the first that fails. The name is the called member's.
template <class Slice, class Write>
bool writeAll(DbBase& db, const QVector<Slice>& slices, const char* name, const char* verb, Write write) {
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) {
        CLOUD_LOG(level::critical) << name << " transaction failed, slice count = " << slices.size();
        return false;
    }
    for (int i = 0; i < slices.size(); ++i) {
        const Slice& slice = slices[i];
        if (write(slice)) continue;
        CLOUD_LOG(level::critical) << name << " " << verb << " failed, index = " << i
                                   << ", slice count = " << slices.size() << ", lsid = " << slice.lsid
                                   << ", sid = " << slice.sid << ", partIndex = " << slice.partIndex;
        return false;
    }
    if (transaction.commit()) return true;
    CLOUD_LOG(level::critical) << name << " commit failed, slice count = " << slices.size();
    return false;
}

template <class Slice>
bool fetchOne(DbBase& db, const Kept<Slice>& kept, const QString& lsid, int partIndex, Slice& slice) {
    SqlQuery rows(db.db());
    rows.run(kept.table.select() + "WHERE lsid=? AND partIndex=? LIMIT 1", lsid, partIndex);
    if (!rows.next()) return false;
    kept.read.read(rows, slice);
    return true;
}

template <class Slice>
bool fetchAll(DbBase& db, const Kept<Slice>& kept, const char* order, const QString& lsid,
              QVector<Slice>& slices) {
    slices.clear();
    SqlQuery rows(db.db());
    if (!rows.run(kept.table.select() + "WHERE lsid=? " + order, lsid)) return false;
    while (rows.next()) kept.read.read(rows, *slices.insert(slices.end(), Slice()));
    return true;
}
}  // namespace

// --- Downloads ---

bool CloudDiskDb::addSliceDownloadInfo(const SliceDownloadInfo& slice) {
    return downloads().written.insert(*this, slice) != -1;
}
bool CloudDiskDb::addSliceDownloadInfo(const QVector<SliceDownloadInfo>& slices) {
    return writeAll(*this, slices, "CloudDiskDb::addSliceDownloadInfo", "insert",
                    [this](const SliceDownloadInfo& slice) { return addSliceDownloadInfo(slice); });
}

bool CloudDiskDb::deleteSliceDownloadInfo(const QString& lsid) {
    return run("DELETE FROM SliceDownloadInfo WHERE lsid=?", lsid);
}
bool CloudDiskDb::deleteSliceDownloadInfo(const QString& lsid, int partIndex) {
    return run("DELETE FROM SliceDownloadInfo WHERE lsid=? AND partIndex=?", lsid, partIndex);
}

bool CloudDiskDb::modifySliceDownloadInfo(const SliceDownloadInfo& slice) {
    return run("UPDATE SliceDownloadInfo SET state=?,writeBytes=? WHERE lsid=? AND partIndex=?", slice.state,
               slice.writeBytes, slice.lsid, slice.partIndex);
}
bool CloudDiskDb::modifySliceDownloadInfo(const QVector<SliceDownloadInfo>& slices) {
    return flushSliceDownloadProgress(slices);
}
bool CloudDiskDb::flushSliceDownloadProgress(const QVector<SliceDownloadInfo>& slices) {
    return writeAll(*this, slices, "CloudDiskDb::flushSliceDownloadProgress", "update",
                    [this](const SliceDownloadInfo& slice) { return modifySliceDownloadInfo(slice); });
}

bool CloudDiskDb::fetchSliceDownloadInfo(const QString& lsid, int partIndex, SliceDownloadInfo& slice) {
    return fetchOne(*this, downloads(), lsid, partIndex, slice);
}
bool CloudDiskDb::fetchSliceDownloadInfo(const QString& lsid, QVector<SliceDownloadInfo>& slices) {
    return fetchAll(*this, downloads(), "ORDER BY partIndex", lsid, slices);
}

// --- Uploads ---

bool CloudDiskDb::addSliceUploadInfo(const SliceUploadInfo& slice) {
    return uploads().written.insert(*this, slice) != -1;
}
// An upload that went on from a part of its slices would end as a part of the file.
bool CloudDiskDb::addSliceUploadInfo(const QVector<SliceUploadInfo>& slices) {
    return writeAll(*this, slices, "CloudDiskDb::addSliceUploadInfo", "insert",
                    [this](const SliceUploadInfo& slice) { return addSliceUploadInfo(slice); });
}

bool CloudDiskDb::deleteSliceUploadInfo(const QString& lsid) {
    return run("DELETE FROM SliceUploadInfo WHERE lsid=?", lsid);
}
bool CloudDiskDb::deleteSliceUploadInfo(const QString& lsid, int partIndex) {
    return run("DELETE FROM SliceUploadInfo WHERE lsid=? AND partIndex=?", lsid, partIndex);
}

bool CloudDiskDb::modifySliceUploadInfo(const SliceUploadInfo& slice) {
    return run(
        "UPDATE SliceUploadInfo SET state=?,sendBytes=?,uploadUrl=?,cdnUploadUrl=? WHERE lsid=? AND "
        "partIndex=?",
        slice.state, slice.sendBytes, slice.uploadUrl, slice.cdnUploadUrl, slice.lsid, slice.partIndex);
}
bool CloudDiskDb::modifySliceUploadInfo(const QVector<SliceUploadInfo>& slices) {
    return flushSliceUploadProgress(slices);
}
bool CloudDiskDb::flushSliceUploadProgress(const QVector<SliceUploadInfo>& slices) {
    return writeEach(*this, slices, [this](const SliceUploadInfo& slice) {
        return run("UPDATE SliceUploadInfo SET state=?,sendBytes=? WHERE lsid=? AND partIndex=?", slice.state,
                   slice.sendBytes, slice.lsid, slice.partIndex);
    });
}
bool CloudDiskDb::updateSliceUploadUrl(const QVector<SliceUploadInfo>& slices) {
    return writeEach(*this, slices, [this](const SliceUploadInfo& slice) {
        return run("UPDATE SliceUploadInfo SET uploadUrl=?,cdnUploadUrl=? WHERE lsid=? AND partIndex=?",
                   slice.uploadUrl, slice.cdnUploadUrl, slice.lsid, slice.partIndex);
    });
}

bool CloudDiskDb::fetchSliceUploadInfo(const QString& lsid, int partIndex, SliceUploadInfo& slice) {
    return fetchOne(*this, uploads(), lsid, partIndex, slice);
}
bool CloudDiskDb::fetchSliceUploadInfo(const QString& lsid, QVector<SliceUploadInfo>& slices) {
    return fetchAll(*this, uploads(), "GROUP BY partIndex ORDER BY partIndex", lsid, slices);
}
