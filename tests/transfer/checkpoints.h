#pragma once
// Stands in for the slice tables of the task database. It keeps them in memory, or in a file that the next process
// reads.
#include <QDataStream>
#include <QFile>
#include <QMap>
#include <QSaveFile>
#include <mutex>

#include "transfer/slicecheckpoints.h"
#include "transfer/slicequeue.h"

class Checkpoints : public SliceCheckpoints {
public:
    explicit Checkpoints(const QString& file = {}) : file(file) {
        QFile saved(file);
        QDataStream stream(&saved);
        if (!file.isEmpty() && saved.open(QIODevice::ReadOnly)) stream >> downloads >> uploads >> sliceSizes;
        setStore(this);
    }
    ~Checkpoints() override { setStore(nullptr); }

    bool flush(const QVector<SliceDownloadInfo>& slices) override { return update(downloads, slices); }
    bool flush(const QVector<SliceUploadInfo>& slices) override { return update(uploads, slices); }

    bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) override {
        std::lock_guard lock(mutex);
        slices.clear();
        const Rows rows = downloads.value(lsid);
        for (auto row = rows.begin(); row != rows.end(); ++row) {
            SliceDownloadInfo slice;
            slice.lsid = lsid;
            slice.partIndex = row.key();
            slice.partUint = sliceSizes.value(lsid);
            slice.state = int(row->first);
            slice.writeBytes = row->second;
            slices.append(slice);
        }
        return true;
    }
    bool add(const QVector<SliceDownloadInfo>& slices) override {
        {
            std::lock_guard lock(mutex);
            for (const SliceDownloadInfo& slice : slices) sliceSizes[slice.lsid] = slice.partUint;
        }
        return insert(downloads, slices);
    }
    bool add(const QVector<SliceUploadInfo>& slices) { return insert(uploads, slices); }
    bool removeDownload(const QString& lsid) override {
        std::lock_guard lock(mutex);
        downloads.remove(lsid);
        return write();
    }

    bool removeUpload(const QString& lsid) {
        std::lock_guard lock(mutex);
        uploads.remove(lsid);
        return write();
    }

    // Each slice of a task by its partIndex: the state, and how many bytes are finished.
    using Rows = QMap<int, QPair<qint32, qint64>>;
    Rows downloadRows(const QString& lsid) {
        std::lock_guard lock(mutex);
        return downloads.value(lsid);
    }
    Rows uploadRows(const QString& lsid) {
        std::lock_guard lock(mutex);
        return uploads.value(lsid);
    }
    void failFlushes(int count) {
        std::lock_guard lock(mutex);
        failures = count;
    }

private:
    using Tables = QMap<QString, Rows>;

    template <class Slice>
    bool insert(Tables& tables, const QVector<Slice>& slices) {
        std::lock_guard lock(mutex);
        for (const Slice& slice : slices) tables[slice.lsid][slice.partIndex] = {slice.state, doneBytes(slice)};
        return write();
    }
    template <class Slice>
    bool update(Tables& tables, const QVector<Slice>& slices) {
        std::lock_guard lock(mutex);
        if (failures > 0 && failures--) return false;
        for (const Slice& slice : slices)
            if (tables[slice.lsid].contains(slice.partIndex))
                tables[slice.lsid][slice.partIndex] = {slice.state, doneBytes(slice)};
        return write();
    }
    bool write() const {
        if (file.isEmpty()) return true;
        QSaveFile saved(file);
        if (!saved.open(QIODevice::WriteOnly)) return false;
        QDataStream stream(&saved);
        stream << downloads << uploads << sliceSizes;
        return saved.commit();
    }

    const QString file;
    std::mutex mutex;  // guards everything below
    Tables downloads, uploads;
    QMap<QString, qint64> sliceSizes;  // of the downloads
    int failures = 0;
};
