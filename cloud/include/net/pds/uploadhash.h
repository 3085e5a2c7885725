#pragma once
// The plan of a file's parts for an upload, with the hash that each part continues.
//
// One pass over the file gives all of it (base/files/filedigest.h). Runs on the caller's thread, which holds
// an upload-hash permit where many files may be hashed at once (net/pds/uploadhashpermits.h).
#include <QCryptographicHash>
#include <QVector>
#include <functional>

#include "base/records/sliceinfo.h"

namespace pds {

// Bytes of every part but the last: the setting UPLOADSLICESIZE within 5 to 100 MiB, or more for a file that
// would have over 4000 parts. Always whole blocks of the hash.
qint64 uploadSliceSize(qint64 fileSize);

// Fills the parts and the upper-case content hash from the file's first fileSize bytes; SHA-256 unless
// algorithm is Sha1. 0, net::StopRequested, or net::Failed for a file that can't be read, is shorter or
// changes; then nothing is filled in. Progress in percent, from 0; an empty file has no part and no more
// progress.
qint64 makeUploadSlice(const QString& filePath, qint64 fileSize, QCryptographicHash::Algorithm algorithm,
                       const std::function<bool()>& stop, const std::function<void(int)>& progress,
                       QVector<SliceUploadInfo>& slices, QString& contentHash, QString* md5 = nullptr);

}  // namespace pds
