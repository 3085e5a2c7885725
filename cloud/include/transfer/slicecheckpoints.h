#pragma once
// Where the progress of slices survives the process. Any thread may call any member.
//
// Rows are found by lsid and partIndex. Of a download slice only its number, the planned
// size, its state and the written bytes are kept.
#include <QVector>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API SliceCheckpoints {
public:
    virtual ~SliceCheckpoints() = default;

    // State and finished bytes of slices that have a row, all of them or none.
    virtual bool flush(const QVector<SliceDownloadInfo>& slices) = 0;
    virtual bool flush(const QVector<SliceUploadInfo>& slices) = 0;

    // The rows of a download.
    virtual bool fetch(const QString& lsid, QVector<SliceDownloadInfo>& slices) = 0;  // by partIndex
    virtual bool add(const QVector<SliceDownloadInfo>& slices) = 0;
    virtual bool removeDownload(const QString& lsid) = 0;

    // The task database, unless a test has put another one in its place (null: back to the database).
    static SliceCheckpoints& store();
    static void setStore(SliceCheckpoints* store);
};
