// Checkpoints of sliced transfers.
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
// Writes all slices in one transaction. If one fails, undoes the others and returns false. `name` and `verb` are for
// the log.
template <class Slice, class Write>
bool writeAll(DbBase& db, const QVector<Slice>& slices, const char* name, const char* verb, Write write) {
    const auto log = [name] {
        SpdlogStream line = CLOUD_LOG_LINE(level::critical).cloud(name);
        line << name;
        return line;
    };
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) {
        log() << " transaction failed, slice count = " << slices.size();
        return false;
    }
    for (int i = 0; i < slices.size(); ++i) {
        const Slice& slice = slices[i];
        if (write(slice)) continue;
        log() << " " << verb << " failed, index = " << i << ", slice count = " << slices.size()
              << ", lsid = " << slice.lsid << ", sid = " << slice.sid << ", partIndex = " << slice.partIndex;
        return false;
    }
    if (transaction.commit()) return true;
    log() << " commit failed, slice count = " << slices.size();
    return false;
}

// Fills those members of `slice` that the table keeps. Returns false if the slice has no row.
template <class Slice>
bool fetchOne(DbBase& db, const Table<Slice>& table, const QString& lsid, int partIndex, Slice& slice) {
    SqlQuery rows(db.db());
    rows.run(table.select() + "WHERE lsid=? AND partIndex=? LIMIT 1", lsid, partIndex);
    if (!rows.next()) return false;
    table.read(rows, slice);
    return true;
}

// Reads all slices of a task, or none if one can't be read. If a transfer went on with some of its slices, a part of
// the file would be missing in the end.
template <class Slice>
bool fetchAll(DbBase& db, const Table<Slice>& table, const char* order, const QString& lsid, QVector<Slice>& slices) {
    slices.clear();
    return table.fetch(db, slices, QString("WHERE lsid=? ") + order, lsid);
}
}  // namespace

// --- Downloads ---

bool CloudDiskDb::addSliceDownloadInfo(const SliceDownloadInfo& slice) {
    return downloadSlices().insert(*this, slice) != -1;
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
    return fetchOne(*this, downloadSlices(), lsid, partIndex, slice);
}
bool CloudDiskDb::fetchSliceDownloadInfo(const QString& lsid, QVector<SliceDownloadInfo>& slices) {
    return fetchAll(*this, downloadSlices(), "ORDER BY partIndex", lsid, slices);
}

// --- Uploads ---

bool CloudDiskDb::addSliceUploadInfo(const SliceUploadInfo& slice) { return uploadSlices().insert(*this, slice) != -1; }
// Stores all slices or none. If an upload went on with some of its slices, a part of the file would be missing in the
// end.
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
    return fetchOne(*this, uploadSlices(), lsid, partIndex, slice);
}
bool CloudDiskDb::fetchSliceUploadInfo(const QString& lsid, QVector<SliceUploadInfo>& slices) {
    return fetchAll(*this, uploadSlices(), "GROUP BY partIndex ORDER BY partIndex", lsid, slices);
}
