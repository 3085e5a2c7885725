#pragma once
// How a download is cut into slices, and what of an earlier run still holds. Plain functions on records.
#include <QVector>

#include "base/api.h"
#include "base/limits.h"
#include "base/records/sliceinfo.h"

constexpr qint64 defaultDownloadSliceSize = limits::SmallestSlicedDownload;

// The slices of a file in order: each of the unit's size, the last one what remains. None for an empty file.
CLOUD_API QVector<SliceDownloadInfo> planDownloadSlices(qint64 size, qint64 unit, const QString& sid,
                                                        const QString& lsid);

// Believes of the slices' progress no more than a file of that length can hold. A slice is finished when it
// has all its bytes, and waits otherwise; its counters start anew.
CLOUD_API void trustFileLength(QVector<SliceDownloadInfo>& slices, qint64 length);

CLOUD_API void setDownloadAddresses(QVector<SliceDownloadInfo>& slices, const QString& url, const QString& cdnUrl);
