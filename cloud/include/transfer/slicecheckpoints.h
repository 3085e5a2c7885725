#pragma once
// Stores the progress of slices, so that a transfer can continue after a restart. Any thread may call any member.
//
// A row is found by the task's lsid and the slice's partIndex. For a download the rows keep only the slice's number,
// its planned size, its state and the number of written bytes.
#include <QVector>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API SliceCheckpoints {
public:
    virtual ~SliceCheckpoints() = default;

    // Stores the state and the finished bytes of the slices. Returns false if one of them can't be stored. Then a
    // download's other slices aren't stored either, but an upload's usually are.
    virtual bool flush(const QVector<SliceDownloadInfo>& slices) = 0;
    virtual bool flush(const QVector<SliceUploadInfo>& slices) = 0;

    virtual bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) = 0;  // in the order of partIndex
    virtual bool add(const QVector<SliceDownloadInfo>& slices) = 0;
    virtual bool removeDownload(const QString& lsid) = 0;

    // store() returns the task database, or the replacement that a test has set. setStore(nullptr) removes the
    // replacement.
    static SliceCheckpoints& store();
    static void setStore(SliceCheckpoints* store);
};
