#include "transfer/sliceplan.h"

QVector<SliceDownloadInfo> planDownloadSlices(qint64 size, qint64 unit, const QString& sid, const QString& lsid) {
    QVector<SliceDownloadInfo> slices;
    for (qint64 begin = 0; begin < size; begin += unit) {
        SliceDownloadInfo slice;
        slice.sid = sid;
        slice.lsid = lsid;
        slice.partIndex = slices.size() + 1;
        slice.partUint = unit;
        slice.partSize = qMin(unit, size - begin);
        slice.rangeBegin = begin;
        slice.rangeEnd = begin + slice.partSize - 1;
        slices.append(slice);
    }
    return slices;
}

void trustFileLength(QVector<SliceDownloadInfo>& slices, qint64 length) {
    for (SliceDownloadInfo& slice : slices) {
        const qint64 possible = qBound<qint64>(0, length - slice.rangeBegin, slice.partSize);
        slice.writeBytes = qBound<qint64>(0, slice.writeBytes, possible);
        slice.state = slice.writeBytes == slice.partSize ? SliceFinished : SliceWaiting;
        slice.lastWriteBytes = slice.writeBytes;
        slice.progressBytes = slice.progressExtra = 0;
    }
}

void setDownloadAddresses(QVector<SliceDownloadInfo>& slices, const QString& url, const QString& cdnUrl) {
    for (SliceDownloadInfo& slice : slices) {
        slice.downloadUrl = url;
        slice.cdnDownloadUrl = cdnUrl;
        slice.progressBytes = slice.progressExtra = 0;
    }
}
