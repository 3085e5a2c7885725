#pragma once
// Functions that cut a download into slices, and check how much of an earlier run's progress is still valid.
#include <QVector>

#include "base/api.h"
#include "base/limits.h"
#include "base/records/sliceinfo.h"

constexpr qint64 defaultDownloadSliceSize = limits::SmallestSlicedDownload;

// Returns the slices of a file in order. Each has `unit` bytes, except the last one, which has the rest. An empty file
// has no slices.
CLOUD_API QVector<SliceDownloadInfo> planDownloadSlices(qint64 size, qint64 unit, const QString& sid,
                                                        const QString& lsid);

// Corrects the progress of the slices for a local file of this length: bytes beyond its end can't be there. A slice
// that has all its bytes becomes finished, every other one waits.
CLOUD_API void trustFileLength(QVector<SliceDownloadInfo>& slices, qint64 length);

CLOUD_API void setDownloadAddresses(QVector<SliceDownloadInfo>& slices, const QString& url, const QString& cdnUrl);
