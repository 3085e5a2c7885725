/*
 * Keeps a row for each slice, with its state and finished bytes, in one table for downloads and
 * one for uploads. add() creates rows, flush() changes those that exist, and a successful change
 * ends in write(). The constructor registers the object by setStore() and the destructor withdraws
 * it, so it must outlive the transfers that use it, and a second one beside it would take the
 * store away when it goes. The public methods lock m_mutex, while write() relies on its caller for
 * that.
 */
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
    explicit Checkpoints(const QString& file = {}) : m_file(file) {
        QFile saved(file);
        QDataStream stream(&saved);
        // The order must be the one in write(). If the file doesn't exist yet, the tables stay
        // empty.
        if (!file.isEmpty() && saved.open(QIODevice::ReadOnly)) stream >> m_downloads >> m_uploads >> m_sliceSizes;
        setStore(this);
    }
    ~Checkpoints() override { setStore(nullptr); }

    bool flush(const QVector<SliceDownloadInfo>& slices) override { return update(m_downloads, slices); }
    bool flush(const QVector<SliceUploadInfo>& slices) override { return update(m_uploads, slices); }

    bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) override {
        std::lock_guard lock(m_mutex);
        // A task without rows gives an empty list and still true, because nothing has failed. The
        // rows come in the order of partIndex, since QMap sorts its keys.
        slices.clear();
        const Rows rows = m_downloads.value(lsid);
        for (auto row = rows.begin(); row != rows.end(); ++row) {
            SliceDownloadInfo slice;
            slice.lsid = lsid;
            slice.partIndex = row.key();
            slice.partUint = m_sliceSizes.value(lsid);
            slice.state = int(row->first);
            slice.writeBytes = row->second;
            slices.append(slice);
        }
        return true;
    }
    bool add(const QVector<SliceDownloadInfo>& slices) override {
        {
            // The block frees the mutex before insert() locks it again, as std::mutex can't be
            // locked twice by one thread. The sizes come first so that the file written by
            // insert() already has them.
            std::lock_guard lock(m_mutex);
            for (const SliceDownloadInfo& slice : slices) m_sliceSizes[slice.lsid] = slice.partUint;
        }
        return insert(m_downloads, slices);
    }
    bool add(const QVector<SliceUploadInfo>& slices) { return insert(m_uploads, slices); }
    bool removeDownload(const QString& lsid) override {
        std::lock_guard lock(m_mutex);
        m_downloads.remove(lsid);
        return write();
    }

    bool removeUpload(const QString& lsid) {
        std::lock_guard lock(m_mutex);
        m_uploads.remove(lsid);
        return write();
    }

    // Each slice of a task by its partIndex: the state, and how many bytes are finished.
    using Rows = QMap<int, QPair<qint32, qint64>>;
    // Returns a copy, which a test can read without the lock while slices go on.
    Rows downloadRows(const QString& lsid) {
        std::lock_guard lock(m_mutex);
        return m_downloads.value(lsid);
    }
    Rows uploadRows(const QString& lsid) {
        std::lock_guard lock(m_mutex);
        return m_uploads.value(lsid);
    }
    // The next `count` flushes return false and change nothing. Adding and removing still work.
    void failFlushes(int count) {
        std::lock_guard lock(m_mutex);
        m_failures = count;
    }

private:
    using Tables = QMap<QString, Rows>;

    template <class Slice>
    bool insert(Tables& tables, const QVector<Slice>& slices) {
        std::lock_guard lock(m_mutex);
        // An existing row is overwritten, so adding a task again starts it with the values of the
        // given slices.
        for (const Slice& slice : slices) tables[slice.lsid][slice.partIndex] = {slice.state, doneBytes(slice)};
        return write();
    }
    template <class Slice>
    bool update(Tables& tables, const QVector<Slice>& slices) {
        std::lock_guard lock(m_mutex);
        // Counts down to 0 and stops there: after failFlushes(2), two calls fail and the third one
        // works.
        if (m_failures > 0 && m_failures--) return false;
        // Slices without a row are passed over, so a late flush can't bring back the slices of a
        // task that was removed.
        for (const Slice& slice : slices)
            if (tables[slice.lsid].contains(slice.partIndex))
                tables[slice.lsid][slice.partIndex] = {slice.state, doneBytes(slice)};
        return write();
    }
    bool write() const {
        if (m_file.isEmpty()) return true;
        // QSaveFile puts the new file in place only at commit(). If the process dies before that,
        // the next one reads the previous state and not half a table.
        QSaveFile saved(m_file);
        if (!saved.open(QIODevice::WriteOnly)) return false;
        QDataStream stream(&saved);
        stream << m_downloads << m_uploads << m_sliceSizes;
        return saved.commit();
    }

    const QString m_file;
    std::mutex m_mutex;  // guards everything below
    Tables m_downloads, m_uploads;
    QMap<QString, qint64> m_sliceSizes;  // of the downloads
    int m_failures = 0;
};
